#pragma once

#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/CommandInputs.h"
#include "UI/Client/Framework/InputEvents.h"

namespace Ku {

/// Writes their distances from the origin beside the grid's major lines.
void paintGridNumbers(QPainter& painter, GraphicsCanvas& canvas);

/// Puts short lines on the visible faces, in the direction of their normals.
void paintSurfaceNormals(QPainter& painter, GraphicsCanvas& canvas);

/// A square in the ground plane with an arrow on it, in all canvases. Dragging the arrow changes an input.
class GroundManipulator : private MouseEventSite {
public:
    /// `start` is the ground's offset while the input is 0.
    GroundManipulator(RealValueCommandInput* input, double start);
    ~GroundManipulator() override;

    /// Where the arrow begins and ends on a canvas; a point when it is seen end-on.
    static QLineF arrow(const GraphicsCanvas& canvas);

private:
    void mouseDragBegin(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseDragEnd(MouseEvent&) override { grip_.reset(); }

    struct Grip {
        QPointF at;
        /// How far the arrow moves on the screen for a step of 1 in the world.
        QPointF unit;
        double value;
    };
    RealValueCommandInput* const input_;
    const double start_;
    std::optional<Grip> grip_;
};

}  // namespace Ku
