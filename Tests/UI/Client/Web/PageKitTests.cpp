/*
 * Drives the shared page modules in a real browser: list, menus, dialogs, loading states and
 * repeated clicks or keys. The fixture writes a small page, loads it in a SingleTabBrowser and
 * checks that the list shows its first part. Tests then run script through page.value, send keys
 * through page.press, and compare the text of an expression through page.expect. The page's global
 * array done collects what was opened, chosen or answered, in the order in which it happened.
 */
#include "Platform/Base/Files.h"
#include "Tests/Support/PageDriver.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"

namespace {

/// A page with a list of 10,000 parts. The shared modules that the tests use are in `kit`.
class PageKit : public ::testing::Test {
protected:
    // The folder lies in the user data directory and is shared by the tests, so common files
    // copied by an earlier test are skipped, while kit.html and kit.js are written each time.
    void SetUp() override {
        const auto folder = Ks::PathInfo::userDataDirectory() / "Pages";
        std::filesystem::create_directories(folder);
        std::filesystem::copy(
            Tests::sourceFolder() / "Pages/common", folder / "common",
            std::filesystem::copy_options::recursive | std::filesystem::copy_options::skip_existing);
        Ks::FileUtil::writeFile(folder / "kit.html", R"(<!doctype html><meta charset=utf-8>
            <link rel=stylesheet href=common/styles.css><div class=place id=place style="height: 432px"></div>
            <script type=module src=kit.js></script>)");
        // A module keeps its top-level names to itself, so what the tests use later is put on
        // window. An entry records its title and the number of items it got, such as Copy 4999.
        // The menu must leave out the empty group between Cut and Copy.
        Ks::FileUtil::writeFile(folder / "kit.js", R"(
            const names = ["collection", "dialog", "dom", "menu", "state", "texts"];
            window.kit = Object.assign({}, ...await Promise.all(names.map((name) => import(`./common/${name}.js`))));
            window.done = [];
            window.parts = Array.from({ length: 10000 }, (_, id) => ({ id, type: "File", name: `Part ${id}` }));
            const entry = (title, items, disabled) => ({ title, disabled, run: () => done.push(`${title} ${items.length}`) });
            window.list = new kit.Collection({
                label: "Parts",
                columns: [{ id: "name", title: "Name" }],
                onOpen: ({ name }) => done.push(name),
                onMenu: (items, anchor) => kit.showMenu(anchor, [[entry("Cut", items, true)], [], [entry("Copy", items)]]),
            });
            window.clickOn = (element, detail, ...more) => ["mousedown", "mouseup", "click", ...more].forEach(
                (type) => element.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true })));
            window.press = (key) => list.element.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
            place.append(list.element);
            list.show(parts);
            list.focus();)");
        browser.setSize({800, 600});
        browser.setVisible(true);
        browser.setFocus();
        browser.load(QUrl::fromLocalFile(QString::fromStdString((folder / "kit.html").string()))
                         .toString()
                         .toStdWString());
        ASSERT_TRUE(page.see(".item", "Part 0"));
    }
    Ku::SingleTabBrowser browser{nullptr};
    Tests::PageDriver page{&browser};
};

}  // namespace

TEST_F(PageKit, ALongListDrawsWhatIsVisibleAndFollowsTheKeyboard) {
    // Focus stays on the list element itself; the current item is named by aria-activedescendant,
    // so it has to be looked up by id.
    const std::string active = "document.getElementById(list.element.getAttribute('aria-activedescendant'))";
    page.press(Qt::Key_End);
    page.press(Qt::Key_Up, Qt::ShiftModifier);
    page.expect("texts('[aria-selected=true]')", "Part 9998|Part 9999");
    // The header counts as a row: 10,000 parts make 10,001 rows, and Part 9998, the 9,999th part,
    // is in row 10,000.
    page.expect(active + ".ariaRowIndex + ' of ' + list.element.ariaRowCount", "10000 of 10001");
    page.expect("all('.item').length < 25 && all('.item').at(-1).getBoundingClientRect().bottom <= 432");

    // The same items remain selected when other items are added or removed.
    page.value("list.show(parts.slice(5000, 9999))");
    // slice leaves out its end index, so the list now runs from Part 5000 to Part 9998, and Part
    // 9999 drops out of the selection.
    page.expect("list.selection.map(({ name }) => name)", "Part 9998");

    page.value("list.view = 'grid'");
    // Home goes to Part 5000, Down adds a row of four and Right adds one, which gives Part 5005.
    page.press(Qt::Key_Home);
    page.press(Qt::Key_Down);
    page.press(Qt::Key_Right);
    page.press(Qt::Key_Return);
    page.expect("done", "Part 5005");
    page.expect(active + ".getAttribute('role') + (all('.item').length < 40)", "optiontrue");

    // The keyboard can reach a disabled entry, but the entry does nothing.
    page.press(Qt::Key_A, Qt::ControlModifier);
    page.press(Qt::Key_F10, Qt::ShiftModifier);
    // Focus skips the disabled Cut and starts on Copy. The 2 counts the groups, since the empty
    // one isn't drawn.
    page.expect("document.activeElement.textContent + all('.menu [role=group]').length", "Copy2");
    // Down wraps from Copy to Cut, where Return has no effect and leaves the menu open; the next
    // Down and Return run Copy. It gets 4,999 items, from Part 5000 to Part 9998.
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return, Qt::Key_Down, Qt::Key_Return})
        page.press(key);
    page.expect("done", "Part 5005,Copy 4999");
    page.expect("!find('.menu') && document.activeElement === list.element");
    page.value("[...'part 5012'].forEach((key) => press(key))");
    page.expect("list.selection.map(({ name }) => name)", "Part 5012");
}

TEST_F(PageKit, NamesNeverBecomeMarkup) {
    // Besides the tag, the name holds $&, which String.replace would expand to the matched text,
    // and %2%, which must not be filled in as a placeholder.
    page.value(R"(window.name_ = "<img src=x onerror=done.push(1)>$&%2%")");
    page.value("list.show([{ id: 1, type: 'File', name: name_ }])");
    page.value(
        "document.body.append(kit.make('p', {}, kit.rich('No <b>%1%</b><img src=x> in %2%', name_, 'it')))");
    page.expect("texts('.name') === name_ && texts('p b') === name_ && texts('p') === `No ${name_} in it`");
    page.expect("document.images.length", "0");
}

TEST_F(PageKit, ADialogStaysWhileItsWorkIsRefused) {
    page.value(R"(kit.askName({ title: "Rename", name: "Old", confirm: "OK", work(name) {
        if (name === "Taken") throw new Error("This name is taken.");
        done.push(name);
    } }).then((answer) => done.push(answer)))");
    page.type("Taken");
    page.press(Qt::Key_Return);
    page.see("dialog [role=alert]", "This name is taken.");
    page.type("Free ");  // replaces the refused name, which is selected
    page.press(Qt::Key_Return);
    page.expect("done", "Free,true");

    page.value(
        "kit.confirm({ title: 'Delete', text: 'Sure?', confirm: 'Yes' }).then((answer) => done = [answer])");
    page.press(Qt::Key_Escape);
    page.expect("done + !find('dialog')", "falsetrue");
}

// An event with detail 2 belongs to the second click of a double click. dispatchEvent returns
// false once a handler has called preventDefault, so false,false shows that both events were
// turned down.
TEST_F(PageKit, ADialogBearsWithTheImpatient) {
    page.value(R"((window.asked = [], void kit.askName({ title: "New", confirm: "OK",
        work: () => new Promise((resolve) => asked.push(resolve)) })))");
    // The dialog is already open when the second click of a double click arrives.
    page.expect(R"(["mousedown", "click"].map((type) => find("dialog .main").dispatchEvent(
        new MouseEvent(type, { detail: 2, bubbles: true, cancelable: true }))))",
                "false,false");
    // A select has no readOnly property, so it must be disabled while the work runs; the input can
    // stay focused as readOnly and still get the keys below.
    page.value("find('dialog form').append(kit.make('select'))");
    page.type("Name");
    page.press(Qt::Key_Return);
    page.expect("find('dialog input').readOnly && find('dialog select').disabled", "true");
    page.press(Qt::Key_Return);
    page.press(Qt::Key_Escape);
    page.expect("asked.length + '' + !find('dialog')", "1true");
    page.value("asked[0]()");
    page.see(".notice", "too late to cancel");
}

TEST_F(PageKit, TheSecondClickOnAMenuDoesNotOpenWhatLiesBelow) {
    page.value("clickOn(find('.item', 'Part 1'), 1)");
    page.click(".item", "Part 3", "contextmenu");
    page.value("clickOn(find('.menu button', 'Copy'), 1)");
    // The second half of a double click whose first half chose Copy. The menu is gone, so it lands
    // on Part 4 but must not open it; a double click that begins there does.
    page.value("clickOn(find('.item', 'Part 4'), 2, 'dblclick')");
    page.expect("done", "Copy 1");
    page.value("(clickOn(find('.item', 'Part 4'), 1), clickOn(find('.item', 'Part 4'), 2, 'dblclick'))");
    page.expect("done", "Copy 1,Part 4");
}

TEST_F(PageKit, TheSecondClickOnAButtonClosesItsMenu) {
    page.value("document.body.append(kit.menuButton({ id: 'sort' }, () => [[{ title: 'Name' }]], 'Sort'))");
    // pointerdown comes before click. If it closed the open menu here, the click would open it
    // again, so the second round expects 0false: no menu, and ariaExpanded false.
    for (const char* state : {"1true", "0false", "1true"}) {
        page.value(
            "(find('#sort').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })), "
            "clickOn(find('#sort'), 1))");
        page.expect("all('.menu').length + find('#sort').ariaExpanded", state);
    }
    page.value("find('.item').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))");
    page.expect("all('.menu').length + find('#sort').ariaExpanded", "0false");
}

TEST_F(PageKit, ASecondEnterDoesNotPressWhatTookThePlaceOfTheFirstButton) {
    // The first Enter is let through. Continue then takes the place of Create, and an Enter meant
    // for Create is prevented, hence false. Once another key has come between, Enter counts again.
    page.expect(R"([["Create", "Enter"], ["Continue", "Enter"], ["Continue", "a"], ["Continue", "Enter"]].map(
        ([textContent, key]) => {
            document.getElementById("step")?.remove();
            const button = Object.assign(document.createElement("button"), { id: "step", textContent });
            document.body.append(button);
            return button.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
        }))",
                "true,false,true,true");
}

TEST_F(PageKit, ASecondPressReachesOnlyTheItemOrButtonThatTheFirstOneMeant) {
    // Part 7 has moved to the top when the second Enter arrives, and it must not open. An arrow
    // key in between makes the next Enter count, on Part 8.
    page.value("(press('Home'), press('Enter'), list.show(parts.slice(7)), press('Enter'))");
    page.expect("done", "Part 0");
    page.value("(press('ArrowDown'), press('Enter'))");
    page.expect("done", "Part 0,Part 8");

    page.value(R"((window.draw = (rows) => kit.put(place, rows.map((row) => kit.make("p", {}, row,
        kit.make("button", { onclick: () => draw(rows.filter((other) => other !== row)) }, "Remove"),
        kit.make("button", { className: "again", onclick: () => (done.push(row), draw(rows)) }, "Again")))))(
        ["Point", "Picture"]))");
    // Again redraws the same row, so the second click still means the same button and counts.
    // Remove puts Picture where Point was, so there the second click must be ignored.
    page.value("(clickOn(find('.again'), 1), clickOn(find('.again'), 2))");
    page.expect("done.slice(2)", "Point,Point");
    page.value("(clickOn(find('p button'), 1), clickOn(find('p button'), 2))");
    page.expect("texts('p')", "PictureRemoveAgain");
}

TEST_F(PageKit, OnlyTheNewestRequestCountsAndTroubleOffersToTryAgain) {
    // Each request leaves its resolve and reject functions in asked, in order of sending, so the
    // test decides which answer comes first and which fails.
    page.value(R"((kit.patience.slow = 200, window.asked = [], window.ask = (options) => kit.load(place,
        () => new Promise((resolve, reject) => asked.push({ resolve, reject })), (x) => void done.push(x), options))())");
    page.value("(ask(), asked[0].resolve('former'))");
    // The user tries again while the service is still answering. The first answer to arrive counts.
    page.click(".state button", "Try again");
    page.value("(asked[1].resolve('first'), asked[2].resolve('second'))");
    page.expect("done + !find('.state')", "firsttrue");

    page.value("(ask(), asked[3].reject(new Error('No answer.')))");
    page.see(".state[role=alert]", "No answer.");
    page.click(".state button", "Try again");
    page.value("asked[4].resolve('new')");
    page.expect("done + !find('.state')", "first,newtrue");

    // If a refresh fails, the list remains visible.
    page.value("(ask({ quiet: true }), asked[5].reject(new Error('Gone away.')))");
    page.see(".notice", "Gone away.");
    page.expect("!find('.state')");
}

TEST_F(PageKit, DuringAnImportALongListIsLoadedLessOftenThanAShortOne) {
    page.value(R"((window.loads = { short: 0, long: 0 }, window.changes = [
        kit.reloader(() => ++loads.short, () => 10), kit.reloader(() => ++loads.long, () => 100000)],
        setInterval(() => changes.forEach((change) => change()), 10)))");
    // The expression stays false until the short list has loaded five times, then gives the loads
    // of the long list: one in the same time.
    page.expect("loads.short > 4 && loads.long", "1");
}
