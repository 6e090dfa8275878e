/*
 * Links controls to command definitions in both directions. `inputControl` finds the control of a
 * definition: its own, else a registered one, else a plain one made on demand. `changed` goes the
 * other way and invalidates the definition, unless a definition is just being asked for its
 * control.
 */
#include "UI/Client/Framework/InputControl.h"

namespace Ku {

namespace {
/// The controls that were registered with `setInputControlForCmdDefUI`.
std::map<CommandDefinition*, InputControl*>& registered() {
    // Never deleted, so that controls destroyed at exit can still remove themselves from the map.
    static auto* controls = new std::map<CommandDefinition*, InputControl*>;
    return *controls;
}

/// Above 0 while definitions are asked for their controls. If a definition fills its control in this call,
/// toolbars needn't be updated.
int asking = 0;

// Owns the fallback controls, one for each definition, until the definition is removed. The
// removal also clears the registered entry.
class PlainControls : public CommandDefinitionEventSite {
public:
    static PlainControls* get() {
        static auto* instance = new PlainControls;
        return instance;
    }
    InputControl* control(CommandDefinition* definition) {
        auto& control = controls_[definition];
        if (!control)
            control = std::make_unique<InputControl>(definition->info());
        return control.get();
    }

private:
    PlainControls() { CommandDefinitionEventSource::get()->subscribe(this); }
    void commandDefinitionRemoved(CommandDefinitionEvent& event) override {
        controls_.erase(event.definition());
        registered().erase(event.definition());
    }
    std::map<CommandDefinition*, std::unique_ptr<InputControl>> controls_;
};
}  // namespace

InputControl::~InputControl() {
    // Searches by value, since one control may be registered for several definitions.
    std::erase_if(registered(), [this](const auto& entry) { return entry.second == this; });
}

void InputControl::info(Info* info) {
    info_ = info;
    changed();
}

void InputControl::changed() {
    if (asking)
        return;
    CommandDefinition* definition = nullptr;
    for (const auto& [owner, control] : registered()) {
        if (control == this)
            definition = owner;
    }
    // An unregistered control, such as a plain one, is matched through the key of its info.
    if (!definition)
        definition = CommandDefinitionMgr::get()->findCommandDefinitionById(info_->key());
    if (definition)
        definition->invalidate();
}

void ListControl::items(const std::vector<Info*>& items) {
    items_ = items;
    // Compares addresses, so a new entry with the same texts doesn't keep the selection.
    if (std::find(items_.begin(), items_.end(), selected_) == items_.end())
        selected_ = nullptr;
    changed();
}

void ListControl::selectedItem(Info* item) {
    if (std::exchange(selected_, item) != item)
        changed();
}

void ListControl::choose(Info* item) {
    aborted_ = false;
    handler_->onListSelectionChanged(item);
    // The handler may have replaced the entries.
    const bool stillListed = std::find(items_.begin(), items_.end(), item) != items_.end();
    // Choosing the control's own info reaches the handler but doesn't become the selection.
    if (!aborted_ && stillListed && item != info())
        selectedItem(item);
    changed();
}

void MenuControl::items(const std::vector<MenuItem*>& items) {
    items_ = items;
    changed();
}

void MenuControl::selectItem(MenuItem* item, bool selected, bool notify) {
    // The state is stored even if `notify` is false; only the update is left out.
    if (item && std::exchange(item->selected, selected) != selected && notify)
        changed();
}

void MenuControl::choose(MenuItem* item) {
    // Toggled before the call, so that the handler sees the new state.
    if (item->checkable)
        item->selected = !item->selected;
    handler_->onMenuSelectionChanged(item);
    changed();
}

void CheckboxControl::value(int state) {
    if (std::exchange(value_, state) != state)
        changed();
}

void CheckboxControl::toggle() {
    // Any state other than 0 counts as set: both 1 and 2 become 0.
    value(value_ ? 0 : 1);
    handler_->onValueChanged(this);
}

InputControl* CmdDefUIUtility::inputControl(CommandDefinition* definition) {
    if (!definition)
        return nullptr;
    // A counter, since calls may nest: after 1, 2, 1 the outer call still suppresses updates.
    ++asking;
    InputControl* own = definition->ownInputControl();
    --asking;
    if (own)
        return own;
    const auto found = registered().find(definition);
    return found != registered().end() ? found->second : PlainControls::get()->control(definition);
}

void CmdDefUIUtility::setInputControlForCmdDefUI(CommandDefinition* definition, InputControl* control) {
    // Creates the subscriber, without which entries of removed definitions would stay in the map.
    PlainControls::get();
    if (control)
        registered()[definition] = control;
    else
        registered().erase(definition);
    if (!asking)
        definition->invalidate();
}

}  // namespace Ku
