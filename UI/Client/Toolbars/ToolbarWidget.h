#pragma once

#include "UI/Client/Toolbars/Toolbar.h"

#include <QtWidgets/QToolButton>
#include <QtWidgets/QWidget>

#include <optional>

class QBoxLayout;
class QMenu;

namespace Ku {

/// Shows a toolbar and keeps it as it is: new items, changed looks, and what can be used now.
class ToolbarWidget : public QWidget {
    Q_OBJECT
public:
    enum Look { smallIcons, largeIcons };
    /// What stays free after the text of a label.
    static constexpr int labelMargin = 6;
    ToolbarWidget(Toolbar* toolbar, Look look, QWidget* parent);

    Toolbar* toolbar() const { return toolbar_; }
    void toolbar(Toolbar* toolbar);
    /// Where small buttons give way first when there is no room for all.
    void givesWayAt(Qt::Edge edge);

    /// The whole toolbar, also while some of it has no room.
    QSize sizeHint() const override { return whole_; }
    QSize minimumSizeHint() const override;

    /// Null while the item is not shown.
    static QWidget* widgetOf(const ToolbarItem* item);
    /// Where an item or a toolbar lies on the screen; empty while it is not shown.
    static QRect boundsOf(const ToolbarItem* item);
    static QRect boundsOf(const Toolbar* toolbar);

private:
    struct Entry {
        ToolbarItem* item;
        QWidget* widget;
        InputControl* control;
        bool isGroup = false;
        /// Shown, unless there is no room for it.
        bool isWanted = false;
    };
    /// What decides which buttons have room.
    struct Fitted {
        int width;  // -1 while the toolbar can't be seen
        std::vector<std::pair<bool, QSize>> sizes;
        bool operator==(const Fitted&) const = default;
    };
    void refresh();
    void shrinkToFit();
    QWidget* nextToGiveWay() const;
    void showEvent(QShowEvent*) override { shrinkToFit(); }
    void resizeEvent(QResizeEvent*) override { shrinkToFit(); }
    void build();
    void add(ToolbarItem& item, QBoxLayout* row);
    void addGroup(ToolbarItem& item, QBoxLayout* row);
    QWidget* makeWidget(ToolbarItem& item);
    void follow(Entry& entry) const;

    Toolbar* toolbar_;
    const Look look_;
    int shown_ = -1;
    std::vector<Entry> entries_;
    std::optional<Fitted> fitted_;
    QSize whole_;
    Qt::Edge givesWayAt_ = Qt::RightEdge;
    /// Opens a menu of the small buttons that have no room.
    QToolButton* more_ = nullptr;
    /// Hidden, and deleted as soon as nothing can be using them.
    std::vector<QWidget*> former_;
};

/// Fills menus from toolbar items, and runs their commands.
namespace Menus {
/// Adds a command as it is now. Commands that are not visible are left out.
void add(QMenu* menu, CommandDefinition* definition, const Ks::IString& text = {},
         const Ks::IString& icon = {});
void add(QMenu* menu, ToolbarItem& item);
void fill(QMenu* menu, const std::vector<std::unique_ptr<ToolbarItem>>& items);
/// The commands that offer themselves for what is selected.
void fillContextMenu(QMenu* menu, const CommandContext& context);
/// What a list or menu control offers.
void fill(QMenu* menu, InputControl* control);
/// For a command that makes its own menu: opens it below the button that was pressed, and returns the choice.
QAction* showBelowButton(QMenu* menu);
}  // namespace Menus

}  // namespace Ku
