#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Service/LocalService.h"

#include <map>
#include <mutex>

namespace Ks {

/// News that somebody asked the service for.
class SmeltarL3SubscriberEvent : public Event {
public:
    SmeltarL3SubscriberEvent(HString eventType, HString message)
        : eventType_(std::move(eventType)), message_(std::move(message)) {}
    const HString& getEventType() const { return eventType_; }
    /// JSON.
    const HString& getMessage() const { return message_; }

private:
    HString eventType_, message_;
};

class PushSubscriberEventSite : public EventSite {
public:
    virtual void smeltarL3EventReceived(SmeltarL3SubscriberEvent&) {}
};

class PushSubscriberEventSource : public EventSource<PushSubscriberEventSite> {
public:
    static PushSubscriberEventSource* get();
    void fireReceived(SmeltarL3SubscriberEvent& event) {
        fire(&PushSubscriberEventSite::smeltarL3EventReceived, event);
    }
};

/// Who wants to hear of what. Changes of designs and projects reach the cloud browser anyway; everything else
/// is only sent to those who subscribed, as long as they are signed in. Usable from any thread, and never
/// calls back at once.
class PushNotificationManager : private LocalServiceEventSite {
public:
    static PushNotificationManager* get();

    void createSmeltarL3Subscriber(const HString& regionId, const HString& channelId, const HString& subject,
                                   const HString& eventType, const HString& filter, const IString& request,
                                   const HString& expires);
    void createWIPSubscriber(const HString& channelId, const HString& kind, const HString&, const HString&);
    void createWIPSubscriber(const IString& channelId, const IString& kind, const IString&, const IString&);
    void destroySubscriber(const HString& channelId);
    void destroySubscriber(const IString& channelId) { destroySubscriber(ToHString(channelId)); }
    bool hasSubscriber(const HString& channelId) const;

    /// While stopped, as offline, nothing is delivered.
    void startThreads() { delivering_ = true; }
    void stopThreads() { delivering_ = false; }
    /// Ends all subscriptions of the user.
    void logout();

    /// Sends an event to those who subscribed to its type.
    void publish(const HString& eventType, const JSONRef& data);

private:
    PushNotificationManager();
    void serviceChanged(LocalServiceEvent& event) override;

    std::atomic<bool> delivering_{true};
    mutable std::mutex mutex_;
    /// Event types by channel.
    std::map<HString, HString> subscribers_;
};

}  // namespace Ks
