/*
 * Checks the dialog in which a project, folder or file is chosen, both directly and through the
 * helper that shows it for copying, moving, inserting and opening. The fixture prepares a project
 * "Gearbox" with a folder "Housing" in a service whose answers a test can also slow down or make
 * fail. A test queues widget steps with script(), or adds a task that looks into the open dialog,
 * and has to do so before the modal call, which returns only when the dialog closes. Such a task
 * returns false to be run again and true when it is done, so it can poll until the widgets it
 * needs are there. The outcome is then read from the service, from events or from the picker.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/QtDialogEvents.h"
#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"
#include "UI/Commands/Projects/Questions/AggregatorUIHelper.h"

#include <QtTest/QTest>
#include <QtWidgets/QApplication>

using namespace Ks;
using namespace Ku;
using CloudBrowser::File;

namespace {

// The fixture is itself a receiver of aggregator events, so a test can look up in news what was
// reported while a dialog ran, without a listener of its own.
class Destinations : public ::testing::Test,
                     protected Tests::SignedIn,
                     protected CloudBrowser::AggregatorEventSite {
protected:
    void SetUp() override {
        CloudBrowser::AggregatorEventSource::get()->subscribe(this);
        project = create("Gearbox");
        root = service.project(project)->rootFolderId;
        Store::Folder created;
        // An ASSERT in SetUp() ends it early and keeps the test body from running, so no test
        // works with an empty inner.
        ASSERT_TRUE(service.createFolder(root, "Housing", created).isOk());
        inner = created.id;
    }
    // The script is shared by the whole process. Steps that a dialog never used, such as those for
    // "nothing", would otherwise be waiting for the first dialog of the next test.
    void TearDown() override { DialogScript::get()->clear(); }
    // Events add up over the whole test, one JSON text per line, so a test searches news for a
    // word and does not compare it as a whole.
    void onAggregatorEvent(CloudBrowser::AggregatorEvent& event) override { news += event.jsonArgs() + "\n"; }

    HString create(const HString& name) {
        Store::Project created;
        // EXPECT and not ASSERT, because ASSERT returns without a value and does not compile in a
        // function that returns one. After a failure the test goes on with whatever id is in
        // created.
        EXPECT_TRUE(service.createProject(service.hubs()[0].id, name, created).isOk());
        return created.id;
    }
    HString add(const HString& name, const HString& extension = "v3d") {
        // Files go to the root folder of "Gearbox", beside the folder "Housing". The returned id
        // is what itemsJson() and the service calls expect.
        return addFile({.folderId = root, .name = name, .extension = extension});
    }
    /// Whether the file can be chosen in the dialog.
    static bool isEnabled(const QTDestinationsDlg& picker, const char* file) {
        // The name has to be in the table already: front() on an empty result is undefined. Tasks
        // therefore call this only after they have seen that the dialog has files.
        const auto* const table = picker.findChild<QTableWidget*>("folderTable");
        return bool(table->findItems(file, Qt::MatchExactly).front()->flags() & Qt::ItemIsEnabled);
    }
    static HString itemsJson(const HString& id) {
        // Gives an array with one design, the form in which the helper and setItems() take their
        // items. The id is inserted without escaping, so it must not contain quotes or
        // backslashes.
        return R"([{"id":")" + id + R"(","type":"File","mimeType":"application/vnd.varnholt.veltra"}])";
    }
    // Steps are appended in the given order to those already queued. Being static, it can also be
    // called from lambdas that capture nothing.
    static void script(std::initializer_list<std::pair<const wchar_t*, const wchar_t*>> steps) {
        for (const auto& [widget, value] : steps)
            DialogScript::get()->add(widget, value);
    }

    Commands::AggregatorUIHelper helper;
    // Ids that SetUp() fills in: the project "Gearbox", its root folder and the folder "Housing"
    // in it. The last string collects the events.
    HString project, root, inner, news;
};

}  // namespace

TEST_F(Destinations, CopiesAndMovesToTheChosenFolderAreRecorded) {
    const auto file = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(TranscriptMgr::get()->startRecording(file).isOk());
    const HString id = add("Bracket");
    script({{L"folderTable", L"Housing"}, {L"SaveButton", L"click"}});
    helper.showCopyMoveDialog(L"Copy To", false, itemsJson(id), root);
    // The copy may still be under way when the dialog has closed, so the test waits for its
    // effect. items() counts files and not folders: the root holds "Housing" as well, yet the next
    // line expects 1.
    Tests::waitUntil([&] { return service.items(inner).size() == 1; });
    EXPECT_EQ(service.items(root).size(), 1u);

    const HString other = create("Motor");
    // No step names a folder here, so choosing a project alone has to lead to its root folder,
    // which is where the file is awaited below.
    script({{L"projectTree", L"Motor"}, {L"SaveButton", L"click"}});
    helper.showCopyMoveDialog(L"Move To", true, itemsJson(id), root);
    const HString otherRoot = service.project(other)->rootFolderId;
    Tests::waitUntil([&] { return service.items(otherRoot).size() == 1; });
    EXPECT_TRUE(service.items(root).empty());
    // Recording ends before the file is read, so that the transcript is complete. The expression
    // has to match the whole text, so a third line, or a move before the copy, would fail.
    TranscriptMgr::get()->endRecording();
    EXPECT_THAT(*FileUtil::readTextFile(file),
                testing::MatchesRegex("CloudBrowser.Workflow copy B64:[^\n]*\n"
                                      "CloudBrowser.Workflow move B64:[^\n]*\n"));
}

TEST_F(Destinations, ACancelChangesNothingAndIsTold) {
    const HString id = add("Bracket");
    script({{L"CancelButton", L"click"}});
    helper.showCopyMoveDialog(L"Move To", true, itemsJson(id), root);
    EXPECT_NE(news.find("kActionCancel"), HString::npos);
    EXPECT_EQ(service.items(root).size(), 1u);

    // The same without the helper: a picker that is closed gives 0 and still has to produce valid
    // JSON that says it was canceled.
    const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eSelect);
    script({{L"CloseButton", L"click"}});
    EXPECT_EQ(picker->doModal(), 0);
    EXPECT_EQ(picker->getMergedProjectJson(), LR"({"move":false,"canceled":true})");
}

TEST_F(Destinations, AGuestOfATeamMakesNoProjects) {
    // A new picker is made for each call, so the second one is set up entirely for the user who is
    // signed in by then. The button is read after doModal(), while the picker still exists.
    const auto offersProjects = [] {
        const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eSelect);
        picker->wantToAddProjectAndFolder(true);
        script({{L"CloseButton", L"click"}});
        picker->doModal();
        return picker->findChild<QPushButton*>("NewProjectButton")->isEnabled();
    };
    // The first user serves as the control: without this line, a button that is disabled for
    // everybody would pass the test too.
    EXPECT_TRUE(offersProjects());
    const Store::User robin{"robin", "Robin", "Berg", "robin@varn.local"};
    ASSERT_TRUE(service.saveUser(robin).isOk());
    // Robin joins the same hub as a reader before signing in, so that between the two calls only
    // the user and the role differ.
    ASSERT_TRUE(service.setMember(service.hubs()[0].id, {robin.id, Store::Role::reader}).isOk());
    service.signIn(robin.id);
    EXPECT_FALSE(offersProjects());
}

TEST_F(Destinations, WhatIsBeingReplacedStaysWhereItIs) {
    const HString id = add("Bracket");
    // Makes sure that the browser knows the file before its status is changed; without it there
    // would be nothing for the dialog to refuse.
    ASSERT_TRUE(CloudBrowser::Browser::get()->getFileById(id));
    CloudBrowser::Browser::get()->setFileStatus(id, File::deleting);
    const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eMove);
    picker->setItems(itemsJson(id));
    // The lambda may refer to local variables because doModal() below does not return before the
    // task has called reject(). The same holds for the other tasks that close their dialog.
    Application::get()->tasks()->add(LambdaTask::make([&] {
        const auto* text = picker->findChild<QLabel*>("infoOverlay");
        // The overlay can be absent or still show another text while the dialog is checking the
        // items, so the task asks again until the reason appears.
        if (!text || !text->text().contains("in use"))
            return false;
        EXPECT_EQ(text->text(), "This document is in use and cannot be moved.");
        EXPECT_FALSE(picker->findChild<QPushButton*>("SaveButton")->isVisible());
        picker->reject();
        return true;
    }));
    // None of the widgets used here is called "nothing": the step does not close the dialog, the
    // task does, and reject() is why doModal() gives 0.
    script({{L"nothing", L"click"}});
    EXPECT_EQ(picker->doModal(), 0);
    // The status was set in the shared browser and not in the picker, so it is put back by hand.
    CloudBrowser::Browser::get()->setFileStatus(id, File::complete);
}

TEST_F(Destinations, FilesAreChosenByName) {
    add("Bracket");
    const HString id = add("Shaft");
    add("Photo", "png");
    script({{L"folderTable", L"Shaft"}, {L"SaveButton", L"click"}});
    // Starts with the opposite of the expected value, so the check below proves that the helper
    // has written it. For the second call it is false and has to become true.
    bool localChosen = true;
    const auto files = helper.selectFiles(L"Insert", "v3d", root, localChosen, false, false, 6);
    ASSERT_EQ(files.size(), 1u);
    EXPECT_EQ(files[0]->id(), id);
    EXPECT_FALSE(localChosen);

    script({{L"LocalOpenButton", L"click"}});
    // Asking for a file of this computer gives no cloud files. Only localChosen tells this empty
    // result from a canceled dialog.
    EXPECT_TRUE(helper.selectFiles(L"Open", "v3d", root, localChosen, true, false, 0).empty());
    EXPECT_TRUE(localChosen);
}

TEST_F(Destinations, TheTabKeySelectsTheFirstFileButNoOtherDestination) {
    add("Shaft");
    for (const HString& filter : {"v3d", ""}) {
        struct Picker : QTDestinationsDlg {
            Picker() : QTDestinationsDlg(nullptr, eSelectDocument, {}, {}) {}
        } picker;
        picker.setFilter(filter);
        picker.setFolderUrn(root);
        // Stays "nothing" if Tab moves the focus but selects no row, which is the expected result
        // for the empty filter.
        QString selected = "nothing";
        Application::get()->tasks()->add(LambdaTask::make([&] {
            auto* const table = picker.findChild<QTableWidget*>("folderTable");
            // A Tab key only moves the focus once the window has one, and there must be a row to
            // select. The table gets two rows here, "Housing" and "Shaft".
            if (!table || table->rowCount() == 0 || !QApplication::focusWidget())
                return false;
            QTest::keyClick(picker.findChild<QWidget*>("projectTree"), Qt::Key_Tab);
            EXPECT_TRUE(table->hasFocus());
            if (!table->selectedItems().isEmpty())
                selected = table->selectedItems().first()->text();
            picker.reject();
            return true;
        }));
        script({{L"nothing", L"click"}});
        picker.doModal();
        // With a filter, the user chooses files, and Tab selects the first row: the folder "Housing". Without
        // one, he chooses a destination, and Tab selects nothing.
        EXPECT_EQ(selected, filter.empty() ? "nothing" : "Housing");
    }
}

TEST_F(Destinations, AFileThatADeletionTakesAwayIsNoLongerChosen) {
    // The using declarations make both functions callable from the test, which can then refill the
    // table or change the folder at the exact moment it needs.
    struct Picker : QTDestinationsDlg {
        Picker() : QTDestinationsDlg(nullptr, eSelectDocument, {}, {}) {}
        using QTDestinationsDlg::fillFolderContent;
        using QTDestinationsDlg::setPath;
    } picker;
    const HString id = add("Shaft");
    add("Gear");
    picker.setFilter("v3d");
    picker.setFolderUrn(root);
    Application::get()->tasks()->add(LambdaTask::make([&] {
        auto* const table = picker.findChild<QTableWidget*>("folderTable");
        // The row is looked up by name because its number depends on the sorting and on the folder
        // "Housing", which is listed too.
        const auto rows = table ? table->findItems("Shaft", Qt::MatchExactly) : QList<QTableWidgetItem*>();
        if (rows.isEmpty())
            return false;
        table->selectRow(rows.first()->row());
        EXPECT_EQ(picker.getFiles().size(), 1u);
        // The file is removed in the service first and the table refilled afterwards, as happens
        // when a deletion is noticed while the file is selected. A selection remembered by row or
        // id would survive this.
        EXPECT_TRUE(service.trashItem(id).isOk());
        picker.fillFolderContent(picker.getFolder()->files(), {});
        EXPECT_TRUE(picker.getFiles().empty());

        // While another folder loads, nothing is chosen either.
        table->selectRow(table->findItems("Gear", Qt::MatchExactly).first()->row());
        const auto* const button = picker.findChild<QWidget*>("SaveButton");
        EXPECT_TRUE(button->isEnabled());
        // With a slow service the new folder cannot have arrived when the button is checked right
        // after setPath(). "Gear" made the button enabled before, so the change is due to the
        // loading alone.
        EXPECT_TRUE(service.answers("slow", 60000).isOk());
        picker.setPath({*picker.getFolder()->folders().begin()});
        EXPECT_FALSE(button->isEnabled());
        // Good answers are restored before the dialog closes, so that nothing after it has to wait
        // for the slow ones.
        EXPECT_TRUE(service.answers("good").isOk());
        picker.reject();
        return true;
    }));
    script({{L"nothing", L"click"}});
    picker.doModal();
}

TEST_F(Destinations, AFolderOfThisComputerCanStandBesideTheProjects) {
    struct Opened : AddInFileEventSite {
        Opened() { AddInFileEventSource::get()->subscribe(this); }
        // The chosen local file is announced by an event and is not a return value, so it is kept
        // here until the dialog has closed.
        void fileOpen(AddInFileEvent& event) override { files = event.fileNames(); }
        std::vector<HString> files;
    } opened;
    const auto folder = Tests::newFolder();
    FileUtil::writeFile(folder / "Lamp.v3d", "x");
    bool localChosen = false;
    HString projectId;
    script({{L"folderTable", L"Lamp.v3d"}, {L"SaveButton", L"click"}});
    helper.selectFileInProject(2, L"Open", "*", {}, localChosen, projectId,
                               {ToIString(folder), L"My designs"}, {});
    EXPECT_EQ(opened.files, std::vector<HString>{(folder / "Lamp.v3d").string()});
}

TEST_F(Destinations, ProjectsAndSamplesComeWhenTheServiceAnswersAgain) {
    ASSERT_TRUE(service.answers("failing").isOk());
    const auto dialog = QTDestinationsDlg::create(QTDestinationsDlg::eOpen);
    dialog->setFilter("*");
    // The timer fires once the dialog's event loop runs, so this code works on an open dialog.
    // Naming the dialog as context cancels the call if the dialog is destroyed first.
    QTimer::singleShot(0, dialog.get(), [&] {
        auto* const tryAgain = dialog->findChild<QPushButton*>("TryAgainButton");
        Tests::waitUntil([&] { return tryAgain->isVisible(); });
        EXPECT_TRUE(service.answers("good").isOk());
        tryAgain->click();
        const auto* const tree = dialog->findChild<QTreeView*>("projectTree");
        const QModelIndex samples = tree->model()->index(1, 0);
        Tests::waitUntil(
            [&] { return tree->currentIndex().isValid() && tree->model()->rowCount(samples) == 1; });
        auto* const table = dialog->findChild<QWidget*>("folderTable");
        table->setFocus();
        // Called by name through the meta-object system. Within one thread the call is direct, so
        // its effect on the focus can be checked in the next statement.
        QMetaObject::invokeMethod(dialog.get(), "fillDataFromAsyncFirstRun");
        EXPECT_EQ(dialog->focusWidget(), table)
            << "a late answer of the service must not take the keyboard focus";
        dialog->reject();
    });
    dialog->doModal();
}

TEST_F(Destinations, OpenBeginsInTheSamplesAfterOneWasOpened) {
    for (const bool again : {false, true}) {
        const auto dialog = QTDestinationsDlg::create(QTDestinationsDlg::eOpen);
        dialog->setFilter("*");
        // Only the first pass goes to the samples by itself. The second has no such task, so its
        // script finds "Desk Lamp" only if the dialog remembers the place and begins there.
        if (!again)
            Application::get()->tasks()->add(LambdaTask::make([dialog] {
                auto* const tree = dialog->findChild<QTreeView*>("projectTree");
                // The first child of the second top-level row. It is invalid until the samples
                // have been loaded, and the task is repeated until then.
                const QModelIndex samples = tree->model()->index(0, 0, tree->model()->index(1, 0));
                if (samples.isValid())
                    Q_EMIT tree->clicked(samples);
                return samples.isValid();
            }));
        script({{L"folderTable", L"Desk Lamp"}, {L"SaveButton", L"click"}});
        dialog->doModal();
        EXPECT_EQ(dialog->getFiles().size(), 1u);
    }
}

TEST_F(Destinations, OpenBeginsElsewhereOnceItsLastProjectIsGone) {
    add("Bracket");
    const auto open = [] {
        auto dialog = QTDestinationsDlg::create(QTDestinationsDlg::eOpen);
        dialog->setFilter("*");
        return dialog;
    };
    script({{L"projectTree", L"Gearbox"}, {L"folderTable", L"Bracket"}, {L"SaveButton", L"click"}});
    // The picker lives only to the end of this statement. What the next one knows about the last
    // project must therefore be kept outside the dialog.
    EXPECT_EQ(open()->doModal(), 1);
    // The remembered project now no longer exists for the dialog, which has to fall back to some
    // other one. Which one is left open: the test only asks for an id that is neither empty nor
    // the old one.
    ASSERT_TRUE(service.archiveProject(project).isOk());
    const auto dialog = open();
    HString begun;
    Application::get()->tasks()->add(LambdaTask::make([&] {
        if (!dialog->getProject())
            return false;
        begun = dialog->getProjectId();
        dialog->reject();
        return true;
    }));
    script({{L"nothing", L"click"}});
    dialog->doModal();
    EXPECT_TRUE(!begun.empty() && begun != project) << begun;
}

TEST_F(Destinations, AProjectListThatComesLateLeavesTheNameThatIsBeingTyped) {
    struct Picker : QTDestinationsDlg {
        Picker() : QTDestinationsDlg(nullptr, eSelect, {}, {}) {}
        using QTDestinationsDlg::initializeProjectList;
    } picker;
    picker.wantToAddProjectAndFolder(true);
    CloudBrowser::Browser::get()->setLastUsedProjectId(project);
    // A QPointer becomes null when its widget is destroyed, so the second run of the task cannot
    // touch a deleted line edit.
    QPointer<QLineEdit> name;
    bool isStillTyped = false;
    Application::get()->tasks()->add(LambdaTask::make([&] {
        // The second run. The event loop has been active since the list was initialized, which
        // gave a late list its chance to take the focus away.
        if (name) {
            isStillTyped = name->hasFocus();
            picker.reject();
            return true;
        }
        const auto* const table = picker.findChild<QTableWidget*>("folderTable");
        if (!table || !table->isVisible())
            return false;
        picker.findChild<QPushButton*>("NewFolderButton")->click();
        name = picker.findChild<QLineEdit*>("controlLineEditFolder");
        // The list arrives while the name field is open. Returning false afterwards brings the
        // task back for the check above.
        picker.initializeProjectList(true, true);
        return false;
    }));
    script({{L"nothing", L"click"}});
    picker.doModal();
    EXPECT_TRUE(isStillTyped);
}

TEST_F(Destinations, AProjectForTryingOutReplacesNoOtherPlace) {
    Store::Project trial;
    ASSERT_TRUE(service.createProject(service.hubs()[0].id, "Trial", trial, "demo").isOk());
    CloudBrowser::Browser::get()->setLastUsedProjectId(trial.id);
    // The trial project is the last one used in both passes. A folder that is set explicitly has
    // to win over it, giving "Gearbox > Housing"; without one the dialog begins in "Trial".
    for (const HString& begin : {inner, HString()}) {
        const auto dialog = QTDestinationsDlg::create(QTDestinationsDlg::eSelect);
        dialog->setFolderUrn(begin);
        Application::get()->tasks()->add(LambdaTask::make([&] {
            if (!dialog->getFolder())
                return false;
            EXPECT_EQ(dialog->findChild<QTPathControl*>("breadcrumbBar")->labels().join(" > ").toStdString(),
                      begin.empty() ? "Trial" : "Gearbox > Housing");
            dialog->reject();
            return true;
        }));
        script({{L"nothing", L"click"}});
        dialog->doModal();
    }
}

TEST_F(Destinations, ACopyOfASampleIsOfferedAPlace) {
    CloudBrowser::Browser::get()->setLastUsedProjectId(project);
    // No folder is chosen and none is passed below, so Save can only work if the dialog offers a
    // place by itself: the root of the last used project.
    script({{L"SaveButton", L"click"}});
    const HString sample = service.search(service.hubs()[0].id, "Wall Bracket").at(0).id;
    helper.showCopyMoveDialog(L"Copy To", false, itemsJson(sample), {});
    Tests::waitUntil([&] { return service.items(root).size() == 1; });
}

TEST_F(Destinations, EachUseListsItsOwnFiles) {
    struct Picker : QTDestinationsDlg {
        explicit Picker(ActionType action, int category = 0)
            : QTDestinationsDlg(nullptr, action, {}, DocumentCategory(category)) {}
        // Asks the filter about a single made-up file without running the dialog. Every file gets
        // the id "id", which the check for replacements at the end relies on.
        bool lists(const HString& type, const HString& extension, const HString& name = "x") {
            Store::Item item;
            item.id = "id";
            item.name = name;
            item.extension = extension;
            item.mimeType = "application/" + type;
            return canAddDocument(std::make_shared<File>(item));
        }
    };
    const HString design = "vnd.varnholt.veltra", step = "vnd.varnholt.step", board = "vnd.varnholt.vbrd";
    struct Case {
        QTDestinationsDlg::ActionType action;
        int category;
        const char* filter;
        HString type, extension, name;
        bool listed;
    };
    // The filter "x" fits none of the extensions, so those rows show what the action and category
    // decide by type. Extensions are compared without regard to case ("PNG" fits "png;jpg"), and
    // the end of the name counts too: "Photo.JPG" has no extension of its own, and "Notes.abc" is
    // listed although its extension is "others".
    const Case cases[] = {
        {QTDestinationsDlg::eOpen, 0, "x", design, "v3d", "", true},
        {QTDestinationsDlg::eOpen, 0, "x", step, "step", "", false},
        {QTDestinationsDlg::eOpen, 0, "x", "pdf", "pdf", "", true},
        {QTDestinationsDlg::eOpen, 1, "x", design, "v3d", "", false},
        {QTDestinationsDlg::eOpen, 1, "x", board, "vbrd", "", true},
        {QTDestinationsDlg::eInsert, 0, "png;jpg", "image", "PNG", "", true},
        {QTDestinationsDlg::eInsert, 0, "png;jpg", "image", "", "Photo.JPG", true},
        {QTDestinationsDlg::eInsert, 0, "v3d", design, "v3d", "", false},
        {QTDestinationsDlg::eSelect, 0, "*", "octet-stream", "abc", "", true},
        {QTDestinationsDlg::eSelect, 0, "*", board, "vbrd", "", false},
        {QTDestinationsDlg::eSelect, 0, "abc", "octet-stream", "others", "Notes.abc", true},
        {QTDestinationsDlg::eSelectDocument, 0, "pdf", design, "v3d", "", true},
        {QTDestinationsDlg::eSelectDocument, 0, "step", step, "step", "", false},
        {QTDestinationsDlg::eReplace, 0, "x", design, "v3d", "", true},
        {QTDestinationsDlg::eInsertItem, 0, "x", step, "step", "", true},
        {QTDestinationsDlg::eInsertItem, 0, "x", "pdf", "pdf", "", false},
    };
    for (const Case& each : cases) {
        Picker picker(each.action, each.category);
        picker.setFilter(each.filter);
        EXPECT_EQ(picker.lists(each.type, each.extension, each.name), each.listed)
            << each.action << " " << each.type << " " << each.filter;
    }
    Picker replacing(QTDestinationsDlg::eReplace);
    replacing.setFilter("x");
    replacing.setReplacedId("id");
    EXPECT_FALSE(replacing.lists(design, "v3d")) << "a design must not be offered as its own replacement";
}

TEST_F(Destinations, BeginInTheProjectOfTheItemsThoughTheServiceIsDisturbed) {
    // Both projects have a file "Bracket" and a folder "Covers". If the second pass began in
    // "Axle", where the first one ended, the script would still find a "Covers", and only the wait
    // for the right folder id would notice.
    for (const char* const name : {"Axle", "Motor"}) {
        const HString itsRoot = service.project(create(name))->rootFolderId;
        const HString id = addFile({.folderId = itsRoot, .name = "Bracket", .extension = "v3d"});
        Store::Folder covers;
        ASSERT_TRUE(service.createFolder(itsRoot, "Covers", covers).isOk());
        Tests::run(L"Store.Answers 503 0 relationships");
        script({{L"folderTable", L"Covers"}, {L"SaveButton", L"click"}});
        // No folder is passed, so the project has to be found from the item, while the service is
        // disturbed. Good answers return only after the dialog has closed.
        helper.showCopyMoveDialog(L"Copy To", false, itemsJson(id), {});
        Tests::run(L"Store.Answers good");
        Tests::waitUntil([&] { return service.items(covers.id).size() == 1; });
    }
}

TEST_F(Destinations, SaysWhyItemsCantGo) {
    // The expected texts apply with this switch off, so the test sets it and does not depend on
    // its default.
    Ks::Utility::isVersionRebrandingEnabled.set(false);
    struct Case {
        QTDestinationsDlg::ActionType action;
        const char* reason;
        bool referenced;
        int used, users;
        const char* text;
    };
    // The last two rows both have one used item, but differ in users: 0 gives "this design" and 1
    // gives "some design". The first two rows show the same for "This document" and "Some
    // document".
    const Case cases[] = {
        {QTDestinationsDlg::eCopy, "inUse", false, 1, 0, "This document is in use and cannot be copied."},
        {QTDestinationsDlg::eCopy, "inUse", false, 2, 1, "Some document is in use and cannot be copied."},
        {QTDestinationsDlg::eMove, "multipleBranches", false, 0, 0,
         "Designs of different branches cannot be moved."},
        {QTDestinationsDlg::eMove, "multiple", true, 1, 0,
         "A version of this design has been referenced by drawings, other designs, or manufacturing-related "
         "files and cannot be moved."},
        {QTDestinationsDlg::eCopy, "multiple", true, 1, 1,
         "A version of some design has been referenced by drawings, other designs, or manufacturing-related "
         "files and cannot be copied."},
    };
    for (const Case& each : cases) {
        const auto picker = QTDestinationsDlg::create(each.action);
        Application::get()->tasks()->add(LambdaTask::make([&] {
            // The slot is called directly, as if the check of the items had just ended with this
            // reason, so the overlay has its text by the next statement.
            QMetaObject::invokeMethod(picker.get(), "_cancel", Q_ARG(QString, each.reason),
                                      Q_ARG(bool, each.referenced), Q_ARG(int, each.used),
                                      Q_ARG(int, each.users));
            EXPECT_EQ(picker->findChild<QLabel*>("infoOverlay")->text(), each.text);
            picker->reject();
            return true;
        }));
        script({{L"nothing", L"click"}});
        EXPECT_EQ(picker->doModal(), 0);
        // The unused step of this pass is dropped, so the next dialog starts with only its own.
        DialogScript::get()->clear();
    }
}

TEST_F(Destinations, DrawingsComeAlongWhereTheyCan) {
    Ks::Utility::isVersionRebrandingEnabled.set(false);
    Ks::Utility::selworthCopyDrawingsEnabled.set(true);
    /// Examines the check box as soon as it is shown.
    struct Watcher : QObject {
        // A filter on the application sees the events of all widgets in this thread, so the check
        // box is found without access to the dialog, which the helper creates and closes itself.
        Watcher() { qApp->installEventFilter(this); }
        bool eventFilter(QObject* object, QEvent* event) override {
            const auto* const box =
                event->type() == QEvent::Show ? dynamic_cast<QTCheckBox*>(object) : nullptr;
            if (box) {
                // The values are copied, because the box may be gone when the helper returns.
                // Returning false lets the event continue to its receiver.
                enabled = box->isEnabled();
                tooltip = ToHString(box->tooltipText());
            }
            return false;
        }
        bool enabled = false;
        HString tooltip;
    } watcher;
    // Builds the part of an item that lists its drawings. A drawing is current if its toUrn equals
    // sourceToUrn, "2". So drawings(1, 2) gives three entries with toUrn "2", "1" and "1": one
    // current, two out-of-date.
    const auto drawings = [](int current, int old) {
        HString list;
        for (int i = 0; i < current + old; ++i)
            list += HString(i ? "," : "") + R"({"sourceFromUrn":"d","sourceToUrn":"2","toUrn":")" +
                    (i < current ? "2" : "1") + "\"}";
        return R"("designVersionUrn":"v","drawingRelationships":[)" + list + "]";
    };
    struct Case {
        HString item;
        bool enabled;
        const char* text;
    };
    // 20 drawings are accepted and 21 are not, which marks the limit. Old drawings alone disable
    // the box, but together with a current one they are only mentioned in the tooltip.
    const Case cases[] = {
        {R"("noDrawingsFound":true)", false, "No drawings found"},
        {R"("isCopyWorkerDown":true)", false, "Restart Veltra"},
        {R"("isConfigDesign":true)", false, "Configured Designs"},
        {R"("areDependentServicesDown":true)", false, "Health Dashboard"},
        {drawings(0, 0), false, "There are no drawings related"},
        {drawings(21, 0), false, "There are 21 drawings"},
        {drawings(0, 3), false, "All related drawings are out-of-date"},
        {drawings(1, 0), true, "Copy 1 drawing related to the selected design."},
        {drawings(20, 0), true, "Copy 20 drawings related to the selected design."},
        {drawings(1, 2), true, "The 2 drawings that are out-of-date"},
        {R"("isHistoricCopy":true,)" + drawings(2, 0), true, "that reference the selected design version"},
    };
    for (const Case& each : cases) {
        script({{L"CancelButton", L"click"}});
        helper.showCopyMoveDialog(
            L"Copy To", false,
            R"([{"id":"x","mimeType":"application/vnd.varnholt.veltra",)" + each.item + "}]", root);
        EXPECT_EQ(watcher.enabled, each.enabled) << each.item;
        EXPECT_NE(watcher.tooltip.find(each.text), HString::npos) << watcher.tooltip;
    }
}

TEST_F(Destinations, ReplayedScriptsLearnWhatIsOffered) {
    struct Details : QtDialogEventSite {
        Details() { QtDialogEventSource::get()->subscribe(this); }
        void onDialogEvent(QtDialogEvent& event) override {
            last = event.dialogType + event.details.stringify();
        }
        HString last;
    } details;
    // The picker is never shown: its state can be asked for without a modal run. Enabling the box
    // must not check it, and both values are reported as strings.
    const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eCopy);
    picker->enableIncludeDrawingsCheckbox(true);
    picker->setCheckboxTooltipText(L"All of them");
    picker->fetchDialogDetails();
    EXPECT_EQ(
        details.last,
        "DestinationDialog{\"IsIncludeDrawingCheckboxEnabled\":\"true\",\"IsIncludeDrawingCheckboxChecked\":"
        "\"false\",\"IncludeDrawingCheckbox_tooltip\":\"All of them\"}");
}

TEST_F(Destinations, AnActionOfItsOwnDimsWhatDoesNotFit) {
    add("Bolt");
    const HString nut = add("Nut");
    add("Motor");
    const auto action = std::make_shared<CloudBrowser::AggregatorSelectDocumentCustomAction>();
    action->buttonText = L"Compare";
    action->findCompanions = [&](const auto& files, const auto& first, std::set<HString>& ids) {
        // The three files are "Bolt", "Nut" and "Motor"; the folder "Housing" is not passed to the
        // action.
        EXPECT_EQ(files.count(), 3);
        // Whatever is put into ids stays available beside the first chosen file. "Motor" is left
        // out and has to be dimmed.
        ids = {first->id(), nut};
    };
    const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eCustom);
    picker->setFilter("v3d");
    picker->setFolderUrn(root);
    picker->setCustomAction(action);
    Application::get()->tasks()->add(LambdaTask::make([&] {
        // Waits until the script has chosen "Bolt", since the companions are only looked up for a
        // chosen file.
        if (picker->getFiles().empty())
            return false;
        EXPECT_TRUE(isEnabled(*picker, "Nut"));
        EXPECT_FALSE(isEnabled(*picker, "Motor"));
        // Without a first file there is nothing to fit, so everything has to be available again.
        picker->findChild<QTableWidget*>("folderTable")->clearSelection();
        EXPECT_TRUE(isEnabled(*picker, "Motor"));
        picker->reject();
        return true;
    }));
    script({{L"folderTable", L"Bolt"}, {L"nothing", L"click"}});
    EXPECT_EQ(picker->doModal(), 0);
}

TEST_F(Destinations, OfflineOnlyFilesOnThisComputerCanBeChosen) {
    const HString bolt = add("Bolt");
    add("Nut");
    auto content = CloudService::CloudFileStore::contentReady;
    // Brings "Bolt" onto this computer and leaves "Nut" in the cloud only, which is the difference
    // the offline check needs.
    CloudService::CloudFileStore::get()->downloadLatest(bolt, content);
    const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eInsertDocument);
    picker->setFilter("v3d");
    picker->setFolderUrn(root);
    Application::get()->tasks()->add(LambdaTask::make([&] {
        if (picker->getFiles().empty())
            return false;
        // Offline comes first, so the second pass also proves that "Nut" becomes available again,
        // and the shared cache is left online.
        for (const bool isOnline : {false, true}) {
            OfflineFileCache::get()->offlineStatus(isOnline ? OfflineFileCache::online
                                                            : OfflineFileCache::offline);
            // Delivers the events waiting for the picker at once. Otherwise the checks could still
            // see the table as it was before the change of status.
            QCoreApplication::sendPostedEvents(picker.get());
            EXPECT_TRUE(isEnabled(*picker, "Bolt"));
            EXPECT_EQ(isEnabled(*picker, "Nut"), isOnline);
            EXPECT_EQ(picker->findChild<QLabel*>("whyNot")->text().contains("offline"), !isOnline);
        }
        picker->reject();
        return true;
    }));
    script({{L"folderTable", L"Bolt"}, {L"nothing", L"click"}});
    EXPECT_EQ(picker->doModal(), 0);
}
