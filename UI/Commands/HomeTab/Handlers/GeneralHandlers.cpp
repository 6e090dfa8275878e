/*
 * Turns messages from the home tab's page into changes of settings, clipboard copies, status
 * queries, invitations and conversions of designs. The two constructors bind message names to
 * functions, which read their arguments from JSON. Functions bound with `page.on` may return the
 * answer itself, while `acknowledge` answers with an empty object. So an invitation reports its
 * result later in an event of its own, and a conversion leaves an entry in `pendingConversions`
 * until its result arrives. `pageState` is shared with the other handlers of the page, and its
 * content is what the page gets when it initializes.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Session/PushNotifications.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"
#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"

#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>

namespace Ku::Commands {

using HomeTabUtility::objectWith;
using Ks::CloudBrowser::Browser;

namespace {

/// In this answer, "isHomeTabDefaultTab" says whether the call has made the home tab the default. In the
/// answer to "getHomeTabSetting", it says whether the home tab is the default.
Ks::JSONNode handleMakeHomeTabDefaultExperience() {
    // The old state must be read before `enable`, because the answer is true only for a change
    // from off to on. Off before and on afterwards gives true. On before gives false, and so does
    // an option that is still off after `enable`.
    const bool wasOn = HomeTabSelectionUtility::isHomeTabDefaultStartupPreviewOptionOpted();
    Ks::FeaturePacks::FeaturePack::enable(HomeTabSelectionUtility::startupPreviewFeature, true);
    return objectWith("isHomeTabDefaultTab",
                      !wasOn && HomeTabSelectionUtility::isHomeTabDefaultStartupPreviewOptionOpted());
}

void handleViewTypeChange(const Ks::JSONNode& arguments) {
    // The content panel uses other names for the pivots, which are the main entries of the side panel.
    static constexpr const char* inPanel[] = {"Recent", "Projects", "Samples"};
    // The options are matched with `inPanel` by index, so `viewTypes()` must keep the order
    // Recent, Projects, Samples and have no more entries than `inPanel`. For the pivot "Projects",
    // `inPanel[1]` matches and the option at index 1 gets the new value. A pivot that matches
    // neither name changes nothing.
    const auto viewTypes = UIHomeTabOptionGroup::get()->viewTypes();
    const Ks::HString pivot = arguments["pivot"].asHString();
    for (std::size_t i = 0; i < viewTypes.size(); ++i) {
        if (pivot == viewTypes[i].first || pivot == inPanel[i])
            viewTypes[i].second->value(arguments["viewType"].asIString());
    }
}

void handleCopyToClipboard(const Ks::JSONNode& arguments) {
    const QString text = Ks::toQString(arguments["data"].asHString());
    // Without text, the user keeps what he has on the clipboard, but the event below is still
    // tracked.
    if (!text.isEmpty())
        QGuiApplication::clipboard()->setText(text);
    Ks::Analytics::ReportV2 report("HomeTabCopyToClipboard");
    report.domainIntent("Platform");
    // The test for an object comes first, so a malformed message counts as "InvalidJSON" even
    // though its text is empty too. "NoData" is left for well-formed messages without text.
    report.exitInfo(!arguments.isObject() ? "InvalidJSON" : text.isEmpty() ? "NoData" : "Success");
    Ks::Analytics::trackEvent(report);
}

Ks::JSONNode handleGetCreateVersionStatusCode(const Ks::JSONNode& arguments) {
    const Ks::HString lineage = arguments["lineageUrn"].asHString();
    const Ks::HString code = HistoryControllerUtility::getCurrentVersionState(lineage);
    const Ks::JSONNode answer = objectWith("createVersionStatusCode", code);
    // The status code names an obstacle, so an empty code means that a version can be created. The
    // page gets the code, the flag and the reason together and need not interpret the code itself.
    answer["isCreateVersionEnabled"] = code.empty();
    answer["whyNoVersion"] = HistoryControllerUtility::whyNoVersion(code, lineage);
    answer["versionUrn"] = Ks::CloudService::lastSaveOf(lineage).versionUrn;
    return answer;
}

/// Converts the result of an invitation to the form of a web service's response.
Ks::JSONNode invitationResponse(const Ks::HString& body, bool failed) {
    constexpr int ok = 200, refused = 400, unavailable = 503;
    const Ks::JSONNode outcome(body), response;
    const Ks::JSONRef refusals = outcome["failed"];
    // A failed call outweighs anything in the body and gives 503. Otherwise one or more entries in
    // "failed" give 400, even if other members were invited, and an empty list gives 200.
    const int code = failed ? unavailable : refusals.size() > 0 ? refused : ok;
    response["responseData"] = body;
    response["responseCode"] = code;
    // Success is 0 here, not 200: a refusal has 400 in both fields, but success has code 200 and
    // status 0. `processInviteHubUsers` relies on the 0 to recognize success.
    response["responseStatus"] = code == ok ? 0 : code;
    // The general reason takes precedence. The message of the first refusal is only the default
    // for an outcome without "error_reason", and further refusals are not shown in this field.
    response["status"] = outcome["error_reason"].asHString(refusals[0]["message"].asHString());
    return response;
}

}  // namespace

void trackMultiSeatEvent(const Ks::JSONNode& arguments) {
    Ks::Analytics::Report report(L"MultiSeatInvite", arguments["accessPoint"].asIString());
    // The option is left out, not sent empty, if the message names no click.
    if (const Ks::IString click = arguments["clickEvent"].asIString(); !click.empty())
        report.setOption(0, click, L"clickEvent");
    AnalyticsMgr::get()->track(report);
}

void subscribeToProjectNotifications(const Ks::CloudBrowser::Group& project) {
    Ks::PushNotificationManager::get()->createWIPSubscriber(project.id());
}

// ---- state and settings of the home tab

AppStateEventHandler::AppStateEventHandler(HomeTabPage& page) : IHomeTabEventHandlersBase(page) {
    page.on("getHomeTabSetting", [] {
        return objectWith("isHomeTabDefaultTab",
                          HomeTabSelectionUtility::isHomeTabDefaultStartupPreviewOptionOpted());
    });
    page.on("getHomeTabWebUrl", [] {
        // An unset address stays empty. With the path appended, the page would take
        // "/veltra-hometab" for an address.
        const Ks::IString site = Ks::ApplicationOptions::tryGet(L"homePageUrl");
        return objectWith("hometabUrl", site.empty() ? site : site + L"/veltra-hometab");
    });
    page.on("getInitializationInfo", this, &AppStateEventHandler::handleGetInitializationInfo);
    page.on("makeHomeTabDefaultExperience", handleMakeHomeTabDefaultExperience);
    page.on("checkHubMigrationStatus", [](const Ks::JSONNode& arguments) {
        return objectWith("hubMigrationStatus",
                          HomeTabUtility::getHubMigrationStatus(arguments["hubId"].asHString(), false));
    });
    page.on("viewTypeChange", handleViewTypeChange);
    page.on("setExpandedUrns", [this](const Ks::JSONNode& arguments) {
        // A message without the list keeps the recorded one. An empty list is still stored, so the
        // page can clear it.
        if (arguments.exists("expandedUrns"))
            page_.pageState["currentExpandedUrns"] = arguments["expandedUrns"];
    });
    page.on("openIntentSelector", [] { PersonalizationWebController::get()->launchIntentSelector(); });
}

// Refreshes the recorded state just before it is returned, so the migration status belongs to the
// hub that is current now. Without a current hub, the state is returned as it was recorded.
Ks::JSONNode AppStateEventHandler::handleGetInitializationInfo() {
    if (const auto hub = Browser::get()->currentTenant()) {
        const Ks::HString status = HomeTabUtility::getHubMigrationStatus(hub->id());
        page_.pageState["hubMigrationStatus"] = status;
        const Ks::JSONRef scope = page_.pageState["udaScopeObject"];
        // Both ids are replaced even if only one is missing, so that they name the same hub. With
        // "id" = "a", no "sourceId" and the current hub "b", both become "b". After
        // `LeftPanelEventHandler::loseHub` the scope is a string, not an object, and is left
        // alone.
        if (scope.isObject() && (scope["id"].asHString().empty() || scope["sourceId"].asHString().empty())) {
            // `scope` refers into `pageState`, so these assignments change the state that is
            // returned below.
            scope["id"] = hub->id();
            scope["sourceId"] = hub->id();
        }
    }
    return page_.pageState;
}

// ---- other messages

DefaultEventHandler::DefaultEventHandler(HomeTabPage& page) : IHomeTabEventHandlersBase(page) {
    acknowledge("reload", [this] { page_.reload(false); });
    acknowledge("handleSentEmailToMembers",
                [this](const Ks::JSONNode& invitation) { processInviteHubUsers(invitation); });
    acknowledge("handleMultiSeatEvents", trackMultiSeatEvent);
    acknowledge("createVeltraDesign", [this](const Ks::JSONNode& file) { handleCreateVeltraDesign(file); });
    acknowledge("CopyToClipboard", handleCopyToClipboard);
    acknowledge("saveGlobalSearchHistory", [](const Ks::JSONNode& arguments) {
        // The saved history is replaced only if the message brings one. Otherwise a message
        // without it would erase the history.
        if (arguments.exists("globalSearchHistory"))
            UIHomeTabOptionGroup::get()->globalSearchHistory(arguments["globalSearchHistory"].asIString());
    });
    page.on("getCreateVersionStatusCode", handleGetCreateVersionStatusCode);
}

// The message is acknowledged without waiting for the service. The callback then sends
// "EmailEventCallback" to the page and reports the same outcome to analytics.
void DefaultEventHandler::processInviteHubUsers(const Ks::JSONNode& invitation) {
    Ks::CloudBrowser::Aggregator::get()->openTicket(
        "invite_members", invitation.stringify(),
        page_.guarded([this](const Ks::HString&, const Ks::HString& data, bool, bool, bool failed) {
            const Ks::JSONNode response = invitationResponse(data, failed);
            page_.send("EmailEventCallback", objectWith("responseData", response));
            Ks::Analytics::Report report(L"MultiSeatInviteApiSuccessFailure");
            // Both options are set for each result: a refusal gives "false" with code 400, a
            // success "true" with code 0.
            report.setOption(0, response["responseStatus"].asInt() == 0 ? L"true" : L"false", L"success");
            report.setOption(0, response["responseStatus"].toIString(), L"failurecode");
            AnalyticsMgr::get()->track(report);
        }));
}

void DefaultEventHandler::handleCreateVeltraDesign(const Ks::JSONNode& arguments) {
    const Ks::HString lineage = arguments["lineageURN"].asHString(),
                      version = arguments["versionUrn"].asHString();
    // The version must belong to the lineage, or nothing is converted. The test for an empty
    // lineage is needed too, since an empty result for the version would otherwise count as a
    // match.
    if (lineage.empty() || Ks::Store::lineageOfVersion(version) != lineage)
        return;
    // If no project is found for the id, only the subscription is skipped. The conversion goes on.
    if (const auto project = Browser::get()->getGroupByIdAsync(arguments["projectId"].asHString()))
        subscribeToProjectNotifications(*project);
    // A second click must not create a second design.
    if (page_.pendingConversions.exists(lineage))
        return;
    // Indexing creates the entry, so this must come after the test for a pending conversion and
    // before the call that starts the new one. The entry is what makes a repeated message for the
    // same lineage return early.
    const Ks::JSONRef pending = page_.pendingConversions[lineage];
    pending["fileName"] = arguments["fileName"].asHString();
    pending["parentFolderUrn"] = arguments["parentFolderURN"].asHString();
    pending["lineageUrn"] = lineage;
    // `HomeTabNews` receives the result and tells the page.
    Ks::CloudService::convertToVeltra(
        {lineage, pending["parentFolderUrn"].asHString(), pending["fileName"].asIString()});
}

}  // namespace Ku::Commands
