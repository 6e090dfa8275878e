#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/Status.h"
#include "Platform/Scene/ViewFragment.h"

#include <QtCore/QSize>
#include <QtGui/QImage>

namespace Ku {

class AssetSession;
class GraphicsCanvas;

/// Shows a design. The only kind so far is a `GraphicsView`. The view manager of the design's session makes
/// it.
class View : public Ks::Object, public Ks::RefCounted {
    KS_INTERFACE("Ku::View", View)
public:
    virtual void copyCamera(const View*) {}
};

class GraphicsView;

/// Moves the camera to the design's home position, and changes its projection after it has turned.
class NavoraViewFragment {
public:
    explicit NavoraViewFragment(GraphicsView& view) : view_(view) {}
    /// Shows the whole design from its home position. The camera moves there in `period` milliseconds; 0
    /// means the usual time.
    void goHome(int period = 0);
    /// Called after the camera has turned or the user has chosen a projection, since "Perspective with Ortho
    /// Faces" may need the other one now.
    void performCamOperations();

private:
    GraphicsView& view_;
};

/// A picture of a scene. It keeps its cameras while no canvas shows it.
class GraphicsView : public View {
    KS_INTERFACE("Ku::GraphicsView", GraphicsView, View)
public:
    GraphicsView();
    ~GraphicsView() override;

    Ks::Scene::ViewNode* viewNode() const { return node_.get(); }
    const std::vector<Ks::StrongRef<Ks::Scene::ViewFragment>>& viewFragments() const {
        return node_->viewFragments();
    }
    void addFragment(Ks::Scene::ViewFragment* fragment) { node_->addFragment(fragment); }
    void removeFragment(Ks::Scene::ViewFragment* fragment) { node_->removeFragment(fragment); }
    /// The fragment that shows the model, and its camera; null when there is none.
    Ks::Scene::ViewFragment* modelFragment() const;
    Ks::Scene::Camera* camera() const;
    void copyCamera(const View* from) override;

    GraphicsCanvas* canvas() const { return canvas_; }
    QSize size() const;
    /// The width divided by the height.
    double aspect() const { return double(size().width()) / std::max(1, size().height()); }
    NavoraViewFragment& navora() { return navora_; }
    /// The size of a pixel in centimetres, at the depth of the camera's target.
    double getPixelSize() const;
    /// The picture in another size, made as long work with this title; null when that was cancelled. A
    /// transparent background leaves out dome, ground and grid. While In-canvas Render runs, its picture is
    /// only scaled and cropped, unless the background is transparent: then the view is drawn as usual.
    QImage renderImage(QSize size, bool antiAliasing, bool transparent, const Ks::IString& title);

private:
    friend class GraphicsCanvas;
    Ks::StrongRef<Ks::Scene::ViewNode> node_;
    GraphicsCanvas* canvas_ = nullptr;
    NavoraViewFragment navora_{*this};
};

/// The picture of an open design.
class AssetGraphicsView : public GraphicsView {
    KS_INTERFACE("Ku::AssetGraphicsView", AssetGraphicsView, GraphicsView)
public:
    explicit AssetGraphicsView(AssetSession* session);
    AssetSession* assetSession() const { return session_; }

private:
    AssetSession* session_;
};

/// The views of one design.
class ViewMgr {
public:
    explicit ViewMgr(AssetSession* session) : session_(session) {}

    /// There is always at least one view.
    const std::vector<Ks::StrongRef<View>>& views();
    /// The first view with this interface, or null.
    View* view(const Ks::UniqueString* interfaceId);
    GraphicsView* createView();
    /// Gives each view its own camera again after `SplitViewMgr::shareCamera`. Deletes the views that no
    /// canvas shows, except the first one.
    void separateViews();

    /// Stores which view is active, before another design is shown.
    void rememberActive(GraphicsView* active) { lastActive_ = active; }
    /// Returns the stored view and forgets it. Null if there is none.
    Ks::StrongRef<GraphicsView> takeLastActive() { return std::exchange(lastActive_, {}); }

private:
    AssetSession* session_;
    std::vector<Ks::StrongRef<View>> views_;
    Ks::StrongRef<GraphicsView> lastActive_;
};

/// Whether the design is in the Design workspace. That is also so before any workspace was activated.
bool isDesignWorkspace(const AssetSession& session);
bool isRenderWorkspace(const AssetSession& session);

/// Access to what is shown. All pointers may be null.
namespace SceneUtilities {
GraphicsCanvas* getActiveGraphicsCanvas();
AssetGraphicsView* getActiveAssetGraphicView();

/// Writes the active view into an image file and returns its path; empty if there is no view, or if `status`
/// has an error. All parameters are optional: "imageWidth" and "imageHeight" (the size of the view),
/// "bAntiAliasing" (true), "bTransparentBg" (false) and "resultImageFilePath" (a temporary file).
Ks::IString takeScreenshot(const Ks::JSONNode& parameters, Ks::Status& status);
using ScreenshotFunctor = Ks::IString (*)(const Ks::JSONNode& parameters, Ks::Status& status);
void registerDocumentScreenshotFunctor(ScreenshotFunctor functor);
}  // namespace SceneUtilities

}  // namespace Ku
