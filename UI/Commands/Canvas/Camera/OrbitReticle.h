#pragma once

#include "UI/Client/Canvas/GraphicsCanvas.h"

namespace Ku::Commands {

/// The axis that a drag turns about, which depends on where it starts on the reticle. `free` means all
/// directions, and `none` that the drag doesn't turn the view.
enum class OrbitMode { none = -1, free = 0, axisX = 1, axisY = 2, axisZ = 3 };

/// A circle with four ticks in the centre of a canvas. Its size doesn't depend on the camera.
class OrbitReticle {
public:
    ~OrbitReticle() { hide(); }

    /// Shows the reticle in this view only.
    void show(GraphicsView* view);
    void hide();
    bool isShown() const { return bool(fragment_); }
    /// Returns the axis for a drag that starts at this point of the screen.
    OrbitMode hitTest(QPoint screen) const;

    /// Does the same for a point relative to the centre of a canvas. `extent` is the canvas's shorter side.
    static OrbitMode hitTest(double dx, double dy, double extent);

private:
    Ks::StrongRef<GraphicsView> view_;
    Ks::StrongRef<Ks::Scene::ViewFragment> fragment_;
};

}  // namespace Ku::Commands
