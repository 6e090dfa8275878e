#pragma once

#include "Platform/Base/Geometry.h"
#include "UI/Client/Canvas/SplitViewMgr.h"

namespace Ku {

class SplitViewUtil {
public:
    static SplitViewUtil* get();

    enum Operation { zoom = 0, pan = 1 };
    /// Has the other canvases of a design follow a step of one of them, if the design wants that.
    void performWindowSync(Operation operation, GraphicsView* view, double factor,
                           const DrGeVector3d& offset);
};

}  // namespace Ku
