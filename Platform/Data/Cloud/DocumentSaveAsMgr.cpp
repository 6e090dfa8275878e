#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"

#include "Platform/Base/Log.h"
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
    for (const auto& link : LinkMgr::readLinksFromDisk(path.wstring())) {
        const bool isOriginal = ToHString(link->lineageUrn()) == original.id;
        if (isOriginal)
            updates.insert({.name = link->name(),
                            .path = design.localPath.wstring(),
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
    if (!DocumentMgr::get()->updateLinkInfoOnDisk(path.wstring(), {}, updates, false))
        return StatusCode::makeError(path.wstring(), "FILE");
    return store->queueUpload(path, {}, {}, more);
}

}  // namespace

DocumentSaveAsMgr* DocumentSaveAsMgr::get() {
    static auto* const instance = new DocumentSaveAsMgr;
    return instance;
}

DocumentSaveAsMgr::DocumentSaveAsMgr() {
    CloudFileStoreEventSource::get()->subscribe(this);
}

void DocumentSaveAsMgr::addDocument(const IString& path, const IString& originalUrn) {
    const HString urn = ToHString(originalUrn);
    const std::lock_guard lock(mutex_);
    waiting_[path] = LinkUtility::isVersionURI(urn) ? LinkUtility::versionURItoLineageURI(urn) : urn;
}

void DocumentSaveAsMgr::removeDocument(const IString& path) {
    const std::lock_guard lock(mutex_);
    waiting_.erase(path);
}

bool DocumentSaveAsMgr::isDocCopyDrawingActive(const IString& path) const {
    const std::lock_guard lock(mutex_);
    return waiting_.contains(path) || copying_.contains(path);
}

void DocumentSaveAsMgr::fileUploaded(CloudFileStoreEvent& event) {
    const std::lock_guard lock(mutex_);
    const auto arrived = waiting_.extract(event.filePath);
    if (!arrived)
        return;
    copying_.insert(event.filePath);
    ThreadPool::sharedThreadPool()->push(
        [this, path = arrived.key(), original = arrived.mapped()] { copyDrawings(path, original); });
}

void DocumentSaveAsMgr::copyDrawings(const IString& path, const HString& originalLineage) {
    auto* service = LocalService::get();
    const auto original = service->item(originalLineage);
    const auto design = CloudFileStore::get()->fileByPath(path);
    std::set<HString> done;
    for (const Store::Reference& reference : service->usedBy(originalLineage)) {
        const auto drawing = service->item(Store::lineageOfVersion(reference.fromVersionId));
        // What only an earlier version of the drawing has shown is no matter of this design.
        if (reference.kind != "DRAWING" || !original || !design || !drawing ||
            drawing->tipVersionId() != reference.fromVersionId || !done.insert(drawing->id).second)
            continue;
        const Status status = copyDrawing(*drawing, *original, *design);
        if (status.isError())
            CloudFileStore::fireErrorMessage(
                StringTable::getLocalizedString("KsData", "DrawingNotCopied",
                                                "This drawing could not be copied:", false) +
                L" " + ToIString(drawing->name) + L". " + status.toString());
    }
    const std::lock_guard lock(mutex_);
    copying_.erase(path);
}

}  // namespace Ks
