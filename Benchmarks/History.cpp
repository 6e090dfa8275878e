#include "Benchmarks/MeasuredProgram.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QTemporaryDir>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>

#include <benchmark/benchmark.h>

using namespace Ks;

namespace {

constexpr int patience = 120'000;

/// Ends once the first screen of the whole list has been drawn.
constexpr char watch[] = R"(globalThis.watching ??= (async () => {
    do await new Promise(requestAnimationFrame);
    while (document.querySelector(".item")?.ariaSetSize != 1000);
    await new Promise(requestAnimationFrame);
    document.title = "History shown";
})())";

HString savedVersion() {
    return LinkedDesigns::savedVersion(*DocumentMgr::get()->currentDocument());
}

/// The current design gets 1,000 versions.
TextCommandResult fill(const TextCommandParameters&) {
    LocalService& service = *LocalService::get();
    const HString first = savedVersion();
    return TextCommandResult(service.atomically([&] {
        Status status;
        Store::Version created;
        for (int number = 2; number <= 1000 && status.isOk(); ++number) {
            status = service.addVersion({.itemId = Store::lineageOfVersion(first),
                                         .description = "Step " + std::to_string(number),
                                         .file = service.content(first),
                                         .shareFile = true,
                                         .thumbnail = service.thumbnail(first)},
                                        created);
        }
        return status;
    }));
}

QWebEngineView* historyPage() {
    for (QWidget* widget : QApplication::allWidgets()) {
        auto* const view = qobject_cast<QWebEngineView*>(widget);
        if (view && view->isVisible() && view->title().startsWith("History"))
            return view;
    }
    return nullptr;
}

TextCommandResult show(const TextCommandParameters& parameters) {
    const IString line =
        parameters[0] == L"panel"
            ? IString(L"Commands.Start ShowHistoryCmd")
            : L"Commands.Start HistoryCommand datasets " +
                  Strings::quote(LR"(string::[{"versionUrn": ")" + ToIString(savedVersion()) + L"\"}]");
    waitFor([] { return false; }, 1000);
    QElapsedTimer clock;
    clock.start();
    TextCommandMgr::get()->executeCommand(line);
    QWebEngineView* page = nullptr;
    if (waitFor([&] { return (page = historyPage()) != nullptr; }, patience))
        page->page()->runJavaScript(watch);
    if (!page || !waitFor([&] { return page->title() == "History shown"; }, patience))
        return {1, L"The history did not come."};
    const double milliseconds = double(clock.elapsed());
    page->page()->runJavaScript(
        "watching = undefined; document.title = 'History'; dispatchEvent(new KeyboardEvent('keydown', {key: "
        "'Escape'}))");
    if (!waitFor([] { return !historyPage(); }, patience))
        return {1, L"The history did not close."};
    return {0, reportOf({milliseconds, 0}).toStdWString()};
}

const TextCommandFunction commands[] = {
    {"Benchmark", "FillHistory", "Give the current design 1,000 versions.", "", fill},
    {"Benchmark", "History", "Measure the history as a \"panel\" or a \"dialog\".", "%s", show}};

/// Limit: 300 ms from the command to the first screen of 1,000 versions.
void history(benchmark::State& state, const QString& place) {
    const QTemporaryDir data;
    const QStringList start{"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Long",
                            "Benchmark.FillHistory"};
    for (auto _ : state) {
        auto found = runProgram(data.path(), start + QStringList(5, "Benchmark.History " + place));
        if (found.empty())
            return state.SkipWithError("The program failed.");
        state.counters["firstMs"] = found.front().milliseconds;
        std::ranges::sort(found, {}, &Measurement::milliseconds);
        state.SetIterationTime(found[found.size() / 2].milliseconds / 1000);
    }
}
BENCHMARK_CAPTURE(history, panel, "panel")->Iterations(1)->Unit(benchmark::kMillisecond)->UseManualTime();
BENCHMARK_CAPTURE(history, dialog, "dialog")->Iterations(1)->Unit(benchmark::kMillisecond)->UseManualTime();

}  // namespace
