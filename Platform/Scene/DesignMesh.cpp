#include "Platform/Scene/DesignMesh.h"

#include <map>

namespace Ks::Scene {

namespace {

/// Keeps its origin alive, whose address is therefore its alone.
struct DrawnMesh : Mesh {
    std::shared_ptr<const Ks::Mesh> origin;
};

/// Where triangles of one face meet at less than this, in terms of the cosine, the surface is curved, not
/// edged.
constexpr double smooth = 0.7;

std::shared_ptr<const Mesh> make(const std::shared_ptr<const Ks::Mesh>& origin) {
    auto mesh = std::make_shared<DrawnMesh>();
    mesh->origin = origin;
    mesh->triangles.reserve(origin->triangles.size());
    mesh->faces.reserve(origin->triangles.size());

    const auto place = [&](std::uint32_t i) {
        const auto& p = origin->points[i];
        return DrGePoint3d{p[0], p[1], p[2]};
    };
    // Each face has its own points with its own normals, so that edges between faces stay sharp.
    std::map<std::uint32_t, std::vector<std::pair<std::uint32_t, DrGeVector3d>>> shared;
    std::vector<DrGeVector3d> normals;
    const auto corner = [&](std::uint32_t point, const DrGeVector3d& normal) {
        for (auto& [known, direction] : shared[point])
            if (direction.dotProduct(normal) >= smooth * direction.length() * normal.length()) {
                direction += normal;
                normals[known] += normal;
                return known;
            }
        const auto added = std::uint32_t(mesh->points.size());
        const auto& p = origin->points[point];
        mesh->points.push_back({p[0], p[1], p[2]});
        normals.push_back(normal);
        shared[point].emplace_back(added, normal);
        return added;
    };
    std::uint32_t number = 0;
    for (const auto& face : origin->faces) {
        shared.clear();
        for (std::uint32_t i = face.firstTriangle; i < face.firstTriangle + face.triangles; ++i) {
            const auto& [a, b, c] = origin->triangles[i];
            // Its length is twice the triangle's area, so that large triangles count more.
            const auto normal = (place(b) - place(a)).crossProduct(place(c) - place(a));
            mesh->triangles.push_back({corner(a, normal), corner(b, normal), corner(c, normal)});
            mesh->faces.push_back(number);
        }
        ++number;
    }
    for (const auto& normal : normals) {
        const auto unit = normal.normal({1e-300, 1e-300});
        mesh->normals.push_back({float(unit.x), float(unit.y), float(unit.z)});
    }
    return mesh;
}

}  // namespace

std::shared_ptr<const Mesh> designMesh(const std::shared_ptr<const Ks::Mesh>& mesh) {
    static auto& known = *new std::map<const Ks::Mesh*, std::weak_ptr<const Mesh>>;
    auto& entry = known[mesh.get()];
    auto drawn = entry.lock();
    if (!drawn) {
        entry = drawn = make(mesh);
        std::erase_if(known, [](const auto& other) { return other.second.expired(); });
    }
    return drawn;
}

}  // namespace Ks::Scene
