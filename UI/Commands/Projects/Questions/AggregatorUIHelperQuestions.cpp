/*
 * Asks the user before designs are deleted, moved to the trash, recomputed or left in the middle
 * of a command, and deals with saves whose upload was refused. The questions about deleting, trash
 * and leaving go through confirm(), which returns true only for the action button. For a refused
 * upload, showUploadPermissionDeniedDialog offers to save the design elsewhere or to open its
 * cached file, and saveElsewhere falls back to opening if nothing was saved. Two members carry
 * state between calls: answersForOthers_ holds answers given in advance for other waiting saves,
 * and uploadAbortedDialogShown_ keeps one message from repeating.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/ReplayAnswers.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Cloud/WIPFileMetaData.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/Open/OtherTeams.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Projects/Questions/AggregatorUIHelper.h"
#include "UI/Commands/Projects/Questions/CloudTasks.h"
#include "UI/Commands/Projects/Questions/QTManyformRecomputeConfirmation.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/QTBlockingDialog.h"

#include <QtWidgets/QApplication>

namespace Ku::Commands {

using Ks::Strings::sanitizeName;

namespace {

/// A question before something is moved to the trash: its key in the string table and its English text.
struct TrashQuestion {
    // The placeholders in the text must match what confirmMoveToTrash passes to fill(), also in
    // translations. The questions about several items take a count, the others a name, and those
    // with a link take the address as %1% and the name as %2%.
    const char* key;
    const char* text;
};
// For a negative reference state, when it isn't known whether something uses the design. Hence
// "may be referenced" here and "is being referenced" in the next question.
constexpr TrashQuestion maybeReferenced{
    "singleFileMayHaveReferencesDeletionMessage",
    "A version of this design may be referenced by drawings, other designs, or manufacturing-related files. "
    "For details, go to the <a href='%1%'>USED IN</a> tab for this design in the web client.<br/><br/>Are "
    "you sure you want to move <b>%2%</b> to Trash?<br/><br/>(If necessary, this can be restored later by "
    "someone with Editor privileges or greater.)"};
constexpr TrashQuestion referenced{
    "singleFileWithReferencesDeletionMessage",
    "A version of this design is being referenced by drawings, other designs, or manufacturing-related "
    "files. For details, go to the <a href='%1%'>USED IN</a> tab for this design in the web "
    "client.<br/><br/>Are you sure you want to move <b>%2%</b> to Trash?<br/><br/>(If necessary, this can be "
    "restored later by someone with Editor privileges or greater.)"};
constexpr TrashQuestion notReferenced{
    "singleFileWithoutReferencesDeletionMessage",
    "Are you sure you want to move <b>%1%</b> to Trash?<br/><br/>(If necessary, this can be restored later "
    "by someone with Editor privileges or greater.)"};
constexpr TrashQuestion severalFiles{"multipleFilesDeletionMessage",
                                     "Some of these designs may be referenced by drawings, other designs, or "
                                     "manufacturing-related files.<br/><br/>"
                                     "Are you sure you want to move these <b>%1% designs</b> to "
                                     "Trash?<br/><br/>(If necessary, these can be restored "
                                     "later by someone with Editor privileges or greater.)"};
constexpr TrashQuestion oneFolder{
    "singleFolderDeletionMessage",
    "This folder may contain designs that are referenced by drawings, other designs, or "
    "manufacturing-related files.<br/><br/>Are you sure you want to move <b>%1%</b> to Trash?<br/><br/>(If "
    "necessary, this can be restored later by someone with Editor privileges or greater.)"};
constexpr TrashQuestion severalFolders{
    "multipleFolderDeletionMessage",
    "These folders may contain designs that are referenced by drawings, other designs, or "
    "manufacturing-related files.<br/><br/>Are you sure you want to move these <b>%1% folders</b> to "
    "Trash?<br/><br/>(If necessary, these can be restored later by someone with Editor privileges or "
    "greater.)"};
// The count is that of designs and folders together, so 2 designs and 1 folder are announced as 3.
constexpr TrashQuestion filesAndFolders{
    "multipleFilesAndFolderDeletionMessage",
    "This selection may include designs that are referenced by drawings, other designs, or "
    "manufacturing-related files.<br/><br/>Are you sure you want to move these <b>%1% designs and "
    "folders</b> to Trash?<br/><br/>(If necessary, these can be restored later by someone with Editor "
    "privileges or greater.)"};

// Passes the arguments on in order, the first one for %1%. Nothing checks their number against the
// text when this is compiled.
template <class... Arguments>
Ks::IString fill(const TrashQuestion& question, const Arguments&... arguments) {
    return localizedString(question.key, question.text, arguments...);
}

// A template because files and folders are different types that both offer name() through a
// pointer. The result is ready for use in rich text.
template <class Item>
Ks::IString nameOf(const Item& item) {
    return sanitizeName(Ks::ToIString(item->name()));
}

/// The button is preselected only if its action can be undone.
bool confirm(const Ks::IString& title, const Ks::IString& question, const Ks::IString& button,
             bool canBeUndone) {
    MessageBox box;
    box.title(title);
    box.text(question);
    box.icon(MessageBox::warningIcon);
    box.forceCloseButton(true);
    const int agreed = box.addButton(button, canBeUndone);
    box.addButton(MessageBox::cancel, !canBeUndone);
    // Any result other than the id of the action button counts as a no.
    return box.show() == agreed;
}

/// Opens a design from its cached file.
Ks::Status openLocally(const Ks::IString& path) {
    // The caller may have shown a message box, which also closes when the user is signed out. Then the file
    // no longer belongs to the user's cache and isn't opened.
    if (!Ks::CloudService::CloudFileStore::get()->isCloudFile(Ks::toPath(path)))
        return {};
    // The design is identified by its path and not by a fileUri, as the cached file may hold a
    // save that the server has refused.
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(CommandContext::pathArgumentName(), path);
    context.addArgument("loadOffline", 1);
    return CommandDefinitionMgr::get()->executeCommand(L"CyclonOpenAttachmentCommand", context);
}

/// Returns the first waiting saves of other designs whose uploads will be refused too, such as the components
/// that were saved together with an assembly. The map has their ids by the files of the designs.
std::map<std::filesystem::path, Ks::HString> othersToBeRefused(const std::filesystem::path& file) {
    std::map<std::filesystem::path, Ks::HString> saves;
    // Skips imports, saves that have already failed, and the design that the caller is asking
    // about. DesignStates is asked only about what remains. If the queue holds saves 1 and 2 of
    // design B and save 3 of C, the result is B with 1 and C with 3, because try_emplace keeps the
    // first id of each file.
    for (const auto& save : Ks::CloudService::CloudFileStore::get()->getAllQueuedFiles()) {
        if (!isImport(save) && save.state != Ks::CloudService::QueueItem::State::failed &&
            save.localPath != file &&
            Ks::DesignStates::get()->ask(save.lineageUrn).has(Ks::DesignState::onlyReadable))
            saves.try_emplace(save.localPath, save.id);
    }
    return saves;
}

/// Says why a design could not be uploaded.
Ks::IString whyNotUploaded(const Ks::WIPFileMetaData& design) {
    // Comes first because the other messages name the project, and here there is no name to put
    // in.
    if (design.projectName().empty())
        return localizedString("UploadProjectGoneMsg",
                               "\"%1%\" could not be uploaded, because its project no longer exists. Save it "
                               "in another one, or open it to look at it first.",
                               sanitizeName(design.name()));
    const auto file =
        Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(design.designFilePath()));
    // Somebody may have moved the design since it was saved.
    const auto item = file ? Ks::LocalService::get()->item(file->lineageUrn) : std::nullopt;
    // The current place of the design decides if it can be found. Otherwise the project stored
    // with the save is used, with the folder of the cached file, or with no folder if the file is
    // unknown too.
    const Ks::IString closed = Utils::whyPlaceIsClosed(
        item ? Ks::DesignStates::ofPlace(item->projectId, item->folderId)
             : Ks::DesignStates::ofPlace(Ks::ToHString(design.projectId()),
                                         file ? file->parentFolderUrn : Ks::HString()));
    // An empty text means that the place itself gives no reason, so the refusal is put down to
    // missing permissions.
    return closed.empty()
               ? localizedString("UploadPermissionDeniedMsg",
                                 "\"%1%\" could not be uploaded to project \"%2%\" because of insufficient "
                                 "permissions. Please contact the project administrator for assistance.",
                                 sanitizeName(design.name()), sanitizeName(design.projectName()))
               : localizedString("UploadPlaceClosedMsg",
                                 "\"%1%\" could not be uploaded to project \"%2%\". %3%.",
                                 sanitizeName(design.name()), sanitizeName(design.projectName()), closed);
}

/// Whether the design and its components have no changes that the user hasn't saved.
bool hasOnlySavedWork(Ks::Document& design) {
    // With no changed documents the list is empty and the result is true.
    return std::ranges::all_of(Ks::UnsavedWork(&design).changed, [](const Ks::Document* each) {
        return Ks::CloudService::hasOnlySavedWork(*each);
    });
}

/// Lets the user save the design in another place, or else opens it. Returns whether it was saved.
bool saveElsewhere(const Ks::WIPFileMetaData& design) {
    Ks::Status status;
    auto* documents = Ks::DocumentMgr::get();
    Ks::StrongRef<Ks::Document> document = documents->document(design.designFilePath());
    // Remembered now because document is set in both cases later on. Only a document opened here
    // may be closed here; one that the user had open must stay.
    const bool wasOpen(document);
    if (!wasOpen)
        document = documents->open(design.designFilePath(), true, true, status, nullptr);
    // A cancelled opening ends without a message. In every case false is returned, so the caller
    // treats the design as not saved.
    if (!document || status.isError()) {
        if (status.isError() && !Ks::LongWork::wasCancelled(status))
            MessageBox::error(sanitizeName(status.toString()));
        return false;
    }
    // The save command gets the present project and name of the design along with the document
    // itself.
    CommandContext context(CommandContext::programCode);
    context.addArgument("isSaveAs", 1);
    context.addArgument("projectId", design.projectId());
    context.addArgument("CyclonItemName", design.name());
    context.addArgument("isForceSave", 1);
    context.addArgument("DocumentId", documentIdText(document.get()));
    // If earlier versions of the design are open, they have the same id, so the pointer is needed too.
    context.addArgument("DocumentPtr", documentPtrText(document.get()));
    // A pointer means something only in the running program, so it is kept out of the transcript,
    // where it would be useless on replay.
    context.argumentTranscriptSupport("DocumentPtr", false);
    // What the user hasn't saved yet stays unsaved in the open design.
    if (!hasOnlySavedWork(*document))
        context.addArgument("keepsChanges", 1);
    // Must be taken before the command runs, since saving elsewhere changes the path of this same
    // document. The comparison follows directly after the call, so it depends on the command
    // having finished by then. If the path was P before and is Q afterwards, the design counts as
    // saved; if it is still P, it doesn't.
    const Ks::IString former = document->path();
    CommandMgr::getActiveCommandManager(-1)->executeCommand(L"CyclonSaveAsCommand", context);
    // The path shows whether the design was saved. If it can't be saved under another name, the command only
    // shows a warning.
    const bool isSaved = document->path() != former;
    // The document was opened without a window. It must be closed before it can be opened in one.
    if (!wasOpen)
        document->close();
    // If the user backs out of saving, he still gets to see the design, just as if he had chosen
    // Open.
    if (!isSaved)
        openLocally(design.designFilePath());
    return isSaved;
}

/// An assembly that is already open showed a component again as it is in the project, after the user's
/// changes to it were saved elsewhere. Makes it show these, as if it was opened now, unless he has changed
/// the component again meanwhile.
void showMovedComponents(const Ks::IString& path) {
    // If the assembly isn't open there is nothing to update, as it will be read afresh when it
    // opens.
    const Ks::StrongRef<Ks::Document> assembly = Ks::DocumentMgr::get()->document(path);
    if (!assembly)
        return;
    // The ids of the designs whose changes were saved elsewhere, compared below with the lineage
    // ids of the changed components.
    const auto moved = Ks::CloudService::movedDesigns();
    // Keeps other changed components open while the assembly opens its components again.
    std::vector<Ks::StrongRef<Ks::Document>> changed;
    // Looks at the changed documents before anything is altered, so one moved component with new
    // unsaved work leaves the whole assembly as it is. The assembly's own changes don't prevent
    // the update.
    for (Ks::Document* const each : Ks::UnsavedWork(assembly.get()).changed) {
        if (each != assembly.get() && moved.contains(Ks::ToHString(each->lineageId())) &&
            !Ks::CloudService::hasOnlySavedWork(*each))
            return;
        // A strong reference is needed for each, because resolving the links may let go of a
        // component that nothing else holds, and its unsaved changes would go with it.
        changed.emplace_back(each);
    }
    // The order matters: the references are first pointed to the moved components, then resolved,
    // and only then is the event fired, so that its listeners find the new components in place.
    Utils::MovedComponents::follow(*assembly);
    // A component that can't be opened is shown as a missing reference.
    Ks::Status ignored;
    assembly->linkMgr()->resolve(ignored);
    Ks::AssetEvent event(assembly->activeAsset(), Ks::Event::after);
    Ks::AssetEventSource::get()->fireAssetRefAdded(event);
}

}  // namespace

// ---- deleting

bool AggregatorUIHelper::confirmDelete(const Ks::HString& itemsJson, bool confirmed) {
    // Anything that isn't an array, or an empty array, means there is nothing to delete and gives
    // false without a question.
    const Ks::JSONNode items(itemsJson);
    if (!items.isArray() || items.size() == 0)
        return false;
    // Each folder adds 1, so comparing the sum with the number of items tells the cases apart: 0
    // of 3 means only documents, 3 of 3 only folders, and 2 of 3 a mixture.
    std::size_t folders = 0;
    for (const Ks::JSONRef& item : items.children())
        folders += item["isFolder"].asBool();

    Ks::IString title, subject;
    // A single item is called by its name, several only by their kind. An item without a name
    // leaves the subject empty, which is treated below as a refusal.
    if (items.size() == 1) {
        title = folders ? localizedString("MDDeleteFolderQ", "Delete folder ?")
                        : localizedString("MDDeleteDocumentQ", "Delete document ?");
        subject = sanitizeName(items[0]["name"].asIString());
    } else if (folders == 0) {
        title = localizedString("MDDeleteDocumentsQ", "Delete documents ?");
        subject = localizedString("MDSelectedDocuments", "selected documents");
    } else if (folders == items.size()) {
        title = localizedString("MDDeleteFoldersQ", "Delete folders ?");
        subject = localizedString("MDSelectedFolders", "selected folders");
    } else {
        title = localizedString("MDDeleteDocumentsFoldersQ", "Delete documents and folders ?");
        subject = localizedString("MDSelectedDocumentsAndFolders", "selected documents and folders");
    }
    // A caller that already has the user's consent skips the question, but not the checks above:
    // with an empty subject the result is false even then.
    if (subject.empty() || confirmed)
        return !subject.empty();
    // The wording has to follow the recycle bin, because without it the deletion is permanent. The
    // same setting decides below which button is preselected.
    const Ks::IString question =
        Ks::Utility::RecycleBin::enabled()
            ? localizedString("MDAreYouSureYouWantDeleteRB", "Are you sure you want to delete <b> %s </b>?",
                              subject)
            : localizedString("MDAreYouSureYouWantDelete",
                              "Are you sure you want to delete permanently <b> %s </b> ?", subject);
    return confirm(title, question, L"Delete", Ks::Utility::RecycleBin::enabled());
}

// The sign of referenceState matters only for a single file: negative means unknown, 0 not
// referenced, positive referenced. It is ignored for folders and for several items, whose texts
// always speak of possible references.
bool AggregatorUIHelper::confirmMoveToTrash(int referenceState, const Files& files, const Folders& folders) {
    const std::size_t count = files.size() + folders.size();
    if (count == 0)
        return false;
    Ks::IString question;
    // The tests build on each other. After the mixed case all items are of one kind, and after the
    // test for several there is exactly one, so front() is valid in the branches that follow.
    // Three files and no folder, for example, give severalFiles with the count 3.
    if (!files.empty() && !folders.empty()) {
        question = fill(filesAndFolders, count);
    } else if (count > 1) {
        question = fill(folders.empty() ? severalFiles : severalFolders, count);
    } else if (files.empty()) {
        question = fill(oneFolder, nameOf(folders.front()));
    } else if (referenceState == 0) {
        question = fill(notReferenced, nameOf(files.front()));
    } else {
        // The address leads to the design in the web client and ends up between the single quotes
        // of the href in the question.
        const Ks::IString link = sanitizeName(Ks::ToIString(files.front()->webUrl()));
        question = fill(referenceState < 0 ? maybeReferenced : referenced, link, nameOf(files.front()));
    }
    // Items in the trash can be restored, so the action button may be the preselected one.
    return confirm(localizedString("MoveDocumentToTrashTitle", "Move to Trash"), question,
                   localizedString("MoveDocumentToTrashButton", "Move to Trash"), true);
}

// ---- designs of other CAD systems

bool AggregatorUIHelper::confirmManyformRecompute(const std::set<Ks::IString>& assemblyNames,
                                                  bool& learnMore) {
    // A prepared answer replaces the dialog. In that case learnMore isn't written, so the caller
    // has to initialize it.
    if (const auto answer = Ks::recomputeForeignComponents.answered())
        return *answer;
    // The recompute question may come up during a long operation, and the wait cursor would
    // otherwise stay over the dialog.
    DataPanel::showWaitCursor(false);
    QTManyformRecomputeConfirmation dialog(assemblyNames);
    const bool confirmed = dialog.doModal() == QDialog::Accepted;
    // Read whatever the answer was: the user may have asked for more information and still
    // declined.
    learnMore = dialog.learnMoreClicked();
    return confirmed;
}

void AggregatorUIHelper::showManyformPreviewMessage(bool now) {
    // The message appears only if the user's option allows it and the cloud browser supports these
    // designs.
    if (!UIBaseOptionGroup::get()->showManyformPreviewMsg() ||
        !Ks::CloudBrowser::Browser::get()->supportManyform())
        return;
    // With now set, the message is shown before this returns. Otherwise it is handed to the
    // application's urgent tasks, for callers that can't be interrupted by a dialog.
    if (now)
        DisplayManyformPreviewMsg().execute();
    else
        Ks::Application::get()->urgentTasks()->add(new DisplayManyformPreviewMsg);
}

// ---- documents

bool AggregatorUIHelper::confirmDocumentDeactivation() {
    const auto* const running = InteractiveCommandBaseUtil::activeInteractiveCommand();
    // A command without inputs has nothing that the user could lose, and neither has an idle
    // application, so both may leave without a question.
    if (!running || !running->commandInputSet())
        return true;
    // What was entered can't be brought back. Passing false therefore makes Cancel the preselected
    // button, so that pressing Enter by mistake loses nothing.
    return confirm(
        localizedString("DeactivateDocumentTitle", "Leave this design?"),
        localizedString("DeactivateDocumentMessage",
                        "<b>%1%</b> is not finished. If you leave the design now, what you have entered for "
                        "it is lost.",
                        sanitizeName(running->commandDefinition()->info()->name())),
        localizedString("DeactivateDocumentButton", "Leave"), false);
}

// Takes the title first, while MessageBox::warning wants the text first. Keep the exchange in mind
// when moving calls from one to the other.
void AggregatorUIHelper::showMessage(const Ks::IString& title, const Ks::IString& text) {
    MessageBox::warning(text, title);
}

// Reopens a new design whose upload was given up. Under test neither the message nor the design
// appears.
void AggregatorUIHelper::openUploadAbortedNewDocumentDialog(const Ks::IString& documentPath) {
    if (Ks::Test::TestMgr::testing())
        return;
    // Several uploads may fail after the application has gone online. The message appears only for the first.
    if (!std::exchange(uploadAbortedDialogShown_, true))
        QTBlockingDialog(
            QApplication::activeWindow(),
            localizedString("openUploadAbortedNewDocumentDialogTitle",
                            "One or more documents have failed to upload."),
            localizedString(
                "openUploadAbortedNewDocumentDialogMessage",
                "One or more documents created in <b>Offline Mode</b> have failed to be uploaded because of "
                "insufficient permissions. Please contact the project moderator for assistance.<br/><br/>"
                "These documents have been removed from the <b>Data Panel</b> but will be re-opened. It is "
                "recommended that these documents are saved to prevent any loss of data."),
            QTBlockingDialog::ok)
            .ask();
    // Runs for each failed design, also when the message was skipped, since the message promises
    // that all of them are opened again.
    openLocally(documentPath);
}

// Asks what to do with a design whose upload was refused, or uses an answer given earlier for it.
// Returns true only if the design was saved elsewhere; after Open, after a failed save and under
// test it returns false.
bool AggregatorUIHelper::showUploadPermissionDeniedDialog(const Ks::WIPFileMetaData& design) {
    if (Ks::Test::TestMgr::testing())
        return false;
    MessageBox box;
    box.title(localizedString("UploadPermissionDeniedTitle", "Upload Error"));
    // Designs that show other teams don't get the Save As button. The text then mentions the
    // archive instead, and Open becomes the preselected button.
    const bool canSaveAs = !showsOtherTeams(Ks::toPath(design.designFilePath()));
    box.text(whyNotUploaded(design) + (canSaveAs ? L"" : L" " + Utils::useArchiveInstead()));
    box.icon(MessageBox::errorIcon);
    // Stays empty without a Save As button. An empty optional equals no int, so an answer carried
    // over from another design then leads to opening, whatever number it has.
    std::optional<int> saveAs;
    if (canSaveAs)
        saveAs = box.addButton(localizedString("SaveUploadDeniedDocument", "Save As"), true);
    box.addButton(localizedString("DontSaveUploadDeniedDocument", "Open"), !canSaveAs);
    const auto file = Ks::toPath(design.designFilePath());
    Ks::CloudService::QueueItem save;
    // Finds the waiting save of this design. Its id, not the path, is the key for prepared
    // answers, so a later save of the same design gets its own question.
    Ks::CloudService::CloudFileStore::get()->getQueueItemById(file, save);
    // Takes the answer out of the map, so it is used for one refusal and doesn't linger.
    const auto known = answersForOthers_.extract(save.id);
    // With a prepared answer the box won't be shown, so there is no need to search the queue for
    // others or to offer the check box.
    const auto others = known ? std::map<std::filesystem::path, Ks::HString>() : othersToBeRefused(file);
    // The others may have both buttons.
    if (canSaveAs && !others.empty())
        box.checkBox(
            localizedString("UploadRefusedForAll",
                            "Do the same with all other designs that can't be uploaded (%1%)", others.size()),
            true);
    // The box was built in either case, because adding the button is what gives saveAs its value
    // to compare with.
    const int answer = known ? known.mapped() : box.show();
    // A script answers for each design.
    if (box.isChecked() && !ScriptedAnswers::get()->automated()) {
        // Stores the answer under the first waiting save of each design. If the others are B with
        // save 7 and C with save 9, the refusals of 7 and 9 will find it and ask nothing more.
        for (const auto& [other, firstSave] : others)
            answersForOthers_[firstSave] = answer;
    }
    // The file stays in the upload queue until the design is saved elsewhere, since it may be the only copy.
    if (answer == saveAs)
        return saveElsewhere(design);
    // Comes before opening, because an assembly that is already open must first take up components
    // saved elsewhere in the meantime. It does nothing if the design isn't open.
    showMovedComponents(design.designFilePath());
    openLocally(design.designFilePath());
    return false;
}

// Only informs the user. There is no choice to make, so nothing is returned, and the text comes
// before the title as MessageBox expects.
void AggregatorUIHelper::showFileSharingNotAllowedDialog() {
    MessageBox::error(
        localizedString("fileSharingNotAllowedDueToForlderPermissionMessage",
                        "File cannot be shared because of insufficient permissions. Please contact the "
                        "project administrator for assistance."),
        localizedString("fileSharingNotAllowedDueToForlderPermission", "File sharing not allowed"));
}

}  // namespace Ku::Commands
