#include "Platform/Scene/ShapePainter.h"

#include <QtGui/QPainter>

namespace Ks::Scene {

namespace {

/// Nothing nearer to the eye than this is painted in a perspective view.
constexpr double nearest = 1e-6;
constexpr double dash = 6, gap = 4;

}  // namespace

ShapePainter::ShapePainter(QImage& picture, const Rect2& area, const Projection& projection,
                           const std::vector<float>& depths, const ViewColors& colors)
    : area_(area),
      projection_(projection),
      depths_(depths),
      colors_(colors),
      bits_(reinterpret_cast<std::uint32_t*>(picture.bits())),
      stride_(std::size_t(picture.bytesPerLine()) / 4) {}

void ShapePainter::paint(const TracedScene& scene, int visualStyle) {
    using namespace Lumo::Scene;
    if (visualStyle == wireframe)
        solidEdges(scene, {colors_.edge, 1, 0.8f, false, Part::all});
    else if (visualStyle == shadedWithHiddenEdges || visualStyle == wireframeWithHiddenEdges)
        solidEdges(scene, {colors_.edge, 1, 0.35f, true, Part::hidden});
    for (const auto& shape : scene.shapes())
        if (shape.node->fill() > 0)
            paint(shape);
    for (const auto& shape : scene.shapes())
        if (!(shape.node->fill() > 0))
            paint(shape);
}

DrGePoint3d ShapePainter::toCamera(const DrGePoint3d& world) const {
    const auto v = world - projection_.camera().position;
    return {v.dotProduct(projection_.right()), v.dotProduct(projection_.up()),
            v.dotProduct(projection_.direction())};
}

QPointF ShapePainter::toScreen(const DrGePoint3d& camera) const {
    const double pixel = projection_.pixelSize(camera.z);
    return {area_.width() / 2.0 + camera.x / pixel, area_.height() / 2.0 - camera.y / pixel};
}

void ShapePainter::paint(const TracedScene::Shape& shape) {
    const auto& node = *shape.node;
    if (node.points().empty())
        return;
    Points points;
    for (const auto& point : node.points())
        points.push_back(toCamera(shape.toWorld * point));
    if (node.pixelScale() > 0) {
        const auto centre = points.front();
        const double unit = projection_.pixelSize(std::max(centre.z, nearest)) * node.pixelScale();
        for (std::size_t i = 0; i < points.size(); ++i)
            points[i] = centre + (toCamera(shape.toWorld * node.points()[i]) - centre) * unit;
    }

    const auto& style = node.style();
    Pen pen{style.color, style.width, style.color.alpha, style.dashed, Part::visible};
    const Color& mark = node.emphasis() == Emphasis::selected ? colors_.selection : colors_.highlight;
    if (node.emphasis() != Emphasis::none && mark.alpha > 0) {
        pen.color = mark;
        pen.width += 1;
    }
    if (node.fill() > 0)
        fill(points, pen.color, node.fill());
    if (node.isPoint())
        points.push_back(points.front());
    if (style.hidden == ShapeStyle::show)
        pen.part = Part::all;
    lines(points, pen);
    if (style.hidden == ShapeStyle::faint) {
        pen.part = Part::hidden;
        pen.opacity *= 0.3f;
        lines(points, pen);
    }
}

void ShapePainter::fill(const Points& outline, const Color& color, float opacity) {
    // Its plane, from the points in the order they come, also where some of them lie on a line.
    DrGeVector3d normal;
    for (std::size_t i = 0; i + 1 < outline.size(); ++i)
        normal += (outline[i] - outline[0]).crossProduct(outline[i + 1] - outline[0]);
    if (normal.isZeroLength())
        return;
    normal.normalize();
    const double offset = normal.dotProduct(outline[0].asVector());

    QPolygonF polygon;
    const double front = projection_.isPerspective() ? nearest : -std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const auto &a = outline[i], &b = outline[(i + 1) % outline.size()];
        if (a.z >= front)
            polygon << toScreen(a);
        if ((a.z >= front) != (b.z >= front))
            polygon << toScreen(a + (b - a) * ((front - a.z) / (b.z - a.z)));
    }
    const QRect box = polygon.boundingRect().toAlignedRect() & QRect(0, 0, area_.width(), area_.height());
    if (box.isEmpty())
        return;
    QImage mask(box.size(), QImage::Format_Grayscale8);
    mask.fill(0);
    QPainter painter(&mask);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::white);
    painter.drawPolygon(polygon.translated(-box.topLeft()));
    painter.end();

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
            const double depth =
                projection_.isPerspective() ? offset / (flat + normal.z) : (offset - flat) / normal.z;
            if (!isBehind(column, row, depth))
                blend(column, row, color, opacity * covered[x] / 255.0f);
        }
    }
}

void ShapePainter::lines(const Points& points, const Pen& pen) {
    double dashAt = 0;
    for (std::size_t i = 0; i + 1 < points.size(); ++i)
        dashAt = line(points[i], points[i + 1], pen, dashAt);
}

double ShapePainter::line(DrGePoint3d a, DrGePoint3d b, const Pen& pen, double dashAt) {
    if (projection_.isPerspective()) {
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
    const double dashEnd = std::fmod(dashAt + length, dash + gap);

    // Only what lies in the picture: the ends may be far away.
    double first = 0, last = 1;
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
    clip(from.y(), way.y(), -reach, area_.height() + reach);
    if (!(first <= last))
        return dashEnd;

    const bool steep = std::abs(way.y()) > std::abs(way.x());
    const auto along = [&](const QPointF& p) { return steep ? p.y() : p.x(); };
    const auto across = [&](const QPointF& p) { return steep ? p.x() : p.y(); };
    const QPointF begin = from + way * first, end = from + way * last;
    const double slope = along(way) != 0 ? across(way) / along(way) : 0;
    const double spread = reach * std::sqrt(1 + slope * slope);
    const int limit = steep ? area_.height() : area_.width(),
              otherLimit = steep ? area_.width() : area_.height();
    const int start = std::max(0, int(std::floor(std::min(along(begin), along(end)) - reach)));
    const int stop = std::min(limit - 1, int(std::ceil(std::max(along(begin), along(end)) + reach)));
    for (int i = start; i <= stop; ++i) {
        const double middle = across(from) + (i + 0.5 - along(from)) * slope;
        const int low = std::max(0, int(std::floor(middle - spread)));
        const int high = std::min(otherLimit - 1, int(std::ceil(middle + spread)));
        for (int j = low; j <= high; ++j) {
            const int x = steep ? j : i, y = steep ? i : j;
            const QPointF offset(x + 0.5 - from.x(), y + 0.5 - from.y());
            const double part =
                length > 0 ? std::clamp(QPointF::dotProduct(offset, way) / (length * length), 0.0, 1.0) : 0;
            const QPointF off = offset - way * part;
            const double covered = std::clamp(pen.width / 2 + 0.5 - std::hypot(off.x(), off.y()), 0.0, 1.0);
            if (covered <= 0 || (pen.dashed && std::fmod(dashAt + part * length, dash + gap) > dash))
                continue;
            const double depth =
                projection_.isPerspective() ? 1 / ((1 - part) / a.z + part / b.z) : a.z + (b.z - a.z) * part;
            if (pen.part == Part::all || isBehind(x, y, depth) == (pen.part == Part::hidden))
                blend(x, y, pen.color, float(covered) * pen.opacity);
        }
    }
    return dashEnd;
}

void ShapePainter::solidEdges(const TracedScene& scene, const Pen& pen) {
    for (const auto& solid : scene.solids()) {
        const auto& points = solid.mesh->mesh().points;
        const auto place = [&](std::uint32_t i) {
            return toCamera(solid.toWorld * DrGePoint3d{points[i].x, points[i].y, points[i].z});
        };
        for (const auto& [a, b] : solid.mesh->edges())
            line(place(a), place(b), pen, 0);
    }
}

void ShapePainter::blend(int x, int y, const Color& color, float part) {
    auto& target = bits_[std::size_t(area_.topLeft().y + y) * stride_ + std::size_t(area_.topLeft().x + x)];
    const auto mixed = [&](int shift, float value) {
        const auto old = float(target >> shift & 0xFF);
        return std::uint32_t(old + (value * 255 - old) * part + 0.5f) << shift;
    };
    target = mixed(24, 1) | mixed(16, color.red) | mixed(8, color.green) | mixed(0, color.blue);
}

bool ShapePainter::isBehind(int x, int y, double depth) const {
    const double there = depths_[std::size_t(y) * std::size_t(area_.width()) + std::size_t(x)];
    // What lies on a surface is before it.
    return depth > there + 2.5 * projection_.pixelSize(std::abs(there));
}

}  // namespace Ks::Scene
