#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/UploadNews.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/DefaultMaterial.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/Presence.h"
#include "UI/Client/Windows/NotifyDocumentTabOnSave.h"
#include "UI/Commands/Documents/Save/SaveChecks.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Documents/Save/VersionLabel.h"
#include "UI/Commands/Support/Localized.h"

namespace fs = std::filesystem;

namespace Ku::Commands::Utils {

const Ks::UniqueString* argumentName(std::string_view name) {
    return Ks::UniqueString::find(name, true);
}

bool isOffline() {
    return Ks::OfflineFileCache::get()->isOffline();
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

/// Marks designs that refer to a saved one as changed, so that the user can also save a version of them with
/// its new content. He needn't, so closing them doesn't ask about that alone. If the document is a copy,
/// designs that refer to its original have no new content.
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
    // The design inside which the document was edited counts only while it still shows the document.
    Ks::Document* const context = document->contextDocumentForRWOpen().get();
    const auto shown = Ks::Utility::getTopologicallySortedChildren(context, false);
    const bool isShown = std::ranges::find(shown, document) != shown.end();
    for (const auto& chain : (isShown ? context : document)->refdRWDocChains()) {
        bool passedSaved = false;
        for (auto one = chain.rbegin(); one != chain.rend(); ++one) {
            if (!*one)
                continue;
            if (isSaved(one->get())) {
                passedSaved = true;
            } else if (passedSaved) {
                if (Ks::Utility::isSavedWithComponents(*one->get()) && containsSaved(*one->get()))
                    Ks::StepOrder::markReferring(*one->get());
                break;
            }
        }
    }
}

bool write(Ks::Document* document, const SaveOptions& options, ConfigurationState state, Ks::Status& status) {
    if (options.kind == SaveKind::asLatest)
        return document->saveAsLatest(status, options.info);
    const auto takeBack = Ks::IConfigMemberUtil::get()->takeSaveState(document, int(state));
    const bool isWritten = document->save(status, options.info);
    if (!isWritten || status.isError())
        takeBack();
    return isWritten;
}

/// Writes the new versions of the design and of its changed components.
OpCode store(Ks::Document* document, const SaveOptions& options, ConfigurationState state,
             const VersionLabel& label, Ks::Status& status) {
    const auto saved = Ks::Utility::getSavableDocuments(document, options.kind == SaveKind::asLatest);
    // The save can make a design refer to other components.
    const std::vector<Ks::StrongRef<Ks::Document>> kept(saved.begin(), saved.end());
    const NotifyDocumentTabOnSave tabs;
    std::error_code ignored;  // without the folder, writing the file fails and reports that
    fs::create_directories(Ks::toPath(document->path()).parent_path(), ignored);
    label.apply(document, saved, options.context);

    const bool isLeftOut = document->isCloud() && document->isOvertaken() && !saved.empty() &&
                           std::ranges::find(saved, document) == saved.end();
    const bool wasOnDisk = document->isOnDisk();
    if (wasOnDisk && state == ConfigurationState::convert)
        return saveAsConfiguredDesignWithConversion(document, label, options.closing, status)
                   ? OpCode::done
                   : OpCode::keepOpen;
    const bool isWritten = write(document, options, state, status);
    // If the design's file has moved since the last save, other open designs refer to the new path from now
    // on. This isn't done for a new item, since the design that it was copied from is still at its path.
    const Ks::IString& previous = document->previousSavePath();
    if (isWritten && wasOnDisk && !previous.empty() && previous != document->path())
        Ks::DocumentMgr::get()->remap(previous, document->path());

    // Components are saved with their assembly, so they need new thumbnails too.
    saveThumbnails(saved);
    if (!isWritten || status.isError()) {
        status.addError(localizedString("DocumentUtils_ErrorSaving", "Save of document %1% failed",
                                        Ks::DesignStates::get()->shownName(*document)));
        DocumentUtils::removeTempSidePanelItem(document->path(), document->parentFolderUrn(),
                                               document->displayName());
        if (!document->isOnDisk())
            document->clearPath();
        return OpCode::keepOpen;
    }
    if (isLeftOut) {
        Ks::CloudService::QueueItem left;
        left.lineageUrn = Ks::ToHString(document->lineageId());
        left.name = Ks::DesignStates::get()->shownName(*document);
        left.arguments["description"] = label.description;
        Ks::CloudService::UploadNews::leftOut(left);
    }
    markReferring(document, saved, !wasOnDisk);
    sendConfiguredDesignProgress(document->path());
    return OpCode::done;
}

/// Saves the next version of a design in its item. All questions come first.
OpCode saveInPlace(Ks::Document* document, SaveOptions options, Ks::Status& status) {
    Ks::Presence::refreshPermissions();
    bool asLatest = options.kind == SaveKind::asLatest;
    if (document->isCloud() &&
        !(checkSavable(document, status) && checkComponents(document, status, asLatest) &&
          checkNewerVersions(document, asLatest, status)))
        return OpCode::keepOpen;
    // The user may have agreed to save over the newer version of a colleague.
    if (asLatest)
        options.kind = SaveKind::asLatest;
    const SaveConfiguration configuration =
        querySaveConfiguration(document, false, false, true, options.context);
    status += configuration.refusal;
    if (configuration.action != SaveAction::save) {
        appLog(Ks::LogType::information, "The save was cancelled at the question about configurations");
        return OpCode::keepOpen;
    }
    VersionLabel label;
    if (!checkNameOfVersion(*document, configuration.state, status) ||
        !label.choose(document, options, configuration.state, status))
        return OpCode::keepOpen;
    // Checked after all other dialogs, since a colleague can save or delete the design while they are open.
    if (!checkIfProperLocationSetForCIP(document, document->projectId()) ||
        !checkStillInProject(document, status) ||
        (document->isCloud() && !checkNewerVersions(document, asLatest, status, true)))
        return OpCode::keepOpen;
    if (asLatest)
        options.kind = SaveKind::asLatest;
    return store(document, options, configuration.state, label, status);
}

/// Asks for the place of a new item, and saves the first version there.
OpCode saveAsNew(Ks::Document* document, const SaveOptions& options, Ks::Status& status) {
    DocumentIdentity before(document);
    if (options.kind == SaveKind::asNewItem)
        before.keepForHolders();
    const OpCode result = querySaveNewDocument(document, options, /*offerDontSave=*/false, status);
    if (result != OpCode::done)
        return result;
    if (options.kind == SaveKind::asNewItem)
        leaveFormerItem(document, before);
    DocumentUtils::updateLinks(document);
    return result;
}

}  // namespace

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
