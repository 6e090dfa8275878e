/*
 * Drives small HTML pages in an embedded browser and checks the text or JSON that comes back. A
 * test that needs a page calls load() first, which writes the page to disk and waits until the
 * browser has it. After that, message() sends the steps as a text command, while ask() skips the
 * step language and puts one event to the page through the exchange object. That object is a
 * singleton, so a test that changes its patience must put the old value back.
 */
#include "Platform/Base/Files.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/CDE/KTestWebLifeCycleController.h"

#include <QtCore/QDeadlineTimer>
#include <QtCore/QScopedValueRollback>
#include <QtCore/QTimer>

using namespace Ks;
using testing::HasSubstr;

namespace {

/// A page of this test, in a folder "form".
class PageAutomation : public Tests::OpenWindow {
protected:
    // Has to stay a void function, because ASSERT_TRUE leaves it with a plain return.
    void load(const std::string& html) {
        const auto folder = Tests::newFolder();
        // The common files lie beside "form", so that a page reaches them as "../common/". Without
        // the recursive option, copy() takes the files directly in the folder but not its
        // subfolders.
        std::filesystem::copy(Tests::sourceFolder() / "Pages/common", folder / "common");
        std::filesystem::create_directory(folder / "form");
        ASSERT_TRUE(FileUtil::writeFile(folder / "form/index.html", "<!doctype html>" + html).isOk());
        const auto address = [](const auto& file) {
            return QUrl::fromLocalFile(toQString(file.string())).toString().toStdWString();
        };
        // Lists the whole folder, so "common" lies below the listed address just as "form" does.
        Ku::FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(address(folder));
        const Ku::WebBrowserSettings settings(UniqueString::find("TestedForm"));
        browser = std::make_unique<Ku::SingleTabBrowser>(&settings);
        browser->setVisible(true);
        browser->load(address(folder / "form/index.html"));
        Tests::waitUntil([this] { return browser->loaded(); });
    }
    // Success without anything to say gives an empty text and a failed step gives "Failed, ...",
    // so one string comparison covers both outcomes. Needs no browser.
    static std::string message(const IString& line) {
        return ToHString(TextCommandMgr::get()->executeCommand(line).message);
    }
    // The exchange takes the arguments before the event, the reverse of the order here. Both are
    // strings, so the compiler wouldn't notice a swap. A question without an answer gives an
    // invalid node.
    JSONNode ask(const HString& event, const HString& arguments) {
        return JSONNode(exchange.sendEventToBrowserAndGetResult(browser.get(), arguments, event));
    }

    Ku::KTestWebLifeCycleController& exchange = *Ku::KTestWebLifeCycleController::get();
    // Null until load() has run. A test may reset it to take the page away in the middle of a
    // step.
    std::unique_ptr<Ku::SingleTabBrowser> browser;
};

}  // namespace

TEST_F(PageAutomation, CarriesOutStepsAndSaysWhatStandsInTheWay) {
    // setTimeout returns a positive number, so the "!" makes onsubmit return false, which keeps
    // the form from leaving the page. "Sent" appears only after 200 ms, so the steps have to wait
    // for it. form[2] is the select, whose value for "inch" is 2. The list is only 200 px high, so
    // "Part 400" starts far outside the visible part.
    load(R"(<link rel=stylesheet href=../common/styles.css><style>.collection { height: 200px }</style>
        <form><label>Name <input id=name></label><input type=checkbox aria-label=Agree>
        <select aria-label=Unit><option value=1>mm<option value=2>inch</select>
        <button>Send</button><button disabled>Delete</button></form><p id=out></p>
        <script type=module>
        import "../common/bridge.js";
        import { Collection } from "../common/collection.js";
        const form = document.forms[0];
        form.onsubmit = () => !setTimeout(() => (out.textContent += `Sent ${form[0].value} ${form[2].value}.`), 200);
        const list = new Collection({ label: "Parts", view: "rows", onOpen: ({ name }) => (out.textContent = `Opened ${name}`) });
        document.body.append(list.element);
        list.show(Array.from({ length: 500 }, (_, id) => ({ id, type: "Folder", name: `Part ${id}` })));
        </script>)");
    const std::pair<const wchar_t*, const char*> cases[] = {
        {L"When I type 'a; b' into 'Name'; And I choose 'inch' in 'Unit'; And I click 'Send'; "
         L"Then I should see 'Sent'; And I read '#out'",
         "Sent a; b 2."},
        {L"When I type 'c' into '#name'; And I press 'Enter'; Then '#out' should contain 'Sent c 2.'", ""},
        {L"Then 'Agree' should not be checked; When I click 'Agree'; Then 'Agree' should be checked", ""},
        {L"When I double-click 'Part 400'; Then '#out' should show 'Opened Part 400'; And I list the "
         L"selection",
         "Part 400"},
        {L"When I click 'Delete' within 0 seconds",
         "Failed, 'When I click 'Delete' within 0 seconds: \"Delete\" is disabled'."},
        {L"Then I should not see 'Part 7' within 0 seconds",
         "Failed, 'Then I should not see 'Part 7' within 0 seconds: \"Part 7\" is on the page'."},
        // If one step is unknown, no step runs.
        {L"When I click 'Agree'; And I dance", "Failed, 'Unknown step: And I dance'."},
        {L"Then 'Agree' should be checked", ""},
        {L"Feature: nothing", "Failed, 'There is no step'."},
    };
    for (const auto& [steps, outcome] : cases)
        EXPECT_EQ(message(L"Test.Page form " + Strings::quote(steps)), outcome);

    // The answer covers the 500 items of the list, not just the rows that fit into its height.
    EXPECT_EQ(ask("BulkQuery", R"({"bulkQueryName":"items"})")["result"]["items"].size(), 500u);
    EXPECT_THAT(ask("BulkQuery", R"({"bulkQueryName":"toString"})")["error"].asHString(),
                HasSubstr("no query"));
    EXPECT_EQ(ask("getLocatorData", R"({"locator":"Name","action":"getValue"})")["data"].asHString(), "c");
    EXPECT_EQ(ask("Assertion", R"({"locator":"Name","assertion":"value","expectedValue":"d"})")["error"]
                  .asHString(),
              R"(value of "Name" is "c", not "d")");
}

// With /next, the steps are kept for the next dialog instead of being run. The field is therefore
// still empty after both commands and filled once the dialog has run.
TEST_F(PageAutomation, UsesThePageOfTheNextDialog) {
    load("<input id=name><script type=module src=../common/bridge.js></script>");
    QDialog dialog;
    // Test.Dialog finds the dialog by this object name.
    dialog.setObjectName("formDialog");
    EXPECT_EQ(message(L"Test.Page form \"When I type 'Bracket' into '#name'\" /next"), "");
    EXPECT_EQ(message(L"Test.Dialog formDialog close"), "");
    EXPECT_EQ(message(L"Test.Page form \"Then '#name' should show ''\""), "") << "the dialog isn't open yet";
    Ku::DialogScript::get()->run(dialog);
    EXPECT_EQ(message(L"Test.Page form \"Then '#name' should show 'Bracket'\""), "");
}

TEST_F(PageAutomation, IsNeverTooFastForAQuestion) {
    load(R"(<button id=ask>Ask</button><p id=out></p><script type=module>
        import "../common/bridge.js";
        import { confirm } from "../common/dialog.js";
        ask.onclick = () => confirm({ title: "Sure?", text: "", confirm: "Yes" }).then((isSure) => (out.textContent = isSure));
        ask.focus();
        </script>)");
    // The page gives the button the focus, so the first Enter opens the question and the second
    // must answer it. If the second came before the question could take it, '#out' would never
    // show 'true'.
    EXPECT_EQ(message(L"Test.Page form \"When I press 'Enter'; And I press 'Enter'; "
                      L"Then '#out' should show 'true' within 5 seconds\""),
              "");
}

TEST_F(PageAutomation, ClicksOnlyInTheListThatTheLastClickHasOpened) {
    // There is no space between the div and its button, so firstChild is the button and not a text
    // node. "Next" keeps the place loading for a second and only then swaps the handler from "Old"
    // to "New".
    load(R"(<button id=next>Next</button><div class=place><button>Pin</button></div><p id=out></p>
        <script type=module>
        import "../common/bridge.js";
        import { confirm } from "../common/dialog.js";
        import { load } from "../common/state.js";
        const place = document.querySelector(".place");
        const pin = (folder) => (place.firstChild.oncontextmenu = () => (out.textContent = folder));
        const later = (time) => new Promise((resolve) => setTimeout(resolve, time));
        pin("Old");
        next.onclick = () => load(place, () => later(1000), () => void pin("New"));
        place.firstChild.onclick = () => {
            confirm({ title: "Slow", text: "", confirm: "Go", work: () => load(place, () => later(60000)) });
        };
        </script>)");
    // A right-click that didn't wait for the loading would still meet the old handler and read
    // "Old".
    EXPECT_EQ(
        message(L"Test.Page form \"When I click '#next'; And I right-click 'Pin'; Then I read '#out'\""),
        "New");
    // The work behind 'Go' takes 60 seconds, so finishing within 20 shows that 'Cancel' didn't
    // wait for it.
    const QDeadlineTimer soon(20000);
    EXPECT_EQ(message(L"Test.Page form \"When I click 'Pin'; And I click 'Go'; And I click 'Cancel'\""), "");
    EXPECT_FALSE(soon.hasExpired()) << "a dialog can be cancelled while it works";
}

TEST_F(PageAutomation, RepeatsRequestsUntilAnAnswerIsFinalOrThePageIsGone) {
    // "Echo" sends the given answer back with a count of how often the same request number has
    // arrived. "Late" first answers the previous request, then sends a message without a request
    // number, and only then its own answer.
    load(R"(<script type=module>
        import { call, on } from "../common/bridge.js";
        const say = (message) => void call("KTestExtensionManagerResponse", message);
        const sends = {};
        on("Echo", (answer, { request }) => say({ ...answer, sends: (sends[request] = (sends[request] ?? 0) + 1) }));
        on("Late", (_, { request }) => {
            say({ isPassed: true, request: request - 1 });
            say({ Pulse: 1 });
            say({ isPassed: true, isOwn: true, request });
        });
        </script>)");
    // Only a real true in isPassed or a false in retryStep ends the repeating. The text "true"
    // doesn't count, nor does a missing isPassed. A count of 6 is the first request and five
    // repeats.
    const std::pair<const char*, int> cases[] = {{R"({"isPassed":true,"retryStep":true})", 1},
                                                 {R"({"isPassed":false})", 6},
                                                 {R"({"isPassed":"true"})", 6},
                                                 {R"({"isPassed":false,"retryStep":false})", 1},
                                                 {R"({"retryStep":true})", 6}};
    for (const auto& [answer, sends] : cases)
        EXPECT_EQ(ask("Echo", answer)["sends"].asInt(), sends) << answer;
    // The answer to the earlier request also says isPassed, so only a comparison of the request
    // numbers gets to the one with isOwn.
    EXPECT_TRUE(ask("Late", "{}")["isOwn"].asBool());
    {
        // The page has no handler for "Unheard", so the whole patience is used up. The block ends
        // before the next step, which needs the usual patience again.
        const QScopedValueRollback hurry(exchange.patience, 20);
        EXPECT_FALSE(ask("Unheard", "{}").isValid());
    }

    // Fires while the command below is still waiting for 'Never' and destroys the browser under
    // it. The command must notice this and give up well within 10 seconds.
    QTimer::singleShot(300, [this] { browser.reset(); });
    const QDeadlineTimer soon(10000);
    EXPECT_EQ(message(L"Test.Page form \"Then I should see 'Never'\""),
              "Failed, ERROR: Some uncaught exception in panel.");
    EXPECT_FALSE(soon.hasExpired());
}

TEST_F(PageAutomation, ContinuesAfterAClickThatLoadsThePageAgain) {
    // sessionStorage outlives a reload, so the page can count its loads. It keeps texts, but the
    // assignment yields the number itself, which is why "=== 3" works.
    load(R"(<button id=next>Next</button><p id=out></p><script type=module>
        import "../common/bridge.js";
        const loads = (sessionStorage.loads = Number(sessionStorage.loads ?? 0) + 1);
        out.textContent = `Page ${loads}`;
        if (loads === 3) next.remove();
        next.onclick = () => location.reload();
        </script>)");
    const QScopedValueRollback hurry(exchange.patience, 2000);
    // Without the wait, the last step could still read 'Page 2' from the page that is about to go.
    // The two reads come back as two lines.
    const IString steps =
        L"Given I read '#out'; When I click 'Next'; Then '#out' should show 'Page 2'; "
        L"When I click 'Next'; And I wait for the page; Then I read '#out'";
    EXPECT_EQ(message(L"Test.Page form " + Strings::quote(steps)), "Page 1\nPage 3");
}

TEST_F(PageAutomation, RefusesWhatItCannotAsk) {
    // No page is loaded here. That is why "visible false" succeeds and "visible true" fails. The
    // option is case-sensitive, so 'True' is refused rather than read as true.
    const std::pair<const wchar_t*, const char*> cases[] = {
        {L"Test.Validate DataPanelValidator", "All parameters should be filled."},
        {L"Test.Validate DataPanelValidator visible false", ""},
        {L"Test.Validate DataPanelValidator visible true", "Failed, ERROR: Browser is not visible"},
        {L"Test.Validate SidePanelValidator visible True",
         "Failed, ERROR: Invalid option 'True' for subcommand 'visible'"},
        {L"Test.Validate HomeTabValidator visible",
         "Failed, ERROR: Invalid parameter count for 'visible' subcommand. Expected 2, got 1."},
        {L"Commands.Start PersonalizationScreenCommand",
         "Failed, ERROR: Unable to get browser instance. Received NULL object"},
        {L"Test.Validate veltraGuideHtmlContentValidator v0 a b",
         "Can't test for expected value if not a regex"},
        {L"Test.Validate feedbackSurveyHtmlContentValidator v0 ( /useRegex",
         "Invalid regex pattern '('. Raised exception 'missing closing parenthesis'."},
    };
    for (const auto& [line, outcome] : cases)
        EXPECT_EQ(message(line), outcome);
}
