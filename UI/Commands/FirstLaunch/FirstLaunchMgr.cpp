/*
 * Decides whether the personalization form is shown to a user, keeps the facts behind that
 * decision in a JSON file for each user, and schedules the daily tips. The state follows the user
 * folder ID of the option manager: functions that use it call followUser first, which loads it
 * when the user has changed, and a sign-out clears it. The decision passes the feature switch and
 * the stored completion, then isEligible, whose answer is remembered. The tips wait until the form
 * is out of the way, and both depend on whether a person is present.
 */
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Resource.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"
#include "UI/Commands/Support/Resources.h"

#include <bit>
#include <charconv>
#include <numeric>

namespace Ku {

using Ks::appLog;
using Ks::LogType;
using Options = Ks::GeneralOptionGroup;

namespace {

// Has the manager created by an initializer, so that it receives events even if no feature has
// asked for it yet.
const Ks::Initializer makeManager("FirstLaunchMgr initializer", [] { FirstLaunchMgr::get(); });

// Needs a user ID that isn't empty, or the file would lie outside any user's folder. Both callers
// are reached or go on only with a known user.
std::filesystem::path stateFile(const Ks::HString& user) {
    return Ks::PathInfo::userDataDirectoryLocal() / user / "FirstLaunchState.json";
}

/// If the user's field of work, the intent, is no longer offered, replaces it with the most general one.
void refreshUserIntents() {
    const auto& offered = FirstLaunchMgr::offeredIntents;
    // Joins the offered intents into one bit mask. If 2 and 4 are offered, the mask is 6: the
    // intent 4 is kept, but 8 shares no bit with it and is replaced. An intent not selected yet is
    // left alone, so the user can still be asked.
    const std::uint32_t mask = std::reduce(std::begin(offered), std::end(offered), 0u, std::bit_or());
    const std::uint32_t intent = Options::get()->userIntent();
    if (intent != Options::eNotSelectedYet && !(intent & mask) &&
        PersonalizationWebController::isFeatureEnabled())
        Options::get()->userIntent(Options::eDesign);
}

Ks::Analytics::Report canShowReport(const wchar_t* name, const Ks::IString& show, const Ks::IString& reason) {
    Ks::Analytics::Report report(name);
    report.addAttribute(L"Show", show);
    report.addAttribute(L"Reason", reason);
    return report;
}

}  // namespace

FirstLaunchMgr* FirstLaunchMgr::get() {
    // Created once, on the first call, and owned by this function. Callers must not delete it.
    static FirstLaunchMgr manager;
    return &manager;
}

FirstLaunchMgr::FirstLaunchMgr() {
    Ks::PulsaroEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
    Ks::FlagsManagerEventSource::get()->subscribe(this);
    Ks::DocumentEventSource::get()->subscribe(this);
}

// ---- the user's state

/// Loads the state of the current user, unless it is loaded. Called before each use of the state, since the
/// user's options may be loaded only some time after the sign-in.
void FirstLaunchMgr::followUser() {
    const Ks::HString user = Ks::OptionMgr::get()->userFolderId();
    // An empty ID means that the options don't name a user yet, so the state stays as it is. For
    // the same user this returns at once, which makes frequent calls cheap.
    if (user.empty() || user == user_)
        return;
    // Must be set before loadState, which derives the file's path from it.
    user_ = user;
    decision_.reset();
    loadState();
    auto* const options = Options::get();
    // Taken when the state is loaded. A later call of setIntent doesn't change it, so an intent
    // chosen during this session doesn't count against the form.
    intentSelected_ = options->userIntent() != Options::eNotSelectedYet;
    refreshUserIntents();
    options->refreshDefaultVeltraStartup();
    // An automated run doesn't count as the user's first launch.
    if (FirstLaunchUtils::isAttended()) {
        // The welcome is shown in the Design workspace, so every launch counts as the first one until the
        // user has been there.
        Ks::JSONNode notes;
        const bool knowsDesign =
            UIBaseOptionGroup::get()->getEnvironmentVisited(L"VeltraSolidEnvironment", notes) &&
            notes.exists("firstDisplay");
        // Uses the count before it is raised in the next line, so it is still 0 on the very first
        // launch. A user with a count of 3 who hasn't been in the Design workspace still gets a
        // first launch.
        UIApplication::firstLaunch(options->getLoginCount() == 0 || !knowsDesign);
        options->setLoginCount(options->getLoginCount() + 1);
    }
}

void FirstLaunchMgr::onLoggedOut(Ks::AuthenticationEvent&) {
    // With no user set, the next followUser loads everything again, even if the same person signs
    // in.
    user_.clear();
    decision_.reset();
    intentSelected_ = intentSelectorShown_ = personalizationCompleted_ = false;
    homeFlag_.value = singleBrowserFlag_.value = std::nullopt;
    UIApplication::firstLaunch(false);
}

void FirstLaunchMgr::loadState() {
    const Ks::JSONNode state = Ks::readJSONFile(stateFile(user_));
    intentSelectorShown_ = state["IntentSelectorDialog"]["shown"].asBool();
    personalizationCompleted_ = state["PersonalizationDialog"]["completed"].asBool();
}

void FirstLaunchMgr::saveState() const {
    // Tests must not change a user's file, and without a user there is no folder to write to.
    if (Ks::Test::TestMgr::testContext() || user_.empty())
        return;
    const Ks::JSONNode state;
    state["IntentSelectorDialog"]["shown"] = intentSelectorShown_;
    state["PersonalizationDialog"]["completed"] = personalizationCompleted_;
    const std::filesystem::path file = stateFile(user_);
    // This error is dropped because writing into a missing folder fails as well, and that failure
    // is logged. The state in memory stays valid either way.
    std::error_code toldByWriting;
    std::filesystem::create_directories(file.parent_path(), toldByWriting);
    if (const Ks::Status status = Ks::FileUtil::writeFile(file, state.stringify(true)); status.isError())
        appLog(LogType::warning, status.toString());
}

void FirstLaunchMgr::setPersonalizationCompleted(bool completed) {
    // Must come before the assignment. Otherwise a later load could overwrite the new value, or it
    // could be saved in the file of the previous user.
    followUser();
    personalizationCompleted_ = completed;
    saveState();
}

void FirstLaunchMgr::setIntentSelectorShown() {
    followUser();
    intentSelectorShown_ = true;
    saveState();
}

void FirstLaunchMgr::resetAndSaveDialogState() {
    followUser();
    // The intent in the options isn't touched, so intentSelected_ becomes true again when the
    // state is next loaded for a user who has chosen one.
    intentSelected_ = intentSelectorShown_ = personalizationCompleted_ = false;
    decision_.reset();
    saveState();
}

// ---- the decision about the form

bool FirstLaunchMgr::shouldLaunchPersonalization() {
    followUser();
    if (!PersonalizationWebController::isFeatureEnabled()) {
        reportCanShowPersonalization(L"False", L"Personalization dialog is disabled", false);
        return false;
    }
    if (personalizationCompleted_) {
        reportCanShowPersonalization(L"False", L"User has already completed the personalization", true);
        return false;
    }
    // Null means undecided, as opposed to a refusal. The answer is kept until decision_ is
    // cleared, for example by another user, a sign-out or a reset, so even a refusal for a passing
    // reason holds until then.
    if (!decision_) {
        appLog(LogType::information,
               "FirstLaunch::FirstLaunchMgr::shouldLaunchPersonalization - checking personalization "
               "eligibility");
        decision_ = isEligible();
    }
    // Sent on each call that gets this far, with a general reason. The exact reason for a refusal
    // is reported by isEligible when it decides.
    reportCanShowPersonalization(*decision_ ? L"True" : L"False",
                                 *decision_ ? L"Eligibility condition met" : L"Eligibility condition not met",
                                 true);
    return *decision_;
}

bool FirstLaunchMgr::isEligible() {
    const auto refuse = [](const wchar_t* reason) {
        reportCanShowPersonalization(L"False", reason, false);
        return false;
    };
    // Also stores the form as completed, so later launches stop at that check and don't come here
    // again. A plain refusal leaves the file alone, and the next launch decides anew.
    const auto refuseForGood = [&](const wchar_t* reason) {
        setPersonalizationCompleted(true);
        return refuse(reason);
    };
    // These two checks come before any refusal for good, so a skipped or unattended run doesn't
    // mark the form as completed for the user.
    if (FirstLaunchUtils::isSkipped())
        return refuse(L"SKIP_FIRST_LAUNCH environment variable set.");
    // The environment can ask for the form even when nobody is present.
    if (!FirstLaunchUtils::isAttended() && !PersonalizationWebController::isAskedForByEnvironment())
        return refuse(L"Nobody is there to fill in the form.");
    if (intentSelected_)
        return refuseForGood(L"User intent has already been selected.");
    if (intentSelectorShown_)
        return refuseForGood(L"User used the original intent selector.");
    // The age of the account matters only if the graphics options don't report a first-time user.
    if (!Ks::Scene::GraphicsOptionGroup::get()->firstTimeUser()) {
        const std::optional<bool> isRecent = isRecentAccount();
        // An unknown age may become known later, so this refusal isn't stored.
        if (!isRecent)
            return refuse(
                L"They did not create a hub this session and unable to determine the user's creation date.");
        if (!*isRecent)
            return refuseForGood(
                L"They did not create a hub this session and the user's creation date makes them "
                L"ineligible.");
    }
    // The last two obstacles can pass, so they don't mark the form as completed.
    if (!Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return refuse(L"Cloud File Store not authenticated");
    if (FirstLaunchUtils::needToShowDocumentRecoveryDialog())
        return refuse(L"DocumentRecoveryDialog need to be shown");
    return true;
}

/// Whether the user's account is new. Its age is the age of the oldest hub that the user owns. Null if that
/// is unknown.
std::optional<bool> FirstLaunchMgr::isRecentAccount() const {
    const Ks::HString text = Ks::CloudBrowser::Browser::get()->startDateEstimate();
    if (text.empty()) {
        appLog(LogType::warning, "Unable to determine user creation time.");
        return {};
    }
    std::uint64_t created = 0;
    // Reads the leading digits and ignores what follows them. Text that doesn't start with a
    // digit, or a number too large for 64 bits, gives an error and so an unknown age.
    if (const auto read = std::from_chars(text.data(), text.data() + text.size(), created);
        read.ec != std::errc()) {
        appLog(LogType::error,
               "Failed to parse user creation time: " + std::make_error_code(read.ec).message());
        return {};
    }
    // In milliseconds since 1970. The value lies at 07:00 UTC on that day, which is midnight in
    // Pacific daylight time. An account created at exactly this moment counts as recent, and
    // testEligibleDate_ replaces the limit if it is set.
    constexpr std::uint64_t july20th2025 = 1'752'994'800'000;
    if (created >= testEligibleDate_.value_or(july20th2025))
        return true;
    appLog(LogType::information, "User created before July 20th, 2025. User creation time: " + text);
    return false;
}

void FirstLaunchMgr::reportCanShowIntentSelector(const Ks::IString& show, const Ks::IString& reason) {
    appLog(LogType::information, L"CanShowIntentSelector: " + show + L", reason: '" + reason + L"'");
    Ks::Analytics::trackEvent(canShowReport(L"CanShowIntentSelector", show, reason));
}

void FirstLaunchMgr::reportCanShowPersonalization(const Ks::IString& show, const Ks::IString& reason,
                                                  bool cached) {
    const Ks::IString cachedText = cached ? L"True" : L"False";
    appLog(LogType::information,
           L"CanShowPersonalization: " + show + L", cached: " + cachedText + L", reason: '" + reason + L"'");
    auto report = canShowReport(L"CanShowPersonalization", show, reason);
    report.addAttribute(L"Cached", cachedText);
    Ks::Analytics::trackEvent(report);
}

// ---- intents

Ks::HString FirstLaunchMgr::userIntentName(std::uint32_t intent) {
    static constexpr const char* names[] = {"eOther",       "eDesign",     "eCAM",       "eGenerative",
                                            "eElectronics", "eSimulation", "eSurfacing", "eDrawing"};
    if (intent == Options::eNotSelectedYet)
        return "eNotSelectedYet";
    // The position of the lowest set bit is the index of the name: 4 has two trailing zeros and
    // gives "eCAM". Zero, a combination such as 6, and bits beyond the table give an empty text.
    const auto bit = std::size_t(std::countr_zero(intent));
    return std::has_single_bit(intent) && bit < std::size(names) ? names[bit] : "";
}

Ks::HString FirstLaunchMgr::getFirstLaunchIntentAsStr() {
    return userIntentName(Options::get()->userIntent());
}

void FirstLaunchMgr::setIntent(std::uint32_t intent) {
    auto* const options = Options::get();
    options->userIntent(intent);
    // The default document type follows the intent unless it has been overridden. Both are changed
    // before the options are saved below, so they are stored together.
    if (!options->defaultDocumentTypeOverriden())
        options->syncIntentWithDefaultDocumentType();
    Ks::OptionMgr::get()->save();
}

// ---- tips

namespace {

/// Shows the next tip for the user's field of work, at most one a day. When the user changes the field of
/// work, `HomeTabNews` makes the tips start from the beginning.
class NurtureNotificationsLoadTask : public Ks::Utility::SchedulerTask {
    void doExecute() override {
        // The form is asked about last, because that question sends a report and may store a
        // refusal. During a first launch or while the form is due, no tip is shown.
        if (!FirstLaunchUtils::isAttended() || UIApplication::firstLaunch() ||
            !Ks::BaseAuth::isGlobalInstanceAuthenticated() ||
            FirstLaunchMgr::get()->shouldLaunchPersonalization())
            return;
        Ks::Application::get()->idleTasks()->add(tryToLoadNurtureNotifications, "NurtureNotifications");
    }

    static void tryToLoadNurtureNotifications() {
        auto* const options = Options::get();
        auto& lastDay = options->option<int>("LastNurtureDay", 0);
        // Compares calendar days in local time, not spans of 24 hours. A tip shown shortly before
        // midnight can be followed by another soon after it.
        const int today = int(QDate::currentDate().toJulianDay());
        if (lastDay() == today)
            return;
        const auto tips =
            Ks::JSONNode(Commands::Resources::FirstLaunchConfiguration()->asHString())["tips"].children();
        // The actual value also serves as the fallback, so a tip that doesn't name an intent or a
        // software fits everyone.
        const auto fits = [](const Ks::JSONRef& wanted, int actual) {
            return wanted.asInt(actual) == actual;
        };
        // The option holds the index after the last tip shown. If it is 2 and tip 2 doesn't fit
        // but tip 3 does, 4 is stored, and the next search starts there. If none fits, nothing is
        // stored and the day isn't used up.
        for (int next = std::max(options->lastNotificationShown(), 0); next < int(tips.size());) {
            const Ks::JSONRef& tip = tips[std::size_t(next++)];
            if (!fits(tip["intent"], int(options->userIntent())) ||
                !fits(tip["software"], options->selectedSoftwareSolution()))
                continue;
            options->lastNotificationShown(next);
            lastDay(today);
            Ks::NotificationStore::get()->createNotification(
                {.presentation = Ks::NotificationInfo::unstickyToast,
                 .id = L"NurtureNotification",
                 .heading = tip["heading"].asIString(),
                 .message = tip["message"].asIString()});
            return;
        }
    }
};

}  // namespace

void scheduleNurtureNotifications() {
    // 24 * 60 * 60 * 1000 milliseconds. The interval knows nothing of earlier runs of the program,
    // so the stored day is what prevents a second tip after a restart.
    constexpr int oneDay = 86'400'000;
    Ks::Utility::Scheduler::get()->addIntervalSchedule(std::make_unique<NurtureNotificationsLoadTask>(),
                                                       "NurtureNotificationsLoadTask", oneDay, true);
}

// ---- circumstances

bool FirstLaunchUtils::isAttended() {
    const auto* const tests = Ks::Test::TestMgr::get();
    // A single sign of automation is enough to count as unattended. Launch counting, the form and
    // the tips all rely on this answer.
    return !ScriptedAnswers::get()->automated() && !tests->testing() && !tests->testContext() &&
           !tests->inAutoLogin() && !Ks::TranscriptMgr::get()->replaying() &&
           !Ks::ApplicationOptions::isNoInteractiveUser() && !Ks::Utility::isBuildMachine() &&
           !Ks::VASUtil::isVASContext();
}

void FirstLaunchUtils::zeroDocLaunch() {
    FirstLaunchMgr::get()->zeroDocLaunch(false, false);
}

bool FirstLaunchUtils::isZeroDocLaunched() {
    return FirstLaunchMgr::get()->isZeroDocLaunched();
}

bool FirstLaunchUtils::isSkipped() {
    // The comparison is exact, so "yes" or "1" doesn't skip the first launch.
    return Ks::OS::platformGetEnvironmentVariable("SKIP_FIRST_LAUNCH") == L"YES";
}

bool FirstLaunchUtils::needToShowDocumentRecoveryDialog() {
    return Ks::AutoSaveController::get()->needToShowDocumentRecoveryDialog();
}

bool FirstLaunchUtils::isFeatureFlagEnabled(const Ks::IString& name, const Ks::IString& override) {
    // The global flag is read only if there is no override. A flag without a value isn't logged
    // and counts as off, as does any value other than a lower-case "yes".
    const Ks::IString value = override.empty() ? Ks::GlobalFeatureFlagManager::get()->value(name) : override;
    if (!value.empty())
        appLog(LogType::information, L"FirstLaunchUtils: " + name + L" global feature flag is: " + value);
    return value == L"yes";
}

}  // namespace Ku
