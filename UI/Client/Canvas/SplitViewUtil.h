#pragma once

#include "Platform/Base/Geometry.h"
#include "UI/Client/Canvas/SplitViewMgr.h"

namespace Ku {

/// The four viewports of the active design, with their cameras, styles and sizes.
class SplitViewUtil {
public:
    static constexpr wchar_t fourViews[] = L"2x2";
    static SplitViewUtil* get();

    /// Shows four viewports: from above, with the user's own camera, from the front, and from the right. If
    /// there are four already, the second keeps its camera.
    void showMultiViewPorts();
    /// Returns to one viewport, which gets the camera of the active one.
    void showSingleViewPort();
    /// Makes the viewport with the user's own camera the active one, if there are four.
    void activateOwnViewPort();
    /// Turns the active one of four viewports back to its standard view.
    void resetActiveViewPort();
    /// Shows the viewports that are stored in the design. Other workspaces than the design workspace have
    /// only one.
    void showViewPortsOf(AssetSession& session);

    /// Stores the style and projection of each of the four viewports in the design.
    void cacheSplitViewDisplaySettings();
    /// Stores the positions of the dividers in the design, and as the default for other designs.
    void cacheSizes();
    /// Gives all viewports the same size and deletes the stored positions.
    void defaultSize();

    enum Operation { zoom = 0, pan = 1 };
    /// Applies a camera movement in one canvas to the design's other canvases, if the design is set to do
    /// that. `offset` is the camera's movement in the world. `factor` only counts for `zoom`, and is that of
    /// `Camera::zoom`.
    void performWindowSync(Operation operation, GraphicsView* view, double factor,
                           const DrGeVector3d& offset);
};

}  // namespace Ku
