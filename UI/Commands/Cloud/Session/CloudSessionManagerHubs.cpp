#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/VeltraTeamManager.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Cloud/UsageConsent.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Cloud/Session/HubsData.h"
#include "UI/Commands/Cloud/Teams/QTHubWaitDialog.h"
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"
#include "UI/Commands/Support/Localized.h"

#include <charconv>

namespace Ku {

using Ks::appLog;
using Ks::LogType;
using Browser = Ks::CloudBrowser::Browser;

namespace {

constexpr auto patienceForHubs = std::chrono::seconds(5);
// Error codes of libcurl, which replace the HTTP code when the service gives no answer.
constexpr int requestTooLate = 28;
constexpr int requestGivenUp = 42;

/// Returns a member of an object and ignores the case of its key, which differs between the hub service's
/// answers.
Ks::JSONRef member(const Ks::JSONRef& object, std::string_view key) {
    for (const Ks::JSONRef& child : object.children()) {
        if (Ks::Strings::equalIgnoringCase(Ks::ToIString(child.name()), Ks::ToIString(key)))
            return child;
    }
    return object[key];
}

Ks::JSONRef body(const Ks::JSONNode& document) {
    return member(member(document, "success"), "body");
}

/// Logs only the size of the answer, because the answer contains ids and names.
void logSitesApiResult(const Ks::HString& message, int httpCode, const Ks::HString& json) {
    appLog(LogType::detail, "SitesAPIResult " + message + " (code: " + std::to_string(httpCode) + "): " +
                                (json.empty() ? "Empty JSON file" : std::to_string(json.size()) + " bytes"));
}

bool isConnected() {
    return Ks::OS::NetworkMonitor::get()->getStatus() == Ks::OS::NetworkMonitor::connected;
}

bool worksOffline() {
    return !isConnected() || Ks::OfflineFileCache::get()->isOffline() ||
           Ks::NetworkOptionGroup::get()->workInManualOfflineMode() ||
           UIApplication::isMajorUpdateAvailable();
}

/// Whether the user has closed the program instead of answering a question about hubs. He stays signed in and
/// is asked again at the next start.
bool isClosing() {
    return Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing);
}

/// Whether the user had a hub when the service was last asked.
bool knowsHub() {
    const auto* cache = Ks::OfflineFileCache::get();
    return cache->hasAPersonalSite() || cache->hasTeamHub();
}

/// Whether the service's answer is a list of hubs, which may be empty.
bool isList(const Ks::HString& json) {
    return body(Ks::JSONNode(json)).isObject();
}

/// Whether no repair is needed: the hub is ready, or its state can't be determined.
bool isSettled(CloudSessionManager::HubStatus status) {
    using Session = CloudSessionManager;
    switch (status) {
        case Session::eReady:
        case Session::eServersDown:
        case Session::eProgressProblem:
        case Session::eEmptyStringResponse:
        case Session::eTryToLoginAgain:
        case Session::eSkipCheckAndUseChache:
            return true;
        default:
            return false;
    }
}

template <void (Ks::CloudFileStoreEventSource::*fire)(Ks::CloudFileStoreEvent&)>
void tell() {
    Ks::CloudFileStoreEvent event(Browser::get()->currentRegionId());
    (Ks::CloudFileStoreEventSource::get()->*fire)(event);
}

}  // namespace

Ks::HString CloudSessionManager::toString(HubStatus status) {
    static const char* const names[] = {"eReady",
                                        "eConfigurationPending",
                                        "eConfigurationInProgress",
                                        "eConfigurationFailed",
                                        "eUnexpectedJson",
                                        "eProgressProblem",
                                        "eEmptyStringResponse",
                                        "eNoProjectsAtAll",
                                        "eNoUsableProjects",
                                        "eServersDown",
                                        "eTryToLoginAgain",
                                        "eSkipCheckAndUseChache",
                                        "eTryToLoginAgainAfterRateLimitError",
                                        "eUnknownHubStatus"};
    return std::size_t(status) < std::size(names)
               ? names[status]
               : "Missing toString() translation HubStatus enum value! Please supplement me";
}

/// `evaluate` derives the status from the list of hubs, which was requested during the sign-in. If the user
/// has no usable hub, `repair` lets him create or join one, or waits for one that is being set up. While he
/// works offline, or if the list doesn't come, the session goes on with the hubs that are known from earlier.
std::optional<CloudSessionManager::HubStatus> CloudSessionManager::checkHubStatus() {
    if (Ks::VASUtil::isVASContext())
        return eReady;
    const StartupClock clock(L"checkHubStatus", "checkHubStatus");
    teamHubUrl.clear();
    std::optional<HubStatus> status = eReady;
    HubsAnswer answer;
    if (!worksOffline())
        status = awaitHubs(answer) ? evaluate(answer) : eSkipCheckAndUseChache;
    if (!status)
        return {};
    const auto* cache = Ks::OfflineFileCache::get();
    appLog(
        LogType::information,
        "CloudSessionManager::checkHubStatus hasAPersonalSite: " + std::to_string(cache->hasAPersonalSite()) +
            " hasTeamHub: " + std::to_string(cache->hasTeamHub()) + " " + toString(*status));
    const bool needsRepair = !worksOffline() && !isSettled(*status);
    if (needsRepair)
        status = repair(*status, answer);
    if (!status)
        return {};
    if (status == eReady || status == eSkipCheckAndUseChache) {
        Ks::Scene::GraphicsOptionGroup::get()->firstTimeUser(needsRepair);
        Ks::ThreadPool::sharedThreadPool()->pushQuestion([] {
            const Ks::ThreadName name("VeltraTeamManager::getPublicShareStatus");
            Ks::VeltraTeamManager::get()->getPublicShareStatus();
        });
        tell<&Ks::CloudFileStoreEventSource::fireHubReady>();
    } else {
        appLog(LogType::warning,
               (answer.json.empty() ? "sitesJson is empty, Hub based FF are not going to be "
                                      "downloaded, hubReady won't be fired. Reason: "
                                    : "Encountered a problem determining HubStatus. Reason: ") +
                   toString(*status));
    }
    // Asks for the consent to usage data. A user who was just asked about his team is asked only at the next
    // start.
    if (!needsRepair && showDialogs() && !Ks::Test::TestMgr::testContext())
        Ks::Application::get()->tasks()->add([] { UsageConsent::ask(); }, "UsageConsent");
    return status;
}

/// Waits for the list of hubs that was requested during the sign-in. Returns false if it doesn't arrive in
/// time. If a hub is already known, the wait is short.
bool CloudSessionManager::awaitHubs(HubsAnswer& answer) {
    if (!hubsJsonFuture.valid())
        return true;
    const auto ready = [this] {
        return hubsJsonFuture.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    };
    const auto patience =
        knowsHub() && Browser::get()->currentTenant() ? patienceForHubs : std::chrono::minutes(2);
    if (!Ks::waitFor(ready, int(std::chrono::milliseconds(patience).count()))) {
        appLog(LogType::detail,
               "checkHubStatus: geting the status is taking more time than usual. Offline cache is "
               "going to be used for initialization.");
        return false;
    }
    answer = hubsJsonFuture.get();
    if (answer.json.empty())
        appLog(
            LogType::warning,
            "checkHubStatus: hubsJsonFuture.get() could not get information about hubs from the services.");
    return true;
}

/// Returns the state of the hubs according to the service, and stores in the cache which kinds of hubs the
/// user has. If his personal hub is being discontinued, he is asked for a team first.
std::optional<CloudSessionManager::HubStatus> CloudSessionManager::evaluate(const HubsAnswer& answer) {
    const auto& [httpCode, json] = answer;
    const bool wasKnown = knowsHub();
    if (httpCode == 401) {
        logSitesApiResult("User Unauthorized", httpCode, json);
        return handleHubStatus(eTryToLoginAgain);
    }
    if (httpCode == 429) {
        appLog(LogType::warning,
               Ks::HString("checkHubStatus: Rate limit exceeded, using cache if available: ") +
                   (wasKnown ? "1" : "0"));
        logSitesApiResult("Too Many Requests", httpCode, json);
        return wasKnown ? eSkipCheckAndUseChache : handleHubStatus(eTryToLoginAgainAfterRateLimitError);
    }
    const bool isRefused =
        Ks::HTTPResponse::isClientError(httpCode) || Ks::HTTPResponse::isServerError(httpCode);
    const HubStatus status =
        isRefused && !wasKnown ? eConfigurationInProgress : getHubStatusFromJson(json, httpCode);
    // Without a list, the answer may be an error message or the sign-in page of a network, for example. If a
    // hub is known from earlier sessions, the cached data are used.
    if (isRefused || !isList(json))
        return wasKnown && status == eConfigurationPending ? eSkipCheckAndUseChache : status;

    const HubsData hubs(json);
    const auto personal = hubs.personalHub();
    auto* cache = Ks::OfflineFileCache::get();
    cache->hasAPersonalSite(personal != nullptr);
    cache->hasTeamHub(hubs.firstActiveBusinessHub() != nullptr);
    const bool hasMoved = personal && !personal->isReadOnly() && PersonalHubRetirement();
    // The user may have been signed out while he was asked.
    if (!Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return {};
    return hasMoved ? eReady : status;
}

/// Creates a missing hub, or waits for one that is being set up.
std::optional<CloudSessionManager::HubStatus> CloudSessionManager::repair(HubStatus status,
                                                                          HubsAnswer answer) {
    const bool asks = autoRegister || !(buildMachine || automatedRun);
    // If a team is being set up, the user needs no other hub, so this waits for the team.
    if (isList(answer.json) && !knowsHub() && status != eConfigurationInProgress) {
        const auto request = std::make_shared<Ks::NWReqInfo>("onboard");
        if (asks)
            return createOrJoinTeam(status, request);
        if (getSiteUrlFromCreateJson(createDefaultSite(answer.httpCode, request)).empty())
            appLog(LogType::warning,
                   Commands::localizedString("Ks_SiteCreateError", "Error creating personal site."));
        return status;
    }
    if (!asks)
        return status;
    if (answer.json.empty())
        answer.json = getAllHubsJson(answer.httpCode);
    status = getHubStatusFromJson(answer.json, answer.httpCode);
    return status == eReady || status == eSkipCheckAndUseChache ? status
                                                                : handleHubStatus(runHubWaitDialog(status));
}

CloudSessionManager::HubStatus CloudSessionManager::hubStatus(bool cachedOnly) {
    if (cachedOnly || !isConnected())
        return lastHubStatus;
    int code = 0;
    const Ks::HString json = getAllHubsJson(code);
    return getHubStatusFromJson(json, code);
}

CloudSessionManager::HubStatus CloudSessionManager::getHubStatusFromJson(const Ks::HString& json,
                                                                         int httpCode) {
    lastHubStatus = eConfigurationPending;
    if (hubHttpResponseInvalid(json, httpCode))
        return lastHubStatus;
    const Ks::JSONNode document(json);
    if (!body(document).isObject()) {
        if (!member(document, "errors").isValid()) {
            logSitesApiResult("Unexpected JSON", httpCode, json);
            return eConfigurationPending;
        }
        const auto id = member(member(member(document, "errors"), "error"), "id").asHString();
        const bool refused = id == "MESSAGE_NOT_AUTHORISED";
        logSitesApiResult(refused ? "Not authorized message in JSON" : "Forced into \"in-progress\"",
                          httpCode, json);
        return refused ? eTryToLoginAgain : eConfigurationInProgress;
    }
    if (countFromJson(json) == 0) {
        logSitesApiResult("\"Count\" missing in JSON", httpCode, json);
        return lastHubStatus = eUnexpectedJson;
    }
    const HubsData hubs(json);
    if (const auto oldest = hubs.oldestOwnHub())
        Browser::get()->startDateEstimate(oldest->creationTime);
    static const std::map<Ks::IString, HubStatus> statuses = {
        {L"active", eReady}, {L"setup", eConfigurationInProgress}, {L"failed", eConfigurationFailed}};
    HubStatus status = eUnexpectedJson;
    const auto usable = hubs.primaryHub();
    if (const auto primary = usable ? usable : hubs.firstInSetup()) {
        const auto known = statuses.find(QString::fromStdString(primary->status).toLower().toStdWString());
        if (known != statuses.end())
            status = known->second;
    }
    if (status == eUnexpectedJson)
        logSitesApiResult("Unexpected JSON, no defined result", httpCode, json);
    return lastHubStatus = status;
}

bool CloudSessionManager::hubHttpResponseInvalid(const Ks::HString& json, int httpCode) {
    const auto invalid = [&](HubStatus status, const char* message) {
        lastHubStatus = status;
        logSitesApiResult(message, httpCode, json);
        return true;
    };
    if (Ks::HTTPResponse::isClientError(httpCode))
        return invalid(eSkipCheckAndUseChache, "Error response received, using cache if possible");
    if (Ks::HTTPResponse::isServerError(httpCode))
        return invalid(eServersDown, "Servers down");
    if (httpCode == requestGivenUp || httpCode == requestTooLate)
        return invalid(eProgressProblem, "Progress problem");
    return json.empty() && invalid(eEmptyStringResponse, "Empty string response");
}

int CloudSessionManager::countFromJson(const Ks::HString& json) {
    const Ks::JSONRef count = member(body(Ks::JSONNode(json)), "count");
    if (!count.isString())
        return count.asInt();
    const Ks::HString text = count.asHString();
    int number = 0;
    const auto [end, error] =
        std::from_chars(text.data() + text.starts_with('+'), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() ? number : 0;
}

/// Announces a hub that is ready now. With any other status, tells the user why the session can't continue,
/// and ends it.
std::optional<CloudSessionManager::HubStatus> CloudSessionManager::handleHubStatus(HubStatus status,
                                                                                   bool personal) const {
    if (isClosing())
        return {};
    switch (status) {
        case eReady:
            tell<&Ks::CloudFileStoreEventSource::fireNewHubReady>();
            personal ? Ks::OfflineFileCache::get()->hasAPersonalSite(true)
                     : Ks::OfflineFileCache::get()->hasTeamHub(true);
            return eReady;
        case eTryToLoginAgain:
        case eTryToLoginAgainAfterRateLimitError:
            appLog(LogType::warning, "Logout and load login: HubStatus = " + toString(status));
            showErrorMsg(status == eTryToLoginAgain ? 2 : 7);
            logOut(false);
            return {};
        case eConfigurationPending:
        case eUnexpectedJson:
        case eProgressProblem:
        case eEmptyStringResponse:
        case eServersDown:
            appLog(LogType::warning, "Exit Application: Due to hubstatus issues");
            showErrorMsg(2);
            Commands::leaveApplication();
            return {};
        default:
            appLog(LogType::warning, "Logout and Exit Application: Due to hubstatus not ready");
            showErrorMsg(2);
            logOut(true);
            return {};
    }
}

/// Lets the user move the projects of a personal hub that is being discontinued to a team. Returns whether he
/// has chosen one.
bool CloudSessionManager::PersonalHubRetirement() {
    return TeamPickerMgr::get()->getNewTeamUrlForRetirement(teamHubUrl);
}

/// Shows the team picker to a user who has no hub. If it can't be shown, creates a personal hub.
std::optional<CloudSessionManager::HubStatus> CloudSessionManager::createOrJoinTeam(
    HubStatus status, const std::shared_ptr<Ks::NWReqInfo>& request) {
    appLog(LogType::information, "Creating Hub");
    if (!TeamPickerMgr::get()->getNewTeamUrl(teamHubUrl))
        return handleHubStatus(runHubWaitDialogWithSiteCheck(status, request));
    if (!teamHubUrl.empty())
        return handleHubStatus(eReady, /*personal=*/false);
    appLog(LogType::warning, "Empty Team url from Team Picker: HubStatus eSignOut");
    if (!isClosing())
        logOut(false);
    return {};
}

Ks::HString CloudSessionManager::getAllHubsJson(int& httpCode) {
    auto [json, code] = Browser::get()->getLatestTenants();
    httpCode = code;
    return json;
}

// ---- creating the first hub

namespace {

/// Whether a request that has failed with this code may succeed when it is repeated.
bool canChange(int httpCode) {
    return Ks::HTTPResponse::isServerError(httpCode) || httpCode == 408 || httpCode == 429;
}

}  // namespace

Ks::HString CloudSessionManager::createDefaultSite(int& httpCode,
                                                   const std::shared_ptr<Ks::NWReqInfo>& request) {
    const Ks::HString base = Ks::Utility::isVeltraTeamGatewayAPIsEnabled()
                                 ? Ks::VeltraTeamManager::gatewayAddress()
                                 : Ks::ToHString(Ks::CloudOptionGroup::get()->homePageURL());
    return createDefaultSite(base, !Ks::ApplicationOptions::isTeamHub(), httpCode, request);
}

Ks::HString CloudSessionManager::createDefaultSite(const Ks::HString& baseUrl, bool personal, int& httpCode,
                                                   const std::shared_ptr<Ks::NWReqInfo>& request) {
    const auto* tests = Ks::Test::TestMgr::get();
    if (personal && (tests->testContext() || tests->inAutoLogin()))
        return {};
    if (request)
        request->requestId = "postsites";
    const bool gateway = Ks::Utility::isVeltraTeamGatewayAPIsEnabled();
    Ks::HTTPRequest post;
    post.setAuthType(Ks::HTTPRequest::AuthType::user);
    post.setMethod(Ks::HTTPRequest::Method::post);
    post.reqInfo(request, "CloudSessionManager");
    post.setHeader("Accept", "application/json");
    post.setHeader("Content-Type", "application/json");
    post.setURL(
        std::string_view(baseUrl + (gateway ? "login/v2/" : "/api/") + (personal ? "sites" : "hubs")));
    post.setData(personal ? R"({"edition":"personal"})" : R"({"edition":"business"})");

    constexpr double pauses[] = {0.5, 1, 2.5, 5, 10, 20, 30, 60, 90, 120};
    for (std::size_t attempt = 0;; ++attempt) {
        const Ks::HTTPResponse response = Ks::HTTPClient().Execute(post);
        httpCode = response.getCode();
        if (response.isSuccessful())
            return response.getData();
        if (attempt == std::size(pauses) || !canChange(httpCode)) {
            if (!isConnected())
                appLog(LogType::warning, "Create Default site: Network connectivity issues");
            return {};
        }
        Ks::Utility::sleep(pauses[attempt]);
    }
}

Ks::HString CloudSessionManager::getSiteUrlFromCreateJson(const Ks::HString& text) {
    const Ks::JSONNode document(text);
    const Ks::JSONRef created = body(document);
    if (member(created, "@type").asHString() == "hub")
        return member(member(member(created, "links"), "link"), "href").asHString();
    return member(created, "siteUrl").asHString(member(member(created, "objects")[0], "siteUrl").asHString());
}

// ---- current hub

std::shared_ptr<Ks::CloudBrowser::Tenant> CloudSessionManager::discoverCurrentHub() const {
    auto* browser = Browser::get();
    if (!teamHubUrl.empty()) {
        const auto chosen = browser->getTenantByHubUrl(teamHubUrl);
        if (!chosen)
            KS_BUG("pTenant");
        return chosen;
    }
    const auto* options = UserMachineSpecificOptionGroup::get();
    const bool wasHere = options->lastUserHubUserId() == userId && !options->lastUserHubUrl().empty();
    const auto last =
        wasHere ? browser->getTenantByHubUrl(Ks::ToHString(options->lastUserHubUrl())) : nullptr;
    return last ? last : browser->getFallbackTenant();
}

void CloudSessionManager::setHubAndSendEvent(const std::shared_ptr<Ks::CloudBrowser::Tenant>& hub,
                                             const Ks::IString& reason) {
    auto* options = UserMachineSpecificOptionGroup::get();
    auto* browser = Browser::get();
    // If the last hub is lost, the cloud browser has already selected another one, but the pages still show
    // the lost hub.
    const bool hasLostHub = options->lastUserHubUserId() == userId && !options->lastUserHubUrl().empty() &&
                            !browser->isHubInCurrentConfig(Ks::ToHString(options->lastUserHubUrl()));
    options->lastUserHubUrl(Ks::ToIString(hub->hubUrl()));
    options->lastUserHubName(Ks::ToIString(hub->name()));
    options->lastUserHubRegionId(Ks::ToIString(hub->region()));
    options->lastUserHubUserRole(Ks::ToIString(hub->role()));
    options->lastUserHubUserId(userId);
    if (!browser->getCurrentUserAsync())
        browser->getCurrentUserAsync(
            [](const Ks::Status&, const std::shared_ptr<Ks::CloudBrowser::User>&) {});
    const bool isCurrent = !hasLostHub && browser->currentHubId() == hub->hubId();
    // The cloud browser may have selected this hub by itself. The call makes it the user's choice, so that no
    // other team replaces it.
    if (const Ks::Status status = browser->switchHub(hub, Ks::ToHString(reason)); status.isError()) {
        appLog(LogType::error, status.toString());
        return;
    }
    if (isCurrent)
        return;
    appLog(LogType::information,
           "ClientDelivery Side :: Hub Switch : CloudSessionManager::setHubAndSendEvent");
    Ks::CloudFileStoreEvent event(hub->region());
    event.hubUrl = hub->hubUrl();
    event.contextText = reason;
    Ks::CloudFileStoreEventSource::get()->fireHubSwitched(event);
}

}  // namespace Ku
