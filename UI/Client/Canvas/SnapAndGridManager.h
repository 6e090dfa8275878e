#pragma once

namespace Ku {

class GraphicsView;

namespace Inference {

/// The grid of the active design, and the steps in which things are dragged. Lengths and angles are in the
/// design's units; everything is kept in the user's options, for each unit of length.
class SnapAndGridManager {
public:
    static SnapAndGridManager* get();

    bool adaptiveGrid() const;
    void adaptiveGrid(bool on);
    bool gridSnappingOn() const;
    void gridSnappingOn(bool on);

    bool enableIncerementalSnapping() const;
    void enableIncerementalSnapping(bool on);
    bool adaptiveSnap() const;
    void adaptiveSnap(bool on);
    double distanceSnapIncrement() const;
    void distanceSnapIncrement(double length);
    double angleSnapIncrement() const;
    void angleSnapIncrement(double angle);

    // These two work in centimetres and radians.
    /// How far something moves that stood at `start` on its axis and was dragged by `distance` in a view. The
    /// grid wins over the increments.
    double snapDistance(double start, double distance, const GraphicsView& view) const;
    double snapAngle(double angle) const;
};

}  // namespace Inference
}  // namespace Ku
