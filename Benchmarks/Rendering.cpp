/*
 * Measures ray tracing on the rings that ringsOf builds. In each round, pathTracing lets the path
 * tracer and then bare Embree work on the same scene, and at the end it reports the ratio of their
 * rays per second. firstPhotoAfterAMove keeps one live photo, moves the camera in each round and
 * times how long the photo takes to follow and advance.
 */
#include "Platform/Base/Utility.h"
#include "Platform/Scene/Photo/LivePhoto.h"
#include "Platform/Scene/TracedScene.h"
#include "Platform/Scene/ViewFragment.h"
#include "Tests/Support/Solids.h"

#include <benchmark/benchmark.h>

#include <random>
#include <thread>

using namespace Ks;
using namespace Ks::Scene;

namespace {

/// Rings inside each other that fill the picture, so that light is scattered often.
StrongRef<ViewNode> ringsOf(std::int64_t triangles) {
    const auto root = makeRef<GroupNode>();
    // Rounded down: 10,000 triangles give 35 steps, 1,000,000 give 353.
    const int steps = int(std::sqrt(double(triangles) / 8));
    for (int i = 0; i < 4; ++i) {
        const auto group = makeRef<GroupNode>();
        group->transform(DrGeMatrix3d::rotation(i * 0.6, DrGeVector3d::kXAxis));
        group->addChild(
            makeRef<MeshNode>(Tests::SolidMaker().ring(30 - i * 6, 3, steps, steps).mesh()).get());
        root->addChild(group.get());
    }
    const auto fragment = ViewFragment::make();
    fragment->scene(root.get());
    fragment->camera()->position({60, 50, 80});
    fragment->camera()->fit(root->bounds(), 1.6);
    fragment->camera()->zoom(0.6);
    const auto view = makeViewNode();
    view->addFragment(fragment.get());
    return view;
}

/// Rays that leave the surfaces in all directions.
std::vector<RTCRay> scatteredRays(const TracedScene& scene) {
    // Has the fixed default seed, so that each run gets the same random numbers.
    std::mt19937 random;
    std::normal_distribution<float> normal;
    std::vector<RTCRay> rays;
    while (rays.size() < 2'000'000) {
        const auto& solid = scene.solids()[random() % scene.solids().size()];
        const std::size_t point = random() % solid.mesh->mesh().points.size();
        // Three normally distributed parts, scaled to length 1, give directions spread evenly over
        // the sphere.
        const Vec direction = Vec(normal(random), normal(random), normal(random)).unit();
        const auto [x, y, z] = solid.mesh->mesh().points[point];
        // Starts a little off the surface, so that the ray doesn't hit the very point it leaves.
        const Vec from = Vec(solid.toWorld * DrGePoint3d{x, y, z}) + direction * 0.05f;
        rays.push_back(
            {from.x, from.y, from.z, 0, direction.x, direction.y, direction.z, 0, 1e9f, ~0u, 0, 0});
    }
    return rays;
}

// Each thread takes the next 1000 rays from a shared counter until none are left, so faster
// threads do more. The inner loop doesn't check for the end, so the number of rays must be a
// multiple of 1000, as 2,000,000 is. The threads are joined when the vector is destroyed, so on
// return all rays are traced.
void traceOnAllCores(const TracedScene& scene, const std::vector<RTCRay>& rays) {
    constexpr std::size_t batch = 1000;
    std::atomic<std::size_t> next = 0;
    std::vector<std::jthread> threads(std::thread::hardware_concurrency());
    for (auto& thread : threads) {
        thread = std::jthread([&] {
            RTCIntersectContext context;
            rtcInitIntersectContext(&context);
            for (std::size_t first; (first = next.fetch_add(batch)) < rays.size();) {
                for (std::size_t i = first; i < first + batch; ++i) {
                    // A copy, since Embree writes the hit distance into the ray and the same rays
                    // serve each round.
                    RTCRayHit query{rays[i], {.geomID = RTC_INVALID_GEOMETRY_ID}};
                    rtcIntersect1(scene.scene(), &context, &query);
                }
            }
        });
    }
}

/// Limit: the path tracer with all its shading follows at least half as many rays a second as bare Embree
/// does for scattered rays in the same scene.
void pathTracing(benchmark::State& state) {
    const auto view = ringsOf(state.range(0));
    const Shot shot = Shot::of(*view->viewFragments().front(), {640, 400});
    const auto bare = scatteredRays(*shot.scene);
    PathTracer tracer(shot);
    double ownSeconds = 0, bareSeconds = 0;
    for (auto _ : state) {
        Utility::timer clock;
        tracer.expose(4);
        const double seconds = clock.elapsed();
        state.SetIterationTime(seconds);
        ownSeconds += seconds;
        clock.restart();
        traceOnAllCores(*shot.scene, bare);
        bareSeconds += clock.elapsed();
    }
    const double own = double(tracer.rays()) / ownSeconds;
    state.counters["rays/s"] = own;
    // If bare Embree needs 4 seconds for 10 rounds of 2,000,000 rays, it follows 5,000,000 a
    // second; a path tracer with 3,000,000 a second then gets 0.6.
    state.counters["of bare"] = own / (double(bare.size()) * double(state.iterations()) / bareSeconds);
}
BENCHMARK(pathTracing)
    ->ArgName("triangles")
    ->Arg(10000)
    ->Arg(1000000)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

/// Limit: 100 ms from a camera move to the first ray-traced picture, also while other threads still refine
/// the picture from before the move.
void firstPhotoAfterAMove(benchmark::State& state) {
    const auto view = ringsOf(1000000);
    LivePhoto photo([] {});
    for (auto _ : state) {
        view->viewFragments().front()->camera()->orbit(3, 1);
        photo.follow(*view, {1280, 800});
        photo.advance();
    }
}
BENCHMARK(firstPhotoAfterAMove)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
