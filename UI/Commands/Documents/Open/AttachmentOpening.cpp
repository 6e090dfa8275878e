#include "UI/Commands/Documents/Open/AttachmentOpening.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationInterrupter.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/ReadOnlyState.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Commands/UndoRedoCommands.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"
#include "UI/Commands/Documents/Open/OpenAttachmentEvents.h"
#include "UI/Commands/Documents/Open/OpenDocumentCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Documents/Open/OtherTeams.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku::Commands {

using Ks::eDownloadStatus;
using Ks::Analytics::WorkflowKind;
using Ks::CloudBrowser::Browser;
using Ks::CloudService::CloudFileStore;

namespace {

bool canContinueAfterDownload(eDownloadStatus code) {
    return code == eDownloadStatus::ready || code == eDownloadStatus::rateLimited ||
           code == eDownloadStatus::alreadyOpen || code == eDownloadStatus::rootFileOnDisk;
}

const char* analyticsError(eDownloadStatus code) {
    switch (code) {
        case eDownloadStatus::latestNotYetAvailable:
        case eDownloadStatus::noContent:
            return "DOWNLOAD_NOCONTENT";
        case eDownloadStatus::refused:
            return "MX";
        case eDownloadStatus::badVersionUrn:
            return "DOWNLOAD_INVALID_VERSIONURN";
        case eDownloadStatus::referenceNotFound:
            return "REQUIRED_FILE_NOT_FOUND_ON_DISK";
        case eDownloadStatus::cloudError:
            return "CLOUD_API_ERROR";
        default:
            return "DOWNLOAD_UNKNOWNERROR";
    }
}

void notify(const wchar_t* id, int type, int presentation, const Ks::IString& heading,
            const Ks::IString& message) {
    Ks::NotificationInfo notice;
    notice.id = id;
    notice.type = type;
    notice.presentation = presentation;
    notice.heading = heading;
    notice.message = message;
    Ks::NotificationStore::get()->createNotification(std::move(notice));
}

/// Shows the error to the user, and adds it to the status.
void fail(Ks::Status& status, const Ks::IString& message) {
    CloudFileStore::fireErrorMessage(message);
    status.addError(message);
    status.reported(true);
}

constexpr std::wstring_view missingDesign = L"openAttachment_MissingDesign";

/// Removes the notice about a missing design when the design is available again.
struct MissingDesignNotices : Ks::DesignStateEventSite {
    MissingDesignNotices() { Ks::DesignStateEventSource::get()->subscribe(this); }
    void designStatesChanged(Ks::DesignStateEvent&) override {
        auto* const store = Ks::NotificationStore::get();
        for (const Ks::NotificationInfo& notice : store->getNotifications()) {
            if (notice.id.starts_with(missingDesign) &&
                !Ks::DesignStates::get()
                     ->of(Ks::ToHString(notice.id.substr(missingDesign.size())))
                     .isMissing())
                store->deleteNotification(notice.id);
        }
    }
};

/// Restores a design from the trash or from an archived project, and opens it.
void restoreAndOpen(const Ks::HString& lineageUrn, const Ks::IString& fileUri) {
    MissingXRefDIUtil::restoreLater(nullptr, {lineageUrn}, [fileUri] {
        auto context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(CyclonOpenAttachmentCmdDef::fileUri(), fileUri);
        CommandDefinitionMgr::get()->executeCommand(CyclonOpenAttachmentCmdDef::info()->key(), context);
    });
}

/// If the project can't provide the design, tells the user which one it is, why, and what helps. Otherwise
/// returns false.
bool explainMissingDesign(const AttachmentOpening& opening) {
    const Ks::HString lineage = Ks::Store::lineageOf(opening.itemId);
    const auto state = Ks::DesignStates::get()->ask(lineage);
    if (!state.isMissing() || state.main() == Ks::DesignState::unknown)
        return false;
    // The service doesn't tell the name of a deleted design, or of one to which the user has no access.
    const Ks::IString name = state.name.empty() ? opening.arguments["documentName"].asIString() : state.name;
    const Ks::IString message = (name.empty() ? L"" : name + L": ") + state.reason();
    Ks::NotificationInfo notice;
    notice.id = Ks::IString(missingDesign) + Ks::ToIString(lineage);
    notice.type = Ks::NotificationInfo::error;
    notice.presentation = Ks::NotificationInfo::stickyToast;
    notice.heading = localizedString("openAttachment_CouldNotOpenFileTitle", "Could not open file");
    notice.message = Ks::Strings::sanitizeName(message);
    if (state.isHelpedBy(Ks::DesignState::Remedy::restore)) {
        notice.linkText = localizedString("RestoreDesign", "Restore");
        notice.linkAction = [lineage, uri = opening.uri] { restoreAndOpen(lineage, uri); };
    } else if (state.isHelpedBy(Ks::DesignState::Remedy::requestAccess)) {
        notice.linkText = localizedString("RequestComponentAccessCommand", "Request Access");
        notice.linkAction = [lineage] {
            MissingXRefDIUtil::requestAccess(Ks::CloudBrowser::BlockedReferences::accessRequestTo(lineage));
        };
    }
    opening.status.addError(message);
    opening.status.reported(true);
    // Not every caller returns the status, and a script doesn't see the notice.
    Ks::TextCommandMgr::get()->fail(message);
    [[maybe_unused]] static const MissingDesignNotices watch;
    Ks::NotificationStore::get()->createNotification(std::move(notice));
    return true;
}

void explainMissingFile(const AttachmentOpening& opening) {
    const auto& request = *opening.requestInfo;
    if (request.isRateLimited) {
        const auto message =
            localizedString("OpenRateLimitedMsg",
                            "Unable to complete operation due to heavy system load. Please try again "
                            "in a few minutes.");
        notify(L"OpenRateLimited", Ks::NotificationInfo::error, Ks::NotificationInfo::stickyToast,
               localizedString("OpenRateLimitedTitle", "Unable to complete operation"), message);
        opening.status.addError(message);
        opening.status.reported(true);
        return;
    }
    if (explainMissingDesign(opening))
        return;
    Ks::IString message = localizedString("CyclonDownloadedFileFailed", "Failed to download file.");
    if (!request.responseMsg.empty())
        message += localizedString("CyclonErrorOccurred", "\nAn error occurred: ") +
                   Ks::ToIString(request.responseMsg);
    else if (const auto last = Ks::CloudService::lastSaveOf(opening.itemId); !last.isInProject())
        message += L"\n" + last.reason();
    fail(opening.status, message);
}

/// The title of the progress window, which a caller can do without.
Ks::IString progressTitle(const AttachmentOpening& opening) {
    static const auto* const hidden = Ks::UniqueString::find("hideProgress", true);
    return opening.context && opening.context->hasArgument(hidden)
               ? Ks::IString()
               : localizedString("OpeningDocument", "Opening Document...") + L" " + opening.name();
}

void tellCancelled(const AttachmentOpening& opening) {
    const Ks::IString message =
        localizedString("OpenDocumentCancelledMsg", "Opening of <b>%1%</b> has been manually canceled",
                        opening.nameForPeople());
    notify(L"OpenDocumentCancelled", Ks::NotificationInfo::warning, Ks::NotificationInfo::unstickyToast,
           localizedString("OpenDocumentCancelledTitle", "Canceled Opening"), message);
    opening.status.addError(message, "CANCELLED");
    opening.status.reported(true);
    auto& tracker = Ks::Analytics::getWorkflowTracker(WorkflowKind::open);
    tracker.setError(opening.uri, "DOWNLOAD_CANCELLED");
    tracker.cancelWorkflow(opening.uri);
}

/// Downloads the design. Returns false when that wasn't possible, with the reason in `status`.
bool fetch(AttachmentOpening& opening, const Ks::LongWork::Series& progress) {
    const OpenDocumentUtil::OpeningSession session;
    const Ks::OperationInterrupter interrupter;
    const auto code =
        Ks::Utility::openWithRGEnabled() ? opening.prepareForOpenWithRG() : opening.prepareForLegacyOpen();
    if (!session.goesOn(opening.status))
        return false;
    if (progress.isCancelled() || Ks::LongWork::wasCancelled(opening.status)) {
        tellCancelled(opening);
        return false;
    }
    if (canContinueAfterDownload(code))
        return true;
    Ks::Analytics::getWorkflowTracker(WorkflowKind::open).setError(opening.uri, analyticsError(code));
    if (opening.status.isOk() && !opening.status.reported())
        explainMissingFile(opening);
    return false;
}

/// Replaces the path by that of a copy beside the working copy, and finds the components that the earlier
/// version had. Returns false when the user has cancelled that.
bool prepareEarlierVersion(AttachmentOpening& opening) {
    Ks::Status copied;
    opening.path = Ks::EarlierVersions::apartFromWorkingCopy(opening.path, copied, opening.earlier->urn());
    if (copied.isError())
        opening.requestInfo->setResponseInfo(Ks::ToHString(copied.toString()));
    if (!opening.graph && !opening.path.empty())
        opening.graph = Ks::EarlierVersions::componentsOfThen(opening.earlier->urn(), opening.status);
    if (!Ks::LongWork::wasCancelled(opening.status))
        return true;
    tellCancelled(opening);
    return false;
}

/// Downloads the design or finds it in the cache. Returns false when it isn't available, with the reason in
/// `status`.
bool download(AttachmentOpening& opening, bool offline, const Ks::LongWork::Series& progress) {
    // Checked first, since the cache may still contain a deleted design.
    if (!offline && opening.file && isOnlyInTrash(opening.file->lineageUrn())) {
        explainMissingFile(opening);
        return false;
    }
    static const auto* const fromCache = CyclonOpenAttachmentCmdDef::getFilePathfromCache();
    if (offline || (opening.context && opening.context->hasArgument(fromCache)))
        opening.path = opening.cachedPath();
    if (opening.path.empty() && !offline && !fetch(opening, progress))
        return false;
    if (opening.earlier && !prepareEarlierVersion(opening))
        return false;
    if (opening.path.empty()) {
        if (offline && opening.requestInfo->responseMsg.empty())
            opening.requestInfo->setResponseInfo(
                Ks::ToHString(Ks::DesignState(Ks::DesignState::notHere).reason()));
        explainMissingFile(opening);
        return false;
    }
    std::error_code error;
    if (!std::filesystem::exists(opening.path, error) && !CloudFileStore::get()->fetchAgain(opening.path)) {
        fail(opening.status, localizedString("CyclonCantFindDownloadedFile",
                                             "Cannot find downloaded file. Expected filepath: %1%",
                                             Ks::ToIString(opening.path)));
        return false;
    }
    return true;
}

/// Returns the document in which the user can already edit this design, or null. Its file in the cache may be
/// another one than `file`, such as that of another version. The caller shows that document instead of
/// opening a second copy.
Ks::Document* openForEditing(const Ks::CloudService::CloudFile& file) {
    for (Ks::Document* document :
         Ks::DocumentMgr::get()->documentsByLineage(Ks::ToIString(file.lineageUrn))) {
        if (!Ks::LinkUtility::isReferencedFilePath(document->path()) && !document->isReadOnlyOnDisk() &&
            !document->openedForReference() &&
            CloudFileStore::get()->isCloudFile(Ks::toPath(document->path())))
            return document;
    }
    return nullptr;
}

void tellAlreadyOpen(const Ks::Document& document, const Ks::CloudService::CloudFile& file) {
    const Ks::IString name = Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(document));
    Ks::IString message =
        name + localizedString("CyclonOpenFileForEditingError", " is already open for editing.");
    if (document.isCloud() && document.displayName() != file.displayName())
        message = withArguments(
            worded("CyclonOpenFileForEditingErrorAnotherVersion",
                   "%1% is already open for editing.\nOnly one version of the document can be open "
                   "for editing in one moment.",
                   "%1% is already open for editing.\nOnly one instance of the document can be open "
                   "for editing in one moment."),
            {name});
    notify(L"CyclonOpenFileForEditingError", Ks::NotificationInfo::warning,
           Ks::NotificationInfo::unstickyToast,
           localizedString("CyclonFileOpenErrorMessageTitle", "FileOpen Warning Message"), message);
}

/// Offers the recovery copy of the design. Called before the download, since a recovery copy can be opened
/// even if the download fails.
Ks::Document* openRecoveryCopy(AttachmentOpening& opening, bool visible) {
    const Ks::IString path =
        opening.isNewDesign || opening.earlier ? L"" : Ks::ToIString(opening.cachedPath());
    if (path.empty() || Ks::DocumentMgr::get()->document(path))
        return nullptr;
    const auto file = CloudFileStore::get()->fileByPath(Ks::toPath(path));
    OpenDocumentUtil::OpenDocumentParams params{.filePath = path,
                                                .displayName = file ? file->name : L"",
                                                .isCloud = file != nullptr,
                                                .activate = visible,
                                                .commandContext = opening.context,
                                                .lineageUrn = opening.uri};
    Ks::Document* const document = OpenDocumentUtil::openRecoveryDocumentIfPresent(params, opening.status);
    opening.recoveryChecked = true;
    opening.declinedRecoveryFile = params.declinedRecoveryFile;
    return document;
}

/// If the design is open in an older version, as a component or in a tab without unsaved changes, replaces it
/// by the newest. Otherwise the older version would be shown. Changes that the user has undone keep the tab
/// too, since Redo can bring them back, unless he asks for the newest version itself. Returns false, with an
/// error, when that can't be opened.
bool renewOpenDesign(const AttachmentOpening& opening, const Ks::CloudService::CloudFile& file) {
    Ks::Document* const open = Ks::DocumentMgr::get()->document(file.localPath);
    if (!open || open->url() == Ks::ToIString(file.versionUrn) || !opening.file ||
        opening.file->tipVersionUrn() != file.versionUrn)
        return true;
    if (!Ks::EarlierVersions::isInWork(*open))
        return Ks::EarlierVersions::openForReference(file.versionUrn, opening.status);
    DocumentSession* const tab = SessionMgr::documentSession(open);
    if (!tab || CloudFileStore::get()->isOffline() || !Ks::EarlierVersions::isOutdated(*open) ||
        !Ks::UnsavedWork(open).changed.empty() ||
        (!Ks::LinkUtility::isVersionURI(opening.uri) &&
         !UndoRedoCmdDef::steps(SessionMgr::assetSession(open->activeAsset()), false).empty()))
        return true;
    CommandContext context(CommandContext::programCode);
    context.addArgument(CommandContext::documentSessionArgumentName(), tab);
    context.runAPIMode(true);  // returns errors instead of showing them
    opening.status += CommandDefinitionMgr::get()->executeCommand(L"CyclonRefreshDocumentCommand", context);
    return !opening.status.isError();
}

Ks::Document* openFile(AttachmentOpening& opening, bool visible) {
    auto* store = CloudFileStore::get();
    const auto file = opening.isNewDesign ? nullptr : store->fileByPath(opening.path);
    Ks::IString path = Ks::ToIString(opening.path);
    if (file && !opening.readOnly && !Ks::DocumentMgr::get()->document(path)) {
        if (const Ks::Document* open = openForEditing(*file)) {
            tellAlreadyOpen(*open, *file);
            Ks::Analytics::getWorkflowTracker(WorkflowKind::open)
                .setProperty(opening.uri, "warning", L"OpenFileForEdit");
            path = open->path();
        }
    }
    OpenDocumentUtil::OpenDocumentParams params{
        .filePath = path,
        .displayName = !file                     ? L""
                       : opening.hideVersionInfo ? file->name
                                                 : file->displayName(),
        .isCloud = file != nullptr,
        .activate = visible,
        .readOnly = opening.readOnly,
        .skipRecoveryCheck = opening.recoveryChecked,
        .declinedRecoveryFile = opening.declinedRecoveryFile,
        .commandContext = opening.context,
        .commandDefinition =
            CommandDefinitionMgr::get()->findCommandDefinitionById(CyclonOpenAttachmentCmdDef::info()->key()),
        .relationshipGraph = opening.graph,
        .requestInfo = opening.requestInfo,
        .lineageUrn = opening.uri};
    if (file && !renewOpenDesign(opening, *file))
        return OpenDocumentUtil::completeOpen(params, opening.status);  // tells the user why
    // An earlier version shows its components as they were at that time. Otherwise the newest versions are
    // shown.
    const Ks::ContextRGNodeForDocumentOpen references(opening.earlier ? opening.graph : nullptr);
    return OpenDocumentCmd::OpenSingleFile(params, opening.status);
}

/// If the program can't open the file, lets the user save it to this computer. Returns false for all other
/// files.
bool saveToThisComputer(AttachmentOpening& opening) {
    const auto file = CloudFileStore::get()->fileByPath(opening.path);
    if (!file || Ks::CloudService::canConvert(file->extension) ||
        (!file->extension.empty() && Ks::DocumentMgr::get()->documentType(file->extension)))
        return false;
    DataPanel::showWaitCursor(false);
    Ks::IString target = file->fileName();
    const Ks::IString title = localizedString("DownloadFileTitle", "Download %1%", target);
    if (FileDialog::getFilenameForSave(localizedString("UploadFileFilterAllFiles", "All Files") + L" (*)",
                                       target, {}, title))
        Ks::LongWork::run(title, [&](Ks::Progress&) {
            opening.status = Ks::CloudService::copyFile(opening.path, Ks::toPath(target));
        });
    Ks::NonVeltraCADDocumentEvent event(opening.file ? opening.file->parentFolderUrn() : "",
                                        Ks::ToHString(opening.uri));
    Ks::DocumentEventSource::get()->fireNonVeltraCADDocumentOpened(event);
    return true;
}

/// Makes the cached file read-only if the design is opened read-only, or else writable. An earlier version is
/// always opened read-only, since saving it would undo the changes of the later versions.
void prepareAccess(AttachmentOpening& opening) {
    if (!CloudFileStore::get()->isCloudFile(opening.path))
        return;
    // A design that the user works on already has to stay savable.
    if (Ks::Document* const open = Ks::DocumentMgr::get()->document(Ks::ToIString(opening.path));
        open && opening.readOnly && Ks::EarlierVersions::isInWork(*open))
        return;
    Ks::appLog(Ks::LogType::detail, (opening.readOnly ? L"Making the document read-only on disk: "
                                                      : L"Making the document writable: ") +
                                        Ks::ToIString(opening.path));
    if (opening.readOnly)
        Ks::OS::platformMakeReadOnly(opening.path);
    else
        Ks::OS::platformRemoveReadOnly(opening.path);
}

/// Turns the opened document into a new design, which still has to be saved.
void detach(Ks::Document* document) {
    Ks::IString name = Ks::ToIString(Ks::toPath(document->path()).stem());
    if (name.starts_with(L'_'))
        name.erase(0, 1);
    Ks::CloudService::discardTranslation(Ks::ToHString(document->lineageId()));
    document->setDocumentNameSilently(name);
    document->url(L"");
    document->lineageUrl(L"");
    document->isCloud(false);
    document->clearPath();
    document->markDirty(true);
}

/// Adds the warning to the status, and shows it to the user with the first designs that it names.
void warn(Ks::Status& status, const Ks::StatusCode& warning) {
    std::vector<Ks::IString> lines;
    for (const Ks::StatusCode& design : warning.getChildStatusCodes()) {
        lines.push_back(design.message());
        for (const Ks::StatusCode& place : design.getChildStatusCodes())
            lines.back() += L": " + place.message();
    }
    Ks::IString text = warning.message();
    if (!lines.empty())
        text += L"\n" + MissingXRefDIUtil::listOf(lines, L"\n");
    notify(L"designInOtherTeam", Ks::NotificationInfo::warning, Ks::NotificationInfo::unstickyToast, {},
           Ks::ToIString(Ks::toQString(text).replace("\n", "<br>").toStdString()));
    status.add(warning);
}

/// Warns the user if the design or its components belong to another team, since he may not be able to save
/// them.
void warnOfOtherTeams(Ks::Document* document, const CommandContext* context, Ks::Status& status) {
    const bool drawing = document->documentType()->identifier() == "VeltraDrawingDocType";
    // If the program runs as part of a service, nobody reads the warning, so the caller also gets an error.
    // If only components belong to another team, this is a child of the warning, and the status stays ok.
    const bool isService = Ks::VASUtil::isVASContext() && context && context->runAPIMode();
    if (isInOtherTeam(document)) {
        warn(status,
             Ks::StatusCode::makeWarning(
                 drawing ? localizedString("CTDwgToastMsg",
                                           "Drawing is located in another team.\nYou may not be able to save "
                                           "changes you make to this drawing.")
                         : localizedString("CTDesignToastMsg",
                                           "Design is located in another team.\nYou may not be able to save "
                                           "changes you make to this design.")));
        if (isService)
            status.addError(localizedString(
                "CTVASError",
                "DataFile is located in another team. Set the corresponding team hub as active "
                "(varn.Application.data.activeHub) before performing open operation."));
        return;
    }
    auto warning = Ks::StatusCode::makeWarning(
        drawing ? localizedString(
                      "CTXDwgToastMsg",
                      "Drawing references a design located in another team.\nYou may not be able to save "
                      "changes you make to this drawing.")
                : localizedString(
                      "CTXAssemblyToastMsg",
                      "Design contains external references located in another team.\nYou may not be able "
                      "to save changes you make to this design or external references in the "
                      "assembly.\nTransfer this design or external references in the assembly."));
    for (const Ks::Document* reference : referencesInOtherTeams(document)) {
        auto named = Ks::StatusCode::makeWarning(
            Ks::Strings::sanitizeName(Ks::DesignStates::get()->shownName(*reference)));
        if (const Ks::IString place = teamAndPlace(reference); !place.empty())
            named.addChild(Ks::StatusCode::makeWarning(Ks::Strings::sanitizeName(place)));
        warning.addChild(std::move(named));
    }
    if (!warning.hasChildren())
        return;
    if (isService)
        warning.addChild(Ks::StatusCode::makeError(localizedString(
            "CTXVASError", "DataFile contains external references located in another team.")));
    warn(status, warning);
}

void completeOpening(AttachmentOpening& opening, Ks::Document* document) {
    if (opening.context) {
        OpenAttachmentPostOpenEvent event(*opening.context);
        event.setRelationshipGraph(opening.graph);
        OpenAttachmentEventSource::get()->fireOpenAttachmentPostOpenEvent(event);
    }
    if (opening.isNewDesign)
        return detach(document);
    if (const auto file = CloudFileStore::get()->fileByPath(Ks::toPath(document->path()))) {
        document->isCloud(true);
        // If the design was already open, a newer version may have replaced its file since. The URL still
        // names the version that the user sees, so it is kept.
        if (document->url().empty())
            document->url(Ks::ToIString(file->versionUrn));
        if (file->isReady())
            document->lineageUrl(Ks::ToIString(file->lineageUrn));
        OpenDocumentUtil::describeVersions(document);
        // The tab was created before `describeVersions` was called. This event updates its icon, which marks
        // earlier versions.
        Ks::DRSEvent event(document, Ks::ROType::none);
        Ks::DRSEventSource::get()->fireReadOnlyStateChanged(event);
        if (!opening.earlier)
            OpenDocumentUtil::renewComponentsLater(document);
        static const auto* const timestamp = Ks::UniqueString::find("timestamp", true);
        if (opening.context && opening.context->hasArgument(timestamp))
            Ks::DocumentMgr::get()->documentTimestamp(
                document, Ks::ToHString(opening.context->argumentAsString(timestamp)));
    }
    DataPanel::documentOpened(document->url(), document->lineageUrl());
    if (opening.earlier)
        Ks::EarlierVersions::tellNotShown(Ks::EarlierVersions::versionsNotShown(*document));
    if (document->isReadOnly(Ks::ROType::sample))
        return;
    warnOfOtherTeams(document, opening.context, opening.status);
    OpenDocumentUtil::makeThumbnail(document->path());
}

/// Tells the caller and all listeners that there is no file to open.
void reportMissingFile(const AttachmentOpening& opening) {
    if (opening.context)
        opening.context->addArgument("isDocumentEmpty", 1);
    if (!opening.file)
        return;
    Ks::DocumentOpenFailedEvent event(opening.file->parentFolderUrn(), opening.file->lineageUrn(),
                                      opening.file->tipVersionUrn(), false, opening.status, "");
    Ks::DocumentEventSource::get()->fireDocumentOpenFailed(event);
}

void explainFailure(const AttachmentOpening& opening) {
    if (opening.status.reported())
        return;
    notify(
        L"openAttachment_CouldNotOpenFile", Ks::NotificationInfo::error, Ks::NotificationInfo::stickyToast,
        localizedString("openAttachment_CouldNotOpenFileTitle", "Could not open file"),
        localizedString("openAttachment_CouldNotOpenFileSubTitle",
                        "Error opening file! The current operation will be aborted.") +
            L" " +
            localizedString("openAttachment_CouldNotOpenFileMsg", "File name: %1%", opening.nameForPeople()));
    if (opening.status.isOk())
        opening.status.addError(
            localizedString("openAttachment_CouldNotOpenFileTitle", "Could not open file"));
}

/// Returns null when no design was opened.
Ks::Document* runOpening(AttachmentOpening& opening, bool loadOffline, bool visible) {
    Ks::Document* const recovered = openRecoveryCopy(opening, visible);
    if (recovered)
        completeOpening(opening, recovered);
    if (recovered || Ks::LongWork::wasCancelled(opening.status))
        return recovered;

    std::error_code error;
    // The download and the reading of the files have one progress window together.
    std::optional<const Ks::LongWork::Series> progress(progressTitle(opening));
    if (!download(opening, loadOffline || std::filesystem::exists(Ks::toPath(opening.uri), error),
                  *progress)) {
        reportMissingFile(opening);
        return nullptr;
    }
    auto& tracker = Ks::Analytics::getWorkflowTracker(WorkflowKind::open);
    tracker.step(opening.uri, "downloaded");
    if (saveToThisComputer(opening))
        return nullptr;

    prepareAccess(opening);
    Ks::Document* const document = openFile(opening, visible);
    progress.reset();
    if (!document || opening.status.isError()) {
        explainFailure(opening);
        tracker.setError(opening.uri, "CyclonOpenDownloadedDocumentError");
        return nullptr;
    }
    completeOpening(opening, document);
    Ks::appLog(Ks::LogType::information, L"Opened Document : " + Ks::ToIString(opening.path));
    return document;
}

/// Does the last steps of each attempt to open a design: restores the cursor, and puts the design at the top
/// of the recent items. If its file couldn't be downloaded or opened, which "isDocumentEmpty" says, the
/// recent items stay as they are.
class FinishAttachmentOpen {
public:
    explicit FinishAttachmentOpen(const CommandContext* context) : context_(context) {}
    ~FinishAttachmentOpen() {
        static const auto* const item = Ks::UniqueString::find("extUrn");
        static const auto* const isEmpty = Ks::UniqueString::find("isDocumentEmpty");
        const auto* const opened =
            context_ && context_->hasArgument(item) ? item : CyclonOpenAttachmentCmdDef::fileUri();
        if (context_ && context_->hasArgument(opened) && !context_->hasArgument(isEmpty))
            Browser::get()->addRecentItemToTop(Ks::ToHString(context_->argumentAsString(opened)));
        DataPanel::showWaitCursor(false);
    }
    FinishAttachmentOpen(const FinishAttachmentOpen&) = delete;
    FinishAttachmentOpen& operator=(const FinishAttachmentOpen&) = delete;

private:
    const CommandContext* const context_;
};

}  // namespace

bool isOnlyInTrash(const Ks::HString& lineageUrn) {
    return Ks::DesignStates::get()->ask(lineageUrn).isInTrash() &&
           !CloudFileStore::get()->isLineageQueued(lineageUrn) &&
           Ks::DocumentMgr::get()->documentsByLineage(Ks::ToIString(lineageUrn)).empty();
}

Ks::Document* CyclonOpenAttachmentCmd::openAttachment(const Ks::IString& lineageUri,
                                                      const Ks::JSONNode& openArguments, Ks::Status& status,
                                                      bool loadOffline, bool visible,
                                                      CommandContext* context) {
    const FinishAttachmentOpen finish(context);
    if (!loadOffline && !CloudFileStore::get()->isSignedIn()) {
        fail(status,
             localizedString("CyclonMustBeLoggedIn", "You must be logged in to perform this action."));
        return nullptr;
    }
    const Ks::AppLogBeginEndTime timer("Open the Document with Lineage URI : " + Ks::ToHString(lineageUri));
    auto& tracker = Ks::Analytics::getWorkflowTracker(WorkflowKind::open);
    tracker.start(lineageUri);
    if (!loadOffline && !Ks::LinkUtility::isVersionURI(lineageUri))
        Ks::CloudService::awaitNewerWork(Ks::ToHString(lineageUri), status, true);
    if (status.isError())
        return nullptr;
    const CloudFileStore::FilesOpening guard;
    AttachmentOpening opening(lineageUri, openArguments, context, status);
    Ks::Document* const document = runOpening(opening, loadOffline, visible);
    tracker.end(lineageUri);
    return document;
}

}  // namespace Ku::Commands
