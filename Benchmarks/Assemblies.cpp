#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Shapes.h"

#include <QtCore/QTemporaryDir>

#include <benchmark/benchmark.h>
#include <tbb/parallel_for.h>

#include <cmath>

using namespace Ks;

namespace {

StrongRef<Document> makeDesign() {
    AssetType* const type = AssetTypeMgr::get()->assetType(veltraAssetType);
    return DesignFile::makeNew(DocumentMgr::get()->documentType(type->defaultDocType()), type);
}

QString fileIn(const QTemporaryDir& folder, const QString& name) {
    return folder.filePath(name + ".v3d");
}

/// Makes and saves many parts at the same time, since each save waits until its file is on the disk.
std::vector<StrongRef<Document>> makeParts(const QTemporaryDir& folder, int count) {
    std::vector<StrongRef<Document>> parts(std::size_t(count), nullptr);
    tbb::parallel_for(0, count, [&](int i) {
        const auto part = makeDesign();
        auto* const root = Comp::rootComponentOf(part->activeAsset());
        part->activeAsset()
            ->create<Geometry::Body>(root, L"Body")
            ->mesh(Shapes::box({}, {1, 1, 1.0 + i % 7}));
        part->setDocumentNameSilently(L"Part " + std::to_wstring(i));
        part->path(fileIn(folder, "Part" + QString::number(i)).toStdWString());
        Status status;
        DesignFile::save(*DesignFile::pack(*part, part->path()), status);
        parts[std::size_t(i)] = part;
    });
    return parts;
}

/// Writes an assembly with this many components, each in a file of its own.
QString makeAssembly(const QTemporaryDir& folder, int components) {
    const auto assembly = makeDesign();
    Asset* const asset = assembly->activeAsset();
    auto* const root = Comp::rootComponentOf(asset);
    const int side = int(std::sqrt(components));
    int i = 0;
    for (const auto& part : makeParts(folder, components)) {
        if (!QFile::exists(toQString(part->path())))
            return {};
        // `ComponentAssetAdapter::insert` isn't used here, since it would compare the instance's name with
        // those of all other components.
        auto* const instance = asset->create<Comp::ComponentInstance>(root, part->displayName() + L":1");
        instance->xAssetLinkName(assembly->linkMgr()->addLink(part.get())->name());
        const int column = i % side, row = i / side;
        instance->transform(DrGeMatrix3d::translation({2.0 * column, 2.0 * row, 0}));
        ++i;
    }
    assembly->setDocumentNameSilently(L"Assembly");
    const QString file = fileIn(folder, "Assembly");
    Status status;
    return DesignFile::write(*assembly, file.toStdWString(), status) ? file : QString();
}

/// Limit: 10,000 components open in 10 s and close in 1 s, and 1,000 components in a tenth of that. Opening
/// and saving never keep the window from painting for more than 100 ms.
void assemblies(benchmark::State& state) {
    const QTemporaryDir folder;
    const QString assembly = makeAssembly(folder, int(state.range(0)));
    double closing = 0, openingFreeze = 0, savingFreeze = 0;
    for (auto _ : state) {
        const QTemporaryDir data;
        const auto found = runProgram(
            data.path(), {"Document.Open " + fileIn(folder, "Part0"), measured("Document.Open " + assembly),
                          measured("Document.SaveAs " + fileIn(folder, "Copy")), measured("Document.Close")});
        if (found.size() != 3)
            return state.SkipWithError("the program failed");
        state.SetIterationTime(found[0].milliseconds / 1000);
        openingFreeze = found[0].longestFreeze;
        savingFreeze = found[1].longestFreeze;
        closing = found[2].milliseconds;
    }
    state.counters["closingMs"] = closing;
    state.counters["openingFreeze"] = openingFreeze;
    state.counters["savingFreeze"] = savingFreeze;
}
BENCHMARK(assemblies)->Arg(1000)->Arg(10000)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
