/*
 * Lets the user raise or lower the ground of a design, by typing an offset or by dragging a
 * manipulator in the canvas. Input events send the resulting offset to the scene as a preview,
 * while the asset settings keep the stored value until the dialog ends as completed. The offset is
 * the sum of two parts, a base taken when the command starts and the value of the offset input,
 * and this sum is both previewed and stored. The manipulator exists only while the dialog is
 * active and the adaptive box is clear.
 */
#include "Platform/Scene/Photo/Luxtrace.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/GroundMarks.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Canvas/Views/ViewCommand.h"
#include "UI/Commands/Support/DialogCommand.h"

namespace Ku::Commands {

namespace {

/// Moves the ground up or down. The design is only changed when the user accepts the dialog.
class GroundPlaneOffsetCommand : public DialogCommand {
public:
    GroundPlaneOffsetCommand(CommandDefinition* definition, const CommandContext& context)
        : DialogCommand(definition, context), startOffset_(settings() ? settings()->groundPlaneOffset() : 0) {
        // The inputs are created here and not by the base class, since they depend on
        // startOffset_, which is only set once the base class is constructed.
        createCommandInputs();
    }

protected:
    CommandInputSet* onCreateCommandInputs() override {
        auto* const set = CommandInputSet::make(this);
        adaptiveInput_ =
            BoolValueCommandInput::make(set, 0, named("GroundPlaneOffsetAdaptiveInput", "Adaptive"));
        // A stored offset of exactly 0 counts as adaptive: the box starts ticked and the offset
        // input is disabled below. With a stored offset of 250 the box starts clear and the input
        // is enabled.
        adaptiveInput_->value(startOffset_ == 0, false);
        offsetInput_ = RealValueCommandInput::make(set, 1, named("GroundPlaneOffsetTransformInput", "Offset"),
                                                   ActiveAssetUtils::makeLengthUnit());
        offsetInput_->minimumValue(true, -farthest, true);
        offsetInput_->maximumValue(true, farthest, true);
        offsetInput_->enable(!adaptiveInput_->value());
        return set;
    }

    void onActivate() override {
        DialogCommand::onActivate();
        showManipulator();
    }
    // The manipulator refers to the offset input, so it goes first, before the base class
    // deactivates the dialog.
    void onDeactivate() override {
        manipulator_.reset();
        DialogCommand::onDeactivate();
    }

    void onCommandInputEventSink(CommandInputEvent& event) override {
        // Runs for ticking and for clearing the box. With a base of 250 and an input of 30 the
        // ground is at 280; after either change both parts are 0. The manipulator takes the base
        // when it is built, so it is built anew.
        if (event.commandInput() == adaptiveInput_) {
            // After this change, the offset is measured from the automatic height of the ground again.
            startOffset_ = 0;
            offsetInput_->value(0, false);
            offsetInput_->enable(!adaptiveInput_->value());
            showManipulator();
        }
        // While the input is invalid, the last valid preview stays in the scene.
        if (offsetInput_->valid())
            preview(offset());
    }

    void onEnd(ETerminationReason reason) override {
        // Comparing with the stored offset avoids a transaction that changes nothing, for example
        // when the user accepts the dialog untouched.
        if (reason == completed && offsetInput_->valid() && settings() &&
            settings()->groundPlaneOffset() != offset()) {
            const CommandDefinition& definition = *commandDefinition();
            Ks::TransactionScope step(asset()->transactionMgr(), definition.info()->name(), definition.id());
            settings()->groundPlaneOffset(offset());
            step.commit();
        }
        // Ends the preview for every reason, so that a cancelled dialog leaves no shifted ground
        // behind. It comes after the commit, when the settings already hold the new offset.
        preview({});
        DialogCommand::onEnd(reason);
    }

private:
    /// The largest offset in centimetres. It is limited, since scenes are drawn with single precision.
    static constexpr double farthest = 1e9;

    Ks::CommonData::CommonDataAssetSettings* settings() const {
        return Ks::CommonData::CommonDataAssetSettings::of(asset());
    }
    // With a stored offset of 250, an input of -50 gives 200.
    double offset() const { return startOffset_ + offsetInput_->value(); }
    void preview(std::optional<double> offset) const {
        if (auto* const scene = Ks::Scene::SceneAssetAdapter::of(asset()))
            scene->previewGroundPlaneOffset(offset);
    }
    void showManipulator() {
        manipulator_.reset();
        if (!adaptiveInput_->value() && asset())
            manipulator_.emplace(offsetInput_, startOffset_);
    }

    BoolValueCommandInput* adaptiveInput_ = nullptr;
    RealValueCommandInput* offsetInput_ = nullptr;
    std::optional<GroundManipulator> manipulator_;
    double startOffset_;
};

bool hasMovableGround(const CommandContext& context) {
    const Ks::Scene::IViewFragmentNode model(ViewCmdUtility::getActiveModelFragmentNode());
    return context.isModelingAsset() && model.target() && !Ks::Scene::LuxtraceSettings::get()->isEnabled();
}

struct GroundPlaneOffsetCmdDef : DialogCommandDefinition<GroundPlaneOffsetCommand> {
    GroundPlaneOffsetCmdDef()
        : DialogCommandDefinition({.id = "GroundPlaneOffsetCommand",
                                   .name = localizedString("GroundPlaneOffsetCommand", "Ground Plane Offset"),
                                   .groups = {CommandGroup::VisualizationGroup, CommandGroup::BaseGroup},
                                   .readonly = false,
                                   .applies = hasMovableGround}) {}
};
KU_ADDIN_MEMBER(GroundPlaneOffsetCmdDef);

}  // namespace
}  // namespace Ku::Commands
