/*
 * Runs the tests that are built into the program and offers them, with some settings for tests, as
 * text commands. Test objects enter themselves in the manager's list when they are constructed and
 * leave it when they are destroyed. The manager picks tests by name, and a test collects its
 * failed checks in its own status, which the manager turns into a report and a summary.
 */
#include "Platform/Base/Test/UnitTest.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"

namespace Ks {

UnitTest::UnitTest(HString group, HString name, HString source, double, HString, std::vector<int> options)
    : group_(std::move(group)),
      name_(std::move(name)),
      source_(std::move(source)),
      disabled_(std::find(options.begin(), options.end(), Disable) != options.end()) {
    // Asking for the manager creates it if needed, so test objects in different source files can
    // register in whatever order they are constructed.
    auto* manager = UnitTestMgr::get();
    std::lock_guard lock(manager->mutex_);
    manager->tests_.push_back(this);
}

UnitTest::~UnitTest() {
    auto* manager = UnitTestMgr::get();
    std::lock_guard lock(manager->mutex_);
    std::erase(manager->tests_, this);
}

Status UnitTest::execute() {
    // `Assert` and `Warning` write to this member during `run`, so it starts empty.
    findings_.clear();
    try {
        run();
    } catch (const std::exception& thrown) {
        // Added to the findings, so the checks that failed before the exception are reported as
        // well. Exceptions that don't derive from `std::exception` pass on to the caller.
        findings_.addError(ToIString(HString("Stopped by an exception: ") + thrown.what()));
    }
    // Hands over the findings and leaves none behind in the test.
    return std::exchange(findings_, {});
}

void UnitTest::Assert(bool condition, std::string_view message, std::source_location place) {
    if (condition)
        return;
    // The folder is left out, so the message ends with something like "(BoxTest.cpp:12)", the same
    // wherever the program was built.
    const HString file = std::filesystem::path(place.file_name()).filename().string();
    findings_.addError(ToIString(HString(message) + " (" + file + ":" + std::to_string(place.line()) + ")"));
}

void UnitTest::Warning(std::string_view message) {
    findings_.addWarning(ToIString(message));
}

UnitTestMgr* UnitTestMgr::get() {
    // Never destroyed, because the destructors of static tests still use it when the program ends.
    static auto* instance = new UnitTestMgr;
    return instance;
}

std::vector<UnitTest*> UnitTestMgr::tests() const {
    std::lock_guard lock(mutex_);
    // Returns a copy, so that `run` can go through the tests without holding the mutex. The
    // pointers stay valid as long as the test objects exist.
    return tests_;
}

Status UnitTestMgr::run(std::string_view filter, const std::function<void(const HString&)>& report) {
    // Counts the runs instead of setting a flag: if a test starts another run, the end of the
    // inner one takes the count from 2 to 1, and `runningTests` stays true. The destructor also
    // counts down when an exception leaves the function.
    struct Running {
        explicit Running(std::atomic<int>& count) : count(count) { ++count; }
        ~Running() { --count; }
        std::atomic<int>& count;
    } running(running_);
    const UnrecordedSteps unrecorded;  // the tests leave the user's designs as they were
    const QString wanted = QString::fromUtf8(filter.data(), qsizetype(filter.size()));
    Status status;
    for (UnitTest* test : tests()) {
        // An empty filter is the beginning of every name, so it selects the tests that aren't
        // disabled. For a disabled test the filter is compared exactly, including upper and lower
        // case: "mesh.slow" doesn't run a disabled "Mesh.Slow".
        const HString name = test->group() + "." + test->name();
        // A disabled test runs only when the filter is its full name.
        if ((test->isDisabled() && name != filter) ||
            !QString::fromStdString(name).startsWith(wanted, Qt::CaseInsensitive))
            continue;
        TextCommandEvent start(ToIString(name), {}, Event::before);
        TextCommandEventSource::get()->fireTestStarting(start);
        // The two events enclose the test, and the second one carries its findings. Both are fired
        // for failed tests too.
        const Status findings = test->execute();
        TextCommandEvent end(ToIString(name), TextCommandResult(findings), Event::after);
        TextCommandEventSource::get()->fireTestEnding(end);
        // Warnings alone don't make the test fail. They don't reach the returned status, but
        // `report` still gets their text.
        if (findings.isError())
            status.addError(ToIString(name) + L": " + findings.toString());
        if (report) {
            const IString details = findings.toString();
            report((findings.isOk() ? "passed  " : "FAILED  ") + name +
                   (details.empty() ? "" : "\n" + ToHString(details)));
        }
    }
    return status;
}

namespace {

const TextCommandSubjectArea area("Test", "Runs the tests that are built in, and sets up what tests need");

const TextCommandFunction runTests("Test", "Run",
                                   "[group[.name]] Runs the built-in tests of this group, or all of them.",
                                   "", [](const TextCommandParameters& parameters) {
                                       HString text;
                                       int count = 0;
                                       // The status decides the exit code, while the text comes
                                       // from the reports, which also name the tests that passed.
                                       const Status status = UnitTestMgr::get()->run(
                                           ToHString(parameters[0]), [&](const HString& line) {
                                               text += line + "\n";
                                               ++count;
                                           });
                                       // If no test matches, the status stays empty and would
                                       // count as a success. A misspelt group has to fail instead.
                                       if (count == 0)
                                           return TextCommandResult(1, L"There is no such test.");
                                       return TextCommandResult(status.exitCode(), ToIString(text));
                                   });

// An empty text means yes. The words are compared exactly, so "On" is refused with an exception,
// like other unknown words.
bool isYes(const IString& text) {
    if (text == L"true" || text == L"on" || text == L"1" || text.empty())
        return true;
    if (text == L"false" || text == L"off" || text == L"0")
        return false;
    throw std::invalid_argument("\"" + ToHString(text) + "\" is neither on nor off");
}

const TextCommandFunction flag("Test", "Flag",
                               "<name> <value> Gives a feature flag this value until the program ends.",
                               "%s%s", [](const TextCommandParameters& parameters) {
                                   const HString name = ToHString(parameters[0]),
                                                 value = ToHString(parameters[1]);
                                   if (name.empty())
                                       return TextCommandResult(1, L"Which flag?");
                                   FlagsManager::get()->set(name, std::string_view(value));
                                   return TextCommandResult();
                               });

const TextCommandFunction switchTo("Test", "Switch", "<name> <on|off> Sets a switch until the program ends.",
                                   "%s%s", [](const TextCommandParameters& parameters) {
                                       const HString name = ToHString(parameters[0]);
                                       // A name that has no value in the group "switches" is
                                       // refused, so that a misspelt switch doesn't pass
                                       // unnoticed.
                                       if (!Settings::get()->value("switches", name).isValid())
                                           return TextCommandResult(
                                               1, L"There is no switch \"" + parameters[0] + L"\".");
                                       // `isYes` throws before `set` is called, so a wrong value
                                       // leaves the switch as it was.
                                       Switch(name.c_str()).set(isYes(parameters[1]));
                                       return TextCommandResult();
                                   });

const TextCommandFunction mode("Test", "Mode",
                               "<testing|context|alerts|debugging> <on|off> Tells the features that a test "
                               "runs, that the program tests itself, that message boxes will be validated, "
                               "or that a script is run line by line.",
                               "%s%s", [](const TextCommandParameters& parameters) {
                                   // The first two modes are kept by the test manager, the other
                                   // two by the transcript manager. The mode is checked before the
                                   // value, so an unknown mode gives the list of modes even if the
                                   // value is wrong too.
                                   auto* manager = Test::TestMgr::get();
                                   if (parameters[0] == L"testing")
                                       manager->testing(isYes(parameters[1]));
                                   else if (parameters[0] == L"context")
                                       manager->testContext(isYes(parameters[1]));
                                   else if (parameters[0] == L"alerts")
                                       TranscriptMgr::get()->validateUIAlerts(isYes(parameters[1]));
                                   else if (parameters[0] == L"debugging")
                                       TranscriptMgr::get()->debugging(isYes(parameters[1]));
                                   else
                                       return TextCommandResult(
                                           1, L"The modes are testing, context, alerts and debugging.");
                                   return TextCommandResult();
                               });

}  // namespace
}  // namespace Ks
