/*
 * Drives the home tab's web pages by clicks, keys and scripts, and checks the result both in the
 * page and in a store service that the tests change directly. HomePage holds two drivers, one for
 * the content and one for the side panel. start() shows the tab, connects both drivers and waits
 * for the first list, so a test first creates what that list must contain and then calls start().
 * After that, a test acts through the drivers, through text commands given to run(), or behind the
 * page's back through the service. HomeForms runs its tests once with both parts in one page and
 * once in two panels, HomePanels fixes the second form, and tests on HomePage itself use whichever
 * form is in force.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OS.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/HomeTab/HomeTabController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"

#include <QtGui/QClipboard>
#include <csignal>

using namespace Ks;
using namespace Ku::Commands;
using Tests::run;

namespace {

// As text this is an ordinary name, but inserted as HTML it would become an image element. The
// keyboard test below counts the document's images to notice that. The ampersand and the quotes
// would likewise come out changed if the name were escaped twice.
const std::string hostile = "<img src=x onerror=alert(1)> & 'Co'";

/// The home tab's page in the application's window, used as by a user.
class HomePage : public Tests::OpenWindow, protected Tests::SignedIn {
protected:
    // As the base constructor, this runs before the derived fixtures choose their form, so their
    // commands already run with scripted answers.
    HomePage() { Ku::ScriptedAnswers::get()->automated(true); }

    // Files and recent entries that the first list must show are created before this call. It
    // returns once Recent is on display.
    void start() {
        HomeTabSelectionUtility::showHomeTab(false);
        attach();
    }
    // Connects the drivers to a home tab that is already open. It is called alone when something
    // other than showHomeTab() opened the tab, as in the data panel test.
    void attach() {
        // In one page, the argument is ignored and both calls yield the same browser, so page and
        // side then drive the same document. In two panels, each call yields the browser of the
        // panel passed in.
        const auto browserOf = [](HomeTabPage& panel) {
            HomeTabPage& shown = inOnePage() ? *SingleBrowserHomeTabController::get()->homeTab() : panel;
            // The tab can be there before its browser is, so the pointer must be waited for before
            // it is used.
            Tests::waitUntil([&] { return shown.webBrowser() != nullptr; });
            return shown.webBrowser();
        };
        Ku::WebBrowser* const browser = browserOf(HomeTabController::get().rightPanel());
        // A fixed window size makes the layout independent of the screen. The tests that compare
        // the rectangles of elements depend on it.
        browser->getQWidget()->window()->resize(1280, 800);
        browser->getQWidget()->window()->show();
        browser->setFocus();
        page.emplace(browser);
        side.emplace(browserOf(HomeTabController::get().leftPanel()));
        // Both parts must have arrived at the first list before a test goes on. Otherwise its
        // first click could meet a page that is still loading.
        side->see("#Recents[aria-current]");
        page->see("h1", "Recent");
    }
    // Sets the launch parameter and reloads the home tab only if the form in force differs from
    // the wanted one. The last check reports a parameter that had no effect, since the test would
    // otherwise run in the wrong form and could still pass.
    static void useForm(bool onePage) {
        run(IString(L"Test.OverrideLaunchParameters HomeEnabledInSingleBrowser ") +
            (onePage ? L"on" : L"off"));
        if (onePage != inOnePage())
            run(L"CDE.udahometab reload");
        EXPECT_EQ(inOnePage(), onePage);
    }
    static bool inOnePage() { return HomeTabSelectionUtility::isOnSingleBrowser(); }
    // Gives the program's side of the content page, for tests that send it events as the program
    // does. The driver in page reaches the same content from the browser's side.
    static HomeTabPage& contentPage() {
        if (inOnePage())
            return *SingleBrowserHomeTabController::get()->homeTab();
        return HomeTabController::get().rightPanel();
    }
    // The team's button and its menu belong to the side panel, so both clicks go through side,
    // even if the chosen entry then changes the content.
    void chooseFromTeamMenu(const std::string& entry) {
        side->click("#team");
        side->click(".menu button", entry);
    }

    // Puts a file straight into the service, without the page's knowledge, and returns the file's
    // id. An empty folderId stands for the root folder of the user's own project.
    HString add(const HString& name, const HString& extension = "v3d", const HString& content = "content",
                const HString& folderId = {}) {
        return addFile({.folderId = folderId.empty() ? ownProject().rootFolderId : folderId,
                        .name = name,
                        .extension = extension},
                       content);
    }

    // The wait for the heading matters: until the project is open, a click on an item could still
    // meet the list of projects.
    void enterOwnProject() {
        side->click("#Projects");
        page->click(".item", ownProject().name, "dblclick");
        page->see("h1", ownProject().name);
    }
    /// Chooses an entry of an item's menu. An open menu isn't updated, so if the entry is disabled, the menu
    /// is opened again.
    void choose(const std::string& item, const std::string& entry) {
        // An entry without aria-disabled makes this script yield null, which ends the loop below.
        // A disabled entry yields its title, the reason shown to the user, which then also appears
        // in the failure message.
        const std::string reason = "((e) => e.ariaDisabled && e.title)(find('.menu button', " +
                                   Tests::PageDriver::literal(entry) + "))";
        page->click(".item", item, "contextmenu");
        page->see(".menu button", entry);
        // After 100 pauses the method gives up with a failure that doesn't end the test, and
        // returns without clicking the entry.
        for (int tries = 0; page->value(reason) != "null"; ++tries) {
            if (tries == 100)
                return void(ADD_FAILURE() << entry << " can't be used: " << page->value(reason));
            // The condition is never true, so this is merely a pause in which the page can learn
            // of a change.
            Ks::waitFor([] { return false; }, 20);
            page->click(".item", item, "contextmenu");
        }
        page->click(".menu button", entry);
    }
    // Types into whichever field the dialog has focused, so the dialog must set the focus itself.
    // It doesn't wait for the dialog to close, because some callers expect it to stay open with an
    // error.
    void answerDialog(const QString& text) {
        page->see("dialog");
        page->type(text);
        // Comparing the whole value makes sure that the last key has arrived before the button is
        // clicked. It also means that a field with a previous text, such as the team's name, must
        // have that text selected, so that typing replaces it.
        page->expect("document.activeElement.value", text.toStdString());
        page->click("dialog .main");
    }
    // Saves a design into the user's own project and returns to the home tab. The design stays
    // open, so a test that needs it closed must do that itself. The name and the button for the
    // save dialog are given before the save command starts, so that they are ready when the dialog
    // needs them.
    void saveNewDesign(const IString& name) {
        CloudBrowser::Browser::get()->setLastUsedProjectId(ownProject().id);
        change(newDesign(name));
        run(L"Test.Dialog editName " + name);
        run(L"Test.Dialog SaveButton click");
        run(L"Commands.Start CyclonSaveCommand");
        HomeTabSelectionUtility::showHomeTab(false);
    }

    /// Scripts that return the names in the list, and the entries of the open menu. Disabled entries are in
    /// brackets.
    const std::string names = "texts('.item .name')";
    // This is an expression, so a test can append to it, for example a filter. The array is
    // compared as text with commas, such as "Open,(Move)", whereas the names above are joined by
    // "|".
    const std::string menu =
        "all('.menu button').map((e) => e.ariaDisabled ? `(${e.textContent})` : e.textContent)";
    /// The content and the side panel. They can be the same page.
    std::optional<Tests::PageDriver> page, side;
};

// For tests that need the side panel and the content to be two documents, for example to reload or
// end one of them alone.
class HomePanels : public HomePage {
protected:
    HomePanels() { useForm(false); }
};

// The parameter is true for one page and false for two panels. The form is settled in the
// constructor, before the test's body creates files and calls start().
class HomeForms : public HomePage, public ::testing::WithParamInterface<bool> {
protected:
    HomeForms() { useForm(GetParam()); }
};
// The function replaces the numbers in the tests' names by the form, so that a failure shows where
// it happened.
INSTANTIATE_TEST_SUITE_P(Home, HomeForms, ::testing::Bool(),
                         [](const auto& form) { return form.param ? "InOnePage" : "InTwoPanels"; });

}  // namespace

// Follows a new user from the empty list through a sample to a first saved design, which is then
// found, trashed, restored and finally joined by one saved offline.
TEST_P(HomeForms, ANewUserOpensASampleAndFindsTheFirstDesignUnderRecents) {
    start();
    page->see(".state button", "samples");
    // The focus and the Return key take the place of a click, which shows that the button also
    // works from the keyboard.
    page->value("find('.state button', 'samples').focus()");
    page->press(Qt::Key_Return);
    page->see(".item img");
    // The focus must have moved from the button into the new list, on an element with exactly one
    // active item. Otherwise a keyboard user would have lost the place.
    page->expect("document.activeElement.querySelectorAll('.item.active').length", "1");
    page->click(".item", "Bracket", "dblclick");
    Tests::waitUntil([&] { return shown() != nullptr; });

    saveNewDesign(L"Lever");
    side->click("#Recents");
    page->expect(names, "Lever|Wall Bracket");
    // An img element can exist without a picture. Its naturalWidth is above 0 only when the image
    // has been loaded and decoded.
    page->expect("all('.item')[0].querySelector('img').naturalWidth > 0 && !find('.spinner')");
    // The design has no bodies, but its thumbnail isn't blank.
    page->expect(
        "(() => { const pen = new OffscreenCanvas(64, 64).getContext('2d');"
        "pen.drawImage(find('.item img'), 0, 0, 64, 64);"
        "return pen.getImageData(0, 0, 64, 64).data.some(Boolean); })()");

    choose("Lever", "Show in location");
    page->see("h1", ownProject().name);
    // The first try must be refused because the design is open. The second one, after the
    // documents are closed, must succeed.
    choose("Lever", "Move to Trash");
    page->see(".notice", "because it's currently open");
    // Both the sample and the new design can be open here. Closing a document removes it from the
    // list, so the next one moves up to index 0.
    while (documents->documents() > 0)
        documents->document(0)->close();
    // The answer is given ahead of the choice that leads to the question.
    run(L"Test.Answer \"Move to Trash\"");
    choose("Lever", "Move to Trash");
    page->expect("texts('.notice').startsWith('Deleted “Lever”')");
    page->click(".notice button", "Undo");
    page->see(".item", "Lever");

    side->click("#Recents");
    run(L"Service.Cable out");
    // With the service unreachable and the cache offline, the save can't complete its upload.
    // Pulley must still head the list, with a badge that says it is waiting.
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::offline);
    saveNewDesign(L"Pulley");
    page->expect(names, "Pulley|Lever|Wall Bracket");
    page->see(".item .badges", "It waits for its upload.");
}

// Covers the ways in which the list of recent files can be changed, and what of them is still
// there after a reload.
TEST_P(HomeForms, RecentsAreNarrowedSortedAndSearched) {
    for (const auto& [name, extension] : {std::pair("Part 10", "v3d"), {"Part 9", "v3d"}, {"Plate", "stl"}}) {
        ASSERT_TRUE(service.addRecent(add(name, extension)).isOk());
        // The pause gives each entry a time of its own. The order by latest use is then definite:
        // Plate was added last and comes first, Part 10 comes last.
        QThread::msleep(2);
    }
    // This file isn't among the recent ones, so it can only appear once a search goes beyond the
    // list.
    add("Part never opened");
    start();
    page->expect(names, "Plate|Part 9|Part 10");
    page->click("#list");
    page->click("[role=columnheader] button", "Name");
    // Numbers in names are compared as numbers. Compared letter by letter, "Part 10" would come
    // before "Part 9", because 1 is less than 9.
    page->expect(names, "Part 9|Part 10|Plate");
    page->click("#filter");
    page->click(".menu button", "STL");
    page->expect(names, "Plate");

    page->click("#search");
    // The STL filter leaves only Plate, which doesn't contain "part", so the list becomes empty
    // and offers to clear both. The order by name must outlast the clearing.
    page->type("part");
    page->click(".state button", "Clear search and filters");
    page->expect(names, "Part 9|Part 10|Plate");
    page->click("#search");
    page->type("part");
    page->expect(names, "Part 9|Part 10");
    // Typing only narrows the list at hand. Return searches further, which adds the file that was
    // never opened.
    page->press(Qt::Key_Return);
    page->expect(names, "Part 9|Part 10|Part never opened");
    page->click(".item", "never opened", "contextmenu");
    if (inOnePage())
        page->expect("all('.menu [role=group]')[0].textContent", "OpenOpen on the Web");
    page->click(".menu button", "Show in location");
    // The heading and the selected name are joined into one text, so a single check covers both
    // the folder and the selection in it.
    page->expect("texts('h1') + texts('[aria-selected=true] .name')",
                 ownProject().name + "Part never opened");

    side->click("#Recents");
    // In two panels, the item's own menu isn't used to remove it. The entry is reached from the
    // menu in the details instead.
    if (inOnePage()) {
        choose("Plate", "Remove from Recent");
    } else {
        choose("Plate", "Details");
        page->click("#more");
        page->click(".menu button", "Remove from Recent");
    }
    page->expect(names, "Part 9|Part 10");

    // After a reload, the page still has the chosen view of the list, the user's searches and the folder.
    page->value("window.old = true");
    chooseFromTeamMenu("Reload");
    // A property of window is lost with its document, so a missing window.old proves that the page
    // was loaded anew and not just redrawn. The grid shows that the list view was kept.
    page->expect("!window.old && Boolean(find('[role=grid] .item'))");
    page->click(".search button");
    // The text was typed twice, but it is listed once among the user's searches.
    page->expect(menu, "part");
    side->click("#Projects");
    page->see("h1", ownProject().name);
}

// Compares whole menus, so an entry that is added, dropped, moved or disabled by mistake fails the
// test.
TEST_F(HomePage, MenusFollowTheItemTheSelectionTheRoleAndTheConnection) {
    add("Axle");
    add("Mesh", "stl");
    Store::Folder folder;
    ASSERT_TRUE(service.createFolder(ownProject().rootFolderId, "Old", folder).isOk());
    start();
    enterOwnProject();
    // Waits until the menu is gone. Otherwise the next call could compare the entries of the menu
    // opened before.
    const auto expectMenu = [&](const char* item, const char* entries) {
        page->click(".item", item, "contextmenu");
        page->expect(menu, entries);
        page->press(Qt::Key_Escape);
        page->expect("!find('.menu')");
    };
    const char* const menuOfFile =
        "Open,Open on the Web,Details,History,Rename,Move,Copy,Create version,"
        "Make available offline,Share,Move to Trash";
    expectMenu("Axle", menuOfFile);
    page->click("#search");
    page->type("axle");
    page->expect(names, "Axle");
    expectMenu("Axle", menuOfFile);
    page->click("#search");
    page->type("s");
    page->click(".state button", "Clear search and filters");
    expectMenu("Old", "Open,Open on the Web,Rename,Copy,Make available offline,Move to Trash");
    page->value("find('.collection').focus()");
    page->press(Qt::Key_A, Qt::ControlModifier);
    // The two files and the folder make three. The wait ensures that the menu opened next is about
    // all of them.
    page->expect("all('[aria-selected=true]').length", "3");
    // A right click on a selected item concerns the whole selection. For files mixed with a
    // folder, only one entry is left.
    expectMenu("Old", "Move to Trash");

    run(L"Store.Colleague lock Axle");
    page->see(".item", "It is locked");
    // The plain click reduces the selection from three items to Axle. Without it, the menu would
    // be the one for several items.
    page->click(".item", "Axle");
    page->click(".item", "Axle", "contextmenu");
    // The two values are joined into one text: "true" from aria-disabled and the first 12
    // characters of the title, which are exactly "It is locked".
    page->expect("((e) => e.ariaDisabled + e.title.slice(0, 12))(find('.menu button', 'Create version'))",
                 "trueIt is locked");
    page->press(Qt::Key_Escape);
    run(L"Store.Colleague unlock Axle");

    run(L"Store.Colleague role Axle reader");
    page->click(".item", "Axle");
    // The event is sent and the menu read in the same expression, so each evaluation opens the
    // menu afresh. This is needed since an open menu isn't updated when the role changes.
    page->expect(
        "(find('.item', 'Axle').dispatchEvent(new MouseEvent('contextmenu', {bubbles: true})), " + menu + ")",
        "Open,(Open on the Web),(Details),(History),(Rename),(Move),Copy,(Create version),"
        "Make available offline,(Share),(Move to Trash)");
    page->expect("find('.menu button', 'Rename').title.startsWith('You do not have the permissions')");

    // Without any role, the user can't stay in the project, so the page must go back to the list
    // of projects and say why. As soon as the role returns, the notice has to go without a click.
    run(L"Store.Colleague role Axle none");
    page->see(".notice", "no longer have access");
    page->see("h1", "Projects");
    page->expect("find('#createProject').title", "Create Folder-Level project");
    run(L"Store.Colleague role Axle reader");
    page->expect("!find('.notice')");

    // This goes straight to the tab of the one-page form, so the last part of the test counts on
    // that form being in force.
    SingleBrowserHomeTabController::get()->homeTab()->setWorkingOnline(false);
    side->see("#team", "Offline");
    page->expect("find('#MyVeltra').ariaDisabled + find('#createProject').title",
                 "trueNot available offline");
}

// Here the project still exists but is out of the user's reach, so the page must leave it and give
// a reason.
TEST_F(HomePage, TellsThatTheProjectHasMovedToATeamWithoutTheUser) {
    add("Axle");
    start();
    enterOwnProject();
    run(L"Store.Colleague transfer Axle");
    // The page learns it from the list of projects or, if that comes later, when it reads the project's
    // files.
    page->expect("/no longer have access|may have been moved/.test(find('.notice').textContent)");
    page->see("h1", "Projects");
}

TEST_F(HomePage, ClosesAWarningAboutOfflineWorkWhenTheProgramIsOnline) {
    add("Axle");
    start();
    enterOwnProject();
    run(L"KuCommands.WorkOffline 1");
    side->see("#team", "Offline");
    page->click(".item", "Axle", "dblclick");
    page->see(".notice", "Not available offline");
    // The return of the connection must be enough to close the notice. The user doesn't have to
    // dismiss it.
    run(L"KuCommands.WorkOffline 0");
    page->expect("!find('.notice')");
}

TEST_F(HomePage, SaysWhyItLeavesAClosedFolder) {
    add("Axle");
    run(L"Store.Colleague move Axle Closed");
    start();
    enterOwnProject();
    page->click(".item", "Closed", "dblclick");
    page->see(".item", "Axle");
    // Only the role in the folder is withdrawn, not the one in the project. The page therefore
    // goes up one level, where Closed is still listed, and names the folder it has left.
    run(L"Store.Colleague folderRole Axle none");
    page->see(".item", "Closed");
    page->see(".notice", "Cannot access Closed");
}

TEST_F(HomePage, ManyDesignsAreOpenedOnlyAfterAQuestion) {
    for (int number = 1; number <= 21; ++number)
        add("Axle " + std::to_string(number));
    start();
    enterOwnProject();
    page->see(".item", "Axle 1");
    page->value("find('.collection').focus()");
    page->press(Qt::Key_A, Qt::ControlModifier);
    // All 21 must be selected before the menu is opened, since the number in the question comes
    // from the selection.
    page->expect("all('[aria-selected=true]').length", "21");
    choose("Axle 1", "Open");
    page->see("dialog", "open 21 designs");
    page->press(Qt::Key_Escape);
    // Escape must call off the opening as a whole: no question is left, and nothing is marked as
    // busy.
    page->expect("!find('dialog') && !find('[aria-busy=true]')");
}

// Axles is first in the list when the first click hits it. The list is then reversed, so the
// second press hits Bolts, and a redraw before the release replaces the elements, so no click
// follows. The page must still open Axles, the item on which the double click began. The detail of
// a mouse event is its click count, which marks the second press as part of a double click.
TEST_F(HomePage, ADoubleClickOpensItsItemThoughTheListChangesMeanwhile) {
    start();
    for (const char* name : {"Axles", "Bolts"}) {
        Store::Folder folder;
        ASSERT_TRUE(service.createFolder(ownProject().rootFolderId, name, folder).isOk());
    }
    enterOwnProject();
    page->expect(names, "Axles|Bolts");
    // The browser sends no click to an element that was removed while the mouse button was down.
    page->expect(R"(((list) => {
        const send = (type, detail) =>
            all(".item")[0].dispatchEvent(new MouseEvent(type, { bubbles: true, detail }));
        for (const type of ["mousedown", "mouseup", "click"]) send(type, 1);
        list.show([...list.items].reverse());
        send("mousedown", 2);
        list.redraw();
        send("mouseup", 2);
        return true;
    })(find(".collection").collection))");
    page->see("h1", "Axles");
}

TEST_F(HomePage, ALongPathLeavesRoomForTheToolbar) {
    const std::string name =
        "The folder for all brackets of the second series, whose name is longer than its window";
    Store::Folder folder;
    ASSERT_TRUE(service.createFolder(ownProject().rootFolderId, name, folder).isOk());
    start();
    enterOwnProject();
    page->click(".item", name, "dblclick");
    page->see("h1", name);
    // The heading must end where the first toolbar button begins, or before it. The name is longer
    // than the space, so this holds only if the heading is shortened.
    page->expect("find('h1').getBoundingClientRect().right <= find('#upload').getBoundingClientRect().left");
}

// Goes through renaming, copying a name, versions, offline use and the trash mostly by keys, while
// a colleague renames, locks and reserves files at the same time.
TEST_F(HomePage, FilesAreChangedFromTheKeyboardAndFollowTheColleague) {
    const HString axle = add("Axle");
    add("Bush");
    start();
    enterOwnProject();
    page->expect(names, "Axle|Bush");
    page->value("find('.collection').focus()");
    page->press(Qt::Key_Shift);  // as when the user comes with Shift+Tab
    // Nothing has been selected by mouse, so F2 applies to the active item, which is the first
    // one, Axle.
    page->press(Qt::Key_F2);
    // Bush is the name of the other file, so the dialog must refuse it and stay open for another
    // name.
    answerDialog("Bush");
    page->see("dialog [role=alert]", "name");
    // The script replaces the whole refused name. The text passes through literal(), because its
    // quotes would otherwise end the script's string.
    page->value("find('dialog input').value = " + page->literal(hostile));
    page->click("dialog .main");
    page->expect(names, hostile + "|Bush");
    page->press(Qt::Key_C, Qt::ControlModifier);
    // The clipboard belongs to the program and the key is handled in the browser, so the text
    // arrives with a delay. It must be the plain name, without any markup escapes.
    Tests::waitUntil([] { return QGuiApplication::clipboard()->text().toStdString() == hostile; });

    choose(hostile, "Create version");
    answerDialog("Released");
    page->see(".item .badges", "Released");
    choose(hostile, "History");
    page->see(".details .milestone", "Released");
    // Nothing has been saved since the milestone "Released", so a second one for the same version
    // must be refused.
    choose(hostile, "Create version");
    page->see(".notice", "already a milestone");
    choose(hostile, "Make available offline");
    page->see(".item .badges", "Available offline");
    page->click(".item", hostile, "contextmenu");
    // The first half makes sure that a menu is open. Without it, the missing entry would also be
    // reported when there is no menu at all.
    page->expect("find('.menu') && !find('.menu button', 'Make available offline')");
    page->press(Qt::Key_Escape);

    run(L"Store.Colleague rename Bush Sleeve");
    // The commands find a file by its current name, so after the renaming they must say Sleeve.
    run(L"Store.Colleague lock Sleeve");
    page->see(".item .badges", "It is locked");
    run(L"Store.Colleague unlock Sleeve");
    run(L"Store.Colleague reserve Sleeve");
    page->see(".item .badges", "Reserved by Robin Berg");
    choose("Sleeve", "Move to Trash");
    page->see(".notice", "someone has it open");
    page->value("find('.collection').focus()");
    page->press(Qt::Key_A, Qt::ControlModifier);
    page->press(Qt::Key_Delete);
    // A single reserved file blocks the whole selection: neither file may be trashed, and the
    // message speaks of one of them.
    page->see(".notice", "someone has one of them open");

    run(L"Test.Answer \"Move to Trash\"");
    // The click leaves only this file selected, so the reserved one no longer stands in the way.
    page->click(".item", hostile);
    page->value("find('.collection').focus()");
    page->press(Qt::Key_Delete);
    page->see(".notice", "Deleted “" + hostile);
    // "Sleeve0" is the remaining name followed by the number of images in the document. An image
    // made from the trashed file's name, in the list or in the notice, would raise that number.
    page->expect(names + " + document.images.length", "Sleeve0");
    EXPECT_TRUE(service.item(axle)->trashed);
    // The file is restored in the service and not by the button in the notice. The page must
    // notice this and withdraw the notice that has become false.
    ASSERT_TRUE(service.trashItem(axle, false).isOk());
    page->expect("!find('.notice', 'Deleted')");
    page->press(Qt::Key_Backspace);
    page->see("h1", "Projects");
}

TEST_P(HomeForms, DetailsShowWhatADesignUsesAndForeignFilesAreConverted) {
    // These lines describe a single triangle, so this file can be converted. The next one has only
    // the word "content" in it, which is no valid STL, so its conversion must fail.
    add("Mesh", "obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    add("Broken", "stl");
    // The samples are made recent before the start, so that their menus can be opened in the first
    // list. at(0) throws if the search finds nothing, which ends the test here.
    ASSERT_TRUE(service.addRecent(service.search(service.hubs().at(0).id, "Lamp Arm").at(0).id).isOk());
    ASSERT_TRUE(service.addRecent(service.search(service.hubs().at(0).id, "Shelf Unit").at(0).id).isOk());
    start();
    choose("Shelf Unit", "Details");
    page->see(".details h2", "Configurations (3)");
    choose("Lamp Arm", "Details");
    page->see(".details h2", "Used In (1)");
    page->click(".details li [aria-haspopup]");
    page->click(".menu button", "Show in location");
    // "Samples1" is the heading followed by the number of selected items, so the design must be
    // both in view and selected.
    page->expect("texts('main h1') + all('[aria-selected=true]').length", "Samples1");

    // The call comes from the program and not from a click. The side panel and the content must
    // both follow it.
    EXPECT_TRUE(HomeTabSelectionUtility::openProject(ownProject().id));
    side->see("#Projects[aria-current]");
    page->see("h1", ownProject().name);
    choose("Mesh", "Create Veltra Design");
    page->see(".notice", "The Veltra design is ready.");
    // The new design keeps the name of its source, so Mesh is listed twice.
    page->expect(names, "Broken|Mesh|Mesh");
    choose("Broken", "Create Veltra Design");
    page->see(".notice", "Cannot create Veltra design for Broken");
    page->expect("!find('.spinner')");
}

TEST_P(HomeForms, FilesAreCopiedMovedSharedAndOpenedOnTheWeb) {
    add("Mesh", "stl");
    Store::Folder target;
    ASSERT_TRUE(service.createFolder(ownProject().rootFolderId, "Target", target).isOk());
    // A file with the same name already waits in the target, so the move below has to deal with a
    // clash.
    add("Mesh", "stl", "content", target.id);
    start();
    enterOwnProject();
    page->expect(names, "Target|Mesh");

    // This opener reports a failure without opening anything, so the page has to tell the user.
    OS::opener([](const HString&) { return false; });
    choose("Mesh", "Open on the Web");
    page->see(".notice", "could not be opened");
    OS::opener({});
    choose("Mesh", "Share");
    page->see("dialog li", "Administrator");
    page->click("dialog .main");
    page->expect("!find('dialog')");

    // The dialog for the target folder belongs to the program and not to the page. Its button is
    // therefore given in advance by a command, whereas dialogs in the page are clicked through
    // page.
    run(L"Test.Dialog SaveButton click");
    choose("Mesh", "Copy");
    page->see(".notice", "Copied “Mesh”.");
    page->expect("all('.item').length", "3");
    run(L"Test.Dialog folderTable Target");
    run(L"Test.Dialog SaveButton click");
    choose("Mesh", "Move");
    page->see(".notice", "Moved “Mesh (2)”.");
    // The folder is left with Target and one Mesh, hence 2, and no spinner may remain. The service
    // must then count two files in the target: the one put there at the start and the one moved.
    page->expect("all('.item').length + ' ' + all('.spinner').length", "2 0");
    EXPECT_EQ(service.items(target.id).size(), 2u);
}

TEST_P(HomeForms, ADesignThatWaitsForItsUploadCanOnlyBeFoundAndOpened) {
    start();
    // The delay keeps the upload pending for the whole test, until the last line lets the service
    // answer normally again.
    run(L"Store.Answers slow 60000 upload");
    saveNewDesign(L"Lever");
    // The design is closed so that the wait for a shown design at the end can only be met by
    // opening it from the menu.
    documents->document(0)->close();
    HomeTabSelectionUtility::showHomeTab(false);
    choose("Lever", "Show in location");
    page->see("h1", ownProject().name);
    page->click(".item", "Lever", "contextmenu");
    // Disabled entries are in brackets, so the filter drops them. Open must be the only one left.
    page->expect(menu + ".filter((title) => title[0] !== '(')", "Open");
    page->expect("find('.menu button', 'Trash').title", "“Lever” has not been uploaded yet.");
    page->click(".menu button", "Open");
    Tests::waitUntil([&] { return shown() != nullptr; });
    run(L"Store.Answers good");
}

TEST_F(HomePage, SamplesMayComeFromAnotherTeam) {
    run(L"Store.AutomationHub");
    // The team was added in the service only. The program must read its teams again before it can
    // find samples there.
    CloudBrowser::Browser::get()->getLatestTenants();
    run(L"Dashboard.UseOnlineSample /on");
    const Store::Project samples = service.projects(service.hubs().back().id).at(0);
    add("Axle", "v3d", "content", samples.rootFolderId);
    start();
    side->click("#Samples");
    page->expect(names, "Axle");
}

TEST_F(HomePage, AnOlderVersionIsOpenedFromTheHistory) {
    start();
    saveNewDesign(L"Lever");
    // "LeverOn this computer" is the name followed directly by the text of its badge.
    page->expect(names + " + find('.badges').textContent", "LeverOn this computer");
    documents->document(0)->close();
    run(L"Store.Colleague save Lever");
    HomeTabSelectionUtility::showHomeTab(false);
    choose("Lever", "History");
    page->see(".details li", "V2");

    // The pinned details continue to show the file and its changes while another list is open.
    page->click("#pin");
    side->click("#Samples");
    page->see("h1", "Samples");
    page->value("find('[aria-label=\"Open version 1\"]').focus()");
    run(L"Store.Colleague rename Lever Handle");
    page->see(".details h1", "Handle");
    // The renaming redraws the details, which could replace the focused button. The focus must be
    // on the button for the same version afterwards, since the Return key below depends on it.
    page->expect("document.activeElement.ariaLabel", "Open version 1");
    page->press(Qt::Key_Return);
    Tests::waitUntil([&] { return shown() != nullptr; });
    // The address is kept to compare it with the one opened after the conversion. Both ways must
    // lead to the same version.
    const IString first = shown()->url();
    EXPECT_EQ(Store::numberOfVersion(ToHString(first)), 1);

    // The versions belong to a configuration now.
    shown()->close();
    run(L"Store.Colleague convert Handle");
    page->click("#pin");
    enterOwnProject();
    choose("Handle", "History");
    page->click("[aria-label='Open version 1 · Configuration 1']");
    Tests::waitUntil([&] { return shown() != nullptr; });
    EXPECT_EQ(shown()->url(), first);
}

TEST_P(HomeForms, SaysWhenTheTeamIsLostAndKeepsTheOpenDesigns) {
    add("Axle");
    Store::Hub other;
    ASSERT_TRUE(service.createHub("Zeta Works", "business", other).isOk());
    const HString first = ownProject().hubId, user = service.currentUserId();
    run(L"Store.Colleague role Axle editor");
    ASSERT_TRUE(service.setMember(other.id, {"robin", Store::Role::administrator}).isOk());
    // This design is never saved. It must stay open although the user loses both teams, one after
    // the other.
    change(newDesign(L"Lever"));
    start();
    ASSERT_TRUE(service.removeMember(first, user).isOk());
    page->see(".notice", "switched to another available team");
    side->see("#team", "Zeta Works");

    ASSERT_TRUE(service.removeMember(other.id, user).isOk());
    side->see("#team", "No team");
    // "2 1" stands for two notices and a single button in the place of the list.
    page->expect("all('.notice').length + ' ' + all('.state button').length", "2 1");
    EXPECT_EQ(documents->documents(), 1);
}

TEST_P(HomeForms, ProjectsAreMadeJoinedLeftAndArchived) {
    // The project is created before the start, as one that the user can join later.
    run(L"Store.OpenProject Commons");
    start();
    side->click("#Projects");
    page->click("#createProject");
    answerDialog("Gearbox");
    page->expect("texts('[aria-selected=true] .name')", "Gearbox");

    // The invited address gives the members' dialog an entry that hasn't been accepted yet. Its
    // role is the one changed below.
    Store::Invitation invitation{.hubId = service.hubs().at(0).id, .email = "kim@varn.local"};
    ASSERT_TRUE(service.invite(invitation).isOk());
    choose("Gearbox", "Members and permissions");
    page->see("dialog li", "Robin Berg");
    page->see("dialog li .caption", "Invited");
    // Setting the value of a select element by script fires no event, so the change event is sent
    // by hand. Without it, the page wouldn't learn of the new role.
    page->value("((e) => (e.value = 'VIEWER', e.dispatchEvent(new Event('change'))))(find('dialog select'))");
    page->click("dialog .main");
    page->expect("!find('dialog')");
    // Asks the service anew at each call, so projects made in the meantime are found. A project of
    // that name must exist. The id is returned as a copy, because the list ends with the call.
    const auto named = [&](const char* name) {
        const auto all = service.projects(service.hubs().at(0).id);
        return std::ranges::find(all, name, &Store::Project::name)->id;
    };
    EXPECT_EQ(service.members(named("Gearbox")).back().role, Store::Role::viewer);

    // While the list of projects is held back there is nothing to choose, so the button must lead
    // to the message. Once the service answers normally, the list has to appear in the same
    // dialog.
    ASSERT_TRUE(service.answers("slow", 60000, "get_joinable_projects").isOk());
    page->click("#joinProject");
    page->click("dialog .main");
    page->see("dialog .error", "Choose a project first.");
    ASSERT_TRUE(service.answers("good").isOk());
    page->see("dialog li", "Commons");
    page->click("dialog .main");
    page->expect("!find('dialog')");
    EXPECT_EQ(service.members(named("Commons")).size(), 2u);
    EXPECT_TRUE(service.joinProject(named("Gearbox")).isError());
    page->click(".item", "Commons", "dblclick");
    const auto leave = [&] {
        page->click("#project");
        page->click(".menu button", "Leave project");
        page->see("dialog", "You can rejoin at any time.");
        page->click("dialog .main");
    };
    // The page must ignore an answer about another project.
    ASSERT_TRUE(service.answers("slow", 60000, "leaveProject").isOk());
    leave();
    // The page is still waiting for the answer about Commons. If it took this one for its own, it
    // would report success, and the failure that follows would not lead to the expected error
    // about Commons.
    contentPage().sendJSEvent("leaveProject", R"({"projectId": "another"})", true, false, false);
    ASSERT_TRUE(service.answers("failing", 0, "leaveProject").isOk());
    page->see(".notice[data-level=error]", "Commons");
    ASSERT_TRUE(service.answers("good").isOk());
    leave();
    page->see(".notice", "You have left Commons.");
    EXPECT_EQ(service.members(named("Commons")).size(), 1u);

    // The file shows the effect of archiving on the search: it is found once before, and not at
    // all after.
    add("Cog", "v3d", "content", service.project(named("Gearbox"))->rootFolderId);
    EXPECT_EQ(service.search(service.hubs().at(0).id, "Cog").size(), 1u);
    run(L"Test.Dialog SaveButton click");
    choose("Gearbox", "Archive");
    page->see(".notice", "The project is archived.");
    page->expect(names, "Commons|My First Project|Workshop");
    EXPECT_TRUE(service.search(service.hubs().at(0).id, "Cog").empty());

    page->click("#filter");
    page->click(".menu button", "Archived");
    page->expect(names, "Gearbox");
    // An archived project must not open. The heading stays the same, and a notice explains why.
    page->click(".item", "Gearbox", "dblclick");
    page->see("h1", "Projects");
    page->see(".notice", "“Gearbox” is archived.");
    choose("Gearbox", "Restore");
    // The filter still shows archived projects only, and there are none after the restoring. The
    // list is therefore empty and offers to clear the filter.
    page->see(".state", "Clear search and filters");
    page->see(".notice", "The project is no longer archived.");
    page->expect("!find('.notice', '“Gearbox” is archived.')");
    page->click(".state button");
    page->expect(names, "Commons|Gearbox|My First Project|Workshop");
}

TEST_P(HomeForms, ListsAnArchivedProjectThatOnlyOthersCanRestore) {
    run(L"Store.Colleague share Old");
    const auto all = service.projects(service.hubs().at(0).id);
    // The file is needed for the next command, which names a file to set the role in the project
    // that contains it.
    add("Cog", "v3d", "content", std::ranges::find(all, "Old", &Store::Project::name)->rootFolderId);
    run(L"Store.Colleague role Cog editor");
    run(L"Store.DeleteProject Old /archive");
    start();
    side->click("#Projects");
    page->click("#filter");
    page->click(".menu button", "Archived");
    page->expect(names, "Old");
    page->click(".item", "Old", "dblclick");
    page->see(".notice", "“Old” is archived. You do not have the permissions");
    // The notice has just one button, so there is no second one that would offer to restore the
    // project.
    page->expect("all('.notice button').length", "1");
}

TEST_P(HomeForms, PeopleAreInvitedAndTheTeamIsRenamed) {
    start();
    side->click("#invite");
    // One address is usable and the other isn't. The first must be sent, while the second stays in
    // the field of the open dialog to be corrected.
    answerDialog("kim@example.com, nobody");
    page->see(".notice", "Invites sent: kim@example.com");
    page->see("dialog [role=alert]", "nobody: ");
    page->expect("find('textarea').value", "nobody");
    page->click("dialog button", "Cancel");

    // The first dialog is cancelled while its answer is held back, and a second one is sent. When
    // the service answers again, the late answer must neither close the second dialog nor hide its
    // error.
    run(L"Store.Answers slow 600000 invite_members");
    side->click("#invite");
    answerDialog("robin@example.com");
    page->click("dialog button", "Cancel");
    side->click("#invite");
    answerDialog("nobody");
    run(L"Store.Answers good");
    page->see("dialog [role=alert]", "nobody: ");
    page->click("dialog button", "Cancel");

    chooseFromTeamMenu("Hub settings");
    answerDialog("Gears & Co");
    side->see("#team", "Gears & Co");

    // A colleague renames the team. The page reads the new name when the user returns after a pause, and when
    // he opens the team's menu.
    Store::Hub team = service.hub(ownProject().hubId).value();
    team.name = "Levers";
    ASSERT_TRUE(service.saveHub(team).isOk());
    Ku::ApplicationEvent back;
    // Tells the program that the user is active again, which must be enough to have the name read
    // without a click.
    Ku::ApplicationEventSource::get()->fireUserActive(back);
    side->see("#team", "Levers");
    team.name = "Pulleys";
    ASSERT_TRUE(service.saveHub(team).isOk());
    side->click("#team");
    side->see(".menu", "Pulleys");
    // The menu has to open below the button, so that it doesn't cover the team's name.
    side->expect("find('.menu').getBoundingClientRect().top >= find('#team').getBoundingClientRect().bottom");
    side->press(Qt::Key_Escape);

    FeaturePacks::FeaturePack::enable("general.home-tab-default-startup-preview", false);
    side->click("#MyVeltra");
    page->click(".welcome button", "Start here");
    page->expect("Boolean(find('.tile')) && !find('.welcome .card', 'Start here')");
}

TEST_P(HomeForms, AnotherTeamShowsAtOnceAndNothingOfTheFirst) {
    ASSERT_TRUE(service.addRecent(add("Axle")).isOk());
    Store::Hub other;
    Store::Project project;
    ASSERT_TRUE(service.createHub("Zeta Works", "business", other).isOk());
    ASSERT_TRUE(service.createProject(other.id, "Turbine", project).isOk());
    // The team was created in the service only, so the program has to read its teams again before
    // the menu can offer it.
    CloudBrowser::Browser::get()->getLatestTenants();
    start();
    page->see(".item", "Axle");
    chooseFromTeamMenu("Zeta Works");
    side->see("#team", "Zeta Works");
    page->see(".state", "There is nothing here yet.");
    side->click("#Projects");
    page->expect(names + " + all('.spinner').length", "Turbine0");

    // The team can also be switched while a dialog about the current team is open.
    chooseFromTeamMenu("Hub settings");
    page->see("dialog");
    Ku::CloudSessionManager::get()->setHubAndSendEvent(
        CloudBrowser::Browser::get()->getTenantByHubId(ownProject().hubId), {});
    // The "0" at the end counts the dialogs: the switch must close the one about the former team.
    // The next check makes sure that its text wasn't saved to the other team.
    page->expect(names + " + all('dialog').length", "My First Project|Workshop0");
    EXPECT_EQ(service.hub(other.id)->name, "Zeta Works");

    // The open folder belongs to the former team. The page must not report it as deleted after the switch.
    enterOwnProject();
    Ku::CloudSessionManager::get()->setHubAndSendEvent(
        CloudBrowser::Browser::get()->getTenantByHubId(other.id), {});
    // F5 loads the list again, which gives a false report about the former folder the chance to
    // appear before the notices are counted.
    page->press(Qt::Key_F5);
    page->expect(names + " + all('.notice').length", "Turbine0");
}

TEST_P(HomeForms, ProjectsWaitForTheirTeamsMigration) {
    run(L"Service.Hubs migrating");
    CloudBrowser::Browser::get()->getLatestTenants();
    start();
    side->click("#Projects");
    page->see(".state", "We are setting up projects for you.");
    run(L"Service.Hubs migrated");
    // The command has changed the service only. The button must therefore ask for the state of the
    // team again, and not just for its projects.
    page->click(".state button", "Refresh");
    page->expect(names, "My First Project|Workshop");
}

TEST_P(HomeForms, OfflineFilesCanBeUploadedButSamplesMustBeOnThisComputer) {
    start();
    side->click("#Samples");
    page->see(".item", "Shelf Unit");
    run(L"KuCommands.WorkOffline 1");
    side->see("#team", "Offline");
    enterOwnProject();
    // The elements come in the order of the document. "false,true" means that uploading stays
    // possible offline, while creating a folder doesn't.
    page->expect("all('#upload, #createFolder').map((e) => e.ariaDisabled === 'true')", "false,true");
    side->click("#Samples");
    choose("Shelf Unit", "Open");
    page->see(".notice", "is not on this computer");
    run(L"KuCommands.WorkOffline 0");
    page->expect("!find('.notice', 'is not on this computer')");
}

TEST_F(HomePage, InsideTheDataPanelItFitsAndShowsAnUploadWhileItRuns) {
    Settings::get()->override("options", "configuration", JSONNode(R"(["development"])")[0]);
    run(L"Dashboard.EnableHomeTab /on");
    CloudBrowser::Browser::get()->setLastUsedProjectId(ownProject().id);
    change(newDesign(L"Cam"));
    run(L"Commands.Start DashboardModeOpenCommand");
    // The command has already opened the home tab, here inside the data panel, so the drivers are
    // only attached. start() would show the tab in its usual place.
    attach();
    enterOwnProject();
    page->see(".state", "This folder is empty.");

    run(L"Store.Answers slow 6000 upload");
    run(L"Test.Dialog editName Cam");
    run(L"Test.Dialog SaveButton click");
    run(L"Commands.Start CyclonSaveCommand");
    page->see(".item .badges", "It waits for its upload.");
    // "Camfalse1" is made of the name, the answer to whether the badges still speak of an upload,
    // and the number of thumbnails. It is reached only when the upload has ended and the badge is
    // gone.
    page->expect(names + " + find('.badges').textContent.includes('upload') + all('.item img').length",
                 "Camfalse1");
    // The panel is much narrower than its window, so each button is checked to end within the
    // page's width.
    page->expect(
        "innerWidth < 600 && all('button').every((e) => e.getBoundingClientRect().right <= innerWidth)");
}

TEST_P(HomeForms, ManySmallUploadsDoNotKeepTheListBusy) {
    add("Axle");
    start();
    enterOwnProject();
    page->see(".item", "Axle");
    // The observer's callback runs once for a batch of changes, so draws counts how often the page
    // was redrawn and not how many elements changed.
    page->value(
        "(window.draws = 0, new MutationObserver(() => ++draws)"
        ".observe(document.body, {childList: true, subtree: true, characterData: true}))");
    // Reports an upload to the page without adding a file to the service. The list of files is
    // itself a JSON text inside the event's JSON. The name is put in unescaped, so it must not
    // contain quotes or backslashes.
    const auto upload = [&](const std::string& name) {
        const JSONNode files(R"([{"name": ")" + name + R"(", "filename": ")" + name + "\"}]");
        const JSONNode event("{}");
        event["files"] = files.stringify();
        contentPage().sendJSEvent("FileUploadEvent", event.stringify(), true, false, false);
    };
    for (int number = 1; number <= 200; ++number)
        upload("Part " + std::to_string(number));
    page->see(".item", "Part 200");
    // One redraw for each of the 200 reports would go far beyond 50, so the page has to gather
    // them.
    page->expect("draws < 50");

    // What has been uploaded stays visible until the list is loaded again.
    upload("Wheel");
    page->see(".item", "Wheel");
    page->expect(names + ".includes('Part 200')", "true");
    // The service knows only Axle, so the reported parts and Wheel must disappear when the list is
    // read from it.
    contentPage().sendJSEvent("CDERefresh", "{}", true, false, false);
    page->expect(names, "Axle");
}

TEST_P(HomeForms, AServiceInTroubleGivesAMessageAndAnotherTry) {
    ASSERT_TRUE(service.addRecent(add("Axle")).isOk());
    start();
    // Each kind of bad answer meets a different list. The item in the last column exists only in
    // that list's good answer and so proves the recovery.
    for (const auto& [how, pivot, item] : {std::tuple("failing", "#Projects", "Workshop"),
                                           {"absent", "#Samples", "Bracket"},
                                           {"nonsense", "#Recents", "Axle"}}) {
        SCOPED_TRACE(how);
        ASSERT_TRUE(service.answers(how, 100).isOk());
        side->click(pivot);
        page->see(".state[role=alert] button");
        ASSERT_TRUE(service.answers("good").isOk());
        // On a busy machine, the program may notice first that the service answers again. The list then loads
        // by itself.
        page->expect("(find('.state button')?.click(), true)");
        page->see(".item", item);
        page->expect("!find('.state')");
    }

    // The delay must be longer than the page waits before it speaks of the slowness. The list then
    // has to arrive without another try.
    ASSERT_TRUE(service.answers("slow", 8000).isOk());
    side->click("#Projects");
    page->see(".state", "longer than usual");
    page->see(".item", "Workshop");
}

TEST_F(HomePanels, HaveMenusOfTheirOwnWithTheSameRules) {
    add("Axle");
    add("Mesh", "stl");
    start();
    enterOwnProject();
    page->click(".item", "Axle", "contextmenu");
    // Unlike the menu in the other form, this one has no History and no Rename. Renaming is still
    // possible with F2, as the next steps show.
    page->expect(
        menu,
        "Open,Open on the Web,Details,Move,Copy,Create version,Make available offline,Share,Move to Trash");
    page->press(Qt::Key_Escape);
    page->click(".item", "Mesh");
    page->value("find('.collection').focus()");
    page->press(Qt::Key_F2);
    // The dialog is in the content's document and can't block the other one by itself. The side
    // panel must therefore be made inert as long as the dialog is open, and released afterwards.
    side->see(".side[inert]");
    answerDialog("Net");
    page->expect(names, "Axle|Net");
    side->see(".side:not([inert])");

    // The focus starts in the left panel, while the dialog opens in the right one. The focus has
    // to cross over, or the typed keys would go to the wrong page.
    HomeTabController::get().leftPanel().focusWebBrowser();
    chooseFromTeamMenu("Hub settings");
    side->see(".side[inert]");
    const QWidget* const content = HomeTabController::get().rightPanel().webBrowser()->getQWidget();
    EXPECT_TRUE(content->isAncestorOf(content->window()->focusWidget()))
        << "the keyboard focus must be in the dialog";
    page->press(Qt::Key_Escape);
    side->see(".side:not([inert])");

    run(L"Store.Colleague role Axle reader");
    page->expect(
        "(find('.item', 'Axle').dispatchEvent(new MouseEvent('contextmenu', {bubbles: true})), " + menu + ")",
        "Open,(Open on the Web),(Details),(Move),Copy,(Create version),Make available offline,(Share),(Move "
        "to Trash)");
}

TEST_F(HomePanels, TheDetailsNameTheNewestVersion) {
    const HString axle = add("Axle");
    add("Hull", "catpart");
    start();
    enterOwnProject();
    choose("Hull", "Details");
    page->see(".details dd", "CATPart");
    choose("Axle", "Details");
    page->see(".details dd", "Veltra Design");
    page->see(".details dd", "Alex Morgan");
    run(L"Store.Colleague save Axle");
    // The wait ensures that the page knows of version 2 before a version is named. The milestone
    // must then be on the newest version, which the service lists first.
    page->expect("find('.collection').collection.items[0].version", "2");
    page->click("#more");
    page->click(".menu button", "Create version");
    answerDialog("Released");
    page->expect("!find('dialog')");
    EXPECT_EQ(service.versions(axle).front().milestone, "Released");
}

// Uses a mark on window in each document to tell which of them was loaded anew and which one lived
// on.
TEST_F(HomePanels, EachSurvivesTheReloadAndTheEndOfTheOther) {
    add("Axle");
    start();
    enterOwnProject();
    LeftPanel& left = HomeTabController::get().leftPanel();
    RightPanel& right = HomeTabController::get().rightPanel();
    // Ends the process behind a panel's page and returns when the view has loaded successfully
    // again. The guard disconnects the handler on return, so it can't write to isBack after that
    // variable is gone.
    const auto end = [](HomeTabPage& panel) {
        auto* const view = qobject_cast<QWebEngineView*>(panel.webBrowser()->getQWidget());
        bool isBack = false;
        const QObject guard;
        QObject::connect(view, &QWebEngineView::loadFinished, &guard, [&](bool ok) { isBack = ok; });
        // With a process id of 0, kill() would signal the test's own process group. The assertion
        // leaves the function before that can happen.
        ASSERT_GT(view->page()->renderProcessPid(), 0);
        ::kill(pid_t(view->page()->renderProcessPid()), SIGKILL);
        Tests::waitUntil([&] { return isBack; });
    };

    side->value("window.old = true");
    page->click(".item", "Axle");
    page->value("find('.collection').focus()");
    page->press(Qt::Key_F2);
    // The page is ended while its dialog keeps the side panel inert. The side panel must be
    // released all the same, or it would stay unusable.
    side->see(".side[inert]");
    end(right);
    page->expect(names, "Axle");
    side->expect("window.old && Boolean(find('.side:not([inert]) #Projects[aria-current]'))");

    // After a crash of the side panel's page, both panels begin again with the first list.
    page->value("window.old = true");
    end(left);
    page->see("h1", "Recent");
    side->click("#Samples");
    page->see(".item", "Bracket");
    // The content went back to the first list, but its document was not loaded again.
    page->expect("window.old");

    right.reload(true);
    // This time the document is a new one, but the list is still the one chosen before.
    page->expect("!window.old && texts('h1')", "Samples");
    page->click("#search");
    // Sets the text and sends Enter in one step, so the search starts at once with the whole word.
    page->value(
        "((e) => (e.value = 'axle', e.dispatchEvent(new KeyboardEvent('keydown', {key: "
        "'Enter'}))))(find('#search'))");
    // The results of a search belong to none of the lists in the side panel, so none of them may
    // be marked. Showing the file in its folder brings the mark back.
    side->expect("!find('[aria-current]')");
    choose("Axle", "Show in location");
    side->see("#Projects[aria-current]");
    page->see("h1", ownProject().name);
}
