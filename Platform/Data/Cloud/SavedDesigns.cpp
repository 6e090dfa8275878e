#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"

#include <fstream>

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

/// What the new version says about the designs that it shows.
void describeReferences(const Document& document, const JSONRef& references) {
    const bool drawing = document.findAsset(drawingAssetType) != nullptr;
    for (const auto& [name, link] : LinkUsers::linksToStore(document)) {
        const Document* target = link->toDocument();
        const IString lineage =
            link->lineageUrn().empty() && target ? target->lineageId() : link->lineageUrn();
        if (lineage.empty())
            continue;
        JSONNode reference;
        reference["lineageUrn"] = lineage;
        reference["version"] = LinkUtility::versionNumFromVersionURI(std::wstring_view(link->versionUrn()));
        reference["kind"] = drawing ? "DRAWING" : link->linkType() == LinkInfo::derived ? "DERIVED" : "XREF";
        reference["name"] =
            target ? target->documentName() : link->attributeValue(LinkUtility::DocDisplayNameAttribute);
        references.push_back(reference);
    }
}

/// A configured design gets its members when it arrives, and may take over a standard design as the first.
void describeConfigurations(const Document& document, const JSONRef& version) {
    auto* const store = CloudFileStore::get();
    const auto file = document.isConfiguredDesign() ? store->fileByPath(toPath(document.path())) : nullptr;
    if (!file)
        return;
    version["subType"] = CloudFileUtility::ConfiguredDesignSubType;
    version["converts"] = file->openArguments["converts"].asHString();
    if (!file->isConfiguredDesign)
        store->change(file->localPath, [](CloudFile& record) { record.isConfiguredDesign = true; });
}

/// The wish to hear of the new milestone waits in the design's record, and holds for one save.
void describeMilestone(const Document& document, const JSONRef& version) {
    if (document.milestone().empty())
        return;
    version["milestoneName"] = document.milestone();
    auto* const store = CloudFileStore::get();
    const auto file = store->fileByPath(toPath(document.path()));
    const HString action = file ? file->openArguments["createVersionAction"].asHString() : HString();
    if (action.empty())
        return;
    version["createVersionAction"] = action;
    store->change(file->localPath,
                  [](CloudFile& record) { record.openArguments["createVersionAction"] = ""; });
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
    /// A cached file is what its record says, also when it is only opened as a component of another design.
    void documentHalfOpened(DocumentEvent& event) override {
        Document* const document = event.document();
        const auto file = CloudFileStore::get()->fileByPath(toPath(document->path()));
        if (!file)
            return;
        // Those that nobody opens any more are the first to leave the cache.
        std::error_code ignored;
        fs::last_write_time(file->localPath.parent_path(), fs::file_time_type::clock::now(), ignored);
        document->lineageId(ToIString(file->lineageUrn));
        document->parentFolderUrn(ToIString(file->parentFolderUrn));
        document->projectId(ToIString(file->projectId));
        document->setIsConfigMember(Store::isConfigurationFolder(file->parentFolderUrn));
        if (document->isConfigMember())
            document->readOnly(ROType::noWritePermission, true);
        if (!document->isNoUI())
            return;
        document->isCloud(true);
        // It may have been renamed since its last save.
        if (!file->name.empty())
            document->setDocumentNameSilently(file->name);
        document->url(ToIString(file->versionUrn));
        document->lineageUrl(file->isReady() ? ToIString(file->lineageUrn) : IString());
    }

    /// A save whose upload was cancelled or never began passes for the version before, though nobody else has
    /// it: it still has to be saved. Until then it stays in the cache.
    void documentFullyOpened(DocumentEvent& event) override {
        Document* const document = event.document();
        const auto file = CloudFileStore::get()->fileByPath(toPath(document->path()));
        if (file && file->isReady() && unsentSaves().contains(file->localPath) &&
            !document->isRecoveredFile() && !CloudFileStore::get()->isLineageQueued(file->lineageUrn) &&
            neverArrived(*file))
            document->markDirty(false);
    }

    /// Each design of a project has a part number from its first version on.
    void documentPreSave(DocumentEvent& event) override {
        Document& document = *event.document();
        if (!document.newRootPartNumber().empty())
            PartNumbers::set(document, document.newRootPartNumber());
        else if (document.isCloud() && PartNumbers::of(document).empty())
            PartNumbers::set(document, PartNumbers::next());
        document.newRootPartNumber({});
        if (document.isCloud() && CloudFileStore::get()->fileByPath(toPath(document.path())))
            std::ofstream(unsentMark(toPath(document.path())));
    }

    void documentSaved(DocumentEvent& event) override {
        Document* document = event.document();
        auto* store = CloudFileStore::get();
        if (!document->isCloud())
            return;
        JSONNode more("{}");
        describeReferences(*document, more["references"]);
        describeConfigurations(*document, more);
        more["properties"] = JSONNode(PartNumbers::versionProperties(*document));
        describeMilestone(*document, more);
        more["recent"] = !document->openedForReference();
        more["savedOffline"] = store->isOffline();
        const fs::path file = toPath(document->path());
        const Status queued = store->queueUpload(file, document->description(), event.requestInfo, more);
        if (queued.isError()) {
            unsentSaves()[file] = Unsent::notQueued;
            // Nobody but this computer has the changes: they still have to be saved.
            document->markDirty(false);
            return event.addStatus(queued);
        }
        unsentSaves().erase(file);
        std::error_code ignored;
        fs::remove(unsentMark(file), ignored);
        // They belong to this version.
        document->description({});
        document->milestone({});
    }

    /// The design that the saved one was converted from is no longer on its way out: it is a configuration
    /// now, or stays what it is.
    static void endConversion(const CloudFileStoreEvent& event) {
        if (const auto file = CloudFileStore::get()->fileByPath(toPath(event.filePath)))
            CloudBrowser::Browser::get()->setFileStatus(file->openArguments["converts"].asHString(),
                                                        CloudBrowser::File::complete);
    }

    void fileUploaded(CloudFileStoreEvent& event) override {
        endConversion(event);
        Document* document = DocumentMgr::get()->document(event.filePath);
        if (!document || event.versionUri.empty())
            return;
        document->url(event.versionUri);
        document->lineageUrl(event.lineageUri);
        document->isCloudTipVersion(true);
    }

    /// A new design that never arrived is reached only through the row of its upload, which goes after a day.
    void userAuthenticated(CloudFileStoreEvent&) override {
        std::set<HString> listed;
        for (const auto& job : JobManager::Manager::get()->jobs()) {
            const HString lineage = job->description()["attachment"]["lineageUri"].asHString();
            listed.insert(lineage);
            const auto file = CloudFileStore::get()->fileById(lineage);
            if (file && job->type() == JobManager::Job::cloudSave && job->isCancelled())
                unsentSaves().try_emplace(file->localPath, Unsent::cancelled);
        }
        std::error_code ignored;
        for (const CloudFile& file : CloudFileStore::get()->files()) {
            if (file.isReady() && fs::exists(unsentMark(file.localPath), ignored))
                unsentSaves().try_emplace(file.localPath, Unsent::interrupted);
            else if (!file.isReady() && !listed.contains(file.lineageUrn))
                recoverNewDesign(file.lineageUrn);
        }
    }

    void uploadCanceled(CloudFileStoreEvent& event) override {
        endConversion(event);
        unsentSaves().try_emplace(toPath(event.filePath), Unsent::cancelled);
    }

    /// Before those that show the design open its file again. Job Status still leads to a cancelled save, but
    /// what could not be queued is given up with the other changes.
    void documentClosed(DocumentEvent& event) override {
        const auto unsent = unsentSaves().find(toPath(event.document()->path()));
        if (unsent != unsentSaves().end() && unsent->second == Unsent::notQueued &&
            event.document()->isDirty() && !AutoSaveController::get()->remoteTermination())
            giveUpUnsentSave(fs::path(unsent->first));
    }
};

[[maybe_unused]] const auto* const savedDesigns = new SavedDesigns;

}  // namespace

}  // namespace Ks::CloudService
