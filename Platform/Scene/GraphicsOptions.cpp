/*
 * Puts the rules behind the graphics options into effect: presets, which set many effects at once,
 * and throttling, which holds effects back without touching the options. One list of effects with
 * their performance and quality values serves to read, store and apply presets. Custom values are
 * saved as JSON before another preset overwrites them, and are read from there when the user
 * returns to them. The throttler keeps a set of its own and announces changes to it through an
 * option event.
 */
#include "Platform/Scene/GraphicsOptions.h"

#include "Platform/Base/TextCommand.h"
#include "Platform/Scene/RenderParams.h"

namespace Ks::Scene {

namespace {

/// Calls `visit(option, performance, quality)` for each effect that presets decide.
template <class Visit>
void forEachPresetEffect(GraphicsOptionGroup& graphics, const Visit& visit) {
    visit(graphics.displayDome, false, true);
    visit(graphics.displayGroundPlane, false, true);
    visit(graphics.groundShadowEnabled, false, true);
    visit(graphics.groundReflectionEnabled, false, true);
    visit(graphics.ambientOccludedEnabled, false, true);
    // The value for quality is 3 because this option is a number that knows only 0 and 3.
    visit(graphics.objectShadowType, 0, 3);
    visit(graphics.selectionEffectOption, int(fastSelection), int(normalSelection));
    // Belongs to another group, but presets decide it too. Its id becomes a key beside those of
    // the other effects, so it must differ from them.
    visit(DisplayOptionGroup::get()->MSAA, false, true);
}

using Throttler = EffectsAutoThrottler;

/// In the order in which they are switched off if the machine is too slow. The last two are no effects (see
/// `PriotizedEffects`), but `Graphics.ThrottleEffect` can set them too.
constexpr std::pair<Throttler::PriotizedEffects, std::wstring_view> effects[] = {
    {Throttler::groundReflection, L"GroundReflection"},
    {Throttler::objectShadow, L"ObjectShadow"},
    {Throttler::ambientOcclusion, L"AmbientOcclusion"},
    {Throttler::groundShadow, L"GroundShadow"},
    {Throttler::MSAA, L"MSAA"},
    {Throttler::pressure, L"Pressure"},
    {Throttler::lowMemory, L"LowMemory"}};

const TextCommandFunction throttleText{
    "Graphics", "ThrottleEffect",
    "<GroundShadow|GroundReflection|ObjectShadow|AmbientOcclusion|MSAA|Pressure|LowMemory> [/off] Holds an "
    "effect back, as on a machine that is too slow for it",
    "%s", [](const TextCommandParameters& parameters) -> TextCommandResult {
        for (const auto& [effect, name] : effects) {
            if (parameters[0] != name)
                continue;
            Throttler::get()->throttle(effect, !parameters.hasFlag("off"));
            return {};
        }
        return {1, L"There is no effect of this name."};
    }};

const TextCommandFunction normalsText{
    "Graphics", "SurfaceNormals", "[/off] Shows which way the faces point", "",
    [](const TextCommandParameters& parameters) -> TextCommandResult {
        GraphicsOptionGroup::get()->enableSurfaceNormalDisplay(!parameters.hasFlag("off"));
        // An explicit choice cancels a pending reset. Otherwise, after `/off`, the next change of
        // the visual style would switch the normals on again.
        GraphicsSurfaceNormalState::get()->setRequireReset(false);
        return {};
    }};

}  // namespace

GraphicsOptionGroup* GraphicsOptionGroup::get() {
    static auto* instance = new GraphicsOptionGroup;
    return instance;
}

// The performance and quality presets overwrite the stored value of each listed effect. For the
// custom preset, the present options count while it is active; under another preset they belong to
// that one, so the stored values are returned as they are.
JSONNode GraphicsOptionGroup::presetEffects(int preset) {
    JSONNode effects(customEffects_());
    forEachPresetEffect(*this, [&](const auto& option, auto performance, auto quality) {
        const JSONRef effect = effects[option.id()];
        if (preset == performancePreset)
            effect = performance;
        else if (preset == qualityPreset)
            effect = quality;
        else if (graphicsPresetOption() == customPreset)
            option.write(effect);
    });
    return effects;
}

void GraphicsOptionGroup::applyGraphicsPreset(int preset) {
    // Must happen before the loop below overwrites the options, which hold the only up-to-date
    // custom values.
    if (graphicsPresetOption() == customPreset)
        customEffects_(presetEffects(customPreset).stringify());
    forEachPresetEffect(*this, [&](auto& option, auto, auto) { option(inPreset(preset, option)); });
    // Has to come last, since `presetEffects` looks at the preset that is still active. On the way
    // from quality to custom, setting it earlier would make the quality values pass for the user's
    // own.
    graphicsPresetOption(preset);
}

IString GraphicsOptionGroup::themeToEnvironmentID(const IString& theme) {
    // The test for blue goes first, so a name such as "darkblue" gives Night, not Grey.
    return theme.ends_with(L"blue") ? L"Night" : theme.find(L"dark") != IString::npos ? L"Grey" : L"Studio";
}

DisplayOptionGroup* DisplayOptionGroup::get() {
    static auto* instance = new DisplayOptionGroup;
    return instance;
}

GridOptionsGroup* GridOptionsGroup::get() {
    static auto* instance = new GridOptionsGroup;
    return instance;
}

// The result refers to the options themselves, so writing through it changes the user's settings.
// The references stay valid because the group is never deleted.
GridOptionsGroup::FixedGrid GridOptionsGroup::fixedGrid(std::wstring_view unit) {
    const std::pair<std::wstring_view, FixedGrid> grids[] = {
        {L"mm", {fixedGridSpacingInMM, fixedGridSubdivisionsMM}},
        {L"cm", {fixedGridSpacingInCM, fixedGridSubdivisionsCM}},
        {L"m", {fixedGridSpacingInM, fixedGridSubdivisionsM}},
        {L"in", {fixedGridSpacingInIN, fixedGridSubdivisionsIN}},
        {L"ft", {fixedGridSpacingInFT, fixedGridSubdivisionsFT}},
        {L"mil", {fixedGridSpacingInMIL, fixedGridSubdivisionsMIL}}};
    for (const auto& [abbreviation, grid] : grids)
        if (abbreviation == unit)
            return grid;
    return grids[0].second;
}

// The first call also subscribes to option events; before it, no change of style is noticed.
GraphicsSurfaceNormalState* GraphicsSurfaceNormalState::get() {
    static auto* instance = new GraphicsSurfaceNormalState;
    return instance;
}

void GraphicsSurfaceNormalState::optionValueChanged(OptionEvent& event) {
    auto& graphics = *GraphicsOptionGroup::get();
    // `std::exchange` stands last so that only a finished change of the visual style uses up the
    // flag; events of other options leave it set.
    if (event.option() == &graphics.visualStyle && event.timing() != Event::before &&
        std::exchange(resetRequired_, false))
        graphics.enableSurfaceNormalDisplay(true);
}

EffectsAutoThrottler* EffectsAutoThrottler::get() {
    static auto* instance = new EffectsAutoThrottler;
    return instance;
}

// Fires even if the set already was as wanted. The event names the preset option, although its
// value stays the same.
void EffectsAutoThrottler::throttle(PriotizedEffects effect, bool on) {
    if (on)
        throttled_.insert(effect);
    else
        throttled_.erase(effect);
    // Views and menus follow this event.
    OptionEvent event(&GraphicsOptionGroup::get()->graphicsPresetOption, Event::after);
    OptionEventSource::get()->fireOptionValueChanged(event);
}

void EffectsAutoThrottler::ThrottleEffectUnderPressure() {
    for (const auto& [effect, name] : effects) {
        // `insert` reports false for an effect that is already held back, so the loop moves on:
        // with GroundReflection in the set, ObjectShadow is next. Reaching `pressure` means that
        // all effects are held back; stopping there also keeps `lowMemory` from being set.
        if (effect == pressure || throttled_.insert(effect).second)
            break;
    }
    // Also sends the event that tells listeners about the effect inserted above.
    throttle(pressure, false);
}

}  // namespace Ks::Scene
