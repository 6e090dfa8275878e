/*
 * Provides the dialogs for the grid and for the steps of incremental moves, and the commands that
 * switch such moves on and off. Both dialogs build on `AdaptiveOrFixedCmd`, which keeps two radio
 * inputs opposite and hides the amounts while "Adaptive" is chosen. They differ in when they
 * write: the grid dialog on input events, with the former values kept for a way back, the other
 * one only at its end. The settings live in `SnapAndGridManager` and the grid options, where the
 * switch commands look them up each time.
 */
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/SnapAndGridManager.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Support/DialogCommand.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

Inference::SnapAndGridManager& snaps() {
    return *Inference::SnapAndGridManager::get();
}

bool hasSession(const CommandContext& context) {
    return context.assetSession();
}

/// A dialog that begins with the choice between "Adaptive" and "Fixed". The inputs from `addValue` and
/// `addAmount` are only shown for "Fixed".
class AdaptiveOrFixedCmd : public DialogCommand {
protected:
    using DialogCommand::DialogCommand;

    // Has to come before `addValue` and `addAmount`, which ask `fixed_` whether to show their
    // input.
    void addChoice(CommandInputSet* set, const char* adaptiveKey, const char* fixedKey, bool adaptive) {
        adaptive_ = BoolValueCommandInput::make(set, 0, named(adaptiveKey, "Adaptive"));
        fixed_ = BoolValueCommandInput::make(set, 1, named(fixedKey, "Fixed"));
        adaptive_->ui().presentationStyle = fixed_->ui().presentationStyle = CommandInputUI::radioLook;
        adaptive_->value(adaptive, false);
        fixed_->value(!adaptive, false);
    }
    template <class Input>
    Input* addValue(Input* input) {
        values_.push_back(input);
        input->show(isFixed());
        return input;
    }
    /// `value` is measured in `unit`. The user can only enter values greater than 0.
    RealValueCommandInput* addAmount(CommandInputSet* set, Info* info, const Ks::Units::Unit* unit,
                                     double value) {
        // The radio inputs have the numbers 0 and 1, so the first amount gets 2 and the next 3.
        // Inputs passed straight to `addValue` count too, so their own numbers have to fit this
        // sequence.
        auto* const input = RealValueCommandInput::make(set, std::uint8_t(2 + values_.size()), info, unit);
        input->value(unit->toInternal(value), false);
        input->minimumValue(true, 0, false);
        return addValue(input);
    }
    // Reverses the conversion in `addAmount`: apart from rounding, 15 passed in there comes back
    // as 15 here, whatever the internal unit.
    static double amount(const RealValueCommandInput* input) {
        return input->unit()->toThisUnit(input->value());
    }
    bool isFixed() const { return fixed_->value(); }

    // Leaves `adaptive_` opposite to `fixed_`, whichever input sent the event. Choosing "Adaptive"
    // first clears `fixed_`, while choosing "Fixed" goes straight on to clearing `adaptive_`. An
    // event from another input leaves the pair as it was.
    void onCommandInputEventSink(CommandInputEvent& event) override {
        if (event.commandInput() == adaptive_)
            fixed_->value(!adaptive_->value(), false);
        adaptive_->value(!isFixed(), false);
        for (CommandInputBase* value : values_)
            value->show(isFixed());
    }

private:
    BoolValueCommandInput *adaptive_ = nullptr, *fixed_ = nullptr;
    std::vector<CommandInputBase*> values_;
};

/// The dialog for the grid. All changes are shown immediately, and cancelling restores the former values.
class DefineGridCmd : public AdaptiveOrFixedCmd {
public:
    DefineGridCmd(CommandDefinition* definition, const CommandContext& context)
        : AdaptiveOrFixedCmd(definition, context) {
        // Called in this constructor, since the inputs start from the saved values below, which
        // are initialized only after the base class.
        createCommandInputs();
    }

protected:
    CommandInputSet* onCreateCommandInputs() override {
        auto* const set = CommandInputSet::make(this);
        addChoice(set, "AdaptiveInput", "FixedInput", wasAdaptive_);
        spacing_ = addAmount(set, named("GridSpacingInput", "Major Grid Spacing"),
                             ActiveAssetUtils::makeLengthUnit(), oldSpacing_);
        // The number 3 follows the 2 that `addAmount` gave to the spacing. The check box below
        // bypasses `addValue`, so it stays visible for "Adaptive".
        subdivisions_ = addValue(
            LinearCountCommandInput::make(set, 3, named("GridsubdivisionsInput", "Minor Subdivisions")));
        subdivisions_->value(oldSubdivisions_, false);
        numbers_ = BoolValueCommandInput::make(set, 4, named("ReferenceNumbers", "Reference Numbers"));
        numbers_->value(hadNumbers_, false);
        return set;
    }

    void onCommandInputEventSink(CommandInputEvent& event) override {
        // Goes first, because it brings the radio inputs into line before `isFixed` is read.
        AdaptiveOrFixedCmd::onCommandInputEventSink(event);
        snaps().adaptiveGrid(!isFixed());
        options_.showGridRefNumbers(numbers_->value());
        // The fixed grid keeps its last values while "Adaptive" is chosen or the spacing is
        // invalid. An invalid spacing also holds back a new number of subdivisions.
        if (!isFixed() || !spacing_->valid())
            return;
        fixedGrid_.spacing(amount(spacing_));
        fixedGrid_.subdivisions(subdivisions_->value());
    }

    // After `completed` there is nothing left to store. Any other reason puts back the four saved
    // values, changed or not.
    void onEnd(ETerminationReason reason) override {
        if (reason == completed)
            return;
        snaps().adaptiveGrid(wasAdaptive_);
        options_.showGridRefNumbers(hadNumbers_);
        fixedGrid_.spacing(oldSpacing_);
        fixedGrid_.subdivisions(oldSubdivisions_);
    }

private:
    // The order of these fields matters, as they are initialized from top to bottom: `options_`
    // gives `fixedGrid_`, which in turn gives the old spacing and subdivisions.
    Ks::Scene::GridOptionsGroup& options_ = *Ks::Scene::GridOptionsGroup::get();
    /// The grid for this design's unit. Still the same if a design with another unit is activated.
    const Ks::Scene::GridOptionsGroup::FixedGrid fixedGrid_ =
        options_.fixedGrid(ActiveAssetUtils::findSimpleLengthUnit()->abbreviation());
    const bool wasAdaptive_ = snaps().adaptiveGrid();
    const bool hadNumbers_ = options_.showGridRefNumbers();
    const double oldSpacing_ = fixedGrid_.spacing();
    const int oldSubdivisions_ = fixedGrid_.subdivisions();
    RealValueCommandInput* spacing_ = nullptr;
    LinearCountCommandInput* subdivisions_ = nullptr;
    BoolValueCommandInput* numbers_ = nullptr;
};

struct DefineGridCmdDef : DialogCommandDefinition<DefineGridCmd> {
    DefineGridCmdDef()
        : DialogCommandDefinition({.id = "DefineGridCmd",
                                   .name = localizedString("DefineGridCmd", "Grid Settings"),
                                   .icon = Resources::Grid(),
                                   .textCommand = {"DefineGridCmd", "Define Grid"},
                                   .groups = {CommandGroup::VisualizationGroup, CommandGroup::BaseGroup},
                                   .applies = hasSession}) {}
};
KU_ADDIN_MEMBER(DefineGridCmdDef);

/// The dialog for the steps of incremental moves. They are only stored when the user accepts the dialog.
class SetSnapValueCmd : public AdaptiveOrFixedCmd {
public:
    SetSnapValueCmd(CommandDefinition* definition, const CommandContext& context)
        : AdaptiveOrFixedCmd(definition, context) {
        createCommandInputs();
    }

protected:
    CommandInputSet* onCreateCommandInputs() override {
        auto* const set = CommandInputSet::make(this);
        addChoice(set, "SnapAdaptiveInput", "SnapFixedInput", snaps().adaptiveSnap());
        linear_ = addAmount(set, named("LinearSnapValueInput", "Linear Increments"),
                            ActiveAssetUtils::makeLengthUnit(), snaps().distanceSnapIncrement());
        rotation_ = addAmount(set, named("RotationalSnapValueInput", "Rotation Increments"),
                              ActiveAssetUtils::makeAngleUnit(), snaps().angleSnapIncrement());
        return set;
    }
    // One valid amount is enough here, so `onEnd` has to test each before reading it.
    bool inputsAreValid() const override { return linear_->valid() || rotation_->valid(); }

    void onEnd(ETerminationReason reason) override {
        if (reason != completed)
            return;
        // The choice is stored in either case, the amounts only for "Fixed". With a linear
        // increment of 5 and an invalid rotation, the 5 is stored and the former rotation
        // increment remains.
        snaps().adaptiveSnap(!isFixed());
        if (isFixed() && linear_->valid())
            snaps().distanceSnapIncrement(amount(linear_));
        if (isFixed() && rotation_->valid())
            snaps().angleSnapIncrement(amount(rotation_));
    }

private:
    RealValueCommandInput *linear_ = nullptr, *rotation_ = nullptr;
};

struct SetSnapValueCmdDef : DialogCommandDefinition<SetSnapValueCmd> {
    SetSnapValueCmdDef()
        : DialogCommandDefinition({.id = "SetSnapValueCmd",
                                   .name = localizedString("SetSnapValueCmd", "Set Increments"),
                                   .icon = Resources::SnapEnable(),
                                   .textCommand = {"SetSnapValueCmd", "Set snap value."},
                                   .applies = hasSession}) {}
};
KU_ADDIN_MEMBER(SetSnapValueCmdDef);

// Makes one of two opposite commands, visible only while it would change something. With
// incremental moves off, "Enable" is there and "Disable" isn't; running it swaps them.
CommandDeclaration incrementalMove(bool on, const char* id, const char* name, const char* help) {
    // Captures `on` by value, because the lambda outlives this call.
    const auto changes = [on](const CommandContext& context) {
        return hasSession(context) && snaps().enableIncerementalSnapping() != on;
    };
    return {.id = id,
            .name = localizedString(id, name),
            .icon = on ? Resources::SnapEnable() : Resources::SnapDisable(),
            .textCommand = {id, help},
            .stacking = StackingCategory::adaptiveSnapCategory,
            .domainIntent = L"Platform",
            .visible = changes,
            .applies = changes,
            .run = [on] { snaps().enableIncerementalSnapping(on); }};
}

const SimpleCommands incrementalMoveCommands{
    {"EnableAdaptiveSnapCmdDef",
     [] {
         return incrementalMove(true, "EnableAdaptiveSnapCmd", "Enable Incremental Move", "Enable snap.");
     }},
    {"DisableAdaptiveSnapCmdDef", [] {
         return incrementalMove(false, "DisableAdaptiveSnapCmd", "Disable Incremental Move", "Disable snap.");
     }}};

/// Switches incremental moves on and off, like the two commands above, but as a check box.
class ToggleIncrementalMoveCmdDef : public SimpleCommand,
                                    private ICheckboxControlHandler,
                                    private Ks::OptionEventSite {
public:
    // There is no `run` here: a change of the box arrives in `onValueChanged` instead.
    ToggleIncrementalMoveCmdDef()
        : SimpleCommand({.id = "ToggleIncrementalMoveCmd",
                         .name = localizedString("ToggleIncrementalMoveCmd", "Incremental Move"),
                         .applies = hasSession}) {
        // Lets the box follow changes made elsewhere, such as by the two commands above.
        Ks::OptionEventSource::get()->subscribe(this);
    }

private:
    InputControl* onInputControl() override {
        // Made on the first request and then reused. `box_` stays the owner, and the caller only
        // gets a pointer.
        if (!box_)
            box_.reset(CheckboxControl::make(info(), snaps().enableIncerementalSnapping(), this));
        return box_.get();
    }
    void onValueChanged(CheckboxControl* box) override { snaps().enableIncerementalSnapping(box->value()); }
    // The event isn't examined: whichever option changed, the box reads the setting again. Before
    // the box exists nothing is missed, since it is made with the current value.
    void optionValueChanged(Ks::OptionEvent&) override {
        if (box_)
            box_->value(snaps().enableIncerementalSnapping());
    }
    std::unique_ptr<CheckboxControl> box_;
};
KU_ADDIN_MEMBER(ToggleIncrementalMoveCmdDef);

}  // namespace
}  // namespace Ku::Commands
