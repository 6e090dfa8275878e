/*
 * Measures how fast the data panel shows a folder of 10,000 designs. The benchmark has the project
 * filled and the dashboard opened, then runs the same command five times in one program. That
 * command finds the panel by its title and starts a script in the page, which does the clicking
 * and the timing. The script hands its result back through the title, so the title has to be
 * restored before the next run.
 */
#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"

#include <QtCore/QTemporaryDir>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

using namespace Ks;

namespace {

/// Goes to the list of projects, opens the project with 10,000 designs, and writes the time into the title.
constexpr char journey[] = R"((async () => {
    const shown = async (selector, text) => {
        for (;;) {
            const found = [...document.querySelectorAll(selector)].find((each) => each.textContent.includes(text));
            await new Promise(requestAnimationFrame);
            if (found) return found;
        }
    };
    const rest = () => new Promise((resolve) => setTimeout(resolve, 1000));
    await shown(".item", "");
    await rest();
    (await shown("#path button", "All Projects")).click();
    await rest();
    const project = await shown(".item", "My First Project");
    const start = performance.now();
    project.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
    await shown(".item", "Design ");
    const time = performance.now() - start;
    while ((await shown(".item", "Design ")).ariaSetSize < 10000);
    document.title = `done ${time}`;
})())";

// Waits for a web view whose title begins with this text, and returns null if none comes in time.
QWebEngineView* panelTitled(const QString& start) {
    QWebEngineView* found = nullptr;
    const auto look = [&] {
        for (QWidget* widget : QApplication::allWidgets()) {
            if (auto* view = qobject_cast<QWebEngineView*>(widget); view && view->title().startsWith(start))
                found = view;
        }
        return found != nullptr;
    };
    // The result can be ignored, because found stays null when the time runs out.
    waitFor(look, 120'000);
    return found;
}

const TextCommandFunction showFolder("Benchmark", "DataPanelFolder",
                                     "Measure the data panel with the long folder.", "",
                                     [](const TextCommandParameters&) -> TextCommandResult {
                                         QWebEngineView* const panel = panelTitled("Data panel");
                                         if (panel)
                                             panel->page()->runJavaScript(journey);
                                         // The script puts "done" into the title as its last step,
                                         // so the second search waits for the whole journey to
                                         // end.
                                         if (!panel || !panelTitled("done"))
                                             return {1, L"The list did not come."};
                                         // Takes all that follows the first space: "done 123.4"
                                         // gives 123.4.
                                         const double milliseconds =
                                             panel->title().section(' ', 1).toDouble();
                                         // The next run searches for "Data panel" again, and must
                                         // not take the old "done" for its own result.
                                         panel->page()->runJavaScript("document.title = 'Data panel'");
                                         return {0, reportOf({milliseconds, 0}).toStdWString()};
                                     });

/// Limit: 300 ms from the click on a folder of 10,000 files to its first screen.
void dataPanelFolder(benchmark::State& state) {
    const QTemporaryDir data;
    // The project is filled before the dashboard opens.
    const QStringList start{"Benchmark.FillProject", "Document.Create VeltraAssetType",
                            "Commands.Start DashboardModeOpenCommand"};
    for (auto _ : state) {
        auto found = runProgram(data.path(), start + QStringList(5, "Benchmark.DataPanelFolder"));
        if (found.empty())
            return state.SkipWithError("The program failed.");
        std::ranges::sort(found, {}, &Measurement::milliseconds);
        // The median of the five runs, converted to seconds. A single slow run doesn't move it,
        // but shows up in longestMs.
        state.SetIterationTime(found[found.size() / 2].milliseconds / 1000);
        // The times are sorted in ascending order, so the last is the longest.
        state.counters["longestMs"] = found.back().milliseconds;
    }
}
BENCHMARK(dataPanelFolder)->Iterations(1)->Unit(benchmark::kMillisecond)->UseManualTime();

}  // namespace
