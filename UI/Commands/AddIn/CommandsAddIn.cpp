/*
 * Builds the add-in that owns the commands and their helpers. Each member registers a maker under
 * its name through AddInMember; when the add-in is constructed, it runs the makers in the order of
 * the list and keeps the results. A new member therefore needs both a registration and a place in
 * the list, and a mismatch either way is reported. After loading, the add-in reads toolbars and
 * HUDs and subscribes to command events, which later start mouse navigation. The host gets the
 * single instance through GetIAddIn.
 */
#include "UI/Commands/AddIn/CommandsAddIn.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/ExtendedInfoLoader.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Styles/IStyleCollector.h"
#include "UI/Client/Toolbars/HUD.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Canvas/Camera/PassiveCameraCmdAgent.h"
#include "UI/Commands/Canvas/Camera/SpaceMouseCommands.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku {

Ks::HString CommandsAddInIdentifier() {
    return "Commands";
}

namespace Commands {

namespace {

/// The names of all members of the add-in (see `AddInMember`), in the order in which they are made. They are
/// destroyed in the opposite order.
constexpr std::string_view order[] = {
    "CloudBrowserQuestions",
    "DefaultShellFactory",
    "DebugEnvironmentDef",
    "AssetShellCmdDef",
    "ExitApplicationCmdDef",
    "OfflineNotices",
    "ClearUserCacheCmdDef",
    "ServiceUtilityCmdDef",
    "UpdateNowCmdDef",
    "SwitchAssetCmdDef",
    "CopyToDesktopCmdDef",
    "ExportCmdDef",
    "SaveDocumentAsCmdDef",
    "SaveAsImageCmdDef",
    "NewDocumentCmdDef",
    "NewFromLocalCmdDef",
    "NewSingleDocumentCmdDef",
    "RenameCommandDef",
    "OpenDocumentCmdDef",
    "SaveDocumentCmdDef",
    "CloseAllDocumentsCmdDef",
    "CurrentlyOpenDocumentsCmdDef",
    "RecentDocumentsCmdDef",
    "CreateFromDesignCmdDef",
    "ConvertToDMDesignCmdDef",
    "ConvertToPMDesignCmdDef",
    "SaveAsAndReplaceCmdDef",
    "ContinueDragFromDashboardCmdDef",
    "CyclonOpenAttachmentCmdDef",
    "CyclonFileImportCmdDef",
    "AutoSaveCmdDef",
    "CyclonSaveCmdDef",
    "CyclonSaveAsCmdDef",
    "CyclonSaveNonVeltraFileCmdDef",
    "CyclonNewItemCmdDef",
    "CyclonNotifyMessageCmdDef",
    "CyclonFileBrowserCmdDef",
    "CyclonLaunchStandaloneBrowserCmdDef",
    "CyclonOpenDetailsCommandDef",
    "CyclonRefreshRenamedItemCmdDef",
    "CyclonCreateMilestoneCmdDef",
    "CyclonUpdateMilestoneCmdDef",
    "CyclonCreateVersionCmdDefFromCtxMenu",
    "CyclonCreateVersionCmdDefFromFileMenu",
    "CyclonSaveAsLatestCmdDef",
    "ChooseVersionCmdDef",
    "ShowHistoryCmdDef",
    "ShowComponentHistoryCmdDef",
    "FileSubmenuCmdDef",
    "V3ZFileImportCmdDef",
    "ShowJobManagerDlgCmdDef",
    "LearningPaletteCmdDef",
    "ShowLearningPaletteCmdDef",
    "HideLearningPaletteCmdDef",
    "ScriptingDocumentationCmdDef",
    "AboutBoxCmdDef",
    "ReportProblemCmdDef",
    "DropdownHandleTestCmdDef",
    "DemoControls2CmdDef",
    "TestToolkitCmdDef",
    "TestOptionGroupCmdDef",
    "TestTableCmdDef",
    "TestTabBarCmdDef",
    "ShowHUDCmdDef",
    "AnnotateLogFileCmdDef",
    "GatherDiagnosticsCmdDef",
    "AskAndRunCmdDef",
    "CutCmdDef",
    "DeleteCmdDef",
    "RepeatCmdDef",
    "HideTextCommandsCmdDef",
    "ShowTextCommandsCmdDef",
    "RunTestsCmdDef",
    "ProductTourGuideCmdDef",
    "ShareCmdDef",
    "ShowNavigationToolbarCmdDef",
    "HideNavigationToolbarCmdDef",
    "ShowBrowserCmdDef",
    "HideBrowserCmdDef",
    "ShowPerformanceOverlayCmdDef",
    "HidePerformanceOverlayCmdDef",
    "HelpGroupCmdDef",
    "HelpCmdDef",
    "LearningAndHelpCmdDef",
    "CommunityCmdDef",
    "SupportAndDiagnosticsCmdDef",
    "LearningAndTutorialsCmdDef",
    "BlogCmdDef",
    "APIHelpCmdDef",
    "SearchCmdDef",
    "ForumCmdDef",
    "SubmitAnIdeaCmdDef",
    "CrewlineCmdDef",
    "WhatsNewCmdDef",
    "ReleaseNotesCmdDef",
    "GalleryCmdDef",
    "ExchangeAppStoreCmdDef",
    "SubscriptionCmdDef",
    "CheckUpdatesCmdDef",
    "GraphicsDiagnosticsCmdDef",
    "VideosCmdDef",
    "FeedbackCmdDef",
    "THOAnalyticsCmdDef",
    "PreReleaseFeedbackCmdDef",
    "JoinDiscussionCmdDef",
    "MuseboxCmdDef",
    "QuickStartCmdDef",
    "TutorialsCmdDef",
    "MinimizeCmdDef",
    "ZoomWindowCmdDef",
    "BringAllToFrontCmdDef",
    "EnableAdaptiveSnapCmdDef",
    "DisableAdaptiveSnapCmdDef",
    "ToggleIncrementalMoveCmdDef",
    "SetSnapValueCmdDef",
    "OpenWebBrowserCmdDef",
    "ResetToDefaultLayoutCmdDef",
    "PreferencesCmdDef",
    "RunScriptCmdDef",
    "ToolsCmdDef",
    "ScriptsManagerCmdDef",
    "WorkOfflineCmdDef",
    "UploadCmdDef",
    "CollaborationMockDebugCmdDef",
    "MissingXRefMockDebugCmdDef",
    "ZoomFitCmdGroupDef",
    "OrbitCmdDef",
    "FreeOrbitCmdDef",
    "ConstrainedOrbitCmdDef",
    "ResetOrbitCenterCmdDef",
    "SetOrbitCenterCmdDef",
    "PowerAxisOrbitCmdDef",
    "PowerTrackballOrbitCmdDef",
    "LookAtCmdDef",
    "PanCmdDef",
    "ZoomCmdDef",
    "FitCmdDef",
    "ZoomWindowViewCmdDef",
    "RollViewCmdDef",
    "ViewsCmdDef",
    "ViewWidgetCmdDef",
    "ShowOrientixCmdDef",
    "HideOrientixCmdDef",
    "FindInWindowCmdDef",
    "FindInBrowserCmdDef",
    "VisibilityOverrideCmdDef",
    "GroundPlaneOffsetCmdDef",
    "ShowWorkspaceFullScreenCmdDef",
    "ShowWorkspaceNormalCmdDef",
    "DashboardModeOpenCmdDef",
    "DashboardModeCloseCmdDef",
    "DashboardModeSwitchCmdDef",
    "ActivateProjectFilterCmdDef",
    "ShowActivityFeedCmdDef",
    "HideActivityFeedCmdDef",
    "ViewCommentCmdDef",
    "CommentInteractiveCmdDef",
    "ShowVeltraHomeCmdDef",
    "ReturnToEnvironmentCmdDef",
    "CycleWorkspacesForwardCmdDef",
    "CycleWorkspacesBackwardCmdDef",
    "StartTranscriptingCmdDef",
    "StartPerfTranscriptingCmdDef",
    "StopTranscriptingCmdDef",
    "ReplayTranscriptCmdDef",
    "ShowDebugDialogCmdDef",
    "HideDebugDialogCmdDef",
    "ShowCommandPaletteCmdDef",
    "HideCommandPaletteCmdDef",
    "DestroyDebugDialogCmdDef",
    "ShowQMLCommandPaletteCmdDef",
    "HideQMLCommandPaletteCmdDef",
    "ShowQMLCommandPropertyPaletteCmdDef",
    "HideQMLCommandPropertyPaletteCmdDef",
    "ShareSheetsCmdDef",
    "ViewDisplayCmdDef",
    "ViewEffectCmdDef",
    "ViewGraphicsPresetCmdDef",
    "ViewDomeCmdDef",
    "ViewGroundPlaneCmdDef",
    "ViewGroundShadowCmdDef",
    "ViewGroundReflectionCmdDef",
    "ViewAmbientOcclusionCmdDef",
    "ViewNPREffectCmdDef",
    "ViewEnvironmentCmdDef",
    "ViewMSAACmdDef",
    "ViewSelectionEffectCmdDef",
    "ViewVisualStyleCmdDef",
    "ViewCameraCmdDef",
    "ViewObjectShadowCmdDef",
    "ViewColorCyclingOnCmdDef",
    "ViewColorCyclingOffCmdDef",
    "ViewColorCyclingToggleCmdDef",
    "ViewLayoutGridOnCmdDef",
    "ViewLayoutGridLockCmdDef",
    "ToggleGridSnapCmdDef",
    "ViewLayoutGridCmdDef",
    "DefineGridCmdDef",
    "InCanvasRenderCmdDef",
    "InCanvasRenderSettingsCmdDef",
    "SplitViewWindowSyncCmdDef",
    "SplitViewWindowSyncOnCmdDef",
    "ViewPortCmdBaseDef",
    "SingleViewCmdDef",
    "MultiViewCmdDef",
    "ResetSingleViewCmdDef",
    "SplitViewResetCmdDef",
    "SplitViewVisualStyleCmdDef",
    "SplitViewCameraCmdDef",
    "AddNamedViewCmdDef",
    "RemoveNamedViewCmdDef",
    "UpdateNamedViewCameraCmdDef",
    "UpdateNamedViewNameCmdDef",
    "RestoreCameraCmdDef",
    "NotifyAutoSaveFilesCmdDef",
    "EditFileFromUrlCmdDef",
    "HomeCmdDef",
    "GoBackwardCmdDef",
    "GoForwardCmdDef",
    "RefreshCmdDef",
    "UserDisplayNameCmdDef",
    "CurrentlyOpenPagesCmdDef",
    "CloseAllDocumentTabsCmdDef",
    "CloseDocumentTabCmdDef",
    "CycleTabsForwardCmdDef",
    "CycleTabsBackwardCmdDef",
    "GoToMyProfileCmdDef",
    "GoToMyAccountCmdDef",
    "MyCloudCmdDef",
    "UserHubsCmdDef",
    "JoinTeamCmdDef",
    "OldUserToTeamFromInviteCmdDef",
    "PersonalHubRetirementCmdDef",
    "CloudLogoutCmdDef",
    "LoquoLogoutCmdDef",
    "CloseAllDocumentsAndLogoutCmdDef",
    "AutoLoginCmdDef",
    "MockLoginCmdDef",
    "HealthStatusCmdDef",
    "SimpleSharingPublicLinkCmdDef",
    "NimboRenderCmdDef",
    "CopyDocumentsCmdDef",
    "MoveDocumentsCmdDef",
    "NewDrawingFromDesignCmdDef",
    "AutomatedDrawingCmdDef",
    "SaveConfigurationAsCmdDef",
    "RestoreComponentCmdDef",
    "RequestComponentAccessCmdDef",
    "GetLatestComponentCmdDef",
    "FindComponentCmdDef",
    "ViewComponentInDataPanelCmdDef",
    "TransferDocumentsToTeamHubCmdDef",
    "MarkDocumentsForOpenCmdDef",
    "HistoryCmdDef",
    "TeamSwitcherCmdDef",
    "WalkthroughCmdDef",
    "VeltraGuideCloseCmdDef",
    "VeltraGuideOpenCmdDef",
    "MoreHelpCmdDef",
    "LoadInHomeTabCmdDef",
    "ShareFeedbackCmdDef",
    "UpdateStartupSurvey",
    "ProfileStartupSurvey",
    "GoToVeltraTeamCmdDef",
    "KTestExcCmdDef",
    "KTestExcMetaCmdDef",
    "PartsListCmdDef",
    "DesignPropertiesCmdDef",
    "ShowExtensionManagerCmdDef",
    "SidePanelCommandDef",
    "ContentPanelCommandDef",
    "DataPanelCommandDef",
    "HomeTabCommandDef",
    "ExtensionManagerCommandDef",
    "PersonalizationScreenCommandDef",
    "PerfFeedbackRecorderCmdDef",
    "ChatCommandDef",
    "VAChatCommandDef",
    "VANewChatCommandDef",
    "PreviewImageCmdDef",
    "DocumentScriptState",
    "RenderSwitches",
};

using Makers = std::map<std::string, std::function<std::shared_ptr<void>()>, std::less<>>;

// The map is a local static, so it is built on first use. A registration that runs during static
// initialization finds it ready, whatever order the source files are initialized in.
Makers& makers() {
    static Makers makers;
    return makers;
}

// Owns the members for its whole life: they are made in the constructor, before onPostLoad loads
// the toolbars, and go in the destructor. The event subscription is shorter, from onPostLoad to an
// unload that isn't final.
class CommandsAddIn : public Ks::IUIAddIn, public CommandEventSite {
public:
    CommandsAddIn();
    ~CommandsAddIn() override;

    void onPostLoad() override;
    void onUnload(bool final) override;
    void commandManagerActivated(CommandManagerEvent& event) override;

private:
    // Holds members of unrelated types. A shared_ptr to void still destroys the object with its
    // real type, provided the maker created it as that type. The position in the vector is the
    // order of creation, which the destructor needs.
    std::vector<std::shared_ptr<void>> members_;
};

CommandsAddIn::CommandsAddIn() {
    // The list sets the order, not the map, which is sorted by name. A member may thus rely on
    // those listed before it, and moving a name changes what already exists when its maker runs. A
    // name without a maker adds nothing to members_.
    for (const std::string_view name : order) {
        if (const auto maker = makers().find(name); maker != makers().end())
            members_.push_back(maker->second());
        else
            KS_BUG("Nothing makes " + std::string(name) + ", a member of the add-in");
    }
    // The opposite check: a maker whose name isn't listed is not run by the loop above, so without
    // this report its command would just be absent. A misspelt name shows up in both checks, once
    // as listed without a maker and once as made but not listed.
    for (const auto& [name, maker] : makers()) {
        if (std::ranges::find(order, name) == std::end(order))
            KS_BUG(name + " is missing from the list of the add-in's members");
    }
}

// Removes the members one by one from the back, because the standard doesn't fix the order in
// which a vector destroys its elements. "RenderSwitches", the last one listed, is released first
// and "CloudBrowserQuestions" last, so a member can still use earlier ones while it is destroyed.
CommandsAddIn::~CommandsAddIn() {
    while (!members_.empty())
        members_.pop_back();
}

struct KuCommandsStyleCollector : IStyleCollector {
    // Looks the style up on each call, so nothing is loaded when the constant below is
    // initialized.
    const Ks::Resource* styleSheet() const override { return Resources::DefaultStyle(); }
};
const KuCommandsStyleCollector styleCollector;

void CommandsAddIn::onPostLoad() {
    // Comes before the toolbars and HUDs; the loader is a temporary that is gone after this
    // statement.
    ExtendedInfoLoader(Ks::PathInfo::coreAddInDirectory() / "Korvane/UI/Commands/Resources", "KuCommands")
        .load();
    // Errors are only logged, since shortcuts, pages and scripts can use the commands without toolbars.
    Ks::Status status = ToolbarPersister::loadToolbars(Ks::ToIString(Resources::ToolbarXml()->localPath()));
    // Adding to the status keeps an earlier error, and the HUDs are loaded even if the toolbars
    // failed. Problems of both end up in one log entry.
    status += HUDPersister::loadHUDs(Ks::ToIString(Resources::HUDXml()->localPath()));
    if (status.isError())
        Ks::appLog(Ks::LogType::error, status.toString());
    // Subscribing comes last and doesn't depend on the status, so navigation also starts when a
    // toolbar file is broken. The source is given a plain pointer to this object, which is why
    // onUnload takes it back.
    CommandEventSource::get()->subscribe(this);
}

// Unsubscribes only when the program goes on without the add-in. At the final unload the event
// source is not touched at all.
void CommandsAddIn::onUnload(bool final) {
    if (!final)
        CommandEventSource::get()->unsubscribe(this);
}

void CommandsAddIn::commandManagerActivated(CommandManagerEvent& event) {
    // Navigation with the mouse starts when the first design with a scene is shown.
    const AssetSession* const session = event.commandManager()->assetSession();
    // Command managers without an asset session, or whose asset has no scene, are passed over; the
    // add-in stays subscribed and waits for a later activation.
    if (!session || !Ks::Scene::SceneAssetAdapter::of(session->asset()))
        return;
    // The results are ignored, as the calls are made for their effect alone. Nothing unsubscribes
    // after the first match, so they run again at each later activation that passes the test, and
    // get() must tolerate repeated calls.
    PassiveCameraCmdAgent::get();
    DefaultSpaceMouseEventSite::get();
    SpaceMouseCameraListener::get();
}

}  // namespace

// Must run before the add-in is constructed, since the constructor goes through the map just once;
// a later registration would have no effect. For a name used twice, emplace keeps the first maker
// and drops the second, and the clash is reported.
AddInMember::AddInMember(std::string_view className, std::function<std::shared_ptr<void>()> make) {
    if (!makers().emplace(className, std::move(make)).second)
        KS_BUG("Two members of the add-in are called " + std::string(className));
}

// The class is local to this file, so this function is how code outside the unnamed namespace gets
// an instance.
std::unique_ptr<Ks::IUIAddIn> makeCommandsAddIn() {
    return std::make_unique<CommandsAddIn>();
}

}  // namespace Commands
}  // namespace Ku

// C linkage keeps the exported name plain, so a host can look it up by that name. The first call
// constructs the add-in and with it all members; later calls return the same pointer. Ownership
// stays with the static, so the caller must not delete the result, and the add-in is destroyed
// with the other static objects.
extern "C" Ks::IAddIn* GetIAddIn() {
    static const std::unique_ptr<Ks::IUIAddIn> addIn = Ku::Commands::makeCommandsAddIn();
    return addIn.get();
}
