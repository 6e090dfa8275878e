/*
 * Provides text commands for trying out the first launch by hand, and built-in tests for the
 * intent and for the introductions to workspaces. A command's function gets the parameters and
 * returns a result: 0 with a message if it worked, 1 with the usage or a reason if not, or the
 * status of a failed save. Functions steered by flags pass a list of choices to `choose`, and the
 * resets of stored options end with `saved`. The tests work on the user's real options and
 * environment, so they set up guards that put the old values back before they change anything.
 */
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Test/UnitTest.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/FirstLaunch/OrientExperience.h"
#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"
#include "UI/Commands/Help/Guide/Insights.h"
#include "UI/Commands/Help/Walkthrough.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include <QtCore/QScopeGuard>
#include <QtGui/QKeyEvent>

#include <charconv>

namespace Ku {

namespace {

using Options = Ks::GeneralOptionGroup;
using Parameters = Ks::TextCommandParameters;
using Personalization = PersonalizationWebController;
using Result = Ks::TextCommandResult;

/// A flag of a text command with its action. If several flags are given, the first one in the list of choices
/// is used.
struct Choice {
    // Without the slash that the user types, so "show" stands for /show.
    const char* flag;
    // May be empty for a choice that only reports something, such as "status".
    std::function<void()> action;
    Ks::IString message;
};

// The caller builds the whole list before a flag is looked at, so a message describes the state
// before the action. Actions run before this function returns, which is why they may refer to the
// caller's local variables.
Result choose(const Parameters& parameters, std::initializer_list<Choice> choices, const wchar_t* usage) {
    for (const Choice& choice : choices) {
        if (parameters.hasFlag(choice.flag)) {
            // Calling an empty `std::function` would throw.
            if (choice.action)
                choice.action();
            return {0, choice.message};
        }
    }
    return {1, usage};
}

// ---- the first launch

Result saved(const wchar_t* message) {
    // Call it after the last change, so that one save covers them all. If saving fails, the result
    // carries the error in place of the message.
    const Ks::Status status = Ks::OptionMgr::get()->save();
    return status.isError() ? Result(status) : Result(0, message);
}

void resetIntent() {
    auto* const options = Options::get();
    options->userIntent(Options::eNotSelectedYet);
    options->defaultDocumentType(Options::veltraDesign);
    // While this is true, setting an intent leaves the default document type alone, as the tests
    // below check. It must be cleared for the next chosen intent to have its effect.
    options->defaultDocumentTypeOverriden(false);
    options->setLoginCount(0);
    // This goes to the application, not to the option group like the values above.
    UIApplication::firstLaunch(true);
}

// Resets the login count itself so that it also works without `resetIntent`. Running both, as
// `Activate` does, merely sets it to 0 twice. The caller has to save.
void resetOrient() {
    Options::get()->setLoginCount(0);
    Options::get()->clearTriggeredWorkspaces();
}

Result openOrient(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1,
                L"No workspaceId provided.\nShould be one of: design, cam, electronicsDesign, "
                L"electronicsLibrary"};
    // Shows the introduction directly, without asking `shouldLaunchOrientExperience`, so it also
    // appears for a workspace that has already been introduced.
    OrientExperienceWebController(Ks::ToHString(parameters[0])).show();
    return {0, L"Finished"};
}

// ---- walkthroughs

/// Returns the last parameter if there are exactly `count`, and the user's language otherwise. Null for an
/// unknown language.
std::optional<Ks::IString> languageOf(const Parameters& parameters, int count) {
    // The number of parameters alone tells whether a language was given. With a `count` of 2,
    // "Test" alone leads to the user's language, while a second parameter is taken as the
    // language. `count` must be at least 1, since it serves as an index below.
    if (parameters.parameters() != count)
        return Ks::BootstrapOptionGroup::get()->userLanguage();
    const Ks::IString& given = parameters[count - 1];
    // Only a language that was typed is checked. The user's own is passed on as it is.
    return WalkthroughMgr::hasLanguage(given) ? std::optional(given) : std::nullopt;
}

constexpr wchar_t unknownLanguage[] = L"Input language not found";

Result testCurrentEnvironment(const Parameters& parameters) {
    const auto language = languageOf(parameters, 1);
    if (!language)
        return {1, unknownLanguage};
    // "OK" below means that the start was requested, not that a walkthrough is visible.
    WalkthroughMgr::get()->startForEnvironment({}, parameters.hasFlag("manual"), *language);
    return {0, L"OK"};
}

Result testWalkthrough(const Parameters& parameters) {
    const auto language = languageOf(parameters, 2);
    if (!language)
        return {1, unknownLanguage};
    // The name comes first, so a language can't be given without it. With no parameters, the
    // walkthrough "Test" runs in the user's language.
    const Ks::IString name = parameters.parameters() > 0 ? parameters[0] : L"Test";
    const auto configuration = WalkthroughMgr::configuration(name);
    if (!configuration)
        return {1, L"There is no walkthrough with the name " + name};
    // Has to come before `start`, which takes no arguments and so depends on what was prepared.
    WalkthroughMgr::get()->prepare(*configuration, *language);
    return WalkthroughMgr::get()->start() ? Result(0, L"OK")
                                          : Result(1, L"None of its steps is on the screen.");
}

// ---- starting without a design

Result zeroDocNotification(const Parameters& parameters) {
    // A reference to the option itself, so that "reset" writes to it. After "show" has displayed
    // the notice, "status" gives "False", since `showZeroDocNotification` clears the option even
    // when forced.
    auto& isDue = Options::get()->notifyFirstTimeZeroDoc;
    return choose(
        parameters,
        {{"show", [] { FirstLaunchMgr::showZeroDocNotification(true); }, L"Notification shown."},
         {"reset", [&] { isDue(true); }, L"Reset condition for zero doc notification."},
         {"status", {}, isDue() ? L"True" : L"False"}},
        L"Usage: Debug.ZeroDocNotification /[show|reset/status]\n  /show   - Force show the notification.\n"
        L"  /reset  - Reset conditions for the notification. As if you've never encountered zero doc before."
        L"  /status - True if it will try to the notification. False if not.");
}

Result overrideLaunchParameters(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1,
                L"Usage: Test.OverrideLaunchParameters <HomeAvailable|HomeEnabledInSingleBrowser> "
                L"<on|off|reset>"};
    if (parameters.parameters() != 2)
        return {1, L"There should be two parameters."};
    const Ks::IString &name = parameters[0], &action = parameters[1];
    // Must be checked before the conversion below, which would turn any other word into false.
    if (action != L"on" && action != L"off" && action != L"reset")
        return {1, L"Invalid action."};
    // "on" gives true, "off" gives false, and "reset" gives null, which makes the flag be read
    // again at its next use.
    const auto value = action == L"reset" ? std::nullopt : std::optional(action == L"on");
    // Only replaces the cached value and launches nothing. A forced "off" ends when a flags event
    // names this flag and the flag is on, because that counts as turning it on.
    if (name == L"HomeAvailable")
        FirstLaunchMgr::get()->overrideHomeAvailable(value);
    else if (name == L"HomeEnabledInSingleBrowser")
        FirstLaunchMgr::get()->overrideHomeEnabledInSingleBrowser(value);
    else
        return {1, L"Invalid parameter."};
    // Tests whether there is a value, not whether it is true. For "off" the value is present, so
    // the text ends with "off."; only "reset" gives the other wording.
    return {0, L"Parameter set: " + name + L" = " + (value ? action + L"." : L"determined upon next usage.")};
}

// ---- the form for new users

constexpr wchar_t onOrOff[] = L"Invalid parameter. Use 'on' or 'off'";

// Opens the dialog without asking `FirstLaunchMgr`, so it works for users who wouldn't get it by
// themselves.
Result intentSelectorDialog(const Parameters& parameters) {
    return choose(
        parameters,
        {{"on", [] { Personalization::get()->launchIntentSelector(); }, L"IntentSelector dialog shown"},
         {"off", [] { Personalization::get()->closeDialog(); }, L"IntentSelector dialog hidden"}},
        onOrOff);
}

Result personalizationDialog(const Parameters& parameters) {
    // The home tab is reloaded last, so that it is built after both the dialog state and the
    // chosen intent have been reset.
    const auto reset = [] {
        FirstLaunchMgr::get()->resetAndSaveDialogState();
        Options::get()->selectedUserIntent(Options::eNotSelectedYet);
        Commands::HomeTabSelectionUtility::reloadUDAHomeTab();
    };
    return choose(
        parameters,
        {{"on", [] { Personalization::get()->launchPersonalization(); }, L"Personalization dialog shown"},
         {"off", [] { Personalization::get()->closeDialog(); }, L"Personalization dialog hidden"},
         {"reset", reset, L"Personalization dialog reset"}},
        onOrOff);
}

// Lists the raw inputs next to the computed results, so that one can see which input led to an
// unexpected answer.
Result describeFlags(const Parameters&) {
    // Makes a missing value visible, which would otherwise appear as a pair of quotes with nothing
    // between them.
    const auto orNotSet = [](const Ks::IString& value) { return value.empty() ? L"(not set)" : value; };
    const auto line = [&](const Ks::IString& label, const Ks::IString& value) {
        return L"  " + label + L" '" + orNotSet(value) + L"'\n";
    };
    const auto variable = [&](const char* name) {
        return line(Ks::ToIString(name) + L" =", Ks::OS::platformGetEnvironmentVariable(name));
    };
    const auto flag = [&](const Ks::IString& name) {
        return line(name + L" =", Ks::GlobalFeatureFlagManager::get()->value(name));
    };
    // The stream isn't switched to words for truth values, so a bool appears as 1 or 0.
    std::wostringstream text;
    text << L"=== PERSONALIZATION FEATURE FLAG DEBUG INFO ===\n\nENVIRONMENT VARIABLES:\n"
         << variable("FIRST_LAUNCH_PERSONALIZATION")
         << variable("FIRST_LAUNCH_PERSONALIZATION_INDUSTRY_FIELD")
         << L"\nTESTING CONTEXT:\n  Is in testing context: " << Ks::Test::TestMgr::testContext()
         << L"\n\nAPPLICATION OPTIONS:\n"
         << line(L"Application Type:", Ks::ApplicationOptions::tryGet(L"applicationType"))
         << line(L"Veltra Statics URL:", Ks::ApplicationOptions::tryGet(L"veltraStaticsUrl"))
         << L"\nRAW FLAG VALUES (from GlobalFeatureFlagManager):\n"
         << flag(L"FirstLaunchPersonalization") << flag(L"FirstLaunchPersonalizationIndustryField")
         << L"\nINDUSTRY FIELD OVERRIDE:\n  Industry field override: "
         << orNotSet(Personalization::industryFieldOverride)
         << L"\n\nCOMPUTED RESULTS:\n  PersonalizationWebController::isFeatureEnabled() = "
         << Personalization::isFeatureEnabled()
         << L"\n  PersonalizationWebController::isIndustryFieldEnabled() = "
         << Personalization::isIndustryFieldEnabled() << L"\n";
    return {0, text.str()};
}

Result overrideIndustryField(const Parameters& parameters) {
    // Returns the action instead of running it, because only the action of the given flag may take
    // effect. The pointer is kept, not the text, so pass string literals.
    const auto to = [](const wchar_t* value) {
        return [value] { Personalization::industryFieldOverride = value; };
    };
    // Added to both forced states, since the override stays until it is reset and would be easy to
    // forget. The command itself saves nothing.
    const Ks::IString hint = L" \nUse 'Debug.PersonalizationIndustryFF /reset' to restore normal behavior.";
    return choose(
        parameters,
        {{"on", to(L"yes"), L"Industry field forced ON." + hint},
         {"off", to(L"no"), L"Industry field forced OFF." + hint},
         {"reset", to(L""), L"Industry field override reset. Now using normal feature flag logic."}},
        L"Usage: Debug.PersonalizationIndustryFF /[on|off|reset]\n  /on     - Force industry field to be "
        L"enabled\n"
        L"  /off    - Force industry field to be disabled\n  /reset  - Remove override and use normal "
        L"feature flag logic");
}

Result setCompleted(const Parameters& parameters) {
    // The value is captured by copy because the returned action outlives this call. A reference
    // would dangle.
    const auto to = [](bool value) {
        return [value] { FirstLaunchMgr::get()->setPersonalizationCompleted(value); };
    };
    return choose(parameters,
                  {{"true", to(true), L"Set personalization completed for current user"},
                   {"false", to(false), L"Set personalization not completed for current user"}},
                  L"Invalid parameter. Use 'true' or 'false'");
}

Result setEligibleDate(const Parameters& parameters) {
    // Comes before the check for parameters, since /reset is given without a date.
    if (parameters.hasFlag("reset")) {
        FirstLaunchMgr::get()->setTestEligibleDate({});
        return {0, L"Successfully reset mock date."};
    }
    if (parameters.parameters() == 0)
        return {1, L"Invalid parameters. Specify date in milliseconds, or the reset flag."};
    // `std::from_chars` works on narrow characters and doesn't skip leading blanks, so " 12" would
    // fail without the trimming.
    const Ks::HString text = Ks::ToHString(Ks::Strings::trimmed(parameters[0]));
    std::uint64_t date = 0;
    // An empty text, a word or a negative number gives `invalid_argument`, and a number above
    // 18446744073709551615 gives the range error. In these cases the date set earlier stays in
    // force.
    if (const std::errc error = std::from_chars(text.data(), text.data() + text.size(), date).ec;
        error != std::errc())
        return {1, Ks::IString(L"Failed to parse date: ") + (error == std::errc::invalid_argument
                                                                 ? L"invalid stoull argument"
                                                                 : L"stoull argument out of range")};
    // Doesn't touch a decision already made for this sign-in. To see the effect at once, run
    // Debug.PersonalizationDialog /reset as well, after which the next query decides again.
    FirstLaunchMgr::get()->setTestEligibleDate(date);
    return {0, L"Successfully set mock date."};
}

Result pressEscape(const Parameters&) {
    // Null is taken to mean that the dialog isn't open.
    const SingleTabBrowser* const browser = Personalization::get()->getWebBrowser();
    if (!browser)
        return {1, L"The personalization dialog is not open."};
    // A real key sends both events, and a page may react to either. `sendEvent` delivers at once
    // and doesn't take ownership, so the event can live on the stack.
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
        QKeyEvent key(type, Qt::Key_Escape, Qt::NoModifier);
        QCoreApplication::sendEvent(browser->getQWidget(), &key);
    }
    return {0, L"Successfully simulated Escape key for Personalization component."};
}

const Ks::TextCommandSubjectArea area("FirstLaunch", "Text commands controls first launch experience.");

// An entry holds the area, the name, the description, the usage, which may be empty, and the
// function. Building the table runs none of the functions, so the managers and options they use
// aren't needed until a command is called.
const Ks::TextCommandFunction textCommands[] = {
    {"FirstLaunch", "Activate", "Activate First Launch", "",
     [](const Parameters&) {
         // Both resets come before the single save, so that the state is stored as a whole.
         resetIntent();
         resetOrient();
         return saved(L"Activated");
     }},
    {"FirstLaunch", "ResetIntent", "Resets the intent to uninitialized state", "",
     [](const Parameters&) {
         resetIntent();
         return saved(L"");
     }},
    {"FirstLaunch", "ResetOrient", "Reset orient to uninitialized state", "",
     [](const Parameters&) {
         resetOrient();
         return saved(L"");
     }},
    {"FirstLaunch", "OpenOrient",
     "Open OrientExperience window [workspaceId] (design, cam, electronicsDesign, electronicsLibrary)", "",
     openOrient},
    {"FirstLaunch", "CurrentEnvTest", "Run current env test [/manual]",
     "FirstLaunch.CurrentEnvTest [language] [/manual]", testCurrentEnvironment},
    {"FirstLaunch", "WalkthroughTest", "Run test, provide name and optional language",
     "FirstLaunch.WalkthroughTest [name] [language]", testWalkthrough},
    {"FirstLaunch", "ResetShownWalkthrough", "Reset walkthrough to uninitialized state", "",
     [](const Parameters&) {
         // The record of shown walkthroughs and the cache are both emptied, so that neither keeps
         // old state, and then the options are saved.
         WalkthroughMgr::get()->clearShownWalkthroughs();
         WalkthroughMgr::get()->clearCache();
         return saved(L"OK");
     }},
    {"FirstLaunch", "LRECLear", "Clear Local rules engine data", "",
     [](const Parameters&) {
         LocalRulesEngine::get()->clear();
         return Result(0, L"OK");
     }},
    {"Debug", "ZeroDocNotification", "Show or reset the First Time Zero Doc notification.",
     "Debug.ZeroDocNotification [/show|/reset|/status]", zeroDocNotification},
    {"Test", "LaunchZeroDocFlow", "Launch Zero Doc workflow for testing.", "",
     [](const Parameters&) {
         // The second argument is needed in tests. Without it, the launch would show the home tab
         // at most and leave open designs alone.
         FirstLaunchMgr::get()->zeroDocLaunch(true, true);
         return Result(0, L"Launched Zero Doc flow as a test.");
     }},
    {"Test", "OverrideLaunchParameters", "Override parameters used in Veltra launch.",
     "Test.OverrideLaunchParameters [HomeAvailable|HomeEnabledInSingleBrowser] [on|off|reset]",
     overrideLaunchParameters},
    {"Debug", "IntentSelectorDialog", "Show or hide IntentSelector dialog [on|off]",
     "Debug.IntentSelectorDialog [/on|/off]", intentSelectorDialog},
    {"Debug", "PersonalizationDialog", "Show or hide personalization dialog [on|off|reset]",
     "Debug.PersonalizationDialog [/on|/off|/reset]", personalizationDialog},
    {"Debug", "PersonalizationFF", "Get comprehensive info affecting Personalization feature flags", "",
     describeFlags},
    {"Debug", "PersonalizationIndustryFF", "Override the Personalization industry field feature flag",
     "Debug.PersonalizationIndustryFF [/on|/off|/reset]", overrideIndustryField},
    {"Debug", "SetPersonalizationCompleted", "Set personalization completed for current user [true|false]",
     "Debug.SetPersonalizationCompleted [/true|/false]", setCompleted},
    {"Debug", "SetPersonalizationEligibleDate",
     "Set the date in which the personalization dialog is eligible for new users. Any users with accounts "
     "created prior to this date [ms] at 00:00.00 UTC will not be eligible for the dialog. You can reset "
     "this [/reset] to the standard date. Examples:\nDebug.SetPersonalizationEligibleDate 1754031600000 // "
     "Sets the date to August 1st.\nDebug.SetPersonalizationEligibleDate /reset // Resets to the default.",
     "", setEligibleDate},
    {"Test", "PersonalizationCancel", "This testing text command simulates the user pressing the escape key.",
     "", pressEscape},
};

// ---- built-in tests

template <class T>
auto restoreLater(Ks::Option<T>& option) {
    // The old value is copied now and written back when the guard goes out of scope, also when the
    // test is left early. Keep the guard in a named variable, or it restores at once. The option
    // must outlive it.
    return qScopeGuard([&option, value = option()] { option(value); });
}

// Checks that an intent gets its name and sets the matching default document type, but leaves a
// type alone that the user has chosen himself.
class IntentTest : public Ks::UnitTest {
public:
    struct Step {
        Options::EUserIntent intent;
        // What `getFirstLaunchIntentAsStr` must return after this step.
        const char* name;
        /// The default document type that the intent must set. Null if the user's own choice must stay.
        std::optional<Options::DocumentTypes> type = {};
    };
    IntentTest(const Ks::HString& name, bool overridden, std::vector<Step> steps)
        : UnitTest("FirstLaunch", "TestIntentSelector_" + name),
          overridden_(overridden),
          steps_(std::move(steps)) {}

private:
    void run() override {
        auto* const options = Options::get();
        // The guards must exist before the first change. They run in reverse order, so the intent
        // is restored last.
        const auto intent = restoreLater(options->userIntentOption);
        const auto type = restoreLater(options->defaultDocumentTypeOption);
        const auto overridden = restoreLater(options->defaultDocumentTypeOverriden);
        // Read before the first step, as this is the type that a step without its own type expects
        // to find unchanged.
        const auto chosen = Options::DocumentTypes(options->defaultDocumentType());
        options->defaultDocumentTypeOverriden(overridden_);
        // The steps build on each other without a reset in between. In the second test,
        // electronics sets its own type, and simulation must then bring back `veltraDesign`.
        for (const Step& step : steps_) {
            FirstLaunchMgr::setIntent(step.intent);
            Assert(FirstLaunchMgr::getFirstLaunchIntentAsStr() == step.name, "The intent has another name");
            Assert(options->defaultDocumentType() == step.type.value_or(chosen),
                   "The default document type is wrong");
            // A type set by an intent mustn't count as the user's choice, or later intents could
            // no longer change it.
            Assert(options->defaultDocumentTypeOverriden() == overridden_, "The override has changed");
        }
    }

    const bool overridden_;
    const std::vector<Step> steps_;
};

// The third test gives no types. Even `eElectronics`, which sets a type of its own in the second
// test, must leave the type as it was.
IntentTest intentTests[] = {
    {"setIntent", false, {{Options::eDesign, "eDesign", Options::veltraDesign}}},
    {"setIntent_updateDefaultDocumentType",
     false,
     {{Options::eElectronics, "eElectronics", Options::electronicsDesign},
      {Options::eSimulation, "eSimulation", Options::veltraDesign},
      {Options::eCAM, "eCAM", Options::veltraDesign}}},
    {"do_not_updateDefaultDocumentType_while_overwritten",
     true,
     {{Options::eGenerative, "eGenerative"},
      {Options::eElectronics, "eElectronics"},
      {Options::eDrawing, "eDrawing"}}},
};

// Checks for one workspace whether its introduction would be shown, without showing it.
class OrientTest : public Ks::UnitTest {
public:
    OrientTest(const Ks::HString& name, const char* experience, bool expected, const char* message)
        : UnitTest("FirstLaunch", "TestOrientExperienceLaunchMgr_" + name),
          experience_(experience),
          expected_(expected),
          message_(message) {}

private:
    void run() override {
        // The test needs a design, since no introduction is shown over the home tab.
        if (expected_ && Commands::HomeTabSelectionUtility::isHomeTabShown())
            return Warning("Open a design to run this test.");
        const auto triggered = restoreLater(Options::get()->triggeredWorkspaceList);
        // The old value is fetched while the guard is created, before the variable is overwritten
        // below.
        const auto skip = qScopeGuard([value = Ks::OS::platformGetEnvironmentVariable("SKIP_FIRST_LAUNCH")] {
            Ks::OS::platformSetEnvironmentVariable("SKIP_FIRST_LAUNCH", value);
        });
        // Only "YES" skips the first launch. Without this line, the case that expects an
        // introduction could fail on a machine where the variable is set.
        Ks::OS::platformSetEnvironmentVariable("SKIP_FIRST_LAUNCH", L"NO");
        Assert(!FirstLaunchUtils::isSkipped(), "Can't clear SKIP_FIRST_LAUNCH environment variable");
        // Gives the list the same single entry whatever the user has seen before. With it,
        // "design" must count as new and "cam" as already introduced.
        Options::get()->clearTriggeredWorkspaces();
        Options::get()->addTriggeredWorkspace(L"16");
        Assert(OrientExperienceLaunchMgr::shouldLaunchOrientExperience(experience_) == expected_, message_);
    }

    // Only the pointers are kept, so the texts must live as long as the test, as the literals
    // below do.
    const char* const experience_;
    const bool expected_;
    const char* const message_;
};

// Only the first case expects an introduction, so it alone needs an open design. An empty
// workspace name must give false.
OrientTest orientTests[] = {
    {"shouldLaunchOrientExperience_in_new_workspace", "design", true,
     "Should launch orientExperience in new workspace"},
    {"should_not_LaunchOrientExperience_already_triggered_in_workspace", "cam", false,
     "Shouldn't launch orientExperience if it has already been triggered in a workspace."},
    {"should_not_LaunchOrientExperience_when_no_workspace_detected", "", false,
     "Shouldn't launch orientExperience if workspace is not detected"},
};

}  // namespace
}  // namespace Ku
