#pragma once

#include "Platform/Base/Units.h"
#include "UI/Client/Framework/CommandDefinition.h"

#include <optional>

class QWidget;

namespace Ku {

class CommandInputBase;
class CommandInputGroup;
class CommandInputSet;

/// The value of an input has changed, or a button was pressed. Derived classes report other events.
class CommandInputEvent : public Ks::Event {
public:
    /// Where a change comes from; `none` for events without a change. `toolbarOfTable` stands for the buttons
    /// below a table.
    enum ChangeKind { none = 0, byProgram = 1, inDialog = 2, inCanvas = 3, toolbarOfTable = 4 };

    CommandInputEvent(CommandInputBase* input, int changeKind) : input_(input), changeKind_(changeKind) {}
    CommandInputBase* commandInput() const { return input_; }
    bool isValueChange() const { return changeKind_ != none; }
    int changeKind() const { return changeKind_; }

private:
    CommandInputBase* input_;
    int changeKind_;
};

/// The user has clicked a cell of the table, or begun to type in it. Its row is now the current one.
class CommandInputCellClickedEvent : public CommandInputEvent {
public:
    explicit CommandInputCellClickedEvent(CommandInputBase* table) : CommandInputEvent(table, none) {}
};

class CommandInputEventSite : public Ks::EventSite {
public:
    virtual void onCommandInputEvent(CommandInputEvent&) {}
};

class CommandInputEventSource : public Ks::EventSource<CommandInputEventSite> {
public:
    static CommandInputEventSource* get();
    void fireCommandInputEvent(CommandInputEvent& event) {
        fire(&CommandInputEventSite::onCommandInputEvent, event);
    }
};

struct SliderControlAppearance {
    int trackHeight = 4;
    int decimals = 1;
    /// The least width for the text of each handle, and for the whole track.
    int valueWidth = 40;
    int trackWidth = 100;
    bool showsValues = true;
    /// Whether there are ticks if the handle can only have certain values.
    bool showsTicks = true;
    /// Colours the track up to the handle or, if there are two, between them.
    bool fillsTrack = true;
};

/// The appearance of an input in a dialog. Fields that don't apply to its kind are ignored. While the dialog
/// is shown, only changes of sliders and tables take effect, after a call of the input's `updated`.
struct CommandInputUI {
    /// `iconOnly` hides the text of a button, or the frame of a read-only text. A `plain` table only arranges
    /// its cells, without a frame and a current row.
    enum EPresentationStyle {
        textOnly = 2,
        iconOnly = 4,
        plain = 6,
        iconAndText = 8,
        radioLook = 32,
        fullWidth = 256
    };
    int presentationStyle = 0;
    Ks::IString text;
    int maxLength = 0;
    int numRows = 1;
    bool resizable = false;
    bool spanNameValue = false;
    bool hasGrid = false;
    /// "1:2:2". A column with 0 is hidden.
    Ks::HString columnWidthRatio;
    int horizontalSpacing = 4;
    int verticalSpacing = 4;
    int minimumVisibleRows = 2;
    int maximumVisibleRows = 4;
    /// The field is wide enough for this text.
    Ks::IString widthString;
    SliderControlAppearance slider;
};

/// A value that the user enters for a command, in its dialog or in the canvas. Its set owns it. Ids may
/// repeat, so inputs are identified by their address, or by that of their info.
class CommandInputBase : public Ks::Object, public Ks::RefCounted {
    KS_INTERFACE("Ku::CommandInputBase", CommandInputBase)
public:
    CommandInputBase(CommandInputSet* set, std::uint8_t id, Info* info);

    /// Null after the input was removed or its command was destroyed. It fires no more events then.
    CommandInputSet* commandInputSet() const { return set_; }
    std::uint8_t id() const { return id_; }
    Info* info() const { return info_; }
    void updateInfo(Info* info) { info_ = info, updated(); }
    CommandInputUI& ui() { return ui_; }
    const CommandInputUI& ui() const { return ui_; }
    /// The group or tab that contains the input, or null.
    CommandInputGroup* group() const { return group_; }

    bool enabled() const { return enabled_; }
    void enabled(bool value) { set(enabled_, value); }
    void enable(bool value = true) { enabled(value); }
    void disable() { enabled(false); }
    bool visible() const { return visible_; }
    void visible(bool value) { set(visible_, value); }
    void show(bool value = true) { visible(value); }
    bool readOnly() const { return readOnly_; }
    void readOnly(bool value) { set(readOnly_, value); }
    void widthString(const Ks::IString& text) { ui_.widthString = text; }
    void enableTranscript(bool value) { recorded_ = value; }
    bool recorded() const { return recorded_; }
    /// Whether the command can use the present value. Hidden and disabled inputs are always valid.
    bool valid() const { return !visible_ || !enabled_ || onValidate(); }

    /// The value as text, for recordings and scripts. `valueFromText` sets it, and returns false for a text
    /// that is no value.
    virtual Ks::IString valueText() const { return {}; }
    virtual bool valueFromText(const Ks::IString&) { return false; }

    /// Sets the value as if the user had entered it in the dialog.
    bool enter(const Ks::IString& text);

    /// Tells the command and the event sites that the value has changed.
    void fireChanged(int changeKind);
    /// Updates the widgets that show the input. Most setters call this. Call it yourself after a change of
    /// `ui()`.
    void updated();

    std::vector<Ks::StrongRef<Ks::RefCounted>> companions;

protected:
    friend class CommandInputGroup;
    friend class CommandInputSet;
    virtual bool onValidate() const { return true; }
    void fire(CommandInputEvent& event);

private:
    void set(bool& state, bool value) {
        if (std::exchange(state, value) != value)
            updated();
    }
    CommandInputSet* set_;
    const std::uint8_t id_;
    Info* info_;
    CommandInputGroup* group_ = nullptr;
    CommandInputUI ui_;
    bool enabled_ = true, visible_ = true, readOnly_ = false, recorded_ = true, entering_ = false;
};

/// An input with one value. `value(v, false)` sets it without an event.
template <class T>
class CommandInput : public CommandInputBase {
public:
    using CommandInputBase::CommandInputBase;

    const T& value() const { return value_; }
    void value(const T& value, bool notify = true) {
        change(value, notify ? CommandInputEvent::byProgram : 0);
    }
    void change(const T& value, int changeKind) {
        if (value == value_)
            return;
        value_ = value;
        updated();
        if (changeKind)
            fireChanged(changeKind);
    }

private:
    T value_{};
};

#define COMMAND_INPUT(Class, Base)                                                    \
    KS_INTERFACE("Ku::" #Class, Class, Base)                                          \
public:                                                                               \
    Class(CommandInputSet* set, std::uint8_t id, Info* info) : Base(set, id, info) {} \
    static Class* make(CommandInputSet* set, std::uint8_t id, Info* info) {           \
        return new Class(set, id, info);                                              \
    }

class StringCommandInput : public CommandInput<Ks::IString> {
    COMMAND_INPUT(StringCommandInput, CommandInput<Ks::IString>)
    void placeHolder(const Ks::IString& text) { placeHolder_ = text; }
    const Ks::IString& placeHolder() const { return placeHolder_; }
    void isPassword(bool value) { isPassword_ = value, enableTranscript(!value); }
    bool isPassword() const { return isPassword_; }
    /// Empty for a password, so that recordings don't contain it.
    Ks::IString valueText() const override { return isPassword_ ? Ks::IString() : value(); }
    bool valueFromText(const Ks::IString& text) override { return value(text), true; }

private:
    Ks::IString placeHolder_;
    bool isPassword_ = false;
};

/// A longer text, plain or rich.
class TextAreaCommandInput : public CommandInput<Ks::IString> {
    COMMAND_INPUT(TextAreaCommandInput, CommandInput<Ks::IString>)
    void setTextPlain(bool value) { plain_ = value, updated(); }
    bool isTextPlain() const { return plain_; }
    Ks::IString valueText() const override { return value(); }
    bool valueFromText(const Ks::IString& text) override { return value(text), true; }

private:
    bool plain_ = false;
};

class BoolValueCommandInput : public CommandInput<bool> {
    COMMAND_INPUT(BoolValueCommandInput, CommandInput<bool>)
    Ks::IString valueText() const override { return value() ? L"true" : L"false"; }
    bool valueFromText(const Ks::IString& text) override;
};

/// The steps by which the user can change a number with arrows, in centimetres or radians.
struct Spin {
    bool wraps = false;
    double minimum = 0, maximum = 0;
    /// The input gets this value when the steps are set.
    double start = 0;
    double step = 1;
};

/// Writes a value, which is in centimetres or radians, in this unit: "12.5 mm" for 1.25. Without a unit,
/// returns the plain number.
Ks::IString numberText(double value, const Ks::Units::Unit* unit, int decimals);

/// A number with a unit. The value is in centimetres or radians, the user sees and types the input's unit.
class RealValueCommandInput : public CommandInput<double> {
    COMMAND_INPUT(RealValueCommandInput, CommandInput<double>)
    static RealValueCommandInput* make(CommandInputSet* set, std::uint8_t id, Info* info,
                                       const Ks::Units::Unit* unit) {
        auto* input = make(set, id, info);
        input->unit_ = unit;
        return input;
    }
    const Ks::Units::Unit* unit() const { return unit_; }
    void unit(const Ks::Units::Unit* unit) { unit_ = unit, updated(); }
    void placeHolder(const Ks::IString& text) { placeHolder_ = text; }
    const Ks::IString& placeHolder() const { return placeHolder_; }
    void minimumValue(bool used, double limit, bool inclusive) { minimum_ = {used, limit, inclusive}; }
    void maximumValue(bool used, double limit, bool inclusive) { maximum_ = {used, limit, inclusive}; }
    void precision(int decimals) { precision_ = decimals; }
    int precision() const { return precision_; }
    /// Whether the field suggests the last values that were entered.
    void hasMRUCommands(bool value) { hasMRUCommands_ = value; }
    bool hasMRUCommands() const { return hasMRUCommands_; }
    void spin(const Spin& spin) { spin_ = spin, value(spin.start, false); }
    const std::optional<Spin>& spin() const { return spin_; }
    /// The value as the user sees and enters it. The user may enter another unit: "2 in".
    Ks::IString displayText() const { return displayText(value()); }
    Ks::IString displayText(double value) const { return numberText(value, unit_, precision_); }
    bool parse(const Ks::IString& text, double& value) const;
    /// Set to false while the field has a text that is no number. The command can't use the value then.
    void readable(bool value) {
        if (std::exchange(readable_, value) != value)
            updated();
    }
    Ks::IString valueText() const override { return numberText(value(), unit_, 9); }
    bool valueFromText(const Ks::IString& text) override;

protected:
    bool onValidate() const override;

private:
    struct Limit {
        bool used = false;
        double value = 0;
        bool inclusive = true;
    };
    const Ks::Units::Unit* unit_ = nullptr;
    Ks::IString placeHolder_;
    Limit minimum_, maximum_;
    std::optional<Spin> spin_;
    bool hasMRUCommands_ = false;
    bool readable_ = true;
    int precision_ = 3;
};

/// A whole number with limits.
class LinearCountCommandInput : public CommandInput<int> {
    COMMAND_INPUT(LinearCountCommandInput, CommandInput<int>)
    void minimumValue(double limit) { minimum = int(limit); }
    int minimum = 1, maximum = 1000000;
    Ks::IString valueText() const override { return std::to_wstring(value()); }
    bool valueFromText(const Ks::IString& text) override;
};

/// A whole number from a range, as a slider.
class RangeCommandIntInput : public LinearCountCommandInput {
    COMMAND_INPUT(RangeCommandIntInput, LinearCountCommandInput)
    void range(int low, int high) { minimum = low, maximum = high, updated(); }
    /// If there are any, the handle can only have these values. They are in ascending order.
    std::vector<double> valueList;
    const Ks::Units::Unit* unit = nullptr;
};

/// A choice between several entries. The caller owns them, and they must exist as long as the input.
class DropDownValueCommandInput : public CommandInputBase {
    COMMAND_INPUT(DropDownValueCommandInput, CommandInputBase)
    const std::vector<Info*>& items() const { return items_; }
    void items(const std::vector<Info*>& items);
    Info* selectedItem() const { return selected_; }
    void selectedItem(Info* item, bool notify = true) {
        choose(item, notify ? CommandInputEvent::byProgram : CommandInputEvent::none);
    }
    void choose(Info* item, int changeKind);
    Ks::IString valueText() const override { return selected_ ? selected_->key() : Ks::IString(); }
    bool valueFromText(const Ks::IString& text) override;

private:
    std::vector<Info*> items_;
    Info* selected_ = nullptr;
};

/// Entries that the user can sort. The caller owns them, and they must exist as long as the input.
class SelectionReorderCommandInput : public CommandInput<std::vector<Info*>> {
    COMMAND_INPUT(SelectionReorderCommandInput, CommandInput<std::vector<Info*>>)
    const std::vector<Info*>& items() const { return value(); }
    void items(const std::vector<Info*>& items) { value(items, false); }
    void move(int from, int to);
};

/// A number that can be picked from a list or typed.
class EditableDropDownRealValueCommandInput : public RealValueCommandInput {
    COMMAND_INPUT(EditableDropDownRealValueCommandInput, RealValueCommandInput)
    static EditableDropDownRealValueCommandInput* make(CommandInputSet* set, std::uint8_t id, Info* info,
                                                       const Ks::Units::Unit* unit);
    void setInitialItems(const std::vector<double>& items) { items_ = items, updated(); }
    const std::vector<double>& initialItems() const { return items_; }

private:
    std::vector<double> items_;
};

/// A button. Pressing it fires a change.
class ButtonCommandInput : public CommandInputBase {
    COMMAND_INPUT(ButtonCommandInput, CommandInputBase)
    void press() { fireChanged(changeKind_); }
    bool valueFromText(const Ks::IString&) override { return press(), true; }

private:
    friend class TableCommandInput;
    int changeKind_ = CommandInputEvent::inDialog;
};

class RadioButtonGroupCommandInput : public CommandInput<int> {
    COMMAND_INPUT(RadioButtonGroupCommandInput, CommandInput<int>)
    const std::vector<Ks::IString>& buttons() const { return buttons_; }
    /// -1 appends.
    void addRadioButton(const Ks::IString& text, int position = -1);
    void removeRadioButton(int index);
    int radioButtonChecked() const { return buttons_.empty() ? -1 : value(); }
    void radioButtonChecked(int index) { value(index); }
    Ks::IString valueText() const override { return std::to_wstring(value()); }
    /// `text` is the text of a button or its index.
    bool valueFromText(const Ks::IString& text) override;

private:
    std::vector<Ks::IString> buttons_;
};

/// A choice between buttons that are side by side.
class SwitchButtonCommandInput : public RadioButtonGroupCommandInput {
    COMMAND_INPUT(SwitchButtonCommandInput, RadioButtonGroupCommandInput)
};

class SeparatorCommandInput : public CommandInputBase {
    COMMAND_INPUT(SeparatorCommandInput, CommandInputBase)
};

class IWidgetCommandInputQtWidgetFactory {
public:
    /// Returns a new widget without a parent, or null.
    virtual QWidget* onMakeQtWidget(const CommandInputBase& input) = 0;
    virtual ~IWidgetCommandInputQtWidgetFactory() = default;
};

/// Shows a widget that a factory makes for the dialog.
class WidgetCommandInput : public CommandInputBase {
    COMMAND_INPUT(WidgetCommandInput, CommandInputBase)
    static WidgetCommandInput* make(CommandInputSet* set, std::uint8_t id, Info* info,
                                    IWidgetCommandInputQtWidgetFactory* factory) {
        auto* input = make(set, id, info);
        input->factory_ = factory;
        return input;
    }
    QWidget* makeWidget() const { return factory_ ? factory_->onMakeQtWidget(*this) : nullptr; }

private:
    IWidgetCommandInputQtWidgetFactory* factory_ = nullptr;
};

/// Several inputs under a title.
class CommandInputGroup : public CommandInputBase {
    COMMAND_INPUT(CommandInputGroup, CommandInputBase)
    /// A selectable group has a check box that enables all its inputs.
    enum EGroupBehaviour { collapsible = 1, selectable = 2 };
    static CommandInputGroup* makeGroup(CommandInputSet* set, std::uint8_t id, Info* info, int behaviour) {
        auto* group = make(set, id, info);
        group->behaviour = behaviour;
        return group;
    }
    CommandInputGroup* makeSubgroup(std::uint8_t id, Info* info, int behaviour);
    /// -1 appends.
    void addGroupItem(CommandInputBase* input, int position = -1);
    /// Also removes the input from its set.
    void removeGroupItem(CommandInputBase* input);
    const std::vector<CommandInputBase*>& groupItems() const { return items_; }
    bool isGroupCollapsed() const { return collapsed_; }
    void isGroupCollapsed(bool value) { collapsed_ = value, updated(); }
    bool isGroupSelected() const { return selected_; }
    void isGroupSelected(bool value) { selected_ = value, updated(); }
    Ks::IString valueText() const override { return selected_ ? L"true" : L"false"; }
    bool valueFromText(const Ks::IString& text) override;
    int behaviour = 0;

private:
    std::vector<CommandInputBase*> items_;
    bool collapsed_ = false, selected_ = true;
};

/// Tabs with their own inputs.
class TabBarCommandInput : public CommandInputGroup {
    COMMAND_INPUT(TabBarCommandInput, CommandInputGroup)
    CommandInputGroup* addTab(std::uint8_t id, Info* info);
    int currentTab() const { return current_; }
    void currentTab(int index) { current_ = index, updated(); }
    Ks::IString valueText() const override { return std::to_wstring(current_); }
    bool valueFromText(const Ks::IString& text) override;

private:
    int current_ = 0;
};

/// Inputs in rows and columns, with buttons below them.
class TableCommandInput : public CommandInputBase {
    COMMAND_INPUT(TableCommandInput, CommandInputBase)
    struct Cell {
        CommandInputBase* input;
        int row, column, rowSpan, columnSpan;
    };
    const std::vector<Cell>& cells() const { return cells_; }
    const std::vector<ButtonCommandInput*>& toolbar() const { return toolbar_; }
    void addCommandInput(CommandInputBase* input, int row, int column, int rowSpan = 1, int columnSpan = 1);
    void addToolbarCommandInput(ButtonCommandInput* button);
    int lastRow() const;
    int currentRow() const { return current_; }
    /// -1 means no row. Fires no event.
    void currentRow(int row) { current_ = row, updated(); }
    /// Makes the row the current one and fires a `CommandInputCellClickedEvent`. Called when the user clicks
    /// into a row or begins to type in it.
    void clickRow(int row);
    /// Also removes the row's inputs from their set. A row that doesn't exist is ignored.
    void removeRow(int row);
    void clear();

private:
    std::vector<Cell> cells_;
    std::vector<ButtonCommandInput*> toolbar_;
    int current_ = -1;
};

/// The inputs of one run of a command, in the order in which they were made.
class CommandInputSet : public Ks::Object, public Ks::RefCounted {
    KS_INTERFACE("Ku::CommandInputSet", CommandInputSet)
public:
    static CommandInputSet* make(CommandBase* command) { return new CommandInputSet(command); }

    ~CommandInputSet() override;

    CommandBase* command() const { return command_; }
    /// The inputs that are in no group or table.
    std::vector<CommandInputBase*> inputs() const;
    std::vector<CommandInputBase*> allInputs() const;
    CommandInputBase* find(const Ks::IString& infoKey) const;
    bool valid() const;
    /// The listener is called after each change of an input, until `removeListener` is called with its owner.
    using Listener = std::function<void(CommandInputBase*)>;
    void addListener(const void* owner, Listener listener) { listeners_[owner] = std::move(listener); }
    void removeListener(const void* owner) { listeners_.erase(owner); }

private:
    friend class CommandInputBase;
    friend class CommandInputGroup;
    friend class TableCommandInput;
    explicit CommandInputSet(CommandBase* command) : command_(command) {}
    void remove(CommandInputBase* input);

    CommandBase* const command_;
    std::vector<Ks::StrongRef<CommandInputBase>> inputs_;
    std::map<const void*, Listener> listeners_;
};

}  // namespace Ku
