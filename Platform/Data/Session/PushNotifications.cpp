#include "Platform/Data/Session/PushNotifications.h"

namespace Ks {

PushSubscriberEventSource* PushSubscriberEventSource::get() {
    static auto* instance = new PushSubscriberEventSource;
    return instance;
}

PushNotificationManager* PushNotificationManager::get() {
    static auto* instance = new PushNotificationManager;
    return instance;
}

PushNotificationManager::PushNotificationManager() {
    LocalServiceEventSource::get()->subscribe(this);
}

void PushNotificationManager::createSmeltarL3Subscriber(const HString&, const HString& channelId,
                                                        const HString&, const HString& eventType,
                                                        const HString&, const IString&, const HString&) {
    const std::lock_guard lock(mutex_);
    subscribers_[channelId] = eventType;
}

void PushNotificationManager::createWIPSubscriber(const HString& channelId, const HString& kind,
                                                  const HString&, const HString&) {
    const std::lock_guard lock(mutex_);
    subscribers_[channelId] = kind;
}

void PushNotificationManager::createWIPSubscriber(const IString& channelId, const IString& kind,
                                                  const IString&, const IString&) {
    createWIPSubscriber(ToHString(channelId), ToHString(kind), {}, {});
}

void PushNotificationManager::destroySubscriber(const HString& channelId) {
    const std::lock_guard lock(mutex_);
    subscribers_.erase(channelId);
}

bool PushNotificationManager::hasSubscriber(const HString& channelId) const {
    const std::lock_guard lock(mutex_);
    return subscribers_.contains(channelId);
}

void PushNotificationManager::logout() {
    const std::lock_guard lock(mutex_);
    subscribers_.clear();
}

void PushNotificationManager::publish(const HString& eventType, const JSONRef& data) {
    {
        const std::lock_guard lock(mutex_);
        const bool wanted =
            std::any_of(subscribers_.begin(), subscribers_.end(),
                        [&](const auto& subscriber) { return subscriber.second == eventType; });
        if (!wanted || !delivering_)
            return;
    }
    JSONNode message;
    message["data"] = data;
    SmeltarL3SubscriberEvent event(eventType, message.stringify());
    PushSubscriberEventSource::get()->fireReceived(event);
}

void PushNotificationManager::serviceChanged(LocalServiceEvent& event) {
    if (event.kind != LocalServiceEvent::invitation || event.action != LocalServiceEvent::added)
        return;
    const auto* service = LocalService::get();
    for (const Store::Invitation& invitation : service->invitations()) {
        const auto hub = service->hub(invitation.hubId);
        const auto from = service->user(invitation.fromUserId);
        if (invitation.id != event.id || !hub)
            continue;
        JSONNode data;
        data["hubId"] = hub->id;
        data["hubName"] = hub->name;
        data["inviterEmail"] = from ? from->email : HString();
        publish("varnholt.veltra.dm:hub.invitation.created-1.0.0", data);
    }
}

}  // namespace Ks
