/*
 * Measures Job Status with 1,000 finished jobs: how long the window takes to appear, and how much
 * processor time the idle program uses before and after. A single command does all of this and
 * returns three lines. The benchmark reads them by position, so their order must stay the same on
 * both sides.
 */
#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Session/JobManager.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QEventLoop>
#include <QtCore/QTemporaryDir>
#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QTreeWidget>

#include <benchmark/benchmark.h>

using namespace Ks;

namespace {

/// The processor time of this thread while nothing happens, in milliseconds a second.
double restingTime(int seconds) {
    // The loop keeps handling events, so timers and repaints that go on in an idle program are
    // counted.
    QEventLoop loop;
    QTimer::singleShot(seconds * 1000, &loop, &QEventLoop::quit);
    const double before = processorTime(CLOCK_THREAD_CPUTIME_ID);
    loop.exec();
    // Divided by the length of the rest: 6 ms of work in 3 seconds gives 2.
    return (processorTime(CLOCK_THREAD_CPUTIME_ID) - before) / seconds;
}

TextCommandResult openJobs(const TextCommandParameters&) {
    using JobManager::Job;
    for (int i = 0; i < 1000; ++i) {
        const JSONNode job(R"({"suppressUI": true})");
        job["name"] = "File " + std::to_string(i) + ".step";
        // Every tenth job has failed, which makes 100 failed and 900 complete. None is still
        // running, so the window should have nothing to update.
        job["status"] = i % 10 ? "complete" : "failed";
        JobManager::Manager::get()->add(std::make_shared<Job>(Job::upload, std::to_string(i), job));
    }
    // The result is dropped. This rest lets the work caused by adding the jobs die down before the
    // idle time is taken.
    restingTime(5);
    const double closed = restingTime(3);
    QElapsedTimer clock;
    clock.start();
    TextCommandMgr::get()->executeCommand(L"Commands.Start ShowJobManagerDlgCmd");
    QTreeWidget* list = nullptr;
    const auto isShown = [&list] {
        for (const QWidget* window : QApplication::topLevelWidgets())
            list = list ? list : window->findChild<QTreeWidget*>("uploadsTable");
        return list && list->isVisible() && list->topLevelItemCount() == 1000;
    };
    if (!waitFor(isShown, 10'000))
        return {1, L"The jobs did not come."};
    // Renders the window into a picture, so the time includes painting and not just filling the
    // table.
    list->window()->grab();
    const double milliseconds = double(clock.elapsed());
    // Another rest without a result, so that opening the window doesn't count as idle time.
    restingTime(1);
    return {0, (reportOf({milliseconds}) + "\n" + reportOf({closed}) + "\n" + reportOf({restingTime(3)}))
                   .toStdWString()};
}

const TextCommandFunction jobsText{"Benchmark", "Jobs", "Measure Job Status with 1,000 jobs.", "", openJobs};

/// Limit: 1,000 finished jobs are on the screen in 200 ms, and the window then uses no processor time.
void showing1000Jobs(benchmark::State& state) {
    const QTemporaryDir data;
    for (auto _ : state) {
        const auto found = runProgram(data.path(), {"Benchmark.Jobs"});
        // The command returns three lines when it succeeds, so fewer mean that it failed.
        if (found.size() < 3)
            return state.SkipWithError("The program failed.");
        state.SetIterationTime(found[0].milliseconds / 1000);
        state.counters["idleMsPerSecondClosed"] = found[1].milliseconds;
        state.counters["idleMsPerSecondOpen"] = found[2].milliseconds;
    }
}
BENCHMARK(showing1000Jobs)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
