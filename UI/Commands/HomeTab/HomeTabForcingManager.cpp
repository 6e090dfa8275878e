#include "UI/Commands/HomeTab/HomeTabForcingManager.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Commands/HomeTab/HomeTabPage.h"

#include <QtCore/QScopedValueRollback>

namespace Ku::Commands {

namespace {

bool isRolledOut(HomeTabForcingManager::UserType type) {
    return Ks::FlagsManager::get()->isOn(type == HomeTabForcingManager::UserType::ExistingUser
                                             ? "data-defaulthome-existinguser-rollout"
                                             : "data-defaulthome-phruser-rollout",
                                         false);
}

}  // namespace

void HomeTabForcingManager::launch(bool isNewUser) {
    homeTabForced_ = isNewUser;
    defaultOptionsUpdated_ = false;
    shouldForceHomeTabToUser(isNewUser ? UserType::NewUser : UserType::ExistingUser);
}

void HomeTabForcingManager::shouldForceHomeTabToUser(UserType type) {
    if (type == UserType::NewUser)
        return updateHomeTabDefaultOptions();
    const auto* options = Ks::GeneralOptionGroup::get();
    if (options->homeTabAsStartupExperience() || options->dontWantAppHomeAsStartUpScreen.value() ||
        !isRolledOut(type))
        return;
    updateHomeTabDefaultOptions();
    page_.sendAnalyticsEvent("Home_forced");
}

void HomeTabForcingManager::handleFeatureFlagsDownloaded() {
    if (Ks::FlagsManager::get()->text("user.phr.migrated") == "true") {
        shouldForceHomeTabToUser(UserType::PersonalHubMigratedUser);
        // At the sign-in, the user was taken for a new one, who always gets the home tab. But he has only
        // migrated from a personal hub, and such users don't get it until their rollout flag is on.
        if (homeTabForced_ && defaultOptionsUpdated_ && !isRolledOut(UserType::PersonalHubMigratedUser)) {
            setPreference(false);
            homeTabForced_ = false;
        }
    } else if (homeTabForced_) {
        updateHomeTabDefaultOptions();
        if (std::exchange(homeForcedAnalyticsPending_, false))
            page_.sendAnalyticsEvent("Home_forced");
    }
}

void HomeTabForcingManager::handleStartupPreferenceChanged() {
    if (changingPreference_ || Ks::BaseAuth::globalInstance()->isLoggingIn() ||
        !Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return;
    auto* const options = Ks::GeneralOptionGroup::get();
    const bool wanted = options->homeTabAsStartup();
    options->dontWantAppHomeAsStartUpScreen(!wanted);
    // The preference is now the user's own choice, so flags that are downloaded later don't change it.
    homeTabForced_ = defaultOptionsUpdated_ = false;
    page_.sendAnalyticsEvent(wanted ? "Home_Preference_Default_Selected"
                                    : "Home_Preference_Default_Deselected");
}

void HomeTabForcingManager::updateHomeTabDefaultOptions() {
    if (!std::exchange(defaultOptionsUpdated_, true))
        setPreference(true);
}

void HomeTabForcingManager::setPreference(bool homeTab) {
    const QScopedValueRollback changing(changingPreference_, true);
    Ks::GeneralOptionGroup::get()->setHomeTabAsStartupExperience(homeTab);
    Ks::OptionMgr::get()->save();
}

}  // namespace Ku::Commands
