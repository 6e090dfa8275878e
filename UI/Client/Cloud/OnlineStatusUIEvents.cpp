/*
 * Translates the numeric states of the online services into an offline flag, a text for users and
 * notices. The states arrive as events from a single source, to which a static object in here
 * subscribes at program start. It turns a few of them into notifications and ignores the others.
 */
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"

#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Support/ClientText.h"

namespace Ku {

OnlineStatusUIEventSource* OnlineStatusUIEventSource::get() {
    // The source is created on first use, so static objects can subscribe in any order of
    // initialization. It is never deleted and thus still exists while they are destroyed.
    static auto* instance = new OnlineStatusUIEventSource;
    return instance;
}

bool StatusIconChangeEvent::isOffline(int icon) {
    // The offline states lie in three ranges: 4 to 6, 10 to 12, and 17 upwards. The last one is
    // open, so a new state with a higher number counts as offline unless this is changed.
    // `switching`, 13, does not count.
    return (icon >= offlineOutage && icon <= offlineAtStart) ||
           (icon >= offlineCircuitBreaker && icon <= offlineManual) || icon >= offlineServiceDownAgain;
}

Ks::IString StatusIconChangeEvent::describe(int icon) {
    struct State {
        int icon;
        const char* key;
        const char* text;
    };
    static constexpr State states[] = {
        {online, "StatusOnline", "Online"},
        {onlineDegraded, "StatusDegraded", "Online. The service is slower than usual."},
        {offlineOutage, "StatusOutage",
         "Offline: the service has an outage. Your work is kept and uploaded later."},
        {offlineMaintenance, "StatusMaintenance", "Offline: the service is under maintenance."},
        {offlineAtStart, "StatusAtStart", "Offline: the program has not connected yet."},
        {offlineCircuitBreaker, "StatusBreaker", "Offline: the service fails too often at the moment."},
        {offlineConnectivity, "StatusConnectivity", "Offline: there is no connection."},
        {offlineManual, "StatusManual", "Working offline. Changes are uploaded when you go online."},
        {switching, "StatusSwitching", "Connecting"},
        {storeImpaired, "StatusStoreImpaired", "Online. Some project data is not available at the moment."},
        {storeRestored, "StatusStoreRestored", "Online"},
        {offlineServiceDownAgain, "StatusServiceDownAgain", "Offline: the service still does not answer."},
        {offlineServiceDown, "StatusServiceDown", "Offline: the service does not answer. Trying again soon."},
    };
    for (const State& state : states) {
        if (state.icon == icon)
            return clientString(state.key, state.text);
    }
    // States without a row end up here, such as `none`, `jobStatus` and the two for impaired and
    // restored services.
    return {};
}

namespace {

/// Shows notices about the services that copying designs depends on, and the cloud's messages about jobs. The
/// program stays online even if these services fail.
class ServiceNotices : public OnlineStatusUIEventSite {
public:
    ServiceNotices() { OnlineStatusUIEventSource::get()->subscribe(this); }

private:
    void notificationStatusChanged(StatusIconChangeEvent& event) override {
        Ks::NotificationInfo notice;
        notice.id = L"serviceStatus";
        notice.presentation = Ks::NotificationInfo::unstickyToast;
        if (event.iconStatus() == StatusIconChangeEvent::serviceImpaired) {
            notice.type = Ks::NotificationInfo::warning;
            notice.message = clientString(
                "StatusServiceImpaired", "Some services are impaired. Copying designs may fail for a while.");
        } else if (event.iconStatus() == StatusIconChangeEvent::serviceRestored) {
            notice.type = Ks::NotificationInfo::success;
            notice.message = clientString("StatusServiceRestored", "All services work again.");
        } else if (event.iconStatus() == StatusIconChangeEvent::offlineAtStart) {
            // Shares its text with `describe`, and leaves the type at its default.
            notice.message = StatusIconChangeEvent::describe(event.iconStatus());
        } else if (event.iconStatus() == StatusIconChangeEvent::jobStatus) {
            // Messages about jobs get an id of their own, which keeps them apart from the notices
            // about the state of the services. Their texts come from the event and not from the
            // client's strings, and pass through `sanitizeName` first.
            notice.id = L"serviceJobStatus";
            notice.heading = Ks::Strings::sanitizeName(event.title());
            notice.message = Ks::Strings::sanitizeName(event.message());
        } else {
            // Without this return, every other state would create a notice without a message.
            return;
        }
        Ks::NotificationStore::get()->createNotification(notice);
    }
};
ServiceNotices serviceNotices;

}  // namespace
}  // namespace Ku
