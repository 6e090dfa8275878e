#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Commands/FirstLaunch/FirstLaunch.h"

#include <optional>

namespace Ku {

/// Decides whether a new user gets the form with questions, and whether the program starts with the home tab
/// or with a design. Must be used on the user-interface thread.
class FirstLaunchMgr : private Ks::PulsaroEventSite,
                       private Ks::OptionEventSite,
                       private Ks::FlagsManagerEventSite,
                       private Ks::DocumentEventSite {
public:
    static FirstLaunchMgr* get();

    /// Whether the form for new users must be shown. Decided once for each sign-in.
    bool shouldLaunchPersonalization();
    void setPersonalizationCompleted(bool completed);
    /// From the next sign-in on, a user who has seen the intent selector, a shorter form, doesn't get the
    /// form for new users.
    void setIntentSelectorShown();
    /// Forgets that the user has seen or completed these forms. The next call of
    /// `shouldLaunchPersonalization` decides again.
    void resetAndSaveDialogState();
    /// Changes the date since which accounts count as new, in milliseconds since 1970. Null restores the
    /// usual date.
    void setTestEligibleDate(std::optional<std::uint64_t> date) { testEligibleDate_ = date; }
    static void reportCanShowIntentSelector(const Ks::IString& show, const Ks::IString& reason);
    static void reportCanShowPersonalization(const Ks::IString& show, const Ks::IString& reason, bool cached);

    /// The intents that the user may choose from, in the order of the form. An intent is a field of work,
    /// such as design or electronics. The numbers are values of `EUserIntent`.
    static constexpr std::uint32_t offeredIntents[] = {2, 4, 16, 128, 32, 8};
    /// For example "eDesign". Empty for a combination of intents.
    static Ks::HString userIntentName(std::uint32_t intent);
    static Ks::HString getFirstLaunchIntentAsStr();
    static void setIntent(std::uint32_t intent);

    /// Shows the home tab. If it isn't available, queues a new design, unless one is open. With
    /// `closeDocuments`, first closes all designs and the home tab. Without `force`, tests get at most the
    /// home tab, and nothing is shown during a sign-out.
    void zeroDocLaunch(bool closeDocuments, bool force);
    /// True only while `zeroDocLaunch` runs.
    bool isZeroDocLaunched() const { return launching_; }
    /// Queues a new design, unless one is open or the program starts with only the home tab. `force` means
    /// that the home tab has to be shown, so the design stays behind it. Returns whether the design is in
    /// front.
    static bool ensureStartupDocument(bool force);
    /// Tells the user, only once, that the home tab appears after the last design was closed. With `force`,
    /// tells him again.
    static void showZeroDocNotification(bool force);

    // Each flag takes effect as soon as it is turned on. If it is turned off, it keeps its effect until the
    // next sign-in, so that the home tab doesn't disappear while the user works.
    bool isUdaHomeTabFlagOn() { return homeFlag_.isOn(); }
    bool isHomeTabOnSingleBrowserFlagOn() { return singleBrowserFlag_.isOn(); }
    /// With null, the flag is read again when it is needed next.
    void overrideHomeAvailable(std::optional<bool> value) { homeFlag_.value = value; }
    void overrideHomeEnabledInSingleBrowser(std::optional<bool> value) { singleBrowserFlag_.value = value; }

private:
    struct CachedFlag {
        bool isOn();
        /// If the event turns the flag on, stores the new value and returns true.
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
    void documentPostActivate(Ks::DocumentEvent&) override;

    /// The user whose state is loaded, as `OptionMgr::userFolderId` names him.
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

/// Starts a daily check for tips that fit the user's field of work.
void scheduleNurtureNotifications();

namespace FirstLaunchUtils {
/// Whether the environment variable SKIP_FIRST_LAUNCH is "YES".
bool isSkipped();
/// Whether there is work to recover after a crash. That is offered before any welcome.
bool needToShowDocumentRecoveryDialog();
/// True only for the value "yes". If `override` isn't empty, it is used instead of the flag's value.
bool isFeatureFlagEnabled(const Ks::IString& name, const Ks::IString& override);
}  // namespace FirstLaunchUtils

}  // namespace Ku
