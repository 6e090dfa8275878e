#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Cloud/TransferDialogs.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QEventLoop>
#include <QtCore/QFile>
#include <QtCore/QTemporaryDir>
#include <QtCore/QTimer>

#include <benchmark/benchmark.h>

using namespace Ks;
using CloudService::CloudFileStore;

namespace {

std::vector<std::string> makeFiles(const QTemporaryDir& folder, int count) {
    std::vector<std::string> files;
    for (int i = 0; i < count; ++i) {
        QFile file(folder.filePath(QString("File %1.txt").arg(i)));
        if (file.open(QFile::WriteOnly))
            file.write(QByteArray::number(i));
        files.push_back(file.fileName().toStdString());
    }
    return files;
}

Status import(const std::string& sources, const char* type) {
    const auto& service = *LocalService::get();
    const auto request = std::make_shared<JSONNode>();
    (*request)["type"] = type;
    (*request)["parentFolder"] = service.projects(service.hubs().at(0).id).at(0).rootFolderId;
    Status status;
    CloudFileStore::get()->importDocument(sources, request, status);
    return status;
}

/// Queues as many files as the parameter says, and measures the first seconds of their import: files a
/// second, how much of the time the user-interface thread is busy, and the processor time for each file. Then
/// measures how long that thread is busy in a second in which the program shows the unfinished uploads at its
/// exit.
TextCommandResult importMany(const TextCommandParameters& parameters) {
    constexpr int untilCalm = 3000, start = 1000, milliseconds = 20'000;
    auto& store = *CloudFileStore::get();
    const QTemporaryDir folder;
    store.stopUploadThreads();
    for (const std::string& file : makeFiles(folder, parameters.parameterAsInt(0))) {
        if (const Status status = import(file, CloudService::ImportType::part); status.isError())
            return TextCommandResult(status);
    }
    waitFor([] { return false; }, untilCalm);
    store.startUploadThreads();
    waitFor([] { return false; }, start);
    const int before = storedFiles();
    const double ownBefore = processorTime(CLOCK_THREAD_CPUTIME_ID),
                 allBefore = processorTime(CLOCK_PROCESS_CPUTIME_ID);
    QElapsedTimer clock;
    clock.start();
    // Not `waitFor`, since it asks a thousand times a second, which costs more than the work to be measured.
    QEventLoop loop;
    QTimer asks;
    asks.callOnTimeout(&loop, [&] {
        if (clock.elapsed() >= milliseconds || store.numQueuedFiles() == 0)
            loop.quit();
    });
    asks.start(50);
    loop.exec();
    const double time = double(clock.elapsed());
    const double own = processorTime(CLOCK_THREAD_CPUTIME_ID) - ownBefore,
                 all = processorTime(CLOCK_PROCESS_CPUTIME_ID) - allBefore;
    const int arrived = storedFiles() - before;
    const auto jobs = store.getRunningUploadJobs();
    std::vector<IString> names;
    for (const auto& job : jobs)
        names.push_back(job->displayName());
    const Ku::UploadJobListDialog unfinished(names, nullptr);
    const double ownBeforeList = processorTime(CLOCK_THREAD_CPUTIME_ID);
    waitFor([] { return false; }, 1000);
    const double list = processorTime(CLOCK_THREAD_CPUTIME_ID) - ownBeforeList;
    // Cancelled, since the program waits for its uploads when it ends.
    for (const auto& job : jobs)
        job->onCancel();
    if (arrived <= 0)
        return {1, L"No file has arrived."};
    return {0, (reportOf({1000 * arrived / time}) + "\n" + reportOf({100 * own / time}) + "\n" +
                reportOf({all / arrived}) + "\n" + reportOf({list}))
                   .toStdWString()};
}

/// Imports the given number of files, makes small changes in the service meanwhile, and measures the slowest.
TextCommandResult changeMeanwhile(const TextCommandParameters& parameters) {
    auto& service = *LocalService::get();
    const auto sample = service.search(service.hubs().at(0).id, "").at(0);
    const QTemporaryDir folder;
    const int count = parameters.parameterAsInt(0), before = storedFiles();
    std::string sources;
    for (const std::string& file : makeFiles(folder, count))
        sources += (sources.empty() ? "" : ";") + file;
    if (const Status status = import(sources, CloudService::ImportType::assembly); status.isError())
        return TextCommandResult(status);
    double longest = 0;
    Status changes;
    const auto hasArrived = [&] {
        QElapsedTimer clock;
        clock.start();
        changes += service.addRecent(sample.id);
        longest = std::max(longest, double(clock.nsecsElapsed()) / 1e6);
        return CloudFileStore::get()->numQueuedFiles() == 0;
    };
    if (!waitFor(hasArrived, 600'000) || changes.isError() || storedFiles() < before + count)
        return {1, L"The files have not arrived."};
    return {0, reportOf({longest}).toStdWString()};
}

const TextCommandFunction commands[] = {
    {"Benchmark", "ImportMany", "Measure the import of so many files.", "%d", importMany},
    {"Benchmark", "ChangeMeanwhile", "Measure changes during an import of so many files.", "%d",
     changeMeanwhile}};

/// What the window shows during the import, and the text commands that open it. The home tab begins with the
/// recent files; the others show the folder into which the files are imported.
const std::pair<const char*, QStringList> pages[] = {
    {"recent files", {}},
    {"home tab",
     {"Test.Page veltra-home-tab \"When I click '#Projects'; And I double-click 'My First Project'\""}},
    {"data panel", {"Test.Page data-panel \"When I double-click 'My First Project'\""}}};

/// Limit: the same rate for any number of waiting files, and the user-interface thread is busy for at most
/// 20 % of the time, also while a page shows the folder. The list at exit keeps that thread busy for at most
/// 500 ms a second.
void importsWaiting(benchmark::State& state) {
    const auto& [page, lines] = pages[state.range(1)];
    state.SetLabel(page);
    for (auto _ : state) {
        const QTemporaryDir data;
        const auto found = runProgram(
            data.path(), lines + QStringList("Benchmark.ImportMany " + QString::number(state.range())));
        if (found.size() != 4)
            return state.SkipWithError("The program failed.");
        state.SetIterationTime(1 / found[0].milliseconds);
        state.counters["aSecond"] = found[0].milliseconds;
        state.counters["windowPercent"] = found[1].milliseconds;
        state.counters["processorMsEach"] = found[2].milliseconds;
        state.counters["exitListMs"] = found[3].milliseconds;
    }
}
BENCHMARK(importsWaiting)
    ->ArgsProduct({{1000, 10000}, benchmark::CreateDenseRange(0, std::ssize(pages) - 1, 1)})
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// Limit: 100 ms for a change while 1,000 files arrive as one import. The time grows with the number of
/// files, since all of them are listed in one transaction.
void changeDuringAnImport(benchmark::State& state) {
    for (auto _ : state) {
        const QTemporaryDir data;
        const auto found =
            runProgram(data.path(), {"Benchmark.ChangeMeanwhile " + QString::number(state.range())});
        if (found.size() != 1)
            return state.SkipWithError("The program failed.");
        state.SetIterationTime(found[0].milliseconds / 1000);
    }
}
BENCHMARK(changeDuringAnImport)
    ->Arg(1000)
    ->Arg(10000)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
