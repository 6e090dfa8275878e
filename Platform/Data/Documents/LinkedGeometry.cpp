#include "Platform/Data/Documents/LinkedGeometry.h"

#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Data/Documents/Triangles.h"

#include <deque>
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
    for (const auto& [name, mesh, place, body, way, color, components] : bodies) {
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

/// A part of a link's source: a body or a view.
struct Part {
    /// As in `PlacedBody::way`.
    HString way;
    /// Its place and size, so that parts with the same name can be told apart.
    HString box;
    HString name;
    /// The lineage of the design that contains the body, or "source". Empty for views, and for bodies that an
    /// older program version has stored.
    HString design;
    /// Whether the source lacked it already at the last update.
    bool wasMissing = false;

    /// The ways to the components that contain it, from the outermost.
    std::vector<HString> components() const {
        std::vector<HString> found;
        std::size_t start = 0;
        do {
            const std::size_t end = way.find('/', start) + 1;
            found.push_back(way.substr(0, end));
            start = way.find('/', end) + 1;
        } while (start > 0 && start < way.size());
        return found;
    }

    /// Names the body and the components that contain it, but not the instances that lead there.
    HString withoutInstances() const {
        HString found;
        for (const HString& component : components()) {
            const std::size_t start = component.rfind('/', component.size() - 2);
            found += component.substr(start == HString::npos ? 0 : start + 1);
        }
        return found + way.substr(way.rfind('/', way.size() - 2) + 1);
    }
};

/// The properties with the parts that the source has, and with those that it had.
constexpr const char* partLists[] = {"sourceParts", "missingParts"};

HString lineOf(const Part& part) {
    return part.way + '\t' + part.box + part.design + '\t' + part.name;
}

Part partOf(const HString& line) {
    std::istringstream words(line);
    Part part;
    std::getline(std::getline(std::getline(words, part.way, '\t'), part.box, '\t'), part.name, '\0');
    // The design follows the numbers of the box, which end with a space.
    const std::size_t end = part.box.rfind(' ') + 1;
    part.design = part.box.substr(end);
    part.box.resize(end);
    return part;
}

HString withoutIdentities(const HString& way) {
    HString found;
    bool isIdentity = false;
    for (const char letter : way) {
        isIdentity = letter != '/' && (isIdentity || letter == ':');
        if (!isIdentity)
            found += letter;
    }
    return found;
}

HString boxOf(const PlacedBody& body) {
    const BBox box = body.body->bounds().transformedBy(body.place);
    std::ostringstream text;
    text.imbue(std::locale::classic());
    for (const auto& [x, y, z] : {box.minPt(), box.maxPt()}) {
        for (const double value : {x, y, z})
            text << std::round(value * 1000) + 0.0 << ' ';
    }
    return text.str();
}

/// Finds out which of the former parts the present ones are, and returns their ways by the present ones.
std::map<HString, HString> findFormer(const std::vector<Part>& former, const std::vector<Part>& present) {
    const auto componentsOf = [](const std::vector<Part>& parts) {
        std::set<HString> all;
        for (const Part& part : parts)
            std::ranges::copy(part.components(), std::inserter(all, all.end()));
        return all;
    };
    const std::set<HString> before = componentsOf(former), now = componentsOf(present);
    std::map<HString, HString> found;
    std::set<HString> taken;
    // Parts with the same key are the same, in their order. A part without a key is new or gone.
    const auto compare = [&](const auto& keyOf) {
        std::map<HString, std::deque<HString>> open;
        for (const Part& part : former) {
            if (!taken.contains(part.way))
                open[keyOf(part, now)].push_back(part.way);
        }
        open.erase("");
        for (const Part& part : present) {
            const auto same = found.contains(part.way) ? open.end() : open.find(keyOf(part, before));
            if (same == open.end() || same->second.empty())
                continue;
            found[part.way] = same->second.front();
            taken.insert(same->second.front());
            same->second.pop_front();
        }
    };
    compare([](const Part& part, const auto&) { return part.way; });
    // A component that was deleted and inserted again in the same place has a new instance.
    compare([](const Part& part, const auto&) {
        return part.box.empty() ? HString() : part.withoutInstances() + '\t' + part.box;
    });
    // Each translation of a file of another program makes new components. Its parts are recognised by their
    // names if these components are in the same place.
    const auto placeOf = [](const Part& part, const std::set<HString>& others) {
        for (const HString& component : part.components()) {
            if (!others.contains(component))
                return component.substr(0, component.rfind('/', component.size() - 2) + 1) + '\t';
        }
        return HString();
    };
    compare([&](const Part& part, const auto& others) {
        const HString place = placeOf(part, others);
        return place.empty() ? place : place + part.name + '\t' + part.box;
    });
    // A part that was missing returns with another shape only if its whole design was missing there, and if
    // it belonged to the last component of that design. Otherwise a new one would stay hidden or deleted,
    // since it has the same name. For the same reason, a part of another design isn't the one that it
    // replaces.
    const bool areDesignsKnown = std::ranges::none_of(
        former, [](const Part& part) { return !part.wasMissing && part.design.empty(); });
    const auto componentAt = [](const HString& place, const Part& part) {
        return part.way.substr(0, part.way.find('/', place.size() - 1));
    };
    // Those that went last come first.
    std::map<HString, HString> last;
    for (const Part& part : former) {
        if (const HString place = placeOf(part, now); !place.empty())
            last.emplace(place + part.design, part.wasMissing ? componentAt(place, part) : HString());
    }
    compare([&](const Part& part, const auto& others) {
        const HString place = placeOf(part, others);
        if (place.empty() || (part.wasMissing &&
                              (!areDesignsKnown || last.at(place + part.design) != componentAt(place, part))))
            return HString();
        return place + part.name + (areDesignsKnown ? '\t' + part.design : HString());
    });
    return found;
}

constexpr const char* missingObjects = "MissingObjects";

/// Returns the list of the objects that are no longer shown in the design, since its source doesn't have them
/// at present. It is below `holder`, so that both are deleted together.
Entity* listOfMissing(Entity* holder) {
    for (Entity* const child : holder->children()) {
        if (child->typeName() == missingObjects)
            return child;
    }
    return holder->asset()->create(missingObjects, holder, L"Missing objects");
}

void setAside(Entity* object, Entity* list) {
    if (isMissing(*object))
        return;
    object->set("formerParent", object->parent() ? Property(object->parent()->id()) : Property());
    object->parent(list);
}

/// Moves an object from the list to its former place, or below the derived component if the user has deleted
/// that place meanwhile. An instance gets another number if a new one has its name.
void bringBack(Entity* object) {
    if (!isMissing(*object))
        return;
    const auto id = object->get<std::int64_t>("formerParent");
    Entity* const place = object->asset()->entity(id);
    object->parent(place || id == 0 ? place : object->parent()->parent());
    object->set("formerParent", {});
    auto* const instance = query<Comp::ComponentInstance>(object);
    const auto* const around = instance ? query<Component>(instance->parent()) : nullptr;
    const IString name = object->name();
    if (around &&
        std::ranges::count(around->instances(), name, [](const auto* each) { return each->name(); }) > 1)
        instance->name(Comp::numberedName(name.substr(0, name.rfind(L':')), *around, instance));
}

/// The objects that a design has taken from the source of a link. They stay when the source changes, so that
/// the user's names, visibility and configuration tables still apply to them, also after the source was
/// without them for a while. What he has deleted doesn't return.
template <class T>
class TakenObjects {
public:
    /// `mark` is the property with the name of the link. `holder` remembers which parts the source had.
    TakenObjects(Entity* holder, const char* mark, HString linkName, const std::vector<Part>& parts,
                 bool withDeleted = false)
        : holder_(holder), mark_(mark), linkName_(std::move(linkName)) {
        // Older program versions stored the ways without the identities of the objects.
        std::map<HString, HString> renewed;
        for (const Part& part : parts)
            renewed.emplace(withoutIdentities(part.way), part.way);
        const auto renew = [&](const HString& way) {
            const auto found = renewed.find(way);
            return found == renewed.end() ? way : found->second;
        };
        std::vector<Part> former;
        std::set<HString> listed;
        for (const char* const key : partLists) {
            for (const HString& line : holder->get<std::vector<HString>>(key)) {
                Part& part = former.emplace_back(partOf(line));
                part.way = renew(part.way);
                part.wasMissing = key == HString("missingParts");
                if (!part.name.empty())
                    listed.insert(part.way);
            }
        }
        for (const auto& [id, entity] : holder->asset()->entities()) {
            T* const object = entity->get<HString>(mark) == linkName_ ? query<T>(entity.get()) : nullptr;
            if (!object)
                continue;
            // Older program versions stored less about the parts.
            const HString way = renew(object->get("sourcePart", "-/" + std::to_string(id) + "/"));
            if (listed.insert(way).second)
                former.push_back({way, {}, object->get("source name", ToHString(object->name()))});
            objects_.emplace(way, object);
        }
        if (withDeleted)
            std::erase_if(former, [&](const Part& part) { return !objects_.contains(part.way); });
        former_ = findFormer(former, parts);
        std::set<HString> present;
        for (const auto& [way, formerWay] : former_)
            present.insert(formerWay);
        for (const Part& part : former) {
            if (!present.contains(part.way))
                missing_.push_back(lineOf(part));
        }
    }

    /// Returns the objects that show a part of the source. If the part is new and visible there, makes one in
    /// `holder`. There are several if the user has pasted copies, and none if he has deleted them.
    std::vector<T*> of(const Part& part, bool isVisible = true) {
        std::vector<T*> found;
        const auto former = former_.find(part.way);
        if (former != former_.end()) {
            const auto [first, last] = objects_.equal_range(former->second);
            for (auto object = first; object != last; ++object) {
                bringBack(object->second.get());
                found.push_back(object->second.get());
            }
            objects_.erase(first, last);
        } else if (isVisible) {
            found.push_back(holder_->asset()->create<T>(holder_, ToIString(part.name)));
        } else {
            return found;
        }
        known_.push_back(lineOf(part));
        for (T* const each : found) {
            each->set(mark_, linkName_);
            each->set("sourcePart", part.way);
        }
        return found;
    }

    /// Takes the objects for parts that the source no longer has out of the design, until it has them again.
    /// Returns their list; null if there are none.
    Entity* setOthersAside() {
        Entity* const list = objects_.empty() ? nullptr : listOfMissing(holder_);
        for (const auto& [way, object] : objects_) {
            object->set("mesh", {});
            setAside(object.get(), list);
        }
        holder_->set("sourceParts", known_);
        holder_->set("missingParts", missing_.empty() ? Property() : Property(missing_));
        return list;
    }

private:
    Entity* const holder_;
    const char* const mark_;
    const HString linkName_;
    /// The former ways of the present parts that aren't new.
    std::map<HString, HString> former_;
    /// The parts that the source has, and those that it had.
    std::vector<HString> known_, missing_;
    std::multimap<HString, StrongRef<T>> objects_;
};

/// Takes over the name and other values from the source, except those that the user has changed here since
/// the last update.
void follow(Entity* object, const IString& name, const std::map<const char*, Property>& values) {
    const HString start = "source ";
    const bool isKnown = object->properties().contains(start + "name");
    for (const auto& [key, value] : values) {
        if (!isKnown || object->property(key) == object->property(start + key))
            object->set(key, value);
        object->set(start + key, value);
    }
    if (object->name() != name && object->property("name") == object->property(start + "name"))
        RenameRequest::rename(object, name);
    object->set(start + "name", ToHString(name));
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

bool isMissing(const Entity& object) {
    const Entity* const holder = object.parent();
    return holder && holder->typeName() == missingObjects;
}

std::vector<View> drawViews(const Document& design) {
    std::vector<PlacedBody> bodies = allBodies(design.activeAsset());
    std::erase_if(bodies, [](const PlacedBody& body) { return !body.mesh; });
    BBox box;
    for (const auto& [name, mesh, place, body, way, color, components] : bodies) {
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
    Component* const sheet = Comp::rootComponentOf(drawing.activeAsset());
    if (!sheet)
        return;
    if (views.empty()) {
        // Everything is hidden in the source. The views stay for the time when it is shown again.
        for (auto* const sketch : sheet->children<Geometry::Sketch>()) {
            if (sketch->get<HString>("link") == ToHString(linkName))
                sketch->curves({});
        }
        return;
    }
    std::vector<Part> parts;
    for (const View& view : views)
        parts.push_back({ToHString(view.name), {}, ToHString(view.name)});
    TakenObjects<Geometry::Sketch> taken(sheet, "link", ToHString(linkName), parts);
    for (std::size_t i = 0; i < views.size(); ++i) {
        for (Geometry::Sketch* const sketch : taken.of(parts[i]))
            sketch->curves(views[i].curves);
    }
    taken.setOthersAside();
}

void derive(Document& design, const std::shared_ptr<LinkInfo>& link, const Document& source,
            bool withDeleted) {
    design.linkMgr()->addLink(link);
    const HString linkName = ToHString(link->name());
    Asset* const asset = design.activeAsset();
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
    const auto marked = [&](auto* entity) {
        entity->set("derivedFrom", linkName);
        return entity;
    };
    Component* derived = nullptr;
    /// The components that give bodies a place, with their instances.
    std::vector<StrongRef<Comp::ComponentInstance>> placed;
    for (const auto& [id, entity] : asset->entities()) {
        if (entity->get<HString>("derivedFrom") != linkName)
            continue;
        auto* const instance = query<Comp::ComponentInstance>(entity.get());
        if (instance && !instance->get<bool>("derivedRoot"))
            placed.emplace_back(instance);
        else if (!instance && entity->get<bool>("derivedRoot"))
            derived = query<Component>(entity.get());
    }
    const IString name = link->attributeValue(LinkUtility::DocDisplayNameAttribute);
    if (!derived) {
        derived = marked(adapter->newComponent(name));
        derived->set("derivedRoot", true);
        marked(adapter->insert(derived, adapter->rootComponent(), {}))->set("derivedRoot", true);
    }
    follow(derived, name, {});
    const std::vector<PlacedBody> bodies = allBodies(source.activeAsset());
    std::vector<Part> parts;
    for (const PlacedBody& body : bodies) {
        // Each translation of the source gives it another lineage.
        const Document* const component = body.body->asset()->document();
        parts.push_back({body.way, boxOf(body), ToHString(body.name),
                         component == &source ? "source" : ToHString(component->lineageId())});
    }
    TakenObjects<Geometry::Body> taken(derived, "derivedFrom", linkName, parts, withDeleted);
    std::map<const Entity*, std::pair<IString, DrGeMatrix3d>> places;
    for (std::size_t i = 0; i < bodies.size(); ++i) {
        const auto& [bodyName, mesh, place, body, way, color, components] = bodies[i];
        const std::map<const char*, Property> look{{"color", body->property("color")},
                                                   {"appearance", body->property("appearance")}};
        for (Geometry::Body* const copy : taken.of(parts[i], mesh != nullptr)) {
            // A body that is hidden in the source stays without a mesh, so that it is the same one when it is
            // shown again.
            copy->set("mesh", mesh ? Property(mesh) : Property());
            follow(copy, bodyName, look);
            // Bodies have no position. A component gives them one.
            if (copy->parent() == derived && place != DrGeMatrix3d()) {
                Component* const holder = marked(adapter->newComponent(body->parent()->name()));
                placed.emplace_back(marked(adapter->insert(holder, derived, place)));
                copy->parent(holder);
            }
            places[copy->parent()] = {body->parent()->name(), place};
        }
    }
    Entity* const missing = taken.setOthersAside();
    /// The components to which missing bodies will return.
    std::set<EntityId> awaited;
    for (const Entity* const object : missing ? missing->children() : std::vector<Entity*>())
        awaited.insert(object->get<std::int64_t>("formerParent"));
    for (const auto& instance : placed) {
        Component* const holder = instance->targetComponent();
        if (const auto found = places.find(holder); found != places.end()) {
            bringBack(instance.get());
            bringBack(holder);
            follow(holder, found->second.first, {});
            follow(instance.get(), instance->name(),
                   {{"transform", PropertyConversion<DrGeMatrix3d>::write(found->second.second)}});
        } else if (holder && holder->children().empty() && awaited.contains(holder->id())) {
            setAside(instance.get(), missing);
            setAside(holder, missing);
        } else if (!holder || holder->children().empty()) {
            asset->remove(holder);
            asset->remove(instance.get());
        }
    }
}

void keepCopies(const Document& design, const LinkInfo& link, const std::map<HString, HString>& copies) {
    if (link.linkType() != LinkInfo::derived)
        return;
    for (const auto& [id, entity] : design.activeAsset()->entities()) {
        if (entity->get<HString>("derivedFrom") != ToHString(link.name()))
            continue;
        for (const char* const key : partLists) {
            auto lines = entity->get<std::vector<HString>>(key);
            for (HString& line : lines) {
                Part part = partOf(line);
                if (const auto copy = copies.find(part.design); copy != copies.end()) {
                    part.design = copy->second;
                    line = lineOf(part);
                }
            }
            if (!lines.empty())
                entity->set(key, lines);
        }
    }
}

}  // namespace Ks::LinkedGeometry
