#include "Platform/Scene/Ground.h"

#include "Platform/Scene/Grid.h"

namespace Ks::Scene {

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();

Floats all(float value) {
    return Floats{value, value, value, value};
}
Floats abs(Floats value) {
    return value < 0 ? -value : value;
}
Floats max(Floats a, Floats b) {
    return a > b ? a : b;
}
/// The value limited to 0 … 1; 0 for one that is not a number.
Floats limited(Floats value) {
    value = max(value, all(0));
    return value < 1 ? value : all(1);
}
Floats rounded(Floats value) {
    constexpr float withoutFraction = 12582912;  // numbers of this size have no digits behind the point
    return value + withoutFraction - withoutFraction;
}

/// How much of a pixel the lines in one direction cover. They fade out before they come too close together.
Floats lineAt(Floats place, Floats perPixel, float cell) {
    const Floats off = abs(place - rounded(place * (1 / cell)) * cell);
    return limited(1 - off / (0.75f * perPixel)) * limited(2 - perPixel * (6 / cell));
}

}  // namespace

void Ground::begin(const IRenderParams& params, std::shared_ptr<const TracedScene> scene,
                   const Projection& projection, double scale, bool isShown) {
    const Grid grid(params, scene->bounds(), projection, scale);
    const Vec up(grid.normal);
    u_ = Vec(grid.u);
    v_ = Vec(grid.v);
    light_ = {up, (up + u_ * 0.35f - v_ * 0.45f).unit(), params.objectShadowEnabled()};
    // The ground lies a little below the design, so that the design hides it.
    const DrGePoint3d& rayOrigin = scene->rayOrigin();
    height_ = float(grid.normal.dotProduct(grid.origin - rayOrigin) - scene->bounds().diameter() * 2e-5);
    uStart_ = float(std::remainder(grid.u.dotProduct(rayOrigin.asVector()), grid.major));
    vStart_ = float(std::remainder(grid.v.dotProduct(rayOrigin.asVector()), grid.major));

    isShown_ = isShown && (params.groundPlaneEnabled() || params.layoutGrid());
    hasGrid_ = params.layoutGrid();
    fineCell_ = float(grid.minor);
    coarseCell_ = float(grid.major);
    fineness_ = float(grid.minorOpacity);
    scale_ = float(scale);
    // In a wireframe there are no shadows.
    hasShadow_ = isShown_ && params.groundPlaneEnabled() && params.groundShadowEnabled() &&
                 params.visualStyle() < Lumo::Scene::wireframe && !scene->solids().empty();
    if (hasShadow_)
        shadow_.begin(std::move(scene), light_, u_, v_, height_);
    else
        shadow_ = {};
}

void Ground::refine() {
    if (hasShadow_)
        shadow_.refine();
}

Floats Ground::gridLines(Floats u, Floats v, Floats uPerPixel, Floats vPerPixel) const {
    const auto lines = [&](float cell) {
        return max(lineAt(u, uPerPixel, cell), lineAt(v, vPerPixel, cell));
    };
    return max(lines(fineCell_) * (fineness_ * 0.12f), lines(coarseCell_) * 0.24f);
}

Ground::Sight Ground::look(const Rays& rays, float x, float y) const {
    if (!isShown_)
        return {all(infinity), all(0), all(0)};
    Vec origin, direction;
    rays.at(x, y, origin, direction);
    const auto along = [](const Vec& axis, const Vec& first, const Vec& step) {
        return axis.dot(first) + axis.dot(step) * Floats{0, 1, 2, 3};
    };
    const auto start = [&](const Vec& axis) { return along(axis, origin, rays.originStep()); };
    const auto heading = [&](const Vec& axis) { return along(axis, direction, rays.directionStep()); };

    const Floats slope = heading(light_.up), perSlope = 1 / slope;
    const Floats distance = (height_ - start(light_.up)) * perSlope;
    const auto isHit = (abs(slope) > 1e-4f) & (distance > 0);
    const Floats uHeading = heading(u_), vHeading = heading(v_);
    const Floats u = start(u_) + uHeading * distance, v = start(v_) + vHeading * distance;

    Sight sight{isHit ? distance : all(infinity), all(0), all(0)};
    for (int i = 0; hasShadow_ && i < 4; ++i)
        sight.shade[i] = isHit[i] && slope[i] < 0 ? shadow_.at(u[i], v[i]) : 0;
    if (!hasGrid_)
        return sight;
    // The width of a grid line that faces the viewer at this distance.
    const Floats pixel = (rays.pixelSize(0) + (rays.pixelSize(1) - rays.pixelSize(0)) * distance) * scale_;
    // How much of an axis such a line covers on the ground: more if it is seen at a flat angle.
    const auto perPixel = [&](const Vec& axis, Floats axisHeading) {
        const auto moves = [&](const Vec& step) {
            return abs(axis.dot(step) - axisHeading * perSlope * light_.up.dot(step));
        };
        return pixel * (moves(rays.right()) + moves(rays.up()));
    };
    // The grid fades towards the horizon, and is fainter from below.
    const Floats clear = limited(abs(slope) * 6) * (slope < 0 ? all(1) : all(0.4f));
    sight.line =
        isHit ? gridLines(u + uStart_, v + vStart_, perPixel(u_, uHeading), perPixel(v_, vHeading)) * clear
              : all(0);
    return sight;
}

}  // namespace Ks::Scene
