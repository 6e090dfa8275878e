#include "Platform/Data/Cloud/UnsentSaves.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

/// The saves of a design that has become a configuration go into another one, unless they were cancelled.
/// Whoever has converted it himself went on with what he had saved.
bool livesOnElsewhere(const Store::Item& item) {
    if (!Store::isConfigurationFolder(item.folderId))
        return false;
    auto& service = *LocalService::get();
    const auto configured = service.item(Store::configuredDesignOf(item.folderId));
    QueueItem save;
    save.lineageUrn = item.id;
    return (configured && configured->createdBy == service.currentUserId()) ||
           service.item(asSeparateCopy(std::move(save)).lineageUrn);
}

}  // namespace

std::map<fs::path, Unsent>& unsentSaves() {
    static auto* const saves = new std::map<fs::path, Unsent>;
    return *saves;
}

fs::path unsentMark(const fs::path& file) {
    return file.parent_path() / ".unsent";
}

void giveUpUnsentSave(const fs::path& file) {
    auto* const store = CloudFileStore::get();
    const auto record = store->fileByPath(file);
    if (unsentSaves().erase(file) == 0 || !record)
        return;
    fs::path before = record->isReady() ? LocalService::get()->content(record->versionUrn) : fs::path();
    if (const auto waiting = store->queuedFiles(file); !waiting.empty())
        before = waiting.back().uploadPath;
    // A new design has nothing to go back to.
    if (before.empty() && !record->isReady())
        return;
    std::error_code ignored;
    fs::remove(unsentMark(file), ignored);
    // The service has a picture too.
    fs::remove(fs::path(file).replace_extension("png"), ignored);
    // A link needs no room on a full disk, which may have been the reason.
    if (shareFile(before, file).isOk())
        return SharedFiles::get()->separate(before);
    // Without the file, the next opening fetches the design.
    fs::remove(file, ignored);
    store->removeFromCache(record->lineageUrn);
}

bool neverArrived(const CloudFile& cached) {
    HString content;
    if (Store::hashFile(cached.localPath, content).isError())
        return false;
    const auto versions = LocalService::get()->versions(cached.lineageUrn);
    return std::ranges::find(versions, content, &Store::Version::content) == versions.end();
}

AutoSavedFileInfo recoveryOf(const CloudFile& cached) {
    return {.oriSourceFile = ToIString(cached.localPath),
            .fileName = cached.name,
            .fileNameWithExt = cached.fileName(),
            .lineageID = cached.lineageUrn,
            .versionUrn = cached.versionUrn,
            .docFolderUrn = cached.parentFolderUrn,
            .docHubId = cached.hubId};
}

Status keepUnsent(const CloudFile& cached, const IString& why) {
    const auto item = LocalService::get()->item(cached.lineageUrn);
    if (!item || !CloudFileUtility::isNativeFile(item->mimeType) || !neverArrived(cached) ||
        livesOnElsewhere(*item))
        return {};
    const Status kept = keepForRecovery(cached.localPath, recoveryOf(cached));
    if (kept.isOk())
        CloudFileStore::fireErrorMessage(L"\"" + Strings::sanitizeName(cached.name) + L"\" " + why);
    return kept;
}

void recoverNewDesign(const HString& lineageUrn) {
    CloudFileStore& store = *CloudFileStore::get();
    const auto file = store.fileById(lineageUrn);
    // One that was made here by itself, as by a conversion, has its source. Another may have arrived just
    // when its user signed out.
    if (!file || file->isReady() || file->documentType.empty() || store.isLineageQueued(lineageUrn) ||
        LocalService::get()->item(lineageUrn) ||
        keepForRecovery(
            file->localPath,
            {.fileName = file->name, .fileNameWithExt = file->fileName(), .lineageID = file->lineageUrn})
            .isError())
        return;
    std::error_code ignored;
    fs::remove(file->localPath, ignored);
    store.removeFromCache(lineageUrn);
}

IString replacedByNewer() {
    return StringTable::getLocalizedString(
        "KsData", "UnsentReplaced",
        "has newer changes that do not contain your last ones. Yours never reached the project, and are kept "
        "on this computer: close the design and open it again to recover them.");
}

}  // namespace Ks::CloudService
