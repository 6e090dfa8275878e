#include "Platform/Scene/TracedMesh.h"

#include "Platform/Base/LargeVectors.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/MeshPreparer.h"
#include "Platform/Data/Documents/Triangles.h"

#include <tbb/parallel_for_each.h>
#include <tbb/parallel_invoke.h>
#include <tbb/task_arena.h>

namespace Ks::Scene {

namespace {

using Point = std::array<float, 3>;

/// For meshes of this size the ray tracer keeps no copies of the corners: rays take a little longer, but
/// building takes half the time and memory.
constexpr std::size_t manyTriangles = 1'500'000;

struct Known {
    std::mutex mutex;
    std::unordered_map<const Mesh*, std::weak_ptr<const TracedMesh>> meshes;
};

Known& known() {
    static auto& instance = *new Known;
    return instance;
}

/// Makes the traced meshes of a design's bodies before it opens. They are kept, so that showing a hidden body
/// takes no time.
class TracedMeshes : public MeshPreparer {
public:
    explicit TracedMeshes(Asset* asset) : asset_(asset) {}

    void prepare() override {
        std::size_t total = 0;
        for (const auto& [id, entity] : asset_->entities()) {
            const auto* body = query<Geometry::Body>(entity.get());
            if (const auto mesh = body ? body->mesh() : nullptr;
                mesh && traced_.emplace(mesh, nullptr).second)
                total += mesh->triangles.size();
        }
        Progress& progress = Progress::current();
        std::atomic<std::size_t> done = 0;
        const auto isLarge = [total](const auto& entry) {
            return entry.first->triangles.size() * 20 > total;
        };
        // Builds large meshes one after the other, since each uses all processors and reports its progress.
        for (auto& entry : traced_) {
            if (!isLarge(entry))
                continue;
            const auto before = done.fetch_add(entry.first->triangles.size());
            const Progress::Step step(double(before) / double(total), double(done) / double(total));
            entry.second = TracedMesh::of(entry.first, &progress);
        }
        tbb::parallel_for_each(traced_, [&](auto& entry) {
            if (entry.second || progress.isCancelled())
                return;
            entry.second = TracedMesh::of(entry.first);
            progress.report(double(done += entry.first->triangles.size()) / double(total + 1));
        });
    }

private:
    Asset* const asset_;
    std::map<std::shared_ptr<const Mesh>, std::shared_ptr<const TracedMesh>> traced_;
};

const AssetExtension::Registration registration{
    MeshPreparer::interfaceId(), [](Asset* asset) { return std::make_unique<TracedMeshes>(asset); }};

std::vector<Point> meanNormalsOf(const Mesh& mesh) {
    auto normals = largeVector<Point>(mesh.points.size());
    for (const auto& triangle : mesh.triangles) {
        const auto corner = [&](std::size_t i) {
            const auto& [x, y, z] = mesh.points[triangle[i]];
            return DrGeVector3d{x, y, z};
        };
        // The length of this vector is twice the triangle's area, so large triangles count more.
        const auto normal = (corner(1) - corner(0)).crossProduct(corner(2) - corner(0));
        for (const auto point : triangle) {
            auto& [x, y, z] = normals[point];
            normals[point] = {x + float(normal.x), y + float(normal.y), z + float(normal.z)};
        }
    }
    for (auto& [x, y, z] : normals) {
        const double length = DrGeVector3d{x, y, z}.length();
        for (float* part : {&x, &y, &z})
            *part = length > 0 && std::isfinite(length) ? float(*part / length) : 0;
    }
    return normals;
}

}  // namespace

RTCDevice rayDevice() {
    static const RTCDevice instance = [] {
        const auto made = rtcNewDevice(nullptr);
        const auto log = [](void*, RTCError error, const char* text) {
            if (error != RTC_ERROR_CANCELLED)
                appLog(LogType::error, std::string("Embree: ") + text);
        };
        rtcSetDeviceErrorFunction(made, log, nullptr);
        return made;
    }();
    return instance;
}

/// Builds the search tree of a scene, outside of any parallel loop. Embree keeps a task group with each
/// scene. A group that was made inside a loop would refer to the loop's own group, which a later cancellation
/// would access after the loop's end.
void commit(RTCScene scene) {
    tbb::task_arena(tbb::task_arena::attach()).execute([scene] { rtcCommitScene(scene); });
}

std::shared_ptr<const TracedMesh> TracedMesh::of(const std::shared_ptr<const Mesh>& mesh,
                                                 Progress* progress) {
    std::unique_lock lock(known().mutex);
    if (auto traced = known().meshes[mesh.get()].lock())
        return traced;
    // Unlocked, so that other designs can be drawn while this mesh is built.
    lock.unlock();
    const std::shared_ptr<const TracedMesh> traced(new TracedMesh(mesh, progress));
    if (progress && progress->isCancelled())
        return of(std::make_shared<const Mesh>());
    lock.lock();
    known().meshes[mesh.get()] = traced;
    return traced;
}

TracedMesh::TracedMesh(std::shared_ptr<const Mesh> mesh, Progress* progress)
    : origin_(std::move(mesh)),
      mesh_(origin_->isSound() ? origin_ : std::make_shared<const Mesh>()),
      scene_(rtcNewScene(rayDevice())) {
    tbb::parallel_invoke([&] { prepareShading(); }, [&] { buildScene(progress); });
}

TracedMesh::~TracedMesh() {
    rtcReleaseScene(scene_);
    std::lock_guard lock(known().mutex);
    if (known().meshes[origin_.get()].expired())
        known().meshes.erase(origin_.get());
}

void TracedMesh::buildScene(Progress* progress) {
    const auto& points = mesh_->points;
    const auto& triangles = mesh_->triangles;
    if (!triangles.empty()) {
        const auto geometry = rtcNewGeometry(rayDevice(), RTC_GEOMETRY_TYPE_TRIANGLE);
        // Embree reads points as four numbers, so there must be memory behind the last one.
        if (points.capacity() > points.size()) {
            rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, points.data(),
                                       0, sizeof(Point), points.size());
        } else if (void* copy = rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0,
                                                        RTC_FORMAT_FLOAT3, sizeof(Point), points.size())) {
            std::copy(points.begin(), points.end(), static_cast<Point*>(copy));
        }
        rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, triangles.data(), 0,
                                   sizeof triangles[0], triangles.size());
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene_, geometry);
        rtcReleaseGeometry(geometry);
    }
    // Robust: the faster test lets some rays pass between two triangles, which shows as flickering dots.
    rtcSetSceneFlags(scene_,
                     RTC_SCENE_FLAG_ROBUST |
                         (triangles.size() >= manyTriangles ? RTC_SCENE_FLAG_COMPACT : RTC_SCENE_FLAG_NONE));
    const auto goesOn = [](void* progress, double done) {
        static_cast<Progress*>(progress)->report(std::min(done, 1.0));
        return !static_cast<Progress*>(progress)->isCancelled();
    };
    if (progress)
        rtcSetSceneProgressMonitorFunction(scene_, goesOn, progress);
    commit(scene_);
}

void TracedMesh::prepareShading() {
    bounds_ = boundsOf(mesh_->points);
    if (!hasExactNormals())
        meanNormals_ = meanNormalsOf(*mesh_);
    if (mesh_->faces.size() < 2)
        return;
    reserveLarge(faces_, mesh_->triangles.size());
    for (std::uint32_t face = 0; face < mesh_->faces.size(); ++face)
        faces_.insert(faces_.end(), mesh_->faces[face].triangles, face);
}

}  // namespace Ks::Scene
