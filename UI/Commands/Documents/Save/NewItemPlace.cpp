#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CopyMove.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/ProjectForNewFiles.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/SaveTexts.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::Utils {

namespace {

using OpCode = DocumentUtils::OpCode;
using SaveOptions = DocumentUtils::SaveOptions;

/// The name that the user has entered for a save that then failed. The next attempt proposes it again.
struct FailedSave {
    Ks::PassiveRef<Ks::Document> document;
    Ks::IString name;
} failedSave;

/// Returns the name to propose. If the design has no name yet, this is the name that the user has given the
/// root component.
Ks::IString proposedName(const Ks::Document* document) {
    if (failedSave.document.get() == document)
        return failedSave.name;
    if (document->documentName() != localizedString("lclzDefaultDocumentName", "Untitled"))
        return Ks::DesignStates::get()->shownName(*document);
    const auto* adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(document->activeAsset()->adapter());
    const auto* root = adapter ? adapter->rootComponent() : nullptr;
    return root && root->name() != L"(Unsaved)" ? root->name() : document->displayName();
}

/// Returns the folder where the dialog starts, so that related designs are stored together: for a drawing the
/// folder of the design that it shows, and for a design that links to others, such as components, its own
/// folder. Empty for designs without links or outside of projects; the dialog then chooses a folder itself.
Ks::IString relatedLocation(const Ks::Document* document) {
    const bool isDrawing = document->activeAsset()->assetTypeIdentifier() == Ks::drawingAssetType;
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
        if (link->linkType() == Ks::LinkInfo::own)
            continue;
        const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(
            Ks::toPath(isDrawing ? link->resolvedToPath() : link->fromPath()));
        if (file && !file->parentFolderUrn.empty())
            return Ks::ToIString(file->parentFolderUrn);
    }
    return {};
}

}  // namespace

Ks::IString whyNoPlace() {
    return isOffline() ? localizedString("NotAllowSaveInOffline",
                                         "In order to work offline we need an up to date list of your "
                                         "projects. Please return online to automatically refresh the list.")
                       : Ks::DocumentUtils::infoSynchronizingWithCloud();
}

void notifyNoPlace(const wchar_t* onlineKey, const wchar_t* offlineKey) {
    MessageManager::get()->addMessage(Message::make(whyNoPlace(), isOffline() ? offlineKey : onlineKey, 2));
}

/// Returns the folder if it is known without asking: the given one or, in scripts, the one of the last used
/// project.
static DocumentUtils::FolderPointer knownFolder(const Ks::HString& named) {
    auto* const browser = Ks::CloudBrowser::Browser::get();
    DocumentUtils::FolderPointer folder;
    if (!named.empty()) {
        browser->getFolderById(named, folder);
    } else if (Ks::TextCommandMgr::get()->runningTextCmds()) {
        std::shared_ptr<Ks::CloudBrowser::Group> project;
        browser->getGroupById(Ks::CloudBrowser::projectForNewFiles(), project);
        if (project)
            folder = project->rootFolder();
    }
    return folder;
}

Ks::Status whyNoProject() {
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    const Ks::Status listed = hub ? hub->awaitGroups() : Ks::Status();
    return listed.isError() ? listed
                            : Ks::StatusCode::makeError(localizedString(
                                  "LastProjectGone",
                                  "The project that was used last is not available. Choose another one "
                                  "with Dashboard.ActivateProject."));
}

/// Returns a place to save to, and the options that the dialog offers. If no dialog is needed, the design is
/// saved to that place.
static CloudPlace proposePlace(Ks::Document* document, const SaveOptions& options, bool interactive) {
    CloudPlace place;
    place.folder = knownFolder(interactive ? Ks::HString() : options.parentFolder);
    place.name = options.fileName.empty() ? proposedName(document) : options.fileName;
    place.relatedLocation = relatedLocation(document);
    place.show = interactive || !place.folder || (options.dialogs && Ks::TranscriptMgr::get()->replaying());
    place.document = document;
    if (options.kind != DocumentUtils::SaveKind::asNewItem)
        return place;
    Ks::DocumentSaveAsEvent event(document, 0);
    Ks::DocumentEventSource::get()->fireDocumentSaveAs(event);
    place.extension = event.saveAsFileExt();
    place.title = localizedString("SaveAsTitleStr", "Save As");
    place.offerDrawings = document->activeAsset()->assetTypeIdentifier() != Ks::drawingAssetType &&
                          (Ks::Utility::selworthCopyAndSaveOutdatedDrawingEnabled() ||
                           DocumentUtils::documentHasLinkedDrawings(document));
    const auto* const table = Ks::ConfigurationTable::of(document);
    place.offerConfigurationRules = place.includeConfigurationRules = table && table->hasRules();
    // The copy can share the number that the open design has now, which the user may have changed.
    if (DocumentUtils::isEnableSPN(document) && DocumentUtils::getSharedPartNumber(document, true))
        place.partNumber = Ks::PartNumbers::of(*document);
    place.offerPartNumber = !place.partNumber.empty();
    return place;
}

bool mayBeIn(Ks::Document* document, const DocumentUtils::FolderPointer& folder, Ks::Status& status) {
    if (!folder || Ks::CloudBrowser::Browser::get()->supportCrossProjectReference() ||
        !hasCrossProjectDeriveReference(document, Ks::ToIString(folder->projectId())))
        return true;
    status.addError(localizedString("NotSavedOtherProject",
                                    "The design was not saved, because it refers to a design in another "
                                    "project, which this team doesn't allow.") +
                        L" " + useArchiveInstead(),
                    "CANCELLED");
    status.reported(true);
    return false;
}

/// Asks the user for the place, unless it is already decided. If the hub doesn't allow references between
/// projects, a design with derived geometry has to be in the project of its source. After another choice, the
/// user is asked again.
static int choosePlace(CloudPlace& place, bool interactive, Ks::Status& status) {
    while (true) {
        const int result =
            place.show ? SaveFileDialog::getFileNameAndProject(place) : int(SaveFileDialog::confirmed);
        Ks::Status refusal;
        if (result != SaveFileDialog::confirmed || mayBeIn(place.document, place.folder, refusal))
            return result;
        if (!interactive) {
            status += refusal;
            return SaveFileDialog::cancelled;
        }
    }
}

/// Applies the user's choices for Save As to the open document, before `CyclonNewItemCmd` makes it the copy.
static void applyChoices(Ks::Document* document, const CloudPlace& place, bool wasNewest) {
    auto* const drawings = Ks::DocumentSaveAsMgr::get();
    drawings->setCurrentCmdCopyDrawings(place.includeDrawings || drawings->currentCmdCopyDrawings(),
                                        wasNewest);
    // An empty answer means that the copy shares the part number.
    if (place.show && place.offerPartNumber)
        document->newRootPartNumber(place.partNumber.empty() ? Ks::PartNumbers::of(*document)
                                                             : place.partNumber);
    if (auto* const table = Ks::ConfigurationTable::of(document))
        table->hasRules(place.includeConfigurationRules);
    Ks::DocumentSaveAsEvent event(document, 1);
    event.saveAsFileExt(place.extension);
    Ks::DocumentEventSource::get()->fireDocumentSaveAs(event);
}

/// Saves the next version of a new design that an add-in or a script has saved in a project while the user
/// chose a place for it. Otherwise the project would have the design twice.
static OpCode saveAgain(Ks::Document* document, SaveOptions options, Ks::Status& status) {
    MessageManager::get()->addMessage(Message::make(
        localizedString(
            "SavedMeanwhile",
            "The design was saved as %1% while you chose a name and a place for it. What you save is "
            "the next version of %1%.",
            Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(*document))),
        L"SavedMeanwhile", MessageBox::informationIcon));
    options.kind = DocumentUtils::SaveKind::nextVersion;
    // The user has answered a dialog already, which doesn't ask for a description.
    if (options.description.empty())
        options.description = DocumentUtils::defaultDescription;
    return DocumentUtils::saveDocument(document, status, options);
}

OpCode querySaveNewDocument(Ks::Document* document, const SaveOptions& options, bool offerDontSave,
                            Ks::Status& status) {
    if (!document || !document->activeAsset()) {
        KS_BUG("There is no design to save");
        return OpCode::keepOpen;
    }
    const bool isCopy = options.kind == DocumentUtils::SaveKind::asNewItem;
    const bool wasOnDisk = document->isOnDisk();
    const bool interactive = options.dialogs && !Ks::Test::TestMgr::testContext() &&
                             !Ks::ApplicationOptions::isNoInteractiveUser();
    const SaveConfiguration configuration =
        querySaveConfiguration(document, isCopy, offerDontSave, interactive, options.context);
    if (configuration.action != SaveAction::save)
        return configuration.action == SaveAction::dontSave ? OpCode::dontSave : OpCode::keepOpen;
    if (!checkNameOfVersion(*document, configuration.state, status))
        return OpCode::keepOpen;

    if (isCopy) {
        Ks::Status cancelled;
        Ks::CloudBrowser::awaitDrawings(Ks::ToHString(document->lineageId()), cancelled);
        if (cancelled.isError()) {
            status += cancelled;
            return OpCode::keepOpen;
        }
    }
    // A colleague can save a later version before the user has answered.
    const bool wasNewest = !Ks::EarlierVersions::isEarlier(Ks::ToHString(document->url()));
    CloudPlace place = proposePlace(document, options, interactive);
    place.offerDontSave = offerDontSave;
    const int result = choosePlace(place, interactive, status);
    if (result == SaveFileDialog::notPossible) {
        notifyNoPlace(L"docutility_nosavesynchronizing2", L"docutility_nosavesynchronizing2");
        return OpCode::keepOpen;
    }
    if (result == SaveFileDialog::cancelled && !place.folder && Ks::TextCommandMgr::get()->runningTextCmds())
        status += options.parentFolder.empty()
                      ? whyNoProject()
                      : Ks::CloudBrowser::Browser::get()->getFolderById(options.parentFolder, place.folder);
    if (result != SaveFileDialog::confirmed)
        return result == SaveFileDialog::dontSave ? OpCode::dontSave : OpCode::keepOpen;
    if (place.show)
        failedSave = {document, place.name};
    if (!place.folder) {
        appLog(Ks::LogType::error, "There is no folder to save to");
        notifyNoPlace(L"docutility_nosavesynchronizing", L"docutility_nosaveoffline");
        return OpCode::keepOpen;
    }
    const Ks::IString projectId = Ks::ToIString(place.folder->projectId());
    const bool skipsLocationCheck =
        options.context && options.context->hasArgument(argumentName("skipCheckForCIP"));
    if (!skipsLocationCheck && !checkIfProperLocationSetForCIP(document, projectId, place.folder))
        return OpCode::keepOpen;
    if (!wasOnDisk && document->isOnDisk() && document->isCloud())
        return saveAgain(document, options, status);

    const DocumentIdentity before(document);
    MovedComponents components(*document, place.folder->id());
    // Only the file tells whether this is an earlier version.
    if (isCopy)
        Ks::EarlierVersions::pinEarlierComponents(*document);
    document->clearPath();
    const auto takeBack = Ks::IConfigMemberUtil::get()->takeSaveState(document, int(configuration.state));
    if (isCopy)
        applyChoices(document, place, wasNewest);
    Ks::Status created;
    if (createCloudItemInFolder({.document = document,
                                 .name = place.name,
                                 .folder = place.folder,
                                 .closing = options.closing,
                                 .info = options.info,
                                 .saveAs = isCopy,
                                 .context = options.context,
                                 .former = &before},
                                created)) {
        components.isSaved();
        failedSave = {};
        return OpCode::done;
    }
    Ks::DocumentSaveAsMgr::get()->removeDocument(document->path());
    takeBack();
    before.restore();
    status += created;
    return OpCode::saveFailed;
}

}  // namespace Ku::Commands::Utils
