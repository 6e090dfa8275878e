#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"

#include <boost/format.hpp>
#include <nlohmann/json.hpp>

#include <fstream>

namespace fs = std::filesystem;

namespace Ks::CloudService {

namespace {

/// Adds the design's references to the data of the new version.
void describeReferences(const Document& document, const JSONRef& references) {
    const bool drawing = document.findAsset(drawingAssetType) != nullptr;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        const Document* const target = link->toDocument();
        const IString lineage =
            link->lineageUrn().empty() && target ? target->lineageId() : link->lineageUrn();
        if (lineage.empty())
            continue;
        JSONNode reference;
        reference["lineageUrn"] = lineage;
        reference["version"] = LinkUtility::versionNumFromVersionURI(std::wstring_view(link->versionUrn()));
        reference["kind"] = drawing ? "DRAWING" : link->linkType() == LinkInfo::derived ? "DERIVED" : "XREF";
        reference["name"] = DesignStates::get()->shownName(*link);
        references.push_back(reference);
    }
}

/// Adds the data of a configured design. Its configurations are created during the upload. If it was
/// converted from a standard design, that one becomes the first configuration.
void describeConfigurations(const Document& document, const JSONRef& version) {
    auto* const store = CloudFileStore::get();
    const auto file = document.isConfiguredDesign() ? store->fileByPath(toPath(document.path())) : nullptr;
    if (!file)
        return;
    version["subType"] = CloudFileUtility::ConfiguredDesignSubType;
    version["converts"] = file->openArguments["converts"].asHString();
    // Designs still refer to configurations that were lost when an older backup was put back.
    for (const auto& [path, copy] : AutoSaveController::get()->getAutoSavedFiles()) {
        const ConfigurationTable* const table =
            copy.isLostConfigurationOf(file->lineageUrn) ? ConfigurationTable::of(&document) : nullptr;
        if (const Entity* const row = table ? table->row(copy.fileName) : nullptr)
            version["members"][ConfigurationTable::keyOf(row)] = copy.lineageID;
    }
    if (!file->isConfiguredDesign)
        store->change(file->localPath, [](CloudFile& record) { record.isConfiguredDesign = true; });
}

/// Adds the name of the new milestone. If "createVersionAction" in the design's record is its lineage, a
/// notice tells the user after the upload that the milestone was created. The entry is removed from the
/// record, since it applies to one save only.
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

/// Puts each saved design of a project into the upload queue.
class SavedDesigns : public DocumentEventSite, public CloudFileStoreEventSite {
public:
    SavedDesigns() {
        DocumentEventSource::get()->subscribe(this);
        CloudFileStoreEventSource::get()->subscribe(this);
    }

private:
    /// Sets the document's data from the record of the cached file. This also happens for components of other
    /// designs.
    void documentHalfOpened(DocumentEvent& event) override {
        Document* const document = event.document();
        const auto file = EarlierVersions::openVersion(*document);
        noteLostReferences(*document, file.get());
        if (!file)
            return;
        // The time of the folder is that of the last use. Designs that were not used for a long time are
        // removed from the cache first.
        std::error_code ignored;
        fs::last_write_time(file->localPath.parent_path(), fs::file_time_type::clock::now(), ignored);
        document->lineageId(ToIString(file->lineageUrn));
        document->parentFolderUrn(ToIString(file->parentFolderUrn));
        document->projectId(ToIString(file->projectId));
        document->setIsConfigMember(Store::isConfigurationFolder(file->parentFolderUrn));
        if (document->isConfigMember() || CloudFileStore::get()->isBeingConverted(file->lineageUrn))
            document->readOnly(ROType::noWritePermission, true);
        followSeparateCopies(*document);
        markUnsent(*document, *file);
        if (!document->isNoUI())
            return;
        document->isCloud(true);
        // If a colleague saves a later version, the user is asked before he replaces it. An earlier version
        // is read-only until he makes it the latest, which replaces all versions that there are now.
        document->replaceableVersion(
            file->isWorkingCopy() ? file->versionNumber : EarlierVersions::newestVersion(file->lineageUrn));
        // The design may have been renamed since it was last saved.
        if (!file->name.empty())
            document->setDocumentNameSilently(file->name);
        document->url(ToIString(file->versionUrn));
        document->lineageUrl(file->isReady() ? ToIString(file->lineageUrn) : IString());
    }

    /// Marks a design as changed if its last save was never uploaded, because the upload was cancelled,
    /// refused or not queued. The record names the version before that save, so the changes still have to be
    /// saved.
    static void markUnsent(Document& document, const CloudFile& file) {
        if (isRefused(file.localPath))
            return markUnsaved(document);
        if (neverArrived(file)) {
            unsentSaves()[file.localPath] = Unsent::interrupted;
            return markUnsaved(document);
        }
        unsentSaves().erase(file.localPath);
        std::error_code ignored;
        fs::remove(unsentMark(file.localPath), ignored);
    }

    /// Gives each design of a project a part number with its first version. Marks the cached file as unsent
    /// until its upload is queued, so that the changes aren't forgotten if the program ends before. If the
    /// document lacks the last save in the cached file, that save is kept for recovery.
    void documentPreSave(DocumentEvent& event) override {
        Document& document = *event.document();
        changed_ = nullptr;  // undo has perhaps made a design unchanged before
        formerBase_ = document.base();
        // Otherwise this would count as Save As Latest, which passes versions of others.
        if (!document.isCloudTipVersion() && lacksOnlyLinks(document))
            EarlierVersions::followedSeparateCopies(document);
        if (!document.newRootPartNumber().empty())
            PartNumbers::set(document, document.newRootPartNumber());
        else if (document.isCloud() && PartNumbers::of(document).empty())
            PartNumbers::set(document, PartNumbers::next());
        document.newRootPartNumber({});
        const auto cached =
            document.isCloud() ? CloudFileStore::get()->fileByPath(toPath(document.path())) : nullptr;
        if (!cached)
            return;
        contained_.erase(&document);
        if (document.replacesOtherWork() || document.isRecoveredFile())
            contained_[&document] = recoveryCopyOf(*cached, document.base());
        if (document.replacesOtherWork()) {
            LongWork::run(
                StringTable::getLocalizedString("KsData", "ReplacingLatest", "Preparing the latest version"),
                [&](Progress&) { event.addStatus(keepUnsent(*cached, replacedByOthers())); });
        } else {
            noteContained(*cached);
        }
        // If earlier saves haven't arrived either, they have already replaced the last version in the file.
        std::error_code ignored;
        if (cached->isReady() && !fs::exists(unsentMark(cached->localPath), ignored) &&
            CloudFileStore::get()->queuedFiles(cached->localPath).empty())
            keepLastVersion(cached->localPath, cached->localPath);
        std::ofstream(unsentMark(cached->localPath));
    }

    /// A save first makes the design unchanged. If it was unchanged before, there is no such event, and it is
    /// only saved along with a changed component.
    void onDocumentChange(DocumentChangeEvent& event) override {
        if (event.postDirtyFlagChanged() && !event.document()->isDirty())
            changed_ = event.document();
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
        more["properties"]["shown"] = JSONNode(nlohmann::json(EarlierVersions::shownNow(*document)).dump());
        describeMilestone(*document, more);
        more["recent"] = !document->openedForReference();
        more["savedOffline"] = store->isOffline();
        const auto item =
            store->isOffline() ? std::nullopt : LocalService::get()->item(ToHString(document->lineageId()));
        more["bringsBack"] = item && item->trashed;
        // The user has chosen Save As Latest.
        if (!document->isCloudTipVersion()) {
            more["replaces"] = EarlierVersions::newestVersion(ToHString(document->lineageId()));
            more["replacesOthers"] = document->replaceableVersion();
        }
        const fs::path file = toPath(document->path());
        forgetLostReferences(file);
        const bool hadChanges = !document->isOpen() || std::exchange(changed_, nullptr) == document;
        const bool isSavedAlong = !hadChanges && !more.exists("replaces");
        more["isSavedAlong"] = isSavedAlong;
        if (isSavedAlong)
            AutoSaveController::get()->replaceBase(formerBase_, document->base());
        // The queue is asked before the version, since an upload can end in between.
        const auto waiting = store->queuedFiles(file);
        if (const auto open = EarlierVersions::openVersion(*document))
            describeBase(more, waiting, open->versionNumber);
        const Status queued = store->queueUpload(file, document->description(), event.requestInfo, more);
        if (queued.isError()) {
            unsentSaves()[file] = Unsent::notQueued;
            // The changes are only on this computer, so the document is marked as changed again.
            document->markDirty(false);
            return event.addStatus(queued);
        }
        unsentSaves().erase(file);
        std::error_code ignored;
        fs::remove(unsentMark(file), ignored);
        if (const auto copy = contained_.extract(document); copy && !copy.mapped().empty())
            AutoSaveController::get()->deleteARecoveryFile(copy.mapped());
        // These belong only to the saved version.
        document->description({});
        document->milestone({});
    }

    /// After a conversion to a configured design, the original design is no longer marked as being converted.
    /// It is a configuration now, or unchanged if the upload was cancelled.
    static void endConversion(const CloudFile& file) {
        CloudBrowser::Browser::get()->setFileStatus(file.openArguments["converts"].asHString(),
                                                    CloudBrowser::File::complete);
    }

    void fileUploaded(CloudFileStoreEvent& event) override {
        // Files that the upload queue has imported are not in the cache.
        const auto file = CloudFileStore::get()->fileByPath(toPath(event.filePath));
        if (!file)
            return;
        endConversion(*file);
        // While the document was being saved, it could not follow yet.
        followArrival(file->localPath);
    }

    /// A new design that never arrived can only be opened from its row in the job list, and so can changes to
    /// a design that was deleted since. The row is removed after a day. Then they become a recovery copy.
    void userAuthenticated(CloudFileStoreEvent&) override {
        std::set<HString> listed;
        for (const auto& job : JobManager::Manager::get()->jobs())
            listed.insert(job->description()["attachment"]["lineageUri"].asHString());
        for (const CloudFile& file : CloudFileStore::get()->files()) {
            if (!listed.contains(file.lineageUrn))
                recoverUnlisted(file);
        }
    }

    void uploadCanceled(CloudFileStoreEvent& event) override {
        const fs::path file = toPath(event.filePath);
        // The event is also fired for a cancelled import, whose file belongs to the user.
        const auto cached = CloudFileStore::get()->fileByPath(file);
        if (!cached)
            return;
        endConversion(*cached);
        if (std::error_code ignored; fs::exists(unsentMark(file), ignored))
            unsentSaves().try_emplace(file, Unsent::interrupted);
    }

    /// When a changed design is closed, a save that could not be queued is discarded with the other changes.
    /// So is an interrupted or refused one that became `unwanted`, since the user chose not to save the
    /// design. This happens before other documents that show the design open its file again.
    void documentClosed(DocumentEvent& event) override {
        const auto unsent = unsentSaves().find(toPath(event.document()->path()));
        if (unsent == unsentSaves().end() || unsent->second == Unsent::interrupted ||
            !event.document()->isDirty() || Utility::keepsChanges(*event.document()) ||
            AutoSaveController::get()->remoteTermination())
            return;
        const fs::path file = unsent->first;
        if (unsent->second == Unsent::unwanted)
            CloudFileStore::get()->giveUpRefusedSaves(file);
        else
            giveUpUnsentSave(file);
    }

    /// The user was told that these designs were saved, so the question has to say what of this is lost too.
    /// The question about a recovered design only concerns its recovery copy and the lost version that stays.
    void documentSaveMsgGettingDisplayed(DocumentSaveMsgEvent& event) override {
        const IString changes =
            StringTable::getLocalizedString("KsData", "RefusedSavesDiscarded",
                                            "They include everything in <b>%1%</b> that was saved, but is "
                                            "neither in its project nor on its way there.");
        const IString all = StringTable::getLocalizedString(
            "KsData", "RefusedDesignDiscarded",
            "Without saving, the whole design <b>%1%</b> is lost, since it has never reached its project.");
        const IString stays = StringTable::getLocalizedString(
            "KsData", "UnsentComponentStays",
            "What was saved in <b>%1%</b> stays on this computer, since another design contains it. Other "
            "computers get it only when you save it again.");
        const IString kept =
            StringTable::getLocalizedString("KsData", "UnsentSaveKept",
                                            "What was saved in <b>%1%</b> is kept: to get it back, choose "
                                            "Recover Documents in the File menu.");
        const auto add = [&event](const IString& text, const Document& design) {
            event.getAdditionalMsgs().push_back(
                (boost::wformat(text) % Strings::sanitizeName(DesignStates::get()->shownName(design))).str());
        };
        for (const Document* design : event.lost()) {
            if (AutoSaveController::get()->containsLostVersion(design))
                add(kept, *design);
        }
        if (event.document()->isRecoveredFile())
            return;
        std::vector<Document*> closing = event.lost();
        closing.push_back(event.document());
        for (const Document* design : event.lost()) {
            const auto file = CloudFileStore::get()->fileByPath(toPath(design->path()));
            if (!file || !isOnlyHere(file->localPath))
                continue;
            const bool isOnItsWay =
                CloudFileStore::get()->isLineageQueued(file->lineageUrn) && !isRefused(file->localPath);
            const IString& lost = isKeptForRecovery(*file)            ? kept
                                  : file->isReady() || isOnItsWay     ? changes
                                  : isUsed(file->lineageUrn, closing) ? stays
                                                                      : all;
            add(lost, *design);
        }
    }

    /// Only compared, since the design may be gone.
    const Document* changed_ = nullptr;
    /// The base of the document that is being saved, before the save.
    HString formerBase_;
    /// Recovery copies of earlier saves that the next saves of these documents contain.
    std::map<const Document*, IString> contained_;
};

[[maybe_unused]] const auto* const savedDesigns = new SavedDesigns;

}  // namespace

}  // namespace Ks::CloudService
