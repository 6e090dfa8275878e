#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <condition_variable>
#include <deque>
#include <thread>

namespace Ks {

class Progress;
class UploadJob;

namespace CloudService {

class FileCache;

/// Saved files on their way to their projects. Each has a folder on disk from the moment it is reported as
/// queued, so that nothing gets lost, and goes on by itself: after a restart, a crash, a time without
/// connection. One thread uploads them in the order of saving. Another one takes the imports, so that no save
/// waits for those.
class UploadQueue : private OnlineStatusEventSite, private LocalServiceEventSite {
public:
    using Path = std::filesystem::path;

    explicit UploadQueue(FileCache& cache);

    /// Takes up what waits for a user. Without a user the queue rests.
    void open(const Path& folder, const HString& userId);

    /// Takes the content of `item.localPath` as it is now. Of an import it only notes the sources.
    Status add(QueueItem item);
    std::vector<QueueItem> items() const;
    int size() const;
    /// The first one with this file, lineage or id.
    std::optional<QueueItem> item(const Path& fileOrId) const;
    /// Whether what was saved of a design here waits. Imports come from elsewhere.
    bool hasSave(std::string_view lineageUrn) const;
    /// Whether anything is on its way, or will be as soon as its turn comes.
    bool isMoving() const;
    bool cancel(const HString& id);
    /// All saves of the file, if any of them was refused.
    bool cancelRefused(const Path& file);

    void pause(std::chrono::milliseconds patience);
    void resume();
    std::vector<std::shared_ptr<UploadJob>> jobs() const;

private:
    struct Entry {
        QueueItem item;
        std::shared_ptr<UploadJob> job;
        std::chrono::steady_clock::time_point due;
        /// The service is taking it in: too late to cancel.
        bool handedOver = false;
        /// Somebody else has reserved or locked the design: it waits for the release, however long that
        /// takes.
        bool heldBack = false;
        /// It has been compared with what others did to the design meanwhile.
        bool reviewed = false;
        /// Of an import, while it is being translated or unpacked.
        Progress* progress = nullptr;
    };
    using Entries = std::deque<std::shared_ptr<Entry>>;

    void onlineStatusChanged(OnlineStatusChangeEvent& event) override;
    void serviceChangedOnAnyThread(LocalServiceEvent& event) override;
    void hurry();
    bool canMove() const;
    /// All but those that are held back or refused, and the later versions of their designs.
    Entries withoutObstacle() const;
    Entries::iterator find(const HString& id);
    void start(bool imports);
    void run(bool imports);
    std::shared_ptr<Entry> next(bool imports);
    void review();
    Status handOver(const QueueItem& item);
    Status import(Entry& entry, const QueueItem& item, const HString& userId, HString& versionUrn);
    void giveUp(const QueueItem& item, const Status& status);
    Status upload(const Entry& entry, const QueueItem& item, HString& versionUrn);
    void finished(std::shared_ptr<UploadJob> job, const QueueItem& item, const HString& versionUrn);
    void holdBack(const QueueItem& item, const Status& status);
    void refused(const QueueItem& item, const Status& status);
    /// What becomes of a refused design. The user decides when a missing permission is the reason.
    void settle(const std::shared_ptr<Entry>& entry, bool asks);
    std::shared_ptr<Entry> entryOf(QueueItem item);
    void announceProgress(int arrived = 0);

    FileCache& cache_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::thread saves_, imports_;
    Path folder_;
    HString userId_;
    bool paused_ = false;
    /// How many threads have an entry in hand.
    int busy_ = 0;
    /// Since the queue was last empty.
    int arrived_ = 0;
    bool tellsProgress_ = false;
    Entries entries_;
};

}  // namespace CloudService
}  // namespace Ks
