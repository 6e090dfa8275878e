/*
 * Turns tips from the service callback and from insight events into events for the guide's page,
 * and counts them toward a notice while the panel is closed. insightCallbackFuntion() sorts
 * records into payloads and ids, and updateInsights() forwards them if the guide is ready. Both
 * sources can end in showNewInsightsNotification(), which keeps the running count in the UI
 * options.
 */
#include "UI/Commands/Help/Guide/GuideTips.h"

#include "Platform/Base/VDPWrapper.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Ks::HString;
using Ks::JSONNode;

GuideTips::GuideTips(VeltraGuideController& guide) : guide_(guide) {
    InsightsEventSource::get()->subscribe(this);
    Ks::VDPWrapper::get()->registerInsightCallback([this](const char* records) {
        return InsightsManager::get()->featureEnabled() ? insightCallbackFuntion(records) : -1;
    });
}

GuideTips::~GuideTips() {
    // The registered callback captures this object, so an empty one has to replace it before the
    // object is gone.
    Ks::VDPWrapper::get()->registerInsightCallback({});
}

int GuideTips::insightCallbackFuntion(const char* text) {
    const HString& sessionId = Ks::VDPWrapper::get()->sessionId();
    const HString session = sessionId.empty() ? "session" : sessionId;
    const Ks::JSONRef records = JSONNode(text ? text : "")[session];
    if (!records.isValid())
        return -1;
    JSONNode payloads("[]"), ids("[]");
    // A valid value that isn't an array yields no records, and so ends in the branch that returns
    // 1.
    for (const Ks::JSONRef& record : records.isArray() ? records.children() : std::vector<Ks::JSONRef>()) {
        if (const Ks::JSONRef payload = record["jsonPayload"]; payload.isObject()) {
            payloads.push_back(payload);
            InsightsManager::get()->addInsight(payload);
            const Ks::JSONRef tags = payload["tealiumTag"];
            if (const HString tag = tags.asHString(tags[session].asHString()); !tag.empty())
                guide_.analyticsEvent("GuideNRTCallback", {{"tealiumTag", tag}});
        }
        if (const HString id = record["id"].asHString(); !id.empty())
            ids.push_back(id);
    }
    // Two records with only the ids "a" and "b" give the event "update" with ["a","b"] and the
    // result 1. If one of them has a payload object, "newInsights" carries that payload instead,
    // while both ids still count.
    if (payloads.size() == 0) {
        updateInsights(ids.stringify(), ids, false);
        return 1;
    }
    JSONNode tips;
    tips["insights"] = payloads;
    updateInsights(tips.stringify(), ids, true);
    return 0;
}

void GuideTips::updateInsights(const HString& payload, const Ks::JSONRef& ids, bool areNew) {
    if (guide_.isReady())
        guide_.saveJsEvent(areNew ? "newInsights" : "update", payload);
    if (ids.isArray() && ids.size() > 0)
        showNewInsightsNotification(int(ids.size()));
}

void GuideTips::showInsight(InsightEvent& event) {
    JSONNode payload;
    payload["insightId"] = event.id;
    payload["expire"] = event.expire;
    guide_.saveJsEvent("insight", payload.stringify());
    if (!event.expire)
        showNewInsightsNotification(1);
}

void GuideTips::showNewInsightsNotification(int count) {
    constexpr int worthTelling = 5;
    auto& waiting = UIBaseOptionGroup::get()->guideNotificationCount;
    if (UIBaseOptionGroup::get()->guidePanelVisible())
        return;
    // Counting goes on after the notice was shown. With 3 tips and then 2, the sum reaches 5 and
    // the notice appears. Later tips add up silently until allowNotice() clears the flag.
    waiting(waiting() + count);
    if (m_newInsightNotificationShown || waiting() < worthTelling)
        return;
    const Ks::NotificationInfo notice{
        .presentation = Ks::NotificationInfo::unstickyToast,
        .id = L"NewInsights",
        .heading = localizedString("VeltraGuideNotificationInfoTitle", "You have new insights available"),
        .message = localizedString("VeltraGuideNotificationInfoMessage",
                                   "Insights show in the Guide to support you as you work with feature "
                                   "recommendations, tips, and more."),
        .linkText = localizedString("VeltraGuideNotificationInfoLinkText", "Open the Guide"),
        .linkUrl = L"executeCommand/GuideOpenCommand",
        .time = std::chrono::system_clock::now()};
    // On failure the count and the flag stay as they are, so the next tip tries again.
    if (!Ks::NotificationStore::get()->createNotification(notice))
        return;
    m_newInsightNotificationShown = true;
    waiting(0);
    guide_.analyticsEvent("GuideNewInsightNotificationDisplayed");
}

}  // namespace Ku::Commands
