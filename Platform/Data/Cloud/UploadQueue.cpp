/*
 * Keeps the waiting uploads in memory in step with their files on disk, and answers questions
 * about them from several threads. `add` first has the files stored, then `insert` puts an entry
 * into `entries_`, lists its job and wakes the threads that wait on `changed_`; `open` rebuilds
 * the same entries from the disk after a sign-in. Entries leave through `cancel` or `drop`, which
 * both end in `left`. `mutex_` guards the entries and is not recursive, so `find`, `enter`,
 * `isFirst` and `stopped` expect the caller to hold it, while `left` and `announceProgress` must
 * be called without it. Jobs are updated and events fired after it is released.
 */
#include "Platform/Data/Cloud/UploadQueue.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Cloud/UploadNews.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"

#include <QtCore/QScopedValueRollback>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace Ks::CloudService {

namespace {

JobManager::Job::Type jobTypeOf(const QueueItem& item) {
    using JobManager::Job;
    // The order of the tests matters: a save is recognized first, whatever its arguments are, and
    // an import with both `isNewDesign` and `isArchive` counts as `fileImport`.
    return !isImport(item)                          ? Job::cloudSave
           : item.arguments["isNewDesign"].asBool() ? Job::fileImport
           : item.arguments["isArchive"].asBool()   ? Job::keepsArchiveName
                                                    : Job::upload;
}

void describeImport(const QueueItem& item, const JSONRef& job) {
    job["name"] = sourceOf(item).filename().string();
    job["targetFolderId"] = item.parentFolderUrn;
    if (item.arguments["isNewDesign"].asBool())
        job["newDesignFromLocalWithCloud"] = 1;
    const JSONNode files("[]");
    for (const JSONRef& source : item.arguments["sources"].children())
        files.push_back(fs::path(source.asHString()).filename().string());
    // A single source is already described by `name`. With two sources, the list has both names,
    // including the one that is in `name`.
    if (files.size() > 1)
        job["fileList"] = files.stringify();
}

}  // namespace

UploadQueue::UploadQueue(FileCache& cache) : cache_(cache) {
    LocalServiceEventSite::listenOnAnyThread();
    OnlineStatusEventSource::get()->subscribe(this);
    LocalServiceEventSource::get()->subscribe(this);
    DesignStateEventSource::get()->subscribe(this);
}

// The entries are exchanged under the lock, but the jobs are changed and listed after it, from the
// local copy `found`. Uploads stay paused until `resume`, also when the former session was not
// paused.
void UploadQueue::open(const Path& folder, const HString& userId) {
    std::vector<Found> found;
    {
        // An upload of the former session may be ending now. The lock ensures that its files are found
        // completely or not at all.
        std::lock_guard lock(mutex_);
        for (QueueItem& item : folder.empty() ? std::vector<QueueItem>() : QueuedFiles::find(folder))
            found.push_back(entryOf(std::move(item)));
        // With an empty folder, nothing is loaded and `folder_` becomes empty, which makes `add`
        // refuse new files with `SIGN_IN`.
        folder_ = folder;
        userId_ = userId;
        paused_ = true;
        // Between two tests, `Application::stop` removes a waiting announcement. This would then stay true
        // and prevent all later ones.
        tellsProgress_ = false;
        reviewed_.clear();
        entries_.clear();
        arrivals_.clear();
        entries_.insert(found.begin(), found.end());
        // `start` is called once for each entry, so often with the same argument. For a queue
        // without entries it isn't called at all.
        for (const Found& entry : found)
            start(entry->isImport);
    }
    for (const auto& entry : found) {
        entry->job->update([](const JSONRef& job) {
            // `entryOf` suppresses the display only for saves. Here it is suppressed for imports
            // too, since all these jobs come from an earlier session.
            job["suppressUI"] = true;
            job["onlineSave"] = false;
        });
        JobManager::Manager::get()->add(entry->job);
    }
    announceProgress();
    changed_.notify_all();
}

// Only builds the entry and its job; the caller inserts the one and lists the other. `open` calls
// this while it holds `mutex_`, so nothing here may lock it. The cancel handler does lock it, but
// runs later.
UploadQueue::Found UploadQueue::entryOf(QueueItem item) {
    JSONNode job;
    job["name"] = item.fileName();
    job["status"] = "waiting";
    job["canCancel"] = true;
    job["showIndeterminateProgressBar"] = true;
    job["attachment"]["lineageUri"] = item.lineageUrn;
    job["targetProjectId"] = item.projectId;
    job["createdTime"] =
        QDateTime::fromMSecsSinceEpoch(item.queuedTime).toUTC().toString(Qt::ISODateWithMs).toStdString();
    job["onlineSave"] = isSavedDesign(item) && !item.arguments["savedOffline"].asBool();
    if (item.arguments.exists("tempId"))
        job["tempId"] = item.arguments["tempId"];
    const bool imports = isImport(item);
    if (imports)
        describeImport(item, job);
    else
        job["suppressUI"] = true;
    const auto upload = std::make_shared<UploadJob>(jobTypeOf(item), item.id, job);
    // The handler has its own copy of the item from the time of queueing, so it must not rely on
    // the state or the number of attempts in it. It uses values that identify the upload, and
    // `cancel` looks up the present entry by its id.
    upload->onCancel = [this, item] {
        discardTranslation(item.lineageUrn);
        if (const Status status = cancel(item.id); status.isError())
            return status;
        // Asked after `cancel`, so the cancelled entry is no longer among them. If entry 2 of
        // three is cancelled, the last one is 3 and still brings the design to its project. If
        // entry 3 is cancelled, the last one is 2, so the design is marked as unsaved.
        const auto others = items(item.localPath);
        const bool hasLaterSave = !others.empty() && others.back().id > item.id;
        if (isSavedDesign(item) && !hasLaterSave)
            markUnsaved(item);
        return Status();
    };
    // Has to be read before the next statement, like `imports`: the braces are evaluated from left
    // to right, so `item` is already moved from when the later members are set.
    const HString converts = item.arguments["converts"].asHString();
    return std::make_shared<Entry>(Entry{std::move(item), imports, converts, upload});
}

// The checks come before anything is written: a user must be signed in, and the local folder must
// be usable. The folder is copied under the lock, and `insert` compares it later, since storing
// the files happens without the lock and may take long.
Status UploadQueue::add(QueueItem item) {
    Path folder;
    {
        std::lock_guard lock(mutex_);
        folder = folder_;
        // The index is sorted by id and thus by time, so its last entry is the newest. The item
        // takes this entry's time along to `QueuedFiles`. In an empty queue, it keeps the time
        // that it came with.
        if (!entries_.empty())
            item.queuedTime = (*entries_.rbegin())->item.queuedTime;
    }
    if (folder.empty())
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsData", "SignInToUpload", "Sign in to save to a project."),
            "SIGN_IN");

    if (const Status status = LocalService::get()->checkFolder(); status.isError())
        return status;
    // Imports that belong together are only prepared now and join the queue when the function
    // below is called. Until then, success from `add` doesn't mean that there is an entry. Saves
    // never take this way.
    if (auto* const together = isImport(item) ? ImportsTogether::current() : nullptr) {
        const Status status = QueuedFiles::prepare(item, folder);
        if (status.isOk())
            together->add(sourceOf(item), [this, item, folder](bool isWanted) {
                // There are three outcomes. A wanted import that was completed is inserted. An
                // unwanted one is discarded and reported as cancelled, but returns success. A
                // wanted one that could not be completed is cleaned up in the same way and returns
                // its error.
                const Status completed = isWanted ? QueuedFiles::complete(item) : Status();
                if (isWanted && completed.isOk())
                    return insert(item, folder);
                QueuedFiles::discard(item);
                CloudFileStoreEvent event = UploadNews::eventOf(item);
                CloudFileStoreEventSource::get()->fireUploadCanceled(event);
                return completed;
            });
        return status;
    }
    // The files must be on disk before the entry exists, because a thread may take the entry as
    // soon as `insert` releases the lock.
    const Status status = QueuedFiles::keep(item, folder);
    return status.isOk() ? insert(std::move(item), folder) : status;
}

/// Adds an entry whose files are in the folder of the queue.
Status UploadQueue::insert(QueueItem item, const Path& folder) {
    // Made before the item is moved into its entry in the next statement.
    CloudFileStoreEvent event = UploadNews::eventOf(item);
    const auto entry = entryOf(std::move(item));
    bool hasToWait = false, isStalled = false, asks = false;
    {
        std::lock_guard lock(mutex_);
        // The user has signed out meanwhile. The file is uploaded after he signs in again.
        if (folder_ != folder)
            return {};
        // A new save also restarts the refused and the waiting uploads of the same design, since its versions
        // must be uploaded in their order.
        for (const Found& earlier : all<ByLineage>(entry->item.lineageUrn)) {
            // The state is read before `enter` changes it below. An earlier save with one failed
            // attempt makes this one wait; with three it also counts as stalled, and `asks` is set
            // if this computer's disk was the reason.
            hasToWait |= earlier->state() == State::heldBack || earlier->item.attempts > 0;
            isStalled |= earlier->item.attempts >= attemptsUntilStuck;
            asks |= isStalled && earlier->isStuckHere;
            earlier->due = {};
            // Changing the state during this loop is possible because it moves the entry only in
            // the index by state. The loop goes through the index by lineage, where its place
            // stays the same.
            if (earlier->state() == State::failed)
                enter(earlier, State::waiting);
        }
        // Inserted after the loop, so the new entry isn't taken for an earlier one.
        entries_.insert(entry);
        start(entry->isImport);
    }
    if (hasToWait) {
        entry->job->update([&](const JSONRef& job) {
            job["onlineSave"] = false;
            job["stuck"] = isStalled;
            if (asks)
                job["previousStalled"] = true;
        });
    }
    // The rows of cancelled saves offer to open the design with their changes. This save contains them, or
    // they have a recovery copy.
    if (isSavedDesign(entry->item))
        forgetCancelledSaves(entry->item.lineageUrn);
    JobManager::Manager::get()->add(entry->job);
    changed_.notify_all();
    CloudFileStoreEventSource::get()->fireDocumentQueued(event);
    announceProgress();
    return {};
}

void UploadQueue::announceProgress(int arrived) {
    {
        std::lock_guard lock(mutex_);
        // Counted before the test, so that arrivals are included even if an announcement is
        // already waiting. A thousand calls before the task runs add up to one announcement with
        // the full number.
        arrived_ += arrived;
        // Announced only once for many files, since a thousand may arrive at once.
        if (std::exchange(tellsProgress_, true))
            return;
    }
    Application::get()->tasks()->add(
        [this] {
            const JSONNode news;
            {
                std::lock_guard lock(mutex_);
                // Cleared under the same lock that covers the reading of the numbers. A change
                // after this point therefore adds a new task, and none is missed.
                tellsProgress_ = false;
                // With 10 entries, of which 2 are stopped, and 2 arrivals, 8 are waiting and the
                // progress is 2 / (2 + 8) = 0.2. When nothing is waiting, it is 1 and the count
                // starts again at 0, which also prevents a division by zero.
                const int waiting = int(entries_.size()) - stopped();
                if (waiting == 0)
                    arrived_ = 0;
                news["progress"] = waiting ? arrived_ / double(arrived_ + waiting) : 1.0;
            }
            JobManager::announce(L"jobManager.progressBar", news);
        },
        "Upload progress");
}

// Copies the items, so the callers can return them after the lock has ended. The ranges of `all`
// are only views of the index and must not be used without the lock.
static std::vector<QueueItem> itemsOf(auto&& entries) {
    std::vector<QueueItem> items;
    for (const auto& entry : entries)
        items.push_back(entry->item);
    return items;
}

std::unique_lock<std::mutex> UploadQueue::lockToRead() const {
    std::unique_lock lock(mutex_);
    // `isFollowing_` is only read on the user-interface thread, as the first test ends the
    // condition on others. It is true if `followArrival` asks the queue something itself; that
    // inner call then gets its answer at once instead of starting this loop again.
    if (!isUIThread() || isFollowing_)
        return lock;
    const QScopedValueRollback following(isFollowing_, true);
    // The path is taken out before the lock is released, so nobody handles it twice. The lock must
    // be free during `followArrival`, as questions to the queue from there would otherwise block
    // forever. More files may arrive meanwhile, so the loop tests again after each one.
    while (!arrivals_.empty()) {
        const Path next = std::move(arrivals_.front());
        arrivals_.pop_front();
        lock.unlock();
        followArrival(next);
        lock.lock();
    }
    return lock;
}

std::vector<QueueItem> UploadQueue::items() const {
    const auto lock = lockToRead();
    return itemsOf(entries_);
}

std::vector<QueueItem> UploadQueue::itemsInto(const HString& folderUrn) const {
    const auto lock = lockToRead();
    return itemsOf(all<ByFolder>(folderUrn));
}

std::vector<QueueItem> UploadQueue::saves() const {
    const auto lock = lockToRead();
    return itemsOf(entries_ | std::views::filter([](const Found& entry) { return !entry->isImport; }));
}

std::vector<QueueItem> UploadQueue::items(const Path& fileOrLineage) const {
    const HString& key = fileOrLineage.native();
    const auto lock = lockToRead();
    // One parameter serves for both keys: it is tried as a lineage first, and as a file path if no
    // entry has that lineage.
    const auto ofDesign = all<ByLineage>(key);
    return ofDesign.empty() ? itemsOf(all<ByFile>(key)) : itemsOf(ofDesign);
}

bool UploadQueue::has(const HString& lineageUrn) const {
    const auto lock = lockToRead();
    return !all<ByLineage>(lineageUrn).empty();
}

bool UploadQueue::hasSave(const HString& lineageUrn) const {
    const auto lock = lockToRead();
    // `all_of` is true for an empty range, so a design without entries has no save, just like one
    // that has only imports.
    return !std::ranges::all_of(all<ByLineage>(lineageUrn), &Entry::isImport);
}

bool UploadQueue::isBeingConverted(const HString& lineageUrn) const {
    const auto lock = lockToRead();
    return std::ranges::any_of(all<ByConverted>(lineageUrn),
                               [](const Found& entry) { return entry->state() != State::failed; });
}

int UploadQueue::size() const {
    const auto lock = lockToRead();
    return int(entries_.size());
}

bool UploadQueue::hasUploads() const {
    const auto lock = lockToRead();
    return int(entries_.size()) > stopped();
}

std::vector<std::shared_ptr<UploadJob>> UploadQueue::jobs() const {
    const auto lock = lockToRead();
    std::vector<std::shared_ptr<UploadJob>> result;
    for (const auto& entry : entries_) {
        // The later saves of a design wait for its first one.
        const State state = all<ByLineage>(entry->lineage()).front()->state();
        if (state != State::heldBack && state != State::asking && state != State::failed)
            result.push_back(entry->job);
    }
    return result;
}

// Takes no lock itself. Both `isMoving` functions call it while they hold the one from
// `lockToRead`.
bool UploadQueue::canMove() const {
    return !paused_ && !userId_.empty() && OfflineFileCache::get()->isOnline();
}

bool UploadQueue::isMoving(int attempts) const {
    const auto lock = lockToRead();
    const auto isAny = [this](State state, const auto& counts) {
        return std::ranges::any_of(all<ByState>(state), counts);
    };
    const auto counts = [&](const Found& entry) { return isHopeful(*entry, attempts); };
    // Uploads that have begun count even if the queue is paused or offline, and an open question
    // counts regardless of its attempts. Only waiting entries need `canMove`, and of these only
    // the first of each design, because the later ones can't start by themselves.
    return isAny(State::running, counts) || isAny(State::handedOver, counts) ||
           !all<ByState>(State::asking).empty() ||
           (canMove() &&
            isAny(State::waiting, [&](const Found& entry) { return counts(entry) && isFirst(*entry); }));
}

bool UploadQueue::isHopeful(const Entry& entry, int attempts) {
    // With a limit of 3, entries with 0 to 2 failures count at once, and one with 3 counts only
    // when its next attempt is due. With the largest integer as the limit, the time practically
    // plays no role.
    return entry.item.attempts < attempts || entry.due <= std::chrono::steady_clock::now();
}

bool UploadQueue::isMoving(const Path& fileOrLineage, int attempts) const {
    const HString& key = fileOrLineage.native();
    const auto lock = lockToRead();
    const auto ofFile = all<ByFile>(key);
    // A path is first translated to the lineage of its design, so that entries of the same design
    // with another path count too. If no entry has this file, the key is taken as a lineage.
    const auto ofDesign = all<ByLineage>(ofFile.empty() ? key : ofFile.front()->lineage());
    if (ofDesign.empty())
        return false;
    // The first entry decides for the whole design, since the later ones wait for it.
    const State state = ofDesign.front()->state();
    if (state == State::asking)
        return true;
    return state != State::heldBack && state != State::failed && (state != State::waiting || canMove()) &&
           isHopeful(*ofDesign.front(), attempts);
}

bool UploadQueue::isFirst(const Entry& entry) const {
    // Compares addresses, so `entry` must be the object in the queue and not a copy. The design
    // must have at least one entry, because `front` is undefined for an empty range.
    return all<ByLineage>(entry.lineage()).front().get() == &entry;
}

int UploadQueue::stopped() const {
    std::ptrdiff_t count = 0;
    for (const State state : {State::heldBack, State::failed}) {
        // A stopped entry also stops the later ones of its design, so the whole design is counted:
        // three saves with a refused first one give 3. This relies on only one entry of a design
        // being held back or refused at a time.
        for (const Found& entry : all<ByState>(state))
            count += std::ranges::distance(all<ByLineage>(entry->lineage()));
    }
    return int(count);
}

void UploadQueue::note(UploadJob& job, const std::function<void(const JSONRef&)>& news) {
    job.update([&](const JSONRef& description) {
        // Tested inside the update, on the same description that `news` changes. Otherwise a late
        // message of the upload could overwrite the display of the cancellation.
        if (description["status"].asHString() != "cancelled")
            news(description);
    });
}

void UploadQueue::noteLater(const Entry& entry, const std::function<void(const JSONRef&)>& news) const {
    std::vector<std::shared_ptr<UploadJob>> jobs;
    {
        std::lock_guard lock(mutex_);
        for (const Found& each : all<ByLineage>(entry.lineage())) {
            // Compares ids instead of positions, so it also works if `entry` itself has already
            // left the queue.
            if (each->id() > entry.id())
                jobs.push_back(each->job);
        }
    }
    for (const auto& job : jobs)
        note(*job, news);
}

UploadQueue::Found UploadQueue::find(const HString& id) const {
    const auto found = entries_.find(id);
    return found == entries_.end() ? nullptr : *found;
}

/// The state is the key of an index, so it must be changed with `modify`.
void UploadQueue::enter(const Found& entry, State state) {
    // The entry must still be in the queue, because `modify` must not get the end iterator.
    // Setting the state directly through the pointer would leave the entry at its old place in the
    // index.
    entries_.modify(entries_.find(entry->id()), [state](const Found& each) { each->item.state = state; });
}

// The lock is held from the test of the state until the entry is erased, so the upload can't be
// handed over in between. The changes are secured before anything is removed; if that fails, files
// and entry stay as they were. An unknown id gives the same error as an upload that was handed
// over.
Status UploadQueue::cancel(const HString& id) {
    Found entry;
    bool isKept = false;
    {
        std::lock_guard lock(mutex_);
        entry = find(id);
        if (!entry || entry->state() == State::handedOver)
            return StatusCode::makeError(StringTable::getLocalizedString(
                "KsData", "UploadNotCancelled",
                "It is too late to cancel: the service is already storing the file."));
        // If a later save is in the queue, it contains the changes, or `keepReplaced` keeps them. The last
        // save stays in the cached file. Without space for these files, it stays in the queue.
        Status kept = keepReplaced(entry->item, isKept);
        // Only the last save of a file is the one that the cached file still contains. For earlier
        // ones, `keepReplaced` is enough.
        if (kept.isOk() && !entry->isImport && all<ByFile>(entry->file()).back() == entry)
            kept = stayOnlyHere(entry->item);
        if (kept.isError())
            return StatusCode::makeError(
                StringTable::getLocalizedString("KsData", "CancelNeedsCopy",
                                                "The upload was not cancelled, since no copy of its changes "
                                                "could be kept on this computer.") +
                L" " + kept.toString());
        if (entry->progress)
            entry->progress->cancel();
        QueuedFiles::remove(entry->item);
        entries_.erase(id);
    }
    // Called after the lock has ended, since `announceProgress` takes it again. The local pointer
    // keeps the entry alive although it is no longer in the queue.
    left(*entry, !isKept);
    if (!entry->isImport)
        withdrawMilestones(entry->lineage(), id);
    return {};
}

bool UploadQueue::wasCancelled(const HString& id, const HString& lineageUrn) const {
    {
        std::lock_guard lock(mutex_);
        // An id that is already a version, or that is still in the queue, settles the question
        // without the lookups below.
        if (Store::isVersionId(id) || find(id))
            return false;
    }
    // A save that was dropped because its project didn't need it leaves the design with nothing to upload.
    return !LocalService::get()->version(id) && !lastSaveOf(lineageUrn).isInProject();
}

void UploadQueue::left(const Entry& entry, bool isListed, const IString& reason) {
    releaseAssemblies(entry.lineage());
    const auto& job = entry.job;
    if (job->description().exists("waitReason"))
        UploadNews::waitsNoLonger(entry.item);
    // A job that is complete keeps its status; only an unfinished one is shown as cancelled.
    if (!job->complete()) {
        job->update([](const JSONRef& job) {
            job["status"] = "cancelled";
            job["onlineSave"] = false;
        });
    }
    if (!isListed)
        JobManager::Manager::get()->remove(job->persistentId());
    CloudFileStoreEvent event = UploadNews::eventOf(entry.item);
    if (!reason.empty()) {
        const JSONNode news(ToHString(event.JSONParams()));
        news["reason"] = reason;
        event.JSONParams(news.toIString());
    }
    CloudFileStoreEventSource::get()->fireUploadCanceled(event);
    announceProgress();
}

void UploadQueue::drop(const Found& entry, const Status& refusal) {
    // The base, the reason and the later saves are determined first, while the entry and its files
    // still exist.
    const int base = baseOf(entry->item);
    const IString reason = UploadNews::whyLeftOut(entry->item, refusal);
    // Nothing is lost if a later save contains this one. The user is told about that one if it is left out
    // too.
    const bool isContained = std::ranges::any_of(items(entry->lineage()), [&](const QueueItem& later) {
        // It isn't enough that a later save contains this one. It must also be recent or have
        // changes of its own, as it could otherwise be left out too.
        return later.arguments["contains"].exists(entry->id()) &&
               (later.arguments["recent"].asBool() || hasChanges(later));
    });
    // The user expects versions only of the design that he has saved himself, and where he has given a name,
    // not of designs around the changed component.
    if (const HString name = entry->item.arguments["milestoneName"].asHString(); !name.empty())
        VersionPluginsService::reportOvertaken(entry->lineage(), name);
    else if (entry->item.arguments["recent"].asBool() && !isContained)
        UploadNews::leftOut(entry->item, refusal);
    replaceByBase(entry->item, base);
    Found present;
    {
        std::lock_guard lock(mutex_);
        // Removed under the lock, because `open` searches the folder under it. It thus finds
        // either the whole entry or nothing of it.
        QueuedFiles::remove(entry->item);
        // After another sign-in of the user, the queue has a new entry for this save.
        present = find(entry->id());
        entries_.erase(entry->id());
    }
    left(present ? *present : *entry, false, reason);
}

bool UploadQueue::cancelRefused(const Path& file) {
    const std::vector<QueueItem> saves = items(file);
    if (std::ranges::count(saves, State::failed, &QueueItem::state) == 0)
        return false;
    // The last one comes first. Otherwise the next one would start as soon as the first has left the queue.
    for (const QueueItem& save : saves | std::views::reverse)
        cancel(save.id);
    // Tells that a save was refused, not that each one could be cancelled.
    return true;
}

/// Starts no more uploads, and waits up to `patience` until the running ones have ended. Running imports are
/// cancelled and start again after `resume`.
void UploadQueue::pause(std::chrono::milliseconds patience) {
    std::unique_lock lock(mutex_);
    paused_ = true;
    for (const auto& entry : entries_) {
        // Only imports that are being converted or unpacked have a progress, so running saves
        // aren't interrupted but waited for.
        if (entry->progress)
            entry->progress->cancel();
    }
    // The wait releases the lock, which the threads need to finish their entries. If `patience`
    // runs out first, `pause` returns while an upload is still running.
    changed_.wait_for(lock, patience, [this] { return busy_ == 0; });
}

void UploadQueue::resume() {
    {
        std::lock_guard lock(mutex_);
        paused_ = false;
    }
    // Called after the lock has ended, since `hurry` takes it itself. It also makes failed
    // attempts due at once instead of after their delay.
    hurry();
}

void UploadQueue::onlineStatusChanged(OnlineStatusChangeEvent& event) {
    std::vector<Found> waiting;
    if (event.to() == OnlineState::eOffline) {
        std::lock_guard lock(mutex_);
        // The pointers are copied so that the jobs can be updated without the lock. When the
        // computer comes online, the list stays empty and only `hurry` has an effect.
        waiting.assign(entries_.begin(), entries_.end());
    }
    for (const Found& entry : waiting) {
        if (entry->job->onlineSave())
            entry->job->update([](const JSONRef& job) { job["onlineSave"] = false; });
    }
    hurry();
}

void UploadQueue::serviceChangedOnAnyThread(LocalServiceEvent& event) {
    // Only the end of a reservation or lock can let an upload continue. The event's design isn't
    // looked up; all entries held back are tried again.
    const bool holds = event.kind == LocalServiceEvent::reservation || event.kind == LocalServiceEvent::lock;
    if (holds && event.action == LocalServiceEvent::removed)
        hurry();
}

void UploadQueue::designStatesChanged(DesignStateEvent&) {
    // `uploadAgain` runs later as a task and not within the event.
    Application::get()->tasks()->add(LambdaTask::make([this] { return uploadAgain(); }, "Refused saves"));
}

void UploadQueue::hurry() {
    {
        std::lock_guard lock(mutex_);
        for (const Found& entry : entries_) {
            entry->due = {};
            // Also set for entries that are running now. Their upload may still fail because of a
            // hold that has just ended, and this tells that the reason may be out of date.
            entry->isReleased = true;
            // Refused entries and those with an open question keep their state, since a released
            // design doesn't change the service's answer to them.
            if (entry->state() == State::heldBack)
                enter(entry, State::waiting);
        }
    }
    changed_.notify_all();
}

}  // namespace Ks::CloudService
