#include "Benchmarks/MeasuredProgram.h"

#include <QtCore/QDir>
#include <QtCore/QElapsedTimer>
#include <QtCore/QTemporaryDir>

#include <benchmark/benchmark.h>
#include <embree3/rtcore.h>

#include <malloc.h>
#include <unistd.h>

#include <cmath>

// Each round of these benchmarks measures the whole program, and then the bare work: the least that has to be
// done, such as writing the same bytes. The limits compare the two. Besides, the window must never be frozen
// for more than 100 ms, and the program may need at most 800 MB.

namespace {

/// A wavy sheet of triangles.
class Sheet {
public:
    /// A sheet of 5.6 million triangles: 278 MB as an STL file, 100 MB as a design.
    static const Sheet& get() {
        static const Sheet sheet(1669);
        return sheet;
    }
    /// Makes a sheet with so many points along each side.
    explicit Sheet(std::uint32_t side) {
        for (std::uint32_t y = 0; y < side; ++y) {
            for (std::uint32_t x = 0; x < side; ++x) {
                points_.push_back(
                    {float(x), float(y), 40 * std::sin(float(x) / 70) * std::cos(float(y) / 90)});
                if (const std::uint32_t at = y * side + x; x > 0 && y > 0)
                    triangles_.insert(triangles_.end(),
                                      {{at, at - 1, at - side - 1}, {at, at - side - 1, at - side}});
            }
        }
        points_.emplace_back();  // Embree reads four numbers at each point, also at the last
        writeStl();
        runProgram(path("data"),
                   {"Document.Open " + path("Sheet.stl"), "Document.SaveAs " + path("Sheet.v3d")});
        ::sync();
    }
    QString path(const QString& name) const { return folder_.filePath(name); }

    /// The least work to show the file: reading its bytes and building a scene of the triangles.
    double millisecondsToShow(const QString& name, RTCSceneFlags kind) const {
        static const RTCDevice device = rtcNewDevice(nullptr);
        // The application begins without memory, so the bare work doesn't reuse that of earlier benchmarks.
        ::malloc_trim(0);
        QElapsedTimer clock;
        clock.start();
        const QByteArray bytes = contentOf(name);
        const RTCScene scene = rtcNewScene(device);
        rtcSetSceneFlags(scene, kind);
        const RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
        rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, points_.data(), 0,
                                   sizeof points_[0], points_.size() - 1);
        rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, triangles_.data(), 0,
                                   sizeof triangles_[0], triangles_.size());
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(scene, geometry);
        rtcCommitScene(scene);
        const auto taken = double(clock.elapsed());
        rtcReleaseGeometry(geometry);
        rtcReleaseScene(scene);
        return taken;
    }

    /// Writes a new copy each time and keeps it, as the program does with the versions of a design.
    double millisecondsToWrite(const QString& name) const {
        static int copies = 0;
        const QByteArray bytes = contentOf(name);
        // The program rests before its save, so the disk is calm here too.
        ::sync();
        QElapsedTimer clock;
        clock.start();
        QFile copy(path("copy" + QString::number(++copies)));
        if (bytes.isEmpty() || !copy.open(QFile::WriteOnly | QFile::Unbuffered) ||
            copy.write(bytes) != bytes.size() || ::fsync(copy.handle()) != 0)
            return 0;
        return double(clock.nsecsElapsed()) / 1e6;
    }

private:
    void writeStl() const {
        QFile file(path("Sheet.stl"));
        file.open(QFile::WriteOnly);
        const auto count = std::uint32_t(triangles_.size());
        file.write(QByteArray(80, ' ').append(reinterpret_cast<const char*>(&count), sizeof count));
        for (const auto& [a, b, c] : triangles_) {
            // A normal, three corners, and two unused bytes.
            const std::array<std::array<float, 3>, 5> record{{{}, points_[a], points_[b], points_[c], {}}};
            file.write(reinterpret_cast<const char*>(record.data()), 50);
        }
    }

    QByteArray contentOf(const QString& name) const {
        QFile file(path(name));
        return file.open(QFile::ReadOnly | QFile::Unbuffered) ? file.readAll() : QByteArray();
    }

    QTemporaryDir folder_;
    std::vector<std::array<float, 3>> points_;
    std::vector<std::array<std::uint32_t, 3>> triangles_;
};

void inThreeRounds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);
}

/// Saving takes so little time that single rounds differ by more than the limit allows.
void inManyRounds(benchmark::internal::Benchmark* benchmark) {
    inThreeRounds(benchmark);
    benchmark->Iterations(9);
}

/// Limit: the first picture of a design after at most 2 times the bare work, of an STL file 3 times.
void openingLarge(benchmark::State& state, const char* name) {
    const Sheet& sheet = Sheet::get();
    compare(state, {measured("Document.Open " + sheet.path(name))}, [&] {
        // The program uses the faster of the two kinds of scene, so the comparison does too.
        return std::min(sheet.millisecondsToShow(name, RTC_SCENE_FLAG_NONE),
                        sheet.millisecondsToShow(name, RTC_SCENE_FLAG_COMPACT));
    });
}
BENCHMARK_CAPTURE(openingLarge, design, "Sheet.v3d")->Apply(inThreeRounds);
BENCHMARK_CAPTURE(openingLarge, stl, "Sheet.stl")->Apply(inThreeRounds);

/// Limit: the new version is stored after at most 1.3 times writing and flushing the same bytes.
void saving100MB(benchmark::State& state) {
    const Sheet& sheet = Sheet::get();
    compare(state,
            {"Document.Open " + sheet.path("Sheet.stl"), "Dashboard.SaveCmd First Sheet", "Benchmark.Change",
             measured("Dashboard.SaveCmd Second"), "Benchmark.ExpectVersion 2"},
            [&] { return sheet.millisecondsToWrite("Sheet.v3d"); });
}
BENCHMARK(saving100MB)->Apply(inManyRounds);

void autoSaving100MB(benchmark::State& state) {
    const Sheet& sheet = Sheet::get();
    compare(state, {"Document.Open " + sheet.path("Sheet.v3d"), measured("Benchmark.AutoSave")},
            [&] { return sheet.millisecondsToWrite("Sheet.v3d"); });
}
BENCHMARK(autoSaving100MB)->Apply(inManyRounds);

/// Limit: opening and closing a design of 320,000 triangles a hundred times adds at most 50 MB.
void memoryOfClosedDesigns(benchmark::State& state) {
    const Sheet sheet(401);
    const QString open = "Document.Open " + sheet.path("Sheet.v3d");
    QStringList lines{measured(open), "Document.Close"};
    for (int i = 0; i < 100; ++i)
        lines << open << "Document.Close";
    lines << measured(open);
    for (auto _ : state) {
        const auto found = runProgram(sheet.path("data"), lines);
        if (found.size() != 2)
            return state.SkipWithError("the program failed");
        state.SetIterationTime(found.back().milliseconds / 1000);
        state.counters["addedMB"] = found.back().peakMegabytes - found.front().peakMegabytes;
    }
}
BENCHMARK(memoryOfClosedDesigns)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
