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

/// A referenced design is missing.
class MissingReferencesException : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The service has too many requests and asks to try again later.
class RateLimitedException : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// The designs on this computer: cached copies of designs in projects, new designs, and the queue of saved
/// files that wait for their upload. A cached design has one working copy, which saves go to; earlier
/// versions are read-only copies beside it. The path of a cached file is `<cache folder>/<item
/// folder>/<file>`. Functions can be called on any thread, unless they say otherwise.
class CloudFileStore {
public:
    enum eDownloadContentStatus {
        contentReady = 0,
        latestNotYetAvailable = 1,
        noContent = 2,
        /// Also the result of a cancelled download.
        missingReferences = 3,
        rateLimited = 4,
        badVersion = 5,
        cloudError = 7
    };
    using RequestInfo = std::shared_ptr<NWReqInfo>;
    using Path = std::filesystem::path;

    static CloudFileStore* get();

    // ---- the session. `isSignedIn` and `isOffline` are fast, so they can be called often.
    bool isSignedIn() const;
    bool isOffline() const;
    /// Opens the cache and the upload queue of the signed-in user, and continues waiting uploads. Must be
    /// called on the user-interface thread.
    bool authenticate();
    /// Closes the user's cache and upload queue. Queued files are not lost. Always returns true.
    bool logOut();

    // ---- the cache
    Path cacheDirectory() const;
    /// Whether the file belongs to the cache.
    bool isCloudFile(const Path& file) const;
    std::unique_ptr<CloudFile> fileByPath(const Path& file) const;
    /// `urn` is a version or a lineage. For a lineage, returns the working copy or, if there is none, the
    /// newest cached version. If nothing is cached and the program is online, returns what the service knows,
    /// without a local path.
    std::unique_ptr<CloudFile> fileById(std::string_view urn) const;
    /// Stores the record of a file that was added to the cache.
    Status update(const CloudFile& file);
    /// Changes the record of a cached file, if there is one. Changes by other threads at the same time are
    /// kept.
    void change(const Path& file, const std::function<void(CloudFile&)>& change);
    std::vector<CloudFile> files() const;
    /// The cached files whose `openArguments` have this key. Takes less time than looking at all files.
    std::vector<CloudFile> filesWith(const char* argument) const;
    /// All cached versions of a design, and the number of the newest one.
    std::vector<CloudFile> files(const HString& lineageUrn) const;
    std::optional<int> newestCachedVersion(const HString& lineageUrn) const;
    /// Removes the cached copies of a design. Fails while any design is being opened, or while this one
    /// waits for its upload. A new design that was never uploaded stays.
    Status removeFromCache(std::string_view lineageUrn);
    /// Discards saves that the project has refused or whose upload was cancelled, after they were stored in
    /// another design or the user has given them up. The file gets the content of the project's version
    /// again; without one, the design is removed. Must be called on the user-interface thread.
    void giveUpRefusedSaves(const Path& file);
    /// Returns the thumbnail of a design as a PNG file; empty when there is none.
    Path thumbnail(std::string_view urn) const;

    // ---- new designs and saved ones
    /// Reserves an item in a folder and returns the path for the file of its first version. Other users don't
    /// see the item before that version has arrived. On failure the path is empty and `status` has the error.
    Path createItem(std::string_view documentType, const IString& name, std::string_view folderUrn,
                    std::string_view projectId, const JSONNode& arguments, RequestInfo info, Status& status);
    /// Whether a folder contains an item with this name, or one is being uploaded to it.
    bool isNameTaken(std::string_view folderUrn, const IString& name, std::string_view extension) const;
    /// Puts the present content of the file into the upload queue. When this has succeeded, the content is
    /// safe even if the program or the computer crashes.
    /// `more` holds further data of the new version, such as "references" and "properties".
    Status queueUpload(const Path& file, const IString& versionDescription = {}, RequestInfo info = {},
                       const JSONNode& more = JSONNode());
    /// Imports a file into a project, and returns when it is queued. The request names the folder for a new
    /// item as "parentFolder", or the item that gets a new version as "CyclonItemId". Imports.h explains its
    /// "type". Adds "itemName", "itemFileName", "uploadFile" and "lineageUrn" to the request. With
    /// `replaceExisting`, an item with the same name in the folder gets a new version. With `temporaryFile`,
    /// the file is deleted after it was copied.
    bool importDocument(const Path& file, std::shared_ptr<JSONNode> request, Status& status,
                        bool replaceExisting = false, bool temporaryFile = false);

    // ---- the upload queue
    bool isUploading() const;
    /// The same without uploads that have failed several times, until their next attempt. That can be a
    /// minute away, so scripts don't wait for it.
    bool canUploadsArrive() const;
    /// The same two for one file. The parameter is its path or lineage.
    bool isDocumentUploading(const Path& fileOrLineage) const;
    bool canDocumentArrive(const Path& fileOrLineage) const;
    bool isLineageUploading(std::string_view lineageUrn) const;
    /// True also while the queue is stopped, for example offline.
    bool isLineageQueued(std::string_view lineageUrn) const;
    /// Whether the user has converted this standard design, and the configured design waits for its upload.
    /// Until then the standard design stays in its project, but lists don't show it, and it can't be saved.
    bool isBeingConverted(const HString& lineageUrn) const;
    std::map<HString, UploadQueuedFileInfo> getQueuedFileList() const;
    /// In the order of queueing, as with the following functions.
    std::vector<QueueItem> getAllQueuedFiles() const;
    /// The files that the user has saved, without imported ones.
    std::vector<QueueItem> queuedSaves() const;
    std::vector<QueueItem> queuedFilesInto(const HString& folderUrn) const;
    /// The parameter is the path or the lineage of the file.
    std::vector<QueueItem> queuedFiles(const Path& fileOrLineage) const;
    /// Sets `item` to the first entry that `queuedFiles` finds. Returns false when there is none.
    bool getQueueItemById(const Path& fileOrLineage, QueueItem& item) const;
    int numQueuedFiles() const;
    /// Whether uploads are running or will start by themselves, perhaps only when the user is online again.
    bool hasUploads() const;
    /// The uploads that are running or will start by themselves, without those that other people hold back
    /// and those that were refused.
    std::vector<std::shared_ptr<UploadJob>> getRunningUploadJobs() const;
    /// Starts no more uploads, interrupts imports, and waits up to `patience` until no upload is running. The
    /// remaining and the interrupted ones start at the next sign-in or after startUploadThreads.
    void stopUploadThreads(std::chrono::milliseconds patience = {});
    void startUploadThreads();
    /// Stops all downloads. Uploads continue.
    void stopNonUploadingThreads();

    // ---- downloads. The window stays responsive, and the user can cancel them. Two kinds of errors are
    // thrown: `MissingReferencesException` and `RateLimitedException`.
    Path downloadVersion(std::string_view versionUrn, eDownloadContentStatus& status);
    Path downloadLatest(std::string_view lineageUrn, eDownloadContentStatus& status);
    Path downloadPrevious(std::string_view lineageUrn, eDownloadContentStatus& status);
    /// Downloads several versions at the same time. An error means that the user has cancelled. Versions that
    /// can't be downloaded are left out.
    Status downloadVersions(const std::vector<HString>& versionUrns);
    /// The reason, for the user, why this thread's last download has returned no file or lacks referenced
    /// designs.
    static Status whyNotDownloaded();
    /// An error with this message and the reason above. If the user has cancelled the download, returns
    /// `LongWork::cancelled`, which needs no message.
    static Status notDownloaded(const IString& message);
    /// Replaces a damaged or deleted cached file by the save that waits for its upload or, if there is none,
    /// by the same version from its project. Returns false when neither is available.
    bool fetchAgain(const Path& file);
    /// Keeps a design and its references on this computer for offline work.
    Status makeAvailableOffline(std::string_view lineageUrn);

    /// Fires an event for which the add-in shows the user a notice, and logs the message unless it `isLogged`
    /// already. Title and message are rich text, so names in them have to be escaped.
    static void fireErrorMessage(const IString& message, bool isLogged = false,
                                 const IString& title = defaultErrorTitle());
    static const IString& defaultErrorTitle();
    static const IString& notificationErrorClientID();
    static const IString& notificationWarningClientID();

    /// While an object of this class exists, files are being opened, and cached copies are not removed.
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
