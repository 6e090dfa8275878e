/*
 * Loads small pages from disk or from the local service and checks what passes between page script
 * and application. A page sends messages with call, which reach a Listener under the name
 * TestPage; the application sends events and queries through jsObject. Pages run beside the test,
 * so results are waited for with Tests::waitUntil before they are compared. In the tests that use
 * both, the Listener is created before the browser and so outlives it.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/OS.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Client/Web/SingleTabBrowser.h"

namespace {

const Ks::UniqueString* testPage() {
    return Ks::UniqueString::find("TestPage");
}

/// Records the messages of a page, and answers each with its arguments.
class Listener : public Ku::IJavaScriptHandler {
public:
    Listener() : IJavaScriptHandler(testPage()) {}
    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                Ku::JavaScriptObject*) override {
        if (message == "notMine")
            return false;
        said.push_back(message + " " + arguments);
        answer = arguments;
        // Comes last, since an action may destroy the browser that sent the message. Calling an
        // empty std::function would throw.
        if (action)
            action(message);
        return true;
    }
    bool heard(const std::string& line) const {
        return std::find(said.begin(), said.end(), line) != said.end();
    }
    std::vector<std::string> said;
    std::function<void(const std::string&)> action;
};

/// Writes a page into a new folder, and returns its address.
Ks::IString pageOf(const std::string& html) {
    // A folder of its own with a copy of the common files lets the page use relative addresses
    // such as ./common/bridge.js.
    const auto folder = Tests::newFolder();
    std::filesystem::copy(Tests::sourceFolder() / "Pages/common", folder / "common");
    EXPECT_TRUE(Ks::FileUtil::writeFile(folder / "page.html", "<!doctype html>" + html).isOk());
    return QUrl::fromLocalFile(QString::fromStdString(folder / "page.html")).toString().toStdWString();
}

/// Makes a page that uses the bridge.
Ks::IString page(const std::string& script) {
    return pageOf(
        "<title>Page</title><a id=link href='https://example.com/a'>x</a>"
        "<script type=module>import {call, on} from './common/bridge.js';" +
        script + "</script>");
}

/// A page whose title tells whether it has got a channel to the application.
constexpr char showsChannel[] =
    R"(<script>document.title = globalThis.qt?.webChannelTransport ? "open" : "closed"</script>)";

// Here browser-> reaches the script object of the page, and browser.browser-> the browser itself.
// The script object is null for a page that isn't listed, so the short form needs allowed to be
// true. settings is declared first because the browser is given its address and must be destroyed
// before it.
struct Browser {
    explicit Browser(const Ks::IString& url, bool allowed = true) : settings(testPage()) {
        if (allowed)
            Ku::FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(url);
        browser = std::make_unique<Ku::SingleTabBrowser>(&settings);
        browser->setSize({400, 300});
        EXPECT_NE(browser->load(url), 0u);
    }
    Ku::JavaScriptObject* operator->() const { return browser->jsObject(); }
    Ku::WebBrowserSettings settings;
    std::unique_ptr<Ku::SingleTabBrowser> browser;
};

/// How often the thread that puts the pictures of pages together has begun to work.
int wakeUpsOfCompositor() {
    // Linux lists the threads of this process under /proc/self/task. comm holds at most 15
    // characters of a thread name, hence starts_with. A voluntary context switch happens when a
    // thread goes to sleep to wait, so the growth of the count tells how often it woke.
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::string word;
        std::ifstream name(thread.path() / "comm"), status(thread.path() / "status");
        int count = 0;
        if (name >> word && word.starts_with("VizCompositor")) {
            while (status >> word && word != "voluntary_ctxt_switches:") {
            }
            status >> count;
            return count;
        }
    }
    ADD_FAILURE() << "there is no such thread";
    return 0;
}

}  // namespace

TEST(WebBrowser, AHiddenPageRestsEvenIfSomethingMovesInIt) {
    const Browser browser(pageOf("<link rel=stylesheet href=common/styles.css><span class=spinner></span>"));
    // Counts wake-ups over 300 ms while the event loop runs; waitFor is given a condition that
    // stays false, so it serves as a pause.
    const auto wakeUps = [] {
        const int before = wakeUpsOfCompositor();
        Ks::waitFor([] { return false; }, 300);
        return wakeUpsOfCompositor() - before;
    };
    browser.browser->setVisible(true);
    // loaded comes first, because the count adds a test failure if the thread doesn't exist yet.
    Tests::waitUntil([&] { return browser.browser->loaded() && wakeUps() > 10; });
    // During this pause the page draws its next picture. The window doesn't take it before the page is
    // hidden, since the event loop isn't running. The web engine must not keep offering it.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    browser.browser->setVisible(false);
    Tests::waitUntil([&] { return wakeUps() < 5; });
}

TEST(WebBrowser, MessagesAndEventsFindTheirWay) {
    Listener listener;
    // The slash of the closing tag in the text is escaped, since the HTML parser would otherwise
    // end the script there.
    Browser browser(page(R"(
        on("AGG_RESPONSE", (data) => call("response", data));
        on("news", async (data, details) => call("echo", { data, complete: details.complete }));
        on("question", (data) => data.a + 1);
        call("hello", { text: "é\"'<\/script>" }).then((answer) => call("back", answer));)"));
    // Sends events from two threads before the page has loaded.
    browser->sendJavascriptEvent("AGG_RESPONSE", R"({"data":[1]})");
    // AGG_EVENT wraps a named event: the page hears it as news, with the text as its data. The
    // thread is joined at once, so it can't outlive the browser.
    std::thread([&] {
        browser->sendJavascriptEvent(
            "AGG_EVENT", Ks::CloudBrowser::AggregatorEventPackage("news", "plain text").serialize());
    }).join();

    Tests::waitUntil([&] { return listener.said.size() >= 4; });
    EXPECT_TRUE(listener.heard(R"(response {"data":[1]})"));
    EXPECT_TRUE(listener.heard(R"(echo {"data":"plain text","complete":true})"));
    EXPECT_TRUE(listener.heard(R"(back {"text":"é\"'</script>"})"));

    Ks::IString answer;
    browser->sendJavascriptQuery(L"question", LR"({"a":41})",
                                 [&](const Ks::IString& text) { answer = text; });
    Tests::waitUntil([&] { return !answer.empty(); });
    EXPECT_EQ(answer, L"42");
}

TEST(WebBrowser, EventsDuringAReloadReachTheNewPage) {
    Listener listener;
    Browser browser(page(R"(on("news", (data) => call("echo", data)); call("ready");)"));
    Tests::waitUntil([&] { return listener.heard("ready {}"); });
    listener.said.clear();
    browser.browser->reload();
    // Twenty pauses of 10 ms spread the events over about 200 ms of the reload. heard ignores
    // order and repeats, so what counts is that no number is lost.
    for (int i = 0; i < 20; ++i) {
        browser->sendJavascriptEvent("news", std::to_string(i));
        Ks::waitFor([] { return false; }, 10);
    }
    Tests::waitUntil([&] { return listener.heard("ready {}") && listener.heard("echo 19"); });
    for (int i = 0; i < 20; ++i)
        EXPECT_TRUE(listener.heard("echo " + std::to_string(i))) << i;
}

TEST(WebBrowser, ALongTextArrivesWholeAndInItsOrder) {
    Listener listener;
    Browser browser(
        page(R"(on("news", (data) => call("echo", [data.length, new Set(data).size])); call("ready");)"));
    Tests::waitUntil([&] { return listener.heard("ready {}"); });
    // The euro sign takes three bytes in UTF-8, so the text has 900,000 bytes but 300,000
    // characters in the page. A set of size 1 proves that no character was split on the way.
    std::string text;
    for (int i = 0; i < 300'000; ++i)
        text += "€";
    // In the first round ready {} is the line already heard. In the second the list is cleared and
    // the page reloads after the events are sent, so both must wait for the new page and keep
    // their order. The word short gives [5,5] for five different letters.
    const std::vector<std::string> expected{"ready {}", "echo [300000,1]", "echo [5,5]"};
    for (const bool reloads : {false, true}) {
        if (reloads)
            listener.said.clear();
        browser->sendJavascriptEvent("news", '"' + text + '"');
        browser->sendJavascriptEvent("news", R"("short")");
        if (reloads)
            browser.browser->reload();
        Tests::waitUntil([&] { return listener.said.size() == expected.size(); });
        EXPECT_EQ(listener.said, expected);
    }
}

TEST(WebBrowser, APageMayCloseItselfAndHearsNothingAfterwards) {
    Listener listener;
    Browser browser(page(R"(on("news", () => call("late")); call("close");)"));
    // Sends an event and destroys the browser while the page's own message is still being handled.
    // The pause below gives a stray late message time to arrive.
    listener.action = [&](const std::string& message) {
        if (message != "close")
            return;
        browser->sendJavascriptEvent("news", "{}");
        browser.browser.reset();
    };
    Tests::waitUntil([&] { return !browser.browser; });
    Ks::waitFor([] { return false; }, 300);
    EXPECT_FALSE(listener.heard("late {}"));
}

TEST(WebBrowser, APageMayBeClosedOrReplacedWhileItConnects) {
    struct Observer : Ku::IWebBrowserObserver {
        void titleChanged(const Ks::IString& text) override { title = text; }
        Ks::IString title;
    } observer;
    // The page sets its title, stays busy for 100 ms and then opens its channel, which leaves the
    // test time to step in between.
    const Ks::IString busy = pageOf(
        "<title>Busy</title><script>for (const end = Date.now() + 100; Date.now() < end;);"
        "new QWebChannel(qt.webChannelTransport)</script>");
    Browser browser(busy);
    browser.browser->subscribe(&observer);
    Tests::waitUntil([&] { return observer.title == L"Busy"; });
    // This address isn't listed, so the new page must not inherit the channel of the old one: its
    // title becomes closed.
    browser.browser->load(pageOf(showsChannel));
    Tests::waitUntil([&] { return observer.title == L"closed"; });
    browser.browser->load(busy);
    Tests::waitUntil([&] { return observer.title == L"Busy"; });
    // During an event, as in the application, since the page then lives until the event is over.
    QTimer::singleShot(0, [&] {
        // The nested pause outlasts the 100 ms of the busy page. Clearing the title afterwards
        // tells the outer wait that this point was reached.
        browser.browser.reset();
        Ks::waitFor([] { return false; }, 300);
        observer.title.clear();
    });
    Tests::waitUntil([&] { return observer.title.empty(); });
}

TEST(WebBrowser, OnlyListedPagesGetTheScriptObject) {
    Listener listener;
    Browser stranger(pageOf(showsChannel), false);
    Tests::waitUntil([&] { return stranger.browser->loaded(); });
    struct Collector : Ku::IWebBrowserDataCollector {
        void onGetHtmlContent(const Ks::HString& key, const Ks::IString& text) override {
            EXPECT_EQ(key, "TestPage");
            html = text;
        }
        Ks::IString html;
    } collector;
    stranger.browser->toHtml(&collector);
    Tests::waitUntil([&] { return !collector.html.empty(); });
    EXPECT_NE(collector.html.find(L"<title>closed"), Ks::IString::npos);
    EXPECT_EQ(stranger.browser->jsObject(), nullptr);
    EXPECT_TRUE(listener.said.empty());

    auto* list = Ku::FrameworkJavaScriptHandler::get();
    list->addAllowListedPageUrl(L"http://127.0.0.1:8080/pages/home/index.html?x=1");
    EXPECT_TRUE(list->isAllowed(QUrl("http://127.0.0.1:8080/pages/home/other.html")));
    // Listing a page admits its folder. These differ from it in turn by port, scheme, a folder
    // that merely begins with home, a path that leaves the folder through .., a longer host name,
    // or by having no host.
    for (const char* url :
         {"http://127.0.0.1:8081/pages/home/index.html", "https://127.0.0.1:8080/pages/home/",
          "http://127.0.0.1:8080/pages/homes/index.html", "http://127.0.0.1:8080/pages/home/../x/",
          "http://127.0.0.1.example.com:8080/pages/home/", "data:text/html,x", "about:blank"})
        EXPECT_FALSE(list->isAllowed(QUrl(url))) << url;
}

TEST(WebBrowser, LinksAreOfferedToTheObserverAndNothingElseOpens) {
    struct Observer : Ku::IWebBrowserObserver {
        bool linkClicked(const Ks::IString& url) override {
            link = url;
            return true;
        }
        Ks::IString link;
    } observer;
    Listener listener;
    std::vector<std::string> opened;
    // Stands in for the system's opener, so no program is started. It refers to the local vector
    // opened and is therefore replaced by an empty one at the end.
    Ks::OS::opener([&](const std::string& address) {
        opened.push_back(address);
        return true;
    });
    Browser browser(page("on('click', () => document.getElementById('link').click());"));
    browser.browser->subscribe(&observer);
    browser->sendJavascriptEvent("click", "");
    Tests::waitUntil([&] { return !observer.link.empty(); });
    EXPECT_EQ(observer.link, L"https://example.com/a");

    EXPECT_TRUE(Ks::OS::platformShellOpen(L"mailto:a@example.com"));
    EXPECT_FALSE(Ks::OS::platformShellOpen(L"file:///etc/passwd"));
    EXPECT_FALSE(Ks::OS::platformShellOpen(L"--help"));
    EXPECT_THAT(opened, testing::ElementsAre("mailto:a@example.com"));
    Ks::OS::opener({});
}

TEST(WebBrowser, APageWithoutATitleIsNotNamedByItsAddressWhichCanHaveAKey) {
    struct Observer : Ku::IWebBrowserObserver {
        void titleChanged(const Ks::IString& title) override { titles.insert(title); }
        std::set<Ks::IString> titles;
    } observer;
    Ku::SingleTabBrowser browser(nullptr);
    browser.subscribe(&observer);
    auto& service = *Ks::ServiceServer::get();
    for (const auto& [path, title] : {std::pair("/api/hubs?pass=sesame", L""),
                                      {"/pages/sharing/simple_sharing_public_link_rel.html", L"Share"}}) {
        browser.load(Ks::ToIString(service.signedAddress(service.address() + path)));
        Tests::waitUntil([&] { return observer.titles.contains(title); });
    }
    // A set is sorted, so the empty title comes first. A title made from an address would be a
    // further element and fail the test.
    EXPECT_THAT(observer.titles, testing::ElementsAre(L"", L"Share"));
    browser.unsubscribe(&observer);
}

TEST(WebBrowser, TabsAnswerByTheirId) {
    Listener listener;
    Ku::WebBrowserSettings settings(testPage());
    const auto url = page("on('news', () => call('news')); call('ready')");
    Ku::FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(url);
    Ku::MultiTabBrowser browser;
    const auto first = browser.load(url, &settings), second = browser.createTab(url, &settings);
    EXPECT_EQ(browser.currentTabId(), first);
    Tests::waitUntil([&] { return listener.said.size() == 2; });
    browser.jsObject(second)->sendJavascriptEvent("news", "{}");
    Tests::waitUntil([&] { return listener.heard("news {}"); });
    browser.closeTab(first);
    EXPECT_EQ(browser.jsObject(first), nullptr);
    // 0 means that no tab was made, and the current tab must stay as it was although the third
    // argument is true.
    EXPECT_EQ(browser.createTab(L"http://[", &settings, true), 0u)
        << "an invalid address must not open a tab";
    EXPECT_EQ(browser.currentTabId(), second);
}
