#include "Platform/Data/Cloud/UploadQueue.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Unhurried.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Cloud/UploadNews.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/LocalServiceData.h"
#include "Platform/Data/Session/JobManager.h"

#include <boost/format.hpp>

#include <QtCore/QScopeGuard>
#include <QtCore/QScopedValueRollback>
#include <QtGui/QGuiApplication>
#include <QtGui/QWindow>

#include <fstream>
#include <future>
#include <set>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace Ks::CloudService {

namespace {

using State = QueueItem::State;
constexpr std::optional<State> leavesQueue;

/// What becomes of a save or an import after an error. An import ends with most errors, since the user still
/// has the file, or finds its copy in a folder for him. After all other errors, such as those of a full disk,
/// the upload is tried again.
constexpr struct {
    const char* error;
    std::optional<State> save, import;
} outcomes[] = {
    {"RESERVED", State::heldBack, State::heldBack}, {"COMPONENT", State::heldBack, State::heldBack},
    {"LOST_CONTENT", leavesQueue, leavesQueue},     {"NO_PERMISSION", State::asking, leavesQueue},
    {"NOT_FOUND", State::asking, leavesQueue},      {"INVALID_NAME", State::failed, leavesQueue},
    {"DAMAGED", State::failed, leavesQueue},        {"DATABASE_DAMAGED", State::failed, leavesQueue},
    {"LIMIT", State::failed, leavesQueue},          {"IMPORT", State::waiting, leavesQueue},
};

std::optional<State> stateAfter(const QueueItem& item, const Status& status) {
    const auto found = std::ranges::find_if(
        outcomes, [&](const auto& outcome) { return status.matchingError(outcome.error); });
    if (found == std::end(outcomes))
        return State::waiting;
    // Only a design that the user has saved himself can be saved elsewhere.
    if (!isImport(item) && found->save == State::asking && !isSavedDesign(item))
        return State::failed;
    return isImport(item) ? found->import : found->save;
}

/// Whether the user has the right to store new versions where this save belongs.
bool isPlaceOpen(const QueueItem& item) {
    const DesignState state = LocalService::get()->item(item.lineageUrn)
                                  ? DesignStates::inService(item.lineageUrn)
                                  : DesignStates::ofPlace(item.projectId, item.parentFolderUrn);
    return !state.isMissing() && !state.has(DesignState::onlyReadable);
}

/// Tells the user that the upload was refused, and lets him save the design elsewhere.
void offerSaveAs(const QueueItem& item, bool savedOffline) {
    auto* const ask = CloudBrowser::Aggregator::get()->getUIHelperInterface();
    // The dialog for new designs is about missing permissions. It would be wrong if the project or folder was
    // deleted or archived.
    const bool isPlaceOpen =
        LocalService::get()->folder(item.parentFolderUrn) &&
        DesignStates::ofPlace(item.projectId, item.parentFolderUrn).main() >= DesignState::noProjectAccess;
    // Assemblies that were refused too can only keep a new component that is saved elsewhere before them.
    const bool isComponent =
        std::ranges::any_of(CloudFileStore::get()->queuedSaves(), [&](const QueueItem& save) {
            return std::ranges::count(QueuedFiles::references(save), item.lineageUrn,
                                      &Store::Reference::toItemId);
        });
    if (item.target == QueueItem::Target::newItem && savedOffline && isPlaceOpen && !isComponent)
        return ask->openUploadAbortedNewDocumentDialog(ToIString(item.localPath));
    // The root folder still exists when the project was deleted, and has the same name.
    auto folder = LocalService::get()->folder(item.parentFolderUrn);
    while (folder && !folder->parentId.empty())
        folder = LocalService::get()->folder(folder->parentId);
    const auto project = LocalService::get()->project(item.projectId);
    const IString projectName = ToIString(folder ? folder->name : project ? project->name : HString());
    ask->showUploadPermissionDeniedDialog(
        {item.name, projectName, ToIString(item.projectId), ToIString(item.localPath)});
}

/// The values of "reservedState" in a job. They tell the job list whether the upload waits until another user
/// releases the design.
enum ReservedState { reservedByOther = 1, notReserved = 4 };

void describeConversion(const IString& name, const IString& person, const JSONRef& job) {
    job["onlineSave"] = false;
    job["converted"]["name"] = name;
    job["converted"]["by"] = person;
}

/// Notes the newer versions that an upload will replace as the latest one. The user then gets a notice.
void describePassed(const IString& name, const PassedVersions& passed, const JSONRef& job) {
    job["saveAsLatest"]["name"] = name;
    job["saveAsLatest"]["version"] = passed.newest;
    job["saveAsLatest"]["isOwn"] = passed.areOwn;
}

Status needless() {
    return StatusCode::makeError(L"The upload isn't needed.", "NEEDLESS");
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
        !drawn.empty()) {
        // The file of the former picture can be shared. This one isn't flushed here, since the service
        // flushes what it takes over.
        fs::remove(picture, error);
        if (!(std::ofstream(picture) << drawn << std::flush))
            fs::remove(picture, error);
    }
    if (fs::exists(picture, error))
        version.thumbnail = picture;
    version.references = QueuedFiles::references(item);
    return version;
}

}  // namespace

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
        {
            std::unique_lock lock(mutex_);
            while (!(entry = next(imports)))
                changed_.wait_for(lock, 500ms);
            enter(entry, State::running);
            entry->isReleased = false;
            item = entry->item;
            userId = userId_;
            ++busy_;
        }
        const QScopeGuard done([this] {
            std::lock_guard lock(mutex_);
            --busy_;
            changed_.notify_all();
        });
        showRunning(*entry);
        const LocalServiceActor actor(userId);
        TranscriptMgr::continueRun(entry->transcriptRun);
        Status status = LocalService::get()->answer("upload");
        if (status.isOk() && !imports)
            status = prepare(*entry, item);
        if (status.isOk())
            status = imports ? import(*entry, item) : upload(*entry, item);
        if (status.isError())
            failed(entry, item, status);
    }
}

void UploadQueue::showRunning(const Entry& entry) const {
    const JSONNode shown = entry.job->description();
    const bool wasStopped = entry.job->complete() || shown.exists("reservedState") || shown["stuck"].asBool();
    // Most imports end before the user could see this, so `import` updates the list only after a moment.
    if (entry.isImport && !wasStopped)
        return;
    const auto moves = [isStuck = entry.item.attempts >= attemptsUntilStuck](const char* status) {
        return [=](const JSONRef& job) {
            job["status"] = status;
            job["stuck"] = isStuck;
            if (job.exists("reservedState"))
                job["reservedState"] = int(notReserved);
        };
    };
    if (wasStopped)
        noteLater(entry, moves("waiting"));
    note(*entry.job, moves("uploading"));
}

/// Takes a save over from the user, and adapts it to what others have done with the design meanwhile.
Status UploadQueue::prepare(Entry& entry, QueueItem& save) {
    // From here on, the save can't be cancelled. Otherwise `mend` could restore the file that the
    // cancellation has just removed.
    Status status = handOver(save);
    if (status.isOk())
        status = QueuedFiles::mend(save);
    if (status.isError())
        return status;
    review();
    save.name = followRename(entry);
    if (isNeedless(save, baseOf(save)))
        return needless();
    if (const IString person = converterOf(save); !person.empty()) {
        entry.job->update(std::bind_front(describeConversion, save.name, person));
        save = asSeparateCopy(save);
    }
    return {};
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
            news.emplace_back(entry->job, std::bind_front(describePassed, name, passed));
        }
    }
    // The jobs are updated together at the end. During the slow checks, each update would cause a separate
    // notice.
    for (const auto& [job, describe] : news)
        job->update(describe);
}

void UploadQueue::reviewSavedAlong(const Entry& entry, const QueueItem& save) const {
    // The user is told about a separate copy in another notice.
    if (!save.arguments["savedOffline"].asBool() || save.arguments.exists("copyOf") || hasChanges(save) ||
        entry.job->description().exists("saveAsLatest"))
        return;
    if (const auto passed = passedVersions(save, save.lineageUrn, baseOf(save)); passed.newest > 0)
        entry.job->update(std::bind_front(describePassed, save.name, passed));
}

IString UploadQueue::followRename(Entry& entry) {
    // If another user has converted the design, the configured design has its name now.
    const IString name = UploadNews::nameInProject(entry.lineage());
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

Status UploadQueue::import(Entry& entry, const QueueItem& item) {
    QueuedImport files(item);
    const auto watch = [&](Progress* progress) {
        std::lock_guard lock(mutex_);
        entry.progress = progress;
        if (progress && paused_)
            progress->cancel();
    };
    // After a cancellation a thread's progress stays cancelled, so each import runs on its own thread.
    auto prepared = std::async(std::launch::async, [&, userId = LocalService::get()->currentUserId()] {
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
    // The user knows only his files, not their copies.
    QString told = toQString(read.toString());
    for (std::size_t i = 0; i < item.arguments["sources"].size(); ++i)
        told.replace(toQString(contentOf(item, i).string()), toQString(sourceOf(item, i).string()));
    // The queue drops this error if the user has cancelled the upload. Otherwise the end of the program or of
    // its reader has interrupted the upload, and it is tried again.
    if (LongWork::wasCancelled(read))
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsData", "UploadInterrupted", "The upload was interrupted."),
            "INTERRUPTED");
    if (read.isError())
        return StatusCode::makeError(told.toStdWString(),
                                     read.matchingError("DISK_FULL") ? "DISK_FULL" : "IMPORT");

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
    if (status.isError())
        return status;
    if (known && known->trashed)
        UploadNews::broughtBack(item);
    // An earlier upload of the user may have arrived in between, which he has replaced knowingly.
    if (known &&
        !passedVersions(item, item.lineageUrn, item.arguments["base"].asInt(), created.number).areOwn)
        UploadNews::passedOthers(item);
    if (const HString name = files.otherName(); !name.empty())
        entry.job->update([&](const JSONRef& job) { job["storedName"] = name; });
    if (read.isWarning() || files.isUntranslated()) {
        entry.job->update([&](const JSONRef& job) {
            job[files.isUntranslated() ? "notTranslated" : "hasWarning"] = true;
            job["workerLog"] = told.toStdWString();
        });
    }
    finished(entry, item, created.id);
    return {};
}

Status UploadQueue::upload(const Entry& entry, const QueueItem& item) {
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
    const Status awaited = awaitComponents(item);
    if (awaited.isOk())
        reviewSavedAlong(entry, item);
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
        status = whole.takeFiles(item.parentFolderUrn);
    const int base = baseOf(item);
    bool wasDeleted = false;
    if (status.isOk())
        status = service->atomically([&]() -> Status {
            // Somebody else may have saved, deleted or converted the design while its files were taken.
            if (isNeedless(item, base))
                return needless();
            wasDeleted = service->item(item.lineageUrn).value_or(Store::Item()).trashed;
            // The next attempt makes a separate copy.
            if (known && !converterOf(item).empty())
                return StatusCode::makeError(L"The design was converted meanwhile.", "CONVERTED");
            // The project may refuse the assembly, too. Then the user is asked about both.
            const Status stored = whole.store(item.parentFolderUrn, created);
            return stored.isOk() ? awaited : stored;
        });
    if (status.isError())
        return status;
    if (arguments.exists("copyOf")) {
        cache_.change(entry.item.localPath, [&](CloudFile& original) {
            original.openArguments["copied"][original.versionUrn] = created.id;
        });
        // Assemblies that were saved with it show the copy from now on, also offline.
        CloudFileStore::get()->downloadVersions({created.id});
        if (!known)
            UploadNews::isMissingIn(designsWithoutCopy(arguments["copyOf"].asHString()), item,
                                    ToIString(created.name));
    }
    if (arguments["recent"].asBool())
        service->addRecent(item.lineageUrn);
    // The upload has taken the design out of the trash. The user was asked if it was there before the save.
    if (wasDeleted && !arguments["bringsBack"].asBool())
        UploadNews::broughtBack(item);
    // The user may already have been told about newer versions before the upload.
    const int told = entry.job->description()["saveAsLatest"]["version"].asInt();
    if (passedVersions(item, item.lineageUrn, std::max(baseOf(item), told), created.number).newest > 0)
        UploadNews::passedOthers(item);
    if (passesOthers)
        UploadNews::convertedPassingOthers(item);
    UploadNews::lacksChanges(item, changesInOtherTeams(item));
    if (const HString milestone = arguments["milestoneName"].asHString(); !milestone.empty())
        addMilestone(item, created.id, milestone);
    // An open document then lacks the new links, so it isn't the newest version any more.
    HString cached, withFormerLinks;
    if (followsCopies && Store::hashFile(item.localPath, cached).isOk() && cached == item.content) {
        withFormerLinks = DesignFile::contentOf(ToIString(item.localPath));
        copyFile(service->content(created.id), item.localPath);
    }
    const auto arrived = service->item(created.itemId);
    // A new design gets another name if somebody else has used its name in the meantime.
    if (arrived && !known) {
        entry.job->update(
            [&](const JSONRef& job) { job["name"] = fileNameOf(ToIString(arrived->name), item.extension); });
        // A separate copy always gets another name, and has its own notice.
        if (!arguments.exists("copyOf") && arrived->name != Store::usualName(version.name))
            UploadNews::gotOtherName(item, ToIString(arrived->name));
    }
    cache_.change(item.localPath, [&](CloudFile& file) {
        file.id = file.lineageUrn = item.lineageUrn;
        file.versionUrn = created.id;
        file.versionNumber = created.number;
        file.content = created.content;
        if (!withFormerLinks.empty())
            file.openArguments["relinked"][created.id] = withFormerLinks;
        if (arrived)
            followItem(file, *arrived);
    });
    const auto saves = items(item.localPath);
    const bool hasLaterSave = !saves.empty() && saves.back().id != item.id;
    if (std::error_code ignored; hasLaterSave || fs::exists(unsentMark(item.localPath), ignored))
        keepLastVersion(version.file, item.localPath);
    else
        forgetLastVersion(item.localPath);
    finished(entry, item, created.id);
    return {};
}

Status UploadQueue::awaitComponents(const QueueItem& assembly) {
    const auto shown = assembly.arguments["properties"]["shown"].children();
    const auto isUndecided = [&](const Entry& save) {
        return save.state() == State::asking ||
               (save.state() == State::failed && save.offeredAfter >= assembly.id);
    };
    Found awaited;
    std::unique_lock lock(mutex_);
    for (const JSONRef& component : shown) {
        const Found save = find(component.asHString());
        if (save && isUndecided(*all<ByLineage>(save->lineage()).front()))
            awaited = save;
    }
    lock.unlock();
    // A refused save leaves the queue when it is known which version it has become, so this is asked last.
    const auto moved = movedDesigns();
    const HString team = teamOf(assembly.lineageUrn, assembly.parentFolderUrn);
    std::set<HString> copies;
    for (const JSONRef& component : shown) {
        const auto* const copy = findFollowed(moved, component.asHString(), team, component.name());
        if (copy && !LocalService::get()->version(copy->versionUrn()))
            copies.insert(copy->file.lineageUrn);
    }
    lock.lock();
    for (const HString& copy : copies) {
        const auto saves = all<ByLineage>(copy);
        if (!saves.empty() && (saves.front()->state() != State::failed || isUndecided(*saves.front())))
            awaited = saves.front();
    }
    if (const Found waiting = find(assembly.id))
        waiting->awaits = awaited ? awaited->lineage() : HString();
    if (!awaited)
        return {};
    const IString reason = StringTable::getLocalizedString(
        "KsData", "AssemblyAwaitsComponent",
        "It shows changes to \"%1%\", which could not be uploaded. It waits until you have saved them "
        "elsewhere.");
    return StatusCode::makeError((boost::wformat(reason) % awaited->item.name).str(), "COMPONENT");
}

void UploadQueue::releaseAssemblies(const HString& component) {
    std::lock_guard lock(mutex_);
    for (const Found& entry : entries_) {
        if (entry->awaits != component)
            continue;
        entry->isReleased = true;
        if (entry->state() == State::heldBack) {
            enter(entry, State::waiting);
            changed_.notify_all();
        }
    }
}

/// Gives the uploaded version its name. If the changes to a component that it shows were cancelled meanwhile,
/// it loses the name again.
void UploadQueue::addMilestone(const QueueItem& item, const HString& versionId, const HString& name) const {
    const Status marked = LocalService::get()->setMilestone(
        versionId, name, item.arguments["milestoneDescription"].asHString());
    if (marked.isError() || item.arguments["createVersionAction"].asHString() == item.lineageUrn)
        VersionPluginsService::reportCreation(item.lineageUrn, name, marked);
    for (const JSONRef& component : item.arguments["properties"]["shown"].children()) {
        if (wasCancelled(component.asHString(), component.name()))
            withdrawMilestones(component.name(), component.asHString());
    }
}

void UploadQueue::finished(const Entry& entry, const QueueItem& item, const HString& versionUrn) {
    auto job = entry.job;
    {
        std::lock_guard lock(mutex_);
        QueuedFiles::remove(item);
        // After another sign-in of the user, the job list shows a new job for this upload.
        if (const Found present = find(item.id))
            job = present->job;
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
    {
        std::lock_guard lock(mutex_);
        // Whoever waits for the end of the upload then asks its job how it ended.
        if (entries_.erase(item.id) == 0)
            return;
        arrivals_.push_back(item.localPath);
    }
    changed_.notify_all();
    releaseAssemblies(entry.lineage());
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

void UploadQueue::failed(const Found& entry, const QueueItem& item, const Status& status) {
    if (status.matchingError("NEEDLESS") || isNeedless(item, baseOf(item), status))
        return drop(entry, status);
    const std::optional<State> next = stateAfter(item, status);
    if (!next)
        giveUp(item, status);
    else if (next == State::heldBack)
        holdBack(item, status);
    else
        keepInQueue(item, status, *next);
}

void UploadQueue::giveUp(const QueueItem& item, const Status& reason) {
    Found entry;
    {
        std::lock_guard lock(mutex_);
        entry = find(item.id);
        if (!entry)
            return;
        // Otherwise `cancel` would refuse an upload that was handed over.
        enter(entry, State::running);
    }
    Status status = reason;
    if (isImport(item)) {
        if (const Status kept = QueuedFiles::rescueImport(item, status); kept.isError())
            return keepInQueue(item, kept, State::waiting);
        // Several files can have this name.
        const IString path = ToIString(sourceOf(item)), told = status.toString();
        if (told.find(path) == IString::npos)
            status = StatusCode::makeError(path + L": " + told);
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

void UploadQueue::holdBack(const QueueItem& item, const Status& status) {
    Found entry;
    {
        std::lock_guard lock(mutex_);
        entry = find(item.id);
        if (!entry)
            return;
        // If the design was released after the service had refused the upload, it is tried again at once.
        enter(entry, entry->isReleased ? State::waiting : State::heldBack);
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

void UploadQueue::keepInQueue(const QueueItem& item, const Status& status, State next) {
    const bool again = next == State::waiting, isSave = isSavedDesign(item);
    const bool lacksRight = !again && !isPlaceOpen(item);
    Found entry;
    int attempts = 0;
    {
        std::lock_guard lock(mutex_);
        entry = find(item.id);
        if (!entry)
            return;
        // It is no failed attempt if the user has gone offline.
        attempts = entry->item.attempts += !status.matchingError(Network::EC::eOfflineState);
        entry->lacksRight = lacksRight;
        entry->isStuckHere = status.matchingError("FILE") || status.matchingError("DISK_FULL");
        entry->due = std::chrono::steady_clock::now() + std::min(60s, 1s * (1 << std::min(attempts, 6)));
        enter(entry, next);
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
        job["trouble"] = status.toString();
        job.remove("waitReason");
    };
    note(*entry->job, tell);
    noteLater(*entry, tell);
    UploadNews::waitsNoLonger(item);
    if (again) {
        if (attempts == attemptsUntilStuck)
            UploadNews::isStuck(item, status);
        return;
    }
    Application::get()->tasks()->add(
        LambdaTask::make([this, entry, next] { return settle(entry, next); }, "Refused design"));
    if (next == State::failed)
        UploadNews::isRefused(item, status);
}

/// The refused save that the user is asked about next. Components come before their assemblies, which refer
/// to them wherever they are saved. This also holds for those that were saved later and are just being
/// uploaded.
UploadQueue::Found UploadQueue::nextQuestion() const {
    const auto isUndecided = [this](const Entry& save) {
        return save.state() == State::waiting
                   ? canMove() && save.due <= std::chrono::steady_clock::now()
                   : save.state() != State::heldBack && save.state() != State::failed;
    };
    Found next = all<ByState>(State::asking, false).front();
    // The number of steps is limited, since two designs may have contained each other in turn.
    for (std::size_t steps = entries_.size(); steps > 0; --steps) {
        const Found assembly = next;
        const QueueItem& lastSave = all<ByLineage>(assembly->lineage()).back()->item;
        for (const Store::Reference& reference : QueuedFiles::references(lastSave)) {
            const auto saves = all<ByLineage>(reference.toItemId);
            if (!saves.empty() && isUndecided(*saves.front()))
                next = saves.front();
        }
        if (next == assembly)
            break;
    }
    return next;
}

/// The progress window doesn't count, since a script or the user may be waiting there for the end of the
/// uploads, which needs the answer.
static bool isDialogOpen() {
    return std::ranges::any_of(QGuiApplication::topLevelWindows(), [](const QWindow* window) {
        return window->isVisible() && window->isModal() && !window->property("showsProgress").toBool();
    });
}

/// Called after a refused upload: marks the open design as changed, and updates the lists of files. In the
/// state `asking`, also asks the user to save the design elsewhere. The file stays in the queue until then,
/// since it may be the only copy. Returns false if this isn't possible yet.
bool UploadQueue::settle(const Found& entry, State state) {
    // Waits until no modal dialog is open. That dialog may explain why the project is gone, or ask about
    // other changes to the design. Also waits until the design of the former question is saved.
    if (isSavedDesign(entry->item) && (isSettling_ || isDialogOpen()))
        return false;
    const QScopedValueRollback settling(isSettling_, true);
    QueueItem item;
    // Whether the design's last save was made offline. `entry` may be an earlier save, whose upload was
    // started again by the last one.
    bool savedOffline = false;
    {
        std::lock_guard lock(mutex_);
        // The upload was cancelled, or was started again, for example after signing in. Then the new attempt
        // reports its own result.
        if (find(entry->id()) != entry || entry->state() != state)
            return true;
        if (state == State::asking && nextQuestion() != entry)
            return false;
        enter(entry, State::failed);
        entry->offeredAfter = state == State::asking ? (*entries_.rbegin())->id() : HString();
        item = entry->item;
        savedOffline = all<ByLineage>(item.lineageUrn).back()->item.arguments["savedOffline"].asBool();
    }
    UploadNews::reportProgress(item, CloudBrowser::Browser::kFailed);
    announceProgress();
    if (isSavedDesign(item))
        unsentSaves().try_emplace(item.localPath, Unsent::interrupted);
    markUnsaved(item);
    if (state == State::asking)
        offerSaveAs(item, savedOffline);
    else
        releaseAssemblies(entry->lineage());
    return true;
}

bool UploadQueue::uploadAgain() {
    std::vector<Found> refused;
    {
        std::lock_guard lock(mutex_);
        for (const Found& entry : all<ByState>(State::failed, false)) {
            if (canMove() && entry->lacksRight)
                refused.push_back(entry);
        }
    }
    // An open design counts as changed. If others have saved it meanwhile, its next save asks about that.
    std::erase_if(refused, [this](const Found& entry) {
        const QueueItem& save = entry->item;
        return !isPlaceOpen(save) || (DocumentMgr::get()->document(save.localPath) &&
                                      passedVersions(save, save.lineageUrn, baseOf(save)).newest > 0);
    });
    // The dialog may be about these saves.
    if (!refused.empty() && (isSettling_ || isDialogOpen()))
        return false;
    for (const Found& entry : refused) {
        {
            std::lock_guard lock(mutex_);
            if (find(entry->id()) != entry || entry->state() != State::failed)
                continue;
            entry->due = {};
            enter(entry, State::waiting);
        }
        markSavedAgain(entry->item.localPath);
    }
    changed_.notify_all();
    return true;
}

}  // namespace Ks::CloudService
