/*
 * Loads real pages into the web controller and checks the traffic between page and client in both
 * directions. Each test writes a small page whose script calls the client over the bridge. The
 * controller under test records the calls that its base class doesn't handle, and the tests wait
 * for such records to know how far the page has come. Events travel the other way, also from
 * worker threads and while the page is loading. The last tests cover the window around the page:
 * its position, its movement with the main window and its closing.
 */
#include "UI/Commands/CDE/CDEWebController.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/CDE/CDEDataCollector.h"

#include <QtGui/QMouseEvent>
#include <QtWidgets/QApplication>

using namespace Ku;
using testing::Contains;

namespace {

/// Writes a page that uses the bridge, and returns its address.
Ks::IString page(const std::string& script) {
    // The bridge is copied next to the page, because the script imports it by a relative path.
    const auto folder = Tests::newFolder();
    std::filesystem::copy(Tests::sourceFolder() / "Pages/common", folder / "common");
    // A module script may use await outside of functions, which the tests' scripts rely on. The
    // check is an EXPECT, as ASSERT can't be used in a function that returns a value.
    EXPECT_TRUE(Ks::FileUtil::writeFile(folder / "page.html",
                                        "<!doctype html><div>Text of the page</div><script type=module>"
                                        "import {call, on} from './common/bridge.js';" +
                                            script + "</script>")
                    .isOk());
    return QUrl::fromLocalFile(QString::fromStdString((folder / "page.html").string()))
        .toString()
        .toStdWString();
}

struct Component : CDEComponentDef {
    explicit Component(const Ks::IString& url) : CDEComponentDef(L"tested-page") { initialUrl = url; }
    void onInitConfig() override {
        pageBaseUrl(initialUrl, true);
        setConfig("reuseBrowser", true);
    }
    Ks::IString initialUrl;
};

class Controller : public CDEWebController {
public:
    explicit Controller(CDEComponentDef* definition)
        : CDEWebController(definition, Ks::UniqueString::find("TestedPage")) {}
    QTCDEWebViewer* viewer() const { return viewer_.get(); }
    bool heard(const std::string& text) const {
        return std::find(said.begin(), said.end(), text) != said.end();
    }
    std::vector<std::string> said;

protected:
    // The base class goes first, so only messages it leaves alone are recorded, as name, blank and
    // arguments: call("ready") becomes "ready {}". The answer is itself JSON, hence the quotes
    // inside the string. "unknown" is turned down to show what a page gets when nobody handles its
    // call.
    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* page) override {
        if (CDEWebController::handle(message, arguments, answer, page))
            return true;
        if (message == "unknown")
            return false;
        said.push_back(message + " " + arguments);
        answer = "\"heard\"";
        return true;
    }
    void onGetInputData(const Ks::JSONNode& json) override { json["input"] = getInput(); }
    QTCDEWebViewer* createWebViewer() override {
        auto* viewer = QTCDEWebViewer::createViewer(this, L"A page");
        viewer->createDialog();
        return viewer;
    }
};

void signIn() {
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
    Ks::BaseAuth::globalInstance()->login(false);
    ASSERT_TRUE(Ks::BaseAuth::isGlobalInstanceAuthenticated());
}

}  // namespace

// The page reports each answer back through "told", which lands in the controller's records. It
// awaits closeCDEUI before it says "closed", so that record shows that the earlier requests were
// answered and that the script runs on after the dialog is hidden.
TEST(CDEWebController, AnswersWhatEveryPageMayAsk) {
    Ks::Test::TestMgr::get()->testing(true);
    Component component(page(R"(
        const say = (name, answer) => call("told", { name, answer });
        say("config", (await call("getCDEConfig")).inputData);
        say("strings", await call("getLocalizeStrings"));
        say("units", (await call("GetUiUnitDisplaySettings")).isDecimalPointFullStop);
        say("bad", (await call("sendNotification", "[]")).statusType);
        await call("sendNotification", { level: "warning", subject: "<b>Late</b>", message: "Hurry" });
        await call("sendAnalyticsReport", { commandName: "Open", attributes: { fast: true } });
        await call("applog", { level: "error", text: "Bearer secret" });
        say("own", await call("mine"));
        say("unknown", await call("unknown"));
        await call("CDEITTestFinished", "passed");
        await call("CDEDataLoadFinished");
        await call("closeCDEUI");
        say("closed");)"));
    Controller controller(&component);
    // Set before the page loads, because its script asks for the input right away.
    controller.setInput("given");
    Tests::LoggedLines log;
    EXPECT_TRUE(controller.showDialog(true));
    EXPECT_TRUE(controller.isDialogVisible());
    Tests::waitUntil([&] { return controller.heard(R"(told {"name":"closed"})"); });

    for (const char* expected :
         {R"(told {"name":"config","answer":{"input":"given"}})", R"(told {"name":"strings","answer":""})",
          R"(told {"name":"units","answer":true})", R"(told {"name":"bad","answer":"eError"})",
          R"(told {"name":"own","answer":"heard"})", R"(told {"name":"unknown","answer":""})"})
        EXPECT_THAT(controller.said, Contains(expected));
    EXPECT_FALSE(controller.isDialogVisible());
    EXPECT_EQ(CDEDataCollector::get()->getInterfaceTestResult(L"tested-page"), "passed");
    // The text of the page arrives later than the call that announces it, so it has to be waited
    // for.
    Tests::waitUntil([] { return !CDEDataCollector::get()->getLoadedHtmlContents(L"tested-page").empty(); });
    EXPECT_EQ(CDEDataCollector::get()->getParsedLoadedHtmlContents(L"tested-page"),
              std::vector<Ks::IString>{L"Text of the page"});
    // The page has sent two notifications, but "[]" was answered with an error and must not leave
    // an alert. The other one keeps its subject unchanged, tags included.
    const Ks::Status alerts = AlertMessage::alertsToStatus(nullptr);
    ASSERT_EQ(alerts.codes().size(), 1u);
    EXPECT_EQ(alerts.codes()[0].message(), L"<b>Late</b>");
    AlertMessage::clearAllAlerts(nullptr);
    // The applog text "Bearer secret" must be in the log in masked form only.
    EXPECT_NE(log.lines().find("Bearer ****"), std::string::npos);
    EXPECT_EQ(log.lines().find("secret"), std::string::npos);
}

TEST(CDEWebController, EventsReachThePageFromAnyThreadAndNeverAClosedOne) {
    signIn();
    // The page sends each event back under its own name, so an event that has reached it appears
    // in the controller's records.
    Component component(page(R"(
        for (const event of ["news", "CDERefresh", "UpdateUiTheme"]) on(event, (data) => call(event, data));
        call("ready");)"));
    Controller controller(&component);
    EXPECT_TRUE(controller.showDialog(false));
    EXPECT_FALSE(controller.isDialogVisible());
    // Sends an event before the page has connected.
    std::thread([&] { controller.sendEventToCDEApp("news", R"({"from":"worker"})"); }).join();
    Tests::waitUntil([&] { return controller.heard(R"(news {"from":"worker"})"); });

    // Sends events while the page is loading again.
    controller.webBrowser()->reload();
    // The thread is joined before the main thread returns to its event loop, so the 20 events are
    // sent before the reload can finish. None may get lost. Number 19 is sent last, so the others
    // are looked up once it has arrived.
    std::thread([&] {
        for (int i = 0; i < 20; ++i)
            controller.sendEventToCDEApp("news", std::to_string(i));
    }).join();
    Tests::waitUntil([&] { return controller.heard("news 19"); });
    for (int i = 0; i < 20; ++i)
        EXPECT_TRUE(controller.heard("news " + std::to_string(i))) << i;

    EXPECT_FALSE(controller.showDialog(true)) << "the existing page must be used, and not loaded again";
    Tests::waitUntil([&] { return controller.heard("CDERefresh {}"); });
    auto& theme = Ks::BootstrapOptionGroup::get()->theme;
    theme(L"loomis-dark-gray");
    Tests::waitUntil([&] { return controller.heard(R"(UpdateUiTheme {"ThemeName":"loomis-dark-gray"})"); });
    theme.reset();

    // Events that are still queued are dropped when the page is closed or the user signs out.
    auto ended = std::make_unique<Controller>(&component);
    ended->showDialog(false);
    std::thread([&] { ended->sendEventToCDEApp("news", "\"late\""); }).join();
    // The controller goes away before the event loop runs again, while its event is still waiting.
    ended.reset();
    std::thread([&] { controller.sendEventToCDEApp("news", "\"signed out\""); }).join();
    Ks::BaseAuth::globalInstance()->logOut();
    // This event serves as a marker. It is sent after the dropped ones, so once it has arrived
    // they would have arrived too, and their absence means something. It also shows that events
    // sent after the sign-out get through.
    controller.sendEventToCDEApp("news", "\"last\"");
    Tests::waitUntil([&] { return controller.heard("news last"); });
    EXPECT_FALSE(controller.heard("news late"));
    EXPECT_FALSE(controller.heard("news signed out"));
}

TEST(CDEWebController, AScriptReportsOnTheConsole) {
    Component component(page("call('ready')"));
    Controller controller(&component);
    controller.showDialog(false);
    Tests::waitUntil([&] { return controller.heard("ready {}"); });
    using Outcome = std::pair<JSAutomationStatus, Ks::IString>;
    // The outcome is read from what the script writes to the console: the finishing line means
    // success, and an error line with the same prefix means failure, with its text as the message.
    EXPECT_EQ(
        controller.runJSAutomation(L"console.info('CDE Properties Automation started, finished')", 5000),
        Outcome(JSAutomationStatus::finished, L""));
    EXPECT_EQ(controller.runJSAutomation(L"console.error('CDE Properties Automation: no Name')", 5000),
              Outcome(JSAutomationStatus::failed, L"CDE Properties Automation: no Name"));
    // This script writes nothing, so the 100 ms run out and that counts as a failure.
    EXPECT_EQ(controller.runJSAutomation(L"0", 100),
              Outcome(JSAutomationStatus::failed, L"Automation failed because of time out."));
}

struct SmallWindow : Controller {
    SmallWindow(CDEComponentDef* component, QTCDEWebViewerStyle style)
        : Controller(component), style(style) {}
    // Style, offsets and size are set before the dialog is created. The page measures 300 by 200,
    // which the positions in the tests below depend on.
    QTCDEWebViewer* createWebViewer() override {
        auto* viewer = QTCDEWebViewer::createViewer(this, L"Teams");
        viewer->viewerStyle(style);
        viewer->positionOffsets({200, 200});
        viewer->setCDEDialogSize(300, 200);
        viewer->createDialog();
        return viewer;
    }
    // The event is built before the move, while pos() still gives the old place. It is sent by
    // hand because Qt holds back the move event of a hidden window until that is shown.
    void moveMainWindow(QPoint to) {
        QWidget* const window = viewer()->parentWidget();
        QMoveEvent moved(to, window->pos());
        window->move(to);
        QApplication::sendEvent(window, &moved);
    }
    const QTCDEWebViewerStyle style;
};

TEST(QTCDEWebViewer, ADialogStaysInTheMiddleOfTheMainWindowAndOnTheScreen) {
    Component component(page("call('ready')"));
    SmallWindow controller(&component, QTCDEWebViewerStyle::dialog);
    controller.showDialog(true);
    QTCDEWebViewer& viewer = *controller.viewer();
    // The window is 100 wider and 100 higher than the page, so the centred page starts 50 to the
    // right of the window's corner and 50 below it: for (30, 20) that is (80, 70).
    viewer.parentWidget()->resize(400, 300);
    for (const QPoint place : {QPoint(30, 20), QPoint(90, 60)}) {
        controller.moveMainWindow(place);
        EXPECT_EQ(viewer.geometry().center(), viewer.parentWidget()->geometry().center());
    }
    // Centred, the page would start at x = -250, left of the screen. It must stop at the edge of
    // the usable area instead.
    controller.moveMainWindow({-300, 0});
    EXPECT_EQ(viewer.x(), viewer.screen()->availableGeometry().x());
    controller.moveMainWindow({});  // other tests use the same window
}

TEST(QTCDEWebViewer, DropsDownAndClosesWhenTheUserGoesOn) {
    Component component(page("call('ready')"));
    SmallWindow controller(&component, QTCDEWebViewerStyle::dropDown);
    // The press goes to an unrelated widget, so the page has to notice clicks anywhere in the
    // application and judge them by their position on the screen.
    const auto press = [](QPoint position) {
        QWidget somewhere;
        QMouseEvent event(QEvent::MouseButtonPress, position, position, Qt::LeftButton, Qt::LeftButton, {});
        QApplication::sendEvent(&somewhere, &event);
    };
    controller.showDialog(true);
    const QWidget* const window = controller.viewer()->parentWidget();
    EXPECT_EQ(controller.viewer()->pos(), window->mapToGlobal(QPoint(200, 200)));
    // Without a window frame, the page now covers x from 230 to 529 and y from 220 to 419. So
    // (250, 250) lies inside, (250, 180) is 40 above its upper edge, where the button is, and (50,
    // 50) is away from both.
    controller.moveMainWindow({30, 20});
    EXPECT_EQ(controller.viewer()->pos(), window->mapToGlobal(QPoint(200, 200)))
        << "the page must move with the main window";
    press({250, 250});
    press({250, 180});
    EXPECT_TRUE(controller.isDialogVisible())
        << "a click inside the page, or on the button that has opened it, must not close it";
    press({50, 50});
    EXPECT_FALSE(controller.isDialogVisible());

    // The same controller shows its page again after a click has closed it, this time to be closed
    // with Escape.
    controller.showDialog(true);
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, {});
    QApplication::sendEvent(controller.viewer(), &escape);
    EXPECT_FALSE(controller.isDialogVisible());
}
