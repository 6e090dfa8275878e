// Runs the test suites of Pages/data-panel/suites.js in the open panel and collects the results that the page
// reports.

#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/Dashboard/Scripting/PanelPage.h"
#include "UI/Commands/Dashboard/Scripting/TestReports.h"

#include <QtCore/QDateTime>
#include <QtCore/QTimer>

namespace Ku::Commands::Scripting {

namespace {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::ToIString;
using Ks::waitUnlessClosing;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

// `name` is what the caller passes as the suite selector, and `className` appears only in progress
// messages. `entryPoint` is a JavaScript expression that runWhenReady extends to a full call.
struct TestSuite {
    const wchar_t* name;
    const char *className, *entryPoint;
    bool worksOffline = false;
};

// The order matters: the selector "none" takes entries 0 and 1 by index. These two share a class
// name, so a class name alone does not tell which suite a test belongs to.
constexpr TestSuite allSuites[] = {
    {L"DataView", "korvane.dashboard.tests.DataViewTestSuite", "korvane.dashboard.tests.dataViewOnline"},
    {L"DataViewOffline", "korvane.dashboard.tests.DataViewTestSuite",
     "korvane.dashboard.tests.dataViewOffline", true},
    {L"InviteFromOtherAccount", "korvane.dashboard.tests.InviteFromOtherAccountTestSuite",
     "korvane.dashboard.tests.inviteFromOtherAccountEntryPoint"}};

MainDashboardController& panel() {
    return *MainDashboardController::get();
}

void tell(const HString& text, const HString& message, int code = 1) {
    announceProgress(ToIString(text), {code, ToIString(message)});
}

// Sets the option as well as the current state, since runCurrentSuite and the closing handler look
// only at the option. Going online is asynchronous, so the connection may not be back yet when
// this returns.
void setOnline(bool online) {
    Ks::NetworkOptionGroup::get()->workInManualOfflineMode(!online);
    Ks::OnlineStatusController::ReasonInfo reason(Ks::OnlineStateChangeReason::eManual);
    if (online)
        return Ks::OnlineStatusController::get()->goOnlineAsync(reason, [](const auto&) {});
    reason.message("Offline test suite.");
    Ks::OnlineStatusController::get()->goOffline(reason);
}

/// One run of `Dashboard.RunUnitTests`. Its results are kept until the next run begins.
class DashBoardUnitTestController : public std::enable_shared_from_this<DashBoardUnitTestController>,
                                    private ApplicationEventSite {
public:
    /// Null before the first run. Callers keep a copy, since their calls may start another run.
    static inline std::shared_ptr<DashBoardUnitTestController> current;

    // Parameters 0 and 1 are used here, while the free function runUnitTests reads 2 and 3, the
    // delay and the start time. The object must be owned by a shared_ptr before a timer fires, as
    // both callbacks use shared_from_this().
    DashBoardUnitTestController(const Parameters& parameters, qint64 startTime)
        : resultFile_(Ks::toPath(parameters[0])), suiteSelector_(parameters[1]), startTime_(startTime) {
        for (int i = 4; i < parameters.parameters(); ++i)
            extraParameters_.push_back(parameters[i]);
        ApplicationEventSource::get()->subscribe(this);
        pause_.setSingleShot(true);
        // The shared pointer passed to the step keeps this run alive until the step returns, even
        // if `current` is replaced meanwhile.
        pause_.callOnTimeout([this] { std::invoke(nextStep_, shared_from_this()); });
        silence_.setSingleShot(true);
        // Limits the gap between two reports, not the length of the run, because storeTestResults
        // restarts the timer with each report that it accepts.
        silence_.setInterval(std::chrono::minutes(2));
        silence_.callOnTimeout([this] { shared_from_this()->abort("The data panel has not answered."); });
    }

    // Even with a delay of 0 the first step runs from the event loop, so the command that starts
    // the run returns to its caller first.
    void start(int delay) {
        tell("Java script tests ", "STARTING");
        after(delay, &DashBoardUnitTestController::runUnitTests);
    }

    /// Ends the run early.
    void abort(const HString& reason) {
        // A second call must not add another error or write the results again, for example when
        // the silence timer and waitForUnitTests both give up.
        if (isFinished_)
            return;
        problems_.addError(ToIString(reason));
        endOffline();
        finish();
    }

    // Entry point for the page's messages: "type" chooses between suite and test, and "message"
    // says what happened. Reports are dropped before the suites are chosen and after the run has
    // finished.
    void storeTestResults(const JSONNode& message) {
        if (!isRunning())
            return;
        // Restarted before the report is handled, since the end of the last suite leads to
        // finish(), which stops this timer. Restarting it afterwards would leave it running beyond
        // the run.
        silence_.start();
        if (message["type"].asHString() == "TestSuite")
            followSuite(message["message"].asHString(), message);
        else if (message["type"].asHString() == "Test")
            followTest(message["message"].asHString(), message);
        // The results so far go to a second file, whose name has "_" appended, so something
        // remains if the program ends abruptly. The real result file is written by finish().
        writeResults(tests_, resultFile_.string() + "_");
    }

    bool isFinished() const { return isFinished_; }

    // Joins the problems of the run itself with the failure of each test. An empty failure text
    // counts as passed, so 12 tests without failures or other problems give "12 passed".
    Result summary() const {
        Ks::Status status = problems_;
        for (const TestCase& test : tests_) {
            if (!test.failure.empty())
                status.addError(ToIString(test.fullName() + ": " + test.failure));
        }
        // Catches a selector that matches no suite, which would otherwise look like a success with
        // 0 tests.
        if (tests_.empty())
            status.addError(L"No test has run.");
        return status.isOk() ? Result(0, std::to_wstring(tests_.size()) + L" passed") : Result(status);
    }

private:
    /// Turns off the offline mode of a suite, since that mode would remain for the next start.
    void applicationClosing(ApplicationEvent&) override {
        // The flag is checked so that an offline mode chosen by the user stays as it is.
        if (wentOffline_)
            Ks::NetworkOptionGroup::get()->workInManualOfflineMode(false);
        // Writes what has been collected, with tests that were still running marked as not ended.
        if (!isFinished_)
            finish();
    }

    // False before runUnitTests has filled suites_ and once the index has passed the last suite.
    // suite() doesn't check the index, so it may only be called while this is true.
    bool isRunning() const { return !isFinished_ && currentSuite_ < suites_.size(); }
    const TestSuite& suite() const { return *suites_[currentSuite_]; }

    // There is one timer and one next step, so a new call replaces a step that is still pending.
    void after(int milliseconds, void (DashBoardUnitTestController::*step)()) {
        nextStep_ = step;
        pause_.start(milliseconds);
    }

    // A selector that matches nothing leaves suites_ empty. runCurrentSuite then finishes at once,
    // and summary() reports that no test has run.
    void runUnitTests() {
        for (const TestSuite& each : allSuites) {
            if (suiteSelector_ == each.name)
                suites_.push_back(&each);
        }
        // Here the first extra parameter is the offline page. With a page, DataView runs first and
        // DataViewOffline second; with an empty text or "disable", only DataView runs.
        if (suiteSelector_ == L"none") {
            suites_ = {&allSuites[0]};
            const IString page = extraParameters_[0].asIString();
            if (page.empty() || page == L"disable") {
                tell("No offline page was specified, running without OFFLINE tests", {}, 0);
            } else {
                // Done before the first suite starts, since it loads the panel again. runWhenReady
                // then waits for the new page.
                overridePage(page);
                tell("Overriding offline URL with:", Ks::ToHString(pageUrl()), 0);
                suites_.push_back(&allSuites[1]);
            }
        }
        runCurrentSuite();
    }

    // Begins the suite at currentSuite_, or finishes the run if none is left. followSuite calls it
    // again after each suite, which makes the suites run one after another.
    void runCurrentSuite() {
        if (!isRunning())
            return finish();
        // tests_ holds the tests of all suites, so this marks where the new ones begin: after a
        // suite of 40 tests it is 40.
        firstOfSuite_ = tests_.size();
        expectedCount_ = 0;
        silence_.start();
        // If the option is already set, the user has chosen offline work. wentOffline_ then stays
        // false, and endOffline() leaves that choice alone.
        if (suite().worksOffline && !Ks::NetworkOptionGroup::get()->workInManualOfflineMode()) {
            wentOffline_ = true;
            setOnline(false);
        }
        runWhenReady();
    }

    /// Goes online again, unless the user himself has chosen to work offline.
    void endOffline() {
        // The flag is cleared along with the check, so an abort after the suite's end doesn't
        // switch the state again.
        if (std::exchange(wentOffline_, false))
            setOnline(true);
    }

    /// Waits for the page, which may just have been opened or loaded again.
    void runWhenReady() {
        // Asks again every 50 ms without a limit of its own. If the page never gets ready, no
        // report arrives, and the silence timer ends the run and this polling after two minutes.
        if (!panel().isDashboardReady() || !panel().jsObject())
            return after(50, &DashBoardUnitTestController::runWhenReady);
        // For DataView with the extra parameters a and b, this builds
        // korvane.dashboard.tests.dataViewOnline.run.withContext(["a","b"]).withStartTime(<seconds>).all();
        // where the seconds count from the epoch.
        panel().jsObject()->ExecuteJavaScript(ToIString(HString(suite().entryPoint) + ".run.withContext(" +
                                                        extraParameters_.stringify() + ").withStartTime(" +
                                                        std::to_string(startTime_) + ").all();"));
    }

    void followSuite(const HString& news, const JSONNode& message) {
        if (news == "start") {
            expectedCount_ = message["count"].asInt();
            tell(HString("TestSuite ") + suite().className,
                 "Started with tests count: [" + std::to_string(expectedCount_) + "]");
        } else if (news == "startTest") {
            // The entry must exist before followTest can attach a failure, state changes or a time
            // to it.
            tests_.push_back(
                {message["test"]["className"].asHString(), message["test"]["testName"].asHString()});
            // Counts within the suite: with 43 tests so far, 40 of them from former suites, and 12
            // expected, the text starts with "[3/12]".
            tell("[" + std::to_string(tests_.size() - firstOfSuite_) + "/" + std::to_string(expectedCount_) +
                     "] " + tests_.back().fullName(),
                 "Started test");
        } else if (news == "end") {
            // Has to precede runCurrentSuite(), or the next suite would run offline and take this
            // mode for the user's choice.
            endOffline();
            // Files are numbered by coverage reports rather than by suites, so they are
            // coverage1.xml, coverage2.xml and so on without gaps, next to the result file.
            if (message.exists("coverage"))
                problems_ += writeCoverage(
                    message["coverage"].asHString(),
                    resultFile_.parent_path() / ("coverage" + std::to_string(++coverageCount_) + ".xml"));
            ++currentSuite_;
            runCurrentSuite();
        }
    }

    void followTest(const HString& news, const JSONNode& message) {
        // The search skips former suites, since DataView and DataViewOffline share a class and a
        // test of the same name would be found in the wrong one. A test that was never reported as
        // started is ignored.
        const auto test = std::find_if(
            tests_.begin() + std::ptrdiff_t(firstOfSuite_), tests_.end(), [&](const TestCase& each) {
                return each.className == message["test"]["className"].asHString() &&
                       each.testName == message["test"]["testName"].asHString();
            });
        if (test == tests_.end())
            return;
        if (news == "failed") {
            test->failure = message["info"].asHString();
        } else if (news == "changedState") {
            test->stateChanges.push_back(message["info"].asHString());
        } else if (news == "end") {
            // The time also marks the test as ended, which finish() relies on. A failure has to be
            // reported before this point to appear in the progress message.
            test->time = message["time"].asDouble();
            tell(test->fullName(), test->failure.empty() ? "PASSED" : "Test FAILED - " + test->failure);
        }
    }

    void finish() {
        // From here on storeTestResults ignores reports, and the wait in waitForUnitTests can end.
        isFinished_ = true;
        // A pending runWhenReady could otherwise start a suite after the run has ended.
        pause_.stop();
        silence_.stop();
        // Tests that haven't ended are reported as failed, since they would look like passed ones.
        for (TestCase& test : tests_) {
            if (!test.time && test.failure.empty())
                test.failure = "The test has not ended.";
        }
        // A failure to write the file becomes a problem of the run, so summary() reports it even
        // if all tests have passed.
        problems_ += writeResults(tests_, resultFile_);
        tell("Java script tests ", "FINISHED");
    }

    const std::filesystem::path resultFile_;
    const IString suiteSelector_;
    const qint64 startTime_;
    const JSONNode extraParameters_{"[]"};
    // Points into allSuites, which lives as long as the program's static data.
    std::vector<const TestSuite*> suites_;
    std::vector<TestCase> tests_;
    std::size_t currentSuite_ = 0, firstOfSuite_ = 0;
    int expectedCount_ = 0, coverageCount_ = 0;
    // wentOffline_ is true only while an offline mode that this run has set is in force.
    bool isFinished_ = false, wentOffline_ = false;
    // Errors of the run rather than of a single test: an abort, or a coverage or result file that
    // could not be written.
    Ks::Status problems_;
    // Null until after() is first called, which is also the only place that starts pause_.
    void (DashBoardUnitTestController::*nextStep_)() = nullptr;
    /// The timers are members, since timers that Qt owns could fire after this module is unloaded.
    QTimer pause_, silence_;
};

using Controller = DashBoardUnitTestController;

// Registered once for all runs. The handler looks up the current run for each message and holds a
// copy, so the run survives the call even if it is replaced.
const Ks::Initializer takeReports([] {
    panel().on("storeTestResults", [](const JSONNode& message) {
        if (const auto run = Controller::current)
            run->storeTestResults(message);
    });
});

/// Shows a panel without changing whether it is shown at the next start.
void showForTests(const wchar_t* command, Ks::Option<bool>& wish) {
    const bool former = wish();
    CommandMgr::get()->executeCommand(command, CommandContext::activeContext(CommandContext::programCode));
    wish(former);
}

// Checks the parameters before it touches anything, so a wrong start time leaves a run in progress
// undisturbed.
Result runUnitTests(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1, L"No filename was specified"};
    // In milliseconds. A negative delay counts as 0.
    const int delay = parameters.parameters() > 2 ? std::max(0, parameters.parameterAsInt(2)) : 0;
    QDateTime startTime = QDateTime::currentDateTime();
    if (parameters.parameters() > 3) {
        // Drops empty pieces, so "10::05:30" is read as 10:05:30. "10:05" is refused, because the
        // format needs three numbers.
        const QString pieces = Ks::toQString(parameters[3]).split(':', Qt::SkipEmptyParts).join(':');
        const QTime time = QTime::fromString(pieces, "h:m:s");
        if (!time.isValid())
            return {1, L"The start time has to be hours:minutes:seconds."};
        // Replaces only the time of day; the date remains today's.
        startTime.setTime(time);
    }
    showForTests(L"DashboardModeOpenCommand", UIBaseOptionGroup::get()->wantToShowDataPanel);
    showForTests(L"ShowTextCommandsCommand", UIBaseOptionGroup::get()->wantToShowTextCommands);
    const auto run = std::make_shared<Controller>(parameters, startTime.toSecsSinceEpoch());
    // The new run is in place before the former one is aborted, and it ignores reports until it
    // has chosen its suites.
    if (const auto former = std::exchange(Controller::current, run); former && !former->isFinished()) {
        // Also ends the former run's offline mode, which the new run would otherwise take for the
        // user's own choice.
        former->abort("Another run has begun.");
        // Without this, the page would continue with the former suite.
        panel().reload();
    }
    run->start(delay);
    return {0, L"javascript tests are running asynchronously \nResults of test are being populated into : " +
                   parameters[0]};
}

Result waitForUnitTests(const Parameters&) {
    // The copy stays valid if another run begins during the wait. That run aborts this one, so the
    // wait ends and the summary names the reason.
    const auto run = Controller::current;
    if (!run)
        return {1, L"No test has run."};
    // Waits for up to 30 minutes. The wait also fails when the program closes, and abort() does
    // nothing if the closing handler has already finished the run.
    if (!waitUnlessClosing([&] { return run->isFinished(); }, 30 * 60'000))
        run->abort("The tests have not finished.");
    // The page may still be cleaning up, which must end before the next line of the script runs.
    waitUnlessClosing([] { return !panel().areSidePanelTestsRunning(); }, 10'000);
    return run->summary();
}

const Ks::TextCommandFunction commands[] = {
    {"Dashboard", "RunUnitTests",
     "execute javascript tests - do not wait for results - dashboard will be notified",
     "<result file> [suite] [delay] [start time] [parameter ...]", runUnitTests},
    {"Dashboard", "WaitForUnitTests", "Wait for the end of the javascript tests, and list those that failed",
     "", waitForUnitTests},
    {"Dashboard", "SampleTest", "example of test", "<word>",
     [](const Parameters& parameters) {
         return Result(0, parameters.parameters() ? L"everything pass" : L"missing parameters");
     }},
};

/// An example of a built-in test.
struct TestSampleTest : Ks::UnitTest {
    TestSampleTest() : UnitTest("DashboardAutomation", "SampleTest", "DashBoardUnitTestController.cpp") {}
    void run() override {
        // Goes through the command manager instead of calling the function, so the test also
        // covers finding the command by name and passing the word on. Without the word the reply
        // would be "missing parameters".
        const Result result =
            Ks::TextCommandMgr::get()->executeCommandWithoutOutput(L"Dashboard.SampleTest word");
        Assert(result.message == L"everything pass", "The sample command gets its parameter");
    }
} sampleTest;

}  // namespace
}  // namespace Ku::Commands::Scripting
