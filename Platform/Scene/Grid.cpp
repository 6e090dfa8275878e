/*
 * Finds the plane, the line directions and the spacing of the layout grid, with the spacing taken
 * from the parameters or else from the size of a pixel at the camera's target.
 */
#include "Platform/Scene/Grid.h"

#include "Platform/Scene/TracedScene.h"

namespace Ks::Scene {

/// The smallest distance in pixels between the lines of an adaptive grid.
constexpr double densest = 14;

Grid::Grid(const IRenderParams& params, const BBox& solids, const Projection& projection, double scale) {
    const DrGePlane plane = params.calculateGroundPlane(solids);
    normal = plane.normal();
    origin = plane.pointOnPlane();
    middle = solids.midPt() - normal * plane.signedDistanceTo(solids.midPt());
    // Near the x axis the cross product would almost vanish, so the y axis takes over.
    v = normal.crossProduct(std::abs(normal.x) > 0.9 ? DrGeVector3d::kYAxis : DrGeVector3d::kXAxis).normal();
    u = v.crossProduct(normal);
    if (params.gridSpacing() > 0) {
        major = params.gridSpacing();
        minor = major / std::max(1, params.gridSubdivisions());
        return;
    }
    // An adaptive grid has cells of … 0.1, 1, 10, 100 … units of the design.
    const double pixel = projection.pixelSize(std::max(projection.targetDepth(), 1e-9)) * scale;
    // With a unit of 1 and a pixel of 0.05, 14 pixels span 0.7 and `step` is -0.155. So `minor` is
    // 1, `major` is 10 and the opacity is 0.25.
    const double step = std::log10(pixel * densest / params.gridUnit());
    minor = params.gridUnit() * std::pow(10, std::ceil(step));
    major = minor * 10;
    minorOpacity = std::clamp((std::ceil(step) - step) * 1.6, 0.0, 1.0);
}

Grid Grid::of(const ViewFragment& fragment, Size2 size) {
    const IRenderParams& params = *fragment.renderParams();
    return {params, TracedScene::of(fragment.scene(), params.hiddenCategories())->bounds(),
            Projection(fragment.camera()->shown(), size)};
}

}  // namespace Ks::Scene
