// Shows the service's notices about hubs: invitations, and the upgrade of their projects. Each is shown once.

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Data/Session/PushNotifications.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Cloud/Teams/TeamHubService.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Ks::HString;
using Ks::IString;
using Ks::NotificationInfo;
using Ks::CloudBrowser::Browser;
using Ks::Strings::sanitizeName;

namespace {

/// Records that a notice is shown. Returns false if it was shown before.
bool isFirstTime(const IString& key) {
    // The test and the record are one step, so a call uses up the key even if the caller then
    // decides not to show the notice.
    auto* const options = UIBaseOptionGroup::get();
    if (options->singleUseGlobalOptionsKeyVecContains(key))
        return false;
    options->addSingleUseGlobalOptionsToVec(key);
    return true;
}

// Takes the notice by value and sets its presentation and time here, so callers fill in only what
// differs between notices.
void post(NotificationInfo notice) {
    notice.presentation = NotificationInfo::stickyToast;
    notice.time = std::chrono::system_clock::now();
    Ks::NotificationCenterServerController::get()->createNotification(std::move(notice));
}

/// Subscribes to the service's messages about one user or hub, and replaces the subscription when the user or
/// the hub changes.
class PushController : protected Ks::PushSubscriberEventSite,
                       protected Ks::CloudFileStoreEventSite,
                       protected Ks::OnlineStatusEventSite {
protected:
    // Only registers for events. The subscription itself can't be made here, because wantedScope
    // is still pure virtual while the base class is constructed; the first event that calls
    // updateSubscription makes it.
    PushController(HString channelPrefix, HString subjectPrefix)
        : channelPrefix_(std::move(channelPrefix)), subjectPrefix_(std::move(subjectPrefix)) {
        Ks::PushSubscriberEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
    }

    /// The id of the user or hub to subscribe to; empty for none.
    virtual HString wantedScope() const = 0;

    // May be called as often as events arrive: it does nothing while the wanted scope is the one
    // already subscribed to.
    void updateSubscription() {
        const HString wanted = wantedScope();
        if (wanted == scope_)
            return;
        // The old subscription goes first, even if no new one can be made now. That leaves scope_
        // empty, so a later event finds a difference again and retries once the application is
        // online and the user is authenticated.
        deleteSubscription();
        if (wanted.empty() || !Browser::get()->isOnline() || !Ks::BaseAuth::isGlobalInstanceAuthenticated())
            return;
        scope_ = wanted;
        // The random part gives each subscription its own channel, even for the same scope: the
        // scope "42" gives "HUB-INVITATION-42-" and a UUID for invitations. The subject below has
        // no such part and depends only on the prefix and the scope.
        channel_ = channelPrefix_ + scope_ + "-" + Ks::UuidGenerator::generateRandomUuid();
        Ks::PushNotificationManager::get()->createSmeltarL3Subscriber(channel_, subjectPrefix_ + scope_);
        Ks::appLog(Ks::LogType::detail,
                   "Created Subscription for Subject:" + subjectPrefix_ + scope_ + " ChannelID:" + channel_);
    }

    // Clears channel_ and scope_ together, so either both are set or both are empty. A scope_ left
    // behind would make updateSubscription believe that it is still subscribed. Without a channel,
    // the call does nothing.
    void deleteSubscription() {
        if (channel_.empty())
            return;
        Ks::PushNotificationManager::get()->destroySubscriber(channel_);
        Ks::appLog(Ks::LogType::detail, "Deleted subscription for ChannelID:" + channel_);
        channel_.clear();
        scope_.clear();
    }

    void sessionReady(Ks::CloudFileStoreEvent&) override { updateSubscription(); }
    void hubSwitched(Ks::CloudFileStoreEvent&) override { updateSubscription(); }
    // Going offline keeps the subscription and its scope_, so coming back online with the same
    // user or hub creates no second one.
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        if (event.to() == Ks::OnlineState::eOnline)
            updateSubscription();
    }
    /// Uploads the options that tell which notices were shown, so that the user's other computers don't show
    /// them again.
    void onPreSignOut(Ks::CloudFileStoreEvent&) override {
        // Without a subscription nothing is uploaded, and an upload that is already running is not
        // started a second time. channel_ can still be tested here because it is onSignOut that
        // clears it.
        if (!channel_.empty() && !UploadOptionsThread::get()->isRunning())
            OptionFileUtility::forceUploadFiles();
    }
    void onSignOut(Ks::CloudFileStoreEvent&) override { deleteSubscription(); }

    const HString channelPrefix_, subjectPrefix_;
    HString channel_, scope_;
};

}  // namespace

// Tells the user about invitations to hubs. They come in two ways, as pushed messages and from the
// list of recommended hubs fetched when the application goes online; both end in notifyInvitation,
// whose key prevents a second notice for the same hub.
class InviteNotificationController : PushController {
public:
    InviteNotificationController() : PushController("HUB-INVITATION-", Ks::Push::userSubject) {}

private:
    HString wantedScope() const override {
        IString user;
        Ks::BaseAuth::globalInstance()->getUserId(user);
        return Ks::ToHString(user);
    }

    void smeltarL3EventReceived(Ks::SmeltarL3SubscriberEvent& event) override {
        // Both controllers listen to the same event source, so messages of other types have to be
        // ignored here.
        if (event.getEventType() != Ks::Push::invitationCreated)
            return;
        const Ks::JSONRef data = Ks::JSONNode(event.getMessage())["data"];
        // A message that lacks one of these fields gives no notice, but the recommended hubs are
        // still requested below.
        if (data.exists("hubName") && data.exists("inviterEmail") && data.exists("hubId"))
            notifyInvitation(data["hubName"].asIString(), data["inviterEmail"].asIString(),
                             data["hubId"].asIString());
        TeamHubService::get()->getRecommendedHubsAsync("InviteEventReceived");
    }

    /// Deletes the notice about the invitation to this hub, since the user has accepted it.
    void hubSwitched(Ks::CloudFileStoreEvent& event) override {
        PushController::hubSwitched(event);
        // The id has to be built as in notifyInvitation, from the prefix and the hub's id, or the
        // notice isn't found.
        Ks::NotificationStore::get()->deleteNotification(
            Ks::ToIString(channelPrefix_ + Browser::get()->currentHubId()));
    }

    /// Shows invitations that were sent while the application was offline or closed.
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        // The base class goes first, because it may set scope_, which is tested next and then
        // passed to the request as the user.
        PushController::onlineStatusChanged(event);
        if (event.to() != Ks::OnlineState::eOnline || scope_.empty())
            return;
        // The answer may come after the user has signed out or changed. The user's id is therefore
        // copied now and compared with scope_ later; if they differ, the loop runs over an empty
        // list. Capturing this relies on the controller being a static object.
        TeamHubService::get()->getRecommendedHubsAsync(
            "FireNotificationsForRecommendedHubs", [this, user = scope_](const TeamHubService::Hubs& hubs) {
                for (const auto& hub : user == scope_ ? hubs : TeamHubService::Hubs())
                    notifyInvitation(hub.name.toStdWString(), {}, hub.id.toStdWString());
            });
    }

    void notifyInvitation(const IString& hubName, const IString& inviter, const IString& hubId) const {
        NotificationInfo notice;
        notice.id = Ks::ToIString(channelPrefix_) + hubId;
        // The order matters: isFirstTime records the key even if the invitation is to the current
        // hub, so that invitation isn't announced later, when the user is in another hub.
        if (!isFirstTime(notice.id) || Ks::ToHString(hubId) == Browser::get()->currentHubId())
            return;
        // The inviter is empty for invitations from the list of recommended hubs, so the heading
        // then leaves the name out.
        notice.heading =
            inviter.empty()
                ? localizedString("InvitationNotification2", "You’ve been invited to %1% hub.",
                                  sanitizeName(hubName))
                : localizedString("InvitationNotification", "You’ve been invited to %1% hub by %2%.",
                                  sanitizeName(hubName), sanitizeName(inviter));
        notice.linkText = localizedString("OpenFromHubSwitcher", "Open it from the hub switcher.");
        notice.linkUrl = L"executeCommand/TeamSwitcherCommand";
        post(std::move(notice));
    }
};

/// Tells the user about the upgrade of the current hub's projects, which allows permissions for single
/// folders.
class MpcNotificationController : PushController, Ks::FlagsManagerEventSite {
public:
    MpcNotificationController() : PushController("MULTIPROJECT-CONVERSION-JOB-", Ks::Push::hubSubject) {
        // isEnabled depends on feature flags, which may arrive after the other events, so their
        // download has to update the subscription too.
        Ks::FlagsManagerEventSource::get()->subscribe(this);
    }

private:
    static bool isEnabled() {
        return Ks::Utility::FolderPermissions::isMPCNotificationsEnabled() &&
               Ks::FlagsManager::get()->isOn(
                   "data-multiple-project-conversion-enable-selworth-notifications");
    }
    // Only the exact value "true" counts. It lifts three limits: the subscription no longer
    // depends on the upgrade's status, it stays after a message, and the same notice can be posted
    // again.
    static bool allowDuplicateUpgradeNotifications() {
        return Ks::OS::platformGetEnvironmentVariable("ALLOW_DUPLICATE_MPC_NOTIFICATIONS") == L"true";
    }

    HString wantedScope() const override {
        static const QStringList unfinished{"", "SCHEDULED", "SUBMITTED", "INPROGRESS", "FAILED", "NOTFOUND"};
        const HString hub = Browser::get()->currentHubId();
        // The status is compared in upper case, so "inprogress" counts as unfinished. A status
        // outside the list gives an empty scope, which makes updateSubscription delete a
        // subscription that exists.
        const QString status = Ks::toQString(Ks::HubFlagsManager::get()->value(hub, Ks::Push::upgradeFlag));
        return isEnabled() && (unfinished.contains(status.toUpper()) || allowDuplicateUpgradeNotifications())
                   ? hub
                   : "";
    }

    // Works in both directions: a flag that is now off empties the wanted scope and so ends the
    // subscription.
    void featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent&) override { updateSubscription(); }

    void smeltarL3EventReceived(Ks::SmeltarL3SubscriberEvent& event) override {
        const bool completed = event.getEventType() == Ks::Push::upgradeCompleted;
        if (!completed && event.getEventType() != Ks::Push::upgradeCreated)
            return;
        // Tested again because the flags may have changed since the subscription was made. scope_
        // has to be read before deleteSubscription clears it below.
        if (isEnabled())
            sendNotification(completed, Ks::ToIString(scope_));
        if (!allowDuplicateUpgradeNotifications())
            deleteSubscription();
    }

    void sendNotification(bool completed, const IString& hubId) const {
        // The start and the end of an upgrade have separate keys for each hub, so having seen one
        // notice doesn't hide the other.
        const IString key =
            (completed ? L"showMpcCompletedNotification-" : L"showMpcCreatedNotification-") + hubId;
        // isFirstTime comes first, so the key is recorded even when duplicates are allowed.
        if (!isFirstTime(key) && !allowDuplicateUpgradeNotifications())
            return;
        NotificationInfo notice;
        notice.id = Ks::ToIString(channelPrefix_) + (completed ? L"COMPLETED-" : L"CREATED-") + hubId;
        notice.hubId = hubId;
        if (completed) {
            notice.type = NotificationInfo::success;
            notice.heading =
                localizedString("UpgradesToProjectTypesJobCompletedHeading", "All projects upgraded.");
            notice.message = localizedString(
                "UpgradesToProjectTypesJobCompletedMessage",
                "Your projects in this hub now support new roles, groups, and folder permissions.");
        } else {
            notice.heading =
                localizedString("UpgradesToProjectTypesJobCreatedHeading", "Upgrades to project types");
            notice.message = localizedString("UpgradesToProjectTypesJobCreatedMeassage",
                                             "All Open, Closed, and Secret projects in this hub will "
                                             "automatically be upgraded to Folder-Level "
                                             "projects soon. All data and permissions will be retained.");
        }
        // The address is optional. Without one, the notice gets no link text either.
        notice.linkUrl = Ks::ApplicationOptions::tryGet(L"projectUpgradeUrl");
        if (!notice.linkUrl.empty())
            notice.linkText = localizedString("UpgradesToProjectTypesLearnMore", "Learn more");
        post(std::move(notice));
    }
};

// Constructing these objects is what registers them for events; nothing else refers to them. They
// live until the program ends.
static InviteNotificationController inviteNotificationController;
static MpcNotificationController mpcNotificationController;

}  // namespace Ku::Commands
