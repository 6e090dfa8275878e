/*
 * Measures three basic costs of the framework: loading the core add-ins, running a text command
 * from its line, and firing an event to many subscribers. The handlers do next to nothing, so the
 * times are those of the framework itself.
 */
#include "Platform/Base/AddIn.h"
#include "Platform/Base/Event.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/TextCommand.h"

#include <benchmark/benchmark.h>

namespace {

/// Limit: under 50 ms to create all commands and text commands.
void loadingTheAddIn(benchmark::State& state) {
    for (auto _ : state) {
        Ks::Status status = Ks::AddInMgr::get()->loadAddIns(Ks::PathInfo::coreAddInDirectory());
        if (status.isError())
            state.SkipWithError(Ks::ToHString(status.toString()).c_str());
    }
}
// A single iteration measures the first load, with no repeated loads averaged in.
BENCHMARK(loadingTheAddIn)->Iterations(1)->Unit(benchmark::kMillisecond);

/// Limit: under 20 µs from the line to the result.
void textCommandThatDoesNothing(benchmark::State& state) {
    // Has to outlive the loop, which runs the command by its name.
    const Ks::TextCommandFunction nothing{
        "Benchmark", "Nothing", "", "<first> <second> /flag",
        [](const Ks::TextCommandParameters&) { return Ks::TextCommandResult(); }};
    for (auto _ : state) {
        // The line fills the whole syntax: the quotes make "two three" a single value, the second.
        const auto result =
            Ks::TextCommandMgr::get()->executeCommand(L"Benchmark.Nothing one \"two three\" /flag");
        if (result.code != 0)
            return state.SkipWithError(Ks::ToHString(result.message).c_str());
    }
}
BENCHMARK(textCommandThatDoesNothing)->Unit(benchmark::kMicrosecond);

// A subscriber with the least work: it counts its calls.
struct Site : Ks::EventSite {
    virtual void happened(Ks::Event&) { ++count; }
    int count = 0;
};

struct Source : Ks::EventSource<Site> {
    void fireHappened(Ks::Event& event) { fire(&Site::happened, event); }
};

/// Limit: under 10 µs.
void eventToHundredSites(benchmark::State& state) {
    Source source;
    // Created at full size before subscribing. The source is given pointers to the elements, so
    // the vector must not grow afterwards.
    std::vector<Site> sites(100);
    for (Site& site : sites)
        source.subscribe(&site);
    for (auto _ : state) {
        Ks::Event event;
        source.fireHappened(event);
    }
}
BENCHMARK(eventToHundredSites)->Unit(benchmark::kMicrosecond);

}  // namespace
