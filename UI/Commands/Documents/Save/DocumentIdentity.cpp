/*
 * Records what ties a design to its item before a save gives it a new one, so that the former
 * state can be put back or handed to other designs. The constructor must run while the design
 * still has its old identity, and keepForHolders() before the save, since it copies the unsaved
 * content. Afterwards restore() returns the recorded values to the same document, while
 * reopenForHolders() serves the designs that still refer to the former item, using the copy if
 * there is one.
 */
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"

namespace Ku::Commands::Utils {

// Reads everything from the document as it is now. Without a configuration table, hasRules_ is
// false.
DocumentIdentity::DocumentIdentity(Ks::Document* document)
    : document_(document),
      identifier_(document->identifier()),
      path_(document->path()),
      name_(document->documentName()),
      url_(document->url()),
      lineageUrl_(document->lineageUrl()),
      lineageId_(document->lineageId()),
      partNumber_(Ks::PartNumbers::of(*document)),
      folderUrn_(document->parentFolderUrn()),
      projectId_(document->projectId()),
      base_(document->base()),
      hasRules_(Ks::ConfigurationTable::of(document) && Ks::ConfigurationTable::of(document)->hasRules()),
      onDisk_(document->isOnDisk()),
      isCloud_(document->isCloud()),
      isLatest_(document->isCloudTipVersion()),
      isConfigMember_(document->isConfigMember()),
      isRecovered_(document->isRecoveredFile()),
      lacksSaves_(isRecovered_ && document->replacesOtherWork()),
      // Includes unsaved changes of components. If these are saved and then the save of the design fails, the
      // design still has to be saved.
      dirty_(!Ks::UnsavedWork(document).isEmpty()),
      hadChanges_(document->isDirty()),
      isAsSaved_(Ks::CloudService::hasOnlySavedWork(*document)),
      numbering_(*document) {
    // Only links that aren't pinned yet are recorded, each with its present version, so restore()
    // leaves alone those that were pinned before the save.
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
        if (!Ks::EarlierVersions::isPinned(*link))
            following_.emplace_back(link, link->versionUrn());
    }
}

// Does nothing for a recovered design that replaces other work.
void DocumentIdentity::giveUpRefusedSaves() const {
    const auto file = Ks::toPath(path_);
    if (lacksSaves_)
        return;
    // Asked before the saves are given up, so that the answer describes the state before that
    // call.
    const bool wasOnlyHere = Ks::CloudService::isOnlyHere(file);
    Ks::CloudService::CloudFileStore::get()->giveUpRefusedSaves(file);
    if (wasOnlyHere)
        Ks::CloudService::noteStoredElsewhere(file);
}

// Makes the copy only if the design has a place of changes, is on disk and can be saved. Otherwise
// changes_ stays null and openChanged() isn't used.
void DocumentIdentity::keepForHolders() {
    changedInside_ = Ks::StepOrder::placeOfChanges(*document_);
    if (!changedInside_ || !onDisk_ ||
        Ks::Utility::isDocumentSavable(document_.get()) != Ks::Utility::UnsavableReason::none)
        return;
    changes_ = std::make_unique<Ks::TemporaryFile>(Ks::ToHString(document_->documentType()->extension()));
    changedElsewhere_ = Ks::StepOrder::isChangedElsewhere(*document_, *changedInside_.get());
    // If this fails, the other designs show the stored state.
    if (Ks::Status ignored; !document_->saveCopyAs(Ks::ToIString(changes_->path()), ignored))
        changes_.reset();
    // Components that were never written have no file to be found by, so they are remembered by
    // link name and kept for openChanged() to connect.
    for (const auto& [name, link] : document_->linkMgr()->allLinkInfos()) {
        if (Ks::Document* const component = link->toDocument(); component && !component->isOnDisk())
            newComponents_.emplace_back(name, component);
    }
}

/// Opens the design again as it was before Save As, as a component with unsaved changes.
Ks::StrongRef<Ks::Document> DocumentIdentity::openChanged() const {
    // Needs changes_, which the caller checks. Returns an empty reference if the copy can't be
    // loaded.
    Ks::Status ignored;
    const Ks::StrongRef<Ks::Document> original =
        Ks::DesignFile::load(Ks::ToIString(changes_->path()), !document_->isNoGraphics(), ignored);
    if (!original)
        return {};
    // The copy was loaded from a temporary file, so it takes over the former identifier, path and
    // version data before it is registered with the document manager.
    original->identifier(identifier_);
    original->path(path_);
    original->setDocumentNameSilently(name_);
    original->url(url_);
    original->base(base_);
    original->isCloudTipVersion(isLatest_);
    original->onDisk(true);
    original->isNoUI(true);
    original->openedForReference(true);
    original->contextDocumentForRWOpen(changedInside_);
    original->isRecoveredFile(isRecovered_);
    // These were saved with the copy.
    for (const auto& [name, component] : newComponents_) {
        // The loaded copy has link objects of its own, so the link is found by its name.
        if (const auto link = original->linkMgr()->linkInfo(name))
            link->resolveToDocument(component.get());
        original->linkMgr()->followFirstSave(*component);
    }
    Ks::DocumentMgr::get()->addNew(original);
    Ks::DocumentEvent event(original.get(), Ks::Event::after);
    Ks::DocumentEventSource::get()->fireDocumentHalfOpened(event);
    original->linkMgr()->resolve(ignored);
    // The content comes from the unsaved copy, not from the stored version, so the design has to
    // count as changed.
    original->markChange();
    if (changedInside_)
        Ks::StepOrder::recoverPlace(*original, changedInside_->lineageId(), changedElsewhere_);
    return original;
}

// Links that still carry the old lineage show that the former item is in use. If a design went
// from lineage A to B and an assembly's link still says A, isShown is true and the kept copy is
// opened. Without a usable copy, the stored version is opened instead, but only for a cloud design
// that wasn't recovered. If no link says A, neither is opened.
void DocumentIdentity::reopenForHolders() const {
    const auto leadsToItem = [&](const auto& link) { return link->lineageId() == lineageId_; };
    const bool isShown = std::ranges::any_of(Ks::LinkUsers::linksTo(document_.get()), leadsToItem);
    const auto changed = isShown && changes_ ? openChanged() : Ks::StrongRef<Ks::Document>();
    if (isShown && !changed && !isRecovered_ && isCloud_)
        Ks::DocumentMgr::get()->openStored(path_, url_, base_, document_->isNoGraphics());
    Utils::reopenForHolders(document_.get(), lineageId_);
    // Save As has deleted the recovery copy of these changes.
    auto* const backups = Ks::AutoSaveController::get();
    // Checked only after the holders were served, since the backup is made just for a copy that is
    // still open then.
    if (changed && changed->isOpen() && backups->isAutoSaveCrashRecoveryEnabled())
        backups->backUpInBackground(changed.get());
}

// Puts the recorded values back into the same document object, so references to it stay valid.
void DocumentIdentity::restore() const {
    document_->identifier(identifier_);
    document_->path(path_);
    // The failed save may already have written the new file.
    document_->base(base_);
    document_->isRecoveredFile(isRecovered_);
    document_->onDisk(onDisk_);
    document_->setDocumentNameSilently(name_);
    document_->url(url_);
    document_->lineageUrl(lineageUrl_);
    document_->lineageId(lineageId_);
    document_->isCloud(isCloud_);
    document_->isCloudTipVersion(isLatest_);
    document_->setIsConfigMember(isConfigMember_);
    document_->parentFolderUrn(folderUrn_);
    document_->projectId(projectId_);
    // Cleared so that no number meant for the new item remains beside the former one.
    document_->newRootPartNumber({});
    Ks::PartNumbers::set(*document_, partNumber_);
    numbering_.restore();
    if (auto* const table = Ks::ConfigurationTable::of(document_.get()))
        table->hasRules(hasRules_);
    // The attempt to save a copy of an earlier version has pinned these links. They follow the newest
    // versions again.
    for (const auto& [link, versionUrn] : following_) {
        // A link that followed version 3 and was pinned by the attempt is unpinned with the URN of
        // version 3. One that wasn't pinned meanwhile is left as it is.
        if (Ks::EarlierVersions::isPinned(*link))
            Ks::EarlierVersions::unpin(*link, versionUrn);
    }
    // A design without unsaved work ends up unchanged, even if the attempt marked it. If only a
    // component had changes, dirty_ is true and the design is marked although it had none of its
    // own. A mark that is still there is kept.
    if (!dirty_)
        document_->clearChange();
    else if (!document_->isDirty())
        document_->markDirty(false);
}

}  // namespace Ku::Commands::Utils
