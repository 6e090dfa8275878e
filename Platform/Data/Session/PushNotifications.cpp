/*
 * Turns changes in the local service into the messages that the program's sites and the cloud
 * browser expect, and offers text commands that simulate some of them. The manager subscribes to
 * the local service when `get` first creates it, and from then on `serviceChanged` passes each
 * event on according to its kind. Messages about subjects and files go out only while delivery is
 * on and somebody has subscribed to the subject or project. The subscriptions are shared between
 * threads under one mutex, which is released again before an event is fired.
 */
#include "Platform/Data/Session/PushNotifications.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Documents/DocumentMgr.h"

namespace Ks {

using CloudBrowser::Aggregator;
using CloudBrowser::Browser;

PushSubscriberEventSource* PushSubscriberEventSource::get() {
    static auto* instance = new PushSubscriberEventSource;
    return instance;
}

// The first call also subscribes to the local service, so changes before it go unnoticed. The
// instance is never deleted, so the subscription needs no end.
PushNotificationManager* PushNotificationManager::get() {
    static auto* instance = new PushNotificationManager;
    return instance;
}

PushNotificationManager::PushNotificationManager() {
    LocalServiceEventSource::get()->subscribe(this);
}

void PushNotificationManager::createSmeltarL3Subscriber(const HString& channelId, const HString& subject) {
    const std::lock_guard lock(mutex_);
    // A channel holds one subject. Using a channel id again replaces its subject, and the earlier
    // subscription ends without a call of `destroySubscriber`.
    subscribers_[channelId] = subject;
}

void PushNotificationManager::destroySubscriber(const HString& channelId) {
    const std::lock_guard lock(mutex_);
    subscribers_.erase(channelId);
}

// Searches the subjects, not the channels. Two channels can hold the same subject, and it then
// stays subscribed until both are gone.
bool PushNotificationManager::isSubscribed(const HString& subject) const {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(subscribers_, [&](const auto& each) { return each.second == subject; });
}

void PushNotificationManager::logout() {
    const std::lock_guard lock(mutex_);
    // Leaves `delivering_` as it is: the next user's subscriptions get events only if delivery was
    // on, or is started again.
    subscribers_.clear();
}

void PushNotificationManager::publish(const HString& subject, const HString& eventType, const JSONRef& data) {
    // `isSubscribed` locks and unlocks the mutex itself. It isn't held while the event is fired,
    // so a site may subscribe or unsubscribe from its handler without a deadlock.
    if (!delivering_ || !isSubscribed(subject))
        return;
    JSONNode message;
    message["data"] = data;
    SmeltarL3SubscriberEvent event(eventType, message.stringify());
    PushSubscriberEventSource::get()->fireReceived(event);
}

/// Whether this is the hub in which the user worked last. The cloud browser can't tell, since it changes to
/// another hub when the user loses his rights.
static bool isLastUsedHub(const HString& id) {
    const auto hub = LocalService::get()->hub(id);
    // A hub that the service no longer finds counts as not the last used one.
    return hub && ToIString(hub->url()) == Ku::UserMachineSpecificOptionGroup::get()->lastUserHubUrl();
}

void PushNotificationManager::serviceChanged(LocalServiceEvent& event) {
    // Comes before the choice below and sees each event, because `tellProject` filters for itself.
    // A changed item is thus handled twice: here as a message for the project's subscribers, and
    // in `itemChanged` for open documents and the browser.
    tellProject(event);
    const HString user = LocalService::get()->currentUserId();
    if (event.kind == LocalServiceEvent::invitation && event.action == LocalServiceEvent::added)
        invited(event.id);
    else if (event.kind == LocalServiceEvent::item)
        itemChanged(event);
    else if (event.kind == LocalServiceEvent::member && event.action == LocalServiceEvent::removed &&
             event.id == user && isLastUsedHub(event.placeId))
        Aggregator::get()->sendEvent(CloudBrowser::AggregatorBaseEvent("inactive_user"));
}

// Reports new versions, changed items and all events about reservations. Only a subscription to
// the file's project counts here; one to the file alone isn't enough, unlike in `itemChanged`.
void PushNotificationManager::tellProject(const LocalServiceEvent& event) const {
    using Message = PushNotificationMessage;
    const bool isNewVersion =
        event.kind == LocalServiceEvent::version && event.action == LocalServiceEvent::added;
    const bool isChangedItem =
        event.kind == LocalServiceEvent::item && event.action == LocalServiceEvent::changed;
    if (!delivering_ || !(isNewVersion || isChangedItem || event.kind == LocalServiceEvent::reservation))
        return;
    // For a new version, `event.id` is the version and `event.placeId` its file. For the other two
    // kinds, `event.id` is the file itself.
    const auto file = Browser::get()->getFileById(isNewVersion ? event.placeId : event.id, true);
    const auto item = file ? file->record() : nullptr;
    if (!item || !isSubscribed(item->projectId))
        return;
    const JSONNode element, notification;
    const JSONRef message = element["message"];
    message["eventType"] = isNewVersion    ? Message::WipContentAvailable
                           : isChangedItem ? Message::LineagePropertiesChanged
                                           : Message::CollaborationChanged;
    message["name"] = item->name;
    message["parentFolderUrn"] = item->folderId;
    message["wipLineageUrn"] = item->id;
    // A new version is named by the event. The other messages name the file's current tip version,
    // as nothing was added.
    message["wipVersionUrn"] = isNewVersion ? event.id : item->tipVersionId();
    notification["message"].push_back(element);
    PushSubscriberEvent news("groupSubscription", notification.stringify());
    PushSubscriberEventSource::get()->fireReceived(news);
}

void PushNotificationManager::invited(const HString& invitationId) {
    const auto* service = LocalService::get();
    for (const Store::Invitation& invitation : service->invitations()) {
        const auto hub = service->hub(invitation.hubId);
        const auto from = service->user(invitation.fromUserId);
        // An invitation to a hub that can't be found is left out, since the message needs the
        // hub's id and name. An unknown sender is accepted and gives an empty "inviterEmail".
        if (invitation.id != invitationId || !hub)
            continue;
        JSONNode data;
        data["hubId"] = hub->id;
        data["hubName"] = hub->name;
        data["inviterEmail"] = from ? from->email : HString();
        publish(Push::userSubject + service->currentUserId(), Push::invitationCreated, data);
    }
}

// Does two things: corrects the names of open documents, for changes by anybody, and refreshes the
// browser, only for changes by others. The user's own change with no open document therefore ends
// at once.
void PushNotificationManager::itemChanged(const LocalServiceEvent& event) const {
    const bool isOwn = event.userId == LocalService::get()->currentUserId();
    const auto open = DocumentMgr::get()->documentsByLineage(ToIString(event.id));
    if (isOwn && open.empty())
        return;
    const auto item = LocalService::get()->item(event.id);
    // Own changes pass without a subscription and even while delivery is stopped. Changes by
    // others need delivery and a subscription to either the item or its project.
    if (!item || !(isOwn || (delivering_ && (isSubscribed(item->id) || isSubscribed(item->projectId)))))
        return;
    const auto hasOtherName = [&](const Document* document) {
        return document->documentName() != ToIString(item->name);
    };
    // One call serves all open documents of the item, even if several have the old name. With none
    // open, `any_of` is false and nothing is renamed.
    if (std::ranges::any_of(open, hasOtherName))
        Aggregator::get()->getUIHelperInterface()->refreshRenamedItem(item->id, item->name);
    if (isOwn)
        return;
    JSONNode json;
    json["parentFolderUrn"] = item->folderId;
    CloudBrowser::BrowserNotificationEvent news(json.toIString());
    CloudBrowser::BrowserEventSource::get()->fireNeedBrowserRefresh(news);
}

// ---- simulation of a remote service

namespace {

// The event carries no flags, so it has to follow the change of the flag: whoever receives it must
// read the new value elsewhere.
void announceFlags() {
    FeatureFlagsDownloadEvent event;
    FlagsManagerEventSource::get()->fireFeatureFlagsDownloaded(event);
}

TextCommandResult sendFlag(const TextCommandParameters& parameters) {
    const HString name = ToHString(parameters[0]), value = ToHString(parameters[1]);
    if (parameters.parameters() != 2)
        return {1, L"Give the name of the flag and its value."};
    // These two words are stored as a truth value, anything else as text: "1" stays the text "1".
    if (value == "true" || value == "false")
        FlagsManager::get()->set(name, value == "true");
    else
        FlagsManager::get()->set(name, value);
    announceFlags();
    return {};
}

TextCommandResult upgradeProjects(const TextCommandParameters& parameters) {
    const bool completed = parameters[0] == L"completed";
    const HString hub = Browser::get()->currentHubId();
    // Checked before anything is sent or set, so a wrong word, or no current hub, leaves the flag
    // as it was.
    if (hub.empty() || (!completed && parameters[0] != L"scheduled"))
        return {1, L"In a hub: scheduled or completed"};
    JSONNode data, flags;
    data["hubId"] = hub;
    // Reaches sites only if somebody has subscribed to this hub's subject. The flag below is set
    // and announced in either case.
    PushNotificationManager::get()->publish(Push::hubSubject + hub,
                                            completed ? Push::upgradeCompleted : Push::upgradeCreated, data);
    flags[Push::upgradeFlag] = completed ? "COMPLETED" : "SCHEDULED";
    Settings::get()->override("hubs", hub, flags);
    announceFlags();
    return {};
}

const TextCommandFunction flag("Service", "Flag", "The service sends a flag with a new value.",
                               "Service.Flag <name> true|false|<text>", sendFlag);
const TextCommandFunction upgrade("Service", "Upgrade",
                                  "News of the upgrade of the current hub's project types.",
                                  "Service.Upgrade scheduled|completed", upgradeProjects);

}  // namespace
}  // namespace Ks
