#include "Platform/Scene/Renderer.h"
#include "Tests/Support/Solids.h"

#include <QtGui/QPainter>

#include <benchmark/benchmark.h>

using namespace Ks;
using namespace Ks::Scene;

namespace {

/// Limit: at least 60 pictures a second on 8 cores while a design is turned. Four viewports that move
/// together may take twice as long.
void orbit(benchmark::State& state) {
    const int triangles = int(state.range(0));
    const auto root = makeRef<GroupNode>();
    // Rings inside each other, so that the pictures contain many small triangles, and some hide others.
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
    QImage window(size, QImage::Format_RGB32);
    for (auto _ : state) {
        camera->orbit(3, 1);
        for (auto& [fragment, view, renderer] : canvases)
            QPainter(&window).drawImage(0, 0, renderer.draw(*view, size));
    }
    state.counters["pictures/s"] =
        benchmark::Counter(double(state.iterations()), benchmark::Counter::kIsRate);
}

BENCHMARK(orbit)
    ->ArgNames({"triangles", "viewports"})
    ->Args({10000, 1})
    ->Args({1000000, 1})
    ->Args({1000000, 4})
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}  // namespace
