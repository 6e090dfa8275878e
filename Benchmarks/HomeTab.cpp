/*
 * Measures the home tab with a long list: the time to its first rows, and the longest frame while
 * it scrolls. One run of the program fills the data folder, and a second run on the same folder
 * measures five times. The command in that run starts a script in the home page, waits for its
 * result in the title, and then resets the title. The benchmark reports the median of each of the
 * two values.
 */
#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QTemporaryDir>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

using namespace Ks;

namespace {

// The limit for each wait, first for the home tab and then for the result of the script.
constexpr int patience = 120'000;

/// 10,000 files in the first project, 1,000 of them recently used.
Status addFiles() {
    LocalService& service = *LocalService::get();
    // One object serves for all files, since only the name differs between them.
    Store::NewVersion version;
    version.folderId = service.projects(service.hubs().at(0).id).at(0).rootFolderId;
    version.extension = "v3d";
    version.shareFile = true;
    version.file = PathInfo::userDataDirectory() / "design";
    // The file has to exist before the first version refers to it. A failure here also keeps the
    // loop from starting.
    Status status = FileUtil::writeFile(version.file, "content");
    // Stops after the first failure, since the status collects the results of all steps.
    for (int i = 0; i < 10'000 && status.isOk(); ++i) {
        version.name = "Design " + std::to_string(i);
        Store::Version created;
        status += service.addVersion(version, created);
        // Design 0 to Design 999 become the recent files, which gives the 1,000 entries that the
        // script waits for.
        if (i < 1000)
            status += service.addRecent(created.itemId);
    }
    return status;
}

/// Adds the files in one transaction, since a transaction for each file would take minutes.
TextCommandResult fill(const TextCommandParameters&) {
    return TextCommandResult(LocalService::get()->atomically(addFiles));
}

/// Measures the time from the click on the long list until its first rows are painted, then the longest frame
/// while the list is scrolled. The measurement begins at another list, so that the long one has to be loaded.
constexpr char journey[] = R"((async (isFolder) => {
    const frame = () => new Promise(requestAnimationFrame);
    const find = (selector, text) => [...document.querySelectorAll(selector)].find((e) => e.textContent.includes(text));
    const until = async (look) => { while (!look()) await frame(); return look(); };
    const rest = () => new Promise((resolve) => setTimeout(resolve, 1000));
    const go = async (pivot, item) => {
        (await until(() => document.getElementById(pivot))).click();
        return until(() => find(".item", item));
    };
    await go("Samples", "Bracket");
    const project = isFolder && (await go("Projects", "My First Project"));
    await rest();
    const start = performance.now();
    if (project) project.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
    else document.getElementById("Recents").click();
    await until(() => find(".item", "Design "));
    await frame();
    const shown = performance.now() - start;

    await until(() => find(".item", "Design ").ariaSetSize >= (isFolder ? 10000 : 1000));
    await rest();
    let longest = 0;
    for (let step = 0, last = await frame(); step < 200; ++step) {
        document.querySelector(".collection").scrollTop += 60;
        const now = await frame();
        [longest, last] = [Math.max(longest, now - last), now];
    }
    if (project) await go("Projects", "My First Project");
    document.title = `done ${shown} ${longest}`;
})(%1))";

// Runs the journey once. The parameter "folder" selects the long folder, and any other word
// selects the recent files.
TextCommandResult showList(const TextCommandParameters& parameters) {
    QWebEngineView* home = nullptr;
    const auto findHome = [&] {
        for (QWidget* widget : QApplication::allWidgets()) {
            // The title has to match exactly, so a page that still shows a result is not taken for
            // one that is ready.
            if (auto* view = qobject_cast<QWebEngineView*>(widget); view && view->title() == "Home")
                home = view;
        }
        return home != nullptr;
    };
    if (!waitFor(findHome, patience))
        return {1, L"There is no home tab."};
    // Puts true or false in the place of %1 at the end of the script, where it becomes the
    // argument isFolder.
    home->page()->runJavaScript(QString(journey).arg(parameters[0] == L"folder" ? "true" : "false"));
    if (!waitFor([&] { return home->title().startsWith("done"); }, patience))
        return {1, L"The list did not come."};
    // A title such as "done 120.5 17.2" gives three words: the mark, the time to the first rows,
    // and the longest frame, both in milliseconds.
    const QStringList words = home->title().split(' ');
    // Without this, the next of the five runs would find no page titled "Home".
    home->page()->runJavaScript("document.title = 'Home'");
    return {0, reportOf({words[1].toDouble(), words[2].toDouble()}).toStdWString()};
}

const TextCommandFunction commands[] = {
    {"Benchmark", "FillProject", "Make a long folder and a long list of recent files.", "", fill},
    {"Benchmark", "HomeTabList", "Measure the home tab with \"recents\" or the \"folder\".", "%s", showList}};

/// Limit: 300 ms from the click to the first screen, and no stutter while it scrolls.
void homeTabList(benchmark::State& state, const QString& list) {
    // Static, so that both variants below share one folder and the slow filling happens once.
    static const QTemporaryDir data;
    // Run for its effect on the folder. It comes after data, whose path it needs.
    static const auto filled = runProgram(data.path(), {"Benchmark.FillProject"});
    for (auto _ : state) {
        // No commands to prepare are needed here, because the files are already in the folder.
        auto found = runProgram(data.path(), QStringList(5, "Benchmark.HomeTabList " + list));
        if (found.empty())
            return state.SkipWithError("The program failed.");
        std::ranges::sort(found, {}, &Measurement::milliseconds);
        state.SetIterationTime(found[found.size() / 2].milliseconds / 1000);
        // Sorted again by the other value, so the two medians may come from different runs. One
        // run with a bad stutter changes neither much.
        std::ranges::sort(found, {}, &Measurement::longestFreeze);
        state.counters["longestFrameMs"] = found[found.size() / 2].longestFreeze;
    }
}
// The five runs are inside one iteration. Manual time counts just what the page measured, not the
// start of the program.
BENCHMARK_CAPTURE(homeTabList, recents, "recents")
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();
BENCHMARK_CAPTURE(homeTabList, folder, "folder")
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

}  // namespace
