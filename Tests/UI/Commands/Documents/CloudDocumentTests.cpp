/*
 * Runs the save, open, edit-in-place and close commands for designs against a local service and
 * checks the documents, versions and messages that result. The fixture signs in, picks a project
 * and starts a new design, so a test begins with one unsaved document. Steps go through script
 * lines: Tests::run for those that should work, tryTo where the test inspects the result. Answers
 * to dialogs must be set up before the command that opens them, because that command blocks until
 * its dialog closes. Uploads finish later than the commands, so tests wait before they look at
 * lineages or version counts.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/ScriptLine.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/ToolTip.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/Clipboard.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/AddIn/CommandsAddIn.h"
#include "UI/Commands/Documents/Open/OpenAttachmentEvents.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Window/Tabs/DocumentTabEventHandler.h"

#include <QtCore/QTimer>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QDialog>
#include <QtWidgets/QLabel>

using Ks::CloudService::CloudFileStore;
using testing::HasSubstr;
using testing::Not;

namespace {

/// A signed-in user with a new design that was never saved.
class CloudDocuments : public testing::Test, protected Tests::SignedIn {
protected:
    // The order matters: the add-in must be loaded before its commands can run, and the hub must
    // be chosen before its projects can be listed.
    CloudDocuments() {
        Ks::Initializer::runAll();
        addIn->onPostLoad();
        Ku::WorkspaceMgr::get()->create();
        auto* browser = Ks::CloudBrowser::Browser::get();
        browser->switchHub(browser->getFallbackTenant());
        // Samples are skipped. If several projects remain, the last one in the list wins.
        for (const auto& candidate : service.projects(browser->currentHubId())) {
            if (!candidate.isSample())
                project = candidate;
        }
        // Must come before saving, because the script commands name no project and use the last
        // one.
        browser->setLastUsedProjectId(project.id);
        Tests::run(L"KuCommands.NewDocumentCmd");
    }
    // Documents are closed while the workspace and the commands still exist. The add-in is then
    // unloaded in two steps, first with false and then with true.
    ~CloudDocuments() override {
        // Takes index 0 again each time, since closing a document shortens the list.
        while (documents->documents() > 0)
            documents->document(0)->close();
        Ku::WorkspaceMgr::get()->closeAll();
        addIn->onUnload(false);
        addIn->onUnload(true);
    }

    // Returns the code and message instead of judging them, for commands that are expected to fail
    // or whose result matters.
    static Ks::TextCommandResult tryTo(const std::wstring& line) {
        return Ks::TextCommandMgr::get()->executeCommand(line);
    }
    Ks::Document* current() const { return documents->currentDocument(); }
    // Inserts a new, empty component directly under the root of the current design. This goes
    // through the adapter and not a script line, and it makes the document differ from its saved
    // version.
    void change(const Ks::IString& component) const {
        auto* adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(current()->activeAsset()->adapter());
        adapter->insert(adapter->newComponent(component), adapter->rootComponent(), {});
    }
    // Counts only the direct children of the root, so parts inside an inserted design don't add to
    // the number.
    std::size_t components() const {
        auto* adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(current()->activeAsset()->adapter());
        return adapter->rootComponent()->instances().size();
    }
    /// Saves the current design, waits for the upload, and returns its lineage.
    std::wstring save(const std::wstring& arguments) {
        Tests::run(L"Dashboard.SaveCmd " + arguments);
        // Both conditions are needed. A first save has no lineage until the design is stored,
        // while a later save already has one, so there only the empty queue shows that the new
        // version has arrived.
        Tests::waitUntil([this] {
            return CloudFileStore::get()->numQueuedFiles() == 0 && !current()->lineageUrl().empty();
        });
        return current()->lineageUrl();
    }
    // The newest version comes first: after two saves, index 0 is the second one.
    std::vector<Ks::Store::Version> versions(const std::wstring& lineage) const {
        return service.versions(Ks::ToHString(lineage));
    }

    std::unique_ptr<Ks::IUIAddIn> addIn = Ku::Commands::makeCommandsAddIn();
    Ks::DocumentMgr* const documents = Ks::DocumentMgr::get();
    Ks::Store::Project project;
};

}  // namespace

TEST_F(CloudDocuments, are_saved_as_versions_and_as_other_designs) {
    change(L"Arm");
    // The first word is the description and the second the name, so the design is called Bracket.
    const auto bracket = save(L"First Bracket");
    ASSERT_FALSE(bracket.empty());
    EXPECT_FALSE(current()->isDirty());
    EXPECT_EQ(current()->documentName(), L"Bracket");
    change(L"Bolt");
    // After the description come the name, the milestone and a flag. The design is already stored,
    // so this adds version 2 to the same lineage instead of making another design.
    save(L"Second \"\" \"For review\" true");
    ASSERT_EQ(versions(bracket).size(), 2u);
    EXPECT_EQ(versions(bracket)[0].milestone, "For review");

    change(L"Nut");
    const auto identifier = current()->identifier();
    // The two dialog steps are prepared first and take effect when Save As opens its dialog. The
    // ampersand in the name is there for the tooltip check below.
    Tests::run(L"Test.Dialog editName \"Holder & Pin\"");
    Tests::run(L"Test.Dialog SaveButton click");
    Tests::run(L"Commands.Start CyclonSaveAsCommand");
    // Without this wait the lineage could still be empty, and an empty one would also differ from
    // the old lineage and pass the check below.
    Tests::waitUntil([&] { return !current()->lineageUrl().empty(); });
    EXPECT_EQ(current()->documentName(), L"Holder & Pin");
    EXPECT_NE(current()->lineageUrl(), bracket);
    EXPECT_NE(current()->identifier(), identifier);
    EXPECT_EQ(versions(bracket).size(), 2u) << "Save As must not change the original";
    // The copy starts with no undo history, so undo can't lead back into the state of the
    // original.
    EXPECT_FALSE(current()->transactionMgr()->canUndo());

    auto* const tabs = Ku::ApplicationBar::get();
    tabs->eventHandlerAt(tabs->currentIndex())->onToolTipRequested({}, true);
    // The tip is a top-level label, so it is searched among all windows. It shows rich text, so
    // the name has to be escaped: "Holder & Pin" must appear as "Holder &amp; Pin".
    Tests::waitUntil([] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
            const auto* const tip = qobject_cast<const QLabel*>(window);
            return tip && tip->isVisible() && tip->textFormat() == Qt::RichText &&
                   tip->text().startsWith("Name: Holder &amp; Pin<br>");
        });
    });
    Ku::ToolTip::get()->hide();
}

TEST_F(CloudDocuments, are_made_by_a_script_in_the_last_project) {
    // The name is the first argument: "Hinge 1 2 3 VeltraAssetType" gives Hinge. Without arguments
    // the design is called Untitled.
    for (const auto& [arguments, name] :
         {std::pair(L"Hinge 1 2 3 VeltraAssetType", L"Hinge"), {L"Lid", L"Lid"}, {L"", L"Untitled"}}) {
        Tests::run(Ks::IString(L"Dashboard.NewItemCmd ") + arguments);
        // Looks at whatever document is current, so it relies on the command having made the new
        // design current by the time it returns. Otherwise the lineage of the previous round would
        // end the wait at once.
        Tests::waitUntil([this] { return !current()->lineageUrl().empty(); });
        EXPECT_EQ(current()->documentName(), name);
        EXPECT_EQ(current()->projectId(), Ks::ToIString(project.id));
    }
}

TEST_F(CloudDocuments, stay_what_they_were_when_a_save_fails_and_can_be_saved_again) {
    save(L"First Bracket");
    // A second design in the same project, which then asks for the name that the first one has
    // taken.
    Tests::run(L"KuCommands.NewDocumentCmd");
    change(L"Arm");
    // Even an unsaved design has a lineage id. It is kept to show that the refused save didn't
    // assign another.
    const auto lineage = current()->lineageId();
    const auto refused = tryTo(L"Dashboard.SaveCmd First Bracket");
    EXPECT_NE(refused.code, 0);
    EXPECT_THAT(Ks::ToHString(refused.message), HasSubstr("already a design with this name"));
    EXPECT_TRUE(current()->isDirty());
    EXPECT_TRUE(current()->path().empty());
    EXPECT_FALSE(current()->isCloud());
    EXPECT_EQ(current()->lineageId(), lineage);
    // The same document can be saved under a free name, so the refusal left nothing behind that
    // blocks it.
    EXPECT_FALSE(save(L"First Holder").empty());

    change(L"Bolt");
    // Without arguments the command asks for the description. No answer is prepared, so this
    // counts as cancelled, with code 1.
    const auto cancelled = tryTo(L"Dashboard.SaveCmd");
    EXPECT_EQ(cancelled.code, 1) << "the dialog for the description was cancelled, so nothing may be saved";
    EXPECT_TRUE(current()->isDirty());
}

TEST_F(CloudDocuments, of_scripts_are_saved_when_the_list_of_projects_comes_late_but_not_without_it) {
    // In the first round the list of projects fails and the save must report it. In the second it
    // is only delayed and the save must wait for it. The empty text in the second row matches any
    // message, so there only the code counts.
    for (const auto& [answers, code, message] :
         {std::tuple(L"503 0", 1, "The service"), {L"slow 100", 0, ""}}) {
        SCOPED_TRACE(Ks::ToHString(answers));
        Tests::run(L"KuCommands.NewDocumentCmd");
        Tests::run(std::wstring(L"Store.Answers ") + answers + L" projects");
        // Online again, the program has to ask for the list.
        Tests::run(L"KuCommands.WorkOffline 1");
        Tests::run(L"KuCommands.WorkOffline 0");
        // Both rounds use the same name. The second can succeed because the first stored no design
        // that would occupy it.
        const auto saved = tryTo(L"Dashboard.SaveCmd First Bracket");
        // Restores normal answers before the checks, so that the next round starts with a working
        // service.
        Tests::run(L"Store.Answers good");
        EXPECT_EQ(saved.code, code);
        EXPECT_THAT(Ks::ToHString(saved.message), HasSubstr(message));
        EXPECT_EQ(current()->isCloud(), code == 0);
    }
}

TEST_F(CloudDocuments, on_this_computer_show_no_error_when_save_as_is_cancelled) {
    Tests::run(L"Document.Save " + Ks::Strings::quote(Ks::ToIString(Tests::newFolder() / "Lamp.v3d")));
    Ku::ScriptedAnswers::get()->add(L"");
    // Calls the command manager directly to get the full status. Cancelling must give a status
    // without errors whose exit code is 1, so that no error is shown.
    const Ks::Status cancelled = Ku::CommandMgr::getActiveCommandManager(-1)->executeCommand(
        L"CyclonSaveAsCommand", Ku::CommandContext::activeContext(Ku::CommandContext::programCode));
    EXPECT_TRUE(cancelled.isOk() && cancelled.exitCode() == 1) << Ks::ToHString(cancelled.toString());
}

TEST_F(CloudDocuments, are_saved_to_the_file_that_a_script_names) {
    const auto folder = Tests::newFolder();
    // The link has a relative target, which is resolved in its own folder. It leads nowhere until
    // a round saves Own.v3d.
    std::filesystem::create_symlink("Own.v3d", folder / "Link.v3d");
    const auto quoted = [&](const char* file) { return Ks::Strings::quote(Ks::ToIString(folder / file)); };
    int run = 0;
    // Three starting states (unsaved, saved to a file, saved in the cloud) are combined with five
    // ways to save, which makes 15 rounds.
    for (const std::wstring start : {L"", L"Document.Save ", L"Dashboard.SaveCmd First Bracket"}) {
        const bool isFile = start == L"Document.Save ";
        for (const std::wstring save :
             {L"Document.Save ", L"Document.SaveAs ", L"KuCommands.SaveDocumentCmd ",
              L"KuCommands.SaveDocumentAsCmd ", L"Dashboard.SaveCmd Saved "}) {
            SCOPED_TRACE(Ks::ToHString(start + L", " + save));
            Tests::run(L"KuCommands.NewDocumentCmd");
            // Names in the project must be unique, so the round number is appended. The cloud
            // rounds start after ten others and therefore make Bracket_10 to Bracket_14. The file
            // rounds can reuse Own because each closes its document.
            if (!start.empty())
                Tests::run(start + (isFile ? quoted("Own") : L"_" + std::to_wstring(run)));
            const auto own = current()->path();
            if (isFile) {
                change(L"Arm");
                // Link.v3d and Own.v3d are the same file, so this must count as saving in place:
                // the document keeps its own path and becomes clean.
                Tests::run(save + quoted("Link.v3d"));
                EXPECT_EQ(current()->path(), own);
                EXPECT_FALSE(current()->isDirty());
            }
            // Counts up once in each round, giving Other 0.v3d to Other 14.v3d, so no round meets
            // the file of an earlier one.
            const std::string other = "Other " + std::to_string(run++) + ".v3d";
            Tests::run(save + quoted(other.c_str()));
            EXPECT_EQ(current()->path(), Ks::ToIString(folder / other));
            // Holds for the rounds that began in the cloud too: saving to a file detaches the
            // document from its cloud design.
            EXPECT_FALSE(current()->isCloud());
            current()->close();
        }
    }
    // The second argument may be a name or a full file path. A relative path with a folder and a
    // name with a foreign extension are neither, so both must be refused.
    EXPECT_EQ(tryTo(L"Dashboard.SaveCmd Saved parts/Lamp").code, 1);
    EXPECT_EQ(tryTo(L"Dashboard.SaveCmd Saved Lamp.step").code, 1);
}

TEST_F(CloudDocuments, are_saved_elsewhere_without_a_question_about_the_newer_version_of_a_colleague) {
    save(L"First Bracket");
    Tests::run(L"Store.Colleague save Bracket");
    // The document learns of the colleague's version only after a while. Changing and saving it
    // earlier would not test the conflict.
    Tests::waitUntil([this] { return current()->isOvertaken(); });
    change(L"Arm");
    // Saving in place would need a decision about the newer version. None is prepared, so the save
    // ends with code 1.
    EXPECT_EQ(tryTo(L"Document.Save").code, 1);
    const auto copy = Ks::ToIString(Tests::newFolder() / "Copy.v3d");
    // A copy in another file can't overwrite the colleague's version, so this must succeed without
    // a prepared answer.
    Tests::run(L"Document.SaveAs " + Ks::Strings::quote(copy));
    EXPECT_EQ(current()->path(), copy);
    EXPECT_FALSE(current()->isDirty());
}

TEST_F(CloudDocuments, that_were_deleted_meanwhile_come_back_when_the_user_wants_it) {
    const auto lineage = save(L"First Bracket");
    ASSERT_TRUE(service.trashItem(Ks::ToHString(lineage)).isOk());
    change(L"Arm");
    // Saving would bring the design back from the trash, which needs consent. Without an answer
    // the changes stay unsaved and the design stays in the trash.
    EXPECT_EQ(tryTo(L"Dashboard.SaveCmd Second").code, 1);
    EXPECT_TRUE(current()->isDirty());
    EXPECT_TRUE(service.item(Ks::ToHString(lineage))->trashed);

    // Prepares the button that the next question gets, so the same save now restores the design.
    Tests::run(L"Test.Answer \"Bring Back and Save\"");
    save(L"Second");
    EXPECT_FALSE(current()->isDirty());
    EXPECT_FALSE(service.item(Ks::ToHString(lineage))->trashed);
    // The first save and this one. The refused attempt in between must not have added a version.
    EXPECT_EQ(versions(lineage).size(), 2u);

    // If a colleague deletes the design while the save dialog is open, the save must not restore it unasked.
    change(L"Bolt");
    // The command below blocks in its modal dialog, so the colleague has to act from a timer that
    // fires in the dialog's event loop.
    QTimer colleague;
    QObject::connect(&colleague, &QTimer::timeout, [&] {
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        // Until the dialog is open and the design has been trashed, the handler does nothing and
        // tries again at the next tick.
        if (!dialog || !service.trashItem(Ks::ToHString(lineage)).isOk())
            return;
        colleague.stop();
        dialog->accept();
    });
    colleague.start(10);
    EXPECT_EQ(tryTo(L"Dashboard.SaveCmd").code, 1);
    // The timer stops only after the dialog was found and the design deleted, so this shows that
    // code 1 didn't come from a save that ended before that.
    EXPECT_FALSE(colleague.isActive());
    EXPECT_TRUE(current()->isDirty());
    EXPECT_TRUE(service.item(Ks::ToHString(lineage))->trashed);
}

TEST_F(CloudDocuments, do_not_replace_unasked_what_a_colleague_saves_while_the_dialog_is_open) {
    const auto lineage = save(L"First Bracket");
    change(L"Arm");
    save(L"Second");
    current()->close();
    // Opens version 1 although version 2 exists, which is the situation that Save As Latest is
    // for.
    Tests::run(L"Dashboard.OpenAttachmentCmd " +
               Ks::LinkUtility::lineageURItoVersionURI(std::wstring_view(lineage), 1));
    QTimer colleague;
    QObject::connect(&colleague, &QTimer::timeout, [&] {
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!dialog)
            return;
        // Stopped before the wait below, so that events handled during the wait can't start this
        // handler a second time.
        colleague.stop();
        Tests::run(L"Store.Colleague save Bracket");
        // The two saves from above plus the colleague's make three. The dialog is accepted only
        // after that version exists, so the command faces a newer version than when it started.
        Tests::waitUntil([&] { return versions(lineage).size() == 3; });
        dialog->accept();
    });
    colleague.start(10);
    const auto result = tryTo(L"Commands.Start CyclonSaveAsLatestCommand");
    EXPECT_EQ(result.code, 1);
    EXPECT_EQ(versions(lineage).size(), 3u);
    // With the consent prepared, the same command adds the fourth version on top of the
    // colleague's.
    Tests::run(L"Test.Answer \"Save As Latest\"");
    Tests::run(L"Commands.Start CyclonSaveAsLatestCommand CyclonSaveLabel string::Third");
    Tests::waitUntil([&] { return versions(lineage).size() == 4; });
}

TEST_F(CloudDocuments, open_once_for_editing_and_as_earlier_versions) {
    change(L"Arm");
    const auto lineage = save(L"First Bracket");
    change(L"Bolt");
    save(L"Second");
    current()->close();

    Tests::run(L"Dashboard.OpenAttachmentCmd " + lineage);
    ASSERT_TRUE(current());
    EXPECT_EQ(components(), 2u);
    EXPECT_EQ(current()->lineageUrl(), lineage);
    const Ks::Document* const latest = current();
    Tests::run(L"Dashboard.OpenAttachmentCmd " + lineage);
    // Compares the document objects: opening the design again must activate the open document, not
    // load a second copy.
    EXPECT_EQ(current(), latest);

    // Version 1 was saved after Arm but before Bolt, so it has one component where the latest has
    // two.
    const auto first = Ks::LinkUtility::lineageURItoVersionURI(std::wstring_view(lineage), 1);
    Tests::run(L"Dashboard.OpenAttachmentCmd " + first);
    EXPECT_NE(current(), latest);
    EXPECT_EQ(components(), 1u);
    EXPECT_TRUE(current()->isReadOnly());
    EXPECT_FALSE(current()->isTipVersion());
    Tests::run(L"Dashboard.OpenAttachmentCmd " + lineage);
    EXPECT_EQ(current(), latest) << "the latest version must still be open for editing";
}

// Builds a nested design, with Spring inside Arm and Arm inside Lamp. Changes to Spring through
// Lamp must be refused until Arm is edited in place, and must then belong to Arm.
TEST_F(CloudDocuments, are_edited_in_place_inside_the_design_that_shows_them) {
    save(L"First Bolt");
    // The path is taken now, while Bolt is the current document. It is inserted much later, during
    // editing in place.
    const Ks::IString bolt = Ks::Strings::quote(current()->path());
    Tests::run(L"KuCommands.NewDocumentCmd");
    change(L"Spring");
    const auto arm = save(L"First Arm");
    Ks::Document* const part = current();
    Tests::run(L"KuCommands.NewDocumentCmd");
    Tests::run(L"Commands.Start VeltraImportCommand path string::" + Ks::Strings::quote(part->path()));
    save(L"First Lamp");
    Ks::Document* const lamp = current();
    auto* const session = Ku::SessionMgr::assetSession(lamp->activeAsset());
    const auto* const root =
        Ks::query<Ks::Comp::ComponentAssetAdapter>(lamp->activeAsset()->adapter())->rootComponent();
    const Ks::ObjectPath instance(root->instances().front());
    // The full path from Lamp through the Arm instance to Spring. It leads through another design,
    // which is what the checks below depend on.
    const Ks::ObjectPath spring =
        instance.child(root->instances().front()->targetComponent()->instances().front());
    // Edit in place works on the selection, so the Arm instance is selected before the command
    // starts.
    session->selectionManager()->selectionSet()->set({Ks::LogicalSelection::make(instance)});

    // Sends the request to the asset of Lamp in each case, even for objects inside Arm, and
    // returns only whether it was accepted.
    const auto rename = [&](const Ks::ObjectPath& object, const Ks::IString& name) {
        Ks::Status status;
        std::unique_ptr<Ks::Request>(Ks::RenameRequest::make(lamp->activeAsset(), {object}, {name}))
            ->execute(status, L"Rename");
        return status.isOk();
    };
    EXPECT_FALSE(rename(Ks::ObjectPath(Ks::Comp::rootComponentOf(lamp->activeAsset())), L"Lantern"))
        << "a saved design is renamed in its project";
    EXPECT_FALSE(rename(spring, L"Coil"))
        << "a component that is a design of its own must not be renamed by accident";
    // The same line is used twice: it must fail now and succeed once Arm is being edited.
    const Ks::IString hide = L"Transcripting.Show false " + Ks::ToIString(spring.toString());
    EXPECT_NE(Ks::TextCommandMgr::get()->executeCommand(hide).code, 0)
        << "a part must not be hidden in its own design by accident";
    Tests::run(L"Commands.Start EditInPlaceCmd");
    EXPECT_TRUE(rename(spring, L"Coil"));
    // The path leads to the instance, whose name is the component's name with a number: renaming
    // to Coil gives Coil:1.
    EXPECT_EQ(spring.leaf()->name(), L"Coil:1");
    Tests::run(hide);
    EXPECT_FALSE(Ks::query<Ks::DesignObject>(spring.leaf())->isVisible());
    // Takes back only the hiding. The rename remains, which is why the part is still changed
    // afterwards.
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_TRUE(Ks::query<Ks::DesignObject>(spring.leaf())->isVisible());
    EXPECT_TRUE(part->isDirty());
    // Makes a new context from the session for each question, so the answer reflects the present
    // selection, clipboard and edit mode.
    const auto isAvailable = [&](const wchar_t* command) {
        return Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(command)->isAvailable(
            Ku::CommandContext(Ku::CommandContext::menu, session));
    };
    EXPECT_FALSE(isAvailable(L"CyclonSaveAsCommand"));
    EXPECT_FALSE(isAvailable(L"ReplaceComponentCommand"))
        << "the selected component isn't part of the design that is being edited";
    Ku::SessionMgr::globalClipboard()->add(instance, true);
    EXPECT_FALSE(isAvailable(L"PasteCommand"))
        << "Paste would change the assembly, not the design that is being edited";
    EXPECT_TRUE(isAvailable(L"UndoCommand"))
        << "Undo must use the history of the design that is being edited";
    Tests::run(L"Commands.Start VeltraImportCommand path string::" + bolt);
    // The current document is still Lamp, whose root keeps its single Arm instance. Arm itself
    // grows from one component to two, Spring and Bolt.
    EXPECT_EQ(components(), 1u) << "the new component must be inserted into the design that is being edited";
    EXPECT_EQ(root->instances().front()->targetComponent()->instances().size(), 2u);

    Tests::run(L"Commands.Start EndEditInPlaceCmd");
    EXPECT_TRUE(isAvailable(L"PasteCommand"));
    // The clipboard is shared by all sessions, so it is emptied once the check of Paste is done.
    Ku::SessionMgr::globalClipboard()->clear();
    EXPECT_TRUE(isAvailable(L"CyclonSaveAsCommand"));
    EXPECT_TRUE(Ks::EIPMgr::hasUnsavedCtxChanges(lamp));
    EXPECT_TRUE(isAvailable(L"CyclonSaveCommand"))
        << "saving the assembly also saves the design that was edited inside it";
    EXPECT_EQ(tryTo(L"Commands.Start CyclonSaveAsCommand").status.codes().size(), 1u)
        << "the command must not continue after the first error";
    save(L"Second");
    EXPECT_FALSE(Ks::EIPMgr::hasUnsavedCtxChanges(lamp));
    // Only Lamp was saved by name, yet Arm gets its second version, because saving the assembly
    // also stores what was changed inside it.
    EXPECT_EQ(versions(arm).size(), 2u);
}

// The order of the saves matters: Lamp 1 and Lamp 2 are stored while Arm is empty, and only then
// does Arm 2 get Spring. The latest Lamp must show one part in Arm and Lamp 1 none.
TEST_F(CloudDocuments, show_in_earlier_versions_what_they_referred_to_then) {
    const auto arm = save(L"First Arm");
    const auto armPath = Ks::Strings::quote(current()->path());
    Tests::run(L"KuCommands.NewDocumentCmd");
    Tests::run(L"Commands.Start VeltraImportCommand path string::" + armPath);
    const auto lamp = save(L"First Lamp");
    change(L"Bulb");
    save(L"Second");
    Tests::run(L"Dashboard.OpenAttachmentCmd " + arm);
    change(L"Spring");
    save(L"Second");
    Tests::run(L"Document.CloseAll");

    // Reads the first asset that the open design refers to, so it counts what is inside Arm as
    // shown there, not the components of Lamp.
    const auto partsOfArm = [&] {
        const Ks::Asset* const shown = current()->activeAsset()->refdAsset(0);
        return Ks::query<Ks::Comp::ComponentAssetAdapter>(shown->adapter())
            ->rootComponent()
            ->instances()
            .size();
    };
    Tests::run(L"Dashboard.OpenAttachmentCmd " + lamp);
    EXPECT_EQ(partsOfArm(), 1u) << "the latest version must show the newest components";
    Tests::run(L"Document.CloseAll");
    const auto openFirst =
        L"Dashboard.OpenAttachmentCmd " + Ks::LinkUtility::lineageURItoVersionURI(std::wstring_view(lamp), 1);
    Tests::run(openFirst);
    EXPECT_EQ(partsOfArm(), 0u);
    EXPECT_THAT(Tests::run(L"Document.DumpOODReferences"), HasSubstr("[XREF] => [Lamp v1 >> Arm"));
    Tests::run(L"Document.CloseAll");

    Tests::run(L"Store.Answers 503 0 upload");
    Tests::run(L"Dashboard.OpenAttachmentCmd " + lamp);
    change(L"Switch");
    // Doesn't use save(), which would wait for an empty queue. The uploads are being refused here,
    // so the version must stay in the queue.
    Tests::run(L"Dashboard.SaveCmd Third");
    Tests::run(L"Document.CloseAll");
    // Answers the question that opening raises while a version still waits for its upload.
    Ku::ScriptedAnswers::get()->add(L"Yes");
    Tests::run(openFirst);
    EXPECT_EQ(partsOfArm(), 1u)
        << "the first version was requested, but the one that waits for its upload was opened";
}

TEST_F(CloudDocuments, are_saved_and_opened_again_by_a_recording) {
    const auto file = Tests::newFolder() / "steps.txt";
    auto* const transcripts = Ks::TranscriptMgr::get();
    change(L"Arm");
    // Recording starts after the component was added, so the script holds only the steps for
    // saving and opening.
    ASSERT_TRUE(transcripts->startRecording(file).isOk());
    Tests::run(L"Test.Dialog editName Holder");
    Tests::run(L"Test.Dialog SaveButton click");
    Tests::run(L"Commands.Start CyclonSaveCommand");
    Tests::waitUntil([&] { return !current()->lineageUrl().empty(); });
    auto former = current()->lineageUrl();
    save(L"Second \"\" \"Rev A\" true");
    for (const wchar_t* line : {L"Test.Dialog milestone true", L"Test.Dialog milestoneName \"Rev B\"",
                                L"Test.Dialog save click", L"Commands.Start CyclonSaveCommand"})
        Tests::run(line);
    Tests::run(L"Dashboard.OpenAttachmentCmd " + former);
    transcripts->endRecording();
    const Ks::HString script = *Ks::FileUtil::readTextFile(file);
    // The design was opened by its address, but the recording must not contain it. Otherwise a
    // replay would open the former design instead of the one it has just made.
    EXPECT_THAT(script, testing::Not(HasSubstr("urn:")));

    const auto replay = [&] {
        Ks::Status status;
        transcripts->replay(file, status);
        EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    };
    // Runs the recorded lines one at a time, as if they were typed in, and must end with the same
    // result as the replay in one go.
    const auto runLines = [&] {
        for (const QString& line : Ks::toQString(script).split('\n')) {
            const auto result = Ks::TranscriptMgr::runStep(Ks::ScriptLine(line.toStdWString()).command);
            EXPECT_EQ(result.code, 0) << Ks::ToHString(result.message);
        }
    };
    // An upload that is still on its way would bring the design back from the trash.
    Tests::waitUntil([&] { return versions(former).size() == 3; });
    for (const std::function<void()>& repeat :
         {std::function<void()>(replay), std::function<void()>(runLines)}) {
        current()->close();
        // Removes the former design, so that the replay has to make its own Holder and can't
        // succeed by finding the old one.
        ASSERT_TRUE(service.trashItem(Ks::ToHString(former)).isOk());
        Tests::run(L"KuCommands.NewDocumentCmd");
        repeat();
        EXPECT_EQ(current()->documentName(), L"Holder");
        EXPECT_FALSE(current()->lineageUrl().empty());
        EXPECT_NE(current()->lineageUrl(), former);
        // A repeat saves three times: first the new design, then Rev A, then Rev B. With the
        // newest first, Rev B is at index 0 and Rev A at index 1.
        Tests::waitUntil([this] { return versions(current()->lineageUrl()).size() == 3; });
        EXPECT_EQ(versions(current()->lineageUrl())[0].milestone, "Rev B");
        EXPECT_EQ(versions(current()->lineageUrl())[1].milestone, "Rev A");
        // The second round must trash the design that the first one made.
        former = current()->lineageUrl();
    }
}

TEST_F(CloudDocuments, that_were_made_here_are_opened_from_the_recent_ones) {
    const auto first = save(L"First Bracket");
    Tests::run(L"KuCommands.NewDocumentCmd");
    save(L"First Holder");
    while (documents->documents() > 0)
        documents->document(0)->close();

    auto* const recent = dynamic_cast<Ku::ListControl*>(Ku::CmdDefUIUtility::inputControl(
        Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"RecentDocumentsCommand")));
    // The list is filled only here, so this must run again after each change before the items are
    // read.
    recent->handler()->onPrepareList();
    ASSERT_GE(recent->items().size(), 2u);
    EXPECT_EQ(recent->items()[0]->name(), L"Holder") << "the design that was opened last must be the first";
    // Index 0 is Holder, so index 1 is Bracket, the older of the two.
    recent->choose(recent->items()[1]);
    ASSERT_TRUE(current());
    EXPECT_EQ(current()->lineageUrl(), first);
    EXPECT_EQ(service.recents().size(), 2u)
        << "opened designs must also be in the service's list, which pages show";

    current()->close();
    ASSERT_TRUE(service.trashItem(Ks::ToHString(first)).isOk());
    recent->handler()->onPrepareList();
    EXPECT_EQ(recent->items()[0]->name(), L"Holder") << "a deleted design must not be listed";
    Tests::clearCache();
    recent->handler()->onPrepareList();
    EXPECT_EQ(recent->items()[0]->name(), L"Empty")
        << "designs without a file in the cache can't be opened and must not be listed";
}

TEST_F(CloudDocuments, that_can_only_be_looked_at_are_saved_as_others_when_they_are_closed) {
    const auto sample = save(L"First Sample");
    // The reservation makes the design read-only for this user, so closing it can't simply save
    // the changes as a new version.
    Tests::run(L"Store.Colleague reserve Sample");
    change(L"Arm");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    Tests::run(L"Test.Dialog editName Mine");
    Tests::run(L"Test.Dialog SaveButton click");
    // Calls the handler for unsaved documents directly. It uses the prepared choice and dialog
    // steps and must report done once the changes are in the new design.
    EXPECT_EQ(Ku::Commands::Utils::DocumentUtils::handleUnsavedDoc(current()), Ks::IDocMgmtHandler::done);
    EXPECT_EQ(current()->documentName(), L"Mine");
    EXPECT_FALSE(current()->isDirty());
    EXPECT_EQ(versions(sample).size(), 1u);
}

TEST_F(CloudDocuments, that_can_only_be_looked_at_stay_open_for_their_changed_components) {
    save(L"First Arm");
    Ks::Document* const arm = current();
    Tests::run(L"KuCommands.NewDocumentCmd");
    Tests::run(L"Commands.Start VeltraImportCommand path string::" + Ks::Strings::quote(arm->path()));
    save(L"First Lamp");
    Ks::Document* const lamp = current();
    arm->close();
    // Arm is marked as changed after it was closed. This relies on Lamp, which contains it,
    // keeping the document alive.
    arm->markDirty(true);
    Tests::run(L"Store.Colleague reserve Lamp");
    Ku::ScriptedAnswers::get()->add(L"Save As");
    // Save As would store Lamp under another name but leave the changes in Arm unsaved, so the
    // handler must keep the document open.
    EXPECT_EQ(Ku::Commands::Utils::DocumentUtils::handleUnsavedDoc(lamp), Ks::IDocMgmtHandler::keepOpen);
    Tests::run(L"Store.Colleague release Lamp");
}

TEST_F(CloudDocuments, keep_the_part_numbers_of_their_components) {
    using Ku::Commands::Utils::DocumentUtils;
    EXPECT_FALSE(DocumentUtils::getSharedPartNumber(current(), true))
        << "the design was never saved, so it can't have a shared part number";
    auto* const adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(current()->activeAsset()->adapter());
    adapter->rootComponent()->partNumber(L"VB-7");
    save(L"First Bracket");
    // Changes the number only in memory. The lookup must still return VB-7, which was stored by
    // the save above.
    adapter->rootComponent()->partNumber(L"VB-8");
    EXPECT_EQ(DocumentUtils::getSharedPartNumber(current(), true), L"VB-7")
        << "the stored part number counts until the design is saved again";
}

TEST_F(CloudDocuments, say_why_they_can_not_be_opened) {
    save(L"First Bracket");
    const int before = documents->documents();
    const auto missing = tryTo(L"Dashboard.OpenAttachmentCmd urn:varn.local:lineage:gone");
    EXPECT_NE(missing.code, 0);
    EXPECT_FALSE(missing.message.empty());

    // Adding an error to the event's status before the opening is enough to stop it, and the text
    // must reach the caller's message.
    class Guard : public Ku::Commands::OpenAttachmentEventSite {
        void preOpen(Ku::Commands::OpenAttachmentPreOpenEvent& event) override {
            event.status().addError(L"Not now.");
        }
    } guard;
    Ku::Commands::OpenAttachmentEventSource::get()->subscribe(&guard);
    const auto lineage = current()->lineageUrl();
    // This design is already open, but the subscriber is asked all the same and its refusal must
    // leave the current document as it is.
    const auto refused = tryTo(L"Dashboard.OpenAttachmentCmd " + lineage);
    EXPECT_THAT(Ks::ToHString(refused.message), HasSubstr("Not now."));
    EXPECT_EQ(documents->documents(), before);
    EXPECT_EQ(current()->lineageUrl(), lineage);
}

TEST_F(CloudDocuments, are_not_opened_when_the_user_has_waited_long_enough) {
    service.answers("slow", 30000, "download");
    // The command blocks while it waits for the download, so the click on Cancel has to come from
    // a timer that looks for the progress window every 100 milliseconds.
    QTimer look;
    QObject::connect(&look, &QTimer::timeout, [] {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (window->objectName() == "LongWorkProgress" && window->isVisible())
                window->findChild<QAbstractButton*>("cancel")->click();
        }
    });
    look.start(100);
    const int before = documents->documents();
    const auto cancelled =
        tryTo(L"Dashboard.OpenAttachmentCmd urn:varn.local:lineage:5a3e0b6c-1c1f-4f6e-9d27-6d0f3a7b1e02");
    EXPECT_EQ(cancelled.code, 1);
    EXPECT_THAT(Ks::ToHString(cancelled.message), HasSubstr("has been manually canceled"));
    EXPECT_EQ(documents->documents(), before);
}

TEST_F(CloudDocuments, are_opened_again_in_their_newest_version) {
    const auto lineage = save(L"First Bracket");
    change(L"Arm");
    EXPECT_EQ(tryTo(L"Document.Refresh").code, 1)
        << "a refresh must not delete the changes without a question";
    EXPECT_TRUE(current()->isDirty());
    // With this choice the refresh may drop the changes. Arm disappears and the saved version
    // without components is shown.
    Tests::run(L"Test.Answer \"Don't Save\"");
    Tests::run(L"Document.Refresh");
    EXPECT_EQ(current()->lineageUrl(), lineage);
    EXPECT_FALSE(current()->isDirty());
    EXPECT_EQ(components(), 0u);
}

TEST_F(CloudDocuments, tell_in_their_tab_when_their_version_was_made) {
    // Makes the constructor and the tooltip text accessible, so the text can be checked without
    // showing a tip.
    struct Tab : Ku::Commands::DocumentTabEventHandler {
        using DocumentTabEventHandler::DocumentTabEventHandler;
        using DocumentTabEventHandler::documentToolTip;
    };
    const auto lineage = save(L"First Bracket");
    // Formats a time in milliseconds as the short text of the system's locale, for comparison with
    // the line in the tooltip.
    const auto text = [](qint64 time) {
        return QLocale::system()
            .toString(QDateTime::fromMSecsSinceEpoch(time), QLocale::ShortFormat)
            .toStdString();
    };
    const Ks::HString shown = text(versions(lineage)[0].created);
    EXPECT_THAT(Ks::ToHString(Tab(current(), 0).documentToolTip()), HasSubstr("\n" + shown));

    auto* const store = Ks::CloudService::CloudFileStore::get();
    // Keeps the next save in the queue, so its time can't come from the service's list of
    // versions.
    store->stopUploadThreads();
    // The short format usually leaves out the seconds, so this can take up to a minute. Without it
    // both saves could have the same text and the checks below would fail.
    Tests::waitUntil([&] { return text(QDateTime::currentMSecsSinceEpoch()) != shown; });
    change(L"Arm");
    Tests::run(L"Dashboard.SaveCmd Saved");
    EXPECT_THAT(Ks::ToHString(Tab(current(), 0).documentToolTip()), Not(HasSubstr(shown)))
        << "the save that waits for its upload is newer";
    store->startUploadThreads();
    Ks::Utility::isVersionRebrandingEnabled.set(false);
    // Checked again with the flag off and uploads running. Whether the new version is still
    // waiting or already stored, the old time must not return.
    EXPECT_THAT(Ks::ToHString(Tab(current(), 0).documentToolTip()), Not(HasSubstr(shown)));
}
