#pragma once

#include "UI/Client/Framework/InputControl.h"

#include <QtCore/QRect>
#include <QtGui/QColor>

namespace Ku {

class AssetSession;
class Toolbar;

/// An item of a toolbar, such as a command, a separator, or a menu with further items.
class ToolbarItem {
public:
    enum Type { button = 0, separator = 1, label = 2, menu = 3, stretch = 4, group = 5 };

    ToolbarItem(Toolbar* toolbar, Ks::IString commandId, int type)
        : toolbar_(toolbar), commandId_(std::move(commandId)), type_(type) {}

    const Ks::IString& commandId() const { return commandId_; }
    int type() const { return type_; }
    /// Null if the command does not exist.
    CommandDefinition* definition() const;
    Info* info() const;
    Ks::IString toolTip() const;

    // The item's own state. A text or picture that is set here replaces that of the command.
    Ks::IString text() const;
    void text(const Ks::IString& text);
    bool selected() const { return selected_; }
    void selected(bool value);
    bool enabled() const { return enabled_; }
    void enabled(bool value);
    /// 1 shows a dot: there is something new.
    int badgeStatus() const { return badge_; }
    void badgeStatus(int value);
    const QColor& backgroundColor() const { return background_; }
    void backgroundColor(const QColor& color);
    const QColor& textColor() const { return textColor_; }
    void textColor(const QColor& color);
    /// -1 for the natural width.
    int width() const { return width_; }
    void width(int value);
    bool showsText() const { return showsText_; }
    void showsText(bool value);
    /// The width of a label's whole text, and whether it is cut off; 0 and false while the item isn't shown.
    int textWidth() const;
    bool IsTextClipped() const { return width_ >= 0 && width_ < textWidth(); }
    Ks::IString icon;
    bool showsIcon = true;
    /// Keys that open a menu without a command, such as "F10; Alt+F".
    Ks::HString keys;
    /// Replaces the command's tooltip.
    Ks::IString tip;
    /// 1 hides the item for assemblies, 2 hides it for parts. Designs that are neither show all items.
    int designSubType = 0;

    /// The items of a menu or group. A group is a part of the toolbar with a caption, a menu drops down.
    std::vector<std::unique_ptr<ToolbarItem>> items;
    /// On the screen; empty while it is not shown.
    QRect bounds() const;

private:
    template <class T>
    void set(T& state, const T& value);
    Toolbar* toolbar_;
    const Ks::IString commandId_;
    const int type_;
    Ks::IString text_;
    bool selected_ = false, enabled_ = true, showsText_ = false;
    int badge_ = 0, width_ = -1;
    QColor background_, textColor_;
};

/// A row of items, as described in a file. The widgets that show it follow its changes.
class Toolbar {
public:
    explicit Toolbar(Ks::HString id) : id_(std::move(id)) {}
    Toolbar(const Toolbar&) = delete;
    Toolbar& operator=(const Toolbar&) = delete;

    const Ks::HString& id() const { return id_; }
    /// The ids of all commands, including those in menus.
    std::vector<Ks::IString> commands() const;
    const std::vector<std::unique_ptr<ToolbarItem>>& items() const { return items_; }
    ToolbarItem* item(const Ks::IString& commandId) const;
    ToolbarItem* item(int index) const;
    ToolbarItem* addItem(const Ks::IString& commandId, int type = ToolbarItem::button, int index = -1);
    void removeItem(int index);
    void clear();
    /// The kind of the active design, which decides about the items with a `designSubType`: 1 is a part, 2 an
    /// assembly, 0 neither.
    int designSubType() const { return designSubType_; }
    void setDesignSubType(int value);
    Ks::IString title;

    /// On the screen; false while it is not shown.
    bool rect(QRect& rect) const;
    QSize size() const;
    /// Makes the widgets that show the toolbar read all its items again.
    void updateUI();
    void updateAvatarImage(const Ks::IString& path);
    const Ks::IString& avatarImage() const { return avatar_; }
    /// A number that grows with every change.
    int revision() const { return revision_; }

private:
    friend class ToolbarItem;
    friend class ToolbarPersister;
    const Ks::HString id_;
    std::vector<std::unique_ptr<ToolbarItem>> items_;
    Ks::IString avatar_;
    int designSubType_ = 0;
    int revision_ = 0;
};

/// All toolbars by their ids. Each window has "QAT" and "QATRight" beside its tabs, and "NavToolbar" below
/// the canvas. The id of a command toolbar is that of its workspace, such as "VeltraSolidEnvironment".
class ToolbarManager {
public:
    static ToolbarManager* get();

    Toolbar* QAT() const { return toolbarById("QAT"); }
    Toolbar* QATRight() const { return toolbarById("QATRight"); }
    Toolbar* toolbarById(std::string_view id) const;
    Toolbar* toolbarById(const Ks::IString& id) const { return toolbarById(Ks::ToHString(id)); }
    /// The command toolbar of the active design in a window, or null. -1 stands for the active window.
    Toolbar* commandToolbar(int window = -1) const;
    /// Returns the toolbar with this id, and makes it if there is none.
    Toolbar* add(const Ks::HString& id);

    // ---- toolbars that float over the canvas
    bool visible(const Ks::HString& id) const;
    void showToolbar(Toolbar* toolbar, int x, int y, int window = -1);
    void hideToolbar(Toolbar* toolbar);
    void moveToolbar(Toolbar* toolbar, int x, int y, int window = -1);

private:
    ToolbarManager() = default;
    std::map<Ks::HString, std::unique_ptr<Toolbar>, std::less<>> toolbars_;
};

/// Reads toolbars from a file:
///     <Toolbars>
///       <Toolbar id="QAT">
///         <Item command="SaveCommand"/><Separator/><Menu text="File" icon="…">…</Menu>
///       </Toolbar>
///     </Toolbars>
/// If a toolbar already exists, the items are added to it. Commands that it already has are left out.
class ToolbarPersister {
public:
    static Ks::Status loadToolbars(const Ks::IString& path);
};

namespace CommandToolbar {
/// The id of the command toolbar for a design, which is that of its workspace. Empty without a workspace.
Ks::HString assetName(const AssetSession* session);
}  // namespace CommandToolbar

}  // namespace Ku
