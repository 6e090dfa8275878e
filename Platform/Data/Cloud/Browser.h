#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Singleton.h"
#include "Platform/Data/Cloud/Objects.h"

namespace Ks::Network::EC {
/// The code of errors that occur because the user works offline.
inline const HString eOfflineState = "eOfflineState";
}  // namespace Ks::Network::EC

namespace Ks::CloudBrowser {

/// The hubs, projects, folders and files of the signed-in user. Objects.h explains how requests are answered.
/// `get` never returns null; without a signed-in user there is no current hub.
class Browser : public MockableSingleton<Browser> {
public:
    /// Values of "itemProgress" in upload-progress events.
    static constexpr const char* kCreated = "kCreated";
    static constexpr const char* kFailed = "kFailed";
    static constexpr const char* kComplete = "kComplete";
    static constexpr const char* kThumbnail = "kThumbnail";
    static constexpr const char* kIsConfigured = "kIsConfigured";

    Browser();
    virtual ~Browser();

    // ---- the session
    virtual bool isOnline() const;
    virtual bool sessionStartupInProgress() const { return startingUp_; }
    void sessionStartupInProgress(bool starting) { startingUp_ = starting; }
    virtual void forceLoadCache();
    virtual void joinThread();

    // ---- hubs
    virtual std::shared_ptr<Tenant> currentTenant() const;
    virtual HString currentHubId() const;
    virtual HString currentRegionId() const;
    /// The current hub's address, without a slash at its end; empty without a hub.
    HString currentHubUrl() const;
    /// Changes the current hub. Null selects the one that `getFallbackTenant` returns. Since this fires no
    /// event, commands use `UserHubsCommand` instead. `reason` is only written to the log.
    virtual Status switchHub(const std::shared_ptr<Tenant>& hub, const HString& reason = {});
    virtual Status getTenants(Collection<Tenant>& hubs);
    Collection<Tenant> getTenants();
    using TenantsCompletion = std::function<void(const Status&, const Collection<Tenant>&)>;
    virtual Collection<Tenant> getTenantsAsync(const TenantsCompletion& completion = {});
    virtual std::shared_ptr<Tenant> getTenantByHubId(std::string_view id);
    virtual std::shared_ptr<Tenant> getTenantByHubUrl(std::string_view url);
    virtual std::shared_ptr<Tenant> getPersonalHub();
    virtual std::shared_ptr<Tenant> getFallbackTenant();
    bool isHubInCurrentConfig(std::string_view url) { return getTenantByHubUrl(url) != nullptr; }
    /// Asks the service for the user's hubs and waits for the answer. Returns the JSON that
    /// `Store::hubsDocument` describes, and the HTTP code, which is 28 if the service doesn't answer.
    virtual std::pair<HString, int> getLatestTenants();
    /// Returns the last document that `getLatestTenants` has received for this user, without waiting. If
    /// there is none, makes it from the known hubs.
    virtual HString hubsDataJson() const;
    virtual void createHub(bool personal, const HString& name, const Completion<Tenant>& completion);
    /// When the user has probably begun to use the program, in milliseconds since 1970: the time when his
    /// oldest own hub was created. Empty if that is unknown.
    HString startDateEstimate() const;
    void startDateEstimate(const HString& milliseconds);

    // ---- people
    virtual Status getCurrentUser(std::shared_ptr<User>& user);
    virtual std::shared_ptr<User> getCurrentUserAsync(const Completion<User>& completion = {});
    virtual Status getUser(std::shared_ptr<User>& user, const HString& userId);
    virtual std::shared_ptr<User> getUserAsync(const Completion<User>& completion, const HString& userId);

    // ---- projects
    virtual Status areProjectsAvailable();
    virtual Status getGroupById(std::string_view id, std::shared_ptr<Group>& group);
    virtual std::shared_ptr<Group> getGroupByIdAsync(const HString& id,
                                                     const Completion<Group>& completion = {});
    Status getGroupByWipId(std::string_view id, std::shared_ptr<Group>& group) {
        return getGroupById(id, group);
    }
    Collection<Group> getGroupsFromTenant(const std::shared_ptr<Tenant>& hub);
    virtual std::shared_ptr<Group> getDemoProject();
    using SamplesCompletion = std::function<void(const Status&, const WIPFolderColl&)>;
    virtual WIPFolderColl getSamplesAndLibrariesAsync(const SamplesCompletion& completion = {});
    virtual HString getLastUsedProjectId();
    virtual void setLastUsedProjectId(const HString& id);
    /// Removes the cached object of a project. The project itself is not deleted.
    virtual void deleteGroupById(std::string_view id);

    // ---- folders and files. With or without "cached" in their names, the functions return the cached object
    // or, if there is none, load it. With `refresh`, the file is always loaded again.
    virtual Status getFolderById(std::string_view id, std::shared_ptr<Folder>& folder);
    virtual std::shared_ptr<Folder> getCachedFolderById(std::string_view id);
    /// `id` is a lineage or version URN.
    virtual std::shared_ptr<File> getCachedFileById(std::string_view id);
    virtual std::shared_ptr<File> getFileById(std::string_view id, bool refresh = false);
    virtual std::shared_ptr<File> getFileByIdAsync(const HString& id, const Completion<File>& completion);
    virtual bool setFileStatus(std::string_view id, int status);
    virtual void addRecentItemToTop(const HString& id);

    /// Returns the ids of the folders from the root to the one that the data panel shows or, while it is
    /// closed, has shown last. Returns false when that was no folder, or when its project is archived, closed
    /// to the user or rejected by `filter`.
    using GroupFilter = std::function<bool(const std::shared_ptr<Group>&)>;
    virtual bool getcurrentPath(std::vector<HString>& ids, const GroupFilter& filter = {});
    virtual void setCurrentFolderPath(const std::vector<HString>& ids);

    // ---- long operations
    /// Copies or moves items, [{"id", "versionUrn", "includes"}], to the folder {"rootFolder": {"fd": <id>}}:
    /// all of them, or none. For a copy, "includes" of the first item applies to all: "XREFS" also copies the
    /// components, "DRAWINGS" also copies the drawings, and "PART_NUMBERS" keeps the part numbers. If the
    /// user has chosen no folder, the destination is {"canceled": true}, and nothing is copied or moved.
    /// Shows the progress. Must be called on the user-interface thread.
    virtual Status doCopyMove(bool move, const HString& itemsJson, const IString& destinationJson);
    /// The parameters are an error if there is one, the job's state ("IN_PROGRESS", "FINISHED" or "FAILED"),
    /// its progress from 0 to 100, and the id of the project that it has transferred.
    using JobCompletion = std::function<void(const Status&, const HString&, const HString&, const HString&)>;
    virtual void getJobStatus(const HString& jobId, const JobCompletion& completion);

    /// Returns a thumbnail as a data URL; empty when there is none. `id` is a lineage or version URN.
    virtual HString getCachedThumbnail(std::string_view id);
    using ThumbnailCompletion = std::function<void(const Status&, const HString&)>;
    virtual HString getThumbnailAsync(const HString& id, const ThumbnailCompletion& completion);

    /// Encodes text as Base64; with `forAddresses` in the variant that needs no escaping in URLs.
    static HString toBase64(std::string_view text, bool forAddresses);

    // ---- what the service supports
    virtual bool supportCrossProjectReference() const;
    virtual bool enableCrossProjectReference_Move_Copy() const { return true; }
    virtual bool enableCrossProjectReference_Harmolinedm() const { return true; }
    virtual bool enablePunchOutRequestAccess() const { return false; }
    virtual bool supportsTeamHubOnboarding() const { return false; }
    virtual bool supportManyform() const;

    /// Runs `work`, which calls the service, on the browser's own thread after the earlier requests. Then
    /// calls `done` on the user-interface thread with the result of `work`. If the service doesn't answer,
    /// `done` gets an error, and `work` isn't run. The text command `Store.Answers` can delay a request or
    /// let it fail by the name `operation`.
    void later(const HString& operation, std::function<Status()> work,
               std::function<void(const Status&)> done);
    /// Like `later`, for requests that change something. Offline they fail with the code "eOfflineState".
    void laterOnline(const HString& operation, std::function<Status()> work,
                     std::function<void(const Status&)> done);

private:
    struct Data;
    std::unique_ptr<Data> data_;
    std::atomic<bool> startingUp_{false};
};

class BrowserNotificationEvent : public Event {
public:
    explicit BrowserNotificationEvent(IString json = {}, HString regionId = {})
        : Event(after), jsonArgs_(std::move(json)), regionId_(std::move(regionId)) {}

    const IString& jsonArgs() const { return jsonArgs_; }
    const HString& regionId() const { return regionId_; }
    bool regionIdIsCurrent() const {
        return regionId_.empty() || regionId_ == Browser::get()->currentRegionId();
    }

private:
    IString jsonArgs_;
    HString regionId_;
};

class BrowserFileEvent : public Event {
public:
    explicit BrowserFileEvent(HString lineageUrn) : Event(after), lineageUrn_(std::move(lineageUrn)) {}
    const HString& lineageUrn() const { return lineageUrn_; }

private:
    HString lineageUrn_;
};

class BrowserEventSite : public EventSite {
public:
    virtual void onActiveDocumentsActivation(BrowserNotificationEvent&) {}
    virtual void onActiveDocumentsDeactivation(BrowserNotificationEvent&) {}
    virtual void onActiveDocumentsInactive(BrowserNotificationEvent&) {}
    virtual void onActiveDocumentsRefreshed(BrowserNotificationEvent&) {}
    virtual void onFileAllowedActionsUpdated(BrowserFileEvent&) {}
    virtual void onNeedBrowserRefresh(BrowserNotificationEvent&) {}
    virtual void onUsersUpdated(BrowserNotificationEvent&) {}
    virtual void onInvitationsUpdated(BrowserNotificationEvent&) {}
    virtual void onHubCreateFinished(BrowserNotificationEvent&) {}
};

class BrowserEventSource : public EventSource<BrowserEventSite> {
public:
    static BrowserEventSource* get();
    using Notification = BrowserNotificationEvent;
    void fireActiveDocumentsActivation(Notification& e) {
        fire(&BrowserEventSite::onActiveDocumentsActivation, e);
    }
    void fireActiveDocumentsDeactivation(Notification& e) {
        fire(&BrowserEventSite::onActiveDocumentsDeactivation, e);
    }
    void fireActiveDocumentsInactive(Notification& e) {
        fire(&BrowserEventSite::onActiveDocumentsInactive, e);
    }
    void fireActiveDocumentsRefreshed(Notification& e) {
        fire(&BrowserEventSite::onActiveDocumentsRefreshed, e);
    }
    void fireFileAllowedActionsUpdated(BrowserFileEvent& e) {
        fire(&BrowserEventSite::onFileAllowedActionsUpdated, e);
    }
    void fireNeedBrowserRefresh(Notification& e) { fire(&BrowserEventSite::onNeedBrowserRefresh, e); }
    void fireUsersUpdated(Notification& e) { fire(&BrowserEventSite::onUsersUpdated, e); }
    void fireInvitationsUpdated(Notification& e) { fire(&BrowserEventSite::onInvitationsUpdated, e); }
    void fireHubCreateFinished(Notification& e) { fire(&BrowserEventSite::onHubCreateFinished, e); }
};

/// Line breaks and other control characters. The service accepts them in names, but the program refuses them
/// when the user saves a new design, uploads a file or enters a name in the folder browser.
class SystemForbiddenChars {
public:
    /// Returns true when the text contains one of them.
    static bool check(std::wstring_view text);
};

}  // namespace Ks::CloudBrowser
