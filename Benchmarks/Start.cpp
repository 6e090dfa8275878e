#include "Benchmarks/BareProgram.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QProcess>
#include <QtCore/QTemporaryDir>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

int showBarePage() {
    QWebEngineView view;
    QObject::connect(&view, &QWebEngineView::loadFinished, qApp, &QCoreApplication::quit);
    view.setHtml("<h1>Home</h1>");
    view.show();
    return QApplication::exec();
}

namespace {

/// Seconds from the start of a program to its end.
double run(const QString& program, const QStringList& arguments) {
    QElapsedTimer timer;
    timer.start();
    QProcess::execute(QCoreApplication::applicationDirPath() + "/" + program, arguments);
    return double(timer.elapsed()) / 1000;
}

/// Promise: usable at most 1.5 times as late as a bare program that shows one web page. Both also end again.
void start(benchmark::State& state) {
    const QTemporaryDir data;
    const QStringList arguments{"-data", data.path(), "execute"};
    run("veltra", arguments);  // the first start makes the sample designs
    double own = 0, bare = 0;
    for (auto _ : state) {
        own += run("veltra", arguments);
        state.PauseTiming();
        bare += run("benchmarks", {barePageArgument});
        state.ResumeTiming();
    }
    state.counters["timesBareProgram"] = own / bare;
}
BENCHMARK(start)->Iterations(3)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
