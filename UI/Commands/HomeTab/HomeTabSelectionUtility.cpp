/*
 * Decides whether the home tab can be offered, and creates, shows and closes its controller.
 * Availability combines the way the program runs, a feature flag and a verdict on the user's hubs,
 * which `HubCheck` works out once and keeps. Functions that show or launch the tab get the
 * controller from `HomeTabSimpleFactory::createHomeTab`, which first closes a different former
 * one, so `currentHomeTab` refers to one controller at most. `isOnSingleBrowser` selects the kind
 * of controller.
 */
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/HomeTab/HomeTabController.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"
#include "UI/Commands/Window/Shells/WebShell.h"

namespace Ku::Commands {

namespace {

using Error = UDAHomeTabLaunchError;

/// Checks whether the home tab supports all hubs of the signed-in user. The result is kept until somebody
/// signs in or out, or `reset` is called.
class HubCheck : private Ks::NimboEventSite {
public:
    // The default value means that all hubs are supported. `hubName` is also empty with
    // `UnknownError`.
    struct Verdict {
        Error error = Error::NoError;
        /// The hub that the home tab can't show.
        Ks::IString hubName = {};
    };
    // The first call creates the object and thereby subscribes it to sign-in events. Earlier
    // events don't matter, because there is no verdict yet that they could outdate.
    static HubCheck& get() {
        static HubCheck check;
        return check;
    }

    /// Null while no hubs are loaded. The answer is also stored for the next start without a connection.
    const std::optional<Verdict>& verdict() {
        // An empty result isn't kept as an answer, so each call checks again until the hubs are
        // loaded.
        if (!verdict_)
            verdict_ = check();
        // Without a verdict, the stored value must stay as it is, since `isHomeTabEnabled` falls
        // back on it when offline.
        if (verdict_)
            Ks::GeneralOptionGroup::get()->showHomeTabInOffline(verdict_->error == Error::NoError);
        return verdict_;
    }
    void reset() { verdict_.reset(); }

private:
    HubCheck() { Ks::NimboEventSource::get()->subscribe(this); }
    void onLoggedInEvent(Ks::LoggedInEvent&) override { reset(); }

    // Stops at the first hub with a problem. For example, if a "business" hub with "veltra" is
    // followed by one with "bim", the verdict is `BimHub` with the name of the second, and later
    // hubs aren't examined. Data without the list of hubs gives `UnknownError`, which is kept like
    // other verdicts.
    static std::optional<Verdict> check() {
        const Ks::JSONNode document(Ks::CloudBrowser::Browser::get()->hubsDataJson());
        if (document.objectSize() == 0)
            return {};
        const Ks::JSONRef hubs = document["success"]["body"]["objects"];
        if (!hubs.isValid())
            return Verdict{Error::UnknownError};
        // The loop below would accept an empty list as fully supported. It counts as not loaded
        // instead.
        if (hubs.size() == 0)
            return {};
        for (const Ks::JSONRef& hub : hubs.children()) {
            const Error error = problemWith(hub);
            if (error == Error::NoError)
                continue;
            const Ks::IString name = hub["name"].asIString() + L" (" + hub["hubId"].asIString() + L")";
            Ks::appLog(Ks::LogType::information, L"Hometab Workflows: Hometab is not available for " + name);
            return Verdict{error, error == Error::UnknownError ? Ks::IString() : name};
        }
        return Verdict{};
    }

    // The edition is tested before the product, which only matters for "business". So a hub with
    // the edition "team" and the product "bim" gives `NonBrandedHub`, not `BimHub`.
    static Error problemWith(const Ks::JSONRef& hub) {
        if (!hub.exists("edition") || !hub.exists("product") || !hub.exists("udaHubMigrationStatus"))
            return Error::UnknownError;
        const Ks::HString edition = hub["edition"].asHString(), product = hub["product"].asHString();
        // A retired personal hub stays in the list, but the user works in his team.
        if (edition == "personal" && hub["phrOutcome"].asHString() == "READ_ONLY")
            return Error::NoError;
        return edition == "personal"   ? Error::PersonalHub
               : edition != "business" ? Error::NonBrandedHub
               : product == "bim"      ? Error::BimHub
               : product != "veltra"   ? Error::OtherProductHub
                                       : Error::NoError;
    }

    // Empty before the first check, after a reset, and as long as no hubs are loaded.
    std::optional<Verdict> verdict_;
};

bool runsWithoutPages() {
    // Comes first, so that the switch for zero document testing can't override it.
    if (Ks::OS::platformGetEnvironmentVariable("KORVANE_OFFSCREEN_MODE") == L"OSMESA")
        return true;
    return !Ks::GeneralOptionGroup::isZeroDocTestingEnabled() &&
           (Ks::Test::TestMgr::testing() || Ks::VASUtil::isVASContext());
}

HomeTabBaseController* getHomeTabController() {
    if (!HomeTabSelectionUtility::isOnSingleBrowser()) {
        Ks::appLog(Ks::LogType::detail, "[HomeTabSimpleFactory] Creating MultiBrowserHomeTabController.");
        return &HomeTabController::get();
    }
    Ks::appLog(Ks::LogType::detail, "[HomeTabSimpleFactory] Creating SingleBrowserHomeTabController.");
    return SingleBrowserHomeTabController::get(HomeTabMode::HomeTab);
}

}  // namespace

// The first tests return before `HubCheck` is used, so that a run without pages or without the
// flag doesn't change the stored offline answer. Once there is a verdict, it decides alone, even
// if the connection is lost later.
bool HomeTabSelectionUtility::isHomeTabEnabled() {
    if (runsWithoutPages() || !FirstLaunchMgr::get()->isUdaHomeTabFlagOn())
        return false;
    if (const auto& verdict = HubCheck::get().verdict())
        return verdict->error == Error::NoError;
    // Offline, the hubs can't be checked, so the result of the last online session is used.
    return !Ks::CloudBrowser::Browser::get()->isOnline() && Ks::BaseAuth::isGlobalInstanceAuthenticated() &&
           Ks::GeneralOptionGroup::get()->showHomeTabInOffline();
}

void HomeTabSelectionUtility::updateStartupExperience() {
    auto* const options = Ks::GeneralOptionGroup::get();
    // Without pages the answer would always be false, and storing it would disable the start-up
    // screen for later normal runs too.
    if (!runsWithoutPages())
        isHomeTabEnabled() ? options->enableHomeTabAsStartupExperience()
                           : options->disableHomeTabAsStartupExperience();
}

// Returns `NoError` also while the hubs aren't loaded, so this value alone doesn't mean that the
// home tab is available. `isHomeTabEnabled` answers that.
UDAHomeTabLaunchError HomeTabSelectionUtility::getCurrentUDAHomeTabLaunchError() {
    if (!FirstLaunchMgr::get()->isUdaHomeTabFlagOn())
        return Error::FlagDisabled;
    return HubCheck::get().verdict().value_or(HubCheck::Verdict()).error;
}

Ks::IString HomeTabSelectionUtility::getNotSupportedHubName() {
    return HubCheck::get().verdict().value_or(HubCheck::Verdict()).hubName;
}

void HomeTabSelectionUtility::resetParsingCheck() {
    HubCheck::get().reset();
}

bool HomeTabSelectionUtility::isOnSingleBrowser() {
    // A launched home tab keeps its one or two browsers, since its layout and its pages belong together.
    if (const HomeTabBaseController* active = HomeTabSimpleFactory::getActiveHomeTab();
        active && active->isLaunched())
        return dynamic_cast<const SingleBrowserHomeTabController*>(active);
    // The flag only matters while no home tab is launched. A change of the flag doesn't affect a
    // launched one.
    return FirstLaunchMgr::get()->isHomeTabOnSingleBrowserFlagOn();
}

bool HomeTabSelectionUtility::isHomeTabShown() {
    return WebShell::isWebShellActive();
}

void HomeTabSelectionUtility::showHomeTab(bool force) {
    if (!force && !isHomeTabEnabled())
        return;
    HomeTabBaseController* const controller = HomeTabSimpleFactory::createHomeTab(HomeTabType::UDAHomeTab);
    // A launched controller only needs its shell in the window again. The cast to `void` gives
    // both branches the same type.
    controller->isLaunched() ? void(WebShell::ensureWebShell(controller)) : controller->launch();
}

void HomeTabSelectionUtility::launchUDAHomeTab() {
    HomeTabSimpleFactory::createHomeTab(HomeTabType::UDAHomeTab)->launch();
}

// The tab must be destroyed first. Otherwise `createHomeTab` could return the controller that is
// already current, and it would be launched without having been closed.
void HomeTabSelectionUtility::reloadUDAHomeTab() {
    HomeTabSimpleFactory::destroyHomeTab();
    launchUDAHomeTab();
}

bool HomeTabSelectionUtility::openProject(const Ks::HString& projectId) {
    HomeTabBaseController* const controller = HomeTabSimpleFactory::getActiveHomeTab();
    const auto project = Ks::CloudBrowser::Browser::get()->getGroupByIdAsync(projectId);
    // A project without a root folder is refused like an unknown one, as there would be no files
    // to show.
    if (!controller || !isHomeTabShown() || !project || !project->rootFolder())
        return false;
    controller->openProject(*project);
    return true;
}

Ks::HString HomeTabSelectionUtility::openFolderId() {
    HomeTabBaseController* const controller = HomeTabSimpleFactory::getActiveHomeTab();
    return controller ? controller->openFolderId() : Ks::HString();
}

void HomeTabSelectionUtility::hubSwitchCancelled() {
    // The user has selected the hub on the visible page of the home tab. If the tab isn't shown, this page is
    // in the data panel, see `isHomeTabDataPanelEnabled`.
    HomeTabBaseController* const inTab = HomeTabSimpleFactory::getActiveHomeTab();
    (inTab && isHomeTabShown() ? inTab : SingleBrowserHomeTabController::get())->hubSwitchCancelled();
}

// A controller that was created but not launched counts as `NoHomeTab`.
HomeTabType HomeTabSelectionUtility::getCurrentActiveHomeTab() {
    const HomeTabBaseController* controller = HomeTabSimpleFactory::getActiveHomeTab();
    return controller && controller->isLaunched() ? controller->homeTabType() : HomeTabType::NoHomeTab;
}

bool HomeTabSelectionUtility::isHomeTabDefaultStartupPreviewOptionOpted() {
    const auto* feature = Ks::FeaturePacks::FeaturePack::findFeature(startupPreviewFeature);
    // A feature that isn't defined counts as not chosen.
    return feature && feature->isEnabled();
}

void HomeTabSelectionUtility::hideTextCommandsOnHomeIfNeeded() {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    if (workspace && Ks::ApplicationOptions::isProductionConfig())
        LayoutUtil::setAreaVisibility(workspace, Ks::UniqueString::find("TextCommands"), false);
}

// Types other than `UDAHomeTab` have no controller. For them, this closes the current home tab and
// returns null, so callers that use the result directly must pass `UDAHomeTab`.
HomeTabBaseController* HomeTabSimpleFactory::createHomeTab(HomeTabType type) {
    HomeTabBaseController* const controller =
        type == HomeTabType::UDAHomeTab ? getHomeTabController() : nullptr;
    // Has to run before the assignment below, because `destroyHomeTab` closes whatever
    // `currentHomeTab` refers to. If the controller stays the same, it isn't closed and keeps its
    // state.
    if (controller != currentHomeTab)
        destroyHomeTab();
    return currentHomeTab = controller;
}

void HomeTabSimpleFactory::destroyHomeTab() {
    // The pointer is cleared before the controller closes. Code that runs during `forceClose` then
    // no longer finds it as the current one, and a nested call does nothing.
    if (HomeTabBaseController* const controller = std::exchange(currentHomeTab, nullptr))
        controller->forceClose();
}

}  // namespace Ku::Commands
