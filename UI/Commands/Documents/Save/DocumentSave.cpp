#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DefaultMaterial.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/Presence.h"
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/NotifyDocumentTabOnSave.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/SaveChecks.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QDateTime>

namespace fs = std::filesystem;

namespace Ku::Commands::Utils {

const Ks::UniqueString* argumentName(std::string_view name) {
    return Ks::UniqueString::find(name, true);
}

bool isOffline() {
    return Ks::OfflineFileCache::get()->isOffline();
}

Ks::IString defaultDescriptionText() {
    return localizedString("UserSavedDescription", "User Saved");
}

namespace {

using OpCode = DocumentUtils::OpCode;
using SaveKind = DocumentUtils::SaveKind;
using SaveOptions = DocumentUtils::SaveOptions;

/// If the new default material is still being downloaded, warns the user that the saved design has the former
/// one.
void warnOfFormerMaterial() {
    if (!Ks::DefaultMaterialOptionGroup::get()->isDownloadingDefaultMaterial())
        return;
    Ks::OldNotificationCenter::get()->sendNotification(
        localizedString("DownloadDefaultVisualMaterialSaveTitleStr", "Warning"), {},
        localizedString(
            "DownloadDefaultVisualMaterialWhenSaveTextStr",
            "This design was saved before your default material could be downloaded, so the previous "
            "default material is still applied to the saved design."),
        {}, L"DownloadDefaultMaterialSaveUserID",
        Ks::OldNotificationType::makeByType(Ks::OldNotificationType::finished));
}

/// The description and the milestone of a new version. `milestoneDocuments` tells by lineage which of the
/// designs that are saved together become milestones too.
struct VersionLabel {
    Ks::IString description;
    bool isMilestone = false;
    bool isDefaultName = false;
    Ks::IString milestoneName;
    std::map<Ks::IString, bool> milestoneDocuments;
};

/// Returns the name by which the user knows the earlier version that is open: its number, its milestone or
/// the time when it was saved.
Ks::IString nameOfVersion(const Ks::Document* document) {
    const Ks::HString url = Ks::ToHString(document->url());
    if (!Ks::Utility::isVersionRebrandingEnabled())
        return L"v" + std::to_wstring(Ks::LinkUtility::versionNumFromVersionURI(url));
    const auto file = Ks::CloudBrowser::Browser::get()->getFileById(Ks::ToHString(document->lineageUrl()));
    const auto version = file ? file->versions().find(url) : nullptr;
    if (!version)
        return {};
    if (!version->milestone().empty())
        return Ks::ToIString(version->milestone());
    // The description is stored, and people in other time zones read it.
    const auto time = QDateTime::fromMSecsSinceEpoch(version->creationTime());
    return Ks::timeText(time) + L" " + time.timeZoneAbbreviation().toStdWString();
}

Ks::IString usualDescription(const Ks::Document* document, SaveKind kind, ConfigurationState state) {
    if (state == ConfigurationState::convert)
        return localizedString("UserSavedDescriptionSaveAsCD", "Create Configured Design");
    if (kind == SaveKind::asLatest && !Ks::Strings::trimmed(document->url()).empty())
        return localizedString("UserSavedDescriptionSaveAsLatest_Time", "Saved as latest from %1%",
                               nameOfVersion(document));
    return defaultDescriptionText();
}

/// Adds an argument for analytics: whether all, some or none of the designs that belong together can be
/// saved.
void noteSavableDocuments(CommandContext* context, bool someSavable, bool someUnsavable) {
    if (context)
        context->addArgument(CyclonNewItemCmdDef::savableDocs(), !someUnsavable ? L"All"
                                                                 : someSavable  ? L"Partial"
                                                                                : L"None");
}

/// Asks for the description and the milestone. Returns false when the user cancels.
bool askForLabel(Ks::Document* document, const SaveOptions& options, ConfigurationState state,
                 const Ks::IString& usual, VersionLabel& label) {
    // The save may convert the design to a configured one, which can't have a milestone.
    const bool asksForMilestone =
        state != ConfigurationState::convert || !Ks::Utility::isConfigVersionsOnDemandEnabled();
    return asksForMilestone ? LabelDescriptionDialog::getDescriptionAndMilestoneForLabel(
                                  document, label.description, label.milestoneName, label.isMilestone,
                                  label.isDefaultName, label.milestoneDocuments, usual, options.customMessage,
                                  options.kind == SaveKind::asLatest)
                            : LabelDescriptionDialog::getDescriptionForLabel(label.description, usual,
                                                                             options.customMessage);
}

/// Sets the milestone from the command's arguments, unless they name another design. If
/// "createVersionAction" in the design's record is its lineage, a notice confirms the milestone after the
/// upload.
void takeMilestoneFromArguments(CommandContext* context, Ks::Document* document) {
    if (!Ks::CloudBrowser::MilestoneCloudUtil::enabled() || !context ||
        context->argumentAsString(CyclonNewItemCmdDef::isMilestoneChecked()) != L"true")
        return;
    const Ks::IString lineage = context->argumentAsString(argumentName("extUrn"));
    if (!lineage.empty() && lineage != document->lineageUrl())
        return;
    document->milestone(context->argumentAsString(CyclonNewItemCmdDef::milestoneName()));
    auto* const store = Ks::CloudService::CloudFileStore::get();
    store->change(Ks::toPath(document->path()), [&](Ks::CloudService::CloudFile& file) {
        const Ks::IString action = context->argumentAsString(argumentName("createVersionAction"));
        file.openArguments["createVersionAction"] = action.empty() ? document->lineageUrl() : action;
    });
}

void labelDocuments(const std::vector<Ks::Document*>& documents, const VersionLabel& label,
                    CommandContext* context) {
    for (Ks::Document* document : documents) {
        document->description(label.description);
        if (!Ks::takesMilestone(*document)) {
            document->milestone({});
            continue;
        }
        const auto answer = label.milestoneDocuments.find(document->lineageId());
        const bool wasAsked = answer != label.milestoneDocuments.end();
        if (wasAsked)
            document->milestone(answer->second ? label.milestoneName : L"");
        if (!wasAsked || !answer->second)
            takeMilestoneFromArguments(context, document);
    }
    if (!context)
        return;
    context->addArgument(CyclonNewItemCmdDef::labelArgument(), label.description);
    if (!label.isMilestone)
        return;
    context->addArgument(CyclonNewItemCmdDef::isMilestoneChecked(), L"true");
    context->addArgument(CyclonNewItemCmdDef::isMilestoneDefaultNameUsed(),
                         label.isDefaultName ? L"true" : L"false");
    context->addArgument(CyclonNewItemCmdDef::milestoneName(), label.milestoneName);
}

/// Marks designs that refer to a saved one as changed, so that the user can also save a version of them with
/// its new content. If the document is a copy, designs that refer to its original have no new content.
void markReferring(Ks::Document* document, const std::vector<Ks::Document*>& saved, bool isCopy) {
    const auto isSaved = [&saved](const Ks::Document* one) {
        return std::find(saved.begin(), saved.end(), one) != saved.end();
    };
    // The user may have removed a component from an assembly since he edited it there.
    const auto containsSaved = [&](const Ks::Document& one) {
        return std::ranges::any_of(one.linkMgr()->allLinkInfos(), [&](const auto& entry) {
            const Ks::Document* const component = entry.second->toDocument();
            return isSaved(component) && !(isCopy && component == document);
        });
    };
    const Ks::Document* context = document->contextDocumentForRWOpen().get();
    for (const auto& chain : (context ? context : document)->refdRWDocChains()) {
        bool passedSaved = false;
        for (auto one = chain.rbegin(); one != chain.rend(); ++one) {
            if (!*one)
                continue;
            if (isSaved(one->get())) {
                passedSaved = true;
            } else if (passedSaved) {
                if (Ks::Utility::isSavedWithComponents(*one->get()) && containsSaved(*one->get()))
                    one->get()->markDirty(false);
                break;
            }
        }
    }
}

void reportFailedItem(const Ks::Document* document) {
    DocumentUtils::removeTempSidePanelItem(document->path(), document->parentFolderUrn(),
                                           document->displayName());
}

/// For Save As, adds to the request from which design and version the copy was made.
void noteOrigin(const Ks::Document* document, const DocumentUtils::RequestInfo& info) {
    if (!info || (info->workflowId != "saveas" && info->workflowId != "osaveas"))
        return;
    const auto take = [](auto& into, const auto& value) {
        if (!value.empty())
            into = value;
    };
    take(info->sourceVersionUrn, Ks::ToHString(document->sourceVersionUrn()));
    take(info->sourceLineageUrn, Ks::ToHString(document->sourceLineageUrn()));
    take(info->newRootPartNumber, document->newRootPartNumber());
    info->isSaveAsNew = true;
}

/// Sets the description of the new version: the caller's, or else the one that the user enters. Returns false
/// when the user cancels or the design can't be saved any more.
bool chooseLabel(Ks::Document* document, const SaveOptions& options, ConfigurationState state,
                 VersionLabel& label, Ks::Status& status) {
    const Ks::IString usual = usualDescription(document, options.kind, state);
    if (!options.description.empty()) {
        label.description =
            options.description == DocumentUtils::defaultDescription ? usual : options.description;
        return true;
    }
    Ks::Utility::UnsavableDocuments unsavable;
    const auto savable =
        Ks::Utility::getSavableDocuments(document, unsavable, options.kind == SaveKind::asLatest);
    noteSavableDocuments(options.context, !savable.empty(), !unsavable.empty());
    if (!askForLabel(document, options, state, usual, label))
        return false;
    // While the user was writing the description, somebody may have taken away his permission to save, or
    // deleted the folder.
    Ks::Presence::refreshPermissions();
    if (document->isCloud() && !checkSavable(document, status))
        return false;
    if (label.description.empty())
        label.description =
            isOffline() ? localizedString("UserSavedDescriptionOffline", "Updated From Offline Mode") : usual;
    return true;
}

bool writeDocument(Ks::Document* document, bool asLatest, const DocumentUtils::RequestInfo& info,
                   ConfigurationState state, Ks::Status& status) {
    if (asLatest) {
        if (info) {
            info->isSaveAsLatest = true;
            info->sourceVersionUrn = Ks::ToHString(document->url());
            info->sourceLineageUrn = Ks::ToHString(document->lineageUrl());
        }
        return document->saveAsLatest(status, info);
    }
    Ks::IConfigMemberUtil::get()->takeSaveState(document, int(state));
    return document->save(status, info);
}

/// Saves the next version of a design in its item.
OpCode saveInPlace(Ks::Document* document, SaveOptions options, Ks::Status& status) {
    noteOrigin(document, options.info);
    Ks::Presence::refreshPermissions();
    bool asLatest = options.kind == SaveKind::asLatest;
    if (document->isCloud() && !(checkSavable(document, status) && checkComponents(document, status) &&
                                 checkNewerVersions(document, asLatest, status)))
        return OpCode::keepOpen;
    // The user may have agreed to save over the newer version of a colleague.
    if (asLatest)
        options.kind = SaveKind::asLatest;
    const SaveConfiguration configuration =
        querySaveConfiguration(document, false, false, true, options.context);
    if (configuration.action != SaveAction::save) {
        appLog(Ks::LogType::information, "The save was cancelled at the question about configurations");
        return OpCode::keepOpen;
    }
    VersionLabel label;
    if (!chooseLabel(document, options, configuration.state, label, status))
        return OpCode::keepOpen;
    // Checked after all other dialogs, since a colleague can delete the design while they are open.
    if (!checkIfProperLocationSetForCIP(document, document->projectId()) ||
        !checkStillInProject(document, status))
        return OpCode::keepOpen;

    const auto savable = Ks::Utility::getSavableDocuments(document, asLatest);
    const NotifyDocumentTabOnSave tabs;
    std::error_code ignored;  // without the folder, writing the file fails and reports that
    fs::create_directories(Ks::toPath(document->path()).parent_path(), ignored);
    document->description(label.description);
    labelDocuments(savable, label, options.context);
    // Only the design itself is an earlier version that becomes the latest.
    if (asLatest && label.description == usualDescription(document, options.kind, configuration.state)) {
        for (Ks::Document* const saved : savable) {
            if (saved != document)
                saved->description(defaultDescriptionText());
        }
    }

    const bool wasOnDisk = document->isOnDisk();
    if (wasOnDisk && configuration.state == ConfigurationState::convert)
        return saveAsConfiguredDesignWithConversion(document, label.description, label.isMilestone,
                                                    label.isDefaultName, label.milestoneName, options.closing,
                                                    status)
                   ? OpCode::done
                   : OpCode::keepOpen;
    const bool saved = writeDocument(document, asLatest, options.info, configuration.state, status);
    // If the design's file has moved since the last save, other open designs refer to the new path from now
    // on. This isn't done for a new item, since the design that it was copied from is still at its path.
    const Ks::IString& previous = document->previousSavePath();
    if (saved && wasOnDisk && !previous.empty() && previous != document->path())
        Ks::DocumentMgr::get()->remap(previous, document->path());

    // Components are saved with their assembly, so they need new thumbnails too.
    saveThumbnails(savable);
    if (!saved || status.isError()) {
        status.addError(localizedString("DocumentUtils_ErrorSaving", "Save of document %1% failed",
                                        document->displayName()));
        reportFailedItem(document);
        if (!document->isOnDisk())
            document->clearPath();
        return OpCode::keepOpen;
    }
    markReferring(document, savable, !wasOnDisk);
    sendConfiguredDesignProgress(document->path());
    return OpCode::done;
}

OpCode saveAsNew(Ks::Document* document, const SaveOptions& options, Ks::Status& status) {
    const bool isCopy = options.kind == SaveKind::asNewItem;
    if (isCopy)
        followMovedComponents(*document, !Ks::CloudService::isRefused(Ks::toPath(document->path())));
    const DocumentIdentity before(document);
    const OpCode result = querySaveNewDocument(document, options, /*offerDontSave=*/false, status);
    if (result == OpCode::done) {
        if (isCopy)
            leaveFormerItem(document, before);
        DocumentUtils::updateLinks(document);
    }
    if (!before.url().empty())
        document->sourceVersionUrn(before.url());
    if (!before.lineageUrl().empty())
        document->sourceLineageUrn(before.lineageUrl());
    return result;
}

}  // namespace

ChoicesOfOneSave::~ChoicesOfOneSave() {
    if (--depth_ > 0)
        return;
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        document->description({});
        document->milestone({});
        document->newRootPartNumber({});
    }
}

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
      isConfigured_(document->isConfiguredDesign()),
      hasRules_(Ks::ConfigurationTable::of(document) && Ks::ConfigurationTable::of(document)->hasRules()),
      onDisk_(document->isOnDisk()),
      isCloud_(document->isCloud()),
      isLatest_(document->isCloudTipVersion()),
      isConfigMember_(document->isConfigMember()),
      isRecovered_(document->isRecoveredFile()),
      // Includes unsaved changes of components. If these are saved and then the save of the design fails, the
      // design still has to be saved.
      dirty_(!Ks::UnsavedWork(document).isEmpty()),
      numbering_(*document) {
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
        if (!Ks::EarlierVersions::isPinned(*link))
            following_.emplace_back(link, link->versionUrn());
    }
}

void DocumentIdentity::giveUpRefusedSaves() const {
    if (!isRecovered_)
        Ks::CloudService::CloudFileStore::get()->giveUpRefusedSaves(Ks::toPath(path_));
}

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
    document_->newRootPartNumber({});
    Ks::PartNumbers::set(*document_, partNumber_);
    numbering_.restore();
    Ks::ConfigurationTable::markConfigured(*document_, isConfigured_);
    if (auto* const table = Ks::ConfigurationTable::of(document_.get()))
        table->hasRules(hasRules_);
    // The attempt to save a copy of an earlier version has pinned these links. They follow the newest
    // versions again.
    for (const auto& [link, versionUrn] : following_) {
        if (Ks::EarlierVersions::isPinned(*link))
            Ks::EarlierVersions::unpin(*link, versionUrn);
    }
    if (!dirty_)
        document_->clearChange();
    else if (!document_->isDirty())
        document_->markDirty(false);
}

OpCode DocumentUtils::saveDocument(Ks::Document* document, Ks::Status& status, SaveOptions options) {
    if (!document) {
        appLog(Ks::LogType::error, "There is no design to save");
        return OpCode::keepOpen;
    }
    warnOfFormerMaterial();
    const bool getsItem = options.kind == SaveKind::asNewItem || document->path().empty();
    return getsItem ? saveAsNew(document, options, status)
                    : saveInPlace(document, std::move(options), status);
}

void DocumentUtils::addMilestoneVersionArguments(CommandContext& context, const Ks::IString& milestoneName,
                                                 const Ks::IString& lineageUrn,
                                                 const Ks::IString& versionedLineageUrn) {
    context.addArgument(CyclonNewItemCmdDef::milestoneName(), milestoneName);
    context.addArgument(CyclonNewItemCmdDef::isMilestoneChecked(), L"true");
    context.addArgument(argumentName("extUrn"), lineageUrn);
    context.addArgument(argumentName("createVersionAction"), versionedLineageUrn);
}

void DocumentUtils::updateLinks(Ks::Document* document) {
    if (!document || document->path().empty() ||
        !Ks::CloudService::CloudFileStore::get()->isCloudFile(Ks::toPath(document->path())))
        return;
    Ks::LinkMgr* const links = document->linkMgr();
    for (const auto& [name, link] : Ks::LinkInfos(links->allLinkInfos())) {
        if (link->linkType() == Ks::LinkInfo::own)
            continue;
        link->fromPath(document->path());
        const Ks::Document* target = link->toDocument();
        if (!target)
            target = Ks::DocumentMgr::get()->document(link->resolvedToPath());
        if (!target)
            target = Ks::DocumentMgr::get()->document(link->toPath());
        if (target)
            links->updateLinkName(link, Ks::LinkMgr::getLinkName(target));
    }
}

}  // namespace Ku::Commands::Utils
