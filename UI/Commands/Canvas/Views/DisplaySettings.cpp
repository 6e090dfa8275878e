#include "UI/Commands/Canvas/Views/DisplaySettings.h"

#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

using Ks::Scene::IViewFragmentNode;

template <auto option>
int graphicsOption(const IViewFragmentNode&) {
    return int((Ks::Scene::GraphicsOptionGroup::get()->*option)());
}

template <auto option>
void setGraphicsOption(int value) {
    (Ks::Scene::GraphicsOptionGroup::get()->*option)(value != 0);
}

int visualStyle(const IViewFragmentNode& model) {
    return model.renderParams()->visualStyle();
}

void setVisualStyle(int style) {
    if (auto* const params = Ks::Scene::IRenderParams::of(ViewCmdUtility::getActiveModelFragmentNode()))
        params->visualStyle(style);
    Ks::Scene::GraphicsOptionGroup::get()->visualStyle(style);
}

int projection(const IViewFragmentNode& model) {
    return int(model.camera()->projection());
}

void setProjection(int projection) {
    GraphicsView* const view = ViewCmdUtility::getGraphicsView();
    if (!view || !view->camera())
        return;
    view->camera()->toggleProjection(Ks::Scene::EProjection(projection));
    if (const auto settings = ViewCmdUtility::getCommonDataAssetSettings())
        settings->currentProjection(projection);
}

int drawnEffect(const IViewFragmentNode&) {
    return Ks::Scene::GraphicsOptionGroup::get()->NPREffect();
}

void setDrawnEffect(int effect) {
    Ks::Scene::GraphicsOptionGroup::get()->NPREffect(effect);
}

int shadow(const IViewFragmentNode&) {
    return Ks::Scene::GraphicsOptionGroup::get()->objectShadowType() != 0;
}

void setShadow(int on) {
    Ks::Scene::GraphicsOptionGroup::get()->objectShadowType(on ? 3 : 0);
}

int smoothing(const IViewFragmentNode&) {
    return Ks::Scene::DisplayOptionGroup::get()->MSAA();
}

void setSmoothing(int on) {
    Ks::Scene::DisplayOptionGroup::get()->MSAA(on != 0);
}

int grid(const IViewFragmentNode&) {
    return Ks::Scene::GridOptionsGroup::get()->showLayoutGrid();
}

void setGrid(int on) {
    Ks::Scene::GridOptionsGroup::get()->showLayoutGrid(on != 0);
}

int gridLock(const IViewFragmentNode&) {
    return Ks::Scene::GridOptionsGroup::get()->lockLayoutGrid();
}

void setGridLock(int on) {
    Ks::Scene::GridOptionsGroup::get()->lockLayoutGrid(on != 0);
}

DisplayChoice on(const wchar_t* id, const char* key, const char* name) {
    return {id, key, name, 1};
}
DisplayChoice off(const wchar_t* id, const char* key, const char* name) {
    return {id, key, name, 0};
}

}  // namespace

const std::vector<DisplaySetting>& displaySettings() {
    using Options = Ks::Scene::GraphicsOptionGroup;
    static const std::vector<DisplaySetting> settings{
        {"ViewVisualStyleCmdDef",
         L"ViewVisualStyleCommand",
         "ViewVisualStyleCommand",
         "Visual Style",
         &Resources::ViewShadedWithEdges,
         "ViewVisualStyleCmd",
         "View visual style.",
         visualStyle,
         setVisualStyle,
         {{L"ViewVisualStyleShaded", "ViewShadedCommand", "Shaded", 0, &Resources::ViewShaded, "ctrl+4"},
          {L"ViewVisualStyleShadedWithEdgesHL", "ViewShadedHLCommand", "Shaded with Hidden Edges", 1,
           &Resources::ViewShadedHL, "ctrl+5"},
          {L"ViewVisualStyleShadedWithEdgesHLR", "ViewShadedWithEdgesHLRCommand",
           "Shaded with Visible Edges Only", 2, &Resources::ViewShadedWithEdges, "ctrl+6"},
          {L"ViewVisualStyleWireframe", "ViewWireframeCommand", "Wireframe", 3, &Resources::ViewWireframe,
           "ctrl+7"},
          {L"ViewVisualStyleWireframeHL", "ViewWireframeHLCommand", "Wireframe with Hidden Edges", 4,
           &Resources::ViewWireframeHL, "ctrl+8"},
          {L"ViewVisualStyleWireframeHLR", "ViewWireframeHLRCommand", "Wireframe with Visible Edges Only", 5,
           &Resources::ViewWireframeHLR, "ctrl+9"}}},
        {"ViewCameraCmdDef",
         L"ViewCameraCommand",
         "ViewCameraCommand",
         "Camera",
         &Resources::ViewCameraPersp,
         "ViewCameraCmd",
         "View camera.",
         projection,
         setProjection,
         {{L"ViewCameraOrthoCommand", "ViewCameraOrthoCommand", "Orthographic", 1,
           &Resources::ViewCameraOrtho},
          {L"ViewCameraPerspCommand", "ViewCameraPerspCommand", "Perspective", 2,
           &Resources::ViewCameraPersp}}},
        {"ViewNPREffectCmdDef",
         L"ViewNPREffectCommand",
         "ViewNPREffectCommand",
         "NPR Effect",
         &Resources::ViewNPREffect,
         "ViewNPREffectCmd",
         "View NPR effect.",
         drawnEffect,
         setDrawnEffect,
         {{L"ViewNPROffCommand", "ViewNPROffCommand", "NPR Off", 0},
          {L"ViewNPRPastelCommand", "ViewNPRPastelCommand", "NPR Pastel", 1},
          {L"ViewNPRGraphiteCommand", "ViewNPRGraphiteCommand", "NPR Graphite", 3}}},
        {"ViewGroundPlaneCmdDef",
         L"ViewGroundPlaneCommand",
         "ViewGroundPlaneCommand",
         "Ground Plane",
         nullptr,
         "ViewGroundPlaneCmd",
         "View ground plane.",
         graphicsOption<&Options::displayGroundPlane>,
         setGraphicsOption<&Options::displayGroundPlane>,
         {on(L"ViewGroundPlaneOnCommand", "ViewGroundPlaneOnCommand", "Ground Plane On"),
          off(L"ViewGroundPlaneOffCommand", "ViewGroundPlaneOffCommand", "Ground Plane Off")}},
        {"ViewGroundShadowCmdDef",
         L"ViewGroundShadowCommand",
         "ViewGroundShadowCommand",
         "Ground Shadow",
         &Resources::ViewGroundShadowOn,
         "ViewGroundShadowCmd",
         "View ground shadow.",
         graphicsOption<&Options::groundShadowEnabled>,
         setGraphicsOption<&Options::groundShadowEnabled>,
         {on(L"ViewGroundShadowOnCommand", "ViewGroundShadowOnCommand", "Ground Shadow On"),
          off(L"ViewGroundShadowOffCommand", "ViewGroundShadowOffCommand", "Ground Shadow Off")}},
        {"ViewGroundReflectionCmdDef",
         L"ViewGroundReflectionCommand",
         "ViewGroundReflectionCommand",
         "Ground Reflection",
         &Resources::ViewGroundReflectionOn,
         "ViewGroundReflectionCmd",
         "View ground reflection.",
         graphicsOption<&Options::groundReflectionEnabled>,
         setGraphicsOption<&Options::groundReflectionEnabled>,
         {on(L"ViewGroundReflectionOnCommand", "ViewGroundReflectionOnCommand", "Ground Reflection On"),
          off(L"ViewGroundReflectionOffCommand", "ViewGroundReflectionOffCommand", "Ground Reflection Off")}},
        {"ViewObjectShadowCmdDef",
         L"ViewObjectShadowCommand",
         "ViewObjectShadowCommand",
         "Object Shadow",
         &Resources::ViewObjectShadowOn,
         "ViewObjectShadowCmd",
         "View object shadow.",
         shadow,
         setShadow,
         {on(L"ViewObjectShadowSoft2Command", "ViewObjectShadowSoft2Command", "Object Shadow On"),
          off(L"ViewObjectShadowNoneCommand", "ViewObjectShadowNoneCommand", "Object Shadow Off")}},
        {"ViewAmbientOcclusionCmdDef",
         L"ViewAmbientOcclusionCommand",
         "ViewAmbientOcclusionCommand",
         "Ambient Occlusion",
         &Resources::ViewAmbientOcclusionOn,
         "ViewAmbientOcclusionCmd",
         "View ambient occlusion.",
         graphicsOption<&Options::ambientOccludedEnabled>,
         setGraphicsOption<&Options::ambientOccludedEnabled>,
         {on(L"ViewAmbientOcclusionOnCommand", "ViewAmbientOcclusionOnCommand", "Ambient Occlusion On"),
          off(L"ViewAmbientOcclusionOffCommand", "ViewAmbientOcclusionOffCommand", "Ambient Occlusion Off")}},
        {"ViewMSAACmdDef",
         L"ViewMSAACommand",
         "ViewMSAACommand",
         "Anti-Aliasing",
         &Resources::ViewMSAA,
         "ViewMSAACmd",
         "View MSAA.",
         smoothing,
         setSmoothing,
         {on(L"ViewMSAAOnCommand", "ViewMSAAOnCommand", "Anti Aliasing On"),
          off(L"ViewMSAAOffCommand", "ViewMSAAOffCommand", "Anti Aliasing Off")}},
        {"ViewLayoutGridOnCmdDef",
         L"ViewLayoutGridOnCommand",
         "ViewLayoutGrid",
         "Layout Grid",
         &Resources::Grid,
         "ViewLayoutGridOnCmd",
         "View layout grid.",
         grid,
         setGrid,
         {on(L"ViewLayoutGridOnCommand", "ViewLayoutGridOnCommand", "Grid On"),
          off(L"ViewLayoutGridOffCommand", "ViewLayoutGridOffCommand", "Grid Off")}},
        {"ViewLayoutGridLockCmdDef",
         L"ViewLayoutGridLockCommand",
         "ViewLayoutGridLockCommand",
         "Layout Grid Lock",
         nullptr,
         nullptr,
         nullptr,
         gridLock,
         setGridLock,
         {on(L"ViewLayoutGridLockOnCommand", "ViewLayoutGridLockOnCommand", "Layout Grid Lock On"),
          off(L"ViewLayoutGridLockOffCommand", "ViewLayoutGridLockOffCommand", "Layout Grid Lock Off")}},
    };
    return settings;
}

}  // namespace Ku::Commands
