/*
 * Checks what becomes of a design when it is saved, copied, closed or replayed from a script. One
 * group of tests works with items in a project of the local service and judges by their names and
 * newest versions. The other works with one changed design in a file and feeds answers to the
 * function that handles unsaved changes. Answers and dialog steps are queued before the call that
 * needs them, and uploads have to be waited for before the items are read. Options such as
 * automatic saving belong to the whole process, so tests that switch them on switch them off
 * again.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Documents/Save/DocumentUtility.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/CommandRun.h"

#include <QtWidgets/QCheckBox>
#include <QtWidgets/QPushButton>

using namespace Ku::Commands::Utils;
using OpCode = DocumentUtils::OpCode;
using namespace std::string_literals;

namespace {

/// A design in a file, with an unsaved change.
class UnsavedChanges : public Tests::OpenWindow {
protected:
    // The members are initialized before this body runs, so the file's path and the design already
    // exist. The save comes first and the change second, which leaves a design that has a place
    // but is dirty. Automated answers are switched on here because a test may have left them off.
    UnsavedChanges() {
        Ku::ScriptedAnswers::get()->automated(true);
        document->saveAs(Ks::ToIString(file), status);
        change(document);
    }

    // The answers are taken in the order of the questions, and an empty list acts like closing the
    // box. The function decides and perhaps saves, but doesn't close the document, so a test can
    // call it several times. Answers that were not needed stay queued until they are cleared.
    OpCode close(const std::vector<const wchar_t*>& answers) {
        for (const wchar_t* answer : answers)
            Ku::ScriptedAnswers::get()->add(answer);
        return DocumentUtils::handleUnsavedDoc(document);
    }
    // Validity is tested first, because a document that was closed must not be asked whether it is
    // dirty.
    bool isSaved() const { return Ks::DocumentMgr::get()->isValid(document) && !document->isDirty(); }

    Ks::Status status;
    const std::filesystem::path file = Tests::newFolder() / "Lamp.v3d";
    Ks::Document* const document = newDesign(L"Lamp");
};

using SavesInProjects = Tests::DesignsInProject;

TEST_F(SavesInProjects, ThatFailForANewItemLeaveADesignThatCanBeSaved) {
    withoutQueue([] { EXPECT_NE(attempt("Dashboard.NewItemCmd").code, 0); });
    ASSERT_TRUE(shown());
    // An empty path means that the failed attempt left no place behind, so the design still counts
    // as never saved and the next command can give it an item.
    EXPECT_TRUE(shown()->path().empty());
    // The first word is not part of the name: this makes an item called "Lamp".
    run("Dashboard.SaveCmd Saved Lamp");
    waitForUploads();
    EXPECT_THAT(names(home), testing::ElementsAre("Lamp"));
}

TEST_F(SavesInProjects, DoNotTakeTheShownDesignForTheOneThatAScriptHasOpenedWithoutATab) {
    const std::string file = (Tests::newFolder() / "quiet.v3d").string();
    newDesign(L"Quiet");
    run("Document.Save " + file);
    run("Document.Close");
    Ks::Document* const lamp = newDesign(L"Lamp");
    // Opened without a tab, this design is the one that the script works on, while the window
    // still shows Lamp. Saving has to be refused in this state, because it isn't clear which of
    // the two is meant.
    run("Document.Open " + file + " /NoUI");
    for (const char* const line :
         {"Dashboard.SaveCmd Saved Chair",
          "Commands.Start CyclonNewItemCommand SaveExisting int::1 CyclonItemName string::Bench"})
        EXPECT_NE(attempt(line).code, 0) << line;
    EXPECT_TRUE(lamp->path().empty());
    EXPECT_FALSE(lamp->isDirty());
    // Activating Lamp makes the shown design and the script's design the same again, so the
    // command that was refused above now has to work.
    run("Document.Activate Lamp");
    run("Dashboard.SaveCmd Saved Chair");
    waitForUploads();
    // A single item also shows that neither refused command stored anything, under Bench or
    // another name.
    EXPECT_THAT(names(home), testing::ElementsAre("Chair"));
}

TEST_F(SavesInProjects, MakeOneItemAlsoIfAScriptSavesTheDesignWhileTheDialogIsOpen) {
    for (const char* const command : {"CyclonSaveCommand", "CyclonSaveAsCommand", "CloseDocumentCommand"}) {
        SCOPED_TRACE(command);
        // The command also serves as the name of the item, so the rounds don't meet each other's
        // items in the project.
        const std::string name = command;
        Ks::Document* const lamp = newDesign(L"Lamp");
        change(lamp);
        // Closing first asks whether to save. The other two commands need no such answer.
        if (name.starts_with("Close"))
            Ku::ScriptedAnswers::get()->add(L"Save");
        // This step stands before the name and the click, so the script saves while the user's
        // dialog is open.
        Ku::DialogScript::get()->add(L"script", [&] {
            run("Dashboard.SaveCmd Scripted " + name);
            // The script's save leaves nothing to store, so the design is changed again. The
            // script makes version 1 and the dialog then has to add version 2 to the same item,
            // although the user typed another name.
            change(lamp);
            return true;
        });
        run("Test.Dialog editName Users");
        click({L"SaveButton"});
        run("Commands.Start " + name);
        waitForUploads();
        EXPECT_FALSE(std::ranges::count(names(home), "Users"));
        EXPECT_EQ(item(name, home).tipVersion, 2);
    }
}

TEST_F(SavesInProjects, GoToTheChosenProjectAlsoIfAScriptSavesAFileWhileTheDialogIsOpen) {
    const auto file = Tests::newFolder() / "backup.v3d";
    Ks::Document* const lamp = newDesign(L"Lamp");
    change(lamp);
    // Here the script saves to a file, so the design gets a path but no item. The project chosen
    // in the dialog still has to receive it, and the file stays as a mere backup.
    Ku::DialogScript::get()->add(L"script", [&] {
        run("Document.Save " + file.string());
        return true;
    });
    run("Test.Dialog editName Users");
    click({L"SaveButton"});
    run("Commands.Start CyclonSaveCommand");
    waitForUploads();
    EXPECT_THAT(names(home), testing::ElementsAre("Users"));
    EXPECT_TRUE(std::filesystem::exists(file));
}

TEST_F(SavesInProjects, AreReplayedWithTheUsersAnswerAboutConfigurations) {
    // One way to save, with the answer given during the recording and the versions expected from
    // the replays.
    struct Case {
        const char* way;
        bool isStored;
        std::string answer;
        /// The newest version after each replay.
        std::vector<int> versions;
        /// Otherwise the design is open and has its table before the recording, and a replay finds none.
        bool isTableRecorded = true;
    };
    // A stored design begins at version 1, so two replays that save it in place give 2 and 3. A
    // new design gives 1. If the table was not recorded, the replay has nothing to convert and
    // saves in place even though the answer was "Configured".
    const Case cases[] = {{"Save Here", false, "Standard", {1}},
                          {"Close", false, "Standard", {1}},
                          {"Close", false, "Configured", {1}},
                          {"Close", true, "Standard", {2, 3}},
                          // Only the first one converts the design, which makes a new item of it.
                          {"Close", true, "Configured", {1, 2}},
                          {"Close", true, "Configured", {2, 3}, false},
                          {"Close automatically", true, "Standard", {2, 3}}};
    auto* const transcripts = Ks::TranscriptMgr::get();
    auto& automatic = Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    int number = 0;
    for (const auto& [way, isStored, answer, versions, isTableRecorded] : cases) {
        SCOPED_TRACE(way + (isStored ? ", stored, "s : ", ") + answer);
        // A name of its own gives each case an item whose versions start from the beginning.
        const std::string name = "Lamp " + std::to_string(++number);
        if (isStored)
            design(name)->close();
        const auto script = Tests::newFolder() / "steps.txt";
        if (isTableRecorded)
            ASSERT_TRUE(transcripts->startRecording(script).isOk());
        run(isStored ? "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=" +
                           ownProject().name + "/" + name + "\""
                     : "Commands.Start NewDocumentCommand");
        // The table is written into the script by hand. If isTableRecorded is false, the recording
        // hasn't started yet, so the script lacks this line.
        transcripts->write(L"-Configurations.Add Short");
        run("Configurations.Add Short");
        if (!isTableRecorded)
            ASSERT_TRUE(transcripts->startRecording(script).isOk());
        // The suffix makes a std::string, so the texts are compared and not the addresses of two
        // literals. Just this way asks whether to save, and that answer has to be queued before
        // the one about configurations.
        if (way == "Close"s)
            run("Test.Answer Save");
        run("Test.Answer " + answer);
        if (way == "Save Here"s) {
            EXPECT_TRUE(Ku::Commands::DashboardUtils::SaveCurrentDocument(name, home));
        } else {
            if (!isStored)
                run("Test.Dialog editName \"" + name + "\"");
            // A new design needs a name and gets the dialog for new items, while a stored one gets
            // a dialog with a different button.
            click({isStored ? L"save" : L"SaveButton"});
            automatic(way != "Close"s);
            run("Commands.Start CloseDocumentCommand");
            // The option is off again before the replay, so a save that the option caused has to
            // be in the script itself.
            automatic(false);
        }
        transcripts->endRecording();

        waitForUploads();
        closeAll();
        // The item made by the recording is removed, and a stored design is made anew, so the
        // replays start from the same state as the recording did. The uploads have to be finished
        // first, or the item might not be there yet.
        ASSERT_TRUE(service.trashItem(item(name, home).id).isOk());
        if (isStored)
            design(name)->close();
        for (const int version : versions) {
            // In this case the script doesn't open the design, so it has to be open before the
            // replay.
            if (!isTableRecorded)
                open(item(name, home).id);
            Ks::Status status;
            transcripts->replay(script, status);
            EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
            waitForUploads();
            const Ks::Store::Item saved = item(name, home);
            EXPECT_EQ(saved.tipVersion, version);
            // A design ends up configured if the script adds the table and the user has chosen so.
            // Both are needed.
            EXPECT_EQ(open(saved.id)->isConfiguredDesign(), isTableRecorded && answer == "Configured");
            closeAll();
        }
    }
}

// A script that runs during a recording must not have its saves recorded as well. Otherwise a
// replay of the outer script would run the inner one and then save once more.
TEST_F(SavesInProjects, AreNotRecordedBesideTheScriptThatMakesThem) {
    design("Lamp")->close();
    const auto folder = Tests::newFolder();
    auto* const transcripts = Ks::TranscriptMgr::get();
    auto& automatic = Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    int version = 1;
    // The part numbers differ, so both scripts really change the design and there is something to
    // save. The first makes version 2 and the second version 3.
    for (const auto& [name, lines] :
         {std::pair("inner.txt", "Document.PartNumber P-7\nCommands.Start CloseDocumentCommand"),
          {"inner.py",
           "import kvn\nkvn.Document.PartNumber('P-8')\nkvn.Commands.Start('CloseDocumentCommand')"}}) {
        SCOPED_TRACE(name);
        Ks::FileUtil::writeFile(folder / name, lines);
        open(item("Lamp", home).id);
        // With this option, closing the design saves it without a question, which is the save that
        // must stay out of the recording.
        automatic(true);
        ASSERT_TRUE(transcripts->startRecording(folder / "outer.txt").isOk());
        Ks::Status status;
        if (name == "inner.txt"s)
            transcripts->replay(folder / name, status);
        else
            Ks::PythonManager::get()->runScriptFile(folder / name, status);
        transcripts->endRecording();
        automatic(false);
        EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
        EXPECT_THAT(*Ks::FileUtil::readTextFile(folder / "outer.txt"),
                    testing::Not(testing::HasSubstr("CyclonSave")));
        waitForUploads();
        EXPECT_EQ(item("Lamp", home).tipVersion, ++version);
    }
}

// The stored design has no table yet, so saving it in place after one was added needs a
// conversion. That can't be done offline, and the message has to tell the user the way out.
TEST_F(SavesInProjects, ThatNeedAConversionSayWhyTheyFailOffline) {
    design("Lamp");
    run("Configurations.Add Short");
    run("KuCommands.WorkOffline 1");
    const auto refused = attempt("Document.Save");
    run("KuCommands.WorkOffline 0");
    EXPECT_NE(refused.code, 0);
    EXPECT_THAT(Ks::ToHString(refused.message), testing::HasSubstr("Go online, then save it again"));
}

// A copy is a new item and can be configured from the start, so nothing has to be converted. It
// can therefore be made offline, and its upload follows once the program is online again.
TEST_F(SavesInProjects, OfACopyNeedNoConversionAndAreReplayedOffline) {
    design("Lamp");
    run("Configurations.Add Short");
    run("KuCommands.WorkOffline 1");
    const auto script = Tests::newFolder() / "steps.txt";
    Ks::FileUtil::writeFile(script, "Document.SaveAs Copy");
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(script, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(shown()->documentName(), L"Copy");
    EXPECT_TRUE(shown()->isConfiguredDesign());
    run("KuCommands.WorkOffline 0");
    waitForUploads();
}

TEST_F(UnsavedChanges, AreNotSavedInTheFormerPlaceOfAFolderOrDiskThatHasGone) {
    const std::filesystem::path folder = file.parent_path();
    std::filesystem::rename(folder, folder.string() + " final");
    // In the second round an empty folder stands in the former place, like a mount point whose
    // disk is gone. Finding a folder there must not be enough to write the file. The order
    // matters, because the folder stays once it is made.
    for (const bool isMountPoint : {false, true}) {
        if (isMountPoint)
            std::filesystem::create_directory(folder);
        Ks::Status refused;
        EXPECT_FALSE(document->save(refused));
        EXPECT_TRUE(refused.isError());
        EXPECT_FALSE(std::filesystem::exists(file));
        EXPECT_TRUE(document->isDirty());
    }
}

TEST_F(UnsavedChanges, AreGivenUpOnlyWithTheUsersConsent) {
    struct Case {
        std::vector<const wchar_t*> answers;
        OpCode result;
        bool saved;
    };
    // "Save" has to be the last case because it leaves the design without changes. The others keep
    // it dirty, so one design serves for all four.
    for (const Case& one :
         {Case{{L"Cancel"}, OpCode::keepOpen, false},
          Case{{}, OpCode::keepOpen, false},  // the box was closed
          Case{{L"Don't Save"}, OpCode::done, false}, Case{{L"Save"}, OpCode::done, true}}) {
        EXPECT_EQ(close(one.answers), one.result)
            << (one.answers.empty() ? "none" : Ks::ToHString(one.answers[0]));
        EXPECT_EQ(isSaved(), one.saved);
        Ku::ScriptedAnswers::get()->clear();
    }
}

TEST_F(UnsavedChanges, AreAskedAboutWithTheMessagesOfListeners) {
    // Listens in two places: it adds a sentence while the question is being prepared, and notes
    // the finished text when the box is shown.
    struct Listener : Ks::DocumentEventSite, Ku::MessageBoxEventSite {
        Listener() {
            Ks::DocumentEventSource::get()->subscribe(this);
            Ku::MessageBoxEventSource::get()->subscribe(this);
        }
        void documentSaveMsgGettingDisplayed(Ks::DocumentSaveMsgEvent& event) override {
            event.getAdditionalMsgs().push_back(L"A simulation needs them.");
        }
        void messageBoxShown(Ku::MessageBoxEvent& event) override { question = event.box->text(); }
        Ks::IString question;
    } listener;
    close({L"Cancel"});
    // The listener's sentence has to follow the usual text on a new line.
    EXPECT_TRUE(listener.question.ends_with(L"will be discarded.<br />A simulation needs them."));
}

TEST_F(UnsavedChanges, AreAskedAboutOnlyIfTheUserHasDoneMoreThanLookAtAForeignFile) {
    Ku::Commands::Utils::noteOnlyLookedAt(*document, {}, Ks::FileUtil::stateOf({}));
    // No answer is queued, so a question would have ended with keepOpen. The result done proves
    // that none was asked.
    EXPECT_EQ(close({}), OpCode::done);
    // One real change ends the exception, and from then on the user is asked as usual.
    document->markChange();
    EXPECT_EQ(close({L"Cancel"}), OpCode::keepOpen);
}

TEST_F(UnsavedChanges, ThatCantBeSavedKeepTheDesignOpen) {
    std::filesystem::remove_all(file.parent_path());
    // A plain file now has the name of the folder, so the save can't succeed by making the folder
    // again.
    Ks::FileUtil::writeFile(file.parent_path(), "no folder any more");
    // The first answer is for the question about the changes, the second for the box that reports
    // the failed save. There, "Cancel" keeps the design open and "Close" gives the changes up.
    EXPECT_EQ(close({L"Save", L"Cancel"}), OpCode::keepOpen);
    EXPECT_TRUE(document->isDirty());
    EXPECT_EQ(close({L"Save", L"Close"}), OpCode::done);
}

TEST_F(UnsavedChanges, WhoseSaveIsCancelledKeepTheDesignOpenWithoutAQuestion) {
    // The series has to live to the end of the test, because the cancellation of one piece of work
    // applies to the later work in the same series, here the saves.
    const Ks::LongWork::Series all(L"Cancelled");
    Ks::LongWork::run(L"Cancelling", [](Ks::Progress& progress) { progress.cancel(); });
    // If the cancelled save were reported as a failure, the second answer would be taken and the
    // result would be done. Since it is keepOpen, no second box appeared, and the unused answer
    // has to be cleared below.
    EXPECT_EQ(close({L"Save", L"Close"}), OpCode::keepOpen);
    EXPECT_TRUE(document->isDirty());
    Ku::ScriptedAnswers::get()->clear();
    const Ku::Commands::CommandRun save(L"SaveDocumentCommand",
                                        Ku::CommandContext::activeContext(Ku::CommandContext::menu));
    EXPECT_EQ(save.status().toString(), Ks::LongWork::cancelled().toString()) << "nothing has failed";
}

TEST_F(UnsavedChanges, OfAFileAreNeverSavedWithoutAQuestionSinceItHasNoHistory) {
    Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose(true);
    // The option is on, but the question is asked all the same. It gets no answer here, which
    // keeps the design open.
    EXPECT_EQ(close({}), OpCode::keepOpen);
    EXPECT_FALSE(isSaved());
    Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose(false);
}

TEST_F(UnsavedChanges, AreSavedAutomaticallyOnlyAfterSaveWasPressed) {
    auto& automatic = Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    // The test needs the real box with its tick box, so the answers come from a timer that acts as
    // the user.
    Ku::ScriptedAnswers::get()->automated(false);
    for (const QString& answer : {"Cancel", "Don't Save", "Save"}) {
        // "Save" comes last, since it switches the option on and stores the change. After it there
        // would be no further question.
        QTimer user;
        user.callOnTimeout([&] {
            // The call below blocks until the box is closed, but the box handles events meanwhile,
            // so the timer still fires. It may fire before the box exists, so null is expected
            // here and the next tick tries again.
            const QWidget* const box = QApplication::activeModalWidget();
            if (auto* const choice = box ? box->findChild<QCheckBox*>("choice") : nullptr) {
                choice->setChecked(true);
                for (auto* const button : box->findChildren<QPushButton*>()) {
                    // Button texts may hold an ampersand that marks the shortcut key. It is
                    // removed from a copy of the text before the comparison.
                    if (button->text().remove('&') == answer)
                        button->click();
                }
            }
        });
        user.start(5);
        DocumentUtils::handleUnsavedDoc(document);
        // The tick counts with "Save" alone. If it were kept with "Don't Save" or "Cancel", later
        // changes would be saved although the user had never agreed to a save.
        EXPECT_EQ(automatic(), answer == "Save");
    }
    automatic(false);
}

const DocumentUtils::SaveOptions usual{.description = DocumentUtils::defaultDescription};

TEST_F(UnsavedChanges, AreSavedWithWhatTheUserSaysAboutThem) {
    EXPECT_EQ(DocumentUtils::saveDocument(document, status, usual), OpCode::done);
    EXPECT_EQ(document->description(), L"User Saved");
    // Nothing is changed between the two saves, yet the new description has to be stored.
    EXPECT_EQ(DocumentUtils::saveDocument(document, status, {.description = L"Longer arm"}), OpCode::done);
    EXPECT_EQ(document->description(), L"Longer arm");
}

TEST_F(UnsavedChanges, AreSavedWithAWarningWhileTheChosenMaterialIsOnItsWay) {
    Tests::run(L"Service.Materials 1 /default");
    // A material that is still being loaded doesn't stop the save. The result is done, and the
    // user learns of it from one notice.
    EXPECT_EQ(DocumentUtils::saveDocument(document, status, usual), OpCode::done);
    std::vector<Ks::Notification*> notices;
    Ks::OldNotificationCenter::get()->notificationsByClientID(L"DownloadDefaultMaterialSaveUserID", notices);
    EXPECT_EQ(notices.size(), 1u);
}

// A save under another name gives a document a new place and identity. If it fails, the old ones
// have to be back, or the next plain save would go to the wrong place. The design also has to stay
// dirty, since nothing was stored.
TEST_F(UnsavedChanges, SurviveASaveAsThatFailed) {
    // The design gets a lineage and a version in addition to its file, so there is something that
    // a failed save could lose.
    document->lineageUrl(L"urn:varn.local:lineage:a");
    document->url(L"urn:varn.local:file:vf.a?version=3");
    const auto identifier = document->identifier();
    // The service knows no such folder, so the save fails.
    const DocumentUtils::FolderPointer nowhere =
        std::make_shared<Ks::CloudBrowser::Folder>(Ks::Store::Folder{.id = "urn:varn.local:folder:co.none",
                                                                     .projectId = "none",
                                                                     .parentId = {},
                                                                     .name = {},
                                                                     .createdBy = {}});
    EXPECT_FALSE(DocumentUtils::saveDocumentAs(
        {.document = document, .name = L"Copy", .folder = nowhere, .apiMode = true}, status));
    EXPECT_TRUE(status.isError());
    EXPECT_EQ(document->path(), Ks::ToIString(file));
    EXPECT_EQ(document->lineageUrl(), L"urn:varn.local:lineage:a");
    EXPECT_EQ(document->url(), L"urn:varn.local:file:vf.a?version=3");
    EXPECT_EQ(document->identifier(), identifier);
    EXPECT_TRUE(document->isDirty());
}

TEST_F(UnsavedChanges, ThatCantBeSavedSayWhy) {
    EXPECT_TRUE(DocumentUtility::checkSaveDocumentAndNotify(document));
    // The name contains markup to show that the notice escapes it: "<b>" has to arrive as
    // "&lt;b&gt;".
    document->setDocumentNameSilently(L"<b>Lamp</b>");
    document->readOnly(Ks::ROType::markedReadOnly, true);
    EXPECT_FALSE(DocumentUtility::checkSaveDocumentAndNotify(document));
    const auto notices = Ks::NotificationStore::get()->getNotifications();
    // One notice also means that the successful check above sent none. The test stops here if
    // there is none, because the first one is read next.
    ASSERT_EQ(notices.size(), 1u);
    EXPECT_EQ(notices[0].id, L"docutility_readonly");
    EXPECT_NE(notices[0].message.find(L"&lt;b&gt;Lamp"), Ks::IString::npos);
}

/// Simulates a module with configuration tables.
struct Configurations : Ks::IConfigMemberUtil {
    // The object is registered for as long as it lives. The destructor takes it out again, so the
    // next case can register its own.
    explicit Configurations(ConfigurationState state) : state(state) { mock(this); }
    ~Configurations() override { mock(nullptr); }
    int saveState(Ks::Document*, bool) override { return int(state); }
    ConfigurationState state;
};

TEST_F(UnsavedChanges, OfConfiguredDesignsAreSavedAsTheUserChooses) {
    using State = ConfigurationState;
    struct Case {
        State state;
        bool saveAs, prompts;
        // Null means that no answer is queued, so a question that is asked nevertheless ends like
        // a closed box.
        const wchar_t* answer;
        State result;
        SaveAction action;
    };
    // The same state can end differently. With mustConvert, a save in place needs the user's "OK"
    // to become convert, and without prompts it is cancelled because nobody can agree. A save
    // under another name becomes configured without a question, as a new copy has nothing to
    // convert. With choose and no prompts, the configured form is taken.
    const Case cases[] = {
        {State::standard, false, true, nullptr, State::standard, SaveAction::save},
        {State::choose, false, true, L"Configured", State::configured, SaveAction::save},
        {State::choose, false, true, L"Don't Save", {}, SaveAction::dontSave},
        {State::choose, false, true, nullptr, {}, SaveAction::cancel},
        {State::choose, false, false, nullptr, State::configured, SaveAction::save},
        {State::mustConvert, false, true, L"OK", State::convert, SaveAction::save},
        {State::mustConvert, false, false, nullptr, {}, SaveAction::cancel},
        {State::mustConvert, true, true, nullptr, State::configured, SaveAction::save},
        {State::mayConvert, false, true, L"Configured", State::convert, SaveAction::save},
        {State::mayConvert, true, true, L"Configured", State::configured, SaveAction::save},
    };
    for (const Case& one : cases) {
        const Configurations configurations(one.state);
        if (one.answer)
            Ku::ScriptedAnswers::get()->add(one.answer);
        // A script is asked also if the window wouldn't ask, so these cases are about the window.
        Ku::ScriptedAnswers::get()->automated(one.prompts);
        // A new context for each case begins a new run, so that a choice made in one case isn't
        // found in the next.
        Ku::CommandContext context(Ku::CommandContext::programCode);
        const auto answer = querySaveConfiguration(document, one.saveAs, true, one.prompts, &context);
        // The loop variable refers to an element of the array, so the difference of the addresses
        // is the number of the case, counted from 0.
        EXPECT_EQ(answer.state, one.result) << "case " << &one - cases;
        EXPECT_EQ(answer.action, one.action) << "case " << &one - cases;
        if (answer.action == SaveAction::save) {
            // The queued answer was used by the first call. If this call asked again, it would
            // find no answer and the state would differ.
            const auto again = querySaveConfiguration(document, one.saveAs, true, one.prompts, &context);
            EXPECT_EQ(again.state, one.result) << "the same run does not ask twice, case " << &one - cases;
        }
        Ku::ScriptedAnswers::get()->clear();
    }
    // The last case decides how the loop leaves this setting, so it is set back here.
    Ku::ScriptedAnswers::get()->automated(true);
}

/// Save As can copy the drawings of a design too. It counts those that show another version as out of date.
/// Here, a design has two versions with a drawing of each.
TEST(DrawingsOfADesign, AreCountedByWhetherTheyCanBeTakenAlong) {
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
    Ks::BaseAuth::globalInstance()->login(false);
    auto* const service = Ks::LocalService::get();
    Ks::HString folder;
    // Sample projects are skipped. Of the remaining ones, the last that is found provides the
    // folder.
    for (const auto& hub : service->hubs())
        for (const auto& project : service->projects(hub.id))
            folder = project.isSample() ? folder : project.rootFolderId;
    const auto content = Tests::newFolder() / "content";
    Ks::FileUtil::writeFile(content, "x");
    // Adds a version to an item and returns the id of that version. If design is not 0, the item
    // is a drawing which refers to that version number of the design.
    const auto add = [&](const Ks::HString& item, const char* name, const char* extension, int design = 0,
                         const Ks::HString& designId = {}) {
        Ks::Store::NewVersion version;
        version.itemId = item;
        version.folderId = folder;
        version.name = name;
        version.extension = extension;
        version.file = content;
        if (design)
            version.references = {{.fromVersionId = {},
                                   .toItemId = designId,
                                   .toVersion = design,
                                   .kind = "DRAWING",
                                   .name = {}}};
        Ks::Store::Version created;
        const Ks::Status added = service->addVersion(version, created);
        EXPECT_TRUE(added.isOk()) << Ks::ToHString(added.toString());
        return created.id;
    };
    const Ks::HString design = Ks::Store::newLineageId();
    // Both calls use the same item, so the first makes version 1 and the second version 2.
    const Ks::HString first = add(design, "Lamp", "v3d"), second = add(design, "Lamp", "v3d");
    add(Ks::Store::newLineageId(), "Old sheet", "v2d", 1, design);
    add(Ks::Store::newLineageId(), "Sheet", "v2d", 2, design);

    Ks::Status status;
    Ks::Document* document =
        Ks::DocumentMgr::get()->create(Ks::AssetTypeMgr::get()->assetType(Ks::veltraAssetType), status);
    EXPECT_TRUE(DocumentUtils::getDrawingCounts(document).valid) << "a new design has none";
    EXPECT_FALSE(DocumentUtils::documentHasLinkedDrawings(document));
    // With these two addresses the new document counts as version 2 of the stored design.
    document->lineageUrl(Ks::ToIString(design));
    document->url(Ks::ToIString(second));
    // Both drawings belong to the design. "Sheet" shows version 2, like the document, and is
    // valid. "Old sheet" shows version 1 and is out of date.
    const auto counts = DocumentUtils::getDrawingCounts(document);
    EXPECT_TRUE(counts.valid);
    EXPECT_EQ(counts.drawingCount, 2);
    EXPECT_EQ(counts.validDrawingCount, 1);
    EXPECT_EQ(counts.outOfDateDrawingCount, 1);
    // When the service fails, the counts have to be marked as not valid. This differs from the new
    // design above, whose count of zero is a real answer. The service is set back to good answers
    // before the last checks.
    EXPECT_TRUE(service->answers("503", 0, "copy").isOk());
    EXPECT_FALSE(DocumentUtils::getDrawingCounts(document).valid);
    EXPECT_TRUE(service->answers("good", 0, "").isOk());
    EXPECT_FALSE(DocumentUtils::isHistoricVersion(document, false));
    // The document now counts as version 1 while the item has a version 2, which makes it a
    // historic one.
    document->url(Ks::ToIString(first));
    EXPECT_TRUE(DocumentUtils::isHistoricVersion(document, false));
}

}  // namespace
