#pragma once

#include "Platform/Base/Option.h"

namespace Ku {

/// The user's settings for the window and its panels.
class UIBaseOptionGroup : public Ks::OptionGroup {
public:
    static UIBaseOptionGroup* get();

    enum eMouseNavigationMode { veltra = 0, contoura = 1, artifex = 2, solid = 3, buildlet = 4, grindel = 5 };
    enum HealthStatusVisibilityEnum { healthDefault = 0, healthShow = 1, healthHide = 2 };

    // ---- panels that the user wants to see
    Ks::Option<bool> wantToShowDataPanel{"WantToShowDataPanel", false, this};
    Ks::Option<bool> wantToShowCommandPalette{"WantToShowCommandPalette", true, this};
    Ks::Option<bool> wantToShowQMLCommandPalette{"WantToShowQMLCommandPalette", true, this};
    Ks::Option<bool> wantToShowActivityFeed{"WantToShowActivityFeed", false, this};
    Ks::Option<bool> wantToShowBrowser{"WantToShowBrowser", true, this};
    Ks::Option<bool> wantToShowNavigationToolbar{"WantToShowNavigationToolbar", true, this};
    Ks::Option<bool> wantToShowPerformanceOverlay{"WantToShowPerformanceOverlay", false, this};
    Ks::Option<bool> wantToShowTextCommands{"WantToShowTextCommands", false, this};
    Ks::Option<bool> wantToShowApplicationBar{"WantToShowApplicationBar", true, this};
    Ks::Option<bool> wantToShowOrientix{"WantToShowOrientix", true, this};
    Ks::Option<bool> showDebugDialog{"ShowDebugDialog", false, this};
    /// "x,y" on the screen.
    Ks::Option<Ks::IString> debugDialogPos{"DebugDialogPos", L"400,300", this};

    // ---- the guide and first steps
    /// Whether the user wants the guide, which is hidden in workspaces without one.
    Ks::Option<bool> showGuidePanel{"ShowGuidePanel", false, this};
    /// Whether the guide was last shown or hidden, which a new layout of the window repeats.
    Ks::Option<bool> guidePanelVisible{"GuidePanelVisible", false, this};
    Ks::Option<bool> showGuideFirstCloseNotification{"ShowGuideFirstCloseNotification", true, this};
    Ks::Option<int> guideNotificationCount{"GuideNotificationCount", 0, this};
    Ks::Option<bool> gettingStartedPaletteVisible{"GettingStartedPaletteVisible", false, this};
    Ks::Option<bool> showManyformPreviewMsg{"ShowManyformPreviewMsg", true, this};
    Ks::Option<Ks::IString> lastLayoutFeatures{"LastLayoutFeatures", L"{}", this};
    Ks::Option<Ks::IString> lastSurveyTime{"LastSurveyTime", L"", this};
    Ks::Option<Ks::IString> lastVersionLaunched{"LastVersionLaunched", L"", this};
    Ks::Option<HealthStatusVisibilityEnum> healthStatusVisibility{"HealthStatusVisibility", healthDefault,
                                                                  this};
    /// The notices that the user wants, with a bit for each kind. The only kind so far is the invitation to a
    /// survey.
    static constexpr int shareYourThoughts = 4;
    Ks::Option<int> userNotificationSettings{"UserNotificationSettings", shareYourThoughts, this};
    Ks::Option<Ks::IString> CADExperience{"CADExperience", L"", this};

    // ---- navigation in the canvas
    Ks::Option<eMouseNavigationMode> mouseNavigationMode{"MouseNavigationMode", veltra, this};
    Ks::Option<bool> reverseZoomDirection{"ReverseZoomDirection", false, this};
    Ks::Option<bool> useZoomWindowView{"UseZoomWindowView", false, this};
    Ks::Option<bool> useContrainedOrbit{"UseContrainedOrbit", true, this};
    Ks::Option<bool> cameraPivotEnabled{"CameraPivotEnabled", true, this};

    // ---- increments for dragging, one for each unit of length
    Ks::Option<bool> wantIncrementalMove{"WantIncrementalMove", false, this};
    Ks::Option<bool> wantAdaptiveIncrements{"WantAdaptiveIncrements", true, this};
    Ks::Option<bool> wantFixedIncrements{"WantFixedIncrements", false, this};
    Ks::Option<double> fixedAngleIncrement{"FixedAngleIncrement", 5.0, this};
    Ks::Option<double> fixedDistanceIncrementInMM{"FixedDistanceIncrementInMM", 5.0, this};
    Ks::Option<double> fixedDistanceIncrementInCM{"FixedDistanceIncrementInCM", 1.0, this};
    Ks::Option<double> fixedDistanceIncrementInM{"FixedDistanceIncrementInM", 0.01, this};
    Ks::Option<double> fixedDistanceIncrementInIN{"FixedDistanceIncrementInIN", 0.25, this};
    Ks::Option<double> fixedDistanceIncrementInFT{"FixedDistanceIncrementInFT", 0.1, this};
    Ks::Option<double> fixedDistanceIncrementInMIL{"FixedDistanceIncrementInMIL", 100.0, this};

    // ---- saving and opening
    Ks::Option<Ks::IString> lastDirectory{"LastDirectory", L"", this};
    Ks::Option<int> lastPartNumberTypeIndex{"LastPartNumberTypeIndex", -1, this};
    Ks::Option<bool> showSaveDialogExpanded{"ShowSaveDialogExpanded", false, this};
    /// "x,y,width,height" on the screen.
    Ks::Option<Ks::IString> SaveDialogUIWindowRect{"SaveDialogUIWindowRect", L"", this};
    Ks::Option<bool> checkSaveDialogLocal_CaptureImage{"CheckSaveDialogLocal_CaptureImage", true, this};
    Ks::Option<Ks::IString> resolvedSidePanelUrl{"ResolvedSidePanelUrl", L"", this};

    // The keys of notices that are shown only once and that the user has already seen. Surveys also store
    // here when they were last offered.
    std::vector<Ks::IString> singleUseGlobalOptionsKeyVec() const;
    bool singleUseGlobalOptionsKeyVecContains(const Ks::IString& key) const;
    void addSingleUseGlobalOptionsToVec(const Ks::IString& key);
    void removeOldSingleUseGlobalOptionsKeysFromVec(const Ks::IString& key);

    /// Returns whether the user has already used this workspace. `notes` gets the values that
    /// `addEnvironmentKey` has stored for it.
    bool getEnvironmentVisited(const Ks::IString& environment, Ks::JSONNode& notes) const;
    void environmentVisited(const Ks::IString& environment);
    void addEnvironmentKey(const Ks::IString& environment, const Ks::HString& key, const Ks::HString& value);

private:
    UIBaseOptionGroup() : OptionGroup("UIBaseOptionGroup") {}
    Ks::Option<Ks::HString> singleUseKeys_{"SingleUseGlobalOptionsKeys", "[]", this};
    Ks::Option<Ks::HString> environments_{"EnvironmentsVisited", "{}", this};
};

/// Options for debugging.
class UIBaseOptionGroupDI : public Ks::OptionGroup {
public:
    static UIBaseOptionGroupDI* get();

    Ks::Option<bool> displayDebugEnvironment{"DisplayDebugEnvironment", false, this};

private:
    UIBaseOptionGroupDI() : OptionGroup("UIBaseOptionGroupDI") {}
};

/// Values that single features store. Each feature creates its own options with `option`.
class UIInternalOptionGroup : public Ks::OptionGroup {
public:
    static UIInternalOptionGroup* get();

private:
    UIInternalOptionGroup() : OptionGroup("UIInternalOptionGroup") {}
};

/// Values that features of the data panel store. Each feature creates its own options with `option`.
class UIMainDashboardOptionGroup : public Ks::OptionGroup {
public:
    static UIMainDashboardOptionGroup* get();

private:
    UIMainDashboardOptionGroup() : OptionGroup("UIMainDashboardOptionGroup") {}
};

class UIInputDeviceOptionGroup : public Ks::OptionGroup {
public:
    static UIInputDeviceOptionGroup* get();

    Ks::Option<bool> useWindowsTouchpadForGestures{"UseWindowsTouchpadForGestures", false, this};

private:
    UIInputDeviceOptionGroup() : OptionGroup("UIInputDeviceOptionGroup") {}
};

}  // namespace Ku
