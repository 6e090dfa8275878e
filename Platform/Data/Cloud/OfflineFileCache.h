#pragma once

#include "Platform/Data/Session/OnlineStatusController.h"

#include <filesystem>

namespace Ks {

class IOfflineFileStatus {
public:
    /// Undecided from the start of the program to its first switch.
    enum EOfflineStatus { undecided = 0, offline = 1, online = 2 };
    virtual ~IOfflineFileStatus() = default;
    virtual EOfflineStatus offlineStatus() const = 0;
};

/// Owns the application's online or offline mode. Everybody else only asks: controller, cloud browser, file
/// store.
class OfflineFileCache : public IOfflineFileStatus {
public:
    /// Always there.
    static OfflineFileCache* get();

    EOfflineStatus offlineStatus() const override;
    /// Sets the mode without asking, and announces the change.
    void offlineStatus(int status, const OnlineStatusController::ReasonInfo& reason = {});
    bool isOffline() const { return offlineStatus() == offline; }
    bool isOnline() const { return offlineStatus() == online; }

    bool canGoOffline() const;
    bool goOffline(const OnlineStatusController::ReasonInfo& reason);
    bool goOnline(const OnlineStatusController::ReasonInfo& reason);

    // What the last check of the user's hubs found, for starts without the service.
    bool hasAPersonalSite() const;
    void hasAPersonalSite(bool value);
    bool hasTeamHub() const;
    void hasTeamHub(bool value);

    /// Takes up what was kept for the signed-in user.
    void reinitOfflineCache();
    void saveCurrentOfflineCache();
    /// Fires the offline event that is due, if any; the reminder once a day.
    void checkOfflineTime();
    /// Days since the last work with a connection.
    double daysOffline() const;

    std::filesystem::path cacheDirectory() const;

private:
    OfflineFileCache();
    struct Data;
    Data* const data_;
};

/// Working without a connection has lasted long, or can't go on.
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
