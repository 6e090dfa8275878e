/*
 * Tests the data panel through its real web page: a page driver clicks, types and reads elements,
 * while the same test changes the service as a colleague would and checks the native side. The
 * fixture opens a new design; the panel is loaded when a test opens it, and only then can the
 * driver be attached. Changes travel in both directions, from the page through the panel to the
 * service and back as updates, so checks on the page wait for the expected text. Several tests
 * make the service slow to hold an upload or an answer in the middle and then act during that
 * time.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Dashboard/PanelSession.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Collaboration/Versions/HistoryWebController.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Dashboard/DataPanel.h"

#include <QtCore/QTimer>
#include <QtGui/QShortcut>

using namespace Ks;
using namespace Ku::Commands;
using Tests::run;
using Tests::waitUntil;

namespace {

// Adds a driver for the panel's page to the session. A test first opens the panel, by showProject
// or by a command and attach, and uses the driver after that.
class DataPanelPage : public Tests::PanelSession {
protected:
    void SetUp() override {
        PanelSession::SetUp();
        newDesign(L"Housing");
    }
    void TearDown() override {
        // The driver works on the browser of the panel, so it is dropped before the session takes
        // that browser down.
        page.reset();
        PanelSession::TearDown();
    }
    // Connects the driver to the page, and replaces an earlier driver after a new session. Call it
    // after the panel was opened, as there is no browser before. A failed assertion leaves just
    // this method, not the test that called it.
    void attach() {
        waitUntil([&] { return panel.isDashboardReady(); });
        ASSERT_TRUE(panel.browser());
        page.emplace(panel.browser());
    }
    /// Opens the panel, which shows the design in its project.
    void showProject() {
        DataPanel::showInLocation(ToIString(bracket));
        attach();
        page->see("[aria-selected=true]", "Bracket <i>");
    }
    // Both texts may be parts of the real ones: "Bracket" finds "Bracket <i>".
    void choose(const std::string& item, const std::string& entry) {
        page->click(".item", item, "contextmenu");
        page->click(".menu button", entry);
    }
    /// Whether the menu of "Bracket <i>" has this entry. Opens the menu for that, and closes it again.
    bool isOffered(const std::string& entry) {
        page->click(".item", "Bracket", "contextmenu");
        page->see(".menu");
        // The entry is put between single quotes in the script, so it must not contain one itself.
        // The answer is the text "true" or "false".
        const std::string found = page->value("Boolean(find('.menu button', '" + entry + "'))");
        page->press(Qt::Key_Escape);
        // Waits until the menu is gone, so that the next click doesn't meet it. That matters
        // because callers repeat this method inside waitUntil.
        page->expect("!find('.menu')");
        return found == "true";
    }
    void confirmName(const std::string& name) {
        // Puts the name into the field by script instead of typing it. The assignment yields the
        // name, which counts as true unless it is empty; so an empty name can't be given this way.
        page->expect("Boolean(find('dialog input').value = " + page->literal(name) + ")");
        page->click("dialog .main");
    }
    // Empty until attach() has run.
    std::optional<Tests::PageDriver> page;
};

}  // namespace

TEST_F(DataPanelPage, LoadsOnlyWhenShownAndFollowsDesignsAndFolders) {
    EXPECT_FALSE(panel.browser());
    run(L"Commands.Start DashboardModeOpenCommand");
    attach();
    page->click(".item", "Gearbox <b>", "dblclick");
    page->see("#path", "Gearbox <b>");
    page->click(".item", "Bracket <i>", "dblclick");
    page->see(".item .open");
    // The native side must know the folder that the page has moved to, since commands outside the
    // page use it.
    EXPECT_EQ(DataPanel::currentFolder().path, L"Gearbox <b>");
    EXPECT_EQ(CloudBrowser::Browser::get()->getLastUsedProjectId(), project.id);

    run(L"Store.Colleague open \"Bracket <i>\"");
    page->see(".avatar[title*='Robin Berg']");
    choose("Bracket", "Move to Trash");
    expectBox(L"someone has it open");
    run(L"Store.Colleague rename \"Bracket <i>\" Lever");
    page->see(".item", "Lever");
    run(L"Store.Colleague lock Lever");
    page->see(".item", "It is locked");
    page->click(".item", "Lever", "contextmenu");
    // The entry stays visible but disabled, with the reason as its title, so the user learns why
    // it can't be used.
    page->see(".menu [aria-disabled][title^='It is locked']", "Create Version");
    page->press(Qt::Key_Escape);
    waitUntil([] { return shown()->documentName() == L"Lever"; });
    // The new name came from outside; taking it over must not count as a change that the user
    // would have to save.
    EXPECT_FALSE(shown()->isDirty());
    shown()->close();
    page->expect("all('.item .open').length", "0");

    page->click("#newFolder");
    confirmName("Shafts");
    page->click(".item", "Shafts", "dblclick");
    page->see(".state", "(empty)");
    const Ks::HString shafts = service.folders(project.rootFolderId).at(0).id;
    // The folder vanishes while the page is showing it. The page must go up to the project, which
    // again lists "Lever", and say why.
    ASSERT_TRUE(service.trashFolder(shafts).isOk());
    page->see(".notice", "no longer available");
    page->expect("texts('.item .name')", "Lever");
    // Restores the folder. The notice is then no longer true and must disappear by itself.
    ASSERT_TRUE(service.trashFolder(shafts, false).isOk());
    page->see(".item", "Shafts");
    page->expect("!find('.notice', 'no longer available')");

    run(L"Store.Colleague unlock Lever");
    run(L"Store.Colleague move Lever Closed");
    run(L"Store.Colleague folderRole Lever reader");
    page->see(".item .badges", "Read-Only");
    page->click(".item", "Closed", "dblclick");
    page->see(".item", "Lever");
    // This time access is lost instead of the folder being deleted, and the result must be the
    // same: back to the level above, with a notice.
    run(L"Store.Colleague folderRole Lever none");
    page->see(".item", "Closed");
    page->see(".notice", "no longer available");

    page->click("#search");
    // The typed text must be contained in a name. "Levers" is longer than "Lever" and so finds
    // nothing, not even a similar name.
    page->type("Levers");
    page->see(".state", "Nothing has this in its name");
}

TEST_F(DataPanelPage, SavesTheOpenDesignIntoTheFolder) {
    showProject();
    // The first round saves the new design, the second saves the design that now has a home under
    // another name. The change in between gives each round something to save.
    for (const char* name : {"Housing", "Housing 2"}) {
        change(shown());
        page->click("#saveHere");
        confirmName(name);
        waitUntil([&] { return service.itemByName(project.rootFolderId, name, "v3d").has_value(); });
        page->see(".item", name);
    }
    // The bracket and the two designs just saved.
    EXPECT_EQ(service.items(project.rootFolderId).size(), 3u);
    EXPECT_EQ(boxes, L"");

    page->click("#saveHere");
    confirmName("Bracket <i>");
    expectBox(L"already a design with this name");
    // The refused save must not have added a version to the design that already has this name.
    EXPECT_EQ(service.item(bracket)->tipVersion, 1);

    // A design of which no copy can be saved needs no name.
    page->press(Qt::Key_Escape);
    // Searches all projects of the hub, because the sample assembly isn't in the project of the
    // test.
    for (const auto& each : service.projects(project.hubId)) {
        if (const auto lamp = service.itemByName(each.rootFolderId, "Desk Lamp", "v3d"))
            open(lamp->id);
    }
    page->click("#saveHere");
    waitUntil([] {
        return std::ranges::any_of(NotificationStore::get()->getNotifications(), [](const auto& notice) {
            return notice.message.starts_with(L"Save As is not available for sample designs");
        });
    });
    // The notice takes the place of the dialog: asking for a name would be pointless when the save
    // can't follow.
    page->expect("!find('dialog')");
}

TEST_F(DataPanelPage, ADesignIsTheOpenOneAlsoWhileItsFirstUploadWaits) {
    showProject();
    // Keeps the first upload waiting for the rest of the test, so the design isn't in the service
    // yet. The page must still recognise it as the open one.
    run(L"Store.Answers slow 60000 upload");
    page->click("#saveHere");
    confirmName("Housing");
    page->see("#status", "Upload progress");
    page->see(".item .badges", "It waits for its upload.");
    page->see(".item .open");
    page->click(".item", "Housing", "contextmenu");
    page->see(".menu");
    // Waiting for the menu first makes this check meaningful, since the entry would also be
    // missing if no menu had opened. A design can't be inserted into itself, whether or not it has
    // been uploaded.
    page->expect("!find('.menu button', 'Insert into')");
}

TEST_F(DataPanelPage, ARefusedUploadIsToldEachTimeAndNotShownAsRunning) {
    showProject();
    run(L"Store.Answers slow 60000 upload");
    page->click("#saveHere");
    confirmName("Housing");
    page->see("#status", "Upload progress");
    page->click(".item", "Housing", "contextmenu");
    page->expect("find('.menu button', 'Details').ariaDisabled");
    page->press(Qt::Key_Escape);
    shown()->close();
    // Archives the project while the upload waits. When the service answers normally again, it
    // refuses the file.
    ASSERT_TRUE(service.archiveProject(project.id).isOk());
    run(L"Store.Answers good");
    page->expect("texts('#status')", "");
    // The refused file stays in the queue, so the work isn't lost, but it neither shows as
    // progress nor keeps its name from being used.
    EXPECT_EQ(store.numQueuedFiles(), 1);
    EXPECT_FALSE(store.isNameTaken(project.rootFolderId, L"Housing", "v3d"));
    // The panel leaves the archived project.
    page->expect("texts('#path button')", "All Projects");
    const wchar_t* const refusal = L"\"Housing\" could not be uploaded to project";
    expectBox(refusal);
    // Drops the first message, so that the last check of this test can be met by the second
    // refusal alone.
    boxes.clear();
    // The closed design comes back by itself with unsaved changes, because its content exists
    // nowhere in the service.
    waitUntil([] { return shown() && shown()->documentName() == L"Housing" && shown()->isDirty(); });
    Status status;
    EXPECT_FALSE(shown()->save(status)) << "the upload would be refused again";

    ASSERT_TRUE(service.archiveProject(project.id, false).isOk());
    // Restoring the project makes the design writable again, which the page and the document learn
    // a little later.
    waitUntil([] { return !shown()->isReadOnly(); });
    run(L"Store.Answers slow 60000 upload");
    ASSERT_TRUE(shown()->save(status));
    // The same refusal once more: a message given for this design earlier must not suppress the
    // next one.
    ASSERT_TRUE(service.archiveProject(project.id).isOk());
    run(L"Store.Answers good");
    expectBox(refusal);
}

TEST_F(DataPanelPage, TakesOverDownloadsThatBeganBeforeItWasOpened) {
    DownloadManager::get()->cache(project.id);
    // Pausing leaves the request waiting, so the panel finds a download that it didn't start
    // itself. Opening the panel must let it go on.
    DownloadManager::get()->pause();
    showProject();
    waitUntil([&] { return isCached(bracket); });
    page->expect("texts('#status')", "");
    // The page learns of the finished download later, so the menu is opened again until the entry
    // has gone.
    waitUntil([&] { return !isOffered("Make Available Offline"); });
}

TEST_F(DataPanelPage, ADesignIsNotOfferedForInsertionIntoItselfAPartOrADrawing) {
    showProject();
    // Asks the page, whose menu follows the active document with some delay. The changes below are
    // therefore awaited; just the first check is immediate.
    const auto isInsertOffered = [&] { return isOffered("Insert into"); };
    const Document* const housing = shown();
    change(shown());  // an unchanged new design would be closed by the next one
    EXPECT_TRUE(isInsertOffered());
    open(bracket);
    // The active design is now the bracket itself, the one whose menu is opened.
    waitUntil([&] { return !isInsertOffered(); });
    Ku::SessionMgr::documentSession(housing)->activateDocument();
    waitUntil(isInsertOffered);
    run(L"Commands.Start NewDocumentCommand documentStructureType int::0");
    waitUntil([&] { return !isInsertOffered(); });
    // The rule must hold in the command as well, since it can be started without the menu. The
    // message names the way out, which the next step takes.
    const auto refused = TextCommandMgr::get()->executeCommandWithoutOutput(
        L"Commands.Start VeltraImportCommand DashboardImportFile string::" + ToIString(bracket));
    EXPECT_THAT(refused.message, testing::HasSubstr(L"Convert to Assembly"));
    run(L"Commands.Start ConvertToPMDesignCommand");
    waitUntil(isInsertOffered);
    // Undo turns the document back into one that takes no components, so the offer must be
    // withdrawn too.
    run(L"Commands.Start UndoCommand");
    waitUntil([&] { return !isInsertOffered(); });
    run(L"Document.Create VeltraDrawingAssetType");
    waitUntil([&] { return !isInsertOffered(); });
}

TEST_F(DataPanelPage, WhatIsToBeShownWaitsForAPageThatIsLoadedAgain) {
    run(L"Commands.Start DashboardModeOpenCommand");
    attach();
    panel.browser()->reload();
    // Waits until the old page is really gone. Without this, the request could still reach it and
    // be lost with it, or the wait for readiness below could end at once.
    waitUntil([&] { return !panel.isDashboardReady(); });
    DataPanel::showInLocation(ToIString(bracket));
    waitUntil([&] { return panel.isDashboardReady(); });
    page->see("[aria-selected=true]", "Bracket <i>");
}

TEST_F(DataPanelPage, FollowsNewNamesOfTheHubAndTheProjectAbove) {
    showProject();
    page->click("#newFolder");
    confirmName("Shafts");
    page->click(".item", "Shafts", "dblclick");
    page->see(".state", "(empty)");
    ASSERT_TRUE(service.renameProject(project.id, "Winch").isOk());
    // The texts of the path are joined with "|". The project is renamed while the user is in a
    // folder below it, so a part of the path that isn't the current folder has to change.
    page->expect("texts('#path button')", "All Projects|Winch|Shafts");
    // A copy of the hub; nothing changes in the service until it is saved.
    Store::Hub hub = *service.hub(project.hubId);
    hub.name = "Crane Works";
    ASSERT_TRUE(service.saveHub(hub).isOk());
    page->see("#switcher", "Crane Works");
}

TEST_F(DataPanelPage, ADialogKeepsTheFolderItWasOpenedForAndTheKeyboardItsButton) {
    showProject();
    // Updates of the page create its buttons again while a menu or a dialog is open.
    const auto expectFocusBack = [&](const std::string& button, const std::string& opened) {
        page->click(button);
        page->see(opened);
        // Marks the present element. A button that the page has created again lacks the mark, so
        // its absence proves that the update has taken place.
        page->value("find('" + button + "').isOld = true");
        panel.updateProjects(L"{}");
        page->expect("!find('" + button + "').isOld");
        page->press(Qt::Key_Escape);
        page->expect("!find('" + opened + "') && '#' + document.activeElement.id", button);
    };
    expectFocusBack("#options", ".menu");
    expectFocusBack("#newFolder", "dialog");
    // Keys that the page doesn't use are passed to the window.
    panel.browser()->getQWidget()->setFocus();
    const auto notices = [] { return NotificationStore::get()->getNotifications().size(); };
    const auto before = notices();
    QTest::keyClick(Ku::Utility::UI::topLevelWidget(), Qt::Key_F2);
    EXPECT_EQ(notices(), before) << "F2 must rename in the design, not in the panel";
    // Fails the test when a shortcut of the window gets as far as this event while the user is
    // typing in the page.
    struct : Ku::ShortcutEventSite {
        void shortcutUnavailable(Ku::ShortcutEvent&) override { ADD_FAILURE() << "changes the design"; }
    } design;
    Ku::ShortcutEventSource::get()->subscribe(&design);
    page->value("find('#search').focus()");
    // The window must know that the focus is in a text field before the keys are sent, or the test
    // would check the wrong state.
    waitUntil([] { return Ku::Shortcuts::isTypingInPage(); });
    // Activates the window's shortcuts for Delete and Ctrl+Z directly. They must leave the design
    // alone as long as the search field has the focus.
    for (QShortcut* key : Ku::Utility::UI::topLevelWidget()->findChildren<QShortcut*>())
        if (key->key() == QKeySequence(Qt::Key_Delete) || key->key() == QKeySequence("Ctrl+Z"))
            Q_EMIT key->activated();

    page->click("#newFolder");
    // Moves the panel to the sample while the dialog is open. The folder must nevertheless be
    // created in the project for which the dialog was opened.
    DataPanel::showInLocation(ToIString(sample.id));
    page->see("[aria-selected=true]", sample.name);
    // The dialog has three controls, so three steps lead from the input round to the input again.
    // Reaching it shows that Tab doesn't leave the dialog for the page behind it.
    for (int controls = 3; controls > 0; --controls)
        page->press(Qt::Key_Tab);
    page->expect("document.activeElement === find('dialog input')");
    confirmName("Shafts");
    page->expect("!find('dialog')");
    EXPECT_EQ(service.folders(project.rootFolderId).size(), 1u);

    // Puts the focus into the panel first, so that closing it has to pass the focus on. It must go
    // to the canvas, where keys act on the design.
    panel.browser()->getQWidget()->setFocus();
    run(L"Commands.Start DashboardModeCloseCommand");
    EXPECT_EQ(QApplication::focusWidget(), Ku::SceneUtilities::getActiveGraphicsCanvas());
}

TEST_F(DataPanelPage, SlowAnswersNeitherLoseTheWantedItemNorMoveTheUserAway) {
    showProject();
    page->click("#path button", "All Projects");
    page->see(".item", "My Recent Data");
    ASSERT_TRUE(service.answers("slow", 1500).isOk());
    DataPanel::showInLocation(ToIString(bracket));
    page->see("#path", "Gearbox <b>");
    // Updates the page while the item it is to show is still being looked up. The update must not
    // make the page forget which item to select.
    panel.updateProjects(L"{}");
    page->see("[aria-selected=true]", "Bracket <i>");

    // Starts a move to the active project, but the user goes elsewhere before it is complete. The
    // later click has to win, even when the answer to the first request comes after it.
    panel.navigateToActiveProject();
    page->click("#path button", "All Projects");
    page->see(".item", "My Recent Data");
    Ks::waitFor([] { return false; }, 500);
    page->expect("texts('#path button')", "All Projects");
}

TEST_F(DataPanelPage, SavesNoOtherDesignThanTheOneThatWasNamed) {
    showProject();
    page->click("#saveHere");
    page->see("dialog", "Save in");
    // Makes another design the active one while the dialog is asking for a name. The name was
    // meant for the first design, so the save must fail with an error in the dialog and leave the
    // new design off the disk.
    newDesign(L"1.50");
    confirmName("Housing");
    page->see("dialog .error", "Open the design");
    EXPECT_FALSE(shown()->isOnDisk());
    page->press(Qt::Key_Escape);
    page->click("#saveHere");
    // A new dialog is for the design that is active now. The name is proposed as it stands,
    // "1.50", and isn't read as a number, which would make it 1.5.
    page->expect("find('dialog input').value", "1.50");
}

TEST_F(DataPanelPage, UploadsAndConvertsFiles) {
    showProject();
    add("Gehäuse", "v3d",
        service.content(sample.tipVersionId()));  // a design with the same name doesn't prevent the upload
    const auto file = Tests::newFolder() / "Gehäuse.obj";
    // The smallest useful model: three corners and one triangle.
    FileUtil::writeFile(file, "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    // The answers for the native dialogs are prepared before the click, since that click opens
    // them.
    Ku::ScriptedAnswers::get()->add(ToIString(file));
    run(L"Test.Dialog selectButton click");
    run(L"Test.Dialog uploadButton click");
    page->click("#upload");
    // The name is taken by the design added above, so the new one gets a number.
    page->see(".item", "Gehäuse (2)");

    // Sends the message by which the page asks for a conversion, for the first version of the
    // item. The result goes to the project folder under a fixed name.
    const auto convert = [&](const HString& id) {
        say("convertToVeltra", R"({"fileName": "Converted", "parentFolderURN": ")" + project.rootFolderId +
                                   R"(", "versionUrn": ")" + Store::versionId(id, 1) + "\"}");
    };
    // Both conversions ask for the same name. The text file can't be translated and must neither
    // block the second one nor leave an item called "Converted".
    convert(add("Notes", "txt", file));
    convert(add("Gehäuse", "obj", file));
    expectBox(L"can't be translated");
    waitUntil([&] { return service.itemByName(project.rootFolderId, "Converted", "v3d").has_value(); });
    page->see(".item", "Converted");
    // The design has to open as well; an entry in the list doesn't show that its content can be
    // read.
    EXPECT_TRUE(open(service.itemByName(project.rootFolderId, "Converted", "v3d")->id));
}

TEST_F(DataPanelPage, SaysWhatCannotBeHadOfflineOrFromAFailingService) {
    showProject();
    run(L"Store.Answers 503");
    page->click("#refresh");
    page->see(".state", "Gearbox <b> is unavailable");
    // Until then, events of the steps before can still cause an attempt.
    waitFor([] { return false; }, 3000);
    run(L"Store.Answers good");
    // The page recovers without another click, by trying again on its own.
    page->expect("all('.state').length", "0");

    goOnline(false);
    page->see("#status", "Offline Mode");
    page->click(".item", "Bracket", "dblclick");
    expectBox(L"Bracket &lt;i&gt; is not stored on this computer");
    // Saved while offline, so the design is known on this computer but not in the service. The
    // panel must still find it by its lineage ID.
    ASSERT_TRUE(DashboardUtils::SaveCurrentDocument("Housing", project.rootFolderId));
    page->click("#path button", "All Projects");
    DataPanel::showInLocation(shown()->lineageId());
    page->see("[aria-selected=true]", "Housing");
    // The page learns of the save while it loads, as after a start offline.
    panel.browser()->reload();
    // Two waits in this order: first the old page has to be gone, then the new one ready. The
    // second alone could be satisfied by the page that is about to be replaced.
    waitUntil([&] { return !panel.isDashboardReady(); });
    waitUntil([&] { return panel.isDashboardReady(); });
    page->see("#status", "Paused");
    goOnline(true);
    page->expect("texts('#status')", "");

    // There is no such item to read a name from, so the notice uses the name passed along with the
    // request.
    DataPanel::showInLocation(L"urn:varn.local:lineage:gone", L"Washer");
    page->see(".notice", "Cannot access Washer.");
    DataPanel::updateProgress(0.5F, "upload");
    page->see("#status", "Upload progress");
    // The lower edge of the notice must not be below the upper edge of the status bar, otherwise
    // one would cover the other.
    page->expect(
        "String(find('.notice').getBoundingClientRect().bottom <= "
        "find('#status').getBoundingClientRect().top)",
        "true");
}

TEST_F(DataPanelPage, SaysWhereADesignOfAnotherTeamIs) {
    showProject();
    Store::Hub team;
    Store::Project parts;
    ASSERT_TRUE(service.createHub("Workshop", "business", team).isOk());
    ASSERT_TRUE(service.createProject(team.id, "Parts", parts).isOk());
    // The bracket leaves the hub that the panel is showing, so it can't be selected there. The
    // user is told the name of the team instead.
    ASSERT_TRUE(service.moveItem(bracket, parts.rootFolderId).isOk());
    DataPanel::showInLocation(ToIString(bracket), L"Bracket");
    page->see(".notice", "Bracket: It is in the team Workshop.");
    const JSONNode row;
    CloudBrowser::Rows().file(row, *service.item(bracket));
    // The row describes the place as team and project.
    EXPECT_EQ(row["location"].asHString(), "Workshop > Parts");
    open(bracket);
    EXPECT_THAT(NotificationStore::get()->getNotifications(),
                testing::Contains(testing::Field(&NotificationInfo::message,
                                                 testing::HasSubstr(L"located in another team"))));
    // The design is now both in another team and in the trash. The notice names the trash, since
    // that is what keeps the user from opening it.
    ASSERT_TRUE(service.trashItem(bracket).isOk());
    DataPanel::showInLocation(ToIString(bracket), L"Bracket");
    page->see(".notice", "Bracket: It is in the trash.");
}

TEST_F(DataPanelPage, HearsOfNothingWhileOffline) {
    showProject();
    page->see(".item", "V1");
    DataPanel::updateProgress(0.5F, "upload");
    page->see("#status progress");
    goOnline(false);
    // Progress that was running when the connection went is shown as paused instead of staying as
    // it was.
    page->see("#status", "Paused");
    run(L"Store.Colleague save \"Bracket <i>\"");
    run(L"Store.Colleague rename \"Bracket <i>\" Lever");
    page->click("#path button", "All Projects");
    page->click(".item", "Gearbox <b>", "dblclick");
    // Going up and down again makes the page read its list anew. Name and version are adjoining
    // texts, hence "Bracket <i>V1"; both must be the old ones, although the service has newer
    // ones.
    page->see(".item", "Bracket <i>V1");
    goOnline(true);
    page->see(".item", "LeverV2");
}

TEST_F(DataPanelPage, KeysRenameAndDeleteAndADeletionIsUndone) {
    showProject();
    page->press(Qt::Key_F2);
    confirmName("Lever");
    page->see("[aria-selected=true]", "Lever");
    // Prepares the answer to the question that the Delete key will raise.
    run(L"Test.Answer \"Move to Trash\"");
    // The key acts on the list, so the focus has to be there.
    page->value("find('.collection').focus()");
    page->press(Qt::Key_Delete);
    page->see(".notice", "Deleted “Lever”.");
    EXPECT_TRUE(service.item(bracket)->trashed);
    // An undo that fails must not use up its notice. The button stays, and the same click works
    // once the program is online again.
    goOnline(false);
    page->click(".notice button", "Undo");
    page->see(".notice", "You are working offline.");
    goOnline(true);
    page->click(".notice button", "Undo");
    Tests::waitUntil([this] { return !service.item(bracket)->trashed; });
    EXPECT_FALSE(service.item(bracket)->trashed);
    page->see(".item", "Lever");

    ASSERT_TRUE(service.addRecent(bracket).isOk());
    page->click("#path button", "All Projects");
    page->click(".item", "My Recent Data", "dblclick");
    page->click(".item", "Lever");
    page->press(Qt::Key_Delete);
    // In the list of recent data the Delete key takes away just the entry. The design itself must
    // not go to the trash.
    page->expect("all('.item').length", "0");
    EXPECT_TRUE(service.recents().empty());
    EXPECT_FALSE(service.item(bracket)->trashed);
}

TEST_F(DataPanelPage, ClosesTheNoticeOfADeletionWhenTheItemIsRestoredElsewhere) {
    showProject();
    run(L"Test.Answer \"Move to Trash\"");
    choose("Bracket", "Move to Trash");
    page->see(".notice", "Deleted “Bracket <i>”.");
    ASSERT_TRUE(service.trashItem(bracket, false).isOk());
    // Restored by someone else, the design leaves nothing to undo, so the notice with its button
    // closes.
    page->expect("!find('.notice')");
}

TEST_F(DataPanelPage, AFolderThatCanNotBeDeletedDuringAnUploadHasNoNoticeOnceItIsDeleted) {
    Store::Folder folder;
    ASSERT_TRUE(service.createFolder(project.rootFolderId, "Small", folder).isOk());
    showProject();
    run(L"Store.Answers slow 60000 upload");
    // The folder now contains a design whose upload is held back. Deleting the folder would take
    // away the place this upload is going to.
    ASSERT_TRUE(DashboardUtils::SaveCurrentDocument("Housing", folder.id));
    choose("Small", "Move to Trash");
    page->see(".notice[data-level=warning]", "Nothing was deleted: an item is still being uploaded.");
    run(L"Store.Answers good");
    waitUntil([&] { return service.itemByName(folder.id, "Housing", "v3d").has_value(); });
    shown()->close();
    run(L"Test.Answer \"Move to Trash\"");
    choose("Small", "Move to Trash");
    page->see(".notice", "Deleted “Small”.");
    // The earlier warning must have gone: after a successful deletion it would contradict the new
    // notice.
    page->expect("all('.notice').length", "1");
}

TEST_F(DataPanelPage, ADesignIsRenamedAndCopiedButNotDeletedWhileItsNextVersionIsUploaded) {
    showProject();
    run(L"Store.Answers slow 60000 upload");
    Document* const design = open(bracket);
    change(design);
    Status status;
    ASSERT_TRUE(design->save(status));
    page->see(".item .badges", "It waits for its upload.");
    // The list shows the state of the waiting version, not the number of the one before, which is
    // older than the content here.
    page->expect("!find('.item', 'V1')");
    const JSONNode row;
    CloudBrowser::Rows().file(row, *service.item(bracket));
    // The time of the local save is later than that of the version in the service. The row must
    // give the local time, otherwise the design would look unchanged until the upload ends.
    const auto saved = CloudBrowser::Browser::get()->getFileById(bracket)->lastModified();
    EXPECT_GT(saved, service.item(bracket)->modified);
    EXPECT_EQ(row["lastModifiedTime"].asInt64(), saved);
    choose("Bracket", "Rename");
    confirmName("Lever");
    page->see(".item", "Lever");
    // Unlike the new name, a deletion is refused during the upload, because the new version would
    // have nowhere to go.
    choose("Lever", "Move to Trash");
    expectBox(L"still uploading");
    run(L"Store.Answers good");
    waitUntil([&] { return service.item(bracket)->tipVersion == 2; });
    // The upload began under the old name and must not bring it back when it ends.
    EXPECT_EQ(service.item(bracket)->name, "Lever");

    auto* const user = Ku::DialogScript::get();
    // Prepares one click for each button that the copy needs, in the order in which they are added
    // here.
    for (const wchar_t* button : {L"destinationButton", L"SaveButton", L"okButton"})
        user->add(button, L"click");
    choose("Lever", "Copy");
    page->see(".notice", "Copied “Lever”.");
    // The renamed design and its copy.
    EXPECT_EQ(service.items(project.rootFolderId).size(), 2u);
}

TEST_F(DataPanelPage, ShowsWhoUsesADesignAgainAfterOfflineWork) {
    showProject();
    Document* const used = open(bracket);
    page->see(".item .avatar");
    goOnline(false);
    // Marks the design as changed and takes that back, so it was worked on while offline without
    // having anything to save.
    change(used);
    used->clearChange();
    page->expect("all('.item .avatar').length", "0");
    goOnline(true);
    // The design was open all along and isn't opened again. Its user must be announced anew when
    // the connection returns.
    page->see(".item .avatar");
}

TEST_F(DataPanelPage, CachesAProjectAndArchivesItOnlyWhenNothingOfItIsOpen) {
    showProject();
    page->click("#path button", "All Projects");
    choose("Gearbox", "Cache This Project");
    waitUntil([&] { return isCached(bracket); });

    Document* const design = open(bracket);
    // An open design prevents the archiving, so this attempt must have no effect, and the wait
    // gives a wrong one time to show.
    choose("Gearbox", "Archive");
    Ks::waitFor([] { return false; }, 500);
    EXPECT_FALSE(service.project(project.id)->archived);
    design->close();
    // The owner keeps this right when an administrator changes his role.
    run(L"Store.Colleague role \"Bracket <i>\" editor");
    // Reads the permission from the data of the page, where the row of the project is found by its
    // ID.
    page->expect("find('.collection').collection.items.find(({ id }) => id === " + page->literal(project.id) +
                     ").permission",
                 "EDITOR");
    Ku::DialogScript::get()->add(L"SaveButton", L"click");
    choose("Gearbox", "Archive");
    page->expect("texts('.item').includes('Gearbox')", "false");
    EXPECT_TRUE(service.project(project.id)->archived);
    // Archiving also removes the copies that caching the project had stored on this computer.
    EXPECT_FALSE(isCached(bracket));
}

TEST_F(DataPanelPage, ShowsNothingOfAnotherHubOrSession) {
    showProject();
    Store::Hub personal;
    Store::Project sketches;
    ASSERT_TRUE(service.createHub("Private", "personal", personal).isOk());
    ASSERT_TRUE(service.createProject(personal.id, "Sketches", sketches).isOk());
    Ku::CloudSessionManager::get()->setHubAndSendEvent(
        CloudBrowser::Browser::get()->getTenantByHubId(personal.id), {});
    // Compares the whole list, so a leftover entry of the hub shown before would fail the check.
    // "Private" is the hub, the others are its items.
    page->expect("texts('#switcher, .item .name')", "Private|My Recent Data|Sketches");
    // The tooltip is a window of the program and not an element of the page, so it is looked for
    // among the top-level widgets.
    const auto hasToolTip = [] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* widget) {
            return widget->objectName() == "customToolTip" && widget->isVisible();
        });
    };
    page->click("#team", {}, "mouseenter");
    waitUntil(hasToolTip);
    // The page uses this event, since it also arrives when the pointer leaves the whole page.
    page->click("#team", {}, "mouseleave");
    waitUntil([&] { return !hasToolTip(); });
    // Created before the click, so that it is there when the line is logged.
    const Tests::LoggedLines log;
    page->click("#team");
    waitUntil([&] { return log.lines().find("Welcome to Veltra Team") != HString::npos; });

    // The sign-out destroys the browser of the panel, so the driver must let go of it first. It is
    // attached again after the next session has started.
    page.reset();
    shown()->close();
    ASSERT_TRUE(Ku::CloudSessionManager::get()->logOut(false));
    Ks::waitFor([] { return false; }, 200);
    EXPECT_FALSE(panel.browser());
    ASSERT_TRUE(Ku::CloudSessionManager::get()->startSessionUntilHubReady());
    newDesign(L"Next");
    attach();
    page->see(".item", "My Recent Data");
}

TEST_F(DataPanelPage, LeavesAHubFromWhichTheUserIsDismissedAlsoWithAChangedDesign) {
    Document* const changed = open(bracket);
    change(changed);
    run(L"Store.Colleague invite");
    const Store::Invitation invitation = service.invitations().at(0);
    ASSERT_TRUE(service.answerInvitation(invitation.id, true).isOk());
    Ku::CloudSessionManager::get()->setHubAndSendEvent(
        CloudBrowser::Browser::get()->getTenantByHubId(invitation.hubId), {});
    run(L"Commands.Start DashboardModeOpenCommand");
    attach();
    page->see("#switcher", "Berg Design");
    // Leaving the hub can ask what to do with the changed design, and this answer is prepared for
    // that. Even a Cancel can't keep the user in a hub that he no longer belongs to.
    run(L"Test.Answer Cancel");
    run(L"Store.Colleague dismiss");
    page->see("#switcher", service.hub(project.hubId)->name);
    page->see(".item", "Gearbox <b>");
    const IString present = ToIString(service.hub(project.hubId)->url());
    // The hub remembered for the next start must change too, or that start would try the hub the
    // user was dismissed from.
    waitUntil([&] { return Ku::UserMachineSpecificOptionGroup::get()->lastUserHubUrl() == present; });
    // The changes must survive the switch without having been saved or dropped.
    EXPECT_TRUE(changed->isDirty());
}

TEST_F(DataPanelPage, ShowsPicturesAndSurvivesASignOutWhileTheServiceIsSlow) {
    DataPanel::showInLocation(ToIString(sample.id));
    attach();
    page->see("[aria-selected=true] .picture img");
    // The picture has been checked; from here on the browser goes away, and the driver must not
    // outlive it.
    page.reset();
    shown()->close();

    run(L"Store.Answers slow 4000 hubs");
    bool signedOut = false;
    // Loads the page again so that it asks for the hub, an answer which is now delayed. The
    // sign-out comes from a timer because it has to happen while the event loop runs inside
    // waitUntil.
    panel.reload();
    // The page's request for the hub is still waiting at the sign-out.
    QTimer::singleShot(2000, [&] { signedOut = Ku::CloudSessionManager::get()->logOut(false); });
    // Both conditions are needed: the flag shows that the sign-out succeeded, the missing browser
    // that the waiting request doesn't keep the page alive.
    waitUntil([&] { return signedOut && !panel.browser(); });
}

TEST_F(DataPanelPage, ShowsTheDetailsOfAFileHereAndOnTheWeb) {
    // Adds a version with the same content but with the kind "assembly" in its properties, which
    // the dialog below has to show as "Assembly Design".
    Store::NewVersion converted;
    converted.itemId = bracket;
    converted.file = service.content(service.item(bracket)->tipVersionId());
    converted.properties = R"({"designKind": "assembly"})";
    Store::Version stored;
    ASSERT_TRUE(service.addVersion(converted, stored).isOk());
    showProject();
    // Opens an address outside the panel, so the wait is for the list of opened addresses and not
    // for something in the page.
    choose("Bracket", "View Details on Web");
    waitUntil([&] { return opened.size() == 1; });
    choose("Bracket", "Details");
    page->see("dialog", "Stored in: Gearbox <b>");
    page->see("dialog", "Assembly Design");
    page->click("dialog li button", "Open");
    waitUntil([&] { return shown()->lineageUrl() == ToIString(bracket); });

    run(L"Store.Colleague convert \"Bracket <i>\"");
    // The name of the colleague in the list shows that the page has received his conversion.
    // Opening the details before that could show the old state.
    page->see(".item", "Robin Berg");
    choose("Bracket", "Details");
    page->see("dialog li", "V2 · Configuration 1");
    page->click("dialog li button", "Show History");
    // The history has its own controller and browser. The controller may not exist until the
    // button has been used, so it is checked before it is asked whether its dialog is visible.
    auto& histories = *Ku::CDEHistoryMgr::get();
    waitUntil([&] {
        return histories.getCDEWebController() && histories.getCDEWebController()->isDialogVisible();
    });
    // A second driver, since the first one sees the page of the panel and not that of the history.
    const Tests::PageDriver history(histories.getCDEWebController()->webBrowser());
    history.see(".item .name", "V2");
}
