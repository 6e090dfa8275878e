/*
 * Joins the cache of designs, the upload queue and the local service behind a single
 * `CloudFileStore`. Signing in opens the cache and the queue for that user, and logging out closes
 * both; in between, many methods just pass their question to one of the two. A new design gets its
 * record and path from `createItem`, and `queueUpload` later hands the saved file to the queue.
 * Events of the service flow the other way: they bring the cached records up to date after items
 * or projects have changed.
 */
#include "Platform/Data/Cloud/CloudFileStoreData.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/LocalServiceData.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"

#include <boost/format.hpp>

#include <ranges>

namespace fs = std::filesystem;

namespace Ks {

// Created at the first call, since static objects in other files subscribe while the program
// loads, in an order that C++ doesn't fix.
CloudFileStoreEventSource* CloudFileStoreEventSource::get() {
    static auto* instance = new CloudFileStoreEventSource;
    return instance;
}

namespace CloudService {

namespace {

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("KsData", key, otherwise);
}

}  // namespace

// "Bracket" with version 3 gives "Bracket v3"; without a version it stays "Bracket".
IString CloudFile::displayName() const {
    return versionNumber > 0 ? name + L" v" + std::to_wstring(versionNumber) : name;
}

bool CloudFile::isUploading() const {
    return CloudFileStore::get()->isLineageUploading(lineageUrn);
}

// Builds a record from what the service knows. A `version` of 0 or less means the newest: for an
// item whose newest version is 5, 3 gives version 3 and 0 gives version 5. `localPath` stays
// empty, so a caller that wants to store the record must set it first.
CloudFile describe(const Store::Item& item, int version) {
    CloudFile file;
    file.id = file.lineageUrn = item.id;
    file.versionNumber = version > 0 ? version : item.tipVersion;
    file.versionUrn = Store::versionId(item.id, file.versionNumber);
    file.extension = item.extension;
    file.isConfiguredDesign = item.subType == CloudFileUtility::ConfiguredDesignSubType;
    // If the service doesn't know this version, description and content hash stay empty.
    if (const auto found = LocalService::get()->version(file.versionUrn)) {
        file.description = found->description;
        file.content = found->content;
    }
    followItem(file, item);
    return file;
}

// Returns an empty status if the user may save in the folder. Callers may use the optional's value
// only after that, since a missing folder is an error here.
Status checkFolder(const std::optional<Store::Folder>& folder) {
    if (!folder || folder->trashed)
        return StatusCode::makeError(
            text("FolderGone", "The folder does not exist any more. Choose another one."), "NOT_FOUND");
    if (LocalService::get()->role(folder->id) >= Store::Role::editor)
        return {};
    // For an archived project, the message gives the reason in place of the advice to choose
    // another folder.
    const DesignState place = DesignStates::ofPlace(folder->projectId, folder->id);
    return StatusCode::makeError(
        text("FolderReadOnly", "You can't save in this folder.") + L" " +
            (place.main() == DesignState::archivedProject ? place.reason()
                                                          : text("ChooseAnother", "Choose another one.")),
        "NO_PERMISSION");
}

// Always sets the project's id, but changes the hub's fields only if both project and hub are
// known. Otherwise a record keeps the hub that it had.
static void setProject(CloudFile& file, const HString& projectId) {
    const auto* const service = LocalService::get();
    file.projectId = projectId;
    if (const auto project = service->project(projectId)) {
        if (const auto hub = service->hub(project->hubId)) {
            file.hubId = hub->id;
            file.hubUrl = hub->url();
            file.regionId = hub->region;
            file.isTeamHub = !hub->isPersonal();
        }
    }
}

// Takes over only what a rename, a move or a transfer changes. Version, content hash and local
// path still describe the cached copy and stay.
void followItem(CloudFile& file, const Store::Item& item) {
    file.name = ToIString(item.name);
    file.parentFolderUrn = item.folderId;
    setProject(file, item.projectId);
}

CloudFileStore::Data::Data() {
    PulsaroEventSource::get()->subscribe(this);
    LocalServiceEventSource::get()->subscribe(this);
}

void CloudFileStore::Data::serviceChanged(LocalServiceEvent& event) {
    const auto refresh = [this](const CloudFile& cached) {
        // If the service no longer has the item, the record stays as it was.
        if (const auto item = LocalService::get()->item(cached.lineageUrn))
            follow(cached, *item);
    };
    if (OfflineFileCache::get()->isOffline())
        return;
    if (event.kind == LocalServiceEvent::item) {
        if (const auto cached = cache.byId(event.id))
            refresh(*cached);
    } else if (event.kind == LocalServiceEvent::project && event.action == LocalServiceEvent::added) {
        // If the project came from another hub, the records of its cached files still name that one.
        for (const CloudFile& cached : cache.files()) {
            if (cached.projectId == event.id)
                refresh(cached);
        }
    }
}

/// Updates the record of a cached file after its item was renamed, moved or transferred to another hub. The
/// next save goes to the folder that the record names. An item also changes its project when its folder is
/// moved.
void CloudFileStore::Data::follow(const CloudFile& cached, const Store::Item& item) {
    const auto project = LocalService::get()->project(item.projectId);
    // Compares first, so that the record is written only if something differs. When the project is
    // unknown, the hub is left out of the comparison, since there is nothing to compare it with.
    if (cached.name != ToIString(item.name) || cached.parentFolderUrn != item.folderId ||
        cached.projectId != item.projectId || (project && cached.hubId != project->hubId))
        cache.change(cached.localPath, [&](CloudFile& file) { followItem(file, item); });
}

void CloudFileStore::Data::onAuthenticated(AuthenticationEvent&) {
    CloudFileStore::get()->authenticate();
}

void CloudFileStore::Data::onLoggedOut(AuthenticationEvent&) {
    CloudFileStore::get()->logOut();
    // After the next sign-in, the user is told again, even if the reason is the same as before.
    toldReason.clear();
}

CloudFileStore::CloudFileStore() : data_(new Data) {}

// The constructor of `Data` runs while this object is being created, so it must not call `get()`
// itself.
CloudFileStore* CloudFileStore::get() {
    static auto* instance = new CloudFileStore;
    return instance;
}

bool CloudFileStore::isSignedIn() const {
    return BaseAuth::isGlobalInstanceAuthenticated();
}

bool CloudFileStore::isOffline() const {
    return OfflineFileCache::get()->isOffline();
}

// Opens the cache and the queue, and tells the user of a failure once for each reason. If the same
// failure comes twice in a row, only the first is shown. A success stores an empty reason, so the
// same failure is shown again after it.
bool CloudFileStore::authenticate() {
    const Status opened = data_->open();
    const IString reason = opened.isError() ? opened.toString() : IString();
    // The message is fired by a task, since nothing can show it yet while the program starts.
    if (std::exchange(data_->toldReason, reason) != reason && !reason.empty())
        Application::get()->tasks()->add(
            [reason] {
                fireErrorMessage(
                    text("CloudFilesClosed", "Designs can't be opened from projects or saved to them. ") +
                    Strings::sanitizeName(reason));
            },
            "Closed cloud files");
    return opened.isOk();
}

// An empty cache folder is the mark for "closed", which `logOut` sets. If opening failed at the
// sign-in, this tries it again, but it can succeed only on the user-interface thread.
Status CloudFileStore::Data::ensureOpen() {
    return cache.folder().empty() ? open() : Status();
}

/// Puts the last waiting save of each design back into the cache if the user has deleted that one.
static void restoreWaitingSaves(FileCache& cache, const UploadQueue& queue) {
    const LastKnownData whileOffline;
    // Goes from the newest save to the oldest. Once the newest is restored, its record is found by
    // `isBeside`, so the older saves of the same design are skipped.
    for (const QueueItem& save : queue.saves() | std::views::reverse) {
        // Version 0 gives the place that `createItem` uses too, which is the folder of the working
        // copy.
        const fs::path folder = cache.place(save.lineageUrn, 0, save.name, save.extension).parent_path();
        // Only a record in the same folder counts. Cached earlier versions have folders of their
        // own and don't keep a save from being restored.
        const auto isBeside = [&](const CloudFile& cached) {
            return cached.localPath.parent_path() == folder;
        };
        // Another folder means that the record of the upload is damaged.
        if (save.localPath.parent_path() != folder ||
            std::ranges::any_of(cache.files(save.lineageUrn), isBeside) ||
            shareFile(save.uploadPath, save.localPath).isError())
            continue;
        CloudFile file;
        // A design that the service knows gets its record from there. One that has never arrived
        // is known only from its queue entry, and its version stays empty. `isReady` is then
        // false, so `removeFromCache` spares its file and the next upload makes a new item.
        if (const auto item = LocalService::get()->item(save.lineageUrn)) {
            // Others may have saved newer versions, which the upload has to notice.
            file =
                describe(*item, Store::numberOfVersion(knownVersion(item->tipVersionId(), save.uploadPath)));
        } else {
            file.lineageUrn = save.lineageUrn;
            file.name = save.name;
            file.extension = save.extension;
            file.parentFolderUrn = save.parentFolderUrn;
            setProject(file, save.projectId);
            file.openArguments["converts"] = save.arguments["converts"].asHString();
            // A design without a type would count as converted or imported.
            if (save.arguments.exists("savedOffline"))
                file.documentType = save.extension;
        }
        // Must be set before the record is saved, since neither branch above fills it in.
        file.localPath = save.localPath;
        cache.save(file);
    }
    // Also separates those saves from their cached files that a killed program has left linked.
    for (const QueueItem& save : queue.saves())
        SharedFiles::get()->separate(save.uploadPath);
}

// Opens the user's cache and queue and repairs what the last session left behind. Errors are
// returned before either of them is touched, so a failed call leaves both as they were.
// `authenticate` calls it at each sign-in, and `ensureOpen` when the cache is still closed.
Status CloudFileStore::Data::open() {
    if (!isUIThread())
        return StatusCode::makeError(
            text("CloudFilesClosed", "Designs can't be opened from projects or saved to them. "));
    IString userId;
    if (!BaseAuth::globalInstance()->getUserId(userId))
        return StatusCode::makeError(
            text("CyclonNotAuthenticated", "No valid login session, try logging in again."), "SIGN_IN");
    const HString user = ToHString(userId);
    // Each user has folders of their own, so accounts on the same computer don't see each other's
    // designs.
    const Path files = PathInfo::cloudCacheDirectory() / user;
    // Uploads are stored outside the cache, so that they survive when the user deletes the cache.
    const Path uploads = PathInfo::uploadsDirectory() / user;
    for (const Path& folder : {files, uploads}) {
        std::error_code error;
        // A folder that exists already is no error.
        fs::create_directories(folder, error);
        if (error)
            return FileUtil::failure(folder, error.value());
    }
    // The queue is opened first, since downloads by other threads replace a cached file unless the queue has
    // a save of it.
    queue.open(uploads, user);
    cache.open(files);
    // Needs both the queue, which has the saves, and the cache, into which they go.
    restoreWaitingSaves(cache, queue);
    keepLostVersions(cache, queue);
    offerFilesOfFormerAccounts(user);
    // A script shows no notices.
    if (!CommandLineMgr::get()->actionInCommandLine("execute"))
        NotificationStore::get()->showStored();
    // Uploads start last, after the waiting saves have been restored and separated from their
    // cached files.
    queue.resume();
    return {};
}

bool CloudFileStore::logOut() {
    // Callers that wait for a download must not receive a file that no longer belongs to the session.
    stopNonUploadingThreads();
    // Closes in the reverse order of `open`: as long as downloads can reach the cache, the queue
    // must still know which files have saves. The empty folder is also what makes `ensureOpen`
    // open everything again.
    data_->cache.open({});
    data_->queue.open({}, {});
    return true;
}

// Empty while nobody is signed in or opening has failed.
CloudFileStore::Path CloudFileStore::cacheDirectory() const {
    return data_->cache.folder();
}

// Decided by the records, not by the folder: a file in the cache folder without a record is not a
// cloud file.
bool CloudFileStore::isCloudFile(const Path& file) const {
    return data_->cache.byPath(file).has_value();
}

// Returns a copy, or null if there is no record. Changes to the copy reach the cache only through
// `update` or `change`.
std::unique_ptr<CloudFile> CloudFileStore::fileByPath(const Path& file) const {
    auto found = data_->cache.byPath(file);
    return found ? std::make_unique<CloudFile>(std::move(*found)) : nullptr;
}

// Prefers the cached record, which has a local path. A design that only the service knows comes
// back with an empty `localPath`, so a caller that needs the file must check for it. Offline, the
// result is null if the design isn't cached.
std::unique_ptr<CloudFile> CloudFileStore::fileById(std::string_view urn) const {
    if (auto cached = data_->cache.byId(urn))
        return std::make_unique<CloudFile>(std::move(*cached));
    if (isOffline())
        return nullptr;
    const auto item = LocalService::get()->item(Store::lineageOf(urn));
    return item ? std::make_unique<CloudFile>(describe(*item, Store::numberOfVersion(urn))) : nullptr;
}

// Returns success without writing anything if the file is neither in the cache nor on record.
Status CloudFileStore::update(const CloudFile& file) {
    // Adds a record for a file that was just copied into the cache, but not for a file that was removed from
    // it.
    std::error_code error;
    // Each file lies in a folder of its own directly below the cache folder, so the cache is two
    // levels above it.
    const bool isInCache = file.localPath.parent_path().parent_path() == data_->cache.folder() &&
                           std::filesystem::exists(file.localPath, error);
    // An existing record is enough even if there is no file yet, as after `createItem`.
    return isInCache || isCloudFile(file.localPath) ? data_->cache.save(file) : Status();
}

void CloudFileStore::change(const Path& file, const std::function<void(CloudFile&)>& change) {
    data_->cache.change(file, change);
}

std::vector<CloudFile> CloudFileStore::files() const {
    return data_->cache.files();
}

std::vector<CloudFile> CloudFileStore::filesWith(const char* argument) const {
    return data_->cache.filesWith(argument);
}

std::vector<CloudFile> CloudFileStore::files(const HString& lineageUrn) const {
    return data_->cache.files(lineageUrn);
}

std::optional<int> CloudFileStore::newestCachedVersion(const HString& lineageUrn) const {
    return data_->cache.newestVersion(lineageUrn);
}

// Removes all copies of a design that may go. An error with one copy doesn't stop the others; the
// errors are collected in the returned status.
Status CloudFileStore::removeFromCache(std::string_view lineageUrn) {
    Status status;
    // The count of files being opened is not tied to a design, so while any file opens, no design
    // can be removed.
    if (data_->filesOpening > 0 || isLineageQueued(lineageUrn))
        return StatusCode::makeError(
            text("CachedFileInUse", "The design is being opened or uploaded. Try again later."), "IN_USE");
    for (const CloudFile& file : files(HString(lineageUrn))) {
        // A new design that was never uploaded exists only here, so it stays.
        std::error_code error;
        // If such a design has lost its file too, its record is of no more use and is removed
        // below.
        if (!file.isReady() && fs::exists(file.localPath, error))
            continue;
        Status kept;
        // Copies that lie beside a working copy are earlier versions, which take no saves, so they
        // have no unsent changes to keep.
        if (!EarlierVersions::isBesideWorkingCopy(file.localPath))
            LongWork::run(text("RemovingCopies", "Removing the copies on this computer"), [&](Progress&) {
                kept = keepUnsent(
                    file, text("UnsentRemoved",
                               "had changes that never reached the project. They are kept on this computer: "
                               "Recover Documents in the File menu has them."));
            });
        // The copy is removed only after its unsent changes were kept. If keeping them failed, the
        // copy stays and the error is reported.
        status += kept.isError() ? kept : data_->cache.remove(file.localPath);
    }
    return status;
}

void CloudFileStore::giveUpRefusedSaves(const Path& file) {
    // The record and `wasUnsent` are both read before the save is given up, since the answers may
    // be different afterwards.
    const auto record = fileByPath(file);
    data_->queue.cancelRefused(file);
    const bool wasUnsent = unsentSaves().contains(file);
    giveUpUnsentSave(file);
    if (wasUnsent && record)
        forgetUnsentSaves(*record);
}

// Looks for a picture beside the cached file first, and asks the service only if there is none.
// Returns an empty path for an unknown design.
CloudFileStore::Path CloudFileStore::thumbnail(std::string_view urn) const {
    if (const auto cached = data_->cache.byId(urn)) {
        if (const Path picture = pictureBeside(cached->localPath); !picture.empty())
            return picture;
    }
    const auto file = fileById(urn);
    return file ? LocalService::get()->thumbnail(file->versionUrn) : Path();
}

bool CloudFileStore::isNameTaken(std::string_view folderUrn, const IString& name,
                                 std::string_view extension) const {
    const LastKnownData whileOffline;
    // Finds the designs that have arrived. Those that are still on their way are unknown to the
    // service and are looked for in the cache below.
    if (LocalService::get()->itemByName(HString(folderUrn), ToHString(name), HString(extension)))
        return true;
    const std::vector<CloudFile> cached = files();
    return std::any_of(cached.begin(), cached.end(), [&](const CloudFile& other) {
        QueueItem upload;
        // A new design holds its name only while an upload of it is in the queue and hasn't
        // failed. So while "Bracket" waits, "bracket" with the same extension is taken in that
        // folder; a design that was created but never saved blocks nothing. The queue is asked
        // last, after the simple comparisons have ruled out most records.
        return !other.isReady() && other.parentFolderUrn == folderUrn && other.extension == extension &&
               Strings::equalIgnoringCase(other.name, name) &&
               getQueueItemById(Path(other.lineageUrn), upload) && upload.state != QueueItem::State::failed;
    });
}

// Prepares a new design: it checks folder and name, stores a record and returns the path for the
// first save. It writes no design file and queues nothing; `queueUpload` does that later and finds
// the design by this record. On failure, the error is added to `status` and the path is empty.
CloudFileStore::Path CloudFileStore::createItem(std::string_view documentType, const IString& name,
                                                std::string_view folderUrn, std::string_view projectId,
                                                const JSONNode& arguments, RequestInfo, Status& status) {
    if (const Status opened = data_->ensureOpen(); opened.isError()) {
        status += opened;
        return {};
    }
    const LastKnownData whileOffline;
    auto* service = LocalService::get();
    CloudFile file;
    const DocumentType* type = DocumentMgr::get()->documentType(documentType);
    // Drops the dot, so ".v3d" becomes "v3d", which is also the extension for an unknown document
    // type.
    file.extension = type ? ToHString(type->extension().substr(1)) : "v3d";
    file.documentType = documentType;
    file.name = Strings::trimmed(name);
    file.projectId = projectId;
    file.parentFolderUrn = folderUrn;
    // Without a folder, the design goes to the top folder of its project. If the project is
    // unknown as well, the folder stays empty and the check below has to refuse it.
    if (file.parentFolderUrn.empty()) {
        if (const auto project = service->project(file.projectId))
            file.parentFolderUrn = project->rootFolderId;
    }
    const auto folder = service->folder(file.parentFolderUrn);
    // Must come before the lines that use `folder`, which has no value if the folder wasn't found.
    if (const Status closed = checkFolder(folder); closed.isError()) {
        status += closed;
        return {};
    }
    if (Store::usualName(ToHString(name)).empty()) {
        status.addError(text("NoName", "Enter a name."), "INVALID_NAME");
        return {};
    }
    if (CloudBrowser::SystemForbiddenChars::check(file.name)) {
        status.addError(text("NameForbidden",
                             "A name can't contain line breaks or control characters. Choose another name."));
        return {};
    }
    // A configured design that is converted from a standard design takes over its name, so that name may
    // exist.
    if (!arguments.exists("converts") && isNameTaken(folder->id, file.name, file.extension)) {
        const IString taken = text(
            "NameTaken", "There is already a design with this name in the folder: %1%. Choose another name.");
        status.addError((boost::wformat(taken) % file.name).str(), "NAME_TAKEN");
        return {};
    }

    // The folder decides about the project, so its project replaces the `projectId` that the
    // caller gave.
    setProject(file, folder->projectId);
    // The caller can fix the lineage in advance; otherwise the design gets a new one.
    file.lineageUrn = arguments["lineage"].asHString(Store::newLineageId());
    file.assetType = arguments["CyclonAssetType"].asHString();
    // "CyclonItemDescription" has precedence, and "description" is used only if it is missing.
    file.description = arguments["CyclonItemDescription"].asHString(arguments["description"].asHString());
    file.openArguments = arguments.duplicate();
    file.localPath = data_->cache.place(file.lineageUrn, 0, file.name, file.extension);
    if (const Status saved = data_->cache.save(file); saved.isError()) {
        std::error_code ignored;
        // `remove` deletes a folder only if it is empty, so this can't take files with it.
        fs::remove(file.localPath.parent_path(), ignored);
        status += saved;
        return {};
    }
    return file.localPath;
}

// Fills in what the cached record knows and leaves the entry's id, upload path and content hash to
// the queue. Only files with a record can be queued.
Status CloudFileStore::queueUpload(const Path& file, const IString& versionDescription, RequestInfo,
                                   const JSONNode& more) {
    const auto cached = data_->cache.byPath(file);
    if (!cached)
        return StatusCode::makeError(text("NotACloudFile", "This file does not belong to a project."),
                                     "NOT_FOUND");
    QueueItem item;
    item.lineageUrn = cached->lineageUrn;
    item.name = cached->name;
    item.extension = cached->extension;
    item.localPath = cached->localPath;
    item.projectId = cached->projectId;
    item.parentFolderUrn = cached->parentFolderUrn;
    // A design of which no version has arrived becomes a new item; any other gets a new version.
    item.target = cached->isReady() ? QueueItem::Target::newVersion : QueueItem::Target::newItem;
    // A copy, so that the description added below doesn't appear in the caller's arguments. If it
    // isn't empty, it replaces a description in `more`.
    item.arguments = more.duplicate();
    if (!versionDescription.empty())
        item.arguments["description"] = versionDescription;
    return data_->queue.add(std::move(item));
}

bool CloudFileStore::isUploading() const {
    return data_->queue.isMoving();
}

bool CloudFileStore::canUploadsArrive() const {
    return data_->queue.canArrive();
}

bool CloudFileStore::isDocumentUploading(const Path& fileOrLineage) const {
    return data_->queue.isMoving(fileOrLineage);
}

bool CloudFileStore::canDocumentArrive(const Path& fileOrLineage) const {
    return data_->queue.canArrive(fileOrLineage);
}

// The question to ask before a cached file is removed. `isLineageUploading` is no substitute,
// since it returns false while uploads are stopped, although the save still waits.
bool CloudFileStore::isLineageQueued(std::string_view lineageUrn) const {
    return data_->queue.has(HString(lineageUrn));
}

bool CloudFileStore::isLineageUploading(std::string_view lineageUrn) const {
    return data_->queue.isMoving(lineageUrn);
}

bool CloudFileStore::isBeingConverted(const HString& lineageUrn) const {
    return data_->queue.isBeingConverted(lineageUrn);
}

// The key is the id of the queue entry, not the lineage, so two waiting saves of one design both
// appear. The map sorts by this id and not by the time of queuing.
std::map<HString, UploadQueuedFileInfo> CloudFileStore::getQueuedFileList() const {
    std::map<HString, UploadQueuedFileInfo> list;
    for (const QueueItem& item : getAllQueuedFiles()) {
        const QDateTime time = QDateTime::fromMSecsSinceEpoch(item.queuedTime);
        // The order must match the members of `UploadQueuedFileInfo`: first the uploaded content,
        // then the file in the cache. Both are paths, so the compiler wouldn't notice an exchange.
        list[item.id] = {item.name, item.uploadPath, item.localPath,
                         time.toString("yyyyMMddThhmmss").toStdWString(), item.lineageUrn};
    }
    return list;
}

std::vector<QueueItem> CloudFileStore::getAllQueuedFiles() const {
    return data_->queue.items();
}

std::vector<QueueItem> CloudFileStore::queuedSaves() const {
    return data_->queue.saves();
}

std::vector<QueueItem> CloudFileStore::queuedFilesInto(const HString& folderUrn) const {
    return data_->queue.itemsInto(folderUrn);
}

std::vector<QueueItem> CloudFileStore::queuedFiles(const Path& fileOrLineage) const {
    return data_->queue.items(fileOrLineage);
}

// If several entries match, the first one is returned. If none does, `item` keeps its former
// value, so callers must look at the result first.
bool CloudFileStore::getQueueItemById(const Path& fileOrLineage, QueueItem& item) const {
    const auto found = queuedFiles(fileOrLineage);
    if (!found.empty())
        item = found.front();
    return !found.empty();
}

int CloudFileStore::numQueuedFiles() const {
    return data_->queue.size();
}

bool CloudFileStore::hasUploads() const {
    return data_->queue.hasUploads();
}

std::vector<std::shared_ptr<UploadJob>> CloudFileStore::getRunningUploadJobs() const {
    return data_->queue.jobs();
}

// Uploads stay paused until `startUploadThreads` or the next successful `open` resumes them.
void CloudFileStore::stopUploadThreads(std::chrono::milliseconds patience) {
    data_->queue.pause(patience);
}

void CloudFileStore::startUploadThreads() {
    data_->queue.resume();
}

// Only raises a count and stops no thread by itself: work that should end has to notice the
// change. The upload queue isn't touched.
void CloudFileStore::stopNonUploadingThreads() {
    ++data_->interruptions;
}

void CloudFileStore::fireErrorMessage(const IString& message, bool isLogged, const IString& title) {
    // The event lives only during this call, so a subscriber that needs the message later must
    // copy it.
    CloudFileStoreErrorEvent event(message, isLogged, title);
    CloudFileStoreEventSource::get()->fireErrorMessage(event);
}

// The text is looked up at the first call and then kept, so the reference stays valid.
const IString& CloudFileStore::defaultErrorTitle() {
    static const IString title = text("CloudErrorTitle", "Cloud Error");
    return title;
}

const IString& CloudFileStore::notificationErrorClientID() {
    static const IString id = L"CloudFileStoreError";
    return id;
}

const IString& CloudFileStore::notificationWarningClientID() {
    static const IString id = L"CloudFileStoreWarning";
    return id;
}

// While an object of this class exists, `removeFromCache` refuses to remove anything. It is a
// count and not a flag, since openings can overlap: with two objects, the end of the first leaves
// 1, and removal stays blocked until the second has gone too.
CloudFileStore::FilesOpening::FilesOpening() {
    ++CloudFileStore::get()->data_->filesOpening;
}

CloudFileStore::FilesOpening::~FilesOpening() {
    --CloudFileStore::get()->data_->filesOpening;
}

/// Created when the program starts, since it opens the cache when a user signs in.
[[maybe_unused]] static const auto* const store = CloudFileStore::get();

}  // namespace CloudService
}  // namespace Ks
