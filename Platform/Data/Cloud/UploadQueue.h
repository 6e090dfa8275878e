#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <boost/multi_index/key.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index_container.hpp>

#include <condition_variable>
#include <deque>
#include <limits>
#include <ranges>
#include <thread>

namespace Ks {

class Progress;
class UploadJob;

namespace CloudService {

class FileCache;

/// The queue of saved files that are uploaded to their projects. Each file has a folder on disk before it is
/// reported as queued, so nothing is lost. Uploads continue automatically after a restart, a crash or offline
/// work. One thread uploads saves in their order. Another thread handles imports, so that saves don't wait
/// for them. `UploadQueueThreads.cpp` has what these threads do.
///
/// The states of an entry, and what ends each:
/// - `waiting`: `run`, when the entry is the first one of its design and its next attempt is due.
/// - `running`: `handOver`, before the service gets the file.
/// - `handedOver`: `finished`.
/// - `heldBack`, since others hold the design: `hurry`, as soon as they release it.
/// - `heldBack`, since an assembly waits for its component: `releaseAssemblies`.
/// - `asking`: `settle`, as soon as no dialog is open. It makes the state `failed`.
/// - `failed`: the next save of the design, Save As, or the next sign-in. If the user lacked a right, also
///   `uploadAgain`, as soon as he has it again.
/// After an error in `running` or `handedOver`, the function `failed` selects another state or removes the
/// entry. `cancel` removes an entry in any state except `handedOver`.
class UploadQueue : private OnlineStatusEventSite,
                    private LocalServiceEventSite,
                    private DesignStateEventSite {
public:
    using Path = std::filesystem::path;

    explicit UploadQueue(FileCache& cache);

    /// Loads the waiting uploads of a user, which start when `resume` is called. With an empty path as
    /// `folder`, it closes the queue.
    void open(const Path& folder, const HString& userId);

    /// Stores the present content of `item.localPath`, or of the files of an import.
    Status add(QueueItem item);
    /// In the order of queueing: all entries, those of one design or cached file, and those for one folder.
    std::vector<QueueItem> items() const;
    std::vector<QueueItem> items(const Path& fileOrLineage) const;
    std::vector<QueueItem> itemsInto(const HString& folderUrn) const;
    /// Returns the entries without imports.
    std::vector<QueueItem> saves() const;
    bool has(const HString& lineageUrn) const;
    int size() const;
    /// Whether not all entries are held back or refused.
    bool hasUploads() const;
    /// Whether a save of the design is waiting. Imports don't count.
    bool hasSave(const HString& lineageUrn) const;
    /// Whether a configured design is waiting that was converted from this standard design. A refused one
    /// doesn't count.
    bool isBeingConverted(const HString& lineageUrn) const;
    /// Whether an upload is running or will start by itself, or the user has yet to be asked about a refused
    /// one. Uploads that wait for a colleague or for the connection don't count.
    bool isMoving() const { return isMoving(std::numeric_limits<int>::max()); }
    /// The same without uploads that have failed several times, until their next attempt.
    bool canArrive() const { return isMoving(attemptsUntilStuck); }
    /// The same two for the uploads of one design. The parameter is the path or the lineage of its file.
    bool isMoving(const Path& file) const { return isMoving(file, std::numeric_limits<int>::max()); }
    bool canArrive(const Path& file) const { return isMoving(file, attemptsUntilStuck); }
    /// Removes an entry, or returns an error that tells the user why it stays in the queue.
    Status cancel(const HString& id);
    /// Cancels all saves of the file, if one of them was refused.
    bool cancelRefused(const Path& file);

    void pause(std::chrono::milliseconds patience);
    void resume();
    std::vector<std::shared_ptr<UploadJob>> jobs() const;

private:
    static constexpr int attemptsUntilStuck = 3;

    using State = QueueItem::State;
    struct Entry {
        QueueItem item;
        const bool isImport;
        /// The standard design that this configured design was converted from; empty for all others.
        const HString converts;
        std::shared_ptr<UploadJob> job;
        /// The time of the next attempt after a failure.
        std::chrono::steady_clock::time_point due;
        /// Whether a reason for holding uploads back may have ended since this one began.
        bool isReleased = false;
        /// The newest entry when the user was asked to save this refused design elsewhere, if he has not done
        /// so.
        HString offeredAfter;
        /// The lineage of the component for which this assembly waits.
        HString awaits;
        /// The progress of an import while it is being converted or unpacked, otherwise null.
        Progress* progress = nullptr;
        /// Whether the last attempt has failed because of this computer's disk, and not of the service. Only
        /// then is it of use to cancel the upload and to save again.
        bool isStuckHere = false;
        /// Whether the user could not store anything in the design's place when the service refused this
        /// entry.
        bool lacksRight = false;
        /// The recording or replay that has queued it.
        const int transcriptRun = TranscriptMgr::get()->runNumber();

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
    struct ByConverted {};
    template <class Name, auto... Keys>
    using Index = boost::multi_index::ordered_unique<boost::multi_index::tag<Name>,
                                                     boost::multi_index::key<Keys..., &Entry::id>>;
    /// The ids are sorted by the time of queueing. They are the last key of each index, so entries that are
    /// equal in the other keys have this order.
    using Entries = boost::multi_index_container<
        Found, boost::multi_index::indexed_by<Index<ById>, Index<ByLineage, &Entry::lineage>,
                                              Index<ByFile, &Entry::file>, Index<ByFolder, &Entry::folder>,
                                              Index<ByState, &Entry::state, &Entry::isImport>,
                                              Index<ByConverted, &Entry::converts>>>;

    /// All functions that answer questions about the entries lock them with this. On the user-interface
    /// thread, it first sets the new versions in the open documents whose saves have arrived. So nobody finds
    /// a save neither in the queue nor in its document.
    std::unique_lock<std::mutex> lockToRead() const;
    void onlineStatusChanged(OnlineStatusChangeEvent& event) override;
    void serviceChangedOnAnyThread(LocalServiceEvent& event) override;
    void designStatesChanged(DesignStateEvent& event) override;
    void hurry();
    bool canMove() const;
    /// Count no uploads with this number of failed attempts, until their next one.
    bool isMoving(int attempts) const;
    bool isMoving(const Path& fileOrLineage, int attempts) const;
    static bool isHopeful(const Entry& entry, int attempts);
    /// The entries with these keys, in the order of queueing.
    template <class Index, class... Keys>
    auto all(const Keys&... keys) const {
        const auto [first, end] = entries_.get<Index>().equal_range(std::tie(keys...));
        return std::ranges::subrange(first, end);
    }
    /// Returns null when the upload has ended or was cancelled, or when its user has signed out.
    Found find(const HString& id) const;
    void enter(const Found& entry, State state);
    /// Whether the entry is the first one of its design. The later ones wait until it has left the queue.
    bool isFirst(const Entry& entry) const;
    /// The number of entries that are held back or refused, including later versions of their designs.
    int stopped() const;
    /// Updates the job of an upload, unless the user has cancelled it meanwhile.
    static void note(UploadJob& job, const std::function<void(const JSONRef&)>& news);
    /// Updates the jobs of the design's later saves, which can't be uploaded before this one.
    void noteLater(const Entry& entry, const std::function<void(const JSONRef&)>& news) const;
    void start(bool imports);
    void run(bool imports);
    Found next(bool imports) const;
    void review();
    /// Called when a save no longer waits for its components. `review` skips a design without changes of its
    /// own that others have saved meanwhile, since its save isn't needed. That changes when the user saves
    /// the changes to a component elsewhere, as only this save shows them. So the user is told now.
    void reviewSavedAlong(const Entry& entry, const QueueItem& save) const;
    /// The number of the version that a save is based on; 0 for a new design.
    int baseOf(const QueueItem& save) const;
    /// Gives a waiting save the present name of its design, which another user may have renamed, and returns
    /// it. Only called on the thread that uploads saves.
    IString followRename(Entry& entry);
    Status handOver(const QueueItem& item);
    void showRunning(const Entry& entry) const;
    Status prepare(Entry& entry, QueueItem& save);
    Status upload(const Entry& entry, const QueueItem& item);
    /// Returns an error if an assembly has to wait, since the changes to one of its components were refused.
    /// A version never changes. So its links can only lead to where the user saves these changes if that
    /// happens first. An assembly that was saved after the refusal doesn't wait, since the user was told that
    /// it lacks the changes.
    Status awaitComponents(const QueueItem& assembly);
    /// Called when an entry of this design has left the queue, or has failed for good.
    void releaseAssemblies(const HString& component);
    void addMilestone(const QueueItem& item, const HString& versionId, const HString& name) const;
    Status import(Entry& entry, const QueueItem& item);
    void finished(const Entry& entry, const QueueItem& item, const HString& versionUrn);
    /// Called after each error. Selects one of the following four functions.
    void failed(const Found& entry, const QueueItem& item, const Status& status);
    /// Takes a save out of the queue that its project doesn't need.
    void drop(const Found& entry, const Status& refusal);
    /// Takes an upload out of the queue that can't succeed any more, and tells the user.
    void giveUp(const QueueItem& item, const Status& status);
    /// Keeps an upload until others release the design.
    void holdBack(const QueueItem& item, const Status& status);
    /// Keeps an upload for the next attempt if `next` is `waiting`. Otherwise the service has refused it, and
    /// `settle` follows.
    void keepInQueue(const QueueItem& item, const Status& status, State next);
    Found nextQuestion() const;
    bool settle(const Found& entry, State state);
    /// Starts refused uploads again whose user has the right to store them again. Returns false if this has
    /// to wait.
    bool uploadAgain();
    /// Whether this save of a design was cancelled, also before a restart of the program.
    bool wasCancelled(const HString& id, const HString& lineageUrn) const;
    /// Announces that an entry has left the queue without its upload.
    void left(const Entry& entry, bool isListed, const IString& reason = {});
    Status insert(QueueItem item, const Path& folder);
    Found entryOf(QueueItem item);
    void announceProgress(int arrived = 0);

    FileCache& cache_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::thread saves_, imports_;
    Path folder_;
    HString userId_;
    bool paused_ = false;
    /// The number of threads that are processing an entry.
    int busy_ = 0;
    /// The id of the last entry that `review` has checked for changes by other users. Its next call continues
    /// after this entry.
    HString reviewed_;
    /// The number of finished uploads since the queue was last empty, apart from the entries that `stopped`
    /// counts.
    int arrived_ = 0;
    bool tellsProgress_ = false;
    /// Whether `settle` is running. Only used on the user-interface thread.
    bool isSettling_ = false;
    Entries entries_;
    /// The files of saves that have left the queue, and whose open documents don't know their new versions
    /// yet.
    mutable std::deque<Path> arrivals_;
    /// Whether `lockToRead` is setting versions. Only used on the user-interface thread.
    mutable bool isFollowing_ = false;
};

}  // namespace CloudService
}  // namespace Ks
