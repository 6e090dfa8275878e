/*
 * Paints lines, points, fills and the edges of solids over a picture, and uses the depth of each
 * pixel to tell what lies behind a surface. Points go from the world to the camera's frame in
 * `toCamera`, are cut off there at the eye, and reach the pixels through `toScreen`. `fill` and
 * `line` then work out the depth at each pixel they cover, test it with `isBehind` or `isIn`, and
 * mix in the colour with `blend`. Pixel coordinates are relative to the painted area. Since
 * colours are mixed, the order of painting shows in the result.
 */
#include "Platform/Scene/ShapePainter.h"

#include <QtGui/QPainter>

#include <tbb/parallel_for.h>

namespace Ks::Scene {

namespace {

/// Nothing nearer to the eye than this is painted in a perspective view.
constexpr double nearest = 1e-6;

using Piece = std::array<Vec, 2>;

/// Where the smooth surface turns away from the eye: the outline of what has no edges, such as a ball.
/// `sightAt(point)` is the line of sight there, in the mesh's frame.
template <class SightAt>
std::vector<Piece> outlineOf(const TracedMesh& traced, const SightAt& sightAt) {
    constexpr std::size_t chunk = 1 << 14;
    const Mesh& mesh = traced.mesh();
    // Positive where the surface is turned away from the eye, so the outline runs where this value
    // changes its sign.
    std::vector<float> facing(mesh.points.size());
    tbb::parallel_for(tbb::blocked_range<std::size_t>(0, facing.size(), chunk), [&](const auto& range) {
        // Adds a little, or rounding would give a plane that is seen from its side an outline.
        for (auto i = range.begin(); i < range.end(); ++i)
            facing[i] = Vec(traced.normals()[i]).dot(sightAt(Vec(mesh.points[i])).unit()) + 1e-4f;
    });
    // Each part collects its pieces in a list of its own, so the threads need no lock. The extra
    // part takes the rest of the triangles, and may be empty.
    std::vector<std::vector<Piece>> found(mesh.triangles.size() / chunk + 1);
    tbb::parallel_for(std::size_t(0), found.size(), [&](std::size_t part) {
        for (auto t = part * chunk; t < std::min((part + 1) * chunk, mesh.triangles.size()); ++t) {
            Piece piece;
            std::size_t ends = 0;
            for (std::size_t side = 0; side < 3; ++side) {
                const auto a = mesh.triangles[t][side], b = mesh.triangles[t][(side + 1) % 3];
                // Going round a triangle, the sign changes on two sides or on none, so a piece
                // that was begun always gets both its ends.
                if ((facing[a] > 0) != (facing[b] > 0))
                    piece[ends++] =
                        Vec(mesh.points[a]).mix(Vec(mesh.points[b]), facing[a] / (facing[a] - facing[b]));
            }
            if (ends > 0)
                found[part].push_back(piece);
        }
    });
    std::vector<Piece> pieces;
    for (const auto& some : found)
        pieces.insert(pieces.end(), some.begin(), some.end());
    return pieces;
}

}  // namespace

// Keeps a pointer to the pixels, so the picture must outlive the painter. It needs 32 bits per
// pixel, and `depths` one value for each pixel of the area, row by row.
ShapePainter::ShapePainter(QImage& picture, const Rect2& area, const Projection& projection,
                           std::span<const float> depths, const ViewColors& colors)
    : area_(area),
      projection_(projection),
      depths_(depths),
      colors_(colors),
      bits_(reinterpret_cast<std::uint32_t*>(picture.bits())),
      stride_(std::size_t(picture.bytesPerLine()) / 4),
      scale_(float(picture.devicePixelRatio())) {}

// Edges of solids come first, then shapes with a fill, then those without, so that no fill tints a
// plain line or point. With `fills` off, filled shapes still get their lines.
void ShapePainter::paint(const TracedScene& scene, int visualStyle, bool fills) {
    using namespace Lumo::Scene;
    fills_ = fills;
    if (visualStyle == wireframe)
        solidEdges(scene, {colors_.edge, 1.15f * scale_, 0.9f, false, Part::all, true});
    else if (visualStyle == shadedWithHiddenEdges || visualStyle == wireframeWithHiddenEdges)
        solidEdges(scene, {colors_.edge, scale_, 0.45f, true, Part::covered, true});
    for (const auto& shape : scene.shapes())
        if (shape.node->fill() > 0)
            paint(shape);
    for (const auto& shape : scene.shapes())
        if (!(shape.node->fill() > 0))
            paint(shape);
}

// In the result, x points to the right, y up, and z away from the eye, so z is the depth that is
// compared with `depths_`.
DrGePoint3d ShapePainter::toCamera(const DrGePoint3d& world) const {
    const auto v = world - projection_.camera().position;
    return {v.dotProduct(projection_.right()), v.dotProduct(projection_.up()),
            v.dotProduct(projection_.direction())};
}

// The y axis is turned over, since rows count downwards. With an area of 800 x 600 and pixels of
// size 0.5, (10, 20) lands at (420, 260). In a perspective view z must be positive, so callers cut
// off what is behind the eye first.
QPointF ShapePainter::toScreen(const DrGePoint3d& camera) const {
    const double pixel = projection_.pixelSize(camera.z);
    return {area_.width() / 2.0 + camera.x / pixel, area_.height() / 2.0 - camera.y / pixel};
}

void ShapePainter::paint(const TracedScene::Shape& shape) {
    const auto& node = *shape.node;
    if (node.points().empty())
        return;
    Points points;
    for (const auto& point : shape.pointsIn(projection_))
        points.push_back(toCamera(point));

    const auto& style = node.style();
    Pen pen{style.color, style.width * scale_, style.color.alpha, style.dashed, Part::visible};
    // Makes dark lines lighter on a dark canvas, where they could hardly be seen.
    if (colors_.bottom.green < 0.5f && std::max(pen.color.red, pen.color.green) < 0.4f) {
        // Moves each channel halfway to 1, so 0.2 becomes 0.6.
        for (float* const channel : {&pen.color.red, &pen.color.green, &pen.color.blue})
            *channel = (*channel + 1) / 2;
    }
    const Color& mark = node.emphasis() == Emphasis::selected ? colors_.selection : colors_.highlight;
    // A mark with an alpha of 0 leaves the shape in its own colour and width. Otherwise the mark
    // replaces the colour, and as `fill` gets the pen's colour too, it also tints the fill.
    if (node.emphasis() != Emphasis::none && mark.alpha > 0) {
        pen.color = mark;
        pen.width += scale_;
    }
    if (fills_ && node.fill() > 0)
        fill(points, pen.color, node.fill());
    // Makes a line of zero length out of the single point, which `line` paints as a round dot.
    if (node.isPoint())
        points.push_back(points.front());
    if (style.hidden == ShapeStyle::show)
        pen.part = Part::all;
    lines(points, pen);
    // The visible part is already painted, so the second pass takes just the hidden part, at 30
    // percent. The two parts exclude each other, so no pixel of a segment is mixed in twice.
    if (style.hidden == ShapeStyle::faint) {
        pen.part = Part::hidden;
        pen.opacity *= 0.3f;
        lines(points, pen);
    }
}

void ShapePainter::fill(const Points& outline, const Color& color, float opacity) {
    // The normal of the outline. The sum over all its points is correct even if some of them lie on a line.
    DrGeVector3d normal;
    for (std::size_t i = 0; i + 1 < outline.size(); ++i)
        normal += (outline[i] - outline[0]).crossProduct(outline[i + 1] - outline[0]);
    // Fewer than three different points, or points on one line, have no plane and get no fill.
    if (normal.isZeroLength())
        return;
    normal.normalize();
    // The plane holds the points whose dot product with the normal is `offset`. If the outline
    // runs the other way round, both change their sign and the depths below stay the same.
    const double offset = normal.dotProduct(outline[0].asVector());

    QPolygonF polygon;
    // In a parallel view no point is in front of minus infinity, so nothing is cut off.
    const double front = projection_.isPerspective() ? nearest : -std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const auto &a = outline[i], &b = outline[(i + 1) % outline.size()];
        if (a.z >= front)
            polygon << toScreen(a);
        // Adds the point where a side crosses the front plane. From z = -1 to z = 3 that is about
        // a quarter of the way. Together with the points that are kept, it closes the polygon
        // again.
        if ((a.z >= front) != (b.z >= front))
            polygon << toScreen(a + (b - a) * ((front - a.z) / (b.z - a.z)));
    }
    // Limits the mask to the visible part of the polygon. An outline wholly behind the eye has no
    // points left and ends here.
    const QRect box = polygon.boundingRect().toAlignedRect() & QRect(0, 0, area_.width(), area_.height());
    if (box.isEmpty())
        return;
    // Qt paints how much of each pixel is covered, from 0 to 255, with smooth edges. The depth
    // test then follows pixel by pixel, which the painter itself can't do.
    QImage mask(box.size(), QImage::Format_Grayscale8);
    mask.fill(0);
    QPainter painter(&mask);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::white);
    painter.drawPolygon(polygon.translated(-box.topLeft()));
    painter.end();

    // In a perspective view, `across` and `up` below are positions at depth 1, so the point at
    // depth z is z times as far out. In a parallel view they are the positions themselves.
    const double unit = projection_.pixelSize(1);
    for (int y = 0; y < box.height(); ++y) {
        const auto* covered = mask.constScanLine(y);
        for (int x = 0; x < box.width(); ++x) {
            if (covered[x] == 0)
                continue;
            const int column = box.x() + x, row = box.y() + y;
            const double across = (column + 0.5 - area_.width() / 2.0) * unit;
            const double up = (area_.height() / 2.0 - row - 0.5) * unit;
            const double flat = normal.x * across + normal.y * up;
            // Solves the equation of the plane for z. With the normal (0.6, 0, 0.8) and an offset
            // of 4, a perspective view has depth 4 / 0.8 = 5 in the middle, and 4 / 1.1 = 3.64
            // where `across` is 0.5.
            const double depth =
                projection_.isPerspective() ? offset / (flat + normal.z) : (offset - flat) / normal.z;
            if (!isBehind(column, row, depth))
                blend(column, row, color, opacity * covered[x] / 255.0f);
        }
    }
}

// Hands the position in the dash pattern from one segment to the next, so that dashes run on
// around corners.
void ShapePainter::lines(const Points& points, const Pen& pen) {
    double dashAt = 0;
    for (std::size_t i = 0; i + 1 < points.size(); ++i)
        dashAt = line(points[i], points[i + 1], pen, dashAt);
}

double ShapePainter::line(DrGePoint3d a, DrGePoint3d b, const Pen& pen, double dashAt) {
    if (projection_.isPerspective()) {
        // Lines behind the eye have no place on the screen. One that crosses the front plane is
        // shortened to it, as `toScreen` would otherwise divide by zero or mirror the far end.
        if (a.z < nearest && b.z < nearest)
            return dashAt;
        if (a.z < nearest)
            a = a + (b - a) * ((nearest - a.z) / (b.z - a.z));
        if (b.z < nearest)
            b = b + (a - b) * ((nearest - b.z) / (a.z - b.z));
    }
    const QPointF from = toScreen(a), to = toScreen(b);
    const QPointF way = to - from;
    const double length = std::hypot(way.x(), way.y()), reach = pen.width / 2 + 1;
    // `reach` is half the width plus one pixel for the smooth edge. Dashes of 6 leave gaps of 4: a
    // segment of 25 that starts at 7 ends at 32, so the next one starts at 2, inside a dash. This
    // holds even if the segment lies outside the picture.
    const double dash = 6 * scale_, period = 10 * scale_, dashEnd = std::fmod(dashAt + length, period);

    // Cuts the line to the part inside the picture, since its ends may be far away.
    double first = 0, last = 1;
    // Narrows `first` and `last`, as fractions of the line, to where it is between `low` and
    // `high`. From -100 with a step of 400, the range -2 to 202 leaves 0.245 to 0.755. A line that
    // runs parallel to the borders outside them gets -1, which no later call can raise.
    const auto clip = [&](double start, double step, double low, double high) {
        if (std::abs(step) < 1e-12) {
            if (start < low || start > high)
                last = -1;
            return;
        }
        const double in = (low - start) / step, out = (high - start) / step;
        first = std::max(first, std::min(in, out));
        last = std::min(last, std::max(in, out));
    };
    clip(from.x(), way.x(), -reach, area_.width() + reach);
    clip(from.y(), way.y(), top_ - reach, end_ + reach);
    if (!(first <= last))
        return dashEnd;

    // Walks along the longer axis, so the slope is at most 1 and each step has just a short row of
    // pixels across the line.
    const bool steep = std::abs(way.y()) > std::abs(way.x());
    const auto along = [&](const QPointF& p) { return steep ? p.y() : p.x(); };
    const auto across = [&](const QPointF& p) { return steep ? p.x() : p.y(); };
    const QPointF begin = from + way * first, end = from + way * last;
    const double slope = along(way) != 0 ? across(way) / along(way) : 0;
    // `reach` is measured at right angles to the line, but the pixels are walked along an axis. At
    // a slope of 1, a reach of 2 becomes 2.83.
    const double spread = reach * std::sqrt(1 + slope * slope);
    const int limit = steep ? end_ : area_.width(), otherLimit = steep ? area_.width() : end_;
    const int start = std::max(steep ? top_ : 0, int(std::floor(std::min(along(begin), along(end)) - reach)));
    const int stop = std::min(limit - 1, int(std::ceil(std::max(along(begin), along(end)) + reach)));
    for (int i = start; i <= stop; ++i) {
        const double middle = across(from) + (i + 0.5 - along(from)) * slope;
        const int low = std::max(steep ? 0 : top_, int(std::floor(middle - spread)));
        const int high = std::min(otherLimit - 1, int(std::ceil(middle + spread)));
        for (int j = low; j <= high; ++j) {
            const int x = steep ? j : i, y = steep ? i : j;
            const QPointF offset(x + 0.5 - from.x(), y + 0.5 - from.y());
            // How far along the line the pixel lies, from 0 to 1 between its ends. A line without
            // length gives -1, which becomes 0 below and makes a dot, or nothing with `cutEnds`.
            const double beside = length > 0 ? QPointF::dotProduct(offset, way) / (length * length) : -1;
            // The start counts and the end doesn't, so where one piece continues another, a pixel
            // isn't mixed in twice. Otherwise half transparent edges would show dark spots at the
            // joints.
            if (pen.cutEnds && (beside < 0 || beside >= 1))
                continue;
            const double part = std::clamp(beside, 0.0, 1.0);
            const QPointF off = offset - way * part;
            // Full within the line and falling to 0 over one pixel: with a width of 1, a pixel
            // whose centre is half a pixel away gets 0.5.
            const double covered =
                std::clamp(pen.width / 2 + 0.5 - std::sqrt(QPointF::dotProduct(off, off)), 0.0, 1.0);
            if (covered <= 0 || (pen.dashed && std::fmod(dashAt + part * length, period) > dash))
                continue;
            // In a perspective view, 1 / z changes evenly along the screen, not z. Halfway between
            // the depths 1 and 3 on the screen, the depth is 1.5, not 2.
            const double depth =
                projection_.isPerspective() ? 1 / ((1 - part) / a.z + part / b.z) : a.z + (b.z - a.z) * part;
            if (isIn(pen.part, x, y, depth))
                blend(x, y, pen.color, float(covered) * pen.opacity);
        }
    }
    return dashEnd;
}

std::vector<ShapePainter::Wire> ShapePainter::wiresOf(const TracedScene::Solid& solid) const {
    // Moves the eye into the frame of the mesh once, instead of moving each normal into the world.
    const auto toLocal = solid.toWorld.inverse();
    const Vec eye(toLocal * projection_.camera().position), forward(toLocal * projection_.direction());
    auto pieces = outlineOf(
        *solid.mesh, [&](const Vec& point) { return projection_.isPerspective() ? point - eye : forward; });
    const Mesh& mesh = solid.mesh->mesh();
    for (const auto& [a, b] : mesh.edges)
        pieces.push_back({Vec(mesh.points[a]), Vec(mesh.points[b])});

    const bool isSelected =
        solid.node->emphasis(MeshNode::allFaces) == Emphasis::selected && colors_.selection.alpha > 0;
    std::vector<Wire> wires;
    wires.reserve(pieces.size());
    for (const auto& [a, b] : pieces) {
        Wire wire{toCamera(solid.toWorld * DrGePoint3d{a.x, a.y, a.z}),
                  toCamera(solid.toWorld * DrGePoint3d{b.x, b.y, b.z}), 0, float(area_.height()), isSelected};
        // A piece that reaches the eye or lies behind it has no reliable rows, so it keeps the
        // whole height, and `line` cuts it in each band. The others get a margin for the width of
        // the pen.
        if (!projection_.isPerspective() || std::min(wire.from.z, wire.to.z) > nearest) {
            const QPointF from = toScreen(wire.from), to = toScreen(wire.to);
            wire.top = float(std::min(from.y(), to.y())) - 2 * scale_;
            wire.bottom = float(std::max(from.y(), to.y())) + 2 * scale_;
        }
        wires.push_back(wire);
    }
    return wires;
}

void ShapePainter::solidEdges(const TracedScene& scene, const Pen& pen) {
    std::vector<std::vector<Wire>> wires(scene.solids().size());
    tbb::parallel_for(std::size_t(0), wires.size(),
                      [&](std::size_t i) { wires[i] = wiresOf(scene.solids()[i]); });
    Pen selectedPen = pen;
    selectedPen.color = colors_.selection;
    selectedPen.opacity = 1;
    constexpr int bands = 16;
    // Each band is a copy of the painter that writes to the same picture, but only to its own
    // rows, so no two threads touch one pixel. With a height of 1000, band 3 has the rows 187 to
    // 249. The order of the wires is the same in each band, so no seams appear.
    tbb::parallel_for(0, bands, [&](int number) {
        ShapePainter band(*this);
        band.top_ = area_.height() * number / bands;
        band.end_ = area_.height() * (number + 1) / bands;
        for (const auto& ofSolid : wires) {
            for (const Wire& wire : ofSolid) {
                if (wire.bottom < float(band.top_) || wire.top > float(band.end_))
                    continue;
                // The pieces of a curve are in no order, so the dashes depend on the position in the picture.
                const QPointF from = toScreen(wire.from), to = toScreen(wire.to), way = to - from;
                const bool steep = std::abs(way.y()) > std::abs(way.x());
                // Begins at the smaller coordinate on the longer axis and uses it as the position
                // in the dash pattern. A steep piece from row 37 to row 33 is painted from 33 to
                // 37, and one from 37 on continues its dashes.
                const double start = steep ? std::min(from.y(), to.y()) : std::min(from.x(), to.x());
                const bool backwards = (steep ? way.y() : way.x()) < 0;
                band.line(backwards ? wire.to : wire.from, backwards ? wire.from : wire.to,
                          wire.isSelected ? selectedPen : pen, std::max(0.0, start));
            }
        }
    });
}

// Does not check its coordinates, so callers must stay inside the area. A channel of 100 that is
// mixed half with full white becomes 178; alpha moves towards opaque in the same way.
void ShapePainter::blend(int x, int y, const Color& color, float part) {
    auto& target = bits_[std::size_t(area_.topLeft().y + y) * stride_ + std::size_t(area_.topLeft().x + x)];
    const auto mixed = [&](int shift, float value) {
        const auto old = float(target >> shift & 0xFF);
        return std::uint32_t(old + (value * 255 - old) * part + 0.5f) << shift;
    };
    target = mixed(24, 1) | mixed(16, color.red) | mixed(8, color.green) | mixed(0, color.blue);
}

// A covered pixel is judged by its four neighbours: all must hide the line. So a hidden edge isn't
// painted right at the rim of what covers it. The neighbours are limited to the area, not to the
// band, which is harmless as depths are only read.
bool ShapePainter::isIn(Part part, int x, int y, double depth) const {
    if (part != Part::covered)
        return part == Part::all || isBehind(x, y, depth) == (part == Part::hidden);
    const int step = std::max(1, int(std::lround(scale_)));
    return isBehind(std::max(x - step, 0), y, depth) &&
           isBehind(std::min(x + step, area_.width() - 1), y, depth) &&
           isBehind(x, std::max(y - step, 0), depth) &&
           isBehind(x, std::min(y + step, area_.height() - 1), depth);
}

bool ShapePainter::isBehind(int x, int y, double depth) const {
    // At a depth of 10, with pixels of size 0.01 there and a scale of 1, a point is behind from
    // 10.025 on. Where the depth is infinite, nothing is behind.
    const double there = depths_[std::size_t(y) * std::size_t(area_.width()) + std::size_t(x)];
    // A line on the surface itself counts as in front of it.
    return depth > there + 2.5 * scale_ * projection_.pixelSize(std::abs(there));
}

}  // namespace Ks::Scene
