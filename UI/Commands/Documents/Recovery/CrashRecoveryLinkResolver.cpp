#include "UI/Commands/Documents/Recovery/CrashRecoveryLinkResolver.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

namespace Ks {

namespace {

/// Sets the document's item and project. The document was opened from the recovery folder, which doesn't have
/// them.
void syncCloudDocProperties(Document* document, const AutoSavedFileInfo& copy) {
    const auto file = CloudService::CloudFileStore::get()->fileByPath(toPath(document->path()));
    if (!file)
        return;
    document->isCloud(true);
    // If the copy contains the user's last save in the cached file, that is its version, even if it was
    // uploaded after the copy was made. Otherwise the copy lacks what was saved since.
    const auto cached = LocalService::get()->version(file->versionUrn);
    const bool isOlder =
        cached && !copy.versionUrn.empty() &&
        (cached->createdBy != LocalService::get()->currentUserId() || document->replacesOtherWork());
    document->url(ToIString(isOlder ? CloudService::knownVersion(copy.versionUrn, toPath(copy.autoSavedFile))
                                    : file->versionUrn));
    document->lineageId(ToIString(file->lineageUrn));
    document->lineageUrl(file->isReady() ? ToIString(file->lineageUrn) : IString());
    document->parentFolderUrn(ToIString(file->parentFolderUrn));
    document->projectId(ToIString(file->projectId));
    document->isCloudTipVersion(EarlierVersions::isLatest(*document));
    document->replaceableVersion(EarlierVersions::newestVersion(ToHString(document->lineageId())));
    // The file may have been opened as an earlier version. But the recovered changes must be savable.
    if (file->isWorkingCopy())
        OS::platformRemoveReadOnly(file->localPath);
}

/// Whether the design's project still has the version with which the copied work began, and its last save has
/// arrived there or will.
bool isStored(const Document* document, const AutoSavedFileInfo& copy) {
    using CloudService::LastSave;
    const auto place = CloudService::lastSaveOf(ToHString(document->lineageId())).place;
    return document->isOnDisk() && (place == LastSave::inProject || place == LastSave::onItsWay) &&
           (copy.versionUrn.empty() ||
            CloudService::knownVersion(copy.versionUrn, toPath(copy.autoSavedFile)) == copy.versionUrn);
}

/// Marks the links to files of this computer that the design has got since its last save. If such a file is
/// missing, a save would lose the component, also after the user has deleted it and undone that.
void markNewFiles(const Document& document) {
    std::set<IString> stored;
    for (const auto& link : LinkMgr::readLinksFromDisk(document.path()))
        stored.insert(link->name());
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        if (link->lineageUrn().empty() && !stored.contains(name))
            link->attributeValue(LinkUtility::RecoveredAttribute, L"1");
    }
}

}  // namespace

void takeOver(Document* document, const AutoSavedFileInfo& copy, const IString& original) {
    if (original.empty())
        DocumentMgr::get()->remap(document->path(), original);
    document->path(original);
    document->onDisk(!original.empty());
    document->setDocumentNameSilently(copy.fileName);
    document->parentFolderUrn(ToIString(copy.docFolderUrn));
    // The copy can become a design of its own. Its file may still contain the lineage of another design, and
    // links to that would lead to this document.
    const bool isNew =
        copy.lineageID.empty() || (copy.isLostEarlierVersion() && LocalService::get()->item(copy.lineageID));
    document->lineageId(ToIString(isNew ? Store::newLineageId() : copy.lineageID));
    AutoSaveController::get()->autoSavedFileOpened(document, copy.autoSavedFile);
    syncCloudDocProperties(document, copy);
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos())
        link->fromPath(original);
    markNewFiles(*document);
    if (CloudService::followSeparateCopies(*document)) {
        // A component that can't be opened is shown as a missing reference.
        Status ignored;
        document->linkMgr()->resolve(ignored);
        if (CloudService::lacksOnlyLinks(*document))
            EarlierVersions::followedSeparateCopies(*document);
        AssetEvent event(document->activeAsset(), Event::after);
        AssetEventSource::get()->fireAssetRefAdded(event);
    }
    Ku::Commands::Utils::MovedComponents::follow(*document);
    const bool hasBase = isStored(document, copy);
    if (hasBase && copy.isOnlyViewed)
        StepOrder::recoverView(*document);
    else if (!hasBase || !copy.isUnchanged)
        document->markDirty(true);
    StepOrder::recoverPlace(*document, ToIString(copy.changedInside));
    AutoSaveController::get()->recovered(document);
}

CrashRecoveryLinkResolver::CrashRecoveryLinkResolver(Copies copies)
    : copies_(std::move(copies)), stored_(AutoSaveController::get()->getAutoSavedFiles()) {
    LinkResolverMgr::get()->setHighestPriorityLinkResolver(this);
}

bool CrashRecoveryLinkResolver::onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) {
    // The source of a drawing or derived component isn't saved with it, so it is recovered by itself.
    if (link->keepsGeometry())
        return false;
    // An earlier version shows its components as they were then, and not what was changed in others of their
    // files.
    const auto& then = ContextRGNodeForDocumentOpen::current();
    const auto shown = then ? then->node(ToHString(link->lineageId())) : nullptr;
    const AutoSavedFileInfo* newest = nullptr;
    for (const auto& [file, each] : copies_) {
        if (ToIString(each.lineageID) == link->lineageId() &&
            (!shown || shown->filePath() == toPath(each.oriSourceFile)) && stored_.contains(file) &&
            !LinkUtility::namesOtherFile(*link, stored_.at(file).oriSourceFile) &&
            (!newest || each.fileSavedTime > newest->fileSavedTime))
            newest = &each;
    }
    if (!newest || link->lineageId().empty())
        return false;
    const AutoSavedFileInfo& copy = *newest;
    for (const auto& [opened, its] : opened_) {
        if (its.autoSavedFile == copy.autoSavedFile) {
            link->resolveToDocument(opened.get());
            path = opened->path();
            return true;
        }
    }
    Status status;
    Document* const document = DocumentMgr::get()->open(copy.autoSavedFile, true, false, status);
    if (!document) {
        if (!LongWork::wasCancelled(status)) {
            // Only a component that was created in place has no original file.
            appLog(LogType::error, (copy.oriSourceFile.empty() ? L"Failed to recover in place XRef document "
                                                               : L"Failed to recover the changes of ") +
                                       copy.autoSavedFile + L": " + status.toString());
            Ku::MessageBox::error(
                Ku::Commands::localizedString("CrashRecoveryFailureCouldntOpen",
                                              "Auto recovery failed. Could not open the recovered file %1%.",
                                              Strings::sanitizeName(copy.fileName)));
        }
        return false;
    }
    document->openedForReference(true);
    // Without a file, the document keeps the path of its copy until `takeOver`. That tells it from copies of
    // the missing file, which have the same lineage.
    if (!copy.oriSourceFile.empty())
        document->path(copy.oriSourceFile);
    opened_.emplace_back(document, copy);
    link->resolveToDocument(document);
    path = document->path();
    return true;
}

void CrashRecoveryLinkResolver::takeAllOver(Document* design) const {
    for (const auto& [document, copy] : opened_) {
        takeOver(document.get(), copy, copy.oriSourceFile);
        document->contextDocumentForRWOpen(design);
    }
}

}  // namespace Ks
