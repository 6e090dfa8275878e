#pragma once

#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/CommandInputs.h"
#include "UI/Client/Framework/InputEvents.h"

namespace Ku {

/// Writes the distances from the origin along both axes of the grid.
void paintGridNumbers(QPainter& painter, GraphicsCanvas& canvas);

/// Puts short lines on the visible faces, in the direction of their normals.
void paintSurfaceNormals(QPainter& painter, GraphicsCanvas& canvas);

/// A square in the ground plane with an arrow, in all canvases. Dragging the arrow changes an input.
class GroundManipulator : private MouseEventSite {
public:
    /// `start` is the offset of the ground plane when the input's value is 0.
    GroundManipulator(RealValueCommandInput* input, double start);
    ~GroundManipulator() override;

    /// The arrow on a canvas. Its ends are the same point when the camera looks along it.
    static QLineF arrow(const GraphicsCanvas& canvas);

private:
    void mouseDragBegin(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseDragEnd(MouseEvent&) override { grip_.reset(); }

    struct Grip {
        QPointF at;
        /// The arrow's movement on the screen for a step of 1 in the world.
        QPointF unit;
        double value;
    };
    RealValueCommandInput* const input_;
    const double start_;
    std::optional<Grip> grip_;
};

}  // namespace Ku
