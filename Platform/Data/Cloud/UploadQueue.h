#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <boost/multi_index/key.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index_container.hpp>

#include <condition_variable>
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
    /// In the order of queueing: all, those of one design or cached file, and those on their way into a
    /// folder.
    std::vector<QueueItem> items() const;
    std::vector<QueueItem> items(const Path& fileOrLineage) const;
    std::vector<QueueItem> itemsInto(const HString& folderUrn) const;
    /// Without the imports.
    std::vector<QueueItem> saves() const;
    bool has(const Path& fileOrLineage) const;
    int size() const;
    /// Whether what was saved of a design here waits. Imports come from elsewhere.
    bool hasSave(const HString& lineageUrn) const;
    /// Whether anything is on its way, or will be as soon as its turn comes.
    bool isMoving() const;
    bool cancel(const HString& id);
    /// All saves of the file, if any of them was refused.
    bool cancelRefused(const Path& file);

    void pause(std::chrono::milliseconds patience);
    void resume();
    std::vector<std::shared_ptr<UploadJob>> jobs() const;

private:
    using State = QueueItem::State;
    struct Entry {
        QueueItem item;
        const bool isImport;
        std::shared_ptr<UploadJob> job;
        /// After a failure, its next turn.
        std::chrono::steady_clock::time_point due;
        /// Of an import, while it is being translated or unpacked.
        Progress* progress = nullptr;

        const HString& id() const { return item.id; }
        const HString& lineage() const { return item.lineageUrn; }
        const HString& file() const { return item.localPath.native(); }
        const HString& folder() const { return item.parentFolderUrn; }
        State state() const { return item.state; }
    };
    using Found = std::shared_ptr<Entry>;
    struct ById {};
    struct ByLineage {};
    struct ByFile {};
    struct ByFolder {};
    struct ByState {};
    template <class Name, auto... Keys>
    using Index = boost::multi_index::ordered_unique<boost::multi_index::tag<Name>,
                                                     boost::multi_index::key<Keys..., &Entry::id>>;
    /// Ids sort by the time of queueing, so each index has its entries in that order.
    using Entries = boost::multi_index_container<
        Found, boost::multi_index::indexed_by<Index<ById>, Index<ByLineage, &Entry::lineage>,
                                              Index<ByFile, &Entry::file>, Index<ByFolder, &Entry::folder>,
                                              Index<ByState, &Entry::state, &Entry::isImport>>>;

    void onlineStatusChanged(OnlineStatusChangeEvent& event) override;
    void serviceChangedOnAnyThread(LocalServiceEvent& event) override;
    void hurry();
    bool canMove() const;
    template <class Index, class... Keys>
    auto all(const Keys&... keys) const;
    /// Null when it has been cancelled, or its user has signed out.
    Found find(const HString& id) const;
    void enter(const Found& entry, State state);
    /// Among those of its design. No other one leaves the state of waiting.
    bool isFirst(const Entry& entry) const;
    /// How many are held back or refused, with the later versions of their designs.
    int stopped() const;
    void start(bool imports);
    void run(bool imports);
    Found next(bool imports) const;
    void review();
    Status handOver(const QueueItem& item);
    Status import(Entry& entry, const QueueItem& item, const HString& userId, HString& versionUrn);
    void giveUp(const QueueItem& item, const Status& status);
    Status upload(const Entry& entry, const QueueItem& item, HString& versionUrn);
    void finished(std::shared_ptr<UploadJob> job, const QueueItem& item, const HString& versionUrn);
    /// `releases` is how many there had been when the upload began.
    void holdBack(const QueueItem& item, const Status& status, int releases);
    void refused(const QueueItem& item, const Status& status);
    /// What becomes of a refused design. The user decides when a missing permission is the reason.
    void settle(const Found& entry, bool asks);
    Found entryOf(QueueItem item);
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
    /// How often what held something back may have ended.
    int releases_ = 0;
    /// The last one that was compared with what others did to its design meanwhile.
    HString reviewed_;
    /// Since the queue was last empty.
    int arrived_ = 0;
    bool tellsProgress_ = false;
    Entries entries_;
};

}  // namespace CloudService
}  // namespace Ks
