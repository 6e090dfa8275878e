/*
 * Measures how long a design with 1,000 comments takes to show them, and how long a colleague's
 * new comment takes to be announced. The benchmark passes a list of text commands to runProgram.
 * The commands defined here do the work and return their times through reportOf, and the benchmark
 * gets them back as measurements. FillComments has to come before the measured lines, because it
 * writes to whichever design is current. The page and the C++ code signal each other through the
 * document title alone.
 */
#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QTemporaryDir>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

using namespace Ks;

namespace {

// The limit for a single wait. A page that never gets ready ends in an error result instead of a
// hang.
constexpr int patience = 120'000;

/// Waits until the page has all 1,000 comments and has drawn the first screen of them.
constexpr char watch[] = R"((async () => {
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector(".heading h2")?.textContent.includes("1000"));
    await new Promise(requestAnimationFrame);
    document.title = "Comments shown";
})())";

/// The current design gets 1,000 comments, each with a camera, like the comments that users write.
TextCommandResult fill(const TextCommandParameters&) {
    LocalService& service = *LocalService::get();
    const HString design = ToHString(DocumentMgr::get()->currentDocument()->lineageId());
    // All comments are saved in one atomic step, and the status that the lambda returns becomes
    // the result of the command.
    return TextCommandResult(service.atomically([&] {
        Status status;
        // The loop ends at the first comment that can't be saved, so its status is the one
        // returned.
        for (int number = 1; number <= 1000 && status.isOk(); ++number) {
            Store::Comment comment{
                .itemId = design,
                .version = 1,
                .text = "The wall beside hole " + std::to_string(number) + " is too thin for this load.",
                .properties = R"({"camera": {"eye": [1.5, 2.5, 3.5], "target": [0, 0, 0], "up": [0, 0, 1],
                    "pivotPoint": [0, 0, 0], "pivotEnabled": false, "fieldOfView": 22.6, "projection": 1,
                    "extentsHeight": 90.5, "aspectRatio": 1.6}, "unit": "mm"})"};
            status = service.saveComment(comment);
        }
        return status;
    }));
}

// Searches by the address of the page, because the title changes during a measurement. Returns
// null until such a view exists.
QWebEngineView* commentsPage() {
    for (QWidget* widget : QApplication::allWidgets()) {
        auto* const view = qobject_cast<QWebEngineView*>(widget);
        if (view && view->url().path().endsWith("activity_feed_rel.html"))
            return view;
    }
    return nullptr;
}

// Returns the time from just before the command until isDone first holds. A command that fails
// passes on its own result, and a wait that runs out gives code 1.
TextCommandResult measure(const IString& line, const std::function<bool()>& isDone) {
    // The condition never holds, so this is a plain pause. Earlier work can settle before the
    // clock starts.
    waitFor([] { return false; }, 1000);
    QElapsedTimer clock;
    clock.start();
    if (const auto result = TextCommandMgr::get()->executeCommand(line); result.code != 0)
        return result;
    if (!waitFor(isDone, patience))
        return {1, L"Nothing came."};
    return {0, reportOf({double(clock.elapsed()), 0}).toStdWString()};
}

/// The first call opens the panel with a new page. Later ones measure the return from another design.
TextCommandResult show(const TextCommandParameters&) {
    // Null on the first call, which decides below which command is measured.
    QWebEngineView* page = commentsPage();
    if (page) {
        // The previous call left the title at "Comments shown". Without this reset, the condition
        // below would hold at once and the time would be far too short.
        page->page()->runJavaScript("document.title = 'Comments'");
        const auto away = TextCommandMgr::get()->executeCommand(L"Commands.Start CycleTabsForwardCommand");
        if (away.code != 0)
            return away;
    }
    bool isWatched = false;
    return measure(page ? L"Commands.Start CycleTabsBackwardCommand" : L"KuCommands.ShowActivityFeedCommand",
                   [&] {
                       // On the first call the view appears only after the command has run, so
                       // each check looks again until it is found.
                       page = page ? page : commentsPage();
                       // The exchange comes last, so the flag is set only once the title is right.
                       // From then on it is true, and the script is started just once.
                       if (page && page->title() == "Comments" && !std::exchange(isWatched, true))
                           page->page()->runJavaScript(watch);
                       return page && page->title() == "Comments shown";
                   });
}

TextCommandResult notice(const TextCommandParameters&) {
    // With the old notices gone, the first one that appears ends the measurement.
    OldNotificationCenter::get()->removeAll();
    return measure(L"Store.Colleague comment Long Hello",
                   [] { return !OldNotificationCenter::get()->isEmpty(); });
}

const TextCommandFunction commands[] = {
    {"Benchmark", "FillComments", "Give the current design 1,000 comments.", "", fill},
    {"Benchmark", "Comments", "Measure the first screen of the comments.", "", show},
    {"Benchmark", "CommentNotice", "Measure the time until a colleague's comment is announced.", "", notice}};

/// Limits for 1,000 comments: 300 ms to the first screen, and 1 s until a colleague's new comment is
/// announced.
void comments(benchmark::State& state, const QString& line) {
    const QTemporaryDir data;
    // The design saved as "Long" is created last, so it is the current one when the comments are
    // added. The other design gives the tab commands somewhere to go.
    const QStringList start{"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Other",
                            "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Long",
                            "Transcripting.WaitWithEvents 1",  "Benchmark.FillComments"};
    for (auto _ : state) {
        auto found = runProgram(data.path(), start + QStringList(5, line));
        if (found.empty())
            return state.SkipWithError("The program failed.");
        // Has to be read before the sort, which loses the order of the runs. The first run
        // includes making the page.
        state.counters["firstMs"] = found.front().milliseconds;
        std::ranges::sort(found, {}, &Measurement::milliseconds);
        // The median: of five sorted times, index 5 / 2 = 2 is the third. The benchmark library
        // expects seconds, hence the division.
        state.SetIterationTime(found[found.size() / 2].milliseconds / 1000);
    }
}
// One iteration is enough, since it already holds five measurements. Manual time leaves out
// starting the program and filling the design.
BENCHMARK_CAPTURE(comments, firstScreen, "Benchmark.Comments")
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();
BENCHMARK_CAPTURE(comments, notice, "Benchmark.CommentNotice")
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseManualTime();

}  // namespace
