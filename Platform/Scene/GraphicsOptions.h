#pragma once

#include "Platform/Base/Option.h"

#include <set>

namespace Ks::Scene {

enum GraphicsPresetOptions { performancePreset = 0, qualityPreset = 1, customPreset = 2 };
/// With `betterPerformance`, translucent areas such as work planes are only outlined.
enum TransparencyEffectOptions { betterPerformance = 0, betterDisplay = 1 };
enum GraphicsDeviceType { hardwareDevice = 1, softwareDevice = 3 };

/// How designs are shown. All views follow a change at once, except that each keeps its own visual style and
/// projection.
class GraphicsOptionGroup : public OptionGroup {
public:
    static GraphicsOptionGroup* get();

    /// Whether clicks reach only what lies in front.
    Option<bool> selectClosestItemOnly{"SelectClosestItemOnly", true, this};
    /// Whether Look At, named views and comments move the camera gradually, in place of jumping.
    Option<bool> orientixTransitionOption{"OrientixTransition", true, this};

    /// The style of new views, a value of `Lumo::Scene::EVisualStyle`.
    Option<int> visualStyle{"VisualStyle", 2, this};
    /// The `EProjection` of designs that have none of their own.
    Option<int> cameraProjection{"CameraProjection", 2, this};
    /// A perspective view turns orthographic while it looks straight along an axis.
    Option<bool> cameraPerspWithOrthoFaces{"CameraPerspWithOrthoFaces", false, this};

    Option<bool> displayDome{"DisDomeId", false, this};
    Option<bool> displayGroundPlane{"DisGroundPlaneId", true, this};
    Option<bool> groundShadowEnabled{"GroundShadowEnabledId", true, this};
    Option<bool> groundReflectionEnabled{"GroundReflectionEnabledId", false, this};
    Option<bool> ambientOccludedEnabled{"AmbientOccludedEnabledId", true, this};
    /// 3 if bodies cast shadows on each other, else 0. There are no other values.
    Option<int> objectShadowType{"ObjectShadowTypeId", 0, this};
    /// A value of `SelectionEffectOptions`.
    Option<int> selectionEffectOption{"SelectionEffect", 1, this};
    Option<TransparencyEffectOptions> transparencyOption{"TransparencyEffect", betterDisplay, this};
    /// Whether the `EffectsAutoThrottler` may switch effects off.
    Option<bool> dynamicEffects{"DynamicEffects", true, this};
    /// A value of `GraphicsDeviceType`, which the user can choose if `Service.GraphicsCard` plays a card. It
    /// changes only what the diagnostics show, since the processor always draws.
    Option<int> deviceType{"DeviceType", hardwareDevice, this};
    /// The preset to which the current effects belong. To change the effects, call `applyGraphicsPreset`.
    Option<int> graphicsPresetOption{"GraphicsPreset", customPreset, this};
    /// Applies the effects of a preset. The user's custom effects are stored, so that they can be chosen
    /// again.
    void applyGraphicsPreset(int preset);
    /// The value that an effect would have in a preset.
    template <class T>
    T inPreset(int preset, const Option<T>& effect) {
        T value = effect.defaultValue();
        presetEffects(preset)[effect.id()].get(value);
        return value;
    }

    /// Draws designs as if by hand: 0 off, 1 pastel, 3 graphite; 2 is unused.
    Option<int> NPREffect{"NPREffect", 0, this};
    /// Gives each component a colour of its own.
    Option<bool> MaterialColorCycling{"MaterialColorCycling", false, this};
    /// Draws short lines that show which way the faces point. `Graphics.SurfaceNormals` switches them.
    Option<bool> enableSurfaceNormalDisplay{"EnableSurfaceNormalDisplay", false, this};

    /// Whether the user had no team that he could work in when he signed in. Usually he is new, and his first
    /// team was created during the sign-in.
    Option<bool> firstTimeUser{"FirstTimeUser", false, this};

    static constexpr wchar_t s_ThemeDefault[] = L"ThemeDefault";
    Option<bool> themedEnvironment{"ThemedEnvironment", true, this};
    Option<IString> environmentID{"EnvironmentID", s_ThemeDefault, this};
    static IString themeToEnvironmentID(const IString& theme);

    /// Where the user last put the dividers of four viewports, for designs that don't store it. A JSON array
    /// of three numbers from 0 to 1: the height of the upper row, and the width of the left viewport in the
    /// upper and in the lower row.
    Option<HString> SplitViewportRects{"SplitViewportRects", "[]", this};

private:
    GraphicsOptionGroup() : OptionGroup("Graphics") {}
    JSONNode presetEffects(int preset);
    Option<HString> customEffects_{"CustomPresetEffects", "{}", this};
};

class DisplayOptionGroup : public OptionGroup {
public:
    static DisplayOptionGroup* get();

    Option<bool> MSAA{"MSAAOptionId", true, this};

private:
    DisplayOptionGroup() : OptionGroup("Display") {}
};

class GridOptionsGroup : public OptionGroup {
public:
    static GridOptionsGroup* get();

    /// False while the Render workspace is active, which has no grid. `ViewFollower` sets this value. The
    /// user's own choice is `showLayoutGrid`.
    Option<bool> enableLayoutGrid{"EnableLayoutGrid", true, this};
    Option<bool> showLayoutGrid{"ShowLayoutGrid", true, this};
    /// Keeps the ground plane, on which the grid is drawn, at the origin, even if the design reaches further
    /// down.
    Option<bool> lockLayoutGrid{"LockLayoutGrid", false, this};
    Option<bool> showGridRefNumbers{"ShowGridRefNumbers", false, this};
    Option<bool> wantGridSnapping{"WantGridSnapping", false, this};
    Option<bool> wantAdaptiveGrid{"WantAdaptiveGrid", true, this};
    Option<bool> wantFixedGrid{"WantFixedGrid", false, this};
    bool isAdaptive() const { return wantAdaptiveGrid() || !wantFixedGrid(); }

    /// The fixed grid of designs in one unit of length; the spacing is in that unit.
    struct FixedGrid {
        Option<double>& spacing;
        Option<int>& subdivisions;
    };
    /// `unit` is the abbreviation of a unit of length. An unknown one counts as millimetres.
    FixedGrid fixedGrid(std::wstring_view unit);

private:
    GridOptionsGroup() : OptionGroup("Grid") {}

    Option<double> fixedGridSpacingInMM{"FixedGridSpacingInMM", 100, this};
    Option<double> fixedGridSpacingInCM{"FixedGridSpacingInCM", 10, this};
    Option<double> fixedGridSpacingInM{"FixedGridSpacingInM", 1, this};
    Option<double> fixedGridSpacingInIN{"FixedGridSpacingInIN", 1, this};
    Option<double> fixedGridSpacingInFT{"FixedGridSpacingInFT", 1, this};
    Option<double> fixedGridSpacingInMIL{"FixedGridSpacingInMIL", 1000, this};
    Option<int> fixedGridSubdivisionsMM{"FixedGridSubdivisionsMM", 10, this};
    Option<int> fixedGridSubdivisionsCM{"FixedGridSubdivisionsCM", 10, this};
    Option<int> fixedGridSubdivisionsM{"FixedGridSubdivisionsM", 10, this};
    Option<int> fixedGridSubdivisionsIN{"FixedGridSubdivisionsIN", 4, this};
    Option<int> fixedGridSubdivisionsFT{"FixedGridSubdivisionsFT", 12, this};
    Option<int> fixedGridSubdivisionsMIL{"FixedGridSubdivisionsMIL", 10, this};
};

/// Shows the surface normals again when the user leaves a visual style that has hidden them.
class GraphicsSurfaceNormalState : private OptionEventSite {
public:
    static GraphicsSurfaceNormalState* get();

    void setRequireReset(bool required) { resetRequired_ = required; }

private:
    GraphicsSurfaceNormalState() { OptionEventSource::get()->subscribe(this); }
    void optionValueChanged(OptionEvent& event) override;

    bool resetRequired_ = false;
};

/// Switches costly effects off for the rest of the run, without changing the user's options. Nothing measures
/// how fast the machine is: only `Graphics.ThrottleEffect` says that it is too slow.
class EffectsAutoThrottler {
public:
    enum PriotizedEffects {
        groundShadow = 1,
        groundReflection = 2,
        objectShadow = 3,
        ambientOcclusion = 5,
        MSAA = 6,
        /// Not an effect, and switches none off. While it is set, the graphics diagnostics tell the user that
        /// effects are off because of too little memory.
        lowMemory = 7,
        /// Not an effect. Set when one more of the effects has to be switched off.
        pressure = 8
    };
    static EffectsAutoThrottler* get();

    bool IsEffectThrottled(PriotizedEffects effect) const {
        return throttled_.contains(effect) && GraphicsOptionGroup::get()->dynamicEffects();
    }
    /// Switches an effect off if `pressure` is set.
    void CheckEffectPriority() {
        if (IsEffectThrottled(pressure))
            ThrottleEffectUnderPressure();
    }
    void throttle(PriotizedEffects effect, bool on);
    /// Switches off one more effect, the least important first, and clears `pressure`. Effects that the user
    /// has switched off himself count too, so the picture may stay as it is.
    void ThrottleEffectUnderPressure();

private:
    std::set<PriotizedEffects> throttled_;
};

}  // namespace Ks::Scene
