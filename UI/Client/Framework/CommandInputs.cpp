/*
 * Stores the inputs of a command, turns texts into their values and spreads the news of changes. A
 * setter first calls `updated`, which runs the set's listeners, and then, if wanted,
 * `fireChanged`, which goes through `fire` to the transcript, the command and the event sites. The
 * set holds strong references to its inputs, while groups, tables and events have plain pointers.
 * Removing an input clears its `set_`, which silences it even if somebody still holds it.
 */
#include "UI/Client/Framework/CommandInputs.h"

#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/InteractiveCommand.h"

namespace Ku {

CommandInputEventSource* CommandInputEventSource::get() {
    static auto* instance = new CommandInputEventSource;
    return instance;
}

CommandInputBase::CommandInputBase(CommandInputSet* set, std::uint8_t id, Info* info)
    : set_(set), id_(id), info_(info) {
    // From here on the set keeps the input alive, so the `make` functions can return a plain
    // pointer.
    set->inputs_.push_back(this);
}

void CommandInputBase::updated() {
    if (!set_)
        return;
    for (const auto& [owner, listener] : set_->listeners_)
        listener(this);
}

// The flag makes `fireChanged` turn a change `byProgram` into one `inDialog`. It is reset
// afterwards because a text equal to the present value may fire nothing, and the program's next
// change would then pass for the user's.
bool CommandInputBase::enter(const Ks::IString& text) {
    // A handler may remove the input from its set, and `entering_` is still written after that.
    const Ks::StrongRef<CommandInputBase> alive(this);
    entering_ = true;
    const bool understood = valueFromText(text);
    entering_ = false;
    return understood;
}

void CommandInputBase::fireChanged(int changeKind) {
    // Clears the flag before the event goes out, so that further changes which a handler makes to
    // this input count as `byProgram`. Other kinds, such as `toolbarOfTable`, stay as they are.
    const bool isEntered = std::exchange(entering_, false) && changeKind == CommandInputEvent::byProgram;
    CommandInputEvent event(this, isEntered ? CommandInputEvent::inDialog : changeKind);
    fire(event);
}

void CommandInputBase::fire(CommandInputEvent& event) {
    // A field may still send a change when it loses the focus because its dialog is closed.
    if (!set_ || set_->command()->isEnded())
        return;
    const Ks::StrongRef<CommandInputBase> alive(this);
    CommandTranscript::inputChanged(event);
    if (auto* command = dynamic_cast<InteractiveCommandBase*>(set_->command())) {
        // Counts `inDialog`, `inCanvas` and `toolbarOfTable`, but neither `none` nor `byProgram`.
        command->enteredValues_ += event.changeKind() > CommandInputEvent::byProgram;
        command->onInputChanged(event);
    }
    CommandInputEventSource::get()->fireCommandInputEvent(event);
}

bool BoolValueCommandInput::valueFromText(const Ks::IString& text) {
    if (text != L"true" && text != L"false" && text != L"1" && text != L"0")
        return false;
    return value(text == L"true" || text == L"1"), true;
}

Ks::IString numberText(double value, const Ks::Units::Unit* unit, int decimals) {
    QString text = QString::number(unit ? unit->toThisUnit(value) : value, 'f', decimals);
    // Keeps one zero after the point: "12.500" becomes "12.5", and "12.000" becomes "12.0".
    // Without a point nothing is cut, so "100" stays.
    if (text.contains('.')) {
        while (text.endsWith('0') && !text.endsWith(".0"))
            text.chop(1);
    }
    return (unit ? text + ' ' + Ks::toQString(unit->abbreviation()) : text).toStdWString();
}

// Removes separators of thousands. "1,5" is one and a half in every language, but "1,000" is a thousand
// unless the comma is the decimal point.
static QString withoutGroupMarks(QString digits) {
    // Matches "1,000" and "12,000.5", but not "0,500" or "1,0000".
    static const QRegularExpression groups(R"(^[-+]?[1-9]\d{0,2}(,\d{3})+(?![\d,]))");
    const QLocale language(Ks::toQString(Ks::BootstrapOptionGroup::get()->userLanguage()));
    // A decimal comma in either the program's language or the system's is enough to keep the
    // commas. `parse` then reads "1,000" as 1.
    const bool isComma = language.decimalPoint() == "," || QLocale::system().decimalPoint() == ",";
    return !isComma && groups.match(digits).hasMatch() ? digits.remove(',') : digits;
}

bool RealValueCommandInput::parse(const Ks::IString& text, double& value) const {
    static const QRegularExpression form(R"(^\s*([-+]?[\d.,]+(?:[eE][-+]?\d+)?)\s*([[:alpha:]]*)\s*$)");
    const auto match = form.match(Ks::toQString(text));
    bool ok = false;
    double number = withoutGroupMarks(match.captured(1)).replace(',', '.').toDouble(&ok);
    const Ks::Units::Unit* unit = unit_;
    if (const QString name = match.captured(2); !name.isEmpty()) {
        unit = Ks::Units::Unit::find(name.toStdWString());
        // A typed unit must be known and of the same kind as the input's, so an angle is refused
        // for a length. An input without a unit takes plain numbers only.
        ok = ok && unit && unit_ && unit->kind() == unit_->kind();
    }
    if (ok)
        value = unit ? unit->toInternal(number) : number;
    return ok;
}

bool RealValueCommandInput::valueFromText(const Ks::IString& text) {
    double number = 0;
    if (!parse(text, number))
        return false;
    // Limits aren't checked here: a number beyond them is stored, and `onValidate` then rejects
    // it.
    return value(number), true;
}

bool RealValueCommandInput::onValidate() const {
    // With a minimum of 0, the value 0 passes if the limit is inclusive and fails if it isn't. The
    // maximum uses the same test with swapped arguments.
    const auto beyond = [](double a, double b, bool inclusive) { return inclusive ? a < b : a <= b; };
    return readable_ && !(minimum_.used && beyond(value(), minimum_.value, minimum_.inclusive)) &&
           !(maximum_.used && beyond(maximum_.value, value(), maximum_.inclusive));
}

bool LinearCountCommandInput::valueFromText(const Ks::IString& text) {
    bool ok = false;
    const int number = Ks::toQString(text).toInt(&ok);
    ok = ok && number >= minimum && number <= maximum;
    if (ok)
        value(number);
    return ok;
}

void DropDownValueCommandInput::items(const std::vector<Info*>& items) {
    items_ = items;
    // A selection that is missing from the new list is replaced by the first entry, or by null if
    // there is none. This fires no event.
    if (std::find(items_.begin(), items_.end(), selected_) == items_.end())
        selected_ = items_.empty() ? nullptr : items_.front();
    updated();
}

void DropDownValueCommandInput::choose(Info* item, int changeKind) {
    if (std::exchange(selected_, item) == item)
        return;
    updated();
    if (changeKind)
        fireChanged(changeKind);
}

bool DropDownValueCommandInput::valueFromText(const Ks::IString& text) {
    for (Info* item : items_) {
        if (item->key() == text || item->name() == text)
            return selectedItem(item), true;
    }
    return false;
}

void SelectionReorderCommandInput::move(int from, int to) {
    std::vector<Info*> order = items();
    if (std::min(from, to) < 0 || std::max(from, to) >= int(order.size()))
        return;
    Info* const moved = order[std::size_t(from)];
    order.erase(order.begin() + from);
    // `to` is the index after the removal: moving 0 to 2 in A, B, C gives B, C, A.
    order.insert(order.begin() + to, moved);
    change(order, CommandInputEvent::inDialog);
}

EditableDropDownRealValueCommandInput* EditableDropDownRealValueCommandInput::make(
    CommandInputSet* set, std::uint8_t id, Info* info, const Ks::Units::Unit* unit) {
    auto* input = new EditableDropDownRealValueCommandInput(set, id, info);
    input->unit(unit);
    return input;
}

void RadioButtonGroupCommandInput::addRadioButton(const Ks::IString& text, int position) {
    const int count = int(buttons_.size());
    buttons_.insert(buttons_.begin() + (position < 0 || position > count ? count : position), text);
    updated();
}

void RadioButtonGroupCommandInput::removeRadioButton(int index) {
    if (index < 0 || index >= int(buttons_.size()))
        return;
    buttons_.erase(buttons_.begin() + index);
    updated();
}

bool RadioButtonGroupCommandInput::valueFromText(const Ks::IString& text) {
    // Button texts go before indices: with the buttons "2", "4" and "8", the text "2" checks the
    // first one, not the third.
    const auto found = std::find(buttons_.begin(), buttons_.end(), text);
    bool known = found != buttons_.end();
    const auto index = known ? unsigned(found - buttons_.begin()) : Ks::toQString(text).toUInt(&known);
    if (!known || index >= buttons_.size())
        return false;
    return value(int(index)), true;
}

bool CommandInputGroup::valueFromText(const Ks::IString& text) {
    if (!(behaviour & selectable) || (text != L"true" && text != L"false"))
        return false;
    isGroupSelected(text == L"true");
    // `isGroupSelected` only updates the widgets, so the event is fired here, even if the state
    // was the same before.
    return fireChanged(CommandInputEvent::byProgram), true;
}

bool TabBarCommandInput::valueFromText(const Ks::IString& text) {
    bool ok = false;
    const unsigned index = Ks::toQString(text).toUInt(&ok);
    if (!ok || index >= groupItems().size())
        return false;
    currentTab(int(index));
    return fireChanged(CommandInputEvent::byProgram), true;
}

CommandInputGroup* CommandInputGroup::makeSubgroup(std::uint8_t id, Info* info, int behaviour) {
    CommandInputGroup* group = makeGroup(commandInputSet(), id, info, behaviour);
    addGroupItem(group);
    return group;
}

void CommandInputGroup::addGroupItem(CommandInputBase* input, int position) {
    if (input->group_)
        std::erase(input->group_->items_, input);
    // Counted after the input has left its old group, which may be this one. Otherwise the
    // position could lie beyond the end.
    const int count = int(items_.size());
    items_.insert(items_.begin() + (position < 0 || position > count ? count : position), input);
    input->group_ = this;
    updated();
}

void CommandInputGroup::removeGroupItem(CommandInputBase* input) {
    if (std::erase(items_, input) == 0)
        return;
    input->group_ = nullptr;
    // This may destroy the input, so its pointer must not be used afterwards.
    commandInputSet()->remove(input);
    updated();
}

CommandInputGroup* TabBarCommandInput::addTab(std::uint8_t id, Info* info) {
    return makeSubgroup(id, info, 0);
}

void TableCommandInput::addCommandInput(CommandInputBase* input, int row, int column, int rowSpan,
                                        int columnSpan) {
    cells_.push_back({input, row, column, rowSpan, columnSpan});
    updated();
}

void TableCommandInput::addToolbarCommandInput(ButtonCommandInput* button) {
    button->changeKind_ = CommandInputEvent::toolbarOfTable;
    toolbar_.push_back(button);
    updated();
}

// Looks only at the rows where cells begin: a cell in row 2 with a `rowSpan` of 3 gives 2. Without
// cells, the result is -1.
int TableCommandInput::lastRow() const {
    int last = -1;
    for (const Cell& cell : cells_)
        last = std::max(last, cell.row);
    return last;
}

void TableCommandInput::clickRow(int row) {
    currentRow(row);
    CommandInputCellClickedEvent event(this);
    fire(event);
}

void TableCommandInput::removeRow(int row) {
    if (row < 0 || row > lastRow())
        return;
    // If row 3 is current, removing row 1 makes it row 2, and removing row 3 leaves no current
    // row.
    current_ = current_ == row ? -1 : current_ - (current_ > row);
    std::vector<CommandInputBase*> removed;
    std::erase_if(cells_, [&](const Cell& cell) {
        if (cell.row == row)
            removed.push_back(cell.input);
        return cell.row == row;
    });
    for (Cell& cell : cells_)
        cell.row -= cell.row > row;
    // Done after the cells are gone, so that none of them points to a destroyed input.
    for (CommandInputBase* input : removed)
        commandInputSet()->remove(input);
    updated();
}

void TableCommandInput::clear() {
    while (lastRow() >= 0)
        removeRow(lastRow());
}

CommandInputSet::~CommandInputSet() {
    // Inputs can outlive the set through other references. The null keeps `updated` and `fire`
    // from using it then.
    for (const auto& input : inputs_)
        input->set_ = nullptr, input->group_ = nullptr;
}

std::vector<CommandInputBase*> CommandInputSet::inputs() const {
    std::set<const CommandInputBase*> inside;
    for (const auto& input : inputs_) {
        if (auto* table = dynamic_cast<TableCommandInput*>(input.get())) {
            // Unlike a group, a table leaves no mark in its inputs, so they are gathered here
            // first.
            for (const auto& cell : table->cells())
                inside.insert(cell.input);
            inside.insert(table->toolbar().begin(), table->toolbar().end());
        }
    }
    std::vector<CommandInputBase*> top;
    for (const auto& input : inputs_) {
        if (!input->group() && !inside.contains(input.get()))
            top.push_back(input.get());
    }
    return top;
}

std::vector<CommandInputBase*> CommandInputSet::allInputs() const {
    std::vector<CommandInputBase*> all;
    for (const auto& input : inputs_)
        all.push_back(input.get());
    return all;
}

CommandInputBase* CommandInputSet::find(const Ks::IString& infoKey) const {
    for (const auto& input : inputs_) {
        if (input->info()->key() == infoKey)
            return input.get();
    }
    return nullptr;
}

bool CommandInputSet::valid() const {
    return std::all_of(inputs_.begin(), inputs_.end(), [](const auto& input) { return input->valid(); });
}

void CommandInputSet::remove(CommandInputBase* input) {
    // Must come before the erasure, which may destroy the input. Callers drop their own pointers
    // to it first.
    input->set_ = nullptr;
    std::erase_if(inputs_, [input](const auto& other) { return other.get() == input; });
}

}  // namespace Ku
