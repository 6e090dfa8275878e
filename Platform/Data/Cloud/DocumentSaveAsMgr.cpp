#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

using CloudService::CloudFile;
using CloudService::CloudFileStore;

namespace {

/// "Bracket sheet 1" of "Bracket" is "Holder sheet 1" of "Holder".
IString nameOfCopy(const HString& drawing, const HString& original, const IString& design) {
    return drawing.starts_with(original) ? design + ToIString(drawing.substr(original.size()))
                                         : design + L" " + ToIString(drawing);
}

/// Makes a copy of a drawing that shows `design` in place of the original.
Status copyDrawing(const Store::Item& drawing, const Store::Item& original, const CloudFile& design) {
    auto* store = CloudFileStore::get();
    const auto content = LocalService::get()->content(drawing.tipVersionId());
    Status status;
    const auto path =
        store->createItem("VeltraDrawingDocType", nameOfCopy(drawing.name, original.name, design.name),
                          design.parentFolderUrn, design.projectId, JSONNode(), {}, status);
    if (status.isError())
        return status;
    std::error_code error;
    std::filesystem::copy_file(content, path, std::filesystem::copy_options::overwrite_existing, error);
    if (error)
        return StatusCode::makeError(ToIString(error.message()), "FILE");

    std::set<DocumentMgr::UpdateLinkInfo> updates;
    JSONNode more;
    for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(path))) {
        const bool isOriginal = ToHString(link->lineageUrn()) == original.id;
        if (isOriginal)
            updates.insert({.name = link->name(),
                            .path = ToIString(design.localPath),
                            .lineageUrn = ToIString(design.lineageUrn),
                            .versionUrn = ToIString(design.versionUrn),
                            .displayName = design.name,
                            .projectId = {},
                            .folderUrn = {}});
        JSONNode reference;
        reference["lineageUrn"] = isOriginal ? design.lineageUrn : ToHString(link->lineageUrn());
        reference["kind"] = "DRAWING";
        reference["name"] = link->name();
        more["references"].push_back(reference);
    }
    if (!DocumentMgr::get()->updateLinkInfoOnDisk(ToIString(path), {}, updates, false))
        return StatusCode::makeError(ToIString(path), "FILE");
    return store->queueUpload(path, {}, {}, more);
}

}  // namespace

DocumentSaveAsMgr* DocumentSaveAsMgr::get() {
    static auto* const instance = new DocumentSaveAsMgr;
    return instance;
}

/// It also takes up what an earlier run has left.
static const Initializer start([] { DocumentSaveAsMgr::get(); });

DocumentSaveAsMgr::DocumentSaveAsMgr() {
    CloudFileStoreEventSource::get()->subscribe(this);
}

/// The order is kept with the cached file, so that it outlives the program as the upload does.
static constexpr const char* orderName = "copyDrawingsOf";

static HString orderOf(const IString& path) {
    const auto* const store = CloudFileStore::get();
    const auto file = store ? store->fileByPath(toPath(path)) : nullptr;
    return file ? file->openArguments[orderName].asHString() : HString();
}

static void order(const IString& path, const HString& originalUrn) {
    auto* const store = CloudFileStore::get();
    const auto file = store ? store->fileByPath(toPath(path)) : nullptr;
    if (!file || file->openArguments[orderName].asHString() == originalUrn)
        return;
    file->openArguments[orderName] = originalUrn;
    store->update(*file);
}

void DocumentSaveAsMgr::addDocument(const IString& path, const IString& originalUrn) {
    order(path, ToHString(originalUrn));
}

void DocumentSaveAsMgr::removeDocument(const IString& path) {
    order(path, {});
}

bool DocumentSaveAsMgr::isDocCopyDrawingActive(const IString& path) const {
    return !orderOf(path).empty();
}

void DocumentSaveAsMgr::fileUploaded(CloudFileStoreEvent& event) {
    copyLater(event.filePath);
}

void DocumentSaveAsMgr::userAuthenticated(CloudFileStoreEvent&) {
    for (const CloudFile& file : CloudFileStore::get()->files()) {
        if (file.isReady() && !file.isUploading())
            copyLater(ToIString(file.localPath));
    }
}

void DocumentSaveAsMgr::copyLater(const IString& path) {
    const HString original = orderOf(path);
    const std::lock_guard lock(mutex_);
    if (!original.empty() && copying_.insert(path).second)
        ThreadPool::sharedThreadPool()->push([this, path, original] { copyDrawings(path, original); });
}

void DocumentSaveAsMgr::copyDrawings(const IString& path, const HString& originalUrn) {
    auto* service = LocalService::get();
    const bool isVersion = LinkUtility::isVersionURI(originalUrn);
    const HString originalLineage =
        isVersion ? LinkUtility::versionURItoLineageURI(originalUrn) : originalUrn;
    const int version = isVersion ? LinkUtility::versionNumFromVersionURI(originalUrn) : 0;
    const auto original = service->item(originalLineage);
    const auto design = CloudFileStore::get()->fileByPath(toPath(path));
    std::set<HString> done;
    for (const Store::Reference& reference : service->usedBy(originalLineage)) {
        const auto drawing = service->item(Store::lineageOfVersion(reference.fromVersionId));
        // What only an earlier version of the drawing has shown is no matter of this design.
        if (reference.kind != "DRAWING" || !original || !design || !drawing ||
            drawing->tipVersionId() != reference.fromVersionId || !done.insert(drawing->id).second)
            continue;
        const bool isOutOfDate = version && reference.toVersion && reference.toVersion != version;
        if (isOutOfDate && !Utility::selworthSaveasIncludeOutdatedDrawingEnabled())
            continue;
        const Status status = copyDrawing(*drawing, *original, *design);
        if (status.isError())
            CloudFileStore::fireErrorMessage(
                StringTable::getLocalizedString("KsData", "DrawingNotCopied",
                                                "This drawing could not be copied:") +
                L" " + ToIString(drawing->name) + L". " + status.toString());
    }
    removeDocument(path);
    const std::lock_guard lock(mutex_);
    copying_.erase(path);
}

}  // namespace Ks
