/*
 * Connects views with their cameras and the canvases that show them. A view owns a scene node,
 * takes its camera from its first fragment, and also works without a canvas, with a substitute
 * size. ViewMgr creates the first view of a session on demand, lets later ones start with that
 * view's camera settings, and on request ends the sharing of its camera and drops views without a
 * canvas. Images come from In-canvas Render if it runs in the view's canvas, otherwise from the
 * renderer. SceneUtilities gives access to the active canvas and passes screenshot requests to a
 * registered function.
 */
#include "UI/Client/Canvas/GraphicsView.h"

#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/Renderer.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/Environment.h"

#include <QtCore/QScopeGuard>

namespace Ku {

void NavoraViewFragment::goHome(int period) {
    changeCamera(
        view_,
        [this](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment& model) {
            // The design's goHome() may switch the projection, so the user's choice is read before
            // it and put back after it. The fit comes last, when direction and projection are
            // final.
            const auto projection = camera.projection();
            if (const auto* design = model.viewFragmentNode()->sceneAssetAdapter)
                design->goHome(model);
            camera.toggleProjection(projection);
            camera.fit(model.bounds(), view_.aspect());
        },
        period);
}

void NavoraViewFragment::performCamOperations() {
    Ks::Scene::Camera* const camera = view_.camera();
    if (!camera || !Ks::Scene::GraphicsOptionGroup::get()->cameraPerspWithOrthoFaces())
        return;
    const DrGeVector3d sight = camera->direction();
    // The direction has length 1, so a component this close to 1 leaves almost nothing for the
    // others: (0, 0, -1) gives the orthographic projection, and (0.6, 0, 0.8) gives perspective.
    const bool alongAxis = std::max({std::abs(sight.x), std::abs(sight.y), std::abs(sight.z)}) > 1 - 1e-9;
    using enum Ks::Scene::EProjection;
    camera->toggleProjection(alongAxis ? orthographic : perspective);
}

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
    if (!other || !other->camera() || !camera())
        return;
    // Copies values and not the camera itself, so the two views can move separately afterwards.
    camera()->parameters(other->camera()->parameters());
    camera()->pivot(other->camera()->pivot());
    camera()->pivotEnabled(other->camera()->pivotEnabled());
}

QSize GraphicsView::size() const {
    // The substitute keeps callers that divide by the size, such as renderImage(), working without
    // a canvas.
    return canvas_ ? canvas_->size() : QSize(800, 600);
}

double GraphicsView::getPixelSize() const {
    if (!camera())
        return 0;
    const Ks::Scene::Projection projection(camera()->parameters(), {size().width(), size().height()});
    // In perspective, a pixel covers more of the scene the farther away it is, so the result holds
    // for the depth of the camera's target.
    return projection.pixelSize(projection.targetDepth());
}

QImage GraphicsView::renderImage(QSize size, bool antiAliasing, bool transparent, const Ks::IString& title) {
    if (const QImage* const photo = canvas_ && !transparent ? canvas_->photo() : nullptr) {
        // The photo is scaled until it covers the wanted size, and then cut evenly at both sides.
        // For 400 x 400, a photo of 800 x 600 becomes 533 x 400 and loses 66 columns at the left
        // and 67 at the right.
        const QImage large = photo->scaled(size, Qt::KeepAspectRatioByExpanding, Qt::SmoothTransformation);
        return large.copy(
            {QPoint((large.width() - size.width()) / 2, (large.height() - size.height()) / 2), size});
    }
    if (!modelFragment())
        return {};
    const Ks::StrongRef<Ks::Scene::IRenderParams> params = modelFragment()->renderParams();
    // The parameters belong to the view on the screen, so the former value comes back however the
    // function is left.
    const auto restore = qScopeGuard([&, before = params->antiAliasing()] { params->antiAliasing(before); });
    params->antiAliasing(antiAliasing);
    // `.antiAliasing` below also gives solids their shadows, so it is on even if the caller wants no smooth
    // edges. In that case, only huge pictures do without it, since it doubles the memory.
    const bool isHuge = !antiAliasing && std::max(size.width(), size.height()) > 4096;
    // Overlays grow with the picture: 1600 x 1200 for a view of 800 x 600 gives a scale of 2. The
    // smaller ratio counts, so 1600 x 600 gives 1, and smaller pictures don't go below 1.
    const QSize shown = this->size();
    return Ks::Scene::Renderer::picture(
        *node_, size,
        {.transparentBackground = transparent,
         .antiAliasing = !isHuge,
         .scale = std::max(
             1.0, std::min(double(size.width()) / shown.width(), double(size.height()) / shown.height())),
         .showsSelection = false,
         .title = title});
}

AssetGraphicsView::AssetGraphicsView(AssetSession* session) : session_(session) {
    const auto model = Ks::Scene::ViewFragment::make();
    addFragment(model.get());
    if (auto* design = Ks::Scene::SceneAssetAdapter::of(session->asset()))
        design->show(model.get());
}

const std::vector<Ks::StrongRef<View>>& ViewMgr::views() {
    // The list is therefore not empty for callers of views(), and separateViews() can rely on a
    // first view.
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

void ViewMgr::separateViews() {
    const auto* const first = Ks::query<GraphicsView>(views().front().get());
    std::erase_if(views_, [first](const auto& own) {
        auto* const view = Ks::query<GraphicsView>(own.get());
        // The first view stays even if no canvas shows it.
        if (view == first)
            return false;
        if (view->camera() == first->camera()) {
            // The new camera must be in place before the copy, which would otherwise write the
            // shared camera onto itself. The copied values keep the view from jumping.
            view->modelFragment()->camera(Ks::Scene::Camera::make().get());
            view->copyCamera(first);
        }
        return !view->canvas();
    });
}

bool isDesignWorkspace(const AssetSession& session) {
    // A session without an active environment counts as a design workspace, but not as a render
    // workspace.
    return !session.activeEnvironment() || session.activeEnvironment()->id() == L"VeltraSolidEnvironment";
}

bool isRenderWorkspace(const AssetSession& session) {
    return session.activeEnvironment() && session.activeEnvironment()->id() == L"VeltraRenderEnvironment";
}

GraphicsCanvas* SceneUtilities::getActiveGraphicsCanvas() {
    return SplitViewMgr::get()->activeCanvas();
}

namespace {

SceneUtilities::ScreenshotFunctor& screenshotFunctor() {
    static auto& instance = *new SceneUtilities::ScreenshotFunctor;
    return instance;
}

}  // namespace

void SceneUtilities::registerDocumentScreenshotFunctor(ScreenshotFunctor functor) {
    screenshotFunctor() = functor;
}

Ks::IString SceneUtilities::takeScreenshot(const Ks::JSONNode& parameters, Ks::Status& status) {
    // Without a registered function, the result is an empty string and `status` stays untouched.
    return screenshotFunctor() ? screenshotFunctor()(parameters, status) : Ks::IString();
}

AssetGraphicsView* SceneUtilities::getActiveAssetGraphicView() {
    const GraphicsCanvas* canvas = getActiveGraphicsCanvas();
    return canvas ? Ks::query<AssetGraphicsView>(canvas->view()) : nullptr;
}

}  // namespace Ku
