/*
 * Compares opening a design of 1,000 instances with merely reading the bytes of the same file.
 * Both benchmarks get the file from bigDesign, which builds and writes it on the first call and
 * afterwards just returns its path.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Shapes.h"

#include <benchmark/benchmark.h>

using namespace Ks;

namespace {

/// A design with 1,000 component instances: 100 parts, each in ten places.
const std::filesystem::path& bigDesign() {
    // Static, so the file stays until the program ends and both benchmarks can use it.
    static const TemporaryFile file(".v3d");
    // The initializer of a static variable runs once, so later calls skip the building.
    static const bool isWritten = [] {
        AssetType* type = AssetTypeMgr::get()->assetType(veltraAssetType);
        const auto document =
            DesignFile::makeNew(DocumentMgr::get()->documentType(type->defaultDocType()), type);
        const auto* adapter = query<Comp::ComponentAssetAdapter>(document->activeAsset()->adapter());
        for (int part = 0; part < 100; ++part) {
            auto* component = adapter->newComponent(L"Part " + std::to_wstring(part));
            // The first argument runs from 1 to 100, so no two parts have the same mesh.
            document->activeAsset()
                ->create<Geometry::Body>(component, L"Body")
                ->mesh(Shapes::cylinder(1 + part, 5));
            // The same component is inserted ten times, in a row of its own: place 7 of part 3 is
            // moved by (7, 3, 0).
            for (int place = 0; place < 10; ++place)
                adapter->insert(component, adapter->rootComponent(),
                                DrGeMatrix3d::translation({double(place), double(part), 0}));
        }
        Status status;
        return DesignFile::write(*document, ToIString(file.path()), status);
    }();
    benchmark::DoNotOptimize(isWritten);
    return file.path();
}

/// Limit: under half a second. Compare with the next benchmark, which only reads the bytes.
void openingAThousandInstances(benchmark::State& state) {
    // Fetched before the loop, so that building the design isn't timed.
    const IString path = ToIString(bigDesign());
    for (auto _ : state) {
        Status status;
        Document* document = DocumentMgr::get()->open(path, true, true, status);
        // Closing the document is not part of the limit, so the clock stands still until it is
        // done.
        state.PauseTiming();
        if (!document)
            return state.SkipWithError(ToHString(status.toString()).c_str());
        document->close();
        state.ResumeTiming();
    }
}
BENCHMARK(openingAThousandInstances)->Unit(benchmark::kMillisecond);

void readingItsBytes(benchmark::State& state) {
    for (auto _ : state) {
        if (!FileUtil::readTextFile(bigDesign()))
            return state.SkipWithError("the design is missing");
    }
}
BENCHMARK(readingItsBytes)->Unit(benchmark::kMillisecond);

}  // namespace
