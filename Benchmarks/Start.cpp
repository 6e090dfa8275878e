#include "Benchmarks/BareProgram.h"

#include <QtCore/QDir>
#include <QtCore/QElapsedTimer>
#include <QtCore/QProcess>
#include <QtCore/QTemporaryDir>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

static constexpr char stayArgument[] = "stay";

int showBarePage() {
    QWebEngineView view;
    if (!QCoreApplication::arguments().contains(stayArgument))
        QObject::connect(&view, &QWebEngineView::loadFinished, qApp, &QCoreApplication::quit);
    view.setHtml("<h1>Home</h1>");
    view.show();
    return QApplication::exec();
}

namespace {

/// Seconds from the start of a program to its end, or 0 if it fails.
double run(const QString& program, const QStringList& arguments) {
    QElapsedTimer timer;
    timer.start();
    const int exitCode = QProcess::execute(QCoreApplication::applicationDirPath() + "/" + program, arguments);
    return exitCode == 0 ? double(timer.elapsed()) / 1000 : 0;
}

/// Limit: from start to end at most 1.25 times the time of a bare program that shows one web page.
void start(benchmark::State& state) {
    const QTemporaryDir data;
    const QStringList arguments{"-data", data.path(), "execute"};
    run("veltra", arguments);  // the first start makes the sample designs
    double own = 0, bare = 0;
    for (auto _ : state) {
        const double ownSeconds = run("veltra", arguments);
        state.PauseTiming();
        const double bareSeconds = run("benchmarks", {barePageArgument});
        state.ResumeTiming();
        if (ownSeconds == 0 || bareSeconds == 0)
            return state.SkipWithError("a program failed");
        own += ownSeconds;
        bare += bareSeconds;
    }
    state.counters["timesBareProgram"] = own / bare;
}
BENCHMARK(start)->Iterations(3)->Unit(benchmark::kMillisecond)->UseRealTime();

/// The megabytes of a process and all its children. Shared memory counts once.
double memoryOf(qint64 process) {
    const QString folder = QString("/proc/%1/").arg(process);
    QFile sums(folder + "smaps_rollup");
    double memory = 0;
    if (sums.open(QFile::ReadOnly)) {
        for (const QByteArray& line : sums.readAll().split('\n')) {
            if (line.startsWith("Pss:"))
                memory += line.mid(4).trimmed().split(' ').front().toDouble() / 1024;
        }
    }
    for (const QString& task : QDir(folder + "task").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        QFile children(folder + "task/" + task + "/children");
        if (!children.open(QFile::ReadOnly))
            continue;
        for (const QByteArray& child : children.readAll().split(' ')) {
            if (child.toLongLong() > 0)
                memory += memoryOf(child.toLongLong());
        }
    }
    return memory;
}

/// The memory of a program that runs but no longer does anything, or 0 if it ends before.
double restingMemory(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.start(QCoreApplication::applicationDirPath() + "/" + program, arguments);
    double memory = 0;
    for (int unchanged = 0, seconds = 0; unchanged < 5 && seconds < 120; ++seconds) {
        if (process.waitForFinished(1000))
            return 0;
        const double now = memoryOf(process.processId());
        unchanged = now > 0 && std::abs(now - memory) < 2 ? unchanged + 1 : 0;
        memory = now;
    }
    process.kill();
    process.waitForFinished();
    return memory;
}

/// Limit: with one design open, at most 100 MB more than a bare program that shows one web page.
void memoryAtRest(benchmark::State& state) {
    const QTemporaryDir data;
    // The program runs until the slow upload has ended, so there is time to measure its memory.
    const QStringList arguments{"-data",
                                data.path(),
                                "execute",
                                "Store.Answers slow 60000 upload",
                                "Document.Create VeltraAssetType",
                                "Dashboard.SaveCmd First Part"};
    double own = 0;
    for (auto _ : state)
        own = restingMemory("veltra", arguments);
    const double bare = restingMemory("benchmarks", {barePageArgument, stayArgument});
    if (own == 0 || bare == 0)
        return state.SkipWithError("a program failed");
    state.counters["MB"] = own;
    state.counters["MBMoreThanBareProgram"] = own - bare;
}
BENCHMARK(memoryAtRest)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
