#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"

namespace Ks::CloudService {

namespace {

/// What the new version says about the designs that it shows.
void describeReferences(const Document& document, const JSONRef& references) {
    const bool drawing = document.findAsset(drawingAssetType) != nullptr;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        const Document* target = link->toDocument();
        const IString lineage =
            link->lineageUrn().empty() && target ? target->lineageId() : link->lineageUrn();
        if (lineage.empty())
            continue;
        JSONNode reference;
        reference["lineageUrn"] = lineage;
        reference["version"] = LinkUtility::versionNumFromVersionURI(std::wstring_view(link->versionUrn()));
        reference["kind"] = drawing ? "DRAWING" : link->linkType() == LinkInfo::derived ? "DERIVED" : "XREF";
        reference["name"] = target ? target->documentName() : name;
        references.push_back(reference);
    }
}

/// Sends each saved design of a project on its way, and tells open designs their version when they have
/// arrived.
class SavedDesigns : public DocumentEventSite, public CloudFileStoreEventSite {
public:
    SavedDesigns() {
        DocumentEventSource::get()->subscribe(this);
        CloudFileStoreEventSource::get()->subscribe(this);
    }

private:
    void documentSaved(DocumentEvent& event) override {
        Document* document = event.document();
        auto* store = CloudFileStore::get();
        if (!store || !document->isCloud())
            return;
        JSONNode more("{}");
        describeReferences(*document, more["references"]);
        if (!document->milestone().empty())
            more["milestoneName"] = document->milestone();
        more["recent"] = !document->openedForReference();
        const Status queued =
            store->queueUpload(toPath(document->path()), document->description(), event.requestInfo, more);
        if (queued.isError()) {
            // Nobody but this computer has the changes: they still have to be saved.
            document->markDirty(false);
            return event.addStatus(queued);
        }
        // They belong to this version.
        document->description({});
        document->milestone({});
    }

    void fileUploaded(CloudFileStoreEvent& event) override {
        Document* document = DocumentMgr::get()->document(event.filePath);
        if (!document || event.versionUri.empty())
            return;
        document->url(event.versionUri);
        document->lineageUrl(event.lineageUri);
        document->isCloudTipVersion(true);
    }
};

[[maybe_unused]] const auto* const savedDesigns = new SavedDesigns;

}  // namespace
}  // namespace Ks::CloudService
