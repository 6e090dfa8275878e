#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Service/LocalService.h"

#include <atomic>
#include <map>
#include <mutex>

namespace Ks {

/// The subjects and types of the service's events.
namespace Push {
inline constexpr char userSubject[] = "urn:varnholt.veltra.dm:tenant.zephyroId:";
inline constexpr char invitationCreated[] = "varnholt.veltra.dm:hub.invitation.created-1.0.0";
inline constexpr char hubSubject[] = "urn:varnholt.veltra.dm.batch:hub:";
inline constexpr char upgradeCreated[] = "varnholt.veltra.dm.batch:hub.mpc.job.created-1.0.0";
inline constexpr char upgradeCompleted[] = "varnholt.veltra.dm.batch:hub.mpc.job.completed-1.0.0";
/// The hub flag with the state of this upgrade, which allows permissions for single folders in the hub's
/// projects. Its values are for example "SCHEDULED" and "COMPLETED".
inline constexpr char upgradeFlag[] = "veltra.feature.folderpermissions.hub.conversion";
}  // namespace Push

/// An event about a subject to which the program has subscribed.
class SmeltarL3SubscriberEvent : public Event {
public:
    SmeltarL3SubscriberEvent(HString eventType, HString message)
        : eventType_(std::move(eventType)), message_(std::move(message)) {}
    const HString& getEventType() const { return eventType_; }
    /// {"data": {…}}. The data depend on the type, such as "hubId", "hubName" and "inviterEmail" for an
    /// invitation.
    const HString& getMessage() const { return message_; }

private:
    HString eventType_, message_;
};

/// The types of the messages about a project.
struct PushNotificationMessage {
    /// A file has a new version.
    static constexpr const char* WipContentAvailable = "WipContentAvailable";
    /// Somebody has reserved or released a file.
    static constexpr const char* CollaborationChanged = "CollaborationChanged";
    static constexpr const char* LineagePropertiesChanged = "LineagePropertiesChanged";
};

/// An event about the files of a project to which the program has subscribed.
class PushSubscriberEvent : public Event {
public:
    PushSubscriberEvent(HString subscriberType, HString message)
        : subscriberType_(std::move(subscriberType)), message_(std::move(message)) {}
    const HString& getSubscriberType() const { return subscriberType_; }
    /// {"message": [{"message": {"eventType", "name", "parentFolderUrn", "wipLineageUrn", "wipVersionUrn"}}]}
    const HString& getMessage() const { return message_; }

private:
    HString subscriberType_, message_;
};

class PushSubscriberEventSite : public EventSite {
public:
    virtual void smeltarL3EventReceived(SmeltarL3SubscriberEvent&) {}
    virtual void pushNotificationReceived(PushSubscriberEvent&) {}
};

class PushSubscriberEventSource : public EventSource<PushSubscriberEventSite> {
public:
    static PushSubscriberEventSource* get();
    void fireReceived(PushSubscriberEvent& event) {
        fire(&PushSubscriberEventSite::pushNotificationReceived, event);
    }
    void fireReceived(SmeltarL3SubscriberEvent& event) {
        fire(&PushSubscriberEventSite::smeltarL3EventReceived, event);
    }
};

/// The subscriptions of the signed-in user. Any thread may use it.
class PushNotificationManager : private LocalServiceEventSite {
public:
    static PushNotificationManager* get();

    /// Subscribes to all events about a subject. They are delivered to the sites above. The caller chooses
    /// the channel's id, with which `destroySubscriber` ends the subscription.
    void createSmeltarL3Subscriber(const HString& channelId, const HString& subject);
    /// Keeps open designs, the data panel and the home tab up to date with changes of other people to a
    /// design or project. The id is also the channel.
    void createWIPSubscriber(const HString& id) { createSmeltarL3Subscriber(id, id); }
    void destroySubscriber(const HString& channelId);
    bool isSubscribed(const HString& subject) const;

    /// After `stopThreads`, for example while the program is offline, events are dropped, not delayed.
    void startThreads() { delivering_ = true; }
    void stopThreads() { delivering_ = false; }
    /// Ends all subscriptions of the user.
    void logout();

    void publish(const HString& subject, const HString& eventType, const JSONRef& data);

private:
    PushNotificationManager();
    void serviceChanged(LocalServiceEvent& event) override;
    void tellProject(const LocalServiceEvent& event) const;
    void invited(const HString& invitationId);
    void itemChanged(const LocalServiceEvent& event) const;

    std::atomic<bool> delivering_{true};
    mutable std::mutex mutex_;
    /// Subjects by channel.
    std::map<HString, HString> subscribers_;
};

}  // namespace Ks
