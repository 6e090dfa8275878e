/*
 * Offers two commands around one shared LuxtraceSettings object: a toggle that starts or ends ray
 * tracing in the active canvas, and a dialog that edits the settings. The toggle creates a
 * QtInCanvasRenderController and then relies on its ended signal to restore the command's name and
 * icon. The dialog needs no running controller: each input event writes the settings, and a change
 * that affects the picture also resumes an active controller. Cancelling writes back a copy made
 * when the dialog was opened.
 */
#include "Platform/Base/Analytics.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Commands/Render/InCanvas/QtInCanvasRenderController.h"
#include "UI/Commands/Support/DialogCommand.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

using Settings = Ks::Scene::LuxtraceSettings;

// Without a session, or with a session that has no active environment, the answer is yes; an
// active environment must be the render workspace. A yes therefore does not promise a session, so
// toggle() tests for it again.
bool mayBeRayTraced(const CommandContext& context) {
    const AssetSession* const session = context.assetSession();
    return !session || !session->activeEnvironment() || isRenderWorkspace(*session);
}

/// Switches the ray tracing of the active canvas on and off.
class InCanvasRenderCmdDef : public SimpleCommand, public QObject {
public:
    InCanvasRenderCmdDef()
        : SimpleCommand({.id = "InCanvasRenderCommand",
                         .name = startName(),
                         .icon = Resources::ViewRealistic(),
                         .undisturbing = true,
                         .domainIntent = L"Render",
                         .applies = mayBeRayTraced,
                         .run = [this](const CommandContext& context) { toggle(context.assetSession()); }}) {}
    // With no active controller this deletes null, which does nothing. Otherwise the controller's
    // destructor runs end(), which emits ended while this object is still whole enough for the
    // connected lambda to change its appearance.
    ~InCanvasRenderCmdDef() override { delete QtInCanvasRenderController::active(); }

private:
    static Ks::IString startName() { return localizedString("InCanvasRenderCommand", "In-canvas Render"); }

    // A running controller is ended first, whatever session is passed in, so a second one is not
    // started beside it.
    void toggle(AssetSession* session) {
        if (auto* const display = QtInCanvasRenderController::active())
            return display->end();
        if (!session || !SceneUtilities::getActiveAssetGraphicView())
            return;
        // The pointer is not kept here: the canvas becomes the Qt parent, and the controller
        // registers itself as the active one. Since ended comes from end(), the start name and
        // icon return however the ray tracing stops, be it by this command, by a closing session
        // or by the canvas being destroyed.
        connect(new QtInCanvasRenderController(SceneUtilities::getActiveGraphicsCanvas(), session),
                &QtInCanvasRenderController::ended, this,
                [this] { changeAppearance(startName(), Resources::ViewRealistic()); });
        changeAppearance(localizedString("InCanvasRenderStopCommand", "In-canvas Render Stop"),
                         Resources::ViewRealisticDisable());
        CommandDefinitionMgr::get()->invalidate();
    }
};
KU_ADDIN_MEMBER(InCanvasRenderCmdDef);

/// All changes have an immediate effect. Cancelling restores the former values.
class InCanvasRenderSettingsCmd : public DialogCommand {
public:
    InCanvasRenderSettingsCmd(CommandDefinition* definition, const CommandContext& context)
        : DialogCommand(definition, context) {
        domainIntent(L"Render");
        getCmdUIData()->setCmdDialogCategory(Ks::UniqueString::find("InCanvasRenderSettingsCategory", true),
                                             {360, 300}, {360, 300});
        // Belongs in this constructor's body, where before_ already holds its copy and this
        // class's override is in force. In a base class constructor neither would be true.
        createCommandInputs();
    }

protected:
    CommandInputSet* onCreateCommandInputs() override {
        auto* const set = CommandInputSet::make(this);
        auto* const group = CommandInputGroup::makeGroup(
            set, 1, named("PerformanceGroupInput", "Performance Options", "infoPerformanceGroup"), 1);
        addNote(group, 2,
                named("PerformanceGroupTextInput", "Performance Options Text", "infoPerformanceGroupText"),
                localizedString("PerformanceGroupText", "These settings only affect in-canvas rendering."));

        mode_ = SwitchButtonCommandInput::make(
            set, 3, named("PerformanceSwitchInput", "Performance Mode Switch", "infoPerformanceSwitch"));
        mode_->ui().presentationStyle = CommandInputUI::fullWidth;
        mode_->addRadioButton(localizedString("PerformanceSwitch1Text", "Fast"));
        mode_->addRadioButton(localizedString("PerformanceSwitch2Text", "Advanced"));
        // The index follows the order in which the buttons were added, 0 for Fast and 1 for
        // Advanced, and isFast() depends on it. Adding or reordering buttons means changing both
        // places.
        mode_->value(before_.performanceMode == Settings::fast ? 0 : 1, false);
        group->addGroupItem(mode_);
        fastNote_ = addNote(
            group, 4,
            named("PerformanceSwitchInputText", "Performance Mode Switch Text", "infoPerformanceSwitchText"),
            localizedString("PerformanceSwitchText", "    Materials and lighting are simplified."));
        fastNote_->show(before_.performanceMode == Settings::fast);

        resolution_ = RangeCommandIntInput::make(
            set, 6, named("LimitResolutionInput", "Limit Resolution to (20% - 100%)", "infoLimitResolution"));
        resolution_->range(20, 100);
        // The setting is a fraction and the input a whole percentage, so 0.5 shows as 50. Rounding
        // keeps a product such as 56.999996 from showing as 56.
        resolution_->value(std::min(100, int(std::lround(before_.resolutionLimit * 100))), false);
        group->addGroupItem(resolution_);
        lockView_ = BoolValueCommandInput::make(set, 7, named("LockViewInput", "Lock View", "infoLockView"));
        lockView_->value(before_.lockView, false);
        return set;
    }

    // Does not ask which input changed: all three values are read and applied together, and
    // apply() finds out whether the picture is affected. A resolution of 55 is stored as 0.55.
    void onCommandInputEventSink(CommandInputEvent&) override {
        fastNote_->show(isFast());
        apply(isFast() ? Settings::fast : Settings::advanced, float(resolution_->value()) / 100,
              lockView_->value());
    }

    // Other reasons need no work, because the values were applied while the user edited them. Only
    // the three values of this dialog are put back, so a quality limit moved in the canvas
    // meanwhile is kept.
    void onEnd(ETerminationReason reason) override {
        DialogCommand::onEnd(reason);
        if (reason == cancelled)
            apply(before_.performanceMode, before_.resolutionLimit, before_.lockView);
    }

    // Reads the inputs and not the settings, and reports nothing for a cancelled dialog, whose
    // values are taken back.
    void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) override {
        if (reason == cancelled)
            return;
        report.addAttribute(isFast() ? L"Fast" : L"Advanced", "Quality");
        report.addAttribute(std::to_wstring(resolution_->value()), "Limit Resolution");
        report.addAttribute(
            lockView_->value() ? L"Lock View Option Selected" : L"Lock View Option Not Selected",
            "Lock View");
    }

private:
    static TextAreaCommandInput* addNote(CommandInputGroup* group, std::uint8_t id, Info* info,
                                         const Ks::IString& text) {
        auto* const note = TextAreaCommandInput::make(group->commandInputSet(), id, info);
        note->ui().presentationStyle = CommandInputUI::fullWidth | CommandInputUI::iconOnly;
        note->ui().numRows = 2;
        note->setTextPlain(true);
        note->readOnly(true);
        note->value(text, false);
        group->addGroupItem(note);
        return note;
    }

    bool isFast() const { return mode_->value() == 0; }

    static void apply(Settings::PerformanceMode mode, float resolutionLimit, bool lockView) {
        Settings& settings = *Settings::get();
        // Must be worked out before the assignments, after which both sides would be equal.
        // Changing only the view lock leaves a paused picture paused. The comparison is exact: a
        // stored 0.333 shows as 33, so the first input event writes 0.33 and counts as a change.
        const bool changesPicture =
            mode != settings.performanceMode || resolutionLimit != settings.resolutionLimit;
        settings.performanceMode = mode;
        settings.resolutionLimit = resolutionLimit;
        settings.lockView = lockView;
        if (changesPicture)
            resumeInCanvasRenderIfPaused();
    }

    // A copy and not a reference, since apply() overwrites the shared object while the dialog is
    // open.
    const Settings before_ = *Settings::get();
    SwitchButtonCommandInput* mode_ = nullptr;
    TextAreaCommandInput* fastNote_ = nullptr;
    RangeCommandIntInput* resolution_ = nullptr;
    BoolValueCommandInput* lockView_ = nullptr;
};

// Asks only for an asset session, not for the render workspace, so the settings can be opened
// where the toggle is not offered.
struct InCanvasRenderSettingsCmdDef : DialogCommandDefinition<InCanvasRenderSettingsCmd> {
    InCanvasRenderSettingsCmdDef()
        : DialogCommandDefinition(
              {.id = "InCanvasRenderSettingsCommand",
               .name = localizedString("InCanvasRenderSettingsCommand", "In-canvas Render Settings"),
               .icon = Resources::InCanvasRenderSettings(),
               .applies = [](const CommandContext& context) { return context.assetSession(); }}) {}
};
KU_ADDIN_MEMBER(InCanvasRenderSettingsCmdDef);

}  // namespace

}  // namespace Ku::Commands
