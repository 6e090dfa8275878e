#include "Platform/Scene/TracedScene.h"

#include "Platform/Base/Log.h"

namespace Ks::Scene {

namespace {

RTCDevice device() {
    static const RTCDevice instance = [] {
        const auto made = rtcNewDevice(nullptr);
        rtcSetDeviceErrorFunction(
            made,
            [](void*, RTCError, const char* text) { appLog(LogType::error, std::string("Embree: ") + text); },
            nullptr);
        return made;
    }();
    return instance;
}

std::uint32_t pack(const Point3f& normal) {
    const auto part = [](float value) {
        const float sound = std::isfinite(value) ? std::clamp(value, -1.0f, 1.0f) : 0.0f;
        return std::uint32_t(std::lround(sound * 511) + 512);
    };
    return part(normal.x) | part(normal.y) << 10 | part(normal.z) << 20;
}

Point3f flatNormal(const Mesh& mesh, const std::array<std::uint32_t, 3>& triangle) {
    const auto point = [&](int i) {
        const auto& p = mesh.points[triangle[std::size_t(i)]];
        return DrGePoint3d{p.x, p.y, p.z};
    };
    const auto normal = (point(1) - point(0)).crossProduct(point(2) - point(0)).normal({1e-300, 1e-300});
    return {float(normal.x), float(normal.y), float(normal.z)};
}

}  // namespace

Point3f TracedMesh::unpack(std::uint32_t normal) {
    const auto part = [](std::uint32_t bits) { return (float(bits & 1023) - 512.0f) * (1.0f / 511); };
    return {part(normal), part(normal >> 10), part(normal >> 20)};
}

std::shared_ptr<const TracedMesh> TracedMesh::of(const std::shared_ptr<const Mesh>& mesh) {
    static std::mutex mutex;
    static auto* known = new std::map<const Mesh*, std::weak_ptr<const TracedMesh>>;
    std::lock_guard lock(mutex);
    std::erase_if(*known, [](const auto& entry) { return entry.second.expired(); });
    auto& entry = (*known)[mesh.get()];
    auto traced = entry.lock();
    if (!traced)
        entry = traced = std::make_shared<const TracedMesh>(mesh);
    return traced;
}

TracedMesh::TracedMesh(std::shared_ptr<const Mesh> mesh)
    : mesh_(std::move(mesh)), scene_(rtcNewScene(device())) {
    const auto& points = mesh_->points;
    // A damaged mesh loses the triangles that point nowhere, and keeps the numbers of the others.
    const auto isSound = [&](const auto& t) { return std::max({t[0], t[1], t[2]}) < points.size(); };
    const bool smooth = mesh_->normals.size() == points.size();
    const auto geometry = rtcNewGeometry(device(), RTC_GEOMETRY_TYPE_TRIANGLE);
    const auto count = mesh_->triangles.size();
    if (count > 0 && !points.empty()) {
        auto* vertices = static_cast<Point3f*>(rtcSetNewGeometryBuffer(
            geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, sizeof(Point3f), points.size()));
        std::copy(points.begin(), points.end(), vertices);
        auto* indices = static_cast<std::uint32_t*>(rtcSetNewGeometryBuffer(
            geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 3 * sizeof(std::uint32_t), count));
        triangles_.resize(count);
        for (std::uint32_t i = 0; i < count; ++i) {
            const auto& triangle = mesh_->triangles[i];
            auto& shading = triangles_[i];
            shading.face = mesh_->faceOf(i);
            faceCount_ = std::max(faceCount_, shading.face + 1);
            if (!isSound(triangle)) {
                std::fill_n(indices + 3 * i, 3, 0);
                continue;
            }
            std::copy(triangle.begin(), triangle.end(), indices + 3 * i);
            if (smooth) {
                for (std::size_t corner = 0; corner < 3; ++corner)
                    shading.normals[corner] = pack(mesh_->normals[triangle[corner]]);
            } else {
                std::fill_n(shading.normals, 3, pack(flatNormal(*mesh_, triangle)));
            }
        }
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene_, geometry);
    }
    rtcReleaseGeometry(geometry);
    rtcCommitScene(scene_);
}

TracedMesh::~TracedMesh() {
    rtcReleaseScene(scene_);
}

const TracedMesh::Edges& TracedMesh::edges() const {
    std::call_once(edgesFound_, [this] {
        // Sides of triangles by their ends' places, since faces may have points of their own at a common
        // border.
        const auto& points = mesh_->points;
        std::vector<std::uint32_t> order(points.size()), same(points.size());
        for (std::uint32_t i = 0; i < order.size(); ++i)
            order[i] = i;
        const auto place = [&](std::uint32_t i) { return std::tie(points[i].x, points[i].y, points[i].z); };
        std::sort(order.begin(), order.end(), [&](auto a, auto b) { return place(a) < place(b); });
        for (std::size_t i = 0; i < order.size(); ++i)
            same[order[i]] = i > 0 && place(order[i]) == place(order[i - 1]) ? same[order[i - 1]] : order[i];

        struct Side {
            std::uint32_t a, b, face;
            auto operator<=>(const Side&) const = default;
        };
        std::vector<Side> sides;
        for (std::uint32_t i = 0; i < mesh_->triangles.size(); ++i) {
            const auto& t = mesh_->triangles[i];
            if (std::max({t[0], t[1], t[2]}) >= points.size())
                continue;
            for (int k = 0; k < 3; ++k) {
                const auto a = same[t[std::size_t(k)]], b = same[t[std::size_t((k + 1) % 3)]];
                sides.push_back({std::min(a, b), std::max(a, b), mesh_->faceOf(i)});
            }
        }
        std::sort(sides.begin(), sides.end());
        for (std::size_t i = 0; i < sides.size();) {
            std::size_t end = i + 1;
            while (end < sides.size() && sides[end].a == sides[i].a && sides[end].b == sides[i].b)
                ++end;
            if (end - i == 1 || sides[i].face != sides[end - 1].face)
                edges_.push_back({sides[i].a, sides[i].b});
            i = end;
        }
    });
    return edges_;
}

std::shared_ptr<const TracedScene> TracedScene::of(GroupNode* root, const std::vector<HString>& hidden) {
    static const auto* nothing = new std::shared_ptr(
        std::make_shared<const TracedScene>(*makeRef<GroupNode>(), std::vector<HString>()));
    if (!root)
        return *nothing;
    auto& traced = root->traced;
    if (!traced || traced->revision_ != root->revision() || traced->hidden_ != hidden)
        traced = std::make_shared<const TracedScene>(*root, hidden);
    return traced;
}

TracedScene::TracedScene(GroupNode& root, const std::vector<HString>& hidden)
    : revision_(root.revision()), hidden_(hidden), scene_(rtcNewScene(device())) {
    add(root, {});
    rtcCommitScene(scene_);
}

TracedScene::~TracedScene() {
    rtcReleaseScene(scene_);
}

void TracedScene::add(ARenderNode& node, const DrGeMatrix3d& toWorld) {
    if (!node.visible() || std::find(hidden_.begin(), hidden_.end(), node.category()) != hidden_.end())
        return;
    if (auto* group = dynamic_cast<GroupNode*>(&node)) {
        const auto inner = toWorld * group->transform();
        for (const auto& child : group->children())
            add(*child, inner);
    } else if (auto* shape = dynamic_cast<ShapeNode*>(&node)) {
        shapes_.push_back({shape, toWorld});
    } else if (auto* solid = dynamic_cast<MeshNode*>(&node)) {
        auto mesh = TracedMesh::of(solid->mesh());
        const auto inverse = toWorld.inverse();
        Solid entry{solid, mesh, toWorld, {}, surfaces_, !solid->emphases().empty()};
        for (int row = 0; row < 3; ++row)
            for (int column = 0; column < 3; ++column)
                entry.normalToWorld[3 * row + column] = float(inverse.entry[column][row]);
        surfaces_ += mesh->faceCount();

        const auto instance = rtcNewGeometry(device(), RTC_GEOMETRY_TYPE_INSTANCE);
        rtcSetGeometryInstancedScene(instance, mesh->scene());
        float matrix[12];
        for (int column = 0; column < 4; ++column)
            for (int row = 0; row < 3; ++row)
                matrix[3 * column + row] = float(toWorld.entry[row][column]);
        rtcSetGeometryTransform(instance, 0, RTC_FORMAT_FLOAT3X4_COLUMN_MAJOR, matrix);
        rtcCommitGeometry(instance);
        rtcAttachGeometryByID(scene_, instance, unsigned(solids_.size()));
        rtcReleaseGeometry(instance);
        solids_.push_back(std::move(entry));
        bounds_.add(solid->bounds().transformedBy(toWorld));
    }
}

}  // namespace Ks::Scene
