#include "UI/Commands/Canvas/Camera/CameraCommand.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Scene/CameraTranscript.h"
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Canvas/SplitViewUtil.h"
#include "UI/Client/Commands/SelectCommand.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

namespace Ku {

CameraCmdEventSource* CameraCmdEventSource::get() {
    static CameraCmdEventSource instance;
    return &instance;
}

namespace Commands {

namespace {

/// Updates the OK button of the running command, whose state may depend on the view.
void refreshCommitControl() {
    const CommandMgr* manager = CommandMgr::getActiveCommandManager(-1);
    const CommandBase* active = manager->activeCommand();
    if (!manager->assetSession() || !active || dynamic_cast<CameraCmdDef*>(active->commandDefinition()) ||
        active->commandDefinition()->id() == SelectCmdDef::info()->key())
        return;
    CommandDefinitionMgr::get()->updateInputControlById(L"CommitCommand");
}

}  // namespace

CameraCmdDef::CameraCmdDef(Info* info) : CommandDefinition(info) {
    joinCommandGroup(CommandGroup::CameraGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    scriptable(false);
    readonly(true);
    InteractionEventSource::get()->subscribe(this);
}

bool CameraCmdDef::passive(const CommandContext& context) {
    int value = 0;
    context.argument(passiveArgumentName(), CommandContext::intType, value);
    return value == 1;
}

const Ks::UniqueString* CameraCmdDef::passiveArgumentName() {
    static const auto* name = Ks::UniqueString::find("Passive", true);
    return name;
}

const CommandContext& CameraCmdDef::passiveContext() {
    static const CommandContext context = [] {
        CommandContext made(CommandContext::programCode);
        made.addArgument(passiveArgumentName(), 1);
        return made;
    }();
    return context;
}

void CameraCmdDef::endInteraction(InteractionEvent& event) {
    // All camera definitions get this event, but one refresh is enough.
    static bool pending = false;
    if (event.interaction() != InteractionEvent::camera || std::exchange(pending, true))
        return;
    Ks::Application::get()->urgentTasks()->add([] {
        pending = false;
        refreshCommitControl();
    });
}

/// Whether the command would turn a drawing, which is a sheet of paper.
static bool wouldTurnDrawing(const Ks::IString& command, const CommandContext& context) {
    constexpr std::wstring_view turning[] = {
        L"OrbitCommand",          L"FreeOrbitCommand",      L"ConstrainedOrbitCommand", L"LookAtCommand",
        L"PowerAxisOrbitCommand", L"TrackballOrbitCommand", L"SetOrbitCenterCommand"};
    return context.asset() && context.asset()->assetTypeIdentifier() == Ks::drawingAssetType &&
           std::ranges::count(turning, command);
}

bool CameraCmdDef::onIsApplicable(const CommandContext* context) const {
    return context && context->assetSession() && ActiveAssetUtilsUI::graphicsView(context->assetSession()) &&
           !wouldTurnDrawing(id(), *context);
}

bool CameraCmdDef::isOverNothing(const CommandContext& menu) {
    const auto under = SceneEvaluator::get(QCursor::pos());
    return !BrowserManager::isInBrowser(menu) && under && under->sceneSelection().isBackground();
}

bool CameraCmdDef::isCanvasMenuWithoutSelection(const CommandContext& menu) {
    const Ks::SelectionSet* selection = SelectionMgr::activeSessionSelectionSet();
    return !BrowserManager::isInBrowser(menu) && (!selection || selection->isEmpty());
}

CommandDeclaration cameraCommand(CommandDeclaration command) {
    command.groups = {CommandGroup::CameraGroup, CommandGroup::BaseGroup};
    command.scriptable = false;
    command.undisturbing = true;
    command.domainIntent = L"Platform";
    command.applies = [](const CommandContext& context) {
        return ActiveAssetUtilsUI::graphicsView(context.assetSession()) != nullptr;
    };
    return command;
}

CameraCmd::CameraCmd(CameraCmdDef* definition, const CommandContext& context)
    : InteractiveCommandBase(definition, context), passive_(CameraCmdDef::passive(context)) {
    isReportV2(true);
    domainIntent(L"Platform");
    repeatable(false);
    usesCommandDialog(false);
}

void CameraCmd::onActivate() {
    InteractiveCommandBase::onActivate();
    if (selectionManager())
        selectionManager()->suspendSelection();
    MouseEventSource::get()->subscribe(this);
    MessageBoxEventSource::get()->subscribe(this);
}

void CameraCmd::onDeactivate() {
    endInteraction();
    MouseEventSource::get()->unsubscribe(this);
    MessageBoxEventSource::get()->unsubscribe(this);
    if (selectionManager())
        selectionManager()->resumeSelection();
    InteractiveCommandBase::onDeactivate();
}

void CameraCmd::terminateCommand() {
    if (!Ks::TranscriptMgr::get()->replaying() && !std::exchange(terminated_, true))
        cancelAndEndCommand();
}

Ks::IString CameraCmd::getMouseModeStr() {
    static constexpr const wchar_t* names[] = {L"Veltra",     L"Contoura", L"Artifex",
                                               L"SolidWorks", L"Buildlet", L"Grindel"};
    const int mode = UIBaseOptionGroup::get()->mouseNavigationMode();
    return names[mode >= 0 && mode < int(std::size(names)) ? mode : 0];
}

void CameraCmd::onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) {
    InteractiveCommandBase::onPrepareAnalyticsReportV2(report, reason);
    if (reason != completed || !shortcutUsed)
        return;
    report.addAttribute(getMouseModeStr(), "ShortcutMode");
    report.accessPoint("HotKey");
}

void CameraCmd::mouseMove(MouseEvent& event) {
    // A command that the user has chosen works in the window under the mouse, so that window is activated.
    if (!passive_ && event.sender() && !event.sender()->isActiveWindow())
        event.sender()->activateWindow();
}

void CameraCmd::mouseUp(MouseEvent& event) {
    if (event.button() != Qt::LeftButton)
        return;
    if (endOnClick_)
        terminateCommand();
    endOnClick_ = std::exchange(dragEnded_, false);
}

void CameraCmd::messageBoxShown(MessageBoxEvent& event) {
    if (event.timing() == Ks::Event::before)
        endInteraction();
}

std::optional<SceneEvaluator> CameraCmd::sceneUnder(const MouseEvent& event) {
    auto under = SceneEvaluator::get(event.position());
    if (under && under->camera()->projection() == Ks::Scene::EProjection::screenSpace)
        under.reset();
    return under;
}

void CameraCmd::startDrag() {
    endOnClick_ = false;
    interacting_ = true;
    InteractionEvent event(assetSession(), InteractionEvent::camera);
    InteractionEventSource::get()->fireStartInteraction(event);
}

void CameraCmd::endDrag(const MouseEvent& event) {
    endInteraction();
    shortcutUsed |= event.button() == Qt::MiddleButton || event.modifierMask() != 0;
    dragEnded_ = true;
}

void CameraCmd::endInteraction() {
    if (!std::exchange(interacting_, false))
        return;
    InteractionEvent event(assetSession(), InteractionEvent::camera);
    InteractionEventSource::get()->fireEndInteraction(event);
}

void cameraMoved(CameraCmdEvent::CameraCmdType type, GraphicsView* view, Ks::Scene::Camera& camera,
                 double factor, const DrGeVector3d& offset) {
    if (type == CameraCmdEvent::Orbit)
        view->navora().performCamOperations();
    else
        SplitViewUtil::get()->performWindowSync(
            type == CameraCmdEvent::Pan ? SplitViewUtil::pan : SplitViewUtil::zoom, view, factor, offset);
    if (Ks::TranscriptMgr::get()->recordSmoothCameraChange())
        Ks::Scene::TranscriptCameraTrigger trigger(&camera);
    CameraCmdEvent event(type);
    CameraCmdEventSource::get()->fireCameraCmdChange(event);
    if (auto* window = WorkspaceWindow::activeWorkspaceWindow())
        window->invalidate();
}

}  // namespace Commands
}  // namespace Ku
