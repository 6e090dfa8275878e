#include "Platform/Base/Files.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"

#include <benchmark/benchmark.h>

namespace {

/// A design file with this many instances of some components.
std::filesystem::path makeDesign(int instances) {
    const auto file = Ks::PathInfo::userDataDirectory() / "instances.v3d";
    Ks::Status status;
    auto* documents = Ks::DocumentMgr::get();
    Ks::Document* document = documents->create(Ks::AssetSDK::assetType(Ks::veltraAssetType), status, L"Many");
    auto* design = Ks::query<Ks::Comp::ComponentAssetAdapter>(document->activeAsset()->adapter());
    Ks::Comp::Component* component = nullptr;
    for (int i = 0; i < instances; ++i) {
        if (i % 20 == 0)
            component = design->newComponent(L"Part " + std::to_wstring(i / 20));
        design->insert(component, design->rootComponent(), DrGeMatrix3d());
    }
    document->saveAs(file.wstring(), status);
    document->close();
    return status.isOk() ? file : std::filesystem::path();
}

/// Promise: under half a second for 1,000 component instances, of which "reading" is the time for the bytes
/// alone.
void openingADesign(benchmark::State& state) {
    const auto file = makeDesign(int(state.range(0)));
    double reading = 0;
    for (auto _ : state) {
        state.PauseTiming();
        const auto start = std::chrono::steady_clock::now();
        benchmark::DoNotOptimize(Ks::FileUtil::readTextFile(file));
        reading +=
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
        state.ResumeTiming();
        Ks::Status status;
        Ks::Document* document = Ks::DocumentMgr::get()->open(file.wstring(), status);
        state.PauseTiming();
        if (!document)
            return state.SkipWithError(Ks::ToHString(status.toString()).c_str());
        document->close();
        state.ResumeTiming();
    }
    state.counters["reading ms"] = benchmark::Counter(reading, benchmark::Counter::kAvgIterations);
}
BENCHMARK(openingADesign)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
