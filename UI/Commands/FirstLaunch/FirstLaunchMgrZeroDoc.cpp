/*
 * Chooses what the user sees when no design is open, the home tab or a new design, and reacts when
 * options or flags change that choice. `zeroDocLaunch` is the main path: it loads the user's
 * state, reads the cached flags, closes what is open if asked to, and then shows the home tab or
 * hands over to `ensureStartupDocument`. Flag events reach it through `followFlags` and
 * `relaunchHome`. While it runs, `launching_` blocks a nested launch and keeps `documentClosing`
 * from planning the notice about the last closed design.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/New/NewDocumentHandler.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/HomeTab/HomeTabBaseController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QScopedValueRollback>

namespace Ku {

using Commands::localizedString;
using Commands::NewDocumentCmd;
using Ks::OperationContext;
using HomeTab = Commands::HomeTabSelectionUtility;
using Options = Ks::GeneralOptionGroup;

namespace {

void log(const Ks::HString& text) {
    Ks::appLog(Ks::LogType::detail, "[FirstLaunchMgr] " + text);
}

bool isSigningOut() {
    return OperationContext::isOperationActive(OperationContext::eUserLoggingOut);
}

// Holds back launches and usage reports. `force` gets a launch past this check, but
// `sendZeroDocReport` has no such exception, so a forced launch in a test sends no report.
bool isSuspended() {
    return Ks::Test::TestMgr::testing() || Ks::Utility::isBuildMachine() || isSigningOut();
}

// Creating and deleting the notice must use the same id, or activating a design would leave the
// notice standing.
constexpr const wchar_t* zeroDocNotice = L"FirstTimeZeroDocNotif";

/// Whether the home tab takes the place of a new design when none is open.
bool isZeroDocMode() {
    return HomeTab::isHomeTabEnabled() && Options::isZeroDocSupported();
}

void sendZeroDocReport(const wchar_t* action, const wchar_t* value) {
    if (isSuspended())
        return;
    Ks::Analytics::ReportV2 report(Ks::Analytics::makeComponentName("Selworth", "ZeroDoc"));
    report.domainIntent("Platform");
    // The third fact is true only if the first two are. With the home tab enabled but the flag
    // off, the report holds 1, 0 and 0.
    const std::pair<const char*, bool> facts[] = {{"is_home_enabled", HomeTab::isHomeTabEnabled()},
                                                  {"is_zero_doc_ff_enabled", Options::isZeroDocSupported()},
                                                  {"is_zero_doc_enabled", isZeroDocMode()}};
    for (const auto& [name, holds] : facts)
        report.addAttribute(holds ? L"1" : L"0", name);
    report.addAttribute(action, "action");
    report.addAttribute(value, "value");
    Ks::Analytics::trackEvent(report);
}

/// The start-up preference is stored in three options: `homeTabAsStartup` decides what is shown,
/// `defaultVeltraStartup` is for Preferences, and `startupPreviewFeature` is for the button "Start here" on
/// the home tab. After a change of one of them, updates the others.
void keepStartupPreferenceInStep(const Ks::OptionBase* changed) {
    // The two options of the group are recognized by their address, the preview feature by its id.
    // Other options fall through without effect.
    auto* const options = Options::get();
    if (changed == &options->defaultVeltraStartup) {
        const int startup = options->defaultVeltraStartup();
        // 0 means the home tab. If both options already agree, there is nothing to do, which also
        // ends the round when the branch below has refreshed this option. A change to 0 while
        // `homeTabAsStartup` is false goes on and is reported as "Home".
        if ((startup == 0) == options->homeTabAsStartup())
            return;
        options->setHomeTabAsStartupExperience(startup == 0);
        sendZeroDocReport(L"PreferenceChange", startup == 0   ? L"Home"
                                               : startup == 1 ? L"DefaultDocument"
                                                              : L"");
    } else if (changed == &options->homeTabAsStartup) {
        // `homeTabAsStartup` is the leading value here, so the other two are derived from it and
        // it isn't written again.
        options->refreshDefaultVeltraStartup();
        Ks::FeaturePacks::FeaturePack::enable(HomeTab::startupPreviewFeature, options->homeTabAsStartup());
    } else if (changed->id() == HomeTab::startupPreviewFeature) {
        options->setHomeTabAsStartupExperience(HomeTab::isHomeTabDefaultStartupPreviewOptionOpted());
    }
}

}  // namespace

void FirstLaunchMgr::zeroDocLaunch(bool closeDocuments, bool force) {
    if (!force && isSuspended()) {
        // In tests, no design is created. Only the home tab is shown, if they use it.
        if (!isSigningOut() && !launching_ && Options::isZeroDocSupported())
            HomeTab::showHomeTab(false);
        return;
    }
    // The user's preferences are only known after the sign-in, which calls this function again.
    if (launching_ || !Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return;
    // Set back to false on every way out. Closing the designs below raises `documentClosing`,
    // which must see true, or the user would get a notice about designs that he didn't close
    // himself.
    const QScopedValueRollback running(launching_, true);
    followUser();
    // Reading the flags for this text also caches them if they had no value yet, so later readers
    // get the values that are logged here.
    log("Zero Doc Launch: (veltra-hometab-uda: " + std::to_string(isUdaHomeTabFlagOn()) +
        ", data-hometabonsinglebrowser: " + std::to_string(isHomeTabOnSingleBrowserFlagOn()) + ")");
    if (closeDocuments) {
        CommandMgr::get()->executeCommand(L"CloseAllDocumentsCommand",
                                          CommandContext::activeContext(CommandContext::programCode));
        Commands::HomeTabSimpleFactory::destroyHomeTab();
    }
    // Has to come before the choice, since `ensureStartupDocument` reads the start-up experience.
    HomeTab::updateStartupExperience();
    if (isZeroDocMode())
        HomeTab::showHomeTab(true);
    else
        ensureStartupDocument(false);
    sendZeroDocReport(L"InitialLaunch", L"");
}

// Starting at home with zero doc support queues nothing and returns false. Starting at home
// without that support queues a design behind the home tab and returns false. Otherwise a design
// is queued, and the result is true unless `force` is set.
bool FirstLaunchMgr::ensureStartupDocument(bool force) {
    const bool startsAtHome = Options::get()->homeTabAsStartupExperience();
    const bool showsDesign = !force && !startsAtHome;
    if ((startsAtHome && Options::isZeroDocSupported()) || NewDocumentCmd::isCreateNewDocTaskInQueue())
        return showsDesign;
    // Waits in the main queue, where the session first offers what can be recovered after a crash.
    NewDocumentCmd::executeCreateNewDocumentTask({.defaultWithoutPrompt = true, .showHomeTab = !showsDesign});
    // If the user hasn't chosen a default type, a prompt over the new design offers the choice.
    auto* const kinds = NewDocumentHandler::getInstance();
    // Set on each pass that gets here, so a true value from an earlier pass doesn't linger. The
    // queue is asked again because the call above may not have left a task there. An empty list of
    // types counts as no choice made.
    kinds->setShouldShowNonModalPrompt(
        showsDesign && NewDocumentCmd::isCreateNewDocTaskInQueue() && FirstLaunchUtils::isAttended() &&
        std::ranges::none_of(kinds->infos(), &BaseDocumentCreationInfo::preselected));
    return showsDesign;
}

void FirstLaunchMgr::optionValueChanged(Ks::OptionEvent& event) {
    // Before the change the option still holds its old value. The null check is needed because the
    // option's id is read further on.
    if (event.timing() == Ks::Event::before || !event.option())
        return;
    // Keeps the cached answer equal to the option. Resetting the intent makes it false again.
    if (event.option() == &Options::get()->userIntentOption)
        intentSelected_ = Options::get()->userIntent() != Options::eNotSelectedYet;
    keepStartupPreferenceInStep(event.option());
}

// ---- flags

bool FirstLaunchMgr::CachedFlag::isOn() {
    // Asks the manager once and then keeps the answer. A cached true therefore stays true after
    // the flag goes off, until `value` is emptied.
    if (!value)
        value = Ks::FlagsManager::get()->isOn(name);
    return *value;
}

bool FirstLaunchMgr::CachedFlag::turnsOn(const Ks::FeatureFlagsDownloadEvent& event) {
    // The order matters, because `isOn` fills an empty cache. If the flag was never read, `isOn`
    // stores the new true value and the result is false: nobody acted on the old value, so nothing
    // has to be relaunched. A cached false gives true, a cached true gives false.
    if (!event.previousValues().contains(name) || !Ks::FlagsManager::get()->isOn(name) || isOn())
        return false;
    value = true;
    return true;
}

void FirstLaunchMgr::followFlags(const Ks::FeatureFlagsDownloadEvent& event, const Ks::HString& how) {
    // Both calls must run, since each one stores its flag's new value. Joining them with `||`
    // could skip the second.
    const bool home = homeFlag_.turnsOn(event), singleBrowser = singleBrowserFlag_.turnsOn(event);
    if (home)
        log("Home Feature Flag " + how + ": UDA Home Enabled");
    if (singleBrowser)
        log("Home Feature Flag " + how + ": SingleBrowser Enabled");
    relaunchHome(singleBrowser, home);
}

void FirstLaunchMgr::relaunchHome(bool resetHome, bool relaunchZeroDoc) {
    // Goes first because a full launch destroys the home tab as well, which covers the reset. If
    // neither is asked for, nothing happens.
    if (relaunchZeroDoc) {
        log("Relaunching Zero Doc.");
        zeroDocLaunch(true, false);
    } else if (resetHome) {
        log("Resetting Home.");
        // Must be read before the tab is destroyed. A tab that wasn't shown isn't brought up by a
        // mere flag change.
        const bool wasShown = HomeTab::isHomeTabShown();
        Commands::HomeTabSimpleFactory::destroyHomeTab();
        if (wasShown)
            HomeTab::showHomeTab(false);
    }
}

// ---- the notice

void FirstLaunchMgr::documentClosing(Ks::DocumentEvent& event) {
    // Ignores references and a design whose opening was cancelled, which have no session, and a design whose
    // latest version opens next.
    if (launching_ || isSigningOut() ||
        OperationContext::isOperationActive(OperationContext::eReopeningDocument) ||
        !SessionMgr::documentSession(event.document()) || !FirstLaunchUtils::isAttended() ||
        !Options::get()->notifyFirstTimeZeroDoc())
        return;
    // Checked later, since the user may be opening another design or leaving the program.
    Ks::Application::get()->idleTasks()->add(
        [] {
            // Fetched when the idle task runs, not when the design closes, because the bar may be
            // gone by then. In that case the notice is dropped.
            const ApplicationBar* const bar = ApplicationBar::get(-1);
            if (bar && bar->count(false) == 0)
                showZeroDocNotification(false);
        },
        "ZeroDocNotification");
}

void FirstLaunchMgr::documentPostActivate(Ks::DocumentEvent&) {
    Ks::NotificationStore::get()->deleteNotification(zeroDocNotice);
}

void FirstLaunchMgr::showZeroDocNotification(bool force) {
    auto& isDue = Options::get()->notifyFirstTimeZeroDoc;
    // Leaving the program and signing out block the notice even with `force`, which only waives
    // the two conditions in the second half.
    if (OperationContext::isOperationActive(OperationContext::eApplicationExit) || isSigningOut() ||
        (!force && (!isDue() || !isZeroDocMode())))
        return;
    log("Showing Zero Doc notification...");
    // Cleared by a forced notice too, so the automatic one doesn't follow it.
    isDue(false);
    const Ks::IString help = Ks::Utility::getLocalizedHelpQueryWebSite(L"CLOSE-LAST-OPEN-DESIGN");
    Ks::NotificationCenterServerController::get()->createNotification(
        {.presentation = Ks::NotificationInfo::unstickyToast,
         .id = zeroDocNotice,
         .heading = localizedString("ZD_Notif_Head", "Last open design closed"),
         .message =
             localizedString("ZD_Notif_Msg",
                             "Veltra now shows Home instead of starting a new design. From Home, open an "
                             "existing design or start a new one."),
         .category = L"PRODUCT_NEWS",
         .linkText = help.empty() ? L"" : localizedString("ZD_Notif_Link", "Learn more"),
         .linkUrl = help,
         .time = std::chrono::system_clock::now()});
}

}  // namespace Ku
