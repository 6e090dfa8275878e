#pragma once

#include "UI/Client/Framework/CommandDefinition.h"

class QWidget;

namespace Ku {

class CheckboxControl;
class InputControl;

// Handlers get the user's actions on a control.
class IButtonControlHandler {
public:
    virtual ~IButtonControlHandler() = default;
    virtual void onClicked(InputControl*) {}
};
class IListControlHandler {
public:
    virtual ~IListControlHandler() = default;
    /// The user has chosen this entry or, if it is the control's own info, has clicked the button itself.
    virtual void onListSelectionChanged(Info*) {}
    /// The list is about to open, so the handler has to update its entries now.
    virtual void onPrepareList() {}
    virtual Ks::IString onUpdateTooltip(Info*) { return {}; }
};
class MenuItem;
class IMenuControlHandler {
public:
    virtual ~IMenuControlHandler() = default;
    /// The user has chosen an item, whose selected state has changed already.
    virtual void onMenuSelectionChanged(MenuItem*) {}
    /// The menu is about to open, so the handler has to update its items now.
    virtual void onDropDownStart() {}
};
class ICheckboxControlHandler {
public:
    virtual ~ICheckboxControlHandler() = default;
    virtual void onValueChanged(CheckboxControl*) {}
};

/// The state and appearance of a command on toolbars and in menus. It is no widget: toolbars make one for
/// each place of the command, and follow its changes.
class InputControl : public Ks::Object {
    KS_INTERFACE("Ku::InputControl", InputControl)
public:
    explicit InputControl(Info* info) : info_(info) {}
    ~InputControl() override;
    void destroy() { delete this; }

    Info* info() const { return info_; }
    void info(Info* info);
    bool enabled() const { return enabled_; }
    void enabled(bool value) { set(enabled_, value); }
    bool active() const { return active_; }
    /// Shows the control as pressed, for example while the command runs.
    void active(bool value) { set(active_, value); }
    bool visible() const { return visible_; }
    void visible(bool value) { set(visible_, value); }

protected:
    /// Updates the control on all toolbars.
    void changed();

private:
    void set(bool& state, bool value) {
        if (std::exchange(state, value) != value)
            changed();
    }
    Info* info_;
    bool enabled_ = true;
    bool active_ = false;
    bool visible_ = true;
};

/// A button with a drop-down list that has a current entry. The caller owns the entries, and may delete them
/// after setting others.
class ListControl : public InputControl {
    KS_INTERFACE("Ku::ListControl", ListControl, InputControl)
public:
    /// The key of entries that are only separators.
    static constexpr wchar_t separatorKey[] = L"eSeparator";
    static ListControl* make(Info* info, IListControlHandler* handler) {
        return new ListControl(info, handler);
    }

    const std::vector<Info*>& items() const { return items_; }
    void items(const std::vector<Info*>& items);
    Info* selectedItem() const { return selected_; }
    void selectedItem(Info* item);
    /// Called by the handler to keep the current entry in place of the one that the user has chosen.
    void selectedChangeAborted(bool value) { aborted_ = value; }
    void needCompact(bool value) { compact_ = value; }
    bool needCompact() const { return compact_; }
    /// Whether a click on the button itself only opens the list.
    void onlyOpens(bool value) { onlyOpens_ = value; }
    bool onlyOpens() const { return onlyOpens_; }

    IListControlHandler* handler() const { return handler_; }
    /// Called for a click on an entry or, with the control's own info, on the button itself.
    void choose(Info* item);

private:
    ListControl(Info* info, IListControlHandler* handler) : InputControl(info), handler_(handler) {}
    IListControlHandler* handler_;
    std::vector<Info*> items_;
    Info* selected_ = nullptr;
    bool aborted_ = false;
    bool compact_ = false;
    bool onlyOpens_ = false;
};

/// An entry of a menu control. Entries built with `checkable` show whether they are selected.
class MenuItem : public Info {
public:
    explicit MenuItem(const Info* info, bool checkable = false)
        : Info(*info), source(info), checkable(checkable) {}

    const Info* source;
    bool checkable;
    bool selected = false;
    bool enabled = true;
    bool separator = false;
};

/// A button with a menu of switches and choices.
class MenuControl : public InputControl {
    KS_INTERFACE("Ku::MenuControl", MenuControl, InputControl)
public:
    static MenuControl* make(Info* info, IMenuControlHandler* handler) {
        return new MenuControl(info, handler);
    }

    const std::vector<MenuItem*>& items() const { return items_; }
    void items(const std::vector<MenuItem*>& items);
    void selectItem(MenuItem* item, bool selected, bool notify = true);
    void selectItemNotification() { changed(); }

    IMenuControlHandler* handler() const { return handler_; }
    void choose(MenuItem* item);

private:
    MenuControl(Info* info, IMenuControlHandler* handler) : InputControl(info), handler_(handler) {}
    IMenuControlHandler* handler_;
    std::vector<MenuItem*> items_;
};

class CheckboxControl : public InputControl {
    KS_INTERFACE("Ku::CheckboxControl", CheckboxControl, InputControl)
public:
    /// The state 0 stands for off, any other number for on.
    static CheckboxControl* make(Info* info, int state, ICheckboxControlHandler* handler) {
        return new CheckboxControl(info, state, handler);
    }
    int value() const { return value_; }
    void value(int state);
    void toggle();

private:
    CheckboxControl(Info* info, int state, ICheckboxControlHandler* handler)
        : InputControl(info), value_(state), handler_(handler) {}
    int value_;
    ICheckboxControlHandler* handler_;
};

/// A control that shows a widget of its own on the toolbar, such as a search box.
class WidgetControl : public InputControl {
    KS_INTERFACE("Ku::WidgetControl", WidgetControl, InputControl)
public:
    using Factory = std::function<QWidget*(QWidget* parent)>;
    static WidgetControl* make(Info* info, Factory factory) {
        return new WidgetControl(info, std::move(factory));
    }
    QWidget* makeWidget(QWidget* parent) const { return factory_(parent); }

private:
    WidgetControl(Info* info, Factory factory) : InputControl(info), factory_(std::move(factory)) {}
    Factory factory_;
};

namespace CmdDefUIUtility {
/// Returns the control that the command's definition or its companion (see Companion.h) has made, or else an
/// ordinary button.
InputControl* inputControl(CommandDefinition* definition);
/// Registers a control that the definition has made and owns.
void setInputControlForCmdDefUI(CommandDefinition* definition, InputControl* control);
}  // namespace CmdDefUIUtility

}  // namespace Ku
