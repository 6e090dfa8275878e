#include "Platform/Data/Cloud/UnsentSaves.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"

#include <fstream>

namespace fs = std::filesystem;

namespace Ks::CloudService {

std::map<fs::path, Unsent>& unsentSaves() {
    static auto* const saves = new std::map<fs::path, Unsent>;
    return *saves;
}

fs::path unsentMark(const fs::path& file) {
    return file.parent_path() / ".unsent";
}

/// Returns the path of a mark beside a save in the upload queue. The mark exists if an earlier version or an
/// import has replaced this save in the cached file, so that later saves don't contain it.
static fs::path replacedMark(const QueueItem& save) {
    return save.uploadPath.parent_path() / "replaced";
}

/// For documents that were marked as changed by their unsent save: their states after that.
static std::map<std::uint32_t, StepOrder::State> changedBySave;

void markUnsaved(Document& document) {
    const bool isAsSaved = !document.isDirty();
    document.markDirty(false);
    if (isAsSaved)
        changedBySave[document.sessionWideID()] = StepOrder::stateOf(document);
}

void markUnsaved(const QueueItem& save) {
    if (Document* const unsaved = DocumentMgr::get()->document(save.localPath)) {
        markUnsaved(*unsaved);
        // Others may have newer versions, which this save would have passed.
        unsaved->isCloudTipVersion(EarlierVersions::isLatest(*unsaved));
    }
}

bool hasOnlySavedWork(const Document& document) {
    const auto marked = changedBySave.find(document.sessionWideID());
    return !document.isDirty() ||
           (marked != changedBySave.end() && marked->second == StepOrder::stateOf(document) &&
            !document.replacesOtherWork());
}

void markSavedAgain(const fs::path& file) {
    // A later save may have been cancelled.
    if (const auto cached = CloudFileStore::get()->fileByPath(file); cached && neverArrived(*cached))
        return;
    unsentSaves().erase(file);
    if (Document* const saved = DocumentMgr::get()->document(file); saved && hasOnlySavedWork(*saved))
        saved->clearChange();
}

bool isRefused(const fs::path& file) {
    return unsentSaves().contains(file) &&
           std::ranges::count(CloudFileStore::get()->queuedFiles(file), QueueItem::State::failed,
                              &QueueItem::state) > 0;
}

bool isOnlyHere(const fs::path& file) {
    std::error_code ignored;
    return isRefused(file) || (unsentSaves().contains(file) && fs::exists(unsentMark(file), ignored));
}

bool isGivenUp(const fs::path& file) {
    const auto unsent = unsentSaves().find(file);
    return unsent != unsentSaves().end() && unsent->second == Unsent::unwanted;
}

bool isUsed(const HString& lineageUrn, const std::vector<Document*>& closing) {
    if (!LocalService::get()->usedBy(lineageUrn).empty())
        return true;
    const IString lineage = ToIString(lineageUrn);
    const auto isIt = [&](const LinkInfo& link) { return link.lineageId() == lineage; };
    const auto contains = [&](const fs::path& file) {
        return std::ranges::any_of(DesignFile::readLinks(ToIString(file)),
                                   [&](const auto& link) { return isIt(*link); });
    };
    const auto* const documents = DocumentMgr::get();
    const auto isDiscarded = [&](const fs::path& file) {
        return isGivenUp(file) || std::ranges::count(closing, documents->document(file)) > 0;
    };
    const auto* const store = CloudFileStore::get();
    for (const QueueItem& save : store->queuedSaves()) {
        const bool stays = !isRefused(save.localPath) || !isDiscarded(save.localPath);
        if (stays && contains(save.uploadPath))
            return true;
    }
    for (const CloudFile& file : store->files()) {
        std::error_code ignored;
        if (!isDiscarded(file.localPath) && fs::exists(unsentMark(file.localPath), ignored) &&
            contains(file.localPath))
            return true;
    }
    for (int i = 0; i < documents->documents(); ++i) {
        Document* const design = documents->document(i);
        if (design->openedForReference() || std::ranges::count(closing, design) > 0)
            continue;
        std::vector<Document*> holders = Utility::getTopologicallySortedChildren(design);
        holders.push_back(design);
        for (const Document* holder : holders) {
            if (std::ranges::any_of(holder->linkMgr()->allLinkInfos(),
                                    [&](const auto& each) { return isIt(*each.second); }))
                return true;
        }
    }
    return false;
}

void giveUpUnsentSave(const fs::path& file) {
    auto* const store = CloudFileStore::get();
    const auto record = store->fileByPath(file);
    if (unsentSaves().erase(file) == 0 || !record)
        return;
    fs::path before = record->isReady() ? LocalService::get()->content(record->versionUrn) : fs::path();
    if (const auto waiting = store->queuedFiles(file); !waiting.empty())
        before = waiting.back().uploadPath;
    // There is no earlier content for a new design.
    if (before.empty() && !record->isReady())
        return;
    // The file is linked, since that works even on a full disk, which may be why the save has failed.
    const bool isRestored = shareFile(before, file).isOk();
    std::error_code ignored;
    // The thumbnail belongs to the discarded save. The service has the one of the stored version.
    fs::remove(fs::path(file).replace_extension("png"), ignored);
    // The mark is removed last. If the program is killed before, the design still counts as changed.
    fs::remove(unsentMark(file), ignored);
    if (isRestored)
        return SharedFiles::get()->separate(before);
    // Removes the file, so that the design is downloaded when it is opened again.
    fs::remove(file, ignored);
    store->removeFromCache(record->lineageUrn);
}

void forgetAnswer(const std::vector<Document*>& lost) {
    for (const Document* each : lost) {
        if (const fs::path file = toPath(each->path()); isGivenUp(file))
            unsentSaves()[file] = Unsent::interrupted;
    }
}

void giveUpWhenClosed(const Document& document, const std::vector<Document*>& lost) {
    // Whether the user was asked if he wants to save the design. For a recovered design he was only asked
    // about its recovery copy, and a replay asks nobody.
    const bool isDecided = !document.isRecoveredFile() && !TranscriptMgr::get()->replaying();
    for (const Document* each : lost) {
        const auto unsent = unsentSaves().find(toPath(each->path()));
        if (unsent != unsentSaves().end())
            unsent->second = isDecided ? Unsent::unwanted : Unsent::interrupted;
    }
}

bool neverArrived(const CloudFile& cached) {
    std::error_code error;
    if (!fs::exists(unsentMark(cached.localPath), error) || !fs::exists(cached.localPath, error))
        return false;
    // If the file can't be read, only the mark counts. Otherwise its content does too, since the mark remains
    // if a newer version replaces the file, or if the program is killed right after it has queued the save.
    HString content;
    if (Store::hashFile(cached.localPath, content).isError())
        return true;
    // The queue is searched first, since a save leaves it only after it has arrived. Earlier saves and
    // versions don't count: when the user goes back to an earlier state, its content can be the same.
    if (const auto waiting = CloudFileStore::get()->queuedFiles(cached.localPath); !waiting.empty())
        return waiting.back().content != content;
    return std::ranges::none_of(LocalService::get()->versions(cached.lineageUrn), [&](const auto& version) {
        return version.number >= cached.versionNumber && version.content == content;
    });
}

bool isKeptForRecovery(const CloudFile& cached) {
    return !CloudFileStore::get()->isLineageQueued(cached.lineageUrn) && !neverArrived(cached) &&
           std::ranges::count(AutoSaveController::get()->getAllRecoverFiles(), cached.lineageUrn,
                              &AutoSavedFileInfo::lineageID) > 0;
}

IString recoveryCopyOf(const CloudFile& cached, const HString& content) {
    for (const auto& [file, copy] : AutoSaveController::get()->getAutoSavedFiles()) {
        if (copy.wasSaved && !copy.isLostVersion && copy.lineageID == cached.lineageUrn &&
            DesignFile::contentOf(file) == content)
            return file;
    }
    return {};
}

/// The name that users see for a cached design. Doesn't ask the upload queue, which calls this function.
static IString shownName(const CloudFile& cached) {
    const LastKnownData whileOffline;
    const IString name = DesignStates::inService(cached.lineageUrn).name;
    return name.empty() ? cached.name : name;
}

AutoSavedFileInfo recoveryOf(const CloudFile& cached) {
    const IString name = shownName(cached);
    return {.oriSourceFile = ToIString(cached.localPath),
            .fileName = name,
            .fileNameWithExt = fileNameOf(name, cached.extension),
            .lineageID = cached.lineageUrn,
            .versionUrn = cached.versionUrn,
            .docFolderUrn = cached.parentFolderUrn,
            .docHubId = cached.hubId};
}

/// Must be called on the user-interface thread.
static void show(const NotificationInfo& notice) {
    appLog(LogType::warning, notice.message);
    if (CommandLineMgr::get()->actionInCommandLine("execute"))
        CloudFileStore::fireErrorMessage(notice.message);
    else
        NotificationStore::get()->createNotification(notice);
}

void tellOfCopies(NotificationInfo notice) {
    Application::get()->tasks()->add([notice = std::move(notice)] { show(notice); }, "Recovery copies");
}

/// Whether the open design still contains the save in this recovery copy. The next save then stores it, and a
/// question says where it is if the user closes the design without saving.
static bool isStillOpen(const fs::path& file, const IString& copy) {
    const Document* const open = DocumentMgr::get()->document(file);
    return open && open->isDirty() && open->base() == DesignFile::contentOf(copy);
}

/// Makes a recovery copy of a save in `file`, and tells the user `why` if he no longer has it open.
static Status keepAndTell(const fs::path& file, const CloudFile& cached, const IString& why) {
    NotificationInfo notice{
        .type = NotificationInfo::warning,
        .presentation = NotificationInfo::stickyToast,
        .heading = StringTable::getLocalizedString("KsData", "UnsentKeptTitle", "Changes kept for recovery"),
        .message = L"\"" + Strings::sanitizeName(shownName(cached)) + L"\" " + why};
    const Status kept = keepForRecovery(file, recoveryOf(cached), &notice.id);
    if (kept.isOk())
        Application::get()->tasks()->add(
            [notice = std::move(notice), design = cached.localPath] {
                if (!isStillOpen(design, notice.id))
                    show(notice);
            },
            "Recovery copies");
    return kept;
}

/// Removes the notice about a recovery copy when the user has opened or deleted that copy.
class CopyNotices : AutoSaveEventSite {
public:
    CopyNotices() { AutoSaveEventSource::get()->subscribe(this); }

private:
    void autoSavedRecoveryFileDeleted(AutoSaveEvent& event) override {
        NotificationStore::get()->deleteNotification(event.file);
    }
};
[[maybe_unused]] static const auto* const copyNotices = new CopyNotices;

Status keepUnsent(const CloudFile& cached, const IString& why) {
    if (!CloudFileUtility::isNativeFile(Store::mimeTypeOf(cached.extension)))
        return {};
    if (const auto waiting = CloudFileStore::get()->queuedFiles(cached.localPath); !waiting.empty())
        std::ofstream(replacedMark(waiting.back()));
    if (!neverArrived(cached))
        return {};
    const Status kept = keepAndTell(cached.localPath, cached, why);
    if (kept.isOk())
        forgetCancelledSaves(cached.lineageUrn);
    return kept;
}

/// Whether the save in the upload queue was replaced in the cached file, so that later saves don't contain
/// it. The mark alone doesn't say so: if the replacement has failed or was discarded, the cached file
/// contains the save again.
static bool isReplaced(const QueueItem& save) {
    std::error_code ignored;
    HString content;
    return fs::exists(replacedMark(save), ignored) &&
           (Store::hashFile(save.localPath, content).isError() || content != save.content);
}

void noteContained(const CloudFile& cached) {
    std::error_code ignored;
    if (const auto waiting = CloudFileStore::get()->queuedFiles(cached.localPath);
        !waiting.empty() && !isReplaced(waiting.back()))
        fs::remove(replacedMark(waiting.back()), ignored);
}

Status keepReplaced(const QueueItem& save, bool& isKept) {
    std::error_code ignored;
    const auto cached = CloudFileStore::get()->fileByPath(save.localPath);
    if (!cached || !isReplaced(save) || !fs::exists(save.uploadPath, ignored))
        return {};
    const Status kept = keepAndTell(save.uploadPath, *cached, replacedByOthers());
    isKept = kept.isOk();
    return kept;
}

Status stayOnlyHere(const QueueItem& save) {
    auto* const store = CloudFileStore::get();
    std::error_code ignored;
    const bool hasContent = fs::exists(save.uploadPath, ignored);
    // Without a record, nobody would find the cached file. It is missing if the disk was full at the sign-in,
    // or if the record of the upload is damaged.
    if (!store->isCloudFile(save.localPath))
        return hasContent ? FileUtil::failure(save.localPath, ENOENT) : Status();
    if (hasContent && !fs::exists(save.localPath, ignored)) {
        if (const Status status = shareFile(save.uploadPath, save.localPath); status.isError())
            return status;
        // The record may have been deleted with the file, so it is written again.
        store->change(save.localPath, [](const CloudFile&) {});
    }
    // Without the mark, the save would seem to be stored, and the next newer version would replace it.
    if (!std::ofstream(unsentMark(save.localPath)) && hasContent)
        return FileUtil::failure(save.localPath, errno);
    return {};
}

void forgetCancelledSaves(const HString& lineageUrn, const HString& before) {
    for (const auto& job : JobManager::Manager::get()->jobsOfType(JobManager::Job::cloudSave)) {
        if (job->isCancelled() && (before.empty() || ToHString(job->persistentId()) < before) &&
            job->description()["attachment"]["lineageUri"].asHString() == lineageUrn)
            JobManager::Manager::get()->remove(job->persistentId());
    }
}

/// Removes the rows of refused and cancelled saves from the job list.
static void forgetRows(const HString& lineageUrn) {
    for (const auto& job : JobManager::Manager::get()->jobsOfType(JobManager::Job::cloudSave)) {
        if (job->complete() && job->status() != "complete" &&
            job->description()["attachment"]["lineageUri"].asHString() == lineageUrn)
            JobManager::Manager::get()->remove(job->persistentId());
    }
}

/// The key of a cached design whose last save was stored in another design. Has the content of that save.
constexpr const char* storedElsewhere = "storedElsewhere";

void noteStoredElsewhere(const fs::path& file) {
    const auto cached = CloudFileStore::get()->fileByPath(file);
    if (!cached || cached->isReady())
        return;
    forgetRows(cached->lineageUrn);
    CloudFileStore::get()->change(file,
                                  [content = DesignFile::contentOf(ToIString(file))](CloudFile& record) {
                                      record.openArguments[storedElsewhere] = content;
                                  });
}

void forgetUnsentSaves(const CloudFile& cached) {
    // An earlier save of a new design may still be waiting for its upload.
    if (!cached.isReady() && !CloudFileStore::get()->isLineageQueued(cached.lineageUrn)) {
        if (isUsed(cached.lineageUrn))
            return;
        std::error_code ignored;
        fs::remove(cached.localPath, ignored);
        CloudFileStore::get()->removeFromCache(cached.lineageUrn);
    }
    forgetRows(cached.lineageUrn);
}

void recoverUnlisted(const CloudFile& file) {
    CloudFileStore& store = *CloudFileStore::get();
    const HString lineageUrn = file.lineageUrn;
    // Only `createItem` sets the document type. A new design without one comes from a conversion or an
    // import, and is skipped, since its source still exists. If the service has the item, the design was
    // uploaded immediately before the user signed out. A component can still be opened from its assembly,
    // unless the user can't reach it any more.
    DesignState state;
    if (file.isReady() && neverArrived(file))
        state = DesignStates::get()->ask(lineageUrn);
    const bool isOutOfReach =
        state.main() > DesignState::deletedFolder && state.main() < DesignState::notHere;
    const bool isLost = file.isReady()
                            ? state.isDeleted() || isOutOfReach || state.has(DesignState::configuration)
                            : !file.documentType.empty() && !LocalService::get()->item(lineageUrn);
    const bool isElsewhere =
        file.openArguments.exists(storedElsewhere) &&
        file.openArguments[storedElsewhere].asHString() == DesignFile::contentOf(ToIString(file.localPath));
    if (!isLost || store.isLineageQueued(lineageUrn) || (!isOutOfReach && isUsed(lineageUrn)))
        return;
    if (!isElsewhere &&
        keepForRecovery(file.localPath, {.fileName = file.name,
                                         .fileNameWithExt = file.fileName(),
                                         .lineageID = file.isReady() ? HString() : lineageUrn})
            .isError())
        return;
    std::error_code ignored;
    fs::remove(file.localPath, ignored);
    store.removeFromCache(lineageUrn);
}

IString replacedByOthers() {
    return StringTable::getLocalizedString(
        "KsData", "UnsentReplaced",
        "now has other changes, which do not contain your last ones. Yours had not reached the project, so a "
        "copy is kept on this computer: close the design, then choose Recover Documents in the File menu.");
}

}  // namespace Ks::CloudService
