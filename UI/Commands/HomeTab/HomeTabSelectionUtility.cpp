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

/// Whether the home tab can serve all hubs of the signed-in user.
class HubCheck : private Ks::NimboEventSite {
public:
    static HubCheck& get() {
        static HubCheck check;
        return check;
    }

    bool passes() {
        if (!verdict_)
            verdict_ = check();
        auto& remembered = Ks::GeneralOptionGroup::get()->showHomeTabInOffline;
        // Hubs that have not arrived yet decide nothing for later.
        if (!verdict_)
            return !Ks::CloudBrowser::Browser::get()->isOnline() && remembered() &&
                   Ks::BaseAuth::isGlobalInstanceAuthenticated();
        remembered(*verdict_);
        return *verdict_;
    }
    void reset() { verdict_.reset(); }
    void setError(Error reason, Ks::IString hub = {}) {
        error = reason;
        hubName = std::move(hub);
    }

    Error error = Error::NoError;
    Ks::IString hubName;

private:
    HubCheck() { Ks::NimboEventSource::get()->subscribe(this); }
    void onLoggedInEvent(Ks::LoggedInEvent&) override { reset(); }

    std::optional<bool> check() {
        const Ks::JSONNode document(Ks::CloudBrowser::Browser::get()->hubsDataJson());
        if (document.objectSize() == 0)
            return {};
        const Ks::JSONRef hubs = document["success"]["body"]["objects"];
        if (!hubs.isValid()) {
            setError(Error::UnknownError);
            return false;
        }
        if (hubs.size() == 0)
            return {};
        return std::ranges::all_of(hubs.children(), [this](const Ks::JSONRef& hub) { return serves(hub); });
    }

    bool serves(const Ks::JSONRef& hub) {
        if (!hub.exists("edition") || !hub.exists("product") || !hub.exists("udaHubMigrationStatus")) {
            setError(Error::UnknownError);
            return false;
        }
        const auto refuse = [&](Error reason, const Ks::IString& kind) {
            setError(reason, hub["name"].asIString() + L" (" + hub["hubId"].asIString() + L")");
            Ks::appLog(Ks::LogType::information,
                       L"Hometab Workflows: Hometab is not available for " + kind + L" hub - " + hubName);
            return false;
        };
        const Ks::HString edition = hub["edition"].asHString(), product = hub["product"].asHString();
        if (edition == "personal")
            return refuse(Error::PersonalHub, L"Personal");
        if (edition != "business")
            return refuse(Error::NonBrandedHub, L"Non branded");
        if (product == "bim")
            return refuse(Error::BimHub, L"BIM");
        return product == "veltra" || refuse(Error::OtherProductHub, L"Non Veltra");
    }

    std::optional<bool> verdict_;
};

bool runsWithoutPages() {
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

bool HomeTabSelectionUtility::isHomeTabEnabled() {
    if (runsWithoutPages())
        return false;
    HubCheck& hubs = HubCheck::get();
    auto* const options = Ks::GeneralOptionGroup::get();
    if (!FirstLaunchMgr::get()->isUdaHomeTabFlagOn()) {
        hubs.setError(Error::FlagDisabled);
    } else if (hubs.passes()) {
        hubs.setError(Error::NoError);
        options->enableHomeTabAsStartupExperience();
        return true;
    }
    options->disableHomeTabAsStartupExperience();
    return false;
}

UDAHomeTabLaunchError HomeTabSelectionUtility::getCurrentUDAHomeTabLaunchError() {
    return HubCheck::get().error;
}

Ks::IString HomeTabSelectionUtility::getNotSupportedHubName() {
    return HubCheck::get().hubName;
}

void HomeTabSelectionUtility::resetParsingCheck() {
    HubCheck::get().reset();
}

bool HomeTabSelectionUtility::isOnSingleBrowser() {
    // The form that is up stays: its layout and its pages belong together.
    if (const HomeTabBaseController* active = HomeTabSimpleFactory::getActiveHomeTab();
        active && active->isLaunched())
        return dynamic_cast<const SingleBrowserHomeTabController*>(active);
    return FirstLaunchMgr::get()->isHomeTabOnSingleBrowserFlagOn();
}

bool HomeTabSelectionUtility::isHomeTabShown() {
    return WebShell::isWebShellActive();
}

void HomeTabSelectionUtility::showHomeTab(bool force) {
    if (!force && !isHomeTabEnabled())
        return;
    HomeTabBaseController* const controller = HomeTabSimpleFactory::createHomeTab(HomeTabType::UDAHomeTab);
    controller->isLaunched() ? void(WebShell::ensureWebShell(controller)) : controller->launch();
}

void HomeTabSelectionUtility::launchUDAHomeTab() {
    HomeTabSimpleFactory::createHomeTab(HomeTabType::UDAHomeTab)->launch();
}

void HomeTabSelectionUtility::reloadUDAHomeTab() {
    HomeTabSimpleFactory::destroyHomeTab();
    launchUDAHomeTab();
}

bool HomeTabSelectionUtility::openProject(const Ks::HString& projectId) {
    HomeTabBaseController* const controller = HomeTabSimpleFactory::getActiveHomeTab();
    const auto project = Ks::CloudBrowser::Browser::get()->getGroupByIdAsync(projectId);
    if (!controller || !isHomeTabShown() || !project || !project->rootFolder())
        return false;
    controller->openProject(*project);
    return true;
}

void HomeTabSelectionUtility::hubSwitchCancelled() {
    // The page that asked is the one that the user sees, in its tab or in the data panel.
    HomeTabBaseController* const inTab = HomeTabSimpleFactory::getActiveHomeTab();
    (inTab && isHomeTabShown() ? inTab : SingleBrowserHomeTabController::get())->hubSwitchCancelled();
}

HomeTabType HomeTabSelectionUtility::getCurrentActiveHomeTab() {
    const HomeTabBaseController* controller = HomeTabSimpleFactory::getActiveHomeTab();
    return controller && controller->isLaunched() ? controller->homeTabType() : HomeTabType::NoHomeTab;
}

bool HomeTabSelectionUtility::isHomeTabDefaultStartupPreviewOptionOpted() {
    const auto* feature = Ks::FeaturePacks::FeaturePack::findFeature(startupPreviewFeature);
    return feature && feature->isEnabled();
}

void HomeTabSelectionUtility::hideTextCommandsOnHomeIfNeeded() {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    if (workspace && Ks::ApplicationOptions::isProductionConfig())
        LayoutUtil::setAreaVisibility(workspace, Ks::UniqueString::find("TextCommands"), false);
}

HomeTabBaseController* HomeTabSimpleFactory::createHomeTab(HomeTabType type) {
    HomeTabBaseController* const controller =
        type == HomeTabType::UDAHomeTab ? getHomeTabController() : nullptr;
    if (controller != currentHomeTab)
        destroyHomeTab();
    return currentHomeTab = controller;
}

void HomeTabSimpleFactory::destroyHomeTab() {
    if (HomeTabBaseController* const controller = std::exchange(currentHomeTab, nullptr))
        controller->forceClose();
}

}  // namespace Ku::Commands
