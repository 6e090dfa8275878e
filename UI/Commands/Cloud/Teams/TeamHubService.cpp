/*
 * Keeps one list of the hubs to which the user is invited, and refreshes it over HTTP on a pool
 * thread. A sign-in or a caller's request queues a job that takes a number, fetches and reads the
 * answer, stores it, and fires an event if the entries differ from before. The list and the number
 * of the request that it answers change together under one lock, while the request counter is
 * atomic and is raised without it. Readers get copies of the list.
 */
#include "UI/Commands/Cloud/Teams/TeamHubService.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/VeltraTeamManager.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ku {

namespace {

constexpr int timeout = 60000;

QString text(const Ks::JSONRef& place) {
    return QString::fromStdString(place.asHString());
}

/// Returns the address of a link. With `gateway`, the link may be a list of addresses.
QString address(const Ks::JSONRef& link, bool gateway) {
    // A single link is read the same way with or without the gateway. In a list, the entry whose
    // `rel` is "self" wins: from "edit" with address A and "self" with address B, the result is B.
    if (!gateway || !link.isArray())
        return text(link["href"]);
    for (const Ks::JSONRef& each : link.children()) {
        if (each["rel"].asHString() == "self")
            return text(each["href"]);
    }
    // A list without a "self" link gives an empty address. `read` still keeps the hub, with an
    // empty `detailsUrl`.
    return {};
}

}  // namespace

// The constructor subscribes to the sign-in event, so a sign-in before the first call of this
// method goes unnoticed.
TeamHubService* TeamHubService::get() {
    static TeamHubService instance;
    return &instance;
}

TeamHubService::TeamHubService() {
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
}

TeamHubService::~TeamHubService() {
    Ks::CloudFileStoreEventSource::get()->unsubscribe(this);
}

void TeamHubService::userAuthenticated(Ks::CloudFileStoreEvent&) {
    {
        // The list may belong to another user, so it is cleared. Answers to previous requests will be
        // ignored.
        const std::unique_lock lock(mutex_);
        hubs_.clear();
        // If three requests have been made, `known_` becomes 3, and `refresh` drops the answers 1
        // to 3 that are still on their way. The request made below gets at least number 4 and is
        // accepted.
        known_ = asked_;
    }
    getRecommendedHubsAsync("TeamHubServiceUserAuthenticated");
}

TeamHubService::Hubs TeamHubService::recommendedHubs() const {
    const std::shared_lock lock(mutex_);
    return hubs_;
}

void TeamHubService::getRecommendedHubsAsync(const Ks::HString& tag,
                                             std::function<void(const Hubs&)> callback) {
    Ks::ThreadPool::sharedThreadPool()->pushQuestion([this, tag, callback = std::move(callback)] {
        const Ks::ThreadName name("TeamHubService::getRecommendedHubsAsync::" + tag);
        refresh(tag);
        // The callback is also called if the request failed or its answer was outdated. It then
        // gets the list as it is stored now, copied before the task is queued.
        if (callback)
            Ks::Application::get()->tasks()->add([callback, hubs = recommendedHubs()] { callback(hubs); });
    });
}

void TeamHubService::refresh(const Ks::HString& tag) {
    // Taken before the request is sent, so that the numbers follow the order of the requests and
    // not that of the answers.
    const int question = ++asked_;
    const Hubs before = recommendedHubs();
    const auto now = read(getRecommendedHubsReq(tag), Ks::Utility::isVeltraTeamGatewayAPIsEnabled());
    // If the service isn't available, keeps the previous list, so that the invitations that are shown can
    // still be used.
    if (!now)
        return;
    {
        // Ignores this answer if the answer to a later request has arrived first.
        const std::unique_lock lock(mutex_);
        // If answer 5 arrives before answer 4, `known_` is already 5 and answer 4 is dropped.
        // Without this test the older list would replace the newer one.
        if (question <= known_)
            return;
        known_ = question;
        hubs_ = *now;
    }
    // Compares without regard to order, so a list that is merely rearranged fires no event.
    // Entries are equal only if all their fields are, so a renamed hub counts as a change.
    if (now->size() == before.size() &&
        std::all_of(now->begin(), now->end(), [&](const HubEntry& hub) { return before.contains(hub); }))
        return;
    // Fired after the lock is released. A listener that calls `recommendedHubs` on this thread
    // would otherwise wait for a lock that its own thread holds.
    Ks::CloudBrowser::BrowserNotificationEvent event;
    Ks::CloudBrowser::BrowserEventSource::get()->fireInvitationsUpdated(event);
}

Ks::HString TeamHubService::getRecommendedHubsReq(const Ks::HString& tag) {
    // An empty string stands for every failure here: nobody is signed in, or the response isn't
    // successful.
    if (!Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return {};
    const Ks::HString place =
        Ks::Utility::isVeltraTeamGatewayAPIsEnabled()
            ? Ks::VeltraTeamManager::gatewayAddress() + "login/v2/hubs/recommendations"
            : Ks::ToHString(Ks::CloudOptionGroup::get()->homePageURL()) + "/api/hubs/recommendations";
    auto info = std::make_shared<Ks::NWReqInfo>("getRecommendedHubs_" + tag);
    // Covers 400 to 599, so a client error such as 404 is retried as well as a server error such
    // as 503.
    info->retryIf = [](int code) { return code >= 400 && code < 600; };
    Ks::HTTPRequest request;
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setHeader("Accept", "application/json");
    request.setURL(std::string_view(place + "?include=INVITED_TO_HUBS&size=-1"));
    request.setTimeout(timeout);
    request.reqInfo(info, "HTTPRequest");
    const Ks::HTTPResponse response = Ks::HTTPClient().Execute(request);
    return response.isSuccessful() ? response.getData() : Ks::HString();
}

std::optional<TeamHubService::Hubs> TeamHubService::read(const Ks::HString& answer, bool gateway) {
    const Ks::JSONNode document(answer);
    const Ks::JSONRef objects = document["success"]["body"]["objects"];
    // Only a missing list counts as a failure. A list without entries is a valid answer, and it
    // empties the stored list when the last invitation is gone.
    if (!objects.isValid())
        return {};
    Hubs hubs;
    for (const Ks::JSONRef& hub : objects.children())
        hubs.append({text(hub["name"]), address(hub["links"]["link"], gateway), text(hub["id"]),
                     text(hub["owner"]["emailAddress"])});
    return hubs;
}

}  // namespace Ku
