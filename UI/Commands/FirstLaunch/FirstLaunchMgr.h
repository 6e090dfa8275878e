#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Session/BaseAuth.h"

#include <optional>

namespace Ku {

/// Knows what a new user has still to be asked, and whether the program starts with the home tab or with a
/// design. Used on the user-interface thread only.
class FirstLaunchMgr : private Ks::PulsaroEventSite,
                       private Ks::OptionEventSite,
                       private Ks::FlagsManagerEventSite,
                       private Ks::DocumentEventSite {
public:
    static FirstLaunchMgr* get();

    /// Whether the form for new users is due. Decided once for each sign-in.
    bool shouldLaunchPersonalization();
    void setPersonalizationCompleted(bool completed);
    /// Who has seen the choice of an intent is not asked by the form again.
    void setIntentSelectorShown();
    /// Has the next `shouldLaunchPersonalization` decide anew.
    void resetAndSaveDialogState();
    /// Replaces the date, in milliseconds since 1970, from which on accounts count as new.
    void setTestEligibleDate(std::optional<std::uint64_t> date) { testEligibleDate_ = date; }
    static void reportCanShowIntentSelector(const Ks::IString& show, const Ks::IString& reason);
    static void reportCanShowPersonalization(const Ks::IString& show, const Ks::IString& reason, bool cached);

    /// The intents that the user may choose from.
    static constexpr std::uint32_t offeredIntents[] = {2, 4, 16, 128, 32, 8};
    /// As in "eDesign"; empty for a combination of intents.
    static Ks::HString userIntentName(std::uint32_t intent);
    static Ks::HString getFirstLaunchIntentAsStr();
    static void setIntent(std::uint32_t intent);

    /// Shows the home tab or queues a new design, for a window that has nothing to show. Unless forced, it
    /// does nothing in tests and during a sign-out.
    void zeroDocLaunch(bool closeDocuments, bool force);
    /// True only while `zeroDocLaunch` runs.
    bool isZeroDocLaunched() const { return launching_; }
    /// Queues a new design, unless the user starts with the home tab alone. With `force` the home tab stays
    /// in front. Returns whether the user will see the design.
    static bool ensureStartupDocument(bool force);
    /// Tells the user once that the home tab follows the last design.
    static void showZeroDocNotification(bool force);

    // Each flag is read once for each sign-in: the home tab doesn't go away under the user's hands.
    bool isUdaHomeTabFlagOn() { return homeFlag_.isOn(); }
    bool isHomeTabOnSingleBrowserFlagOn() { return singleBrowserFlag_.isOn(); }
    /// Without a value, the flag is read again.
    void overrideHomeAvailable(std::optional<bool> value) { homeFlag_.value = value; }
    void overrideHomeEnabledInSingleBrowser(std::optional<bool> value) { singleBrowserFlag_.value = value; }

private:
    struct CachedFlag {
        bool isOn();
        /// Takes over the flag's new value if the event turns it on.
        bool turnsOn(const Ks::FeatureFlagsDownloadEvent& event);
        const char* name;
        std::optional<bool> value = {};
    };

    FirstLaunchMgr();

    void followUser();
    void loadState();
    void saveState() const;
    bool isEligible();
    std::optional<bool> isRecentAccount() const;
    void relaunchHome(bool resetHome, bool relaunchZeroDoc);
    void followFlags(const Ks::FeatureFlagsDownloadEvent& event, const Ks::HString& how);

    void onAuthenticated(Ks::AuthenticationEvent&) override { followUser(); }
    void onLoggedOut(Ks::AuthenticationEvent&) override;
    void optionValueChanged(Ks::OptionEvent& event) override;
    void featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent& event) override {
        followFlags(event, "Downloaded");
    }
    void featureFlagsChanged(Ks::FeatureFlagsDownloadEvent& event) override { followFlags(event, "Changed"); }
    void documentClosing(Ks::DocumentEvent&) override;

    /// The folder name of the user whose state is loaded.
    Ks::HString user_;
    std::optional<bool> decision_;
    std::optional<std::uint64_t> testEligibleDate_;
    bool intentSelected_ = false;
    bool intentSelectorShown_ = false;
    bool personalizationCompleted_ = false;

    bool launching_ = false;
    CachedFlag homeFlag_{"veltra-hometab-uda"};
    CachedFlag singleBrowserFlag_{"data-hometabonsinglebrowser"};
};

/// From now on, looks once a day for a tip that fits the user's field of work.
void scheduleNurtureNotifications();

namespace FirstLaunchUtils {
/// Whether a person sits at the program. Nothing is shown unasked to scripts, tests and services.
bool isAttended();
/// Whether the environment says to leave out the first launch.
bool isSkipped();
/// Whether a crash has left work behind, which comes before any welcome.
bool needToShowDocumentRecoveryDialog();
/// Only "yes" is on. An `override` that is not empty goes before the flag; a flag without a value is off.
bool isFeatureFlagEnabled(const Ks::IString& name, const Ks::IString& override);
}  // namespace FirstLaunchUtils

}  // namespace Ku
