/*
 * Drives a new user's start with the program through its real windows: the setup form, the
 * introduction, the learning panel, the choice of a kind of design, the home tab and the surveys.
 * Most steps follow one path: a text command opens a window, inModal finds it by object name, and
 * a PageDriver operates the web page inside it. The outcome is then read from the option groups,
 * the open design, the log or a JSON state file. Scripted answers suppress the form for new users,
 * so a test that plays a user must call letAPersonIn first. A restart is imitated by comeBack,
 * which makes the manager read its stored state again.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/QTProductTutorial.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Documents/New/NewDocumentHandler.h"
#include "UI/Commands/Documents/New/QTDocumentTypeSelectorDialog.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/FirstLaunch/OrientExperience.h"
#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include <QtCore/QPointer>
#include <QtCore/QTimer>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QComboBox>

using namespace Ks;
using namespace Ku;
using Commands::HomeTabSelectionUtility;
using testing::HasSubstr;
using Tests::PageDriver;
using Tests::run;
using Tests::waitUntil;

namespace {

class FirstLaunch : public Tests::OpenWindow, protected Tests::SignedIn {
protected:
    FirstLaunch() { settle(); }
    // Restores scripted answers here and not in the tests, so it also happens when an ASSERT
    // leaves a test body early.
    ~FirstLaunch() override { ScriptedAnswers::get()->automated(true); }

    static void settle() {
        // The condition is never true, so this runs to its time limit. It suits checks that
        // something does not appear, where there is no event to wait for.
        waitFor([] { return false; }, 300);
    }
    static void letAPersonIn() { ScriptedAnswers::get()->automated(false); }

    // Gives the first visible top-level window with this object name. A window of another type
    // than Window yields null through the dynamic_cast, just like a window that isn't open.
    template <class Window = QDialog>
    static Window* openWindow(const char* name) {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (window->isVisible() && window->objectName() == name)
                return dynamic_cast<Window*>(window);
        }
        return nullptr;
    }
    // The setup form, the introduction and the surveys share this object name, so a test has to
    // tell them apart by title or page content.
    static QTCDEWebViewer* viewer() { return openWindow<QTCDEWebViewer>("CDEViewer"); }

    /// Calls `start`, which opens a modal window, and then `use`, which has to close it.
    static void inModal(const char* name, const std::function<void()>& start,
                        const std::function<void()>& use) {
        // A modal window can keep `start` in a nested event loop until it closes, so `use` has to
        // run from a timer that this loop serves. The callback captures these locals by reference;
        // the final wait keeps them alive until it has finished, even if `start` returns at once.
        bool done = false;
        QTimer timer;
        timer.callOnTimeout([&] {
            // Closing may delete the dialog. The QPointer then turns null, which is why the code
            // below tests it before each access.
            const QPointer<QDialog> window = openWindow(name);
            if (!window)
                return;
            // Stopped before `use`, because waits inside `use` process events and another tick
            // would enter this callback again while the window is still open.
            timer.stop();
            EXPECT_EQ(DialogScript::get()->current(), window);
            use();
            // If `use` leaves the window open, done(0) closes it after the wait, so that `start`
            // can return and the test can go on.
            waitUntil([&] { return !window || !window->isVisible(); });
            if (window && window->isVisible())
                window->done(0);
            done = true;
        });
        // Started before `start`, which may not return until the callback has closed the window.
        timer.start(20);
        start();
        waitUntil([&] { return done; });
    }

    // Setting a value from a script raises no change event, so one is dispatched by hand, bubbling
    // to reach listeners on parent elements. The comma expression ends with e.value, which expect
    // compares with the value asked for, so a choice that the element didn't take is noticed. The
    // value goes between single quotes and must not contain one.
    static void choose(const PageDriver& page, const std::string& name, const std::string& value) {
        page.expect("((e) => (e.value = '" + value +
                        "', e.dispatchEvent(new Event('change', {bubbles: true})), e.value))(find('[name=" +
                        name + "]'))",
                    value);
    }
    /// Presses a button that closes the page. The page can't answer afterwards.
    static void leaveWith(const PageDriver& page, const std::string& text) {
        page.see("button", text);
        // The text must equal the button's whole textContent, spaces included. PageDriver::literal
        // does the quoting, which matters for texts with an apostrophe such as "Don't Ask Again".
        viewer()->getWebBrowser()->injectScript(
            ToIString("[...document.querySelectorAll('button')].find((e) => e.textContent === " +
                      PageDriver::literal(text) + ").click()"));
    }

    // Returns a copy, because the list it searches is local. Empty means that no notification has
    // this id.
    static std::optional<NotificationInfo> notice(const IString& id) {
        const auto all = NotificationStore::get()->getNotifications();
        const auto found = std::ranges::find(all, id, &NotificationInfo::id);
        return found != all.end() ? std::optional(*found) : std::nullopt;
    }
    static IString unitOf(const Document* design) {
        return CommonData::CommonDataAssetSettings::of(design->activeAsset())->activeUnitSystem();
    }
    // The path contains the user's folder id, so the state belongs to one user. The file need not
    // exist: several tests take its absence as proof that nothing was stored.
    static std::filesystem::path stateFile() {
        return PathInfo::userDataDirectoryLocal() / OptionMgr::get()->userFolderId() /
               "FirstLaunchState.json";
    }
    /// Makes the manager read the stored state again, as after a new sign-in.
    static void comeBack() {
        // Other listeners react to this event too: in StartsAtHomeOrInADesignAsPreferred it also
        // closes the open selector for kinds of design.
        AuthenticationEvent event(L"");
        PulsaroEventSource::get()->fireLoggedOut(event);
    }

    FirstLaunchMgr* const manager = FirstLaunchMgr::get();
    GeneralOptionGroup* const options = GeneralOptionGroup::get();
};

}  // namespace

TEST_F(FirstLaunch, ANewUserMeetsOneThingAtATimeAndEachAnswerTakesEffect) {
    EXPECT_FALSE(viewer()) << "scripts must not get the form for new users";
    // With this flag, the guide would be shown instead of Quick Setup.
    run(L"Service.Flag common-veltra-guide false");
    letAPersonIn();
    comeBack();
    inModal(
        "CDEViewer", [] { run(L"Test.LaunchZeroDocFlow"); },
        [] {
            const PageDriver page(viewer()->getWebBrowser());
            // The answers are checked one by one below: the label sets userIntent to eDrawing, the
            // type preselects entry 1 of the new document kinds, the experience sets the mouse
            // mode to solid, and the units arrive in the first design.
            page.click("label", "2D technical drawings.");
            choose(page, "type", "Assembly Design");
            choose(page, "units", "in");
            choose(page, "experience", "CADExperienceSolidWorks");
            page.see(".mouse", "Ctrl + middle button");
            leaveWith(page, "Get started");
        });
    EXPECT_EQ(options->userIntent(), GeneralOptionGroup::eDrawing);
    EXPECT_EQ(UIBaseOptionGroup::get()->mouseNavigationMode(), UIBaseOptionGroup::solid);
    EXPECT_TRUE(NewDocumentHandler::getInstance()->infos().at(1)->preselected());

    // Simulates a restart of the program before the first design was opened.
    comeBack();
    // The state was just read again, so this shows that finishing the form was stored and not
    // merely remembered in memory.
    EXPECT_FALSE(manager->shouldLaunchPersonalization());
    inModal(
        "CDEViewer", [] { run(L"KuCommands.NewDocumentCmd"); },
        [] {
            const PageDriver page(viewer()->getWebBrowser());
            page.see("li", "Orbit: middle button");
            waitUntil([] { return viewer()->windowTitle() == "Welcome to the Design workspace"; });
            // The learning panel has to wait until the introduction is closed; the wait after
            // inModal then expects it.
            EXPECT_FALSE(QTProductTutorial::LearningPanelVisible());
            leaveWith(page, "Get Started");
        });
    EXPECT_EQ(unitOf(shown()), L"in");
    // Applying the preferred units must not count as an edit, or an untouched design would already
    // be modified.
    EXPECT_FALSE(shown()->isDirty());
    waitUntil(QTProductTutorial::LearningPanelVisible);

    // A second new design must bring back neither the introduction nor the panel that was just
    // hidden.
    run(L"Commands.Start HideLearningPaletteCommand");
    run(L"KuCommands.NewDocumentCmd");
    settle();
    EXPECT_FALSE(viewer());
    EXPECT_FALSE(QTProductTutorial::LearningPanelVisible());
    comeBack();
    EXPECT_FALSE(manager->shouldLaunchPersonalization());
    EXPECT_FALSE(UIApplication::firstLaunch());
}

TEST_F(FirstLaunch, AnIntroductionThatCouldNotComeIsDueAtTheNextStart) {
    run(L"KuCommands.WorkOffline 1");
    letAPersonIn();
    // Two rounds, because the second one shows that the first did not use up the introduction:
    // firstLaunch must still be true after another start.
    for (int start = 0; start < 2; ++start) {
        comeBack();
        // The result is deliberately left unchecked here; what matters is that firstLaunch still
        // holds after the manager has made its decision.
        manager->shouldLaunchPersonalization();
        EXPECT_TRUE(UIApplication::firstLaunch());
        newDesign(L"Plate");
        settle();
        EXPECT_FALSE(viewer() || QTProductTutorial::LearningPanelVisible());
        // Opening and closing the panel by hand must not count as having had the introduction,
        // which the next round checks.
        QTProductTutorial::ShowLearningPanel();
        QTProductTutorial::HideLearningPanel();
    }
    ScriptedAnswers::get()->automated(true);
    run(L"KuCommands.WorkOffline 0");
}

TEST_F(FirstLaunch, WhoIsAskedAndWhoNeverAgain) {
    letAPersonIn();
    inModal(
        "CDEViewer", [] { run(L"Debug.IntentSelectorDialog /on"); }, [] { viewer()->close(); });
    // The form was closed without an answer, yet it counts as shown.
    EXPECT_TRUE(readJSONFile(stateFile())["IntentSelectorDialog"]["shown"].asBool());
    manager->resetAndSaveDialogState();
    EXPECT_FALSE(readJSONFile(stateFile())["IntentSelectorDialog"]["shown"].asBool());
    // The first two rows mark the limit: 1752994800000 is still due, while 1752994799999 is
    // refused and stored as completed. In the third row madeHub makes even "1" due. Without a
    // creation time the form isn't due, but nothing is closed, so the question stays open for a
    // later start. A truncated file is logged and treated like an empty state. In the last two
    // rows the stored state wins although madeHub is true.
    const struct {
        // `state` is written to the state file as it stands, and `created` is handed to the
        // browser as the user's start date.
        const char *state, *created;
        // `due` is the expected decision; `closed` is the `completed` value expected in the file
        // afterwards.
        bool madeHub, due, closed;
        const char* logged;
    } cases[] = {
        {"{}", "1752994800000", false, true, false, "Eligibility condition met"},
        {"{}", "1752994799999", false, false, true, "makes them ineligible"},
        {"{}", "1", true, true, false, "Eligibility condition met"},
        {"{}", "", false, false, false, "Unable to determine user creation time."},
        {"{\"Personaliz", "1752994800000", false, true, false, "FirstLaunchState.json"},
        {R"({"IntentSelectorDialog":{"shown":true}})", "", true, false, true, "original intent selector"},
        {R"({"PersonalizationDialog":{"completed":true}})", "", true, false, true, "already completed"},
    };
    std::filesystem::create_directories(stateFile().parent_path());
    for (const auto& each : cases) {
        // The pointer difference is the row's index from zero, so a failure in the row with the
        // truncated file reports 4.
        SCOPED_TRACE(&each - cases);
        // Without this the manager could answer from the previous row's state. The file and both
        // user facts are then set before it is asked.
        comeBack();
        FileUtil::writeFile(stateFile(), each.state);
        CloudBrowser::Browser::get()->startDateEstimate(each.created);
        Scene::GraphicsOptionGroup::get()->firstTimeUser(each.madeHub);
        const Tests::LoggedLines log;
        EXPECT_EQ(manager->shouldLaunchPersonalization(), each.due);
        EXPECT_THAT(log.lines(), HasSubstr(each.logged));
        EXPECT_EQ(readJSONFile(stateFile())["PersonalizationDialog"]["completed"].asBool(), each.closed);
    }
}

TEST_F(FirstLaunch, TheFormRefusesWhatItDoesNotKnow) {
    const auto post = [](const HString& request) {
        HString reply;
        // Calls the handler directly, so requests can be tried that the form's own page need not
        // be able to send.
        PersonalizationWebController::get()->handle("personalizeScreenCommand", request, reply, nullptr);
        return JSONNode(reply);
    };
    // An opened request without its last brace. What is appended must supply the data and one more
    // brace: in the units case the three closing braces end the preferences, the data and the
    // request.
    const HString submit = R"({"type":"POST_PERSONALIZATION_DATA","data":)";
    // A `type` that isn't a string counts as missing, while an unknown string is repeated in the
    // error.
    const std::pair<HString, const char*> refused[] = {
        {"[1]", "Invalid request payload"},
        {R"({"type":1})", "Missing params in request payload"},
        {R"({"type":"post_close_dialog"})", "Invalid type in request payload: post_close_dialog"},
        {R"({"type":"POST_CHANGE_INTENT","data":{"intentSelectionData":{"intentId":2}}})",
         "Missing params in request payload"},
        {submit + R"({"documentPreferenceData":{"units":"mil"}}})", "Invalid units"},
        {submit + R"({"mousePresetData":{"mousePreset":"solidworks"}}})", "Invalid mouse preset"},
    };
    for (const auto& [request, error] : refused)
        EXPECT_EQ(post(request)["error"].asHString(), error) << request;
    // A refused request must not leave any state behind, or the form could be taken as answered.
    EXPECT_FALSE(std::filesystem::exists(stateFile()));

    const Document* const design = newDesign(L"Open");
    // Valid units are accepted together with a kind of design that isn't installed. The units must
    // reach the design that is already open.
    EXPECT_TRUE(
        post(submit +
             R"({"documentPreferenceData":{"units":"ft","defaultDocument":{"type":"Electronics Design"}}}})")
            ["success"]
                .asBool());
    waitUntil([&] { return unitOf(design) == L"ft"; });
    run(L"KuCommands.NewDocumentCmd");
    EXPECT_NE(shown(), design) << "a kind that isn't installed must give a new ordinary design";
}

TEST_F(FirstLaunch, APageThatIsClosedOrMissingLocksNobodyOut) {
    run(L"Debug.IntentSelectorDialog /on");
    waitUntil(viewer);
    run(L"Test.PersonalizationCancel");
    // Cancelling has to release the browser too, not just hide the window, before the form is
    // opened again.
    waitUntil([] { return !PersonalizationWebController::get()->getWebBrowser(); });

    letAPersonIn();
    inModal(
        "CDEViewer", [] { run(L"Debug.PersonalizationDialog /on"); }, [] { viewer()->close(); });
    auto* const page = PersonalizationWebController::get()->cdeDef();
    const IString address = page->pageBaseUrl();
    // Points the form at a page that doesn't exist. The empty `use` below does nothing to the
    // window, so inModal waits for it to go by itself before closing it.
    page->pageBaseUrl(L"file:///nowhere/index.html", true);
    inModal(
        "CDEViewer", [] { run(L"Debug.PersonalizationDialog /on"); }, [] {});
    // The page definition comes from the shared controller, so the real address is put back.
    page->pageBaseUrl(address, false);
    EXPECT_FALSE(std::filesystem::exists(stateFile()));
}

TEST_F(FirstLaunch, AScriptUsesAPageWhileItsProgressIsShown) {
    // Lives until the end of the test, so the page is opened and cancelled while the script is
    // still running.
    const LongWork::Script script("steps.txt");
    waitUntil([] { return LongWork::takesInput(); });
    run(L"Debug.IntentSelectorDialog /on");
    waitUntil(viewer);
    EXPECT_TRUE(viewer());
    run(L"Test.PersonalizationCancel");
    waitUntil([] { return !viewer(); });
    EXPECT_FALSE(viewer());
}

TEST_F(FirstLaunch, TheWindowCanBeClosedWhileTheFormIsOpen) {
    letAPersonIn();
    inModal(
        "CDEViewer", [] { run(L"Debug.PersonalizationDialog /on"); },
        [] {
            EXPECT_FALSE(QApplication::activeModalWidget())
                << "a modal window would prevent the user from closing the main window";
            Ku::Utility::UI::topLevelWidget()->close();
            waitUntil([] { return Application::get()->isExiting(); });
            // The exit has begun but the form is still open. Closing it lets inModal finish.
            viewer()->close();
        });
    EXPECT_FALSE(std::filesystem::exists(stateFile()))
        << "the unfinished form must be shown again at the next start";
}

TEST_F(FirstLaunch, StartsAtHomeOrInADesignAsPreferred) {
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabShown());
    EXPECT_EQ(documents->documents(), 0);

    // The value 1 asks for a start in a design; the last check of this test expects 0, the home
    // tab.
    options->defaultVeltraStartup(1);
    EXPECT_FALSE(HomeTabSelectionUtility::isHomeTabDefaultStartupPreviewOptionOpted());
    letAPersonIn();
    inModal(
        "QTDocExperinceSelctor", [] { run(L"Test.LaunchZeroDocFlow"); },
        [] { QTest::keyClick(openWindow("QTDocExperinceSelctor"), Qt::Key_Return); });
    EXPECT_FALSE(options->notifyPartAssemblyWorkflow());
    QPointer<QDialog> selector;
    // Looks the selector up again on each poll and keeps it in the captured QPointer, which the
    // checks below use and which turns null if the window is deleted.
    const auto isAsked = [&] {
        selector = Ku::Utility::UI::topLevelWidget()->findChild<QTDocumentTypeSelectorDialog*>();
        return selector && selector->isVisible();
    };
    waitUntil(isAsked);
    ASSERT_TRUE(selector && shown());
    EXPECT_FALSE(selector->isModal());
    // The message box is expected to take the active window as its parent, so the selector must be
    // active before the box opens.
    selector->activateWindow();
    waitUntil([&] { return QApplication::activeWindow() == selector; });
    // Starts as dismissed, so that ok can only come from the click.
    int answer = MessageBox::dismissed;
    inModal(
        "messageBox", [&] { answer = MessageBox::information(L"Saved"); },
        [&] {
            EXPECT_EQ(openWindow("messageBox")->parentWidget(), selector);
            QTest::mouseClick(openWindow("messageBox")->findChild<QAbstractButton*>(), Qt::LeftButton);
        });
    EXPECT_EQ(answer, MessageBox::ok) << "a click in a question must answer it";
    ASSERT_TRUE(selector && selector->isVisible());
    comeBack();
    EXPECT_FALSE(selector && selector->isVisible())
        << "the window belongs to the designs of the previous user";

    auto* const kinds = NewDocumentHandler::getInstance();
    // The sign-out closed the first prompt, so it is requested again by hand.
    kinds->setShouldShowNonModalPrompt(true);
    kinds->showNonModalPromptIfNeeded();
    waitUntil(isAsked);
    ASSERT_TRUE(selector);
    // The order matters: pick the kind, tick the box that saves it as the preference, then
    // confirm.
    for (const char* button : {"sheetMetalPartButton", "saveAsPreference", "OkButton"})
        selector->findChild<QAbstractButton*>(button)->click();
    // Sheet metal is stored as the preference partDesign; the difference is found in the version
    // properties of the design. The count of 1 shows that the choice left no second design beside
    // it.
    waitUntil([&] { return options->defaultDocumentType() == GeneralOptionGroup::partDesign; });
    EXPECT_THAT(PartNumbers::versionProperties(*shown()), HasSubstr("sheetMetal"));
    EXPECT_EQ(documents->documents(), 1);

    const IString copy = ToIString(Tests::newFolder() / "Copy.v3d");
    Status status;
    shown()->saveCopyAs(copy, status);
    run(L"Commands.Start CloseAllDocumentsCommand");
    waitUntil([] { return notice(L"FirstTimeZeroDocNotif").has_value(); });
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabShown());
    EXPECT_EQ(documents->documents(), 0);
    EXPECT_EQ(run(L"Debug.ZeroDocNotification /status"), "False");
    // Showing the notice switched this option off. It is turned on again to see whether a design
    // that is closed right after its opening would use it up.
    options->notifyFirstTimeZeroDoc(true);
    documents->open(copy, status)->close();
    settle();
    EXPECT_TRUE(options->notifyFirstTimeZeroDoc()) << "an opening that ended early closes no design";
    newDesign(L"Next");
    EXPECT_FALSE(notice(L"FirstTimeZeroDocNotif")) << "a design is open again";

    FeaturePacks::FeaturePack::enable(HomeTabSelectionUtility::startupPreviewFeature, true);
    EXPECT_EQ(options->defaultVeltraStartup(), 0) << "Start here must make the home tab the start page";
}

TEST_F(FirstLaunch, TheKindsOfDesignAreOfferedOnlyAfterAnotherDialogIsAnswered) {
    const char* const kinds = "QTDocumentTypeSelectorDialog";
    letAPersonIn();
    GeneralOptionGroup::get()->notifyPartAssemblyWorkflow(false);
    QDialog question;
    // Fires while `question` is running, when the selector must not be visible yet. Rejecting
    // `question` is what lets DialogScript::run return.
    QTimer::singleShot(500, &question, [&] {
        QDialog* const early = openWindow(kinds);
        EXPECT_FALSE(early) << "a key for this dialog would answer the other one";
        if (early)
            early->reject();
        question.reject();
    });
    // The command comes before the other dialog, so its request for the selector is already
    // pending when `question` opens.
    CommandContext context = CommandContext::activeContext(CommandContext::shortcut);
    CommandDefinitionMgr::get()->executeCommand(L"NewDocumentCommand", context);
    DialogScript::get()->run(question);
    // Nothing has to be started: the selector comes by itself once the other dialog is gone, so
    // settling is enough.
    inModal(kinds, settle, [&] { openWindow(kinds)->reject(); });
}

TEST_F(FirstLaunch, TheHomeTabComesBeforeTheDesignThatAWindowMayNotBeWithout) {
    run(L"Test.OverrideLaunchParameters HomeAvailable off");
    EXPECT_FALSE(HomeTabSelectionUtility::isHomeTabEnabled())
        << "before the sign-in, the home tab isn't available";
    run(L"Test.OverrideLaunchParameters HomeAvailable on");
    // Parses a one-element array and takes its element to obtain the JSON value false. With this
    // override, the launch must give a design in addition to the home tab.
    Settings::get()->override("switches", "isZeroDocSupported", JSONNode("[false]")[0]);
    run(L"Test.LaunchZeroDocFlow");
    waitUntil([&] { return documents->documents() == 1 && HomeTabSelectionUtility::isHomeTabShown(); });
    EXPECT_EQ(documents->documents(), 1);
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabShown());

    letAPersonIn();
    GeneralOptionGroup::get()->notifyPartAssemblyWorkflow(false);
    const auto closeDesign = [&] { documents->document(0)->close(); };
    // Closing the last design asks for the next one. Cancel leaves no design at all, while
    // accepting, tried afterwards, creates one.
    inModal("QTDocumentTypeSelectorDialog", closeDesign, [] {
        openWindow("QTDocumentTypeSelectorDialog")->findChild<QAbstractButton*>("CancelButton")->click();
    });
    EXPECT_EQ(documents->documents(), 0) << "the user may want to open a design or to quit instead";
    newDesign(L"Next");
    inModal("QTDocumentTypeSelectorDialog", closeDesign,
            [] { openWindow("QTDocumentTypeSelectorDialog")->accept(); });
    EXPECT_EQ(documents->documents(), 1)
        << "the user must be asked for the next design after the last one was closed";
    Settings::get()->removeOverrides();
}

TEST_F(FirstLaunch, OnlyTheHomeTabsOwnFlagLaunchesAgain) {
    run(L"Service.Flag veltra-hometab-uda false");
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabEnabled())
        << "the flag must only take effect at the next sign-in";
    // Resetting the launch parameters makes the changed flag count, so the launch now leads to a
    // design.
    run(L"Test.OverrideLaunchParameters HomeAvailable reset");
    run(L"Test.LaunchZeroDocFlow");
    waitUntil(shown);

    run(L"Service.Flag veltra-hometab-uda true");
    settle();
    EXPECT_TRUE(HomeTabSelectionUtility::isHomeTabShown());
    const Document* const design = newDesign(L"Mine");
    // An unrelated flag must not start the launch again, which would take the user away from the
    // open design.
    run(L"Service.Flag anytime-survey false");
    EXPECT_EQ(shown(), design);
    EXPECT_TRUE(UnitTestMgr::get()->run("FirstLaunch").isOk());
}

TEST_F(FirstLaunch, TheWalkthroughTakesThePlaceOfTheIntroduction) {
    newDesign(L"Plate");
    settle();
    EXPECT_TRUE(OrientExperienceLaunchMgr::shouldLaunchOrientExperience("design"));
    run(L"Service.Flag veltra-walkthrough-automatic true");
    EXPECT_FALSE(OrientExperienceLaunchMgr::shouldLaunchOrientExperience("design"));
    // The flag replaces the introduction for "design" alone; "cam" keeps its own.
    EXPECT_TRUE(OrientExperienceLaunchMgr::shouldLaunchOrientExperience("cam"));

    for (const wchar_t* wrong :
         {L"WalkthroughTest Nothing", L"WalkthroughTest Test xx-XX", L"CurrentEnvTest xx-XX"})
        EXPECT_EQ(TextCommandMgr::get()->executeCommand(IString(L"FirstLaunch.") + wrong).code, 1);
    EXPECT_EQ(run(L"FirstLaunch.WalkthroughTest"), "OK");
}

TEST_F(FirstLaunch, QuickSetupChangesTheUnitsOfTheDesign) {
    EXPECT_FALSE(isOffered(L"LearningPaletteCommand"));
    const Document* const design = newDesign(L"Plate");
    run(L"Commands.Start LearningPaletteCommand");
    settle();
    EXPECT_FALSE(isOffered(L"ShowLearningPaletteCommand"));
    auto* const units = Ku::Utility::UI::topLevelWidget()->findChild<QComboBox*>("quickSetupUnits");
    ASSERT_TRUE(units && units->isVisible());
    // One step down the list goes from mm to cm. After the undo the box must show mm again, so it
    // has to follow the design and not just write to it.
    QTest::keyClick(units, Qt::Key_Down);
    waitUntil([&] { return unitOf(design) == L"cm"; });
    run(L"Commands.Start UndoCommand");
    waitUntil([&] { return units->currentText() == "mm"; });
}

TEST_F(FirstLaunch, ASurveyIsOfferedOncePerPeriodAndTakesNoForAnAnswer) {
    const IString id = L"ProfileSurveyNotification";
    // No design is open yet, so the command must fail with code 1 and leave no notice.
    EXPECT_EQ(TextCommandMgr::get()->executeCommand(L"Survey.ProfileStartupSurvey").code, 1);
    EXPECT_FALSE(notice(id)) << "the notice must not cover the home tab";
    newDesign(L"Plate");
    for (const wchar_t* wrong : {L"abc", L"2 3", L"2147484"})
        EXPECT_EQ(
            TextCommandMgr::get()->executeCommand(IString(L"Survey.ProfileStartupSurvey ") + wrong).code, 1);
    run(L"Survey.ProfileStartupSurvey 1s");
    waitUntil([&] { return notice(id).has_value(); });
    EXPECT_THAT(run(L"Survey.ProfileStartupSurveyClearSeenAlready"), HasSubstr("successfully cleared"));

    NotificationStore::get()->activate(id);
    ASSERT_TRUE(viewer());
    {
        const PageDriver page(viewer()->getWebBrowser());
        page.click("label", "4");
        // The :enabled selector matches the button only once the page has enabled it, here after a
        // rating was picked.
        page.click("button:enabled", "Save");
        page.see(".file", "Surveys");
        leaveWith(page, "Close");
    }
    waitUntil([] { return !viewer(); });
    // Takes the first entry of the folder, and the order of entries is unspecified, so this relies
    // on the saved survey being the sole file there.
    const JSONNode answers =
        readJSONFile(*std::filesystem::directory_iterator(PathInfo::userDataDirectory() / "Surveys"));
    EXPECT_EQ(answers["survey"].asHString(), "profile");
    EXPECT_EQ(answers["rating"].asInt(), 4);

    run(L"Survey.UpdateStartupSurvey");
    NotificationStore::get()->activate(L"UpdateSurveyNotification");
    ASSERT_TRUE(viewer());
    // Refusing the update survey must silence the profile survey as well. Old notices are cleared
    // before the next request, so that one of them can't be mistaken for a new one.
    leaveWith(PageDriver(viewer()->getWebBrowser()), "Don't Ask Again");
    waitUntil([] { return !viewer(); });
    NotificationStore::get()->clearNotifications();
    run(L"Survey.ProfileStartupSurvey 1");
    EXPECT_FALSE(waitFor([&] { return notice(id).has_value(); }, 1500));
}

TEST_F(FirstLaunch, TheSurveyHoldsTheExitBackOnlyWhileItIsOpen) {
    letAPersonIn();
    run(L"Survey.ExitSurvey");
    // The click on exit opens the survey. The exit must not be under way while it is open, and
    // must go on once it is declined.
    inModal(
        "CDEViewer", [] { command(L"ExitApplicationCommand")->onClicked(); },
        [] {
            const PageDriver page(viewer()->getWebBrowser());
            page.see("h1", "recommend");
            EXPECT_FALSE(Application::get()->isExiting());
            leaveWith(page, "No, Thanks");
        });
    waitUntil([] { return Application::get()->isExiting(); });
    // Declining counts as well: the time of the survey is recorded without an answer.
    EXPECT_NE(UIBaseOptionGroup::get()->lastSurveyTime(), L"");
}

TEST_F(FirstLaunch, ARestartShowsNoSurvey) {
    run(L"Survey.ExitSurvey");
    // Created after the survey is requested, so that the check concerns what the restart logs. The
    // log would also reveal a viewer that opened and closed again before the exit.
    const Tests::LoggedLines log;
    run(L"Commands.Start ExitApplicationCommand RestartRequired int::1");
    waitUntil([] { return Application::get()->isExiting(); });
    EXPECT_THAT(log.lines(), testing::Not(HasSubstr("CDEViewer")));
}
