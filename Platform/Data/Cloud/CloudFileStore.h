#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>

namespace Ks {

struct NWReqInfo;
class UploadJob;

namespace CloudService {

/// A referenced design can't be had.
class MissingReferencesException : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The service asks to come back later.
class RateLimitedException : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The designs on this computer: cached copies of what lies in the projects, new ones, and the queue of saved
/// files that wait for their upload. A cached file is `<cache folder>/<item folder>/<file>`. All calls work
/// on any thread.
class CloudFileStore {
public:
    enum eDownloadContentStatus {
        contentReady = 0,
        latestNotYetAvailable = 1,
        noContent = 2,
        missingReferences = 3,
        rateLimited = 4,
        badVersion = 5,
        cloudError = 7
    };
    using RequestInfo = std::shared_ptr<NWReqInfo>;
    using Path = std::filesystem::path;

    static CloudFileStore* get();

    // The session. Both queries are cheap; commands ask them all the time.
    bool isSignedIn() const;
    bool isOffline() const;
    /// Takes up the signed-in user's cache and queue; waiting uploads go on.
    bool authenticate();
    /// Lays the user's cache and queue aside. Nothing queued is lost.
    bool logOut();

    // The cache.
    Path cacheDirectory() const;
    /// Whether the file belongs to the cache.
    bool isCloudFile(const Path& file) const;
    std::unique_ptr<CloudFile> fileByPath(const Path& file) const;
    /// By lineage or version; the newest cached version of a lineage.
    std::unique_ptr<CloudFile> fileById(std::string_view urn) const;
    /// Remembers the record of a file that has come into the cache.
    Status update(const CloudFile& file);
    /// Changes the record of a cached file, if there is one. What other threads write at that time stays.
    void change(const Path& file, const std::function<void(CloudFile&)>& change);
    std::vector<CloudFile> files() const;
    /// All cached versions of a design, and the number of the newest one.
    std::vector<CloudFile> files(const HString& lineageUrn) const;
    std::optional<int> newestCachedVersion(const HString& lineageUrn) const;
    /// Removes cached copies. What waits for its upload stays.
    Status removeFromCache(std::string_view lineageUrn);
    /// What its project has refused lives on in another design: the file is again what the project has.
    void giveUpRefusedSaves(const Path& file);
    Status clearCache();
    /// The picture of a design, as a PNG file; empty when there is none.
    Path thumbnail(std::string_view urn) const;

    // New designs and saved ones.
    /// Reserves an item in a folder and answers where its first version has to be written. Nobody else sees
    /// the item before that version arrives. Empty with an error in `status` when that can't be done.
    Path createItem(std::string_view documentType, const IString& name, std::string_view folderUrn,
                    std::string_view projectId, const JSONNode& arguments, RequestInfo info, Status& status);
    /// Whether a folder has an item with this name, or one is on its way there.
    bool isNameTaken(std::string_view folderUrn, const IString& name, std::string_view extension) const;
    /// Puts the file's content as it is now into the upload queue. What is reported as queued survives
    /// anything.
    /// `more` may hold "milestoneName", "milestoneDescription", "references" and "properties" of the new
    /// version.
    Status queueUpload(const Path& file, const IString& versionDescription = {}, RequestInfo info = {},
                       const JSONNode& more = JSONNode());
    /// Brings a file from elsewhere into a project: {"projectId", "parentFolder", "CyclonItemId",
    /// "CyclonItemName", "versionNotes", …}. Adds "itemName", "itemFileName" and "uploadFile" to the request,
    /// and returns when the file is queued.
    bool importDocument(const Path& file, std::shared_ptr<JSONNode> request, Status& status,
                        bool replaceExisting = false, bool temporaryFile = false, RequestInfo info = {});

    // The upload queue.
    bool isUploading() const;
    /// By the file's path, or by its lineage.
    bool isDocumentUploading(const Path& fileOrLineage) const;
    bool isLineageUploading(std::string_view lineageUrn) const;
    /// Also while nothing moves, as without a connection.
    bool isLineageQueued(std::string_view lineageUrn) const;
    std::map<HString, UploadQueuedFileInfo> getQueuedFileList() const;
    /// In the order of queueing, like what follows.
    std::vector<QueueItem> getAllQueuedFiles() const;
    /// What people have saved here, without the imports.
    std::vector<QueueItem> queuedSaves() const;
    std::vector<QueueItem> queuedFilesInto(const HString& folderUrn) const;
    /// By the file's path, or by its lineage.
    std::vector<QueueItem> queuedFiles(const Path& fileOrLineage) const;
    /// The first of them.
    bool getQueueItemById(const Path& fileOrLineage, QueueItem& item) const;
    int numQueuedFiles() const;
    std::vector<std::shared_ptr<UploadJob>> getRunningUploadJobs() const;
    /// Stops after what runs now, and waits so long for its end. The rest goes on at the next sign-in, or
    /// with startUploadThreads.
    void stopUploadThreads(std::chrono::milliseconds patience = {});
    void startUploadThreads();
    /// Downloads and look-ups end; uploads go on.
    void stopNonUploadingThreads();
    /// Ends the download for which the window waits, and no others.
    void cancelDownload();

    // Downloads. They keep the window alive, can be interrupted, and throw the exceptions above.
    Path downloadVersion(std::string_view versionUrn, eDownloadContentStatus& status, RequestInfo info = {});
    Path downloadLatest(std::string_view lineageUrn, eDownloadContentStatus& status, RequestInfo info = {});
    Path downloadPrevious(std::string_view lineageUrn, eDownloadContentStatus& status, RequestInfo info = {});
    /// Why this thread's last download gave no file, for people.
    static Status whyNotDownloaded();
    /// Replaces a damaged cached file by the same version from its project. False when that can't be had.
    bool fetchAgain(const Path& file);
    /// Keeps a design and its references on this computer for work without a connection.
    Status makeAvailableOffline(std::string_view lineageUrn);

    /// Tells the user. Notices and pages listen.
    static void fireErrorMessage(const IString& message, bool = false,
                                 const IString& title = defaultErrorTitle());
    static const IString& defaultErrorTitle();
    static const IString& notificationErrorClientID();
    static const IString& notificationWarningClientID();

    /// Tells the store that files are being opened, so that their cached copies stay.
    class FilesOpening {
    public:
        FilesOpening();
        ~FilesOpening();
        FilesOpening(const FilesOpening&) = delete;
        FilesOpening& operator=(const FilesOpening&) = delete;
    };

private:
    CloudFileStore();
    ~CloudFileStore() = delete;
    Path download(std::string_view lineageUrn, const std::function<int(int)>& choose,
                  eDownloadContentStatus& status);
    struct Data;
    Data* const data_;
};

}  // namespace CloudService
}  // namespace Ks
