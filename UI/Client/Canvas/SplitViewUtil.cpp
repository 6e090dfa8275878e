/*
 * Switches the active design between one and four viewports, and keeps their styles, projections
 * and divider positions in the design's settings. Much of the code starts from `quadrantViews`,
 * whose empty result makes the caller do nothing unless four viewports are shown. When viewports
 * are built, the arrangement comes first, then the divider sizes, then cameras and styles, because
 * each step works on what the former one created. The functions that cache write the same formats
 * that the functions that restore read back.
 */
#include "UI/Client/Canvas/SplitViewUtil.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/SpaceMouseViews.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/Environment.h"

#include <QtWidgets/QSplitter>

namespace Ku {

namespace {

using Ks::CommonData::CommonDataAssetSettings;
using Ks::Scene::EProjection;
using Ks::Scene::GraphicsOptionGroup;

// Indexed like the result of `quadrantViews`: 0 and 1 are the upper row, 2 and 3 the lower one.
// `showMultiViewPorts` gives index 1 the user's own camera, so its entry here only counts for
// `resetActiveViewPort`.
constexpr SpaceMouseView::VIEWTYPE quadrants[] = {SpaceMouseView::top, SpaceMouseView::home,
                                                  SpaceMouseView::front, SpaceMouseView::right};
constexpr std::size_t ownQuadrant = 1;

CommonDataAssetSettings* settings() {
    return CommonDataAssetSettings::of(ActiveAssetUtils::asset());
}

/// The views of the four viewports; empty for every other arrangement than "2x2".
std::vector<GraphicsView*> quadrantViews() {
    const SplitViewMgr* const views = SplitViewMgr::get();
    const auto shown = views->visibleViews();
    const bool four = views->arrangementFilter() == SplitViewUtil::fourViews && shown.size() == 4;
    // The settings are checked here too, so whoever gets a result that is not empty may use
    // `settings()` without another check.
    return four && settings() ? shown : std::vector<GraphicsView*>();
}

/// The divider between the rows, then those in the upper and the lower row.
std::vector<QSplitter*> dividers() {
    const auto views = quadrantViews();
    if (views.empty())
        return {};
    // The cast is not checked. It relies on each canvas being a direct child of its row's
    // splitter, and that one of the splitter between the rows.
    const auto around = [](QWidget* widget) { return static_cast<QSplitter*>(widget->parentWidget()); };
    return {around(around(views[0]->canvas())), around(views[0]->canvas()), around(views[2]->canvas())};
}

void restoreSizes() {
    const auto splitters = dividers();
    if (splitters.empty())
        return;
    // The design's own positions come first, then the user's default. A part that is missing or
    // not between 0 and 1 becomes one half.
    std::vector<double> parts = settings()->SplitViewPortdim();
    if (parts.empty())
        for (const auto& part : Ks::JSONNode(GraphicsOptionGroup::get()->SplitViewportRects()).children())
            parts.push_back(part.asDouble());
    for (std::size_t i = 0; i < splitters.size(); ++i) {
        const double part = i < parts.size() && parts[i] > 0 && parts[i] < 1 ? parts[i] : 0.5;
        // QSplitter distributes its space in proportion to these numbers, so only their ratio
        // matters: 0.25 gives 2500 and 7500, a quarter and three quarters.
        splitters[i]->setSizes({int(part * 10000), int((1 - part) * 10000)});
    }
}

// An empty list clears both the design's positions and the default, so that `restoreSizes` then
// halves every splitter.
void storeSizes(const std::vector<double>& parts) {
    settings()->SplitViewPortdim(parts);
    Ks::JSONNode list("[]");
    for (const double part : parts)
        list.push_back(part);
    GraphicsOptionGroup::get()->SplitViewportRects(list.stringify());
}

void restoreDisplaySettings(GraphicsView& view, const Ks::IString& stored) {
    int style = 0, projection = 0;
    // Both numbers must be readable, or the view stays as it is. For example, "7 1" gives style 5,
    // the upper limit, and an orthographic projection.
    if (std::swscanf(stored.c_str(), L"%d %d", &style, &projection) != 2)
        return;
    view.modelFragment()->renderParams()->visualStyle(std::clamp(style, 0, 5));
    view.camera()->toggleProjection(projection == 1 ? EProjection::orthographic : EProjection::perspective);
}

}  // namespace

SplitViewUtil* SplitViewUtil::get() {
    static auto* instance = new SplitViewUtil;
    return instance;
}

void SplitViewUtil::activateOwnViewPort() {
    if (const auto views = quadrantViews(); !views.empty())
        SplitViewMgr::get()->activeCanvas(views[ownQuadrant]->canvas());
}

void SplitViewUtil::resetActiveViewPort() {
    const auto views = quadrantViews();
    // The search also ends here without a match if there are no four viewports, since the list is
    // empty then.
    const auto active = std::ranges::find(views, SceneUtilities::getActiveAssetGraphicView());
    if (active == views.end())
        return;
    const auto side = SpaceMouseViews::get()->find(quadrants[active - views.begin()])->cameraInfo;
    changeCamera(**active, [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment& model) {
        // The standard view is converted to the projection that the camera has now, so resetting
        // does not switch between perspective and orthographic.
        camera.parameters(side.in(camera.projection()));
        camera.fit(model.bounds(), (*active)->aspect());
    });
}

void SplitViewUtil::showMultiViewPorts() {
    // If there are four viewports already, the active one may show a standard side. Without this
    // call, its camera would be taken for the user's own.
    activateOwnViewPort();
    const GraphicsView* const active = ActiveAssetUtilsUI::graphicsView(ActiveAssetUtils::assetSession());
    if (!active)
        return;
    // Camera and style are copied before the arrangement changes, because the active view may be
    // another one afterwards.
    const auto own = active->camera()->parameters();
    const int style = active->modelFragment()->renderParams()->visualStyle();
    SplitViewMgr::get()->updateArrangement(fourViews);
    restoreSizes();
    const auto views = quadrantViews();
    if (views.empty())
        return;
    const auto stored = settings()->splitViewDisplaySettings();
    for (std::size_t i = 0; i < views.size(); ++i) {
        GraphicsView& view = *views[i];
        view.camera()->parameters(i == ownQuadrant ? own
                                                   : SpaceMouseViews::get()->find(quadrants[i])->cameraInfo);
        view.modelFragment()->renderParams()->visualStyle(style);
        // Stored settings replace the common style. They can also change the projection, so the
        // camera is fitted only after them. The user's own camera is not fitted and keeps its
        // position.
        if (i < stored.size())
            restoreDisplaySettings(view, stored[i]);
        if (i != ownQuadrant)
            view.camera()->fit(view.modelFragment()->bounds(), view.aspect());
    }
    activateOwnViewPort();
}

void SplitViewUtil::showSingleViewPort() {
    // The reference keeps the former view alive while the arrangement changes, since its camera
    // and style are read afterwards.
    const Ks::StrongRef<GraphicsView> active(SceneUtilities::getActiveAssetGraphicView());
    SplitViewMgr::get()->updateArrangement({});
    GraphicsView* const single = SceneUtilities::getActiveAssetGraphicView();
    if (!active || !single)
        return;
    single->copyCamera(active.get());
    single->modelFragment()->renderParams()->visualStyle(
        active->modelFragment()->renderParams()->visualStyle());
}

void SplitViewUtil::showViewPortsOf(AssetSession& session) {
    SplitViewMgr* const views = SplitViewMgr::get();
    const auto* const own = CommonDataAssetSettings::of(session.asset());
    const Ks::IString stored = own && isDesignWorkspace(session) ? own->diplayViewPorts() : Ks::IString();
    // An unknown id has a canvas count of 0 and is therefore treated like a single viewport.
    const Ks::IString wanted = SplitViewMgr::canvasCount(stored) > 1 ? stored : Ks::IString();
    // A design that was shown before still has the views of its viewports.
    const bool hasViews = session.viewManager()->views().size() > 1;
    const auto lastActive = session.viewManager()->takeLastActive();
    // Only a design without views for its viewports needs new cameras. Otherwise the existing ones
    // are kept by the update below.
    if (wanted == fourViews && !hasViews)
        return showMultiViewPorts();
    if (wanted.empty() && views->arrangementFilter().empty())
        return;
    if (wanted.empty() && hasViews) {
        // The single viewport gets the camera of the active one. That has to be the user's own camera, since
        // the standard views of the others can be restored.
        activateOwnViewPort();
        return showSingleViewPort();
    }
    // This is also reached if the design wants one viewport and has one view, but the window is
    // still divided. `restoreSizes` only has an effect for four viewports.
    views->updateArrangement(wanted);
    restoreSizes();
    if (lastActive && lastActive->canvas())
        views->activeCanvas(lastActive->canvas());
}

void SplitViewUtil::cacheSplitViewDisplaySettings() {
    std::vector<Ks::IString> stored;
    for (const GraphicsView* view : quadrantViews())
        stored.push_back(std::to_wstring(view->modelFragment()->renderParams()->visualStyle()) + L' ' +
                         std::to_wstring(int(view->camera()->projection())));
    // Without four viewports the list is empty, and the settings stored earlier are kept.
    if (!stored.empty())
        settings()->splitViewDisplaySettings(stored);
}

void SplitViewUtil::cacheSizes() {
    std::vector<double> parts;
    for (const QSplitter* splitter : dividers()) {
        const auto sizes = splitter->sizes();
        // The share of the first side: 300 and 100 pixels give 0.75. The lower limit of 1 avoids a
        // division by zero if both sides are 0; the result 0 is later restored as one half.
        parts.push_back(double(sizes[0]) / std::max(1, sizes[0] + sizes[1]));
    }
    if (!parts.empty())
        storeSizes(parts);
}

void SplitViewUtil::defaultSize() {
    if (quadrantViews().empty())
        return;
    storeSizes({});
    restoreSizes();
}

void SplitViewUtil::performWindowSync(Operation operation, GraphicsView* view, double factor,
                                      const DrGeVector3d& offset) {
    if (!settings() || !settings()->syncWindow() || !view || !view->camera())
        return;
    // Each canvas shows another side of the design, so the same movement on the screen is another one in the
    // world.
    const auto& own = view->camera()->parameters();
    // The movement is split into its parts along the axes of this view's screen. With right
    // (1,0,0) and up (0,0,1), an offset of (2,0,3) gives 2 and 3; a camera with up (0,1,0) and the
    // same right then moves by (2,3,0). Movement along the line of sight is dropped.
    const double right = offset.dotProduct(own.right()), up = offset.dotProduct(own.upright());
    for (GraphicsView* other : SplitViewMgr::get()->visibleViews()) {
        Ks::Scene::Camera* camera = other->camera();
        // Views may share one camera. The one that has moved already must not be moved a second
        // time.
        if (!camera || camera == view->camera())
            continue;
        if (operation == zoom)
            camera->zoom(factor);
        const auto& there = camera->parameters();
        // This applies to both operations, so a zoom with an offset also shifts the other cameras.
        camera->dolly(there.right() * right + there.upright() * up);
    }
}

}  // namespace Ku
