#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"

#include <map>
#include <memory>

namespace Ks {

/// The settings file: flags, switches, feature packs and fixed options, with the values that ordinary users
/// have. For a name that isn't in the file, the caller's default applies. Text commands, tests and some
/// features can override values until the program ends.
class Settings {
public:
    static Settings* get();

    /// The value with this name in a group ("flags", "switches", "options" …). Not valid when there is none.
    JSONRef value(std::string_view group, std::string_view name) const;
    std::vector<HString> names(std::string_view group) const;
    void override(std::string_view group, std::string_view name, const JSONRef& value);
    void removeOverrides();

private:
    Settings();
    JSONNode shipped_, overrides_;
    mutable std::mutex mutex_;
};

/// Flags that switch features on or off, or choose between their variants.
class FlagsManager {
public:
    static FlagsManager* get();

    bool isOn(std::string_view name, bool otherwise = true) const;
    HString text(std::string_view name, std::string_view otherwise = {}) const;
    int number(std::string_view name, int otherwise) const;

    void set(std::string_view name, bool value);
    void set(std::string_view name, int value);
    void set(std::string_view name, std::string_view value);
    void set(std::string_view name, const char* value) { set(name, std::string_view(value)); }

private:
    void set(std::string_view name, const JSONRef& value);
};

/// Reads the same flags as `FlagsManager`, by wide names. A flag is set if its value is the text "yes".
class GlobalFeatureFlagManager {
public:
    static GlobalFeatureFlagManager* get();
    bool isSet(std::wstring_view name) const { return value(name) == L"yes"; }
    IString value(std::wstring_view name) const;
};

/// Flags that a hub can set for its members. For other flags, the value for all users is returned.
class HubFlagsManager {
public:
    static HubFlagsManager* get();
    HString value(std::string_view hub, std::string_view name) const;
};

/// Tells that flags may have changed: one was set, the user's session has started, or the service has sent
/// flags. Only `FlagsManager::set` fills `previousValues`, with the former value of the flag that it sets.
class FeatureFlagsDownloadEvent : public Event {
public:
    using Values = std::map<HString, HString>;
    explicit FeatureFlagsDownloadEvent(Values previous = {}) : previous_(std::move(previous)) {}
    const Values& previousValues() const { return previous_; }

private:
    Values previous_;
};

class FlagsManagerEventSite : public EventSite {
public:
    virtual void featureFlagsDownloaded(FeatureFlagsDownloadEvent&) {}
    virtual void featureFlagsContextDownloaded(FeatureFlagsDownloadEvent&) {}
    virtual void featureFlagsChanged(FeatureFlagsDownloadEvent&) {}
};

class FlagsManagerEventSource : public EventSource<FlagsManagerEventSite> {
public:
    static FlagsManagerEventSource* get();
    void fireFeatureFlagsDownloaded(FeatureFlagsDownloadEvent& event) {
        fire(&FlagsManagerEventSite::featureFlagsDownloaded, event);
    }
    void fireFeatureFlagsContextDownloaded(FeatureFlagsDownloadEvent& event) {
        fire(&FlagsManagerEventSite::featureFlagsContextDownloaded, event);
    }
    void fireFeatureFlagsChanged(FeatureFlagsDownloadEvent& event) {
        fire(&FlagsManagerEventSite::featureFlagsChanged, event);
    }
};

namespace FeaturePacks {

/// A preview feature that the user can switch on or off. The choice is stored.
class Feature {
public:
    Feature(HString name, bool defaultState) : name_(std::move(name)), defaultState_(defaultState) {}
    const HString& name() const { return name_; }
    bool defaultState() const { return defaultState_; }
    bool isEnabled() const;
    void enable(bool value);

private:
    const HString name_;
    const bool defaultState_;
};

class FeaturePack {
public:
    explicit FeaturePack(HString name) : name_(std::move(name)) {}

    /// Null when there is no such pack or feature.
    static FeaturePack* findFeaturePack(std::string_view name);
    static Feature* findFeature(std::string_view name);
    /// Does nothing when there is no feature with this name.
    static void enable(std::string_view feature, bool value);

    const HString& name() const { return name_; }
    const std::vector<std::unique_ptr<Feature>>& features() const { return features_; }

private:
    static std::vector<std::unique_ptr<FeaturePack>>& all();
    const HString name_;
    std::vector<std::unique_ptr<Feature>> features_;
};

}  // namespace FeaturePacks

/// A switch in the settings file. It is read like a function: `if (Utility::openAtTimeEnabled())`.
class Switch {
public:
    constexpr explicit Switch(const char* name) : name_(name) {}
    bool operator()() const;
    void set(bool value) const;

private:
    const char* name_;
};

namespace Utility {

#define KS_SWITCH(name) inline constexpr Switch name(#name)
KS_SWITCH(appStreamHasLocalStorageAccess);
KS_SWITCH(CopyWithExternalComponentsEnabled);
KS_SWITCH(copyWithDrawingsEnabled);
KS_SWITCH(cwdDependentServicesCheckDisabled);
KS_SWITCH(historicVersionCopyEnabled);
KS_SWITCH(isAppStreamMachine);
KS_SWITCH(isBrightwaterOptInEnabledHub);
KS_SWITCH(isBuildMachine);
KS_SWITCH(isConfigurationsEnabled);
KS_SWITCH(isConfigurationsExportConfigurableAssemblyEnabled);
KS_SWITCH(isConfigurationsLineageMilestoneEnabled);
KS_SWITCH(isConfigVersionsOnDemandEnabled);
KS_SWITCH(isDesignCopyFromSampleProjectEnabled);
KS_SWITCH(isImplicitReservationEnabled);
KS_SWITCH(isRegionalizationEnabled);
KS_SWITCH(isUserProfileV2APIsEnabled);
KS_SWITCH(isVeltraTeamGatewayAPIsEnabled);
KS_SWITCH(isVersionRebrandingEnabled);
KS_SWITCH(openAsLatestEnabled);
KS_SWITCH(openAtTimeEnabled);
KS_SWITCH(openCrashRecoveryWithRGEnabled);
KS_SWITCH(openWithRGEnabled);
KS_SWITCH(selworthCopyAndSaveOutdatedDrawingEnabled);
KS_SWITCH(selworthCopyDrawingsEnabled);
KS_SWITCH(selworthCopyMultiSelectEnabled);
KS_SWITCH(selworthSaveAsConfigDesignDrawingEnabled);
KS_SWITCH(selworthSaveAsSingleConfigDrawingEnabled);
KS_SWITCH(selworthSaveasIncludeOutdatedDrawingEnabled);
KS_SWITCH(shouldUseLiveDataFromBusinessHub);
KS_SWITCH(showCeMigrationExperience);
KS_SWITCH(useGraphQLForPropertyReadWritesAndEventing);
#undef KS_SWITCH

namespace DeleteWithReference {
inline constexpr Switch enabled{"DeleteWithReference"};
}
namespace FolderPermissions {
inline constexpr Switch enabled{"FolderPermissions"};
inline constexpr Switch isMPCNotificationsEnabled{"isMPCNotificationsEnabled"};
}  // namespace FolderPermissions
namespace Pim {
inline constexpr Switch isResilientSaveEnabled{"isResilientSaveEnabled"};
}
namespace RecycleBin {
inline constexpr Switch enabled{"RecycleBin"};
}

/// Whether messages mention the recycle bin, to which deleted items are always moved. The parameter is the id
/// of a hub, but the answer is the same for all hubs.
inline bool useRecycleBin(std::string_view) {
    return RecycleBin::enabled();
}
int concurrentPropertyValueInt();
HString concurrentPropertyValueString();
int isPreferencesUploadDialogKillControlFlagInt();

}  // namespace Utility

namespace AssemblyUtility {
/// Whether the user chooses the kind of a new design: a part, an assembly, or both in one.
inline constexpr Switch assemblyExperienceModeEnabled{"AssemblyExperience"};
}  // namespace AssemblyUtility

namespace VASUtil {
/// Whether the program runs as part of a service, without a user and without pages.
inline constexpr Switch isVASContext{"isVASContext"};
}  // namespace VASUtil
inline constexpr Switch isPreReleaseBuild{"isPreReleaseBuild"};

}  // namespace Ks
