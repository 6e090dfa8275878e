/*
 * Holds the current mode in memory and keeps the time of the last online work in per-user options,
 * from which the length of offline work is calculated. A change of mode goes through the
 * two-argument `offlineStatus`, which records the time, switches the service, renews the cloud
 * browser's objects and then fires the event. `checkOfflineTime` compares the elapsed days with
 * the allowance and fires reminders or the expiry event. It relies on being called repeatedly,
 * since nothing here starts a timer.
 */
#include "Platform/Data/Cloud/OfflineFileCache.h"

#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Memory.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ks {

namespace {

/// Options that are stored for each user.
class OfflineOptions : public OptionGroup {
public:
    static OfflineOptions* get() {
        // Created on first use and never deleted, so it can still be used while the program's
        // static objects are destroyed.
        static auto* instance = new OfflineOptions;
        return instance;
    }
    Option<bool> hasAPersonalSite{"HasPersonalSite", false, this};
    Option<bool> hasTeamHub{"HasTeamHub", false, this};
    /// The last time online, in seconds since 1970; 0 when it is unknown.
    Option<double> lastOnline{"LastOnline", 0, this};

private:
    OfflineOptions() : OptionGroup("OfflineWork") {}
};

// Uses the system clock because the value is stored and compared after a restart, which a steady
// clock wouldn't allow.
double secondsSinceEpoch() {
    return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
}

constexpr double secondsPerDay = 86400;

double daysAllowed() {
    return GeneralOptionGroup::get()->offlineExpiredPeriod();
}

/// The number of days offline at the last reminder.
int remindedOn = 0;

const TextCommandFunction offlineDays(
    "Service", "OfflineDays", "The offline work has lasted this long, or nobody knows how long.",
    "Service.OfflineDays <days>|unknown", [](const TextCommandParameters& parameters) -> TextCommandResult {
        if (!OfflineFileCache::get()->isOffline())
            return {1, L"Work offline first."};
        // For 8 days, this stores a time 691200 seconds ago. The value 0 stands for an unknown
        // time.
        OfflineOptions::get()->lastOnline(parameters[0] == L"unknown"
                                              ? 0
                                              : secondsSinceEpoch() -
                                                    parameters.parameterAsDouble(0) * secondsPerDay);
        // Without this, a reminder already given for the same number of days would suppress the
        // one requested here.
        remindedOn = 0;
        OfflineFileCache::get()->checkOfflineTime();
        return {};
    });

}  // namespace

struct OfflineFileCache::Data {
    std::atomic<EOfflineStatus> status{undecided};
};

OfflineFileCache::OfflineFileCache() : data_(new Data) {}

OfflineFileCache* OfflineFileCache::get() {
    static auto* instance = new OfflineFileCache;
    return instance;
}

OfflineEventSource* OfflineEventSource::get() {
    static auto* instance = new OfflineEventSource;
    return instance;
}

OfflineFileCache::EOfflineStatus OfflineFileCache::offlineStatus() const {
    return data_->status;
}

void OfflineFileCache::offlineStatus(int status, const OnlineStatusController::ReasonInfo& reason) {
    // Must be read before the exchange below, because the controller derives its state from this
    // class.
    const OnlineState before = OnlineStatusController::get()->onlineState();
    // Values other than `offline` and `online` become `undecided`.
    const EOfflineStatus wanted = status == offline || status == online ? EOfflineStatus(status) : undecided;
    const EOfflineStatus former = data_->status.exchange(wanted);
    // Going from `undecided` to `offline` leaves the stored time alone, so offline days keep
    // counting across restarts. Setting `online` again updates the time, although no event
    // follows.
    if (former == online || wanted == online)
        OfflineOptions::get()->lastOnline(secondsSinceEpoch());
    if (former == wanted)
        return;
    // The service is switched before the renewal and the event, so that both already meet the new
    // mode.
    LocalService::get()->keepLastKnown(wanted == offline);
    CloudBrowser::Memory::get().renewAll();
    OnlineStatusChangeEvent event(before, OnlineStatusController::get()->onlineState(), reason.reason(),
                                  reason.message());
    OnlineStatusEventSource::get()->fireOnlineStatusChanged(event);
}

bool OfflineFileCache::canGoOffline() const {
    // An unknown time counts as 0 days here, whereas `checkOfflineTime` reports it as expired.
    return BaseAuth::isGlobalInstanceAuthenticated() && daysOffline() <= daysAllowed();
}

bool OfflineFileCache::goOffline(const OnlineStatusController::ReasonInfo& reason) {
    offlineStatus(offline, reason);
    return true;
}

bool OfflineFileCache::goOnline(const OnlineStatusController::ReasonInfo& reason) {
    offlineStatus(online, reason);
    return true;
}

bool OfflineFileCache::hasAPersonalSite() const {
    return OfflineOptions::get()->hasAPersonalSite();
}

void OfflineFileCache::hasAPersonalSite(bool value) {
    OfflineOptions::get()->hasAPersonalSite(value);
}

bool OfflineFileCache::hasTeamHub() const {
    return OfflineOptions::get()->hasTeamHub();
}

void OfflineFileCache::hasTeamHub(bool value) {
    OfflineOptions::get()->hasTeamHub(value);
}

void OfflineFileCache::reinitOfflineCache() {
    for (OptionBase* option : OfflineOptions::get()->options())
        option->load();
}

void OfflineFileCache::checkOfflineTime() {
    // Updates the time while online. Otherwise a long online session would count as offline work at the next
    // start.
    if (isOnline()) {
        OfflineOptions::get()->lastOnline(secondsSinceEpoch());
        // Lets the next offline period start with its own reminders.
        remindedOn = 0;
    }
    if (!isOffline() || !BaseAuth::isGlobalInstanceAuthenticated())
        return;
    const double days = daysOffline();
    OfflineEvent event(days, Event::plain, OfflineOptions::get()->lastOnline() <= 0);
    // Expiry is reported at each call, but the reminder once per whole day: 8.2 days fires and
    // stores 8, 8.9 stays silent, and 9.1 fires again.
    if (days > daysAllowed() || event.cachedTimeInfoMissing)
        OfflineEventSource::get()->fireOfflineTimeExpired(event);
    else if (days > 7 && std::exchange(remindedOn, int(days)) != int(days))
        OfflineEventSource::get()->fireWorkInOfflineExceedOneWeek(event);
}

void OfflineFileCache::saveCurrentOfflineCache() {
    OptionMgr::get()->save();
}

double OfflineFileCache::daysOffline() const {
    const double last = OfflineOptions::get()->lastOnline();
    // A time 216000 seconds ago gives 2.5 days. If the clock was set back, the difference is
    // negative and becomes 0.
    return isOnline() || last <= 0 ? 0 : std::max(0.0, (secondsSinceEpoch() - last) / secondsPerDay);
}

std::filesystem::path OfflineFileCache::cacheDirectory() const {
    return CloudService::CloudFileStore::get()->cacheDirectory();
}

}  // namespace Ks
