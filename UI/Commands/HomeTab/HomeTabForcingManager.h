#pragma once

namespace Ku::Commands {

class HomeTabPage;

/// Makes the home tab the start-up screen: always for new users, and for others if a rollout flag is on and
/// they haven't declined it.
class HomeTabForcingManager {
public:
    enum class UserType { NewUser, PersonalHubMigratedUser, ExistingUser };

    /// `page` reports to analytics what was forced or chosen.
    explicit HomeTabForcingManager(HomeTabPage& page) : page_(page) {}

    /// Called at each launch of the home tab. Applies the rule for new users or the one for others.
    void launch(bool isNewUser);
    void handleFeatureFlagsDownloaded();
    /// Records the start-up preference as the user's own choice. Does nothing while these rules are changing
    /// it, during a sign-in, or when nobody is signed in.
    void handleStartupPreferenceChanged();
    bool isHomeTabForced() const { return homeTabForced_; }

private:
    /// Makes the home tab the start-up screen if the rule for this type of user says so.
    void shouldForceHomeTabToUser(UserType type);
    /// Makes the home tab the start-up screen without checking a rule, at most once for each launch.
    void updateHomeTabDefaultOptions();
    void setPreference(bool homeTab);

    HomeTabPage& page_;
    bool homeTabForced_ = false;
    bool defaultOptionsUpdated_ = false;
    bool homeForcedAnalyticsPending_ = true;
    bool changingPreference_ = false;
};

}  // namespace Ku::Commands
