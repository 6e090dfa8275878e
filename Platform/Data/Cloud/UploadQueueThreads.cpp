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
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Cloud/UploadNews.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"

#include <QtCore/QScopeGuard>
#include <QtCore/QScopedValueRollback>
#include <QtGui/QGuiApplication>

#include <future>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace Ks::CloudService {

namespace {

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
        if (isDropped || status.matchingError("NEEDLESS") || (status.isError() && isNeedless(item, status)))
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
        status = whole.takeFiles(item.parentFolderUrn);
    const int base = baseOf(item);
    if (status.isOk())
        status = service->atomically([&]() -> Status {
            // Somebody else may have saved, deleted or converted the design while its files were taken.
            if (isNeedless(item, base))
                return StatusCode::makeError(L"The upload isn't needed.", "NEEDLESS");
            // The next attempt makes a separate copy.
            if (known && !converterOf(item).empty())
                return StatusCode::makeError(L"The design was converted meanwhile.", "CONVERTED");
            return whole.store(item.parentFolderUrn, created);
        });
    if (status.isError())
        return status;
    versionUrn = created.id;
    if (arguments.exists("copyOf"))
        cache_.change(entry.item.localPath, [&](CloudFile& original) {
            original.openArguments["copied"][original.versionUrn] = created.id;
        });
    if (arguments["recent"].asBool())
        service->addRecent(item.lineageUrn);
    // The upload has taken the design out of the trash. The user was asked if it was there before the save.
    if (known && known->trashed && !arguments["bringsBack"].asBool())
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
            if (wasCancelled(component.asHString(), component.name()))
                withdrawMilestones(component.name(), component.asHString());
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
