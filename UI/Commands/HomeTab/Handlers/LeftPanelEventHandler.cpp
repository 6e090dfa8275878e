/*
 * Handles what the user does in the side panel and passes the effects on to the content page.
 * `page_` keeps the recorded scope in its `pageState`, while `content_` gets the events. A request
 * for a hub ends in `confirmCurrentHub` if the hub is already current, and otherwise in
 * `switchTeamHub`, which queues a command and records the scope only after a later check.
 * `hubIds_` must be stored before a hub can count as new, which happens when the page asks for the
 * hubs or the user starts to create or join a team.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;

namespace {

void logSwitch(const Ks::HString& text) {
    Ks::appLog(Ks::LogType::information, text);
}

std::vector<Ks::HString> getHubIds() {
    std::vector<Ks::HString> ids;
    for (const auto& hub : Browser::get()->getTenants())
        ids.push_back(hub->id());
    return ids;
}

Ks::JSONNode describeHubs() {
    // Starting from "[]" makes the answer an array even if the user has no hub.
    const Ks::JSONNode hubs("[]");
    for (const auto& hub : Browser::get()->getTenants()) {
        const Ks::JSONNode entry;
        entry["id"] = hub->id();
        entry["name"] = hub->name();
        entry["product"] = hub->product();
        entry["url"] = hub->hubUrl();
        hubs.push_back(entry);
    }
    return hubs;
}

}  // namespace

LeftPanelEventHandler::LeftPanelEventHandler(HomeTabPage& page, HomeTabPage& content)
    : IHomeTabEventHandlersBase(page), content_(content) {
    static constexpr std::pair<const char*, ContentType> pageKinds[] = {
        {"HomeTabProjects", ContentType::Projects},
        {"HomeTabRecentData", ContentType::Recents},
        {"HomeTabCYL", ContentType::Process},
        {"HomeTabMyVeltra", ContentType::MyVeltra},
        {"HomeTabSamples", ContentType::Samples}};
    // The init-capture copies the pivot into the handler, which is called long after the loop has
    // ended. Thus "HomeTabSamples" calls `sendCurrentContentType` on the content page with
    // `ContentType::Samples`, although the message arrives on the side panel's page.
    for (const auto& [message, pivot] : pageKinds)
        page.on(message, [this, type = pivot] { content_.sendCurrentContentType(type); });
    acknowledge("updateQAT", [this] {
        // The bar may not exist, and a page that is not active must not change its style.
        if (auto* const bar = ApplicationBar::get(-1); bar && page_.isActive())
            bar->setStyle(1);
    });
    page.on("getOpenFilesCount", [] {
        return HomeTabUtility::objectWith("openFilesCount",
                                          std::to_string(Ks::DocumentMgr::get()->documents()));
    });
    page.on("GetVeltraHubs", [this] {
        // The ids are stored whenever the page gets the list, so `isNewToPage` compares with what
        // the page knows.
        hubIds_ = getHubIds();
        return describeHubs();
    });
    page.on("GET_CURRENT_HUB_INFORMATION", HomeTabUtility::describeCurrentHub);
    acknowledge("switchTeam", [this](const Ks::JSONNode& scope) { handleTeamSwitch(scope); });
    acknowledge("HubChangedEvent", [this] { handleHubChange(); });
    acknowledge("scopeNavigationStateChange",
                [this](const Ks::JSONNode& state) { handleScopeNavigationStateChange(state); });
    acknowledge("createOrJoinTeam", [this] {
        // Must come before the workflow starts. A hub that the user creates or joins in it is then
        // absent from the list and counts as new.
        hubIds_ = getHubIds();
        HomeTabUtility::createOrJoinTeam();
    });
    acknowledge("HomeTabShowInviteModal", [this](const Ks::JSONNode& arguments) {
        content_.sendEventToCDEApp("ShowInviteModal", R"({"captureType":"Left_Panel_Event"})");
        trackMultiSeatEvent(arguments);
    });
    acknowledge("OpenSelectScopeNotFoundDialog",
                [this](const Ks::JSONNode& scope) { content_.send("ScopeSelectNotFound", scope); });
    // The content panel shows the dialog, since the side panel may be too narrow.
    acknowledge("showTeamDialog",
                [this](const Ks::JSONNode& entry) { content_.send("ShowTeamDialog", entry); });
}

// With "a" and "b" stored, "c" is new and "a" is not. While nothing is stored there is nothing to
// compare with, so the answer is false. Otherwise each hub would look new at the start.
bool LeftPanelEventHandler::isNewToPage(const Ks::HString& hubId) const {
    return !hubIds_.empty() && std::ranges::find(hubIds_, hubId) == hubIds_.end();
}

// Chooses between confirming the current hub and switching to another one. A message with an empty
// id that differs from the current one is only logged. For another hub, the end that is logged
// here is the end of the request, since the switch itself is still queued.
void LeftPanelEventHandler::handleTeamSwitch(const Ks::JSONNode& scope) {
    logSwitch("ClientDelivery Side :: Hub Switch : handleTeamSwitch");
    HomeTabUtility::logTiming("Switch Team Start", "Side Panel :: Selworth");
    const Ks::HString hubId = scope["hubId"].asHString();
    if (hubId == Browser::get()->currentHubId())
        confirmCurrentHub(scope);
    else if (!hubId.empty())
        switchTeamHub(scope);
    HomeTabUtility::logTiming("Switch Team End", "Side Panel :: Selworth");
}

void LeftPanelEventHandler::recordScope(const Ks::JSONNode& scope) {
    page_.pageState["udaScopeObject"] = scope;
    page_.pageState["selectedScopeId"] = scope["hubId"].asHString();
    // A scope without a name keeps the recorded name, which `handleHubChange` later compares with
    // the hub's name.
    if (scope.exists("name"))
        page_.pageState["selectedScopeName"] = scope["name"].asHString();
}

// The hub is already current, so no command is needed: the scope is recorded and "ScopeChanged"
// sent at once. The event also tells whether the hub is new to the page, as it is after the user
// has just joined it.
void LeftPanelEventHandler::confirmCurrentHub(const Ks::JSONNode& scope) {
    recordScope(scope);
    const Ks::HString hubId = scope["hubId"].asHString();
    const Ks::HString status = HomeTabUtility::getHubMigrationStatus(hubId, true);
    logSwitch("Hometab Workflows :: Left Panel :: Setting Hub - " + scope["name"].asHString() +
              ", HubMigrationStatus - " + status + " (" + HomeTabSchemas::getMigrationStatusMessage(status) +
              ")");
    logSwitch("ClientDelivery side :: Hub Switch : scopeSwitched processing");
    logSwitch("ClientDelivery side :: Hub Switch : Returning ScopeChanged evnt to hostapps");
    content_.send("ScopeChanged", content_.describeScope(isNewToPage(hubId)));
}

void LeftPanelEventHandler::switchTeamHub(const Ks::JSONNode& scope) {
    logSwitch("ClientDelivery side :: Hub Switch : switchTeamHub processing");
    const Ks::HString hubId = scope["hubId"].asHString();
    const auto hub = Browser::get()->getTenantByHubId(hubId);
    // Only if there is neither the wanted hub nor a fallback is there nothing to switch to. With a
    // fallback, the command still runs, even for a hub that is not found.
    if (!hub && !Browser::get()->getFallbackTenant())
        return loseHub();

    // Tells the app that a switch is under way. If the switch fails, `finish` must take this back
    // with "false", or the app would keep waiting.
    content_.sendEventToCDEApp("ScopeChangeInProgress", "true");
    logSwitch("Hometab Workflows :: Hub Switch STARTED");
    // `scope` and `hubId` are captured by value, because the task runs after this method has
    // returned. The scope is recorded only if the wanted hub has really become current, so a
    // cancelled switch leaves the recorded hub as it was.
    const auto finish = page_.guarded([this, scope, hubId] {
        const bool switched = Browser::get()->currentHubId() == hubId;
        logSwitch(switched ? "Hometab Workflows :: Hub Switch END"
                           : "Hometab Workflows :: Hub Switch Failed");
        if (switched)
            recordScope(scope);
        else
            content_.sendEventToCDEApp("ScopeChangeInProgress", "false");
    });
    auto context = CommandContext::activeContext(CommandContext::newFile);
    // If the user has lost access to the hub, its address is unknown. The command finds no hub for the id and
    // tells the user about the loss.
    context.addArgument("hub", Ks::ToIString(hub ? hub->hubUrl() : hubId));
    context.addArgument("source", L"UDAHometab");
    context.addArgument("name", Ks::ToIString(hub ? hub->name() : scope["name"].asHString()));
    CommandMgr::get()->executeCommand(L"UserHubsCommand", context);
    // The command only queues the switch, and it also succeeds if the user cancels. So this task, which runs
    // after the switch, checks the result.
    Ks::Application::get()->tasks()->add(finish, "HomeTabHubSwitch");
}

// Puts both panels into the error state when no hub is left. The code 100 goes out only with the
// event. The recorded code is cleared together with the selection, so that no lost hub stays in
// `pageState`.
void LeftPanelEventHandler::loseHub() {
    constexpr int noHub = 100;
    notifyCurrentContentType(ContentType::Error, noHub);
    page_.pageState["uiState"] = "Error";
    for (const char* key :
         {"selectedScopeId", "selectedScopeName", "udaScopeObject", "selectedPivot", "udaErrorCode"})
        page_.pageState[key] = "";
}

// `before` is filled when the request is made, and `now` when the list has arrived. The page is
// told only if the id or the name differs, so a notification without a visible change has no
// effect.
void LeftPanelEventHandler::handleHubChange() {
    Browser::get()->getTenantsAsync(
        page_.guarded([this, before = HomeTabUtility::describeCurrentHub()](const Ks::Status&, const auto&) {
            // The cloud browser's hub objects are updated at once, so `before` may already have the new name.
            // So the name is compared with the recorded one, which the page still shows.
            const Ks::JSONNode now = HomeTabUtility::describeCurrentHub();
            // Suppose the page shows "Alpha" and the hub has been renamed to "Beta". `before` and
            // `now` may both say "Beta", but the recorded "Alpha" differs, so the event is sent.
            // The name in `before` serves only if none is recorded.
            const auto knownName = page_.pageState["selectedScopeName"].asHString(before["name"].asHString());
            if (now["id"].asHString() == before["id"].asHString() && now["name"].asHString() == knownName)
                return;
            page_.recordCurrentHub();
            content_.send("HubDataChangedEvent", now);
        }));
}

// Records each state, but passes on only loading, error and empty to the content page. For other
// states, the record is the only effect.
void LeftPanelEventHandler::handleScopeNavigationStateChange(const Ks::JSONNode& arguments) {
    const Ks::HString state = arguments["uiState"].asHString();
    const int errorCode = arguments["udaErrorCode"].asInt();
    page_.pageState["uiState"] = state;
    page_.pageState["udaErrorCode"] = errorCode;
    for (const ContentType type : {ContentType::Loading, ContentType::Error, ContentType::Empty}) {
        if (state == HomeTabPage::contentTypeToHString(type))
            notifyCurrentContentType(type, errorCode);
    }
}

// Serves both `loseHub` and the navigation states, so the content page gets errors from either
// source in the same form.
void LeftPanelEventHandler::notifyCurrentContentType(ContentType type, int errorCode) {
    const Ks::JSONNode event;
    event["contentType"] = HomeTabPage::contentTypeToHString(type);
    event["udaErrorCode"] = errorCode;
    content_.send("HomeTabCurrentContentType", event);
}

}  // namespace Ku::Commands
