#include "Platform/Scene/Renderer.h"
#include "Tests/Support/Solids.h"

#include <benchmark/benchmark.h>

using namespace Ks;
using namespace Ks::Scene;

namespace {

/// The view follows the hand: pictures of a design while it is turned. The time of all threads together
/// counts, since a picture has 8 × 16 ms of that on 8 cores.
void orbit(benchmark::State& state) {
    const int triangles = int(state.range(0));
    const auto root = makeRef<GroupNode>();
    // Wavy rings, so that the pictures hold many small triangles and hidden ones behind them.
    const int steps = int(std::sqrt(triangles / 8.0));
    for (int i = 0; i < 4; ++i) {
        const auto node = makeRef<MeshNode>(Tests::SolidMaker().ring(30 - i * 6, 3, steps, steps).mesh());
        const auto group = makeRef<GroupNode>();
        group->transform(DrGeMatrix3d::rotation(i * 0.6, DrGeVector3d::kXAxis));
        group->addChild(node.get());
        root->addChild(group.get());
    }
    const auto fragment = ViewFragment::make();
    fragment->scene(root.get());
    const auto view = makeViewNode();
    view->addFragment(fragment.get());
    auto& camera = *fragment->camera();
    camera.position({60, 50, 80});
    camera.fit(fragment->bounds(), 1.6);
    Renderer renderer;
    renderer.draw(*view, {1280, 800});
    for (auto _ : state) {
        camera.orbit(3, 1);
        benchmark::DoNotOptimize(renderer.draw(*view, {1280, 800}));
    }
    state.counters["pictures/s on 8 cores"] =
        benchmark::Counter(8.0 * double(state.iterations()), benchmark::Counter::kIsRate);
}

BENCHMARK(orbit)->Arg(10000)->Arg(1000000)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
