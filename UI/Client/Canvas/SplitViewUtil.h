#pragma once

#include "Platform/Base/Geometry.h"
#include "UI/Client/Canvas/SplitViewMgr.h"

namespace Ku {

/// The four viewports of the active design: where they look, how they are drawn, and how large they are.
class SplitViewUtil {
public:
    static constexpr wchar_t fourViews[] = L"2x2";
    static SplitViewUtil* get();

    /// The design from above, as the user has looked at it, from the front and from the right. The second
    /// viewport keeps its camera if there are four already.
    void showMultiViewPorts();
    /// Back to one viewport, which takes over from the active one.
    void showSingleViewPort();
    /// Makes the viewport with the user's own camera the active one, if there are four.
    void activateOwnViewPort();
    /// Turns the active one of four viewports back to its side of the design.
    void resetActiveViewPort();
    /// The viewports that a design asks for, in the workspace that it is in.
    void showViewPortsOf(AssetSession& session);

    /// Keeps the style and projection of each of the four viewports with the design.
    void cacheSplitViewDisplaySettings();
    /// Keeps the places of the dividers, with the design and for other designs.
    void cacheSizes();
    /// Gives the viewports equal sizes, and forgets the others.
    void defaultSize();

    enum Operation { zoom = 0, pan = 1 };
    /// Has the other canvases of a design follow a step of one of them, if the design wants that.
    void performWindowSync(Operation operation, GraphicsView* view, double factor,
                           const DrGeVector3d& offset);
};

}  // namespace Ku
