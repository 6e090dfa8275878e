#include "Platform/Data/Documents/LinkedGeometry.h"

#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Data/Documents/Triangles.h"

#include <numbers>

namespace Ks::LinkedGeometry {

namespace {

using Comp::Component;
using Curves = std::vector<std::vector<double>>;
using Edge = std::array<std::uint32_t, 2>;

/// The sheet of a drawing, on which the views are placed, in centimetres.
constexpr double sheetWidth = 42, sheetHeight = 29.7, margin = 3, gap = 3;
constexpr double pixelsPerCentimetre = 30;

/// The depth of the nearest surface at each pixel of a view. All coordinates are pixels; z points towards the
/// eye.
class DepthMap {
public:
    explicit DepthMap(const BBox& view)
        : left_(onSheet(view.minPt().x - 2, sheetWidth)),
          right_(onSheet(view.maxPt().x + 2, sheetWidth)),
          bottom_(onSheet(view.minPt().y - 2, sheetHeight)),
          top_(onSheet(view.maxPt().y + 2, sheetHeight)) {}

    void add(const DrGePoint3d& a, const DrGePoint3d& b, const DrGePoint3d& c) {
        const double area = side(a, b, c);
        if (area == 0)
            return;
        constexpr double inside = -1e-9;
        const auto [left, right] = std::minmax({a.x, b.x, c.x});
        const auto [bottom, top] = std::minmax({a.y, b.y, c.y});
        for (int y = row(std::ceil(bottom)), lastY = row(top); y <= lastY; ++y) {
            for (int x = column(std::ceil(left)), lastX = column(right); x <= lastX; ++x) {
                const DrGePoint3d at{double(x), double(y), 0};
                const double u = side(b, c, at) / area, v = side(c, a, at) / area, w = 1 - u - v;
                float& depth = depths_[index(x, y)];
                if (u > inside && v > inside && w > inside)
                    depth = std::max(depth, float(u * a.z + v * b.z + w * c.z));
            }
        }
    }

    /// Also looks at the neighbouring pixels, since an edge lies between the pixels of the surfaces that meet
    /// there.
    bool isVisible(const DrGePoint3d& point) const {
        for (const double y : {point.y, point.y + 1}) {
            for (const double x : {point.x, point.x + 1}) {
                if (depths_[index(column(x), row(y))] <= point.z + 1)
                    return true;
            }
        }
        return false;
    }

    /// Twice the area of the triangle on the sheet; negative when it faces away.
    static double side(const DrGePoint3d& a, const DrGePoint3d& b, const DrGePoint3d& c) {
        return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    }

private:
    static int onSheet(double pixel, double centimetres) {
        return pixel > 0 ? int(std::min(pixel, centimetres * pixelsPerCentimetre - 1)) : 0;
    }
    int column(double x) const { return x > left_ ? int(std::min(x, double(right_))) : left_; }
    int row(double y) const { return y > bottom_ ? int(std::min(y, double(top_))) : bottom_; }
    std::size_t index(int x, int y) const {
        return std::size_t(y - bottom_) * std::size_t(right_ - left_ + 1) + std::size_t(x - left_);
    }

    const int left_, right_, bottom_, top_;
    std::vector<float> depths_ =
        std::vector<float>(index(right_, top_) + 1, -std::numeric_limits<float>::infinity());
};

/// The edges of the mesh and its outline, which is the border of the triangles that face the eye.
std::vector<Edge> linesOf(const Mesh& mesh, const std::vector<DrGePoint3d>& points) {
    const auto ordered = [](std::uint32_t a, std::uint32_t b) {
        return Edge{std::min(a, b), std::max(a, b)};
    };
    std::vector<Edge> sides;
    for (const auto& [a, b, c] : mesh.triangles) {
        if (DepthMap::side(points[a], points[b], points[c]) > 1e-6)
            sides.insert(sides.end(), {ordered(a, b), ordered(b, c), ordered(c, a)});
    }
    std::ranges::sort(sides);
    std::vector<Edge> lines;
    for (std::size_t i = 0; i < sides.size(); ++i) {
        if ((i == 0 || sides[i - 1] != sides[i]) && (i + 1 == sides.size() || sides[i + 1] != sides[i]))
            lines.push_back(sides[i]);
    }
    for (const auto& [a, b] : mesh.edges)
        lines.push_back(ordered(a, b));
    std::ranges::sort(lines);
    lines.erase(std::unique(lines.begin(), lines.end()), lines.end());
    return lines;
}

void addLine(Curves& curves, const DrGePoint3d& from, const DrGePoint3d& to) {
    const auto onSheet = [](double pixels) { return std::round(pixels / pixelsPerCentimetre * 1000) / 1000; };
    const std::vector<double> start{onSheet(from.x), onSheet(from.y)};
    if (curves.empty() || !std::equal(start.begin(), start.end(), curves.back().end() - 2))
        curves.push_back(start);
    curves.back().insert(curves.back().end(), {onSheet(to.x), onSheet(to.y)});
}

void addVisibleParts(Curves& curves, const DepthMap& depths, const DrGePoint3d& from, const DrGePoint3d& to) {
    const double length = std::hypot(to.x - from.x, to.y - from.y);
    if (!(length > 1e-3 && length < 1e5))
        return;
    const int steps = int(std::ceil(length));
    const auto at = [&](double step) { return from + (to - from) * (step / steps); };
    int start = 0;
    for (int step = 0; step <= steps; ++step) {
        if (step < steps && depths.isVisible(at(step + 0.5)))
            continue;
        if (step > start)
            addLine(curves, at(start), at(step));
        start = step + 1;
    }
}

/// Draws the visible lines of the bodies. `box` contains all of them.
Curves project(const std::vector<PlacedBody>& bodies, const BBox& box, const DrGeMatrix3d& toSheet) {
    const DrGeMatrix3d wholeToPixels = DrGeMatrix3d::scaling(pixelsPerCentimetre) * toSheet;
    DepthMap depths(box.transformedBy(wholeToPixels));
    std::vector<std::pair<DrGePoint3d, DrGePoint3d>> lines;
    for (const auto& [name, mesh, place, body, color] : bodies) {
        const DrGeMatrix3d toPixels = wholeToPixels * place;
        std::vector<DrGePoint3d> points;
        for (const auto& [x, y, z] : mesh->points)
            points.push_back(toPixels * DrGePoint3d{x, y, z});
        for (const auto& [a, b, c] : mesh->triangles)
            depths.add(points[a], points[b], points[c]);
        for (const auto& [a, b] : linesOf(*mesh, points))
            lines.emplace_back(points[a], points[b]);
    }
    Curves curves;
    for (const auto& [from, to] : lines)
        addVisibleParts(curves, depths, from, to);
    return curves;
}

/// The largest usual scale up to `largest`: 1, 2, 2.5, 4 or 5 times a power of ten.
double usualScale(double largest) {
    const double power = std::pow(10, std::floor(std::log10(largest)));
    for (const double step : {5.0, 4.0, 2.5, 2.0}) {
        if (step * power <= largest)
            return step * power;
    }
    return power;
}

}  // namespace

std::vector<View> drawViews(const Document& design) {
    const std::vector<PlacedBody> bodies = visibleBodies(design.activeAsset());
    BBox box;
    for (const auto& [name, mesh, place, body, color] : bodies) {
        for (const auto& [x, y, z] : mesh->points)
            box.add(place * DrGePoint3d{x, y, z});
    }
    if (!(box.diameter() > 1e-9) || !std::isfinite(box.diameter()))
        return {};
    const DrGeVector3d whole = box.size();
    const double scale = usualScale(std::min((sheetWidth - 2 * margin - gap) / (whole.x + whole.y),
                                             (sheetHeight - 2 * margin - gap) / (whole.z + whole.y)));
    const DrGeVector3d size = whole * scale;
    // The top view lies above the front view, the side view to its right; together they are centred.
    const double x = (sheetWidth - gap - size.y) / 2, y = (sheetHeight - gap - size.y) / 2;
    const DrGeMatrix3d front = DrGeMatrix3d::rotation(-std::numbers::pi / 2, DrGeVector3d::kXAxis);
    const DrGeMatrix3d side = front * DrGeMatrix3d::rotation(-std::numbers::pi / 2, DrGeVector3d::kZAxis);
    const auto view = [&](const wchar_t* name, const DrGeMatrix3d& turn, const DrGeVector3d& middle) {
        return View{name, project(bodies, box,
                                  DrGeMatrix3d::translation(middle) * DrGeMatrix3d::scaling(scale) * turn *
                                      DrGeMatrix3d::translation(-box.midPt().asVector()))};
    };
    return {view(L"Front", front, {x, y, 0}), view(L"Top", {}, {x, y + gap + (size.z + size.y) / 2, 0}),
            view(L"Side", side, {x + gap + (size.x + size.y) / 2, y, 0})};
}

void showViews(Document& drawing, const IString& linkName, const std::vector<View>& views) {
    Asset* const asset = drawing.activeAsset();
    Component* const sheet = Comp::rootComponentOf(asset);
    if (!sheet)
        return;
    for (Entity* child : sheet->children()) {
        if (child->get<HString>("link") == ToHString(linkName))
            asset->remove(child);
    }
    for (const View& view : views) {
        auto* const sketch = asset->create<Geometry::Sketch>(sheet, view.name);
        sketch->set("link", ToHString(linkName));
        sketch->curves(view.curves);
    }
}

void derive(Document& design, const std::shared_ptr<LinkInfo>& link, const Document& source) {
    const auto formerLink = design.linkMgr()->linkInfo(link->name());
    design.linkMgr()->addLink(link);
    const HString linkName = ToHString(link->name());
    const IString name = link->attributeValue(LinkUtility::DocDisplayNameAttribute);
    Asset* const asset = design.activeAsset();
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
    Component* derived = nullptr;
    std::vector<StrongRef<Entity>> former;
    for (const auto& [id, entity] : asset->entities()) {
        if (entity->get<HString>("derivedFrom") != linkName)
            continue;
        // The component for the geometry stays, so that its instances keep their places.
        if (!entity->get<bool>("derivedRoot"))
            former.push_back(entity);
        else if (auto* component = query<Component>(entity.get()))
            derived = component;
    }
    for (const auto& entity : former)
        asset->remove(entity.get());
    const auto marked = [&](auto* entity) {
        entity->set("derivedFrom", linkName);
        return entity;
    };
    if (!derived) {
        derived = marked(adapter->newComponent(name));
        derived->set("derivedRoot", true);
        marked(adapter->insert(derived, adapter->rootComponent(), {}))->set("derivedRoot", true);
    } else if (formerLink &&
               derived->name() == formerLink->attributeValue(LinkUtility::DocDisplayNameAttribute)) {
        RenameRequest::rename(derived, name);
    }
    for (const auto& [bodyName, mesh, place, body, color] : visibleBodies(source.activeAsset())) {
        Component* holder = derived;
        // Bodies have no position. A component gives them one.
        if (place != DrGeMatrix3d()) {
            holder = marked(adapter->newComponent(body->parent()->name()));
            marked(adapter->insert(holder, derived, place));
        }
        auto* const copy = marked(asset->create<Geometry::Body>(holder, bodyName));
        for (const char* key : {"mesh", "color", "appearance"})
            copy->set(key, body->property(key));
    }
}

}  // namespace Ks::LinkedGeometry
