/*
 * Makes triangle meshes from flat outlines, either by pulling them up along z or by turning them
 * around the z axis. `box` and `cylinder` only prepare an outline for these two. A `Builder`
 * gathers points, triangles, edges and named faces in one mesh. Outlines have to run
 * counterclockwise, because the ear test and the direction in which the triangles face depend on
 * it.
 */
#include "Platform/Data/Documents/Shapes.h"

#include <numbers>

namespace Ks::Shapes {

namespace {

/// Collects faces. Each has its own points, so that the edges between them look sharp.
class Builder {
public:
    // Starts a face at the current end of the triangle list. `triangle` counts towards the newest
    // face, so a face has to be started before its triangles and finished before the next one.
    void face(const IString& name) {
        mesh_->faces.push_back({name, std::uint32_t(mesh_->triangles.size()), 0});
    }
    std::uint32_t point(double x, double y, double z) {
        mesh_->points.push_back({float(x), float(y), float(z)});
        return std::uint32_t(mesh_->points.size() - 1);
    }
    void triangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
        mesh_->triangles.push_back({a, b, c});
        ++mesh_->faces.back().triangles;
    }
    void quad(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
        triangle(a, b, c);
        triangle(a, c, d);
    }
    void edge(std::uint32_t a, std::uint32_t b) { mesh_->edges.push_back({a, b}); }
    std::shared_ptr<const Mesh> done() { return mesh_; }

private:
    std::shared_ptr<Mesh> mesh_ = std::make_shared<Mesh>();
};

// Twice the signed area of the triangle: positive when c lies to the left of the way from a to b.
// For (0,0), (1,0), (0,1) it is 1.
double crossing(const std::array<double, 2>& a, const std::array<double, 2>& b,
                const std::array<double, 2>& c) {
    return (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
}

/// Triangulates an outline by cutting off one ear after the other.
std::vector<std::array<std::size_t, 3>> triangulate(const std::vector<std::array<double, 2>>& outline) {
    std::vector<std::size_t> left(outline.size());
    for (std::size_t i = 0; i < left.size(); ++i)
        left[i] = i;
    std::vector<std::array<std::size_t, 3>> triangles;
    const auto isEar = [&](std::size_t i) {
        const std::size_t a = left[(i + left.size() - 1) % left.size()], b = left[i],
                          c = left[(i + 1) % left.size()];
        // A corner that bends inwards or is straight can't be cut off.
        if (crossing(outline[a], outline[b], outline[c]) <= 0)
            return false;
        // No other remaining point may lie in the triangle or on its border, or the cut would
        // cover area outside the outline.
        return std::none_of(left.begin(), left.end(), [&](std::size_t p) {
            return p != a && p != b && p != c && crossing(outline[a], outline[b], outline[p]) >= 0 &&
                   crossing(outline[b], outline[c], outline[p]) >= 0 &&
                   crossing(outline[c], outline[a], outline[p]) >= 0;
        });
    };
    while (left.size() > 2) {
        std::size_t ear = 0;
        while (ear < left.size() && !isEar(ear))
            ++ear;
        if (ear == left.size())
            break;  // the outline crosses itself
        triangles.push_back(
            {left[(ear + left.size() - 1) % left.size()], left[ear], left[(ear + 1) % left.size()]});
        left.erase(left.begin() + std::ptrdiff_t(ear));
    }
    return triangles;
}

}  // namespace

std::shared_ptr<const Mesh> extruded(const std::vector<std::array<double, 2>>& outline, double height) {
    Builder builder;
    const auto triangles = triangulate(outline);
    for (const bool top : {false, true}) {
        builder.face(top ? L"Top" : L"Bottom");
        std::vector<std::uint32_t> points;
        for (const auto& [x, y] : outline)
            points.push_back(builder.point(x, y, top ? height : 0));
        // The bottom swaps two corners so that it faces down while the top faces up.
        for (const auto& [a, b, c] : triangles)
            builder.triangle(points[a], points[top ? b : c], points[top ? c : b]);
        for (std::size_t i = 0; i < points.size(); ++i)
            builder.edge(points[i], points[(i + 1) % points.size()]);
    }
    // Side 1 goes from the first point to the second, and the last side leads back to the first
    // point.
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const auto& [x, y] = outline[i];
        const auto& [nextX, nextY] = outline[(i + 1) % outline.size()];
        builder.face(L"Side " + std::to_wstring(i + 1));
        const auto a = builder.point(x, y, 0), b = builder.point(nextX, nextY, 0);
        const auto c = builder.point(nextX, nextY, height), d = builder.point(x, y, height);
        builder.quad(a, b, c, d);
        builder.edge(a, d);
    }
    return builder.done();
}

std::shared_ptr<const Mesh> box(const DrGePoint3d& from, const DrGePoint3d& to) {
    // `extruded` starts at z = 0 and returns a constant mesh, so a copy is moved up to `from.z`.
    // Each coordinate of `from` has to be smaller than that of `to`, or the faces would point
    // inwards.
    auto mesh = std::make_shared<Mesh>(
        *extruded({{from.x, from.y}, {to.x, from.y}, {to.x, to.y}, {from.x, to.y}}, to.z - from.z));
    for (auto& point : mesh->points)
        point[2] += float(from.z);
    return mesh;
}

// Takes the outline as pairs of radius and height, and sweeps each of its edges around the axis
// into a band of triangles.
std::shared_ptr<const Mesh> revolved(const std::vector<std::array<double, 2>>& outline, int segments) {
    // Where the outline bends by less than this, in radians, it stands for a curve with a single face.
    constexpr double smoothTurn = 0.5;
    DrGeVector3d before;
    // For each segment, the indices of the points at the start and at the end of the current edge.
    std::vector<std::array<std::uint32_t, 2>> rings;
    Builder builder;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const auto& [radius, height] = outline[i];
        const auto& [nextRadius, nextHeight] = outline[(i + 1) % outline.size()];
        // An edge on the axis sweeps no surface. Clearing the direction makes the next edge start
        // a new face.
        if (radius == 0 && nextRadius == 0) {  // on the axis
            before = {};
            continue;
        }
        const DrGeVector3d direction{nextRadius - radius, nextHeight - height, 0};
        // When the outline goes on smoothly, the band takes over the end points of the one before
        // and stays in its face. The lamp's bulb turns by 15 degrees, about 0.26, at each step and
        // so becomes a single face.
        const bool goesOn = !before.isZeroLength() && before.angleTo(direction) < smoothTurn;
        before = direction;
        if (!goesOn)
            builder.face(L"Face " + std::to_wstring(i + 1));
        const auto last = std::exchange(rings, {});
        // A flat end on the axis has one point, so that its surface is smooth there. A tip has one for each
        // segment.
        const bool blunt = std::abs(direction.y) < smoothTurn * std::abs(direction.x);
        const auto point = [&](std::size_t end, double away, double z, double angle) {
            return away == 0 && blunt && !rings.empty()
                       ? rings.front()[end]
                       : builder.point(away * std::cos(angle), away * std::sin(angle), z);
        };
        for (int s = 0; s < segments; ++s) {
            const double angle = 2 * std::numbers::pi * s / segments;
            rings.push_back({goesOn ? last[std::size_t(s)][1] : point(0, radius, height, angle),
                             point(1, nextRadius, nextHeight, angle)});
        }
        for (std::size_t s = 0; s < rings.size(); ++s) {
            const auto& [a, d] = rings[s];
            const auto& [b, c] = rings[(s + 1) % rings.size()];
            // On the axis, two corners of one triangle coincide, so that triangle is left out and
            // the band becomes a fan.
            if (radius != 0)
                builder.triangle(a, b, c);
            if (nextRadius != 0)
                builder.triangle(a, c, d);
            // Only the start of a band gets an edge line, since its end is the start of the next
            // one. Smooth joins get none.
            if (radius != 0 && !goesOn)
                builder.edge(a, b);
        }
    }
    return builder.done();
}

// The outline's last edge lies on the axis and is skipped, which leaves three faces: the bottom,
// the wall and the top. The cylinder stands on z = 0.
std::shared_ptr<const Mesh> cylinder(double radius, double height, int segments) {
    return revolved({{0, 0}, {radius, 0}, {radius, height}, {0, height}}, segments);
}

}  // namespace Ks::Shapes
