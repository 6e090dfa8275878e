#include "UI/Client/Canvas/GraphicsView.h"

#include "Platform/Scene/Renderer.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku {

GraphicsView::GraphicsView() : node_(Ks::Scene::makeViewNode()) {}

GraphicsView::~GraphicsView() = default;

Ks::Scene::ViewFragment* GraphicsView::modelFragment() const {
    return viewFragments().empty() ? nullptr : viewFragments().front().get();
}

Ks::Scene::Camera* GraphicsView::camera() const {
    const Ks::Scene::ViewFragment* model = modelFragment();
    return model ? model->camera() : nullptr;
}

void GraphicsView::copyCamera(const View* from) {
    const auto* other = dynamic_cast<const GraphicsView*>(from);
    if (other && other->camera() && camera())
        camera()->parameters(other->camera()->parameters());
}

QSize GraphicsView::size() const {
    return canvas_ ? canvas_->size() : QSize(800, 600);
}

double GraphicsView::getPixelSize() const {
    if (!camera())
        return 0;
    const Ks::Scene::Projection projection(camera()->parameters(), {size().width(), size().height()});
    return projection.pixelSize(projection.targetDepth());
}

DrGePoint3d GraphicsView::windowToWorld(double x, double y, double depth) const {
    if (!camera())
        return {};
    const Ks::Scene::Projection projection(camera()->parameters(), {size().width(), size().height()});
    return projection.screenToWorld({x, y, depth});
}

bool GraphicsView::renderImage(const Ks::IString& path, int width, int height) {
    return Ks::Scene::Renderer::picture(*node_, QSize(width, height)).save(Ks::toQString(path));
}

AssetGraphicsView::AssetGraphicsView(AssetSession* session) : session_(session) {
    const auto model = Ks::Scene::ViewFragment::make();
    addFragment(model.get());
    if (auto* design = Ks::Scene::SceneAssetAdapter::of(session->asset()))
        design->show(model.get());
}

const std::vector<Ks::StrongRef<View>>& ViewMgr::views() {
    if (views_.empty())
        createView();
    return views_;
}

View* ViewMgr::view(const Ks::UniqueString* interfaceId) {
    for (const auto& view : views()) {
        if (view->isSameOrDerivedFrom(interfaceId))
            return view.get();
    }
    return nullptr;
}

GraphicsView* ViewMgr::createView() {
    const auto view = Ks::makeRef<AssetGraphicsView>(session_);
    if (!views_.empty())
        view->copyCamera(views_.front().get());
    views_.push_back(view);
    return view.get();
}

void ViewMgr::remove(View* view) {
    std::erase_if(views_, [view](const auto& own) { return own.get() == view; });
}

GraphicsCanvas* SceneUtilities::getActiveGraphicsCanvas() {
    const SplitViewMgr* views = SplitViewMgr::get();
    return views ? views->activeCanvas() : nullptr;
}

AssetGraphicsView* SceneUtilities::getActiveAssetGraphicView() {
    const GraphicsCanvas* canvas = getActiveGraphicsCanvas();
    return canvas ? Ks::query<AssetGraphicsView>(canvas->view()) : nullptr;
}

}  // namespace Ku
