#pragma once

namespace Ku {

class GraphicsView;

namespace Inference {

/// The grid of the active design, and the steps for dragging. Lengths are in the design's unit, angles in
/// degrees. All values are options of the user. Only the distance increment is stored separately for each
/// unit of length.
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

    // `snapDistance` and `snapAngle` work in centimetres and radians.
    /// The distance that an object moves when it is dragged by `distance` from `start` on its axis. The grid
    /// has priority over the increments.
    double snapDistance(double start, double distance, const GraphicsView& view) const;
    double snapAngle(double angle) const;
};

}  // namespace Inference
}  // namespace Ku
