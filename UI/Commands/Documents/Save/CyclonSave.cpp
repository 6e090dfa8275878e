/*
 * Implements Save and Save As for designs, both as interactive commands and as the text command
 * Dashboard.SaveCmd. The command definitions decide whether a command is enabled or refused with a
 * message, and complete its arguments. The command then picks the document and the kind of save,
 * checks Save As for obstacles, and hands over to a text command for local files or to
 * DocumentUtils for projects. The context's arguments carry the choices between these steps.
 * `kind_` and `saved_` carry the outcome on to recording, undo trimming and analytics, which
 * therefore have to come after the save.
 */
#include "UI/Commands/Documents/Save/CyclonSave.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/SaveTexts.h"
#include "UI/Client/Commands/CyclonStringsUtils.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"
#include "UI/Commands/Documents/CommandDocument.h"
#include "UI/Commands/Documents/Open/OtherTeams.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QScopeGuard>

namespace Ku::Commands {

using Args = CyclonNewItemCmdDef;
using Ks::CloudBrowser::Browser;
using Ks::CloudService::CloudFileStore;
using TranscriptObject = Ks::CloudBrowser::Transcript::Object;

KU_ADDIN_MEMBER(CyclonSaveCmdDef);
KU_ADDIN_MEMBER(CyclonSaveAsCmdDef);

namespace {

/// Returns the current design, or null while nothing can be saved to projects.
Ks::Document* savableDocument(const CommandContext* context) {
    // The tests run from left to right, so the context and its asset are checked before they are
    // used. Being signed out gives null too, which makes Save and Save As inapplicable even for
    // designs in ordinary folders.
    return CloudFileStore::get()->isSignedIn() && context && context->asset() ? context->asset()->document()
                                                                              : nullptr;
}

/// Asks whether to continue Save As although components have unsaved changes from editing in place. These
/// changes are saved together with the new design, as new versions of the components.
bool goesOnWithoutContextChanges(Ks::Document* document) {
    const auto savable = Ks::Utility::getSavableDocuments(document);
    // The design itself may be in this list and is skipped, since the extra sentence is about
    // other documents. A component counts if it has changes and already has a file, so one that
    // was never saved doesn't trigger the sentence.
    const bool changesComponents = std::ranges::any_of(savable, [document](const Ks::Document* each) {
        return each != document && each->isDirty() && each->isOnDisk();
    });
    MessageBox box;
    box.title(localizedString("UnsavedEIPContextTitle", "Unsaved Edit in Place Changes"));
    box.text(localizedString("UnsavedEIPContext",
                             "Some changes made to an Edit in Place Context have not been saved.\nIf you "
                             "Save-as now, the Context changes will not be saved in this assembly, "
                             "potentially resulting in a disconnected Context in the edited component.") +
             (changesComponents
                  ? L"\n" + localizedString("UnsavedEIPComponents",
                                            "Edited components that can be saved will get new versions, "
                                            "which their other assemblies show too.")
                  : Ks::IString()));
    box.icon(MessageBox::warningIcon);
    box.addButton(localizedString("Continue", "Continue"));
    box.addButton(MessageBox::cancel, true);
    // The result is compared with the position of the button: Continue is added first and so is 0.
    // Another button added before it would change which answer lets Save As go on.
    return box.show() == 0;
}

/// Returns the id of the folder in the arguments. Recorded scripts have its path there instead.
Ks::HString destination(const CommandContext& context, Ks::Status& status) {
    // An empty argument gives an empty folder and leaves the status alone, so the place is chosen
    // later. An id is returned as it is. Other text is taken as a path and looked up, and if that
    // fails, the error in `status` makes `saveToProject` stop before it has changed the design.
    const Ks::IString text = context.argumentAsString(Args::parentFolder());
    Ks::HString folder = Ks::ToHString(text);
    if (!text.empty() && !TranscriptObject::isUri(text)) {
        auto type = TranscriptObject::folder;
        status = TranscriptObject::toObject(Ks::ToHString(text), folder, type);
    }
    return folder;
}

void reportComponents(const Ks::Document* document) {
    const auto& entities = document->activeAsset()->entities();
    const auto components = std::count_if(entities.begin(), entities.end(), [](const auto& entry) {
        return Ks::query<Ks::Comp::Component>(entry.second.get()) != nullptr;
    });
    Ks::Analytics::Report report(L"BrowserComponents", {}, L"VeltraBrowser", L"TotalNumberofComponents");
    report.addAttribute(L"ComponentsCount", components);
    Ks::Analytics::trackEvent(report);
}

/// Logs which version is copied, since that decides which drawings can be copied with it.
void logOriginalVersion(const Ks::Document* document) {
    // If no version is detected, nothing is logged, because the three lines would have no values
    // to show.
    const auto version = Utils::DocumentUtils::detectHistoricVersion(document, true);
    if (!version.detected)
        return;
    for (const Ks::HString& line :
         {Ks::HString("Save-as from historic: ") + (version.isHistoric ? "true" : "false"),
          "Current version: " + version.versionUrn, "Tip version: " + version.tipVersionUrn})
        Ks::appLog(Ks::LogType::information, "[CWDr] " + line);
}

}  // namespace

// Both flags are static, so Save and Save As share them. Once one command has explained why there
// is no place to save, the other is disabled too where it needs projects. There are two flags
// because being offline and waiting for projects while online are different situations: having
// seen one message must not suppress the other.
bool CyclonSaveCmdDefBase::offlineRefusalShown_ = false;
bool CyclonSaveCmdDefBase::syncNoticeShown_ = false;

CyclonSaveCmdDefBase::CyclonSaveCmdDefBase(Info* info, bool saveAs)
    : CommandDefinition(info), saveAs_(saveAs) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    // The subscription must be undone in the destructor, or else the source would notify a
    // definition that no longer exists.
    Ks::CloudBrowser::BrowserEventSource::get()->subscribe(this);
}

CyclonSaveCmdDefBase::~CyclonSaveCmdDefBase() {
    Ks::CloudBrowser::BrowserEventSource::get()->unsubscribe(this);
}

bool CyclonSaveCmdDefBase::onIsVisible(const CommandContext*) const {
    return CloudFileStore::get() != nullptr;
}

bool CyclonSaveCmdDefBase::needsProjects(const CommandContext* context) const {
    // Save can do without the list of projects in one case: the design already has its place in
    // the cloud and the cache is online. Save As needs a place for the new item, and so does a
    // design that isn't in the cloud. Without a document the answer is true as well, since nothing
    // shows that the projects can be spared.
    const Ks::Document* const document = savableDocument(context);
    return saveAs_ || !document || !document->isCloud() || !Ks::OfflineFileCache::get()->isOnline();
}

bool CyclonSaveCmdDefBase::onIsApplicable(const CommandContext* context) const {
    if (!needsProjects(context) || Browser::get()->areProjectsAvailable().isOk())
        return true;
    // Without projects the command stays enabled until its message has been shown once. So the
    // first click explains the problem through `doOnCreateCommandCommon`, and afterwards the
    // command is disabled for as long as the projects are missing.
    return Ks::OfflineFileCache::get()->isOnline() ? !syncNoticeShown_ : !offlineRefusalShown_;
}

void CyclonSaveCmdDefBase::doOnCreateCommandCommon(bool& refuse, Ks::IString& message) {
    // In a VAS context the command is created even without projects, so neither the message nor
    // the flags below come into play there.
    refuse = !Ks::VASUtil::isVASContext() && Browser::get()->areProjectsAvailable().isError();
    if (!refuse)
        return;
    // The flag must match the test in `onIsApplicable`: both choose by whether the cache is
    // online. If they differed, the command would stay enabled and show its message again and
    // again.
    message = Utils::whyNoPlace();
    (Ks::OfflineFileCache::get()->isOnline() ? syncNoticeShown_ : offlineRefusalShown_) = true;
}

std::unique_ptr<CommandBase> CyclonSaveCmdDefBase::onCreateCommand(const CommandContext& context) {
    bool refuse = false;
    Ks::IString message;
    // Save for a design that is already in the cloud skips this check while online, so `refuse`
    // stays false and a missing list of projects doesn't stop it.
    if (needsProjects(&context))
        doOnCreateCommandCommon(refuse, message);
    if (refuse) {
        MessageManager::get()->addMessage(
            Message::make(message, saveAs_ ? L"cyclonsave_erroroncreate" : L"cyclonsave_nosaveoffline", 2));
        // The status tells scripts that nothing was saved. The user has just seen the message.
        Ks::Status status(Ks::StatusCode::makeError(message, "NO_PROJECTS"));
        status.reported(true);
        // No command exists that could return a status, so it is stored in the definition for the
        // caller to fetch.
        cacheCommandStatus(status);
        return nullptr;
    }
    CommandContext complete = context;
    // An argument from the caller wins over the definition's own default. So `fileInProject` can
    // start the Save command with IsSaveAs set to 1, and it then runs as Save As although
    // `saveAs_` is false here.
    if (!complete.hasArgument(Args::isSaveAs()))
        complete.addArgument(Args::isSaveAs(), int(saveAs_));
    return std::make_unique<CyclonSaveCmd>(this, complete);
}

void CyclonSaveCmdDefBase::onFileAllowedActionsUpdated(Ks::CloudBrowser::BrowserFileEvent&) {
    // The event's content isn't read: the control is updated whichever file the event is about.
    CommandDefinitionMgr::get()->updateInputControlById(id());
}

Info* CyclonSaveCmdDef::info() {
    // The object is static because callers keep working with the returned pointer. It is built at
    // the first call, which the constructor of `saveText` makes at the latest, while the module's
    // static objects are initialized.
    static Info info{CyclonStringsUtils::saveCmdKey(),
                     localizedString("CyclonSaveCommand", "Save"),
                     Resources::CloudSave(),
                     {},
                     "Ctrl+S"};
    return &info;
}

bool CyclonSaveCmdDef::onIsApplicable(const CommandContext* context) const {
    return CyclonSaveCmdDefBase::onIsApplicable(context) && isApplicable(context);
}

bool CyclonSaveCmdDef::isApplicable(const CommandContext* context) {
    Ks::Document* document = savableDocument(context);
    if (!document)
        return false;
    // A design without a file has nothing to compare its changes with, so it can be saved even if
    // it is unchanged, unless it is reserved or locked.
    if (!document->isOnDisk())
        return !document->isReadOnly(Ks::ROType::reserved) && !document->isReadOnly(Ks::ROType::locked);
    if (!document->isCloud() && document->openedForEdit())
        return false;
    // If the design itself can't be saved, its changed components still can.
    return Ks::UnsavedWork(document).canBeSaved() ||
           (document->openedForEdit() && Ks::TranscriptMgr::get()->replaying());
}

Info* CyclonSaveAsCmdDef::info() {
    static Info info{L"CyclonSaveAsCommand", localizedString("CyclonSaveAsCommand", "Save As"),
                     Resources::CloudSave()};
    return &info;
}

bool CyclonSaveAsCmdDef::onIsApplicable(const CommandContext* context) const {
    return CyclonSaveCmdDefBase::onIsApplicable(context) && isApplicable(context) &&
           !isCopiedInstead(savableDocument(context));
}

bool CyclonSaveAsCmdDef::isApplicable(const CommandContext* context) {
    const Ks::Document* document = savableDocument(context);
    // A design without a file gets its first place through Save, so Save As isn't offered for it.
    // It is also disabled while a save of the design is running.
    return document && document->isOnDisk() && !document->documentSaving();
}

bool CyclonSaveAsCmdDef::isCopiedInstead(Ks::Document* document) {
    // All four conditions must hold. A sample without external references can be saved as a new
    // design, and so can one that the user has changed, since a copy made in the Data Panel would
    // lack his changes. `canSaveAs` repeats this test for runs that don't depend on whether the
    // command is enabled.
    return Ks::Utility::isDesignCopyFromSampleProjectEnabled() && document->isReadOnly(Ks::ROType::sample) &&
           Ks::Utility::hasXRefs(document) && !document->isDirty();
}

Ks::Document* CyclonSaveCmd::documentToSave(Ks::Status& status) {
    const CommandContext& context = commandContext();
    // This is the fallback for what follows: a session in the arguments replaces it if no document
    // id is given, and an open document with the given id takes precedence over it.
    Ks::Document* active =
        context.asset() && meansShownDesign(context) ? context.asset()->document() : nullptr;
    if (context.argumentAsString(Args::documentId()).empty()) {
        auto* session =
            Ks::query<DocumentSession>(context.argument(CommandContext::documentSessionArgumentName()));
        if (session)
            active = session->document();
    } else if (Ks::Document* named = openDocument(context)) {
        // The id wins over both the session and the shown design, so the right document is saved
        // even if the user has switched to another one in the meantime.
        return named;
    } else {
        const Ks::IString workflow = context.argumentAsString(Args::reqInfoWorkflowId());
        // The named document isn't open. For an ordinary save this is an error, because the shown
        // design would otherwise be saved in its place. With the workflow "saveas" or "osaveas"
        // the shown design is used after all.
        if (!Ks::Strings::equalIgnoringCase(workflow, L"saveas") &&
            !Ks::Strings::equalIgnoringCase(workflow, L"osaveas")) {
            status.addError(localizedString("SaveFailBecauseMissingDocument",
                                            "Save aborted. Document session not found."));
            return nullptr;
        }
        // This overrides the kind that `onExecute` has derived from the arguments, so that the
        // shown design becomes a new item and its present item gets no version. It works because
        // `onExecute` sets `kind_` before it calls this method.
        kind_ = SaveKind::asNewItem;
    }
    if (!active)
        status.addError(
            localizedString("SaveFailBacauseNoActiveDocument", "Save aborted. No document session."));
    return active;
}

void CyclonSaveCmd::onExecute(Ks::Status& status) {
    const Ks::ClockPerfLog clock("CyclonSaveCmd::clockTime Save Document");
    const CommandContext& context = commandContext();
    // Save As takes precedence: if both flags are 1, the result is a new item and not a new latest
    // version. This must come before `documentToSave`, which may still change the kind.
    kind_ = isSet(context, Args::isSaveAs())         ? SaveKind::asNewItem
            : isSet(context, Args::isSaveAsLatest()) ? SaveKind::asLatest
                                                     : SaveKind::nextVersion;
    // Keeps the document alive, since a sign-out can close it while a dialog is open.
    if (const Ks::StrongRef<Ks::Document> document = documentToSave(status)) {
        const BrowserEventWaitorScope waitor(document.get());
        const Utils::ChoicesOfOneSave choices;
        save(document.get(), status);
    }
    // This also runs if no document was found, so that a caller of the API gets the error from
    // `documentToSave`.
    if (context.runAPIMode())
        commandDefinition()->cacheCommandStatus(status);
}

/// Whether Save As is disabled for this design, because it is linked to a file of another CAD system. If so,
/// tells the user.
static bool blockSaveAsIfRequired(const Ks::Document& document) {
    const auto isForeign = [](const auto& entry) { return entry.second->nonVeltraCADFile(); };
    // `none_of` is true for a design without links, so such a design isn't blocked. The flag
    // counts as off where it isn't defined, and then Save As goes on despite foreign links.
    if (!document.isCloud() || !Ks::FlagsManager::get()->isOn("veltra-manyform-block-saveas", false) ||
        std::ranges::none_of(document.linkMgr()->allLinkInfos(), isForeign))
        return false;
    MessageManager::get()->addMessage(
        Message::make(localizedString("SaveAsDisabledMFText",
                                      "Save As is unavailable since the design is linked to a file of "
                                      "another CAD system. Remove the link first."),
                      L"cyclonsave_nosavemf", MessageBox::warningIcon));
    return true;
}

void CyclonSaveCmd::save(Ks::Document* document, Ks::Status& status) {
    // The type is taken before the save and again after it, because Save As may give the design
    // another one. Analytics compares the two.
    sourceDocType_ = extensionOf(document);
    if (isSaveAs() && !canSaveAs(document, status))
        return CommandTranscript::drop();
    const bool getsItem = !commandContext().argumentAsString(Args::itemName()).empty();
    const Ks::IString path = commandContext().argumentAsString(CommandContext::pathArgumentName());
    // A relative path with a folder, such as "parts/Plate", is refused, since it would depend on
    // the current directory. "Plate" alone passes and becomes the item's name in `saveToProject`.
    if (Ks::toPath(path).is_relative() && Ks::toPath(path).has_parent_path())
        return status.addError(
            localizedString("SaveNeedsFullPath", "%1% is neither a name nor the full path of a file.", path));
    const bool isFile = Ks::toPath(path).is_absolute() && isForOtherFile(path, *document);
    // The argument for the item's name decides first: with it, even a design from an ordinary
    // folder goes to a project. Without it, a full path to another file or a design that already
    // lies in an ordinary folder leads to `saveLocally`. A new design without a path argument goes
    // to a project.
    const bool isLocal = !getsItem && (isFile || (!document->path().empty() && !document->isCloud()));
    // The command that lets the user choose a file asks this itself.
    const bool choosesFile = isLocal && !isFile;
    if (isSaveAs() && !choosesFile && !maySaveComponents(document))
        return explainCancel(status);
    if (isLocal)
        return saveLocally(document, isFile ? path : Ks::IString(), status);
    // A failure with a status that is still ok means that the user has cancelled a dialog. If
    // there was an error, it is kept, and no text about cancelling is added.
    if (!saveToProject(document, status) && status.isOk())
        explainCancel(status);
    targetDocType_ = extensionOf(document);
}

void CyclonSaveCmd::explainCancel(Ks::Status& status) const {
    CommandTranscript::drop();
    status.addWarning(localizedString("SaveCancelledByUser", "Save was cancelled by the user."), "CANCELLED");
    // The general warning comes first and carries the code "CANCELLED". For Save As Latest a
    // second one names the operation.
    if (kind_ == SaveKind::asLatest)
        status.addWarning(
            localizedString("SaveAsLatestCancelledByUser", "Save As Latest was cancelled by the user."));
    if (!isSet(commandContext(), Args::isForceSave()))
        return;
    // In a forced save the caller depends on the design being saved, so a warning isn't enough and
    // cancelling becomes an error.
    status.addError(
        localizedString("SaveAbortedOnForceSave", "Save was cancelled during force save operation"));
    // The error is only for the caller, since the user knows that he has cancelled.
    status.reported(true);
}

bool CyclonSaveCmd::maySaveComponents(Ks::Document* document) {
    return !Ks::EIPMgr::hasUnsavedCtxChanges(document) || goesOnWithoutContextChanges(document);
}

bool CyclonSaveCmd::canSaveAs(Ks::Document* document, Ks::Status& status, bool replaces) {
    // Refusals are warnings with the code "CANCELLED" and not errors. The message is for the user
    // and the outcome for the status, and the result is false so that the checks below can return
    // it directly.
    const auto refuse = [&status](const Ks::IString& message, const Ks::IString& outcome) {
        MessageManager::get()->addMessage(
            Message::make(message, L"cyclonsave_nosavectx", MessageBox::warningIcon));
        status.addWarning(outcome, "CANCELLED");
        return false;
    };
    if (CyclonSaveAsCmdDef::isCopiedInstead(document)) {
        const auto message = localizedString(
            "Samples_SaveAsDisabledCTXText",
            "Save As is not available for sample designs with external references.  Use “Copy” in the Data "
            "Panel.");
        return refuse(message, message);
    }
    // Refused, since users without access to the other team could not open the new design. The user himself
    // may have lost this access while he was changing the design.
    if (!referencesInOtherTeams(document).empty()) {
        // An archive can't contain a component that the user may no longer open if Save would keep his
        // changes.
        const bool canSave = document->isDirty() &&
                             Ks::Utility::isDocumentSavable(document) == Ks::Utility::UnsavableReason::none;
        const Ks::IString instead =
            L" " + (canSave ? localizedString("SaveInstead", "To keep your changes, choose Save.")
                            : Utils::useArchiveInstead());
        return refuse(
            localizedString("SaveAsDisabledCTXText",
                            "Save As is unavailable since the design contains external reference(s) "
                            "from other team hubs.") +
                instead,
            localizedString("SaveAsUnavailableDueToCTXWarning",
                            "Save As was aborted due to external reference(s) from other team hubs.") +
                instead);
    }
    // Saves that the project has refused can only be stored elsewhere, each as a version.
    if (!replaces && !Ks::CloudService::isRefused(Ks::toPath(document->path())) &&
        Ks::ExportedDistributedDesignFile::isBetterThanCopy(*document)) {
        // A call with `replaces` doesn't come here, so components that can't be accessed stop a
        // Save As to a new item but not one that replaces something.
        const Ks::IString message =
            localizedString("SaveAsDisabledClosedComponents",
                            "Save As is unavailable since the design contains components that you can't "
                            "access any more. Only people who can access these components could open the "
                            "new design on another computer.") +
            L" " + Utils::useArchiveInstead();
        return refuse(message, message);
    }
    if (blockSaveAsIfRequired(*document)) {
        // `blockSaveAsIfRequired` has already shown its own message, so only the status is
        // completed here. Going through `refuse` would show a second one.
        status.addWarning(localizedString("SaveAsUnavailableDueToMFWarning", "Save As was aborted."),
                          "CANCELLED");
        return false;
    }
    return true;
}

/// Saves a design in an ordinary folder instead of a project, by default in its own file.
void CyclonSaveCmd::saveLocally(Ks::Document* document, const Ks::IString& file, Ks::Status& status) const {
    // The id at the end names the document, so the right one is saved even if another is active.
    // Quoting keeps a path with spaces together as one word. An empty `file` is passed on as an
    // empty word, which keeps the id in second place.
    const auto result = Ks::TextCommandMgr::get()->executeCommandWithoutOutput(
        (isSaveAs() ? L"Document.SaveAs " : L"Document.Save ") + Ks::Strings::quote(file) + L" " +
        std::to_wstring(document->sessionWideID()));
    if (result.code == 0)
        return;
    // The status of a cancelled command says that it was cancelled, and isn't shown as an error.
    if (result.status.exitCode() != 0)
        status += result.status;
    else
        status.addError(result.message);
}

/// Stores the given description and milestone in the design, so that the user isn't asked for them again if
/// it needs a new place. Returns false if the milestone has no name.
bool CyclonSaveCmd::takeLabel(Ks::Document* document, Ks::Status& status) const {
    const CommandContext& context = commandContext();
    const Ks::IString label = context.argumentAsString(Args::labelArgument());
    // The default description isn't stored, since it says nothing about this version and would
    // replace a text that the design may already have.
    if (!label.empty() && label != Utils::DocumentUtils::defaultDescription)
        document->description(label);
    // Only the text "true" counts here, not "1". `SaveTextCommand` therefore translates the user's
    // word before it stores this argument.
    if (context.argumentAsString(Args::isMilestoneChecked()) != L"true")
        return true;
    const Ks::IString name = context.argumentAsString(Args::milestoneName());
    status += Ks::checkMilestoneName(name);
    // If a configured design is saved together with components, only these get the name.
    const auto takesName = [](const Ks::Document* saved) { return Ks::takesMilestone(*saved); };
    // Suppose a configured design takes no name but one of its changed components does: then the
    // design is left without it. If none of them takes one, the design gets the name anyway, so
    // that it isn't lost.
    if (takesName(document) || std::ranges::none_of(Ks::Utility::getSavableDocuments(document), takesName))
        document->milestone(name);
    // The name has been stored even if the check failed. The result then stops `saveToProject`
    // before anything is saved.
    return !status.isError();
}

bool CyclonSaveCmd::saveToProject(Ks::Document* document, Ks::Status& status) {
    CommandContext& context = commandContext();
    const Ks::HString folder = destination(context, status);
    if (status.isError())
        return false;
    Ks::IString name = context.argumentAsString(Args::itemName());
    // A file name without a folder is only the new name of the design.
    const auto path = Ks::toPath(context.argumentAsString(CommandContext::pathArgumentName()));
    if (!path.empty() && !path.has_parent_path()) {
        // This replaces a name from the item argument, and only the stem is used, so an extension
        // doesn't become part of the item's name. A path with a folder is skipped, and the item
        // argument stays in force.
        name = Ks::ToIString(designFile(path, *document).stem());
        if ((status += checkFormat(path, *document)).isError())
            return false;
    }
    if (!takeLabel(document, status))
        return false;
    // The user's choice is for this command only. It also runs inside another one that saves a new item.
    auto* const drawings = Ks::DocumentSaveAsMgr::get();
    const auto restore = qScopeGuard([drawings, former = drawings->currentCmdCopyDrawings()] {
        drawings->setCurrentCmdCopyDrawings(former);
    });
    // The manager is shared by all commands, so the guard is set up first and restores the former
    // value on each way out. `record` reads this setting as well and must therefore be called
    // before this method returns.
    drawings->setCurrentCmdCopyDrawings(isSet(context, Args::copyDrawings()));
    if (isSaveAs() || isSet(context, Args::copyDrawings()))
        logOriginalVersion(document);

    // This must be determined before the save, which gives a new design its path. Afterwards a
    // first save would look like a further version, and `record` would leave out the place.
    const bool isNew = isSaveAs() || document->path().empty();
    // A script needs both the name and the folder to do without dialogs. If one is missing, the
    // user is asked, unless the command runs in batch mode.
    const bool isPlaceInScript =
        Ks::TextCommandMgr::get()->runningTextCmds() && !name.empty() && !folder.empty();
    const bool wasRecovered = document->isRecoveredFile();
    const Utils::DocumentUtils::SaveOptions options{
        .kind = kind_,
        .description = context.argumentAsString(Args::labelArgument()),
        .customMessage = context.argumentAsString(Args::customMessage()),
        .fileName = name,
        .parentFolder = folder,
        .dialogs = !context.runBatchMode() && !isPlaceInScript,
        .closing = isSet(context, Args::closingNewDocument()),
        .info = requestInfo(context, isSaveAs() ? "saveas" : "save"),
        .context = &context};
    // `saved_` is set for a finished save alone. `onEnd` and the analytics report rely on it to
    // tell a new design from an attempt that was cancelled or has failed.
    if (Utils::DocumentUtils::saveDocument(document, status, options) == Ks::IDocMgmtHandler::done)
        saved_ = document;
    // The event is sent before the check for failure, so that a recovered design that couldn't be
    // saved is reported too, with its status.
    if (wasRecovered) {
        Ks::AutoSaveEvent event(document->path(), document, Ks::Event::plain);
        event.followUpWorkflow(operation());
        event.status(status);
        Ks::AutoSaveEventSource::get()->fireCrashRecoveryAnalytics(event);
    }
    if (!saved_) {
        CommandTranscript::drop();
        return false;
    }
    if (!isSaveAs())
        reportComponents(document);
    else
        SessionTranscriptingHelper::addUuidMapping(recordedDocumentId(context), document->identifier());
    record(document, isNew);
    return true;
}

/// While a script is recorded, adds the user's choices to the arguments, so that a replay needs no dialog.
/// A replay waits until the design has arrived in the cloud.
void CyclonSaveCmd::record(const Ks::Document* document, bool isNew) {
    const auto* const transcripts = Ks::TranscriptMgr::get();
    if (!transcripts->recording() && !transcripts->replaying())
        return;
    CommandContext& context = commandContext();
    auto* const drawings = Ks::DocumentSaveAsMgr::get();
    // These values are read from the saved design and not from the arguments, so they include what
    // the user chose in a dialog. A further version keeps its place and needs none of them.
    if (transcripts->recording() && isNew) {
        context.addArgument(Args::itemName(), document->documentName());
        // The folder is recorded as a path, which `destination` turns back into an id in a replay.
        // Together with the name it meets the condition of `isPlaceInScript`, so no dialog opens.
        // If no path is found, the argument is left out.
        const Ks::HString folder = Ks::ToHString(document->parentFolderUrn());
        if (const auto place = TranscriptObject::toPath(folder, TranscriptObject::folder, true);
            !place.empty())
            context.addArgument(Args::parentFolder(), place);
        if (drawings->currentCmdCopyDrawings())
            context.addArgument(Args::copyDrawings(), 1);
    }
    if (!transcripts->replaying())
        return;
    // The design is saved, even if it hasn't arrived. So only the line fails, and not the command.
    Ks::Status arrival;
    CloudBrowserUtilities::waitUntilCloudFileReady(document->path(), arrival, &context);
    if (arrival.isError())
        Ks::TextCommandMgr::get()->fail(arrival.toString());
    // Copied drawings arrive separately from the design, so a replay waits for them too before its
    // next line can use them.
    if (drawings->isDocCopyDrawingActive(document->path()))
        CloudBrowserUtilities::waitForSecondaryCopyToComplete(document->path());
}

void CyclonSaveCmd::onEnd(ETerminationReason reason) {
    // The earlier steps belong to the original design, so they can't be undone in the new one.
    if (isSaveAs() && saved_) {
        saved_->transactionMgr()->trimUndo();
        saved_->transactionMgr()->trimRedo();
    }
    Command::onEnd(reason);
}

Ks::IString CyclonSaveCmd::operation() const {
    return isSaveAs() ? L"SaveAs" : kind_ == SaveKind::asLatest ? L"SaveAsLatest" : L"Save";
}

void CyclonSaveCmd::onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) {
    const CommandContext& context = commandContext();
    report.setOption(4, operation(), L"Operation");
    report.setOption(5, context.argumentAsString(Args::savableDocs()), L"SavableDocs");
    report.misc = sourceDocType_;
    // With the types "a" and "b" this gives "SaveDoca" for Save, "SaveAsDoca" for Save As within
    // one type, and "SaveAsDocFromaTob" if the type has changed.
    report.action = !isSaveAs() ? L"SaveDoc" + sourceDocType_
                    : sourceDocType_ == targetDocType_
                        ? L"SaveAsDoc" + sourceDocType_
                        : L"SaveAsDocFrom" + sourceDocType_ + L"To" + targetDocType_;
    // The operation and the types are reported for cancelled and failed runs as well, the details
    // below just for completed ones.
    if (reason != completed)
        return;
    if (const auto hub = Browser::get()->currentTenant()) {
        report.setOption(0, Ks::ToIString(hub->edition()), L"hubEdition");
        // The hub's id goes into the report as a hash, so the report doesn't contain the id
        // itself.
        report.setOption(1, Ks::ToIString(Ks::Analytics::hash_of(hub->id())), L"hubIdHashed");
    }
    // A missing argument is empty and so counts as not true.
    const auto isTrue = [&](const Ks::UniqueString* name) {
        return context.argumentAsString(name) == L"true";
    };
    report.setOption(2, isTrue(Args::isMilestoneChecked()) ? L"Check Milestone" : L"Not Check Milestone",
                     L"isMilestoneChecked");
    report.setOption(3,
                     isTrue(Args::isMilestoneDefaultNameUsed()) ? L"Use Milestone Default Name"
                                                                : L"Not Use Milestone Default Name",
                     L"isMilestoneDefaultNameUsed");
    if (saved_ && saved_->isConfiguredDesign())
        report.setOption(6, Ks::ToIString(Ks::CloudFileUtility::ConfiguredDesignSubType), L"SubTypes");
}

namespace {

// This must stay above `saveText`: static objects in one file are constructed in the order of
// their definitions, so the area exists before the command that names it.
const Ks::TextCommandSubjectArea dashboardArea{"Dashboard", "Commands for Korvane dashboard integration"};

class SaveTextCommand : public TranscriptedCommandTextCommand {
public:
    SaveTextCommand()
        : TranscriptedCommandTextCommand(
              "Dashboard", "SaveCmd",
              "Save dashboard item.\nUsage: Dashboard.SaveCmd <description> [<filename>] "
              "[<milestoneName>] [<isMilestoneChecked>]",
              "", CyclonSaveCmdDef::info()->key()) {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        // The order is that of the words in the usage text, since the loop assigns them by
        // position. Words after the fourth are ignored.
        const Ks::UniqueString* const names[] = {Args::labelArgument(), CommandContext::pathArgumentName(),
                                                 Args::milestoneName(), Args::isMilestoneChecked()};
        if (!parameters.hasFlag("o")) {
            for (int i = 0; i < std::min(parameters.parameters(), int(std::size(names))); ++i)
                context.addArgument(names[i], parameters[i]);
            const Ks::IString& named = parameters[3];
            if (!named.empty() && named != L"true" && named != L"1" && named != L"false" && named != L"0")
                return Ks::StatusCode::makeError(
                    L"The last word says whether the version gets a name: true or "
                    L"false, not " +
                    named);
            // The name of a version is only given to be used.
            const bool isMilestone =
                named.empty() ? !parameters[2].empty() : named == L"true" || named == L"1";
            // This follows the loop so that the final value is "true" or "false" even if the user
            // typed 1 or 0. With the name "M1" and no fourth word the result is "true", while "M1"
            // followed by 0 gives "false".
            context.addArgument(Args::isMilestoneChecked(), isMilestone ? L"true" : L"false");
            // With a name, no dialog is needed: a new design goes to the project that was used last.
            context.runBatchMode(parameters.parameters() > 1);
            fileInProject(parameters[1], context);
        }
        return {};
    }

private:
    /// Makes the command run Save As if the current design lies in an ordinary folder, or if `named` differs
    /// from its name in the project. So the file or the item that it has now stays unchanged. A path with a
    /// folder names a file instead.
    static void fileInProject(const Ks::IString& named, CommandContext& context) {
        const Ks::Document* const document = context.asset() ? context.asset()->document() : nullptr;
        // A design without a file needs no change here, since its first save creates an item
        // anyway and `saveToProject` takes the name from the path argument.
        if (!document || !document->isOnDisk() || Ks::toPath(named).has_parent_path())
            return;
        const Ks::IString name = named.empty()
                                     ? document->displayName()
                                     : Ks::ToIString(designFile(Ks::toPath(named), *document).stem());
        // The same name in the project means the next version of the same item, so the command
        // stays an ordinary Save.
        if (document->isCloud() && name == document->displayName())
            return;
        // The item's name makes `CyclonSaveCmd::save` choose the project even for a design from an
        // ordinary folder. If "Plate" lies in such a folder and only a description is given, a new
        // item "Plate" is created and the file stays as it was.
        context.addArgument(Args::itemName(), name);
        context.addArgument(Args::isSaveAs(), 1);
        context.runBatchMode(true);
    }
};
const SaveTextCommand saveText;

}  // namespace
}  // namespace Ku::Commands
