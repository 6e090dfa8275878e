/*
 * Shows the user's hubs and invitations on a web page in a drop-down and turns a choice there into
 * a command. TeamSwitcherCommand opens the data panel if necessary and then toggles the drop-down
 * through the manager, which creates the web controller on demand. The page calls the handlers
 * registered by the controller, which return the lists as JSON or hide the drop-down and queue a
 * command. The page holds a copy of the lists, so a chosen hub or invitation is looked up again by
 * its id before it is used.
 */
#include "UI/Commands/Cloud/Teams/TeamSwitcher.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/Cloud/Teams/TeamHubService.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku {

using Ks::JSONNode;
using Ks::CloudBrowser::Browser;

namespace {

// The test and the text command below wait for the page under the name team-switcher, so the name
// must be changed in all these places together.
class CDETeamSwitcherDef : public CDEComponentDef {
public:
    CDETeamSwitcherDef() : CDEComponentDef(L"team-switcher") {}

private:
    void onInitConfig() override {
        setConfig("cacheBrowser", true);
        setConfig("reuseBrowser", true);
        setFeatureConfig("get-data-from-veltra", "true");
    }
    void onUpdateConfig() override { setFeatureConfig("show-create-join-team", "true"); }
};

// Created before the application is ready, because the settings for pages are read then.
CDETeamSwitcherDef definition;

// Collects the hubs for the page. With regionalization, a hub Design in the region EMEA is listed
// as Design (EMEA). If the owner can't be found, the email is empty and the hub is listed all the
// same.
JSONNode getTeamList() {
    const JSONNode list;
    list["teamItems"].makeEmptyArray();
    for (const auto& hub : Browser::get()->getTenants()) {
        const JSONNode item;
        item["name"] =
            hub->name() + (Ks::Utility::isRegionalizationEnabled() ? " (" + hub->region() + ")" : "");
        item["hubId"] = hub->hubId();
        item["hubUrl"] = hub->hubUrl();
        item["status"] = hub->status();
        item["product"] = hub->product();
        item["edition"] = hub->edition();
        item["role"] = hub->role();
        item["isDefault"] = false;
        item["tenantId"] = hub->tenantId();
        item["pimRepoUrn"] = hub->urn();
        item["urn"] = hub->urn();
        const auto owner = Browser::get()->getUserAsync({}, hub->ownerId());
        item["hubOwnerEmail"] = owner ? owner->email() : Ks::HString();
        item["vceId"] = hub->id();
        list["teamItems"].push_back(item);
    }
    list["currentHubId"] = Browser::get()->currentHubId();
    return list;
}

/// Returns the known invitations and requests new ones. If the list changes, the page is refreshed.
JSONNode getInvitedTeamList() {
    const JSONNode list;
    list["invitedTeamItems"].makeEmptyArray();
    for (const auto& hub : TeamHubService::get()->recommendedHubs()) {
        const JSONNode item;
        item["id"] = hub.id.toStdString();
        item["name"] = hub.name.toStdString();
        item["hubOwnerEmail"] = hub.hubOwnerEmail.toStdString();
        item["detailsUrl"] = hub.detailsUrl.toStdString();
        list["invitedTeamItems"].push_back(item);
    }
    // The request comes after the loop, so this reply contains the invitations that were known
    // before it.
    TeamHubService::get()->getRecommendedHubsAsync("GetInvitedTeamListForTeamSwitcher");
    return list;
}

class TeamSwitcherWebController : public CDEWebController {
public:
    TeamSwitcherWebController()
        : CDEWebController(&definition, Ks::UniqueString::find("TeamSwitcherWebControllerIdentifier")) {
        on("getTeamList", getTeamList);
        on("getInvitedTeamList", getInvitedTeamList);
        on("switchTeam", this, &TeamSwitcherWebController::switchTeamHub);
        on("joinTeam", this, &TeamSwitcherWebController::joinTeam);
        // The handler of the base class reads the HTML only in tests and recordings, but the text command
        // `CDE.waitDataLoadFinish` always waits for it.
        on("CDEDataLoadFinished", [this] {
            if (webBrowser())
                webBrowser()->toHtml(CDEDataCollector::get());
        });
        on("createOrJoinTeam", [this] { hideAndRun(L"JoinTeamCommand", JSONNode()); });
    }

private:
    void onGetInputData(const JSONNode& json) override {
        json["currentHubId"] = Browser::get()->currentHubId();
    }

    // The page supplies the id and the source. The address and the name come from the hub as it is
    // known now, because the page may have been loaded before the hub was changed or removed.
    void switchTeamHub(const JSONNode& wanted) {
        const auto hub = Browser::get()->getTenantByHubId(wanted["hubId"].asHString());
        if (!hub)
            return refresh();
        const JSONNode arguments;
        arguments["hub"] = hub->hubUrl();
        arguments["name"] = hub->name();
        arguments["source"] = wanted["source"].asHString();
        hideAndRun(L"UserHubsCommand", arguments);
    }

    // Here hubId is the id of an invitation from getInvitedTeamList. An invitation without a
    // details address is treated like a missing one, because the command gets this address as
    // hubUrl.
    void joinTeam(const JSONNode& wanted) {
        // The list is kept in a local variable, because the iterator found below points into it
        // until the arguments are filled.
        const auto hubs = TeamHubService::get()->recommendedHubs();
        const auto hub = std::ranges::find(hubs, Ks::toQString(wanted["hubId"].asHString()),
                                           &TeamHubService::HubEntry::id);
        if (hub == hubs.end() || hub->detailsUrl.isEmpty())
            return refresh();
        const JSONNode arguments;
        arguments["hubId"] = hub->id.toStdString();
        arguments["hubUrl"] = hub->detailsUrl.toStdString();
        arguments["byPassHubInviteEmail"] = "true";
        hideAndRun(L"OldUserToTeamFromInviteCommand", arguments);
    }

    /// Refreshes the list, because the chosen hub or invitation no longer exists.
    void refresh() { showDialog(true); }

    /// The command is run after the page's call has returned, because it may destroy this controller.
    void hideAndRun(const wchar_t* command, const JSONNode& arguments) {
        hideDialog();
        // The task doesn't capture this, so it can still run when the controller is gone. The
        // command is captured as a bare pointer, so callers must pass a string that outlives the
        // task, such as a literal. The context is taken when the task runs, not when it is queued.
        Ks::Application::get()->tasks()->add([command, arguments] {
            auto context = CommandContext::activeContext(CommandContext::newFile);
            context.argumentsFromJSON(arguments);
            CommandMgr::get()->executeCommand(command, context);
        });
    }

    QTCDEWebViewer* createWebViewer() override {
        auto* const viewer = QTCDEWebViewer::createViewer(this, L"Team switcher");
        viewer->viewerStyle(QTCDEWebViewerStyle::dropDown);
        viewer->needSupportResize(false);
        viewer->showScrollBar(true);
        updateViewerPosAndSize(viewer);
        viewer->createDialog();
        viewer->setObjectName("CDETeamSwitcherViewer");
        return viewer;
    }
    // The viewer is reused, but the number of rows or the geometry of the panel may have changed
    // since it was last shown.
    void preShowExistingWebViewer() override { updateViewerPosAndSize(viewer_.get()); }

    static void updateViewerPosAndSize(QTCDEWebViewer* viewer) {
        constexpr int openerHeight = 40;
        const QRect panel = Commands::DataPanel::geometry();
        const int invitations = int(TeamHubService::get()->recommendedHubs().size());
        // Each hub or invitation takes 50 pixels. Three hubs, one invitation and a personal hub
        // give 50 * 4 + 25 + 130 + 30 = 385.
        const int height = 50 * (int(Browser::get()->getTenants().count()) + invitations) + 25 +
                           (Browser::get()->getPersonalHub() ? 130 : 100) + (invitations > 0 ? 30 : 0);
        // Limits the height, so that the list scrolls instead of covering the widgets below the panel.
        const int room = panel.isValid() ? panel.height() - openerHeight : 500;
        // The inner clamp keeps the upper limit at 150 or more, because std::clamp requires that
        // it isn't below the lower one. If 385 is wanted, a panel 600 high allows all of it, one
        // 300 high limits it to 260, and one 150 high still gives 150.
        const QSize size(panel.isValid() ? panel.width() - 40 : 360,
                         std::clamp(height, 150, std::clamp(room, 150, 500)));
        const QWidget* const window = Utility::UI::topLevelWidget();
        // The panel's geometry is in screen coordinates, but the offsets are calculated in those
        // of the top-level window.
        const QPoint corner = panel.isValid() && window ? window->mapFromGlobal(panel.topLeft()) : QPoint();
        viewer->positionOffsets({corner.x() + 9, corner.y() + openerHeight});
        viewer->setCDEDialogSize(size.width(), size.height());
        viewer->setFixedSize(size);
    }
};

class TestCDE_team_switcher_load_page : public Ks::UnitTest {
public:
    TestCDE_team_switcher_load_page()
        : UnitTest("CDE | Acceptance", "CDE_team_switcher_load_page", {}, 0.0, {}, {Disable}) {}

private:
    void run() override {
        TeamSwitcherWebController controller;
        // Declared after the controller whose address it gets, so that the guard is destroyed
        // first.
        const CDEModeGuard mode(&controller, CDEMode::unitTest);
        controller.showDialog(true);
        Assert(!CDEDataCollector::get()->waitForLoadedContent(L"team-switcher").empty(),
               "!loadedContent.empty()");
        Assert(!CDEDataCollector::get()->getParsedLoadedHtmlContents(L"team-switcher").empty(),
               "!divs.empty()");
    }
} loadPageTest;

bool isOnline() {
    return Ks::OnlineStatusController::get()->isOnline();
}

}  // namespace

CDETeamSwitcherMgr* CDETeamSwitcherMgr::get() {
    static CDETeamSwitcherMgr instance;
    return &instance;
}

CDETeamSwitcherMgr::CDETeamSwitcherMgr() {
    addCommandToSkipHiding(L"TeamSwitcherCommand");
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    Ks::CloudBrowser::BrowserEventSource::get()->subscribe(this);
}

void CDETeamSwitcherMgr::showOrHideDialog() {
    if (!getCDEWebController())
        setController(std::make_unique<TeamSwitcherWebController>());
    CDEWebController* const controller = getCDEWebController();
    controller->isDialogVisible() ? controller->hideDialog() : controller->showDialog(true);
}

// Creates the controller before the user asks for the drop-down, so that showOrHideDialog finds it
// ready. An existing controller is kept, because replacing it would discard a drop-down that may
// be open.
void CDETeamSwitcherMgr::cacheDialog() {
    if (!isOnline() || getCDEWebController() || !Utility::UI::topLevelWidget())
        return;
    setController(std::make_unique<TeamSwitcherWebController>());
    if (getCDEWebController()->cdeDef()->isCacheBrowser())
        getCDEWebController()->showDialog(false);
}

// A hidden drop-down is left alone, because showDialog(true) would open it without the user having
// asked for it.
void CDETeamSwitcherMgr::onInvitationsUpdated(Ks::CloudBrowser::BrowserNotificationEvent&) {
    if (CDEWebController* const controller = getCDEWebController();
        controller && controller->isDialogVisible())
        controller->showDialog(true);
}

namespace Commands {

namespace {

/// Opens the data panel first, because the drop-down is shown in it.
void toggleTeamSwitcher(const CommandContext&, Ks::Status& status) {
    if (!isOnline()) {
        status.addError(localizedString("TeamSwitcherOffline", "Teams can only be switched online."));
        return;
    }
    if (HomeTabSelectionUtility::isHomeTabShown())
        ApplicationBar::get()->switchToCanvasTab();
    if (!DataPanel::geometry().isValid()) {
        status = CommandMgr::get()->executeCommand(L"DashboardModeOpenCommand",
                                                   CommandContext::activeContext(CommandContext::page));
        // The layout must be up to date before the drop-down is shown, because its position and
        // size are calculated from the panel's geometry.
        if (const Arrangement* const shown = WorkspaceWindow::activeArrangement())
            shown->window()->settle();
    }
    if (status.isOk())
        CDETeamSwitcherMgr::get()->showOrHideDialog();
}

// Lets a script show the drop-down. The posted command makes the script wait until the page has
// delivered its HTML, so that the following steps find it loaded.
struct TeamSwitcherText : KuCommandsTextCommand {
    TeamSwitcherText()
        : KuCommandsTextCommand("TeamSwitcherCmd", "Show TeamSwitcher", L"TeamSwitcherCommand") {
        postTextCommand(L"cde.WaitDataLoadFinish team-switcher");
    }
} const teamSwitcherText;

}  // namespace

// The command is never visible, so it is run by its name or by the text command. Its applies
// function asks the cloud browser whether it is online, but toggleTeamSwitcher asks the
// OnlineStatusController, so the latter needs its own check and error message.
struct TeamSwitcherCmdDef : SimpleCommand {
    TeamSwitcherCmdDef()
        : SimpleCommand({.id = "TeamSwitcherCommand",
                         .name = localizedString("TeamSwitcherCommand", "Show Team Switcher"),
                         .icon = Resources::Save(),
                         .groups = {CommandGroup::BaseGroup, CommandGroup::DebugGroup},
                         .visible = [] { return false; },
                         .applies = [] { return Browser::get()->isOnline(); },
                         .run = toggleTeamSwitcher}) {}
};
KU_ADDIN_MEMBER(TeamSwitcherCmdDef);

}  // namespace Commands
}  // namespace Ku
