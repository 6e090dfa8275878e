#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/UniqueString.h"

#include <atomic>
#include <filesystem>

namespace Ks {

/// Options for the start and the user's field of work, and preferences that many features use.
class GeneralOptionGroup : public OptionGroup {
public:
    /// The user's fields of work. Several can be combined.
    enum EUserIntent : std::uint32_t {
        eNotSelectedYet = 0,
        eOther = 1,
        eDesign = 2,
        eCAM = 4,
        eGenerative = 8,
        eElectronics = 16,
        eSimulation = 32,
        eSurfacing = 64,
        eDrawing = 128
    };
    /// The kind of document that the New command creates.
    enum DocumentTypes : std::uint32_t {
        veltraDesign = 0,
        electronicsDesign = 1,
        partDesign = 2,
        assemblyDesign = 3,
        electronicsLibrary = 4
    };

    static GeneralOptionGroup* get();

    Option<int> userIntentOption{"FirstLaunchUserIntent", eNotSelectedYet, this};
    Option<int> selectedUserIntentOption{"SelectedUserIntent", eNotSelectedYet, this};
    Option<int> defaultDocumentTypeOption{"DefaultDocument", veltraDesign, this};
    /// If true, the user has chosen the kind of document, and it no longer changes with the field of work.
    Option<bool> defaultDocumentTypeOverriden{"DefaultDocumentOverridden", false, this};
    /// The unit of length of new designs: "mm", "cm", "m", "in" or "ft".
    Option<IString> generalUnit{"GeneralUnit", L"mm", this};
    /// The preference "Start with": 0 home tab, 1 a new document. `FirstLaunchMgr` keeps it in step with
    /// `homeTabAsStartup`, which decides what is shown.
    Option<int> defaultVeltraStartup{"DefaultVeltraStartup", 0, this};
    Option<bool> homeTabAsStartup{"HometabAsStartupExperience", true, this};
    Option<bool> dontWantAppHomeAsStartUpScreen{"DontWantAppHomeAsStartUpScreen", false, this};
    Option<bool> showHomeTabInOffline{"ShowHomeTabInOffline", true, this};
    Option<bool> notifyFirstTimeZeroDoc{"NotifyFirstTimeZeroDoc", true, this};
    Option<int> lastNotificationShown{"LastNotificationShown", 0, this};
    Option<int> loginCount{"LoginCount", 0, this};
    Option<IString> triggeredWorkspaceList{"TriggeredWorkspaces", L"", this};
    /// The kind of program that the user has used before: 1 design, 2 electronics, 8 manufacturing; 0
    /// unknown.
    Option<int> selectedSoftwareSolution{"SelectedSoftwareSolution", 0, this};
    Option<bool> notifyPartAssemblyWorkflow{"NotifyPartAssemblyWorkflow", true, this};
    Option<bool> warnDrawingCopyLimitExceeded{"WarnDrawingCopyLimitExceeded", true, this};
    Option<bool> enableNonDestructiveUpload{"EnableNonDestructiveUpload", true, this};
    Option<bool> savePreviewEnabled{"SavePreviewEnabled", true, this};
    Option<bool> refValidationOn{"RefValidationOn", true, this};
    Option<bool> autoRecordScript{"AutoRecordScript", false, this};
    Option<bool> workflowTestsOn{"WorkflowTestsOn", false, this};
    Option<bool> inDevelopmentCode{"InDevelopmentCode", false, this};
    Option<bool> logApphomePerfomance{"LogApphomePerformance", false, this};
    Option<IString> cdeLogLevel{"cdeLogLevel", L"", this};
    Option<bool> disableDataPanelCollabAvatarsCommands{"DisableDataPanelCollabAvatarsCommands", false, this};
    Option<double> offlineExpiredPeriod{"OfflineExpiredPeriod", 14, this};  // days

    std::uint32_t userIntent() const { return std::uint32_t(userIntentOption()); }
    void userIntent(std::uint32_t value) { userIntentOption(int(value)); }
    std::uint32_t selectedUserIntent() const { return std::uint32_t(selectedUserIntentOption()); }
    void selectedUserIntent(std::uint32_t value) { selectedUserIntentOption(int(value)); }
    /// The name for users, such as "Design".
    static IString userIntentName(std::uint32_t intent, bool localized = true);

    std::uint32_t defaultDocumentType() const { return std::uint32_t(defaultDocumentTypeOption()); }
    void defaultDocumentType(std::uint32_t value) { defaultDocumentTypeOption(int(value)); }
    void syncIntentWithDefaultDocumentType();
    /// The asset type of the documents that the New command creates.
    const UniqueString* getAssetTypeForSelectedDefaultDocument() const;

    bool homeTabAsStartupExperience() const { return homeTabAsStartup() && startupExperienceAvailable_; }
    void setHomeTabAsStartupExperience(bool value) { homeTabAsStartup(value); }
    /// Called when the program has found out whether this user can have the home tab. If not, the preference
    /// for the home tab at the start has no effect.
    void enableHomeTabAsStartupExperience() { startupExperienceAvailable_ = true; }
    void disableHomeTabAsStartupExperience() { startupExperienceAvailable_ = false; }
    void refreshDefaultVeltraStartup() { defaultVeltraStartup(homeTabAsStartup() ? 0 : 1); }
    /// Whether the program can run without an open document.
    static bool isZeroDocSupported();
    static bool isZeroDocTestingEnabled();
    static bool isIntentDrivenDesignExperienceOptionId(std::string_view id) {
        return id == "FirstLaunchUserIntent";
    }

    int getLoginCount() const { return loginCount(); }
    void setLoginCount(int value) { loginCount(value); }
    void setRefValidationOn(bool value) { refValidationOn(value); }

    std::vector<IString> triggeredWorkspaces() const;
    bool triggeredWorkspacesContain(const IString& workspace) const;
    void addTriggeredWorkspace(const IString& workspace);
    void clearTriggeredWorkspaces() { triggeredWorkspaceList(L""); }

private:
    GeneralOptionGroup() : OptionGroup("General") {}
    std::atomic<bool> startupExperienceAvailable_{true};
};

/// Options that are needed before the sign-in, such as language and theme.
class BootstrapOptionGroup : public OptionGroup {
public:
    static BootstrapOptionGroup* get();

    /// A language such as "de-DE". The desktop's language until the user chooses another one.
    Option<IString> userLanguage{"UserLanguage", desktopLanguage(), this};
    /// "loomis-light-gray", "loomis-dark-gray" or "loomis-dark-blue".
    Option<IString> theme{"Theme", L"loomis-light-gray", this};
    Option<bool> enableDebugAnalytics{"EnableDebugAnalytics", false, this};

    bool isThemeOption(const OptionBase* option) const { return option == &theme; }
    /// The user's language in the form that a service expects, such as "DEU" for "WikiVeltra" and "Bitly",
    /// and "de-DE" for all others.
    IString userLanguageToServiceLocale(std::string_view service) const;

private:
    BootstrapOptionGroup() : OptionGroup("Bootstrap") {}
    static IString desktopLanguage();
};

namespace ThemeUtility {
/// The name that pages use for the theme. For an unknown theme, returns the light one.
IString getThemeName(const IString& theme);
bool isDark(const IString& theme);
}  // namespace ThemeUtility

class NetworkOptionGroup : public OptionGroup {
public:
    static NetworkOptionGroup* get();

    Option<bool> workInManualOfflineMode{"WorkInManualOfflineMode", false, this};
    Option<bool> workInOfflineModeOnUpdatePending{"WorkInOfflineModeOnUpdatePending", false, this};
    Option<IString> lastUserId{"LastUserId", L"", this};
    Option<IString> lastFullUserName{"LastFullUserName", L"", this};
    Option<IString> proxyUser{"ProxyUser", L"", this};
    /// Not stored, since passwords must not be in a settings file.
    IString proxyPassword() const;
    void proxyPassword(const IString& password);

private:
    NetworkOptionGroup() : OptionGroup("Network") {}
    mutable std::mutex mutex_;
    IString proxyPassword_;
};

class CloudOptionGroup : public OptionGroup {
public:
    static CloudOptionGroup* get();

    Option<bool> offlineWorkflowsEnabled{"OfflineWorkflowsEnabled", true, this};
    Option<IString> liveDataUrnKey{"LiveDataUrnKey", L"", this};
    Option<IString> liveDataHubKey{"LiveDataHubKey", L"", this};

    /// The address of the local service's pages. It changes with each start, so it is not stored.
    IString homePageURL() const;
    void homePageURL(const IString& address);

private:
    CloudOptionGroup() : OptionGroup("Cloud") {}
    mutable std::mutex mutex_;
    IString homePageURL_;
};

class AutoSaveOptionsGroup : public OptionGroup {
public:
    static AutoSaveOptionsGroup* get();

    Option<bool> performCrashRecovery{"PerformCrashRecovery", true, this};
    Option<bool> crashRecoveryDuringTests{"CrashRecoveryDuringTests", false, this};
    Option<int> crashRecoveryTime{"CrashRecoveryTime", 5, this};  // minutes
    Option<bool> performAutoSaveOnClose{"PerformAutoSaveOnClose", false, this};

    /// Returns the folder for the recovery copies of the signed-in user, and creates it if it doesn't exist.
    std::filesystem::path crashRecoveryLocation() const;
    void switchUserRecoveryLocation() const { crashRecoveryLocation(); }

private:
    AutoSaveOptionsGroup() : OptionGroup("AutoSave") {}
};

class ProductUsageDataGroup : public OptionGroup {
public:
    static ProductUsageDataGroup* get();
    Option<bool> dapEnabled{"DapEnabled", true, this};

private:
    ProductUsageDataGroup() : OptionGroup("ProductUsageData") {}
};

class DConfigOptionGroup : public OptionGroup {
public:
    static constexpr int configuredDesignChoice = 1;
    static DConfigOptionGroup* get();
    Option<int> exportConfiguredCompsAsConfiguredDesigns{"ExportConfiguredCompsAsConfiguredDesigns", 0, this};

private:
    DConfigOptionGroup() : OptionGroup("DConfig") {}
};

}  // namespace Ks

namespace Ku {

/// The hub in which the user has worked last. Despite the name of this class, the options are uploaded with
/// the user's other preferences, and so get to other computers too.
class UserMachineSpecificOptionGroup : public Ks::OptionGroup {
public:
    static UserMachineSpecificOptionGroup* get();

    Ks::Option<Ks::IString> lastUserHubUrl{"LastUserHubUrl", L"", this};
    Ks::Option<Ks::IString> lastUserHubName{"LastUserHubName", L"", this};
    Ks::Option<Ks::IString> lastUserHubRegionId{"LastUserHubRegionId", L"", this};
    Ks::Option<Ks::IString> lastUserHubUserId{"LastUserHubUserId", L"", this};
    Ks::Option<Ks::IString> lastUserHubUserRole{"LastUserHubUserRole", L"", this};

    void loadForCurrentUser();

private:
    UserMachineSpecificOptionGroup() : OptionGroup("UserMachineSpecific") {}
};

}  // namespace Ku
