/*
 * Declares the display settings, each as a table of numbered choices with a function that reads
 * the current number and one that writes a new one. A chosen number goes to the graphics options
 * and, for some settings, also to the active viewport or the design's settings. To mark the
 * current choice, the number is read back and looked up in the table, so both functions must use
 * the table's numbers. Settings that live in a single option share `keptIn`, and the others have
 * functions of their own. The macro at the end turns each setting into a command definition.
 */
#include "UI/Commands/Canvas/Views/DisplaySettings.h"

#include "Platform/Scene/Environments.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/SnapAndGridManager.h"
#include "UI/Client/Canvas/SplitViewUtil.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

using namespace Ks::Scene;
using Inference::SnapAndGridManager;

GraphicsOptionGroup& graphics() {
    return *GraphicsOptionGroup::get();
}

// Reads and writes an option as a number. The functions refer to the option itself and not to a
// copy, so it must outlive the definition that holds them. The number is converted to the option's
// type and back: a `bool` option gives only 0 or 1, and choices for it need these values.
template <class T>
DisplaySetting::State keptIn(Ks::Option<T>& option) {
    return {[&option] { return int(option()); }, [&option](int value) { option(T(value)); }};
}

// An empty arrangement filter is taken to mean a single viewport.
bool isSplit() {
    return !SplitViewMgr::get()->arrangementFilter().empty();
}

// Without an active workspace the list is offered, as long as the view isn't split. Otherwise the
// workspace decides.
bool offersCameraList() {
    const EnvironmentDefinition* const workspace = EnvironmentDefinitionMgr::activeEnvironment();
    return !isSplit() && (!workspace || workspace->supportsCameraList());
}

/// Hides the surface normals until another style is chosen, since their lines would look like edges.
void hideSurfaceNormals() {
    // Without this, a reset would be requested even though the normals weren't shown and nothing
    // was hidden here.
    if (!graphics().enableSurfaceNormalDisplay())
        return;
    graphics().enableSurfaceNormalDisplay(false);
    GraphicsSurfaceNormalState::get()->setRequireReset(true);
}

constexpr int visibleEdgesOnly = 2;

// Style and projection belong to the active viewport, and the options store them for new viewports. Only
// "Perspective with Ortho Faces" applies to all viewports, so its state is read from its option.

DisplaySetting visualStyles(const char* id) {
    // The menu marks the style of the viewport, which can differ from the one that the option
    // stores for new viewports.
    const auto read = [] {
        return ViewCmdUtility::getGraphicsView()->modelFragment()->renderParams()->visualStyle();
    };
    const auto write = [](int style) {
        if (auto* const params = IRenderParams::of(ViewCmdUtility::getActiveModelFragmentNode()))
            params->visualStyle(style);
        // The option is set even if the viewport has no render parameters to change.
        graphics().visualStyle(style);
        if (style == visibleEdgesOnly)
            hideSurfaceNormals();
        // This comes last, when the viewport and the option have the new style and the normals are
        // hidden if need be.
        SplitViewUtil::get()->cacheSplitViewDisplaySettings();
    };
    // The number after a choice's name is the style that `write` passes on and `read` must return.
    // The shortcut's digit is that number plus 4: Wireframe is 3 and has `ctrl+7`. Both lists of
    // styles use this table, so a change here applies to the split view too.
    return {
        .id = id,
        .name = "Visual Style",
        .icon = Resources::ViewShadedWithEdges(),
        .state = {read, write},
        .choices = {
            {"ViewVisualStyleShaded", "Shaded", 0, "ViewShadedCommand", Resources::ViewShaded(), "ctrl+4"},
            {"ViewVisualStyleShadedWithEdgesHL", "Shaded with Hidden Edges", 1, "ViewShadedHLCommand",
             Resources::ViewShadedHL(), "ctrl+5"},
            {"ViewVisualStyleShadedWithEdgesHLR", "Shaded with Visible Edges Only", visibleEdgesOnly,
             "ViewShadedWithEdgesHLRCommand", Resources::ViewShadedWithEdges(), "ctrl+6"},
            {"ViewVisualStyleWireframe", "Wireframe", 3, "ViewWireframeCommand", Resources::ViewWireframe(),
             "ctrl+7"},
            {"ViewVisualStyleWireframeHL", "Wireframe with Hidden Edges", 4, "ViewWireframeHLCommand",
             Resources::ViewWireframeHL(), "ctrl+8"},
            {"ViewVisualStyleWireframeHLR", "Wireframe with Visible Edges Only", 5, "ViewWireframeHLRCommand",
             Resources::ViewWireframeHLR(), "ctrl+9"}}};
}

// This number stands for perspective projection together with a flag, and `chooseProjection`
// doesn't cast it to `EProjection` as it does the others. It must differ from their numbers.
constexpr int withOrthoFaces = 0;

// Changes the camera first, then the options, then the settings of the design, and at last tells
// the listeners. All checks that can refuse the choice come before the first change, so a refused
// choice leaves everything as it was.
void chooseProjection(int choice) {
    GraphicsView* const view = ViewCmdUtility::getGraphicsView();
    const EnvironmentDefinition* const workspace = EnvironmentDefinitionMgr::activeEnvironment();
    const bool orthoFaces = choice == withOrthoFaces;
    // If no workspace is active, ortho faces count as unsupported. The other projections don't
    // need a workspace.
    if (!view || (orthoFaces && !(workspace && workspace->getSupportOrthoWithPerspectiveFaces())))
        return;
    // Choice 0 becomes perspective with `orthoFaces` true. Choice 1 is cast to its projection, and
    // `orthoFaces` is false.
    const EProjection projection = orthoFaces ? EProjection::perspective : EProjection(choice);
    view->camera()->toggleProjection(projection);
    graphics().cameraProjection(int(projection));
    // Plain projections must clear this flag. Otherwise `read` in `projections` would go on
    // reporting ortho faces, whatever the camera shows.
    graphics().cameraPerspWithOrthoFaces(orthoFaces);
    // A script that follows the camera may have closed the design.
    if (auto* const navora = ViewCmdUtility::getNavoraViewFragment())
        navora->performCamOperations();
    // The settings are fetched only after the camera operations, because a design that was closed
    // meanwhile has none to store in.
    if (const auto settings = ViewCmdUtility::getCommonDataAssetSettings()) {
        settings->currentProjection(int(projection));
        settings->perspWithOrthoFaces(orthoFaces);
    }
    // Fired last, so that listeners find the camera, the options and the design's settings already
    // changed.
    Ks::Scene::EnvironmentEventSource::get()->fireCameraProjectionChanged();
}

DisplaySetting projections(const char* id) {
    // The flag is tested first, because with ortho faces the camera itself has the ordinary
    // perspective projection, and the menu would mark the wrong choice.
    const auto read = [] {
        return graphics().cameraPerspWithOrthoFaces()
                   ? withOrthoFaces
                   : int(ViewCmdUtility::getGraphicsView()->camera()->projection());
    };
    // The numbers 1 and 2 are cast to `EProjection` and compared with the camera's projection, so
    // they must stay equal to its values. `movesCamera` also puts the command into the camera
    // group.
    return {.id = id,
            .name = "Camera",
            .icon = Resources::ViewCameraPersp(),
            .movesCamera = true,
            .state = {read, chooseProjection},
            .choices = {
                {"ViewCameraOrthoCommand", "Orthographic", 1, nullptr, Resources::ViewCameraOrtho()},
                {"ViewCameraPerspCommand", "Perspective", 2, nullptr, Resources::ViewCameraPersp()},
                {"ViewCameraPerspWithOrthoFacesCommand", "Perspective with Ortho Faces", withOrthoFaces}}};
}

/// Offers a list only under this condition. Some lists exist twice: one is offered while there is a single
/// viewport, and the other in a split view.
DisplaySetting offeredIf(CommandDeclaration::Condition condition, DisplaySetting setting,
                         CommandDeclaration::TextCommand textCommand = {}) {
    // Both fields are replaced, whatever the setting had before. If no text command is given, its
    // name is empty, and the constructor of the definition then makes neither a text command nor a
    // Python call.
    setting.offered = std::move(condition);
    setting.textCommand = std::move(textCommand);
    return setting;
}

/// The environments, by the numbers of their choices below. "Theme" means the one that belongs to the theme.
constexpr std::wstring_view environments[] = {L"Night",   L"Grey",  L"Studio", L"Blue",
                                              L"Horizon", L"Field", L"Theme"};

// Gives the position in `environments`. For an id that isn't there, the search ends behind the
// last entry and gives 7, which no choice has, so the menu marks none.
int activeEnvironment() {
    const Ks::IString id = graphics().themedEnvironment() ? L"Theme" : IEnvironment::ActiveEnvironmentID();
    return int(std::ranges::find(environments, id) - environments);
}

// The position is used as an index without a check and must be from 0 to 6. Position 3 clears the
// flag and activates `Blue`; position 6 sets the flag and passes on `Theme`. Each choice writes
// the flag, since `activeEnvironment` looks at it before the id.
void SetActiveEnvironmentThemed(int position) {
    graphics().themedEnvironment(environments[position] == L"Theme");
    IEnvironment::ActiveEnvironmentID(Ks::IString(environments[position]));
}

// Without settings of a design this does nothing, and the menu goes on showing the state that the
// manager reports.
void snapToGrid(int on) {
    if (ViewCmdUtility::getCommonDataAssetSettings())
        SnapAndGridManager::get()->gridSnappingOn(on);
}

}  // namespace

// Makes a definition class for one setting and registers it. The macro is variadic because the
// preprocessor splits a braced setting at its commas, and `__VA_ARGS__` joins the pieces again.
// The semicolon after each use ends the registration.
#define DISPLAY_SETTING(Class, ...)                     \
    struct Class : ViewDisplayCmdDefBase {              \
        Class() : ViewDisplayCmdDefBase(__VA_ARGS__) {} \
    };                                                  \
    KU_ADDIN_MEMBER(Class)

// clang-format off
DISPLAY_SETTING(ViewVisualStyleCmdDef,
    offeredIf([] { return !isSplit() && !ViewCmdUtility::inRenderWorkspace(); },
              visualStyles("ViewVisualStyleCommand"), {"ViewVisualStyleCmd", "View visual style."}));

// Has the same choices as the list above, whose condition excludes a split view, so the two aren't
// offered together. It has no text command, so the name `ViewVisualStyleCmd` is registered once.
DISPLAY_SETTING(SplitViewVisualStyleCmdDef, offeredIf(isSplit, visualStyles("SplitViewVisualStyleCommand")));

// Here the workspace can also withhold the list, through `offersCameraList`. The list for the
// split view below depends on the split alone.
DISPLAY_SETTING(ViewCameraCmdDef,
    offeredIf(offersCameraList, projections("ViewCameraCommand"), {"ViewCameraCmd", "View camera."}));

DISPLAY_SETTING(SplitViewCameraCmdDef, offeredIf(isSplit, projections("SplitViewCameraCommand")));

// The numbers are positions in `environments`, so a new choice needs an entry at the same place
// there. Its id should keep the form `ViewEnv...Command`, from which the analytics report cuts the
// name.
DISPLAY_SETTING(ViewEnvironmentCmdDef, {
    .id = "ViewEnvCommand", .name = "Environment", .icon = Resources::ViewEnvironment(),
    .textCommand = {"ViewEnvironmentCmd", "View environment."},
    .offered = [] { return !ViewCmdUtility::inRenderWorkspace(); },
    .state = {activeEnvironment, SetActiveEnvironmentThemed},
    .choices = {{"ViewEnvNightCommand", "Night", 0},
                {"ViewEnvGreyCommand", "Grey", 1},
                {"ViewEnvStudioCommand", "Studio", 2},
                {"ViewEnvBlueCommand", "Blue", 3},
                {"ViewEnvHorizonCommand", "Horizon", 4, "ViewEnvHorizon"},
                {"ViewEnvFieldCommand", "Field", 5, "ViewEnvField"},
                {"ViewEnvThemeCommand", "Theme (default)", 6}}});

// Choosing a preset applies it, whereas a changed effect only sets the preset option to custom.
// This setting isn't marked with `inPresets`, so choosing here doesn't ask about the custom
// preset.
DISPLAY_SETTING(ViewGraphicsPresetCmdDef, {
    .id = "ViewGraphicsPresetCommand", .name = "Graphics Preset",
    .textCommand = {"ViewGraphicsPresetCmd", "Graphics Preset."},
    .state = {[] { return graphics().graphicsPresetOption(); },
              [](int preset) { graphics().applyGraphicsPreset(preset); }},
    .choices = {{"ViewGraphicsPresetPerformance", "Performance", performancePreset, "ViewPresetPerformanceCommand"},
                {"ViewGraphicsPresetQuality", "Quality", qualityPreset, "ViewPresetQyalityCommand"},
                {"ViewGraphicsPresetCustom", "Custom", customPreset, "ViewPresetCustomCommand"}}});

// Off comes first here, so this setting doesn't suit `turn`, which takes the first choice for on.
DISPLAY_SETTING(ViewNPREffectCmdDef, {
    .id = "ViewNPREffectCommand", .name = "NPR Effect", .icon = Resources::ViewNPREffect(),
    .textCommand = {"ViewNPREffectCmd", "View NPR effect."},
    .state = keptIn(graphics().NPREffect),
    .choices = {{"ViewNPROffCommand", "NPR Off", 0},
                {"ViewNPRPastelCommand", "NPR Pastel", 1},
                {"ViewNPRGraphiteCommand", "NPR Graphite", 3}}});

// The order matters: the first and the last choice count as on and off and leave the preset. A
// further variant that should keep the preset belongs between them.
DISPLAY_SETTING(ViewSelectionEffectCmdDef, {
    .id = "ViewSelectionEffectCommand", .name = "Selection Effect", .icon = Resources::ViewSelectionEffect(),
    .textCommand = {"ViewSelectionEffectCmd", "View selection effect"}, .inPresets = true,
    .state = keptIn(graphics().selectionEffectOption),
    .choices = {{"ViewSelectionEffectNormalCommand", "Normal Selection Effect", normalSelection},
                {"ViewSelectionEffectFastCommand", "Fast Selection Effect", fastSelection},
                {"ViewSelectionEffectSimplifiedCommand", "Simplified Selection Effect", simplifiedSelection},
                {"ViewSelectionEffectNoCommand", "No Selection Effect", noSelection}}});

// As in the other settings with two choices, on is first and off is last, as `turn` and
// `leavesPreset` expect.
DISPLAY_SETTING(ViewDomeCmdDef, {
    .id = "ViewDomeCommand", .name = "Environment Dome",
    .tooltip = "Shows the sky and the floor of the environment around the design.",
    .textCommand = {"ViewDomeCmd", "View ground dome."}, .inPresets = true,
    .state = keptIn(graphics().displayDome),
    .choices = {{"ViewDomeOnCommand", "Dome On", 1}, {"ViewDomeOffCommand", "Dome Off", 0}}});

DISPLAY_SETTING(ViewGroundPlaneCmdDef, {
    .id = "ViewGroundPlaneCommand", .name = "Ground Plane",
    .tooltip = "Puts a ground below the design, for its shadow and its reflection.",
    .textCommand = {"ViewGroundPlaneCmd", "View ground plane."}, .inPresets = true,
    .state = keptIn(graphics().displayGroundPlane),
    .choices = {{"ViewGroundPlaneOnCommand", "Ground Plane On", 1},
                {"ViewGroundPlaneOffCommand", "Ground Plane Off", 0}}});

// Writes its own option only. Whether there is a ground plane stays as `ViewGroundPlaneCmdDef` has
// set it.
DISPLAY_SETTING(ViewGroundShadowCmdDef, {
    .id = "ViewGroundShadowCommand", .name = "Ground Shadow", .tooltip = "The design casts a shadow on the ground.",
    .textCommand = {"ViewGroundShadowCmd", "View ground shadow."}, .inPresets = true,
    .state = keptIn(graphics().groundShadowEnabled),
    .choices = {{"ViewGroundShadowOnCommand", "Ground Shadow On", 1},
                {"ViewGroundShadowOffCommand", "Ground Shadow Off", 0}}});

DISPLAY_SETTING(ViewGroundReflectionCmdDef, {
    .id = "ViewGroundReflectionCommand", .name = "Ground Reflection", .tooltip = "The ground mirrors the design.",
    .textCommand = {"ViewGroundReflectionCmd", "View ground reflection."}, .inPresets = true,
    .state = keptIn(graphics().groundReflectionEnabled),
    .choices = {{"ViewGroundReflectionOnCommand", "Ground Reflection On", 1},
                {"ViewGroundReflectionOffCommand", "Ground Reflection Off", 0}}});

// On is 3 and not 1. If the option holds another value than 3 or 0, the menu marks neither choice.
DISPLAY_SETTING(ViewObjectShadowCmdDef, {
    .id = "ViewObjectShadowCommand", .name = "Object Shadow", .tooltip = "Bodies cast shadows on each other.",
    .textCommand = {"ViewObjectShadowCmd", "View object shadow."}, .inPresets = true,
    .state = keptIn(graphics().objectShadowType),
    .choices = {{"ViewObjectShadowSoft2Command", "Object Shadow On", 3},
                {"ViewObjectShadowNoneCommand", "Object Shadow Off", 0}}});

DISPLAY_SETTING(ViewAmbientOcclusionCmdDef, {
    .id = "ViewAmbientOcclusionCommand", .name = "Ambient Occlusion",
    .tooltip = "Darkens corners and hollows, which little light reaches.",
    .textCommand = {"ViewAmbientOcclusionCmd", "View ambient occlusion."}, .inPresets = true,
    .state = keptIn(graphics().ambientOccludedEnabled),
    .choices = {{"ViewAmbientOcclusionOnCommand", "Ambient Occlusion On", 1},
                {"ViewAmbientOcclusionOffCommand", "Ambient Occlusion Off", 0}}});

// The option is in another group than those of the other effects, but `inPresets` still makes a
// change here switch the graphics preset to custom.
DISPLAY_SETTING(ViewMSAACmdDef, {
    .id = "ViewMSAACommand", .name = "Anti-Aliasing", .tooltip = "Smooths jagged edges.",
    .textCommand = {"ViewMSAACmd", "View MSAA."}, .inPresets = true,
    .state = keptIn(DisplayOptionGroup::get()->MSAA),
    .choices = {{"ViewMSAAOnCommand", "Anti Aliasing On", 1}, {"ViewMSAAOffCommand", "Anti Aliasing Off", 0}}});

// The setting and its first choice have the same id. Without `nameKey`, both "Layout Grid" and
// "Grid On" would be looked up under that one key.
DISPLAY_SETTING(ViewLayoutGridOnCmdDef, {
    .id = "ViewLayoutGridOnCommand", .name = "Layout Grid", .nameKey = "ViewLayoutGrid",
    .textCommand = {"ViewLayoutGridOnCmd", "View layout grid."}, .reportedAs = "ViewLayoutCmdId",
    .state = keptIn(GridOptionsGroup::get()->showLayoutGrid),
    .choices = {{"ViewLayoutGridOnCommand", "Grid On", 1}, {"ViewLayoutGridOffCommand", "Grid Off", 0}}});

DISPLAY_SETTING(ViewLayoutGridLockCmdDef, {
    .id = "ViewLayoutGridLockCommand", .name = "Layout Grid Lock", .reportedAs = "ViewLayoutCmdId",
    .state = keptIn(GridOptionsGroup::get()->lockLayoutGrid),
    .choices = {{"ViewLayoutGridLockOnCommand", "Layout Grid Lock On", 1},
                {"ViewLayoutGridLockOffCommand", "Layout Grid Lock Off", 0}}});

// Writing goes through `snapToGrid` instead of `keptIn`, since it depends on the settings of a
// design. Reading doesn't.
DISPLAY_SETTING(ToggleGridSnapCmdDef, {
    .id = "ToggleGridSnapCommand", .name = "Snap to Grid", .reportedAs = "ViewLayoutCmdId",
    .state = {[] { return int(SnapAndGridManager::get()->gridSnappingOn()); }, snapToGrid},
    .choices = {{"GridSnappingOnCommand", "Grid Snap On", 1, "ViewGridNumbersOnCommand"},
                {"GridSnappingOffCommand", "Grid Snap Off", 0, "ViewGridNumbersOffCommand"}}});

// This setting has no choices, since it is only the title of the menu that contains most of the others.
DISPLAY_SETTING(ViewDisplayCmdDef, {
    .id = "ViewDisplayCommand", .name = "Display Settings", .icon = Resources::ViewDisplay(),
    .state = {[] { return 0; }}});
// clang-format on

}  // namespace Ku::Commands
