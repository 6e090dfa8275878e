#include "Platform/Data/Cloud/UploadQueue.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Unhurried.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Cloud/UploadNews.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"

#include <QtCore/QScopeGuard>
#include <QtCore/QScopedValueRollback>
#include <QtGui/QGuiApplication>

#include <boost/format.hpp>

#include <future>
#include <ranges>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace Ks::CloudService {

namespace {

constexpr int attemptsUntilStuck = 3;

/// Whether trying the same upload again may succeed.
bool isPassing(const Status& status) {
    static constexpr const char* lasting[] = {"NO_PERMISSION", "NOT_FOUND",        "INVALID_NAME",
                                              "DAMAGED",       "DATABASE_DAMAGED", "LIMIT"};
    return std::none_of(std::begin(lasting), std::end(lasting),
                        [&](const char* code) { return status.matchingError(code); });
}

/// Whether the design could still be uploaded to another project or folder.
bool isRefusedByPlace(const Status& status) {
    return status.matchingError("NO_PERMISSION") || status.matchingError("NOT_FOUND");
}

/// Whether the error ends the upload. An import ends with most errors, since the user still has the file. A
/// save waits, and ends only if its content is lost.
bool endsUpload(const QueueItem& item, const Status& status) {
    if (!isImport(item))
        return status.matchingError("LOST_CONTENT");
    return !isPassing(status) || status.matchingError("IMPORT") || status.matchingError("DISK_FULL") ||
           status.matchingError("FILE");
}

/// Updates the job of an upload, unless the user has cancelled it meanwhile.
void note(UploadJob& job, const std::function<void(const JSONRef&)>& news) {
    job.update([&](const JSONRef& description) {
        if (description["status"].asHString() != "cancelled")
            news(description);
    });
}

/// Returns false for files that were imported, converted or unpacked.
bool isSavedDesign(const QueueItem& item) {
    return item.arguments.exists("savedOffline");
}

/// Marks the open design as changed, since its project doesn't have this save.
void markUnsaved(const QueueItem& item) {
    if (Document* const unsaved = DocumentMgr::get()->document(item.localPath))
        unsaved->markDirty(false);
}

/// Tells the user that the upload was refused, and lets him save the design elsewhere.
void offerSaveAs(const QueueItem& item) {
    // The name comes from the root folder, which still exists when the project was deleted.
    auto folder = LocalService::get()->folder(item.parentFolderUrn);
    while (folder && !folder->parentId.empty())
        folder = LocalService::get()->folder(folder->parentId);
    const IString projectName = folder ? ToIString(folder->name) : IString();
    CloudBrowser::Aggregator::get()->getUIHelperInterface()->showUploadPermissionDeniedDialog(
        {item.name, projectName, ToIString(item.projectId), ToIString(item.localPath)});
}

JobManager::Job::Type jobTypeOf(const QueueItem& item) {
    using JobManager::Job;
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
    if (files.size() > 1)
        job["fileList"] = files.stringify();
}

/// The values of "reservedState" in a job. They tell the job list whether the upload waits until another user
/// releases the design.
enum ReservedState { reservedByOther = 1, notReserved = 4 };

void describeConversion(const IString& name, const IString& person, const JSONRef& job) {
    job["onlineSave"] = false;
    job["converted"]["name"] = name;
    job["converted"]["by"] = person;
}

/// Describes the version that an upload adds to the service, without its name.
Store::NewVersion versionOf(const QueueItem& item) {
    const JSONNode& arguments = item.arguments;
    Store::NewVersion version;
    version.itemId = item.lineageUrn;
    version.folderId = item.parentFolderUrn;
    version.extension = item.extension;
    version.mimeType = arguments["mimeType"].asHString();
    version.subType = arguments["subType"].asHString();
    version.description = arguments["description"].asHString();
    version.properties = arguments["properties"].isObject() ? arguments["properties"].stringify() : "";
    version.file = item.uploadPath;
    version.shareFile = true;
    version.requestId = item.id;
    std::error_code error;
    const fs::path picture = item.uploadPath.parent_path() / "thumbnail.png";
    // The picture in the queue was drawn before the save. The saved design contains the new one.
    if (const HString drawn = isSavedDesign(item) ? DesignFile::readPreview(ToIString(item.uploadPath)) : "";
        !drawn.empty())
        FileUtil::writeFile(picture, drawn);
    if (fs::exists(picture, error))
        version.thumbnail = picture;
    for (const JSONRef& each : arguments["references"].children()) {
        Store::Reference reference;
        reference.toItemId = each["lineageUrn"].asHString();
        reference.toVersion = each["version"].asInt();
        reference.kind = each["kind"].asHString("XREF");
        reference.name = each["name"].asHString();
        version.references.push_back(std::move(reference));
    }
    return version;
}

}  // namespace

template <class Index, class... Keys>
auto UploadQueue::all(const Keys&... keys) const {
    const auto [first, end] = entries_.get<Index>().equal_range(std::make_tuple(keys...));
    return std::ranges::subrange(first, end);
}

UploadQueue::UploadQueue(FileCache& cache) : cache_(cache) {
    LocalServiceEventSite::listenOnAnyThread();
    OnlineStatusEventSource::get()->subscribe(this);
    LocalServiceEventSource::get()->subscribe(this);
}

void UploadQueue::open(const Path& folder, const HString& userId) {
    std::vector<Found> found;
    {
        // An upload of the former session may be ending now. The lock ensures that its files are found
        // completely or not at all.
        std::lock_guard lock(mutex_);
        for (QueueItem& item : folder.empty() ? std::vector<QueueItem>() : QueuedFiles::find(folder))
            found.push_back(entryOf(std::move(item)));
        folder_ = folder;
        userId_ = userId;
        paused_ = true;
        // Between two tests, `Application::stop` removes a waiting announcement. This would then stay true
        // and prevent all later ones.
        tellsProgress_ = false;
        reviewed_.clear();
        entries_.clear();
        entries_.insert(found.begin(), found.end());
        for (const Found& entry : found)
            start(entry->isImport);
    }
    for (const auto& entry : found) {
        entry->job->update([](const JSONRef& job) {
            job["suppressUI"] = true;
            job["onlineSave"] = false;
        });
        JobManager::Manager::get()->add(entry->job);
    }
    announceProgress();
    changed_.notify_all();
}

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
    upload->onCancel = [this, item] {
        discardTranslation(item.lineageUrn);
        if (const Status status = cancel(item.id); status.isError())
            return status;
        const auto others = items(item.localPath);
        const bool hasLaterSave = !others.empty() && others.back().id > item.id;
        if (isSavedDesign(item) && !hasLaterSave)
            markUnsaved(item);
        return Status();
    };
    const HString converts = item.arguments["converts"].asHString();
    return std::make_shared<Entry>(Entry{std::move(item), imports, converts, upload});
}

Status UploadQueue::add(QueueItem item) {
    Path folder;
    {
        std::lock_guard lock(mutex_);
        folder = folder_;
        if (!entries_.empty())
            item.queuedTime = (*entries_.rbegin())->item.queuedTime;
    }
    if (folder.empty())
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsData", "SignInToUpload", "Sign in to save to a project."),
            "SIGN_IN");

    if (const Status status = LocalService::get()->checkFolder(); status.isError())
        return status;
    if (auto* const together = isImport(item) ? ImportsTogether::current() : nullptr) {
        const Status status = QueuedFiles::prepare(item, folder);
        if (status.isOk())
            together->add([this, item, folder](bool isWanted) {
                if (isWanted) {
                    const Status completed = QueuedFiles::complete(item);
                    return completed.isOk() ? enter(item, folder) : completed;
                }
                QueuedFiles::discard(item);
                CloudFileStoreEvent event = UploadNews::eventOf(item);
                CloudFileStoreEventSource::get()->fireUploadCanceled(event);
                return Status();
            });
        return status;
    }
    const Status status = QueuedFiles::keep(item, folder);
    return status.isOk() ? enter(std::move(item), folder) : status;
}

/// Adds an entry whose files are in the folder of the queue.
Status UploadQueue::enter(QueueItem item, const Path& folder) {
    CloudFileStoreEvent event = UploadNews::eventOf(item);
    const auto entry = entryOf(std::move(item));
    bool hasToWait = false, isStalled = false, asks = false;
    {
        std::lock_guard lock(mutex_);
        // The user has signed out meanwhile. The file is uploaded after he signs in again.
        if (folder_ != folder)
            return {};
        // A new save also restarts refused uploads of the same design, since its versions must be uploaded in
        // their order.
        for (const Found& earlier : all<ByLineage>(entry->item.lineageUrn)) {
            hasToWait |= earlier->state() == State::heldBack || earlier->item.attempts > 0;
            isStalled |= earlier->item.attempts >= attemptsUntilStuck;
            asks |= isStalled && earlier->isStuckHere;
            if (earlier->state() == State::failed) {
                enter(earlier, State::waiting);
                earlier->due = {};
            }
        }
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
                tellsProgress_ = false;
                const int waiting = int(entries_.size()) - stopped();
                if (waiting == 0)
                    arrived_ = 0;
                news["progress"] = waiting ? arrived_ / double(arrived_ + waiting) : 1.0;
            }
            JobManager::announce(L"jobManager.progressBar", news);
        },
        "Upload progress");
}

static std::vector<QueueItem> itemsOf(auto&& entries) {
    std::vector<QueueItem> items;
    for (const auto& entry : entries)
        items.push_back(entry->item);
    return items;
}

std::vector<QueueItem> UploadQueue::items() const {
    std::lock_guard lock(mutex_);
    return itemsOf(entries_);
}

std::vector<QueueItem> UploadQueue::itemsInto(const HString& folderUrn) const {
    std::lock_guard lock(mutex_);
    return itemsOf(all<ByFolder>(folderUrn));
}

std::vector<QueueItem> UploadQueue::saves() const {
    std::lock_guard lock(mutex_);
    return itemsOf(entries_ | std::views::filter([](const Found& entry) { return !entry->isImport; }));
}

std::vector<QueueItem> UploadQueue::items(const Path& fileOrLineage) const {
    const HString& key = fileOrLineage.native();
    std::lock_guard lock(mutex_);
    const auto ofDesign = all<ByLineage>(key);
    return ofDesign.empty() ? itemsOf(all<ByFile>(key)) : itemsOf(ofDesign);
}

bool UploadQueue::has(const HString& lineageUrn) const {
    std::lock_guard lock(mutex_);
    return !all<ByLineage>(lineageUrn).empty();
}

bool UploadQueue::hasSave(const HString& lineageUrn) const {
    std::lock_guard lock(mutex_);
    return !std::ranges::all_of(all<ByLineage>(lineageUrn), &Entry::isImport);
}

bool UploadQueue::isBeingConverted(const HString& lineageUrn) const {
    std::lock_guard lock(mutex_);
    return std::ranges::any_of(all<ByConverted>(lineageUrn),
                               [](const Found& entry) { return entry->state() != State::failed; });
}

int UploadQueue::size() const {
    std::lock_guard lock(mutex_);
    return int(entries_.size());
}

bool UploadQueue::hasUploads() const {
    std::lock_guard lock(mutex_);
    return int(entries_.size()) > stopped();
}

std::vector<std::shared_ptr<UploadJob>> UploadQueue::jobs() const {
    std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<UploadJob>> result;
    for (const auto& entry : entries_) {
        // The later saves of a design wait for its first one.
        const State state = all<ByLineage>(entry->lineage()).front()->state();
        if (state != State::heldBack && state != State::asking && state != State::failed)
            result.push_back(entry->job);
    }
    return result;
}

bool UploadQueue::canMove() const {
    return !paused_ && !userId_.empty() && OfflineFileCache::get()->isOnline();
}

bool UploadQueue::isMoving() const {
    std::lock_guard lock(mutex_);
    const auto isAny = [this](State state) { return !all<ByState>(state).empty(); };
    return isAny(State::running) || isAny(State::handedOver) || isAny(State::asking) ||
           (canMove() && std::ranges::any_of(all<ByState>(State::waiting),
                                             [this](const Found& entry) { return isFirst(*entry); }));
}

bool UploadQueue::isMoving(const Path& fileOrLineage) const {
    const HString& key = fileOrLineage.native();
    std::lock_guard lock(mutex_);
    const auto ofFile = all<ByFile>(key);
    const auto ofDesign = all<ByLineage>(ofFile.empty() ? key : ofFile.front()->lineage());
    if (ofDesign.empty())
        return false;
    const State state = ofDesign.front()->state();
    return state == State::waiting ? canMove() : state != State::heldBack && state != State::failed;
}

bool UploadQueue::isFirst(const Entry& entry) const {
    return all<ByLineage>(entry.lineage()).front().get() == &entry;
}

int UploadQueue::stopped() const {
    std::ptrdiff_t count = 0;
    for (const State state : {State::heldBack, State::failed}) {
        for (const Found& entry : all<ByState>(state))
            count += std::ranges::distance(all<ByLineage>(entry->lineage()));
    }
    return int(count);
}

void UploadQueue::noteLater(const Entry& entry, const std::function<void(const JSONRef&)>& news) const {
    std::vector<std::shared_ptr<UploadJob>> jobs;
    {
        std::lock_guard lock(mutex_);
        for (const Found& each : all<ByLineage>(entry.lineage())) {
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
    entries_.modify(entries_.find(entry->id()), [state](const Found& each) { each->item.state = state; });
}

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
        cancelled_.insert(id);
    }
    left(*entry, !isKept);
    if (!entry->isImport)
        withdrawNames(entry->lineage(), id);
    return {};
}

bool UploadQueue::wasCancelled(const HString& id) const {
    std::lock_guard lock(mutex_);
    return cancelled_.contains(id);
}

void UploadQueue::withdrawNames(const HString& component, const HString& cancelled) {
    LocalService& service = *LocalService::get();
    const auto isWithout = [&](const Store::Version& version) {
        const JSONNode properties(version.properties);
        return properties["shown"][component].asHString() == cancelled;
    };
    std::set<HString> seen{component};
    for (std::vector<HString> next{component}; !next.empty();) {
        const HString item = next.back();
        next.pop_back();
        for (const Store::Reference& reference : service.usedBy(item)) {
            const HString user = Store::lineageOfVersion(reference.fromVersionId);
            if (seen.insert(user).second)
                next.push_back(user);
        }
        for (const Store::Version& version : service.milestones(item) | std::views::filter(isWithout)) {
            Status outcome = service.setMilestone(version.id, {}, {});
            if (outcome.isOk())
                outcome.addError(
                    (boost::wformat(StringTable::getLocalizedString(
                         "KsData", "NameWithdrawn",
                         "The name \"%1%\" was removed, since the changes to %2% were not uploaded. "
                         "Save the design, and create the version again.")) %
                     ToIString(version.milestone) % DesignStates::get()->ask(component).name)
                        .str());
            VersionPluginsService::reportCreation(item, version.milestone, outcome);
        }
    }
}

void UploadQueue::left(const Entry& entry, bool isListed) {
    const auto& job = entry.job;
    if (job->description().exists("waitReason"))
        UploadNews::waitsNoLonger(entry.item);
    if (!job->complete()) {
        job->update([](const JSONRef& job) {
            job["status"] = "cancelled";
            job["onlineSave"] = false;
        });
    }
    if (!isListed)
        JobManager::Manager::get()->remove(job->persistentId());
    CloudFileStoreEvent event = UploadNews::eventOf(entry.item);
    CloudFileStoreEventSource::get()->fireUploadCanceled(event);
    announceProgress();
}

void UploadQueue::drop(const Found& entry) {
    {
        std::lock_guard lock(mutex_);
        QueuedFiles::remove(entry->item);
        // The user may have signed out meanwhile.
        if (find(entry->id()) == entry)
            entries_.erase(entry->id());
    }
    left(*entry, false);
}

bool UploadQueue::cancelRefused(const Path& file) {
    const std::vector<QueueItem> saves = items(file);
    if (std::ranges::count(saves, State::failed, &QueueItem::state) == 0)
        return false;
    for (const QueueItem& save : saves)
        cancel(save.id);
    return true;
}

/// Starts no more uploads, and waits up to `patience` until the running ones have ended. Running imports are
/// cancelled and start again after `resume`.
void UploadQueue::pause(std::chrono::milliseconds patience) {
    std::unique_lock lock(mutex_);
    paused_ = true;
    for (const auto& entry : entries_) {
        if (entry->progress)
            entry->progress->cancel();
    }
    changed_.wait_for(lock, patience, [this] { return busy_ == 0; });
}

void UploadQueue::resume() {
    {
        std::lock_guard lock(mutex_);
        paused_ = false;
    }
    hurry();
}

void UploadQueue::onlineStatusChanged(OnlineStatusChangeEvent& event) {
    std::vector<Found> waiting;
    if (event.to() == OnlineState::eOffline) {
        std::lock_guard lock(mutex_);
        waiting.assign(entries_.begin(), entries_.end());
    }
    for (const Found& entry : waiting) {
        if (entry->job->onlineSave())
            entry->job->update([](const JSONRef& job) { job["onlineSave"] = false; });
    }
    hurry();
}

void UploadQueue::serviceChangedOnAnyThread(LocalServiceEvent& event) {
    const bool holds = event.kind == LocalServiceEvent::reservation || event.kind == LocalServiceEvent::lock;
    if (holds && event.action == LocalServiceEvent::removed)
        hurry();
}

void UploadQueue::hurry() {
    {
        std::lock_guard lock(mutex_);
        ++releases_;
        for (const Found& entry : entries_) {
            entry->due = {};
            if (entry->state() == State::heldBack)
                enter(entry, State::waiting);
        }
    }
    changed_.notify_all();
}

UploadQueue::Found UploadQueue::next(bool imports) const {
    if (!canMove())
        return nullptr;
    const auto waiting = all<ByState>(State::waiting, imports);
    // The versions of a design must be uploaded in the order in which they were saved.
    const auto found = std::ranges::find_if(waiting, [&](const Found& entry) {
        return entry->due <= std::chrono::steady_clock::now() && isFirst(*entry);
    });
    return found == waiting.end() ? nullptr : *found;
}

void UploadQueue::start(bool imports) {
    if (std::thread& thread = imports ? imports_ : saves_; !thread.joinable())
        thread = std::thread([this, imports] { run(imports); });
}

void UploadQueue::run(bool imports) {
    // A thousand small files may be imported in seconds. The window shows their arrival in groups.
    std::optional<Unhurried> inGroups;
    if (imports)
        inGroups.emplace();
    while (true) {
        Found entry;
        QueueItem item;
        HString userId;
        int releases = 0;
        {
            std::unique_lock lock(mutex_);
            while (!(entry = next(imports)))
                changed_.wait_for(lock, 500ms);
            enter(entry, State::running);
            item = entry->item;
            userId = userId_;
            releases = releases_;
            ++busy_;
        }
        const QScopeGuard done([this] {
            std::lock_guard lock(mutex_);
            --busy_;
            changed_.notify_all();
        });
        // The job list shows a save as running from now on. Most imports end before the user could see this,
        // so `import` updates the list only after a moment. But if the list says that an import was stopped,
        // it is updated now. After an upload that was stopped, the later saves can move too.
        const auto moves = [isStuck = item.attempts >= attemptsUntilStuck](const char* status) {
            return [=](const JSONRef& job) {
                job["status"] = status;
                job["stuck"] = isStuck;
                if (job.exists("reservedState"))
                    job["reservedState"] = int(notReserved);
            };
        };
        const JSONNode shown = entry->job->description();
        const bool wasStopped =
            entry->job->complete() || shown.exists("reservedState") || shown["stuck"].asBool();
        if (wasStopped)
            noteLater(*entry, moves("waiting"));
        if (!imports || wasStopped)
            note(*entry->job, moves("uploading"));
        HString versionUrn;
        const LocalServiceActor actor(userId);
        bool isDropped = false;
        Status status = LocalService::get()->answer("upload");
        // From here on, the save can't be cancelled. Otherwise `mend` could restore the file that the
        // cancellation has just removed.
        if (status.isOk() && !imports)
            status = handOver(item);
        if (status.isOk() && !imports)
            status = QueuedFiles::mend(item);
        if (status.isOk() && !imports) {
            review();
            item.name = followRename(*entry);
            isDropped = isNeedless(item, baseOf(item));
            if (const IString person = isDropped ? IString() : converterOf(item); !person.empty()) {
                entry->job->update(std::bind_front(describeConversion, item.name, person));
                item = asSeparateCopy(item);
            }
        }
        if (status.isOk() && !isDropped)
            status = imports ? import(*entry, item, userId, versionUrn) : upload(*entry, item, versionUrn);
        if (isDropped || (status.isError() && isNeedless(item, status)))
            drop(entry);
        else if (status.isOk())
            finished(entry->job, item, versionUrn);
        else if (status.matchingError("RESERVED"))
            holdBack(item, status, releases);
        else if (endsUpload(item, status))
            giveUp(item, status);
        else
            refused(item, status);
    }
}

int UploadQueue::baseOf(const QueueItem& save) const {
    return CloudService::baseOf(save, cache_.byPath(save.localPath).value_or(CloudFile()).versionNumber);
}

/// Before the first upload, checks all saves from offline work for changes that were made elsewhere, so that
/// the user gets only one notice.
void UploadQueue::review() {
    std::vector<Found> fresh;
    {
        std::lock_guard lock(mutex_);
        for (auto entry = entries_.upper_bound(reviewed_); entry != entries_.end(); ++entry) {
            reviewed_ = (*entry)->id();
            if ((*entry)->item.arguments["savedOffline"].asBool())
                fresh.push_back(*entry);
        }
    }
    std::vector<std::pair<std::shared_ptr<UploadJob>, std::function<void(const JSONRef&)>>> news;
    for (const Found& entry : fresh) {
        const IString name = followRename(*entry);
        const int base = baseOf(entry->item);
        if (isNeedless(entry->item, base))
            continue;
        if (const IString person = converterOf(entry->item); !person.empty()) {
            news.emplace_back(entry->job, std::bind_front(describeConversion, name, person));
        } else if (const auto passed = passedVersions(entry->item, entry->lineage(), base);
                   passed.newest > 0) {
            news.emplace_back(entry->job, [name, passed](const JSONRef& job) {
                job["saveAsLatest"]["name"] = name;
                job["saveAsLatest"]["version"] = passed.newest;
                job["saveAsLatest"]["isOwn"] = passed.areOwn;
            });
        }
    }
    // The jobs are updated together at the end. During the slow checks, each update would cause a separate
    // notice.
    for (const auto& [job, describe] : news)
        job->update(describe);
}

IString UploadQueue::followRename(Entry& entry) {
    const DesignState design = DesignStates::inService(entry.lineage());
    // If another user has converted the design, the configured design has its name now.
    const IString& name = design.has(DesignState::configuration) ? design.configuredDesign : design.name;
    if (!name.empty() && name != entry.item.name) {
        std::unique_lock lock(mutex_);
        // The user may have cancelled the upload meanwhile.
        if (find(entry.id()).get() != &entry)
            return name;
        entry.item.name = name;
        const IString file = entry.item.fileName();
        lock.unlock();
        entry.job->update([&](const JSONRef& job) { job["name"] = file; });
    }
    return entry.item.name;
}

Status UploadQueue::handOver(const QueueItem& item) {
    // If the user has gone offline meanwhile, this upload waits like the others.
    if (const Status status = CloudBrowser::requireOnline(); status.isError())
        return status;
    std::lock_guard lock(mutex_);
    const Found entry = find(item.id);
    if (!entry)
        return LongWork::cancelled();
    enter(entry, State::handedOver);
    return {};
}

Status UploadQueue::import(Entry& entry, const QueueItem& item, const HString& userId, HString& versionUrn) {
    QueuedImport files(item);
    const auto watch = [&](Progress* progress) {
        std::lock_guard lock(mutex_);
        entry.progress = progress;
        if (progress && paused_)
            progress->cancel();
    };
    // After a cancellation a thread's progress stays cancelled, so each import runs on its own thread.
    auto prepared = std::async(std::launch::async, [&] {
        const LocalServiceActor actor(userId);
        watch(&Progress::current());
        Status status;
        try {
            status = files.prepare();
        } catch (const std::exception& error) {
            status.addError(ToIString(error.what()));
        }
        watch(nullptr);
        return Progress::current().isCancelled() ? LongWork::cancelled() : status;
    });
    while (prepared.wait_for(250ms) != std::future_status::ready) {
        std::unique_lock lock(mutex_);
        const double done = entry.progress ? entry.progress->done() : -1;
        lock.unlock();
        note(*entry.job, [&](const JSONRef& job) {
            job["status"] = "uploading";
            job["progress"] = int(done * 100);
            job["showIndeterminateProgressBar"] = done < 0;
        });
    }
    const Status read = prepared.get();
    if (read.isError())
        return LongWork::wasCancelled(read) ? read : StatusCode::makeError(read.toString(), "IMPORT");

    Store::Version created;
    const auto known = item.target == QueueItem::Target::newVersion
                           ? LocalService::get()->item(item.lineageUrn)
                           : std::nullopt;
    Status status = handOver(item);
    if (status.isError())
        return status;
    constexpr int onTheService = 1;
    entry.job->steps({{.state = onTheService}});
    status = files.store(created);
    versionUrn = created.id;
    if (status.isOk() && known && known->trashed)
        UploadNews::broughtBack(item);
    // An earlier upload of the user may have arrived in between, which he has replaced knowingly.
    if (status.isOk() && known &&
        !passedVersions(item, item.lineageUrn, item.arguments["base"].asInt(), created.number).areOwn)
        UploadNews::passedOthers(item);
    if (const HString name = status.isOk() ? files.otherName() : ""; !name.empty())
        entry.job->update([&](const JSONRef& job) { job["storedName"] = name; });
    if (status.isOk() && (read.isWarning() || files.isUntranslated())) {
        entry.job->update([&](const JSONRef& job) {
            job[files.isUntranslated() ? "notTranslated" : "hasWarning"] = true;
            job["workerLog"] = read.toString();
        });
    }
    return status;
}

Status UploadQueue::upload(const Entry& entry, const QueueItem& item, HString& versionUrn) {
    auto* service = LocalService::get();
    const JSONNode& arguments = item.arguments;
    const auto known = service->item(item.lineageUrn);
    Store::NewVersion version = versionOf(item);
    // Only a new design gets its name from the queue. An existing one may have been renamed.
    if (!known)
        version.name = ToHString(item.name);
    const TemporaryFile copy(item.extension), linked(item.extension);
    if (const HString original = arguments["copyOf"].asHString(); !original.empty())
        makeOwnDesign(version, original, copy.path());
    const bool followsCopies = followSeparateCopies(version, linked.path());

    Store::Version created;
    std::map<HString, HString> members;
    for (const JSONRef& member : arguments["members"].children())
        members[member.name()] = member.asHString();
    const auto converted = cache_.byId(arguments["converts"].asHString());
    const bool passesOthers =
        !known && converted && converterOf(item).empty() &&
        passedVersions(item, converted->lineageUrn, converted->versionNumber).newest > 0;
    Store::DesignVersion whole(version, arguments["converts"].asHString(), members);
    Status status = whole.prepare();
    if (status.isOk())
        status = whole.store(item.parentFolderUrn, created);
    if (status.isError())
        return status;
    versionUrn = created.id;
    if (arguments["recent"].asBool())
        service->addRecent(item.lineageUrn);
    // The upload has taken the design out of the trash. When saving online, the user was asked about this
    // before.
    if (known && known->trashed && arguments["savedOffline"].asBool())
        UploadNews::broughtBack(item);
    // The user may already have been told about newer versions before the upload.
    const int told = entry.job->description()["saveAsLatest"]["version"].asInt();
    if (passedVersions(item, item.lineageUrn, std::max(baseOf(item), told), created.number).newest > 0)
        UploadNews::passedOthers(item);
    if (passesOthers)
        UploadNews::convertedPassingOthers(item);
    if (const HString milestone = arguments["milestoneName"].asHString(); !milestone.empty()) {
        const Status marked =
            service->setMilestone(created.id, milestone, arguments["milestoneDescription"].asHString());
        if (marked.isError() || arguments["createVersionAction"].asHString() == item.lineageUrn)
            VersionPluginsService::reportCreation(item.lineageUrn, milestone, marked);
        for (const JSONRef& component : arguments["properties"]["shown"].children()) {
            if (wasCancelled(component.asHString()))
                withdrawNames(component.name(), component.asHString());
        }
    }
    // An open document then lacks the new links, so it isn't the newest version any more.
    if (HString cached;
        followsCopies && Store::hashFile(item.localPath, cached).isOk() && cached == item.content)
        copyFile(service->content(created.id), item.localPath);
    const auto arrived = service->item(created.itemId);
    // A new design gets another name if somebody else has used its name in the meantime.
    if (arrived && !known)
        entry.job->update(
            [&](const JSONRef& job) { job["name"] = fileNameOf(ToIString(arrived->name), item.extension); });
    cache_.change(item.localPath, [&](CloudFile& file) {
        file.id = file.lineageUrn = item.lineageUrn;
        file.versionUrn = created.id;
        file.versionNumber = created.number;
        file.content = created.content;
        if (arrived)
            followItem(file, *arrived);
    });
    return {};
}

void UploadQueue::finished(std::shared_ptr<UploadJob> job, const QueueItem& item, const HString& versionUrn) {
    bool isOfThisSession = false;
    {
        std::lock_guard lock(mutex_);
        QueuedFiles::remove(item);
        if (const Found entry = find(item.id))
            job = entry->job;
        isOfThisSession = entries_.erase(item.id) > 0;
    }
    job->update([&](const JSONRef& job) {
        if (job.exists("newDesignFromLocalWithCloud")) {
            job["fileUri"] = item.lineageUrn;
            job["versionedFileAndLineage"] = versionUrn;
        }
        job["status"] = "complete";
        job["progress"] = 100;
        job["canCancel"] = false;
        job["showIndeterminateProgressBar"] = false;
    });
    if (!isOfThisSession)
        return;
    changed_.notify_all();
    // This save contains the changes of earlier ones that were cancelled while it was waiting.
    if (isSavedDesign(item))
        forgetCancelledSaves(item.lineageUrn, item.id);
    if (job->description().exists("waitReason"))
        UploadNews::waitsNoLonger(item);
    if (item.arguments["isArchive"].asBool() || item.arguments["isArchiveRoot"].asBool())
        UploadNews::importArrived(item);
    CloudFileStoreEvent event = UploadNews::eventOf(item);
    event.versionUri = ToIString(versionUrn);
    event.objectUrl = versionUrn;
    CloudFileStoreEventSource::get()->fireFileUploaded(event);
    announceProgress(1);
    if (item.extension == "zip")
        UploadNews::reportProgress(item, CloudBrowser::Browser::kComplete);
}

void UploadQueue::giveUp(const QueueItem& item, const Status& status) {
    Found entry;
    {
        std::lock_guard lock(mutex_);
        entry = find(item.id);
        if (!entry)
            return;
        enter(entry, State::running);
    }
    appLog(LogType::warning, L"The upload of \"" + item.name + L"\" failed: " + status.toString());
    entry->job->update([&](const JSONRef& job) {
        job["status"] = "failed";
        job["canCancel"] = false;
        job["workerLog"] = status.toString();
    });
    isImport(item) ? UploadNews::importFailed(item, status) : UploadNews::isLost(item, status);
    cancel(item.id);
    if (!isImport(item) && !hasSave(item.lineageUrn))
        Application::get()->tasks()->add([item] { markUnsaved(item); }, "Lost save");
    UploadNews::reportProgress(item, CloudBrowser::Browser::kFailed);
}

void UploadQueue::holdBack(const QueueItem& item, const Status& status, int releases) {
    Found entry;
    {
        std::lock_guard lock(mutex_);
        entry = find(item.id);
        if (!entry)
            return;
        // If the design was released after the service had refused the upload, it is tried again at once.
        enter(entry, releases == releases_ ? State::heldBack : State::waiting);
    }
    bool isNews = false;
    note(*entry->job, [&](const JSONRef& job) {
        isNews = !job.exists("waitReason");
        job["status"] = "waiting";
        job["onlineSave"] = false;
        job["reservedState"] = int(reservedByOther);
        job["waitReason"] = status.toString();
    });
    noteLater(*entry, [](const JSONRef& job) {
        job["onlineSave"] = false;
        job["reservedState"] = int(reservedByOther);
    });
    announceProgress();
    if (isNews)
        UploadNews::waitsForOthers(item, status);
}

void UploadQueue::refused(const QueueItem& item, const Status& status) {
    // For a saved design, the user is asked to save it elsewhere. He can't do that with an import.
    const bool again = isPassing(status), isSave = isSavedDesign(item);
    const bool asks = isSave && isRefusedByPlace(status);
    Found entry;
    int attempts = 0;
    {
        std::lock_guard lock(mutex_);
        entry = find(item.id);
        if (!entry)
            return;
        // It is no failed attempt if the user has gone offline.
        attempts = entry->item.attempts += !status.matchingError(Network::EC::eOfflineState);
        entry->isStuckHere = status.matchingError("FILE") || status.matchingError("DISK_FULL");
        enter(entry, again ? State::waiting : asks ? State::asking : State::failed);
        entry->due = std::chrono::steady_clock::now() + std::min(60s, 1s * (1 << std::min(attempts, 6)));
    }
    appLog(LogType::warning, L"The upload of \"" + item.name + L"\" has to wait: " + status.toString());
    IString reason = status.toString();
    // The user may read this much later, when the reason no longer applies.
    if (!again && isSave)
        reason = L"ADDVERSIONFAILED " + reason + L" " +
                 StringTable::getLocalizedString("KsData", "UploadRefusedSaveAgain",
                                                 "Once this is solved, save the design again.");
    const auto tell = [&](const JSONRef& job) {
        job["status"] = again ? "waiting" : "failed";
        job["onlineSave"] = false;
        job["stuck"] = again && attempts >= attemptsUntilStuck;
        job["workerLog"] = reason;
    };
    bool wasHeldBack = false;
    note(*entry->job, [&](const JSONRef& job) {
        wasHeldBack = job.remove("waitReason");
        tell(job);
    });
    noteLater(*entry, tell);
    if (wasHeldBack)
        UploadNews::waitsNoLonger(item);
    if (again && attempts == attemptsUntilStuck)
        UploadNews::isStuck(item, status);
    if (again)
        return;
    Application::get()->tasks()->add(LambdaTask::make(
        [this, entry, isSave, asks] {
            // Waits until no modal dialog is open. That dialog may explain why the project is gone, or ask
            // about other changes to the design. Also waits until the design of the former question is saved.
            if (isSave && (isSettling_ || QGuiApplication::modalWindow()))
                return false;
            const QScopedValueRollback settling(isSettling_, true);
            settle(entry, asks);
            return true;
        },
        "Refused design"));
    if (asks)
        return;
    UploadNews::isRefused(item, status);
}

/// Called after a refused upload: marks the open design as changed, and updates the lists of files. With
/// `asks`, also asks the user to save the design elsewhere. The file stays in the queue until then, since it
/// may be the only copy.
void UploadQueue::settle(const Found& entry, bool asks) {
    QueueItem item;
    // Whether the design's last save was made offline, which decides about the dialog below. `entry` may be
    // an earlier save, whose upload was started again by the last one.
    bool savedOffline = false;
    {
        std::lock_guard lock(mutex_);
        // The upload was cancelled, or was started again, for example after signing in. Then the new attempt
        // reports its own result.
        if (find(entry->id()) != entry || entry->state() != (asks ? State::asking : State::failed))
            return;
        enter(entry, State::failed);
        item = entry->item;
        savedOffline = all<ByLineage>(item.lineageUrn).back()->item.arguments["savedOffline"].asBool();
    }
    UploadNews::reportProgress(item, CloudBrowser::Browser::kFailed);
    announceProgress();
    if (isSavedDesign(item))
        unsentSaves().try_emplace(item.localPath, Unsent::interrupted);
    markUnsaved(item);
    if (!asks)
        return;
    // This dialog is about missing permissions. It would be wrong if the project or folder was deleted or
    // archived.
    const bool isPlaceOpen =
        LocalService::get()->folder(item.parentFolderUrn) &&
        DesignStates::ofPlace(item.projectId, item.parentFolderUrn).main() >= DesignState::noProjectAccess;
    if (item.target == QueueItem::Target::newItem && savedOffline && isPlaceOpen) {
        CloudBrowser::Aggregator::get()->getUIHelperInterface()->openUploadAbortedNewDocumentDialog(
            ToIString(item.localPath));
    } else {
        offerSaveAs(item);
    }
}

}  // namespace Ks::CloudService
