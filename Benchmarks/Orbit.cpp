#include "Platform/Scene/Renderer.h"
#include "Tests/Support/Solids.h"

#include <benchmark/benchmark.h>

using namespace Ks;
using namespace Ks::Scene;

namespace {

/// The view follows the hand: pictures of a design while it is turned. The time of all threads together
/// counts, since a picture has 8 × 16 ms of that on 8 cores. Four viewports in step may take twice as long.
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
    struct Canvas {
        StrongRef<ViewFragment> fragment = ViewFragment::make();
        StrongRef<ViewNode> view = makeViewNode();
        Renderer renderer;
    };
    std::vector<Canvas> canvases(std::size_t(state.range(1)));
    const QSize size = canvases.size() == 1 ? QSize(1280, 800) : QSize(640, 400);
    const auto camera = Camera::make();
    camera->position({60, 50, 80});
    camera->fit(root->bounds(), 1.6);
    for (auto& [fragment, view, renderer] : canvases) {
        fragment->scene(root.get());
        fragment->camera(camera.get());
        view->addFragment(fragment.get());
        renderer.draw(*view, size);
    }
    for (auto _ : state) {
        camera->orbit(3, 1);
        for (auto& [fragment, view, renderer] : canvases)
            benchmark::DoNotOptimize(renderer.draw(*view, size));
    }
    state.counters["pictures/s on 8 cores"] =
        benchmark::Counter(8.0 * double(state.iterations()), benchmark::Counter::kIsRate);
}

BENCHMARK(orbit)
    ->ArgNames({"triangles", "viewports"})
    ->Args({10000, 1})
    ->Args({1000000, 1})
    ->Args({1000000, 4})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime();

}  // namespace
