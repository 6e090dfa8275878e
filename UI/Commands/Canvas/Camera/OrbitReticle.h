#pragma once

#include "UI/Client/Canvas/GraphicsCanvas.h"

namespace Ku::Commands {

/// What a drag turns, by the place on the reticle where it begins.
enum class OrbitMode { none = -1, free = 0, axisX = 1, axisY = 2, axisZ = 3 };

/// A circle with four ticks over the canvas. It stays in the middle and keeps its size, whatever the camera
/// does.
class OrbitReticle {
public:
    ~OrbitReticle() { hide(); }

    /// Leaves the view that it was in before.
    void show(GraphicsView* view);
    void hide();
    bool isShown() const { return bool(fragment_); }
    /// The part under a point of the screen.
    OrbitMode hitTest(QPoint screen) const;

    /// The same for a place relative to the middle, the smaller side of the canvas being `extent` long.
    static OrbitMode hitTest(double dx, double dy, double extent);

private:
    Ks::StrongRef<GraphicsView> view_;
    Ks::StrongRef<Ks::Scene::ViewFragment> fragment_;
};

}  // namespace Ku::Commands
