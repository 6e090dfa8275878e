#pragma once

#include "Platform/Data/Session/OnlineStatusController.h"

#include <filesystem>

namespace Ks {

class IOfflineFileStatus {
public:
    /// `undecided` from the start of the program until the mode is set for the first time.
    enum EOfflineStatus { undecided = 0, offline = 1, online = 2 };
    virtual ~IOfflineFileStatus() = default;
    virtual EOfflineStatus offlineStatus() const = 0;
};

/// Stores whether the application works online or offline. `OnlineStatusController`, the cloud browser and
/// the file store ask this class.
class OfflineFileCache : public IOfflineFileStatus {
public:
    /// Never null.
    static OfflineFileCache* get();

    EOfflineStatus offlineStatus() const override;
    /// Sets the mode, and fires an event if it has changed. Neither this function nor `goOffline` checks
    /// `canGoOffline`.
    void offlineStatus(int status, const OnlineStatusController::ReasonInfo& reason = {});
    bool isOffline() const { return offlineStatus() == offline; }
    bool isOnline() const { return offlineStatus() == online; }

    bool canGoOffline() const;
    bool goOffline(const OnlineStatusController::ReasonInfo& reason);
    bool goOnline(const OnlineStatusController::ReasonInfo& reason);

    // The result of the last query for the user's hubs, used when the program starts without the service.
    bool hasAPersonalSite() const;
    void hasAPersonalSite(bool value);
    bool hasTeamHub() const;
    void hasTeamHub(bool value);

    /// Loads what is stored for the signed-in user: the two values above, and when he was last online.
    void reinitOfflineCache();
    void saveCurrentOfflineCache();
    /// While online, remembers the time. While offline, fires an event if the user has been offline for over
    /// a week (once a day), longer than allowed, or for an unknown time.
    void checkOfflineTime();
    /// The number of days since the user was last online; 0 if that time is unknown.
    double daysOffline() const;

    std::filesystem::path cacheDirectory() const;

private:
    OfflineFileCache();
    struct Data;
    Data* const data_;
};

/// The user has worked offline for a long time, or can't continue to do so.
class OfflineEvent : public Event {
public:
    OfflineEvent(double workInOfflineDays, int timing = plain, bool cachedTimeInfoMissing = false,
                 bool noHubsOrProjects = false, bool HDSOutageOrMaintenanceAndLocalCacheMissing = false)
        : Event(timing),
          workInOfflineDays(workInOfflineDays),
          cachedTimeInfoMissing(cachedTimeInfoMissing),
          noHubsOrProjects(noHubsOrProjects),
          HDSOutageOrMaintenanceAndLocalCacheMissing(HDSOutageOrMaintenanceAndLocalCacheMissing) {}
    double workInOfflineDays;
    bool cachedTimeInfoMissing;
    bool noHubsOrProjects;
    bool HDSOutageOrMaintenanceAndLocalCacheMissing;
};

class OfflineEventSite : public EventSite {
public:
    virtual void onOfflineTimeExpired(OfflineEvent&) {}
    virtual void onWorkInOfflineExceedOneWeek(OfflineEvent&) {}
};

class OfflineEventSource : public EventSource<OfflineEventSite> {
public:
    static OfflineEventSource* get();
    void fireOfflineTimeExpired(OfflineEvent& event) { fire(&OfflineEventSite::onOfflineTimeExpired, event); }
    void fireWorkInOfflineExceedOneWeek(OfflineEvent& event) {
        fire(&OfflineEventSite::onWorkInOfflineExceedOneWeek, event);
    }
};

}  // namespace Ks
