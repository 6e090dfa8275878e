#pragma once

#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/UploadQueue.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ks::CloudService {

/// Data that the source files of the store share.
struct CloudFileStore::Data : private PulsaroEventSite, private LocalServiceEventSite {
    Data();
    void onAuthenticated(AuthenticationEvent&) override;
    void onLoggedOut(AuthenticationEvent&) override;
    void serviceChanged(LocalServiceEvent& event) override;

    /// Opens the cache and the upload queue of the signed-in user. Returns an error if that isn't possible.
    /// Only works on the user-interface thread, since it also changes the list of recovery copies.
    Status open();
    /// Opens the cache and the queue if that has failed at the sign-in.
    Status ensureOpen();
    void follow(const CloudFile& cached, const Store::Item& item);
    bool isAsRecorded(const CloudFile& cached);
    Status wait(std::function<Status()> work);
    Status fetch(const Store::Item& item, int number, Path& path);
    bool findCached(const Store::Item& item, const CloudFile& wanted, const std::optional<CloudFile>& working,
                    Path& path);
    Status keep(const CloudFile& file, const Path& content, const std::optional<CloudFile>& working,
                std::filesystem::file_time_type savedBefore);
    /// Copies a file into the cache, as the next content of `file`, and queues its upload. Sets the path of
    /// `file`.
    Status importCopy(const Path& source, const JSONNode& request, CloudFile& file);
    /// Downloads the references of a version, or of a new design that waits for its first upload. Deleted
    /// ones and those without permission are no error.
    Status fetchReferences(const HString& urn);

    FileCache cache;
    /// Why the cache couldn't be opened. Kept until the user signs out, so that he isn't told the same reason
    /// twice.
    IString toldReason;
    UploadQueue queue{cache};
    /// Locked while a downloaded version is put into its place in the cache, until its record is there too.
    FolderLocks replacing;
    std::atomic<int> filesOpening{0};
    /// Incremented to stop all running downloads.
    std::atomic<int> interruptions{0};
};

/// Creates the record of an item from the service's data. `version` 0 means the newest version.
CloudFile describe(const Store::Item& item, int version = 0);
/// An error when nothing can be saved in the folder, or when there is none.
Status checkFolder(const std::optional<Store::Folder>& folder);
/// Gives a record the name and place that its item has now.
void followItem(CloudFile& file, const Store::Item& item);

}  // namespace Ks::CloudService
