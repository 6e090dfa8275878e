#include "Platform/Data/Documents/Triangles.h"

#include "Platform/Data/Documents/Components.h"

#include <numeric>

namespace Ks {

namespace {

using Corner = std::array<float, 3>;
using Index = std::uint32_t;

struct CornerHash {
    std::size_t operator()(const Corner& corner) const {
        std::size_t hash = 0;
        for (const float value : corner)
            hash = hash * 1000003 + std::hash<float>()(value);
        return hash;
    }
};

DrGeVector3d normalOf(const Corner& a, const Corner& b, const Corner& c) {
    const DrGeVector3d first{b[0] - a[0], b[1] - a[1], b[2] - a[2]};
    const DrGeVector3d second{c[0] - a[0], c[1] - a[1], c[2] - a[2]};
    return first.crossProduct(second);
}

/// Sets that grow together; each is named after its smallest member.
class Groups {
public:
    explicit Groups(std::size_t size) : above_(size) { std::iota(above_.begin(), above_.end(), 0); }
    Index of(Index member) {
        while (above_[member] != member)
            member = above_[member] = above_[above_[member]];
        return member;
    }
    void join(Index a, Index b) {
        a = of(a);
        b = of(b);
        above_[std::max(a, b)] = std::min(a, b);
    }

private:
    std::vector<Index> above_;
};

}  // namespace

std::shared_ptr<const Mesh> joinTriangles(const Triangles& solid) {
    std::unordered_map<Corner, Index, CornerHash> known;
    std::vector<std::array<Index, 3>> triangles;
    std::vector<DrGeVector3d> normals;
    for (std::size_t i = 0; i + 2 < solid.corners.size(); i += 3) {
        const auto normal = normalOf(solid.corners[i], solid.corners[i + 1], solid.corners[i + 2]);
        if (!normal.isFinite() || !(normal.length() > 0))
            continue;
        std::array<Index, 3> triangle;
        for (std::size_t c = 0; c < 3; ++c)
            triangle[c] = known.emplace(solid.corners[i + c], Index(known.size())).first->second;
        triangles.push_back(triangle);
        normals.push_back(normal / normal.length());
    }
    if (triangles.empty())
        return nullptr;

    // Neighbours share a side. Sorting the sides brings them together.
    struct Side {
        std::array<Index, 2> ends;
        Index triangle;
        auto operator<=>(const Side&) const = default;
    };
    std::vector<Side> sides;
    sides.reserve(triangles.size() * 3);
    for (Index t = 0; t < triangles.size(); ++t) {
        for (std::size_t c = 0; c < 3; ++c) {
            const Index a = triangles[t][c], b = triangles[t][(c + 1) % 3];
            sides.push_back({{std::min(a, b), std::max(a, b)}, t});
        }
    }
    std::sort(sides.begin(), sides.end());
    constexpr double smooth = 0.866;  // 30 degrees
    Groups groups(triangles.size());
    std::vector<std::size_t> sharp;
    for (std::size_t i = 0, next; i < sides.size(); i = next) {
        for (next = i + 1; next < sides.size() && sides[next].ends == sides[i].ends;)
            ++next;
        const Index a = sides[i].triangle, b = sides[next - 1].triangle;
        if (next - i == 2 && normals[a].dotProduct(normals[b]) > smooth)
            groups.join(a, b);
        else
            sharp.push_back(i);
    }

    // Each face gets points of its own, so that the light sees the edges between them.
    std::vector<Index> order(triangles.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](Index a, Index b) { return groups.of(a) < groups.of(b); });
    std::vector<const Corner*> corners(known.size());
    for (const auto& [corner, index] : known)
        corners[index] = &corner;
    auto mesh = std::make_shared<Mesh>();
    std::vector<std::pair<Index, Index>> placed(known.size(), {~Index(0), 0});  // face and point
    std::vector<std::array<Index, 3>> at(triangles.size());
    Index face = ~Index(0);
    for (const Index t : order) {
        if (std::exchange(face, groups.of(t)) != groups.of(t) || mesh->faces.empty())
            mesh->faces.push_back(
                {L"Face " + std::to_wstring(mesh->faces.size() + 1), Index(mesh->triangles.size()), 0});
        for (std::size_t c = 0; c < 3; ++c) {
            auto& [owner, point] = placed[triangles[t][c]];
            if (std::exchange(owner, face) != face) {
                point = Index(mesh->points.size());
                mesh->points.push_back(*corners[triangles[t][c]]);
            }
            at[t][c] = point;
        }
        mesh->triangles.push_back(at[t]);
        ++mesh->faces.back().triangles;
    }
    for (const std::size_t side : sharp) {
        const Index t = sides[side].triangle;
        const auto pointOf = [&](Index end) {
            return at[t][std::size_t(std::find(triangles[t].begin(), triangles[t].end(), end) -
                                     triangles[t].begin())];
        };
        mesh->edges.push_back({pointOf(sides[side].ends[0]), pointOf(sides[side].ends[1])});
    }
    return mesh;
}

static void collect(const Comp::Component& component, const DrGeMatrix3d& place,
                    std::vector<Triangles>& solids) {
    for (DesignObject* object : component.children<DesignObject>()) {
        if (!object->isVisible())
            continue;
        if (const auto* instance = query<Comp::ComponentInstance>(object)) {
            if (const auto* target = instance->targetComponent())
                collect(*target, place * instance->transform(), solids);
            continue;
        }
        const auto* body = query<Geometry::Body>(object);
        const auto mesh = body ? body->mesh() : nullptr;
        if (!mesh)
            continue;
        Triangles solid{body->name(), {}};
        const bool mirrored = place.determinant() < 0;
        for (auto triangle : mesh->triangles) {
            if (mirrored)
                std::swap(triangle[1], triangle[2]);
            for (const auto corner : triangle) {
                const auto& [x, y, z] = mesh->points[corner];
                const DrGePoint3d point = place * DrGePoint3d{x, y, z};
                solid.corners.push_back({float(point.x), float(point.y), float(point.z)});
            }
        }
        solids.push_back(std::move(solid));
    }
}

bool addBodies(const std::vector<Triangles>& solids, Asset* into) {
    auto* const root = query<Comp::ComponentAssetAdapter>(into->adapter())->rootComponent();
    bool found = false;
    for (const Triangles& solid : solids) {
        const auto mesh = joinTriangles(solid);
        if (!mesh)
            continue;
        const IString name = solid.name.empty() ? IString(L"Body") : solid.name;
        into->create<Geometry::Body>(root, name)->mesh(mesh);
        found = true;
    }
    return found;
}

std::vector<Triangles> visibleTriangles(const Asset* asset) {
    std::vector<Triangles> solids;
    const auto* adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
    if (const auto* root = adapter ? adapter->rootComponent() : nullptr)
        collect(*root, {}, solids);
    return solids;
}

}  // namespace Ks
