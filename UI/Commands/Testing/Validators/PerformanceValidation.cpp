// Text commands with which a script measures the response times of the application.

#include "Platform/Base/Log.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/SelectionMgr.h"

#include <QtWidgets/QApplication>

#include <fstream>
#include <numeric>

namespace Ku {
namespace {

using Ks::IString;
using Ks::TextCommandResult;
using Parameters = Ks::TextCommandParameters;
using Stopwatch = Ks::Utility::timer;

/// Measures times in milliseconds. Each metric collects samples from its start to its validation.
class PerfTestingContext : QObject, CommandEventSite, Ks::SelectionSetEventSite {
public:
    // The values are indexes into metrics, so both lists must keep the same order: withMetric
    // turns the position of a name into a type, and validate reads metrics[type]. A new type needs
    // its row at the same position.
    enum EMetricType {
        FramesRate,
        CommandInteractivity,
        PrehighlightSelect,
        PrehighlightInteractivity,
        FramesRateElectronics,
        ElapsedTime
    };
    struct Metric {
        const wchar_t* name;
        /// The limit for the mean of all samples.
        double limit;
    };
    // These limits are defaults, and an entry in limits_ takes precedence. A mean of 55 ms fails
    // for FramesRate, but passes after the limit has been set to 60.
    static constexpr Metric metrics[] = {
        {L"FramesRate", 50},                  // painting one picture
        {L"CommandInteractivity", 500},       // until a command has finished, or waits for the user
        {L"PrehighlightSelect", 50},          // from a move of the mouse until the object under it is known
        {L"PrehighlightInteractivity", 100},  // until the highlighted object is painted
        {L"FramesRateElectronics", 50},       // the same as FramesRate; scripts may use either name
        {L"ElapsedTime", 60'000},
    };

    PerfTestingContext() {
        // A filter on the application object sees the events of the widgets before they are
        // delivered, so canvases opened later are covered too. Qt removes the filter when this
        // object is destroyed.
        qApp->installEventFilter(this);
        GraphicsCanvas::overlayAll(this, [this](QPainter&, GraphicsCanvas&) { painted(); });
        CommandEventSource::get()->subscribe(this);
        Ks::SelectionSetEventSource::get()->subscribe(this);
    }
    // The overlay function has captured this object, so it is replaced by an empty one, under the
    // same key, before the object is gone.
    ~PerfTestingContext() override { GraphicsCanvas::overlayAll(this, {}); }

    void limit(EMetricType type, double milliseconds) { limits_[type] = milliseconds; }
    // Starting a running metric again drops its samples and starts its stopwatch anew.
    void startMetric(EMetricType type) { running_[type] = {}; }

    /// Ends the metric. Returns an error message, or an empty text if the limit is kept.
    IString validate(EMetricType type, const IString& description) {
        // Takes the run out of the map, so later events add nothing to it, and a second validation
        // needs a new start. This holds even if the checks below fail.
        auto ended = running_.extract(type);
        if (!ended)
            return L"The metric has not been started.";
        std::vector<double>& samples = ended.mapped().samples;
        // No event delivers samples for this metric. Its single sample is the time since the
        // start.
        if (type == ElapsedTime)
            samples.push_back(millisecondsOf(ended.mapped().since));
        // Without this check the mean would be 0 divided by 0.
        if (samples.empty())
            return L"Nothing has happened that could be measured.";
        const double mean = std::reduce(samples.begin(), samples.end()) / double(samples.size());
        const double limit = limits_.contains(type) ? limits_.at(type) : metrics[type].limit;
        // Samples of 40 and 70 ms give "FramesRate: 55.00 ms in the mean of 2, the limit is 50
        // ms." One call of arg fills in all the texts, so a "%1" within a description stays as it
        // is.
        const IString finding =
            QString("%1: %2 ms in the mean of %3, the limit is %4 ms.")
                .arg(Ks::toQString(description.empty() ? metrics[type].name : description),
                     QString::number(mean, 'f', 2), QString::number(samples.size()), QString::number(limit))
                .toStdWString();
        Ks::AppLog::appPerfLog(finding);
        // The limit itself still passes: a mean of exactly 50 keeps a limit of 50. The finding has
        // been logged in either case.
        return mean <= limit ? IString() : finding;
    }

    /// Returns the memory in megabytes, or nothing if the system doesn't provide this value.
    static std::optional<double> validateMemory(bool physical, const IString& description) {
        // If the file can't be opened, all reads below fail and the result is empty.
        std::ifstream status("/proc/self/status");
        std::string word;
        // Skips word by word to the wanted label, and the next word is then the number in kB. The
        // loop also ends at the end of the file, where reading the number fails.
        while (status >> word && word != (physical ? "VmRSS:" : "VmSize:")) {
        }
        double kilobytes = 0;
        if (!(status >> kilobytes))
            return {};
        Ks::AppLog::appPerfLog(description + L": " + std::to_wstring(std::lround(kilobytes / 1024)) + L" MB");
        // The log gets the rounded value, the caller the exact one: 204800 kB are 200 MB.
        return kilobytes / 1024;
    }

private:
    // The samples of a metric between its start and its validation. Only ElapsedTime reads the
    // stopwatch, the other metrics bring their own.
    struct Run {
        Stopwatch since;
        std::vector<double> samples;
    };

    static double millisecondsOf(const Stopwatch& watch) { return watch.elapsed() * 1000; }
    // Events report here whether or not the metric is running, and samples of a metric that isn't
    // running are dropped. A stopwatch may have begun before the metric: a command that is under
    // way at the start counts with its full time.
    void sample(EMetricType type, const Stopwatch& watch) {
        if (const auto run = running_.find(type); run != running_.end())
            run->second.samples.push_back(millisecondsOf(watch));
    }

    // Starts the stopwatches for painting and mouse moves. It must return false, as true would
    // keep the event from its receiver.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::Paint && qobject_cast<GraphicsCanvas*>(watched))
            paint_.restart();
        else if (event->type() == QEvent::MouseMove && qobject_cast<GraphicsCanvas*>(watched))
            move_.emplace();
        return false;
    }
    // Called from the overlay of a canvas, after eventFilter has restarted paint_ for the paint
    // event.
    void painted() {
        sample(FramesRate, paint_);
        sample(FramesRateElectronics, paint_);
        // Taking the stopwatch out makes each highlight count once, although the canvas may be
        // painted again while it lasts.
        if (const auto move = std::exchange(highlightingMove_, {}))
            sample(PrehighlightInteractivity, *move);
    }
    // Ends the first stage of a highlight and prepares the second, which painted() ends.
    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        // The session's own selection set is no highlight, and an empty set means that nothing is
        // highlighted. In these cases move_ stays pending until a suitable change comes, or the
        // next move replaces it.
        if (!move_ || event.selectionSet->isEmpty() ||
            event.selectionSet == SelectionMgr::activeSessionSelectionSet())
            return;
        sample(PrehighlightSelect, *move_);
        // The stopwatch runs on from the mouse move, so the second metric includes the first. With
        // a move at 0 ms, the change at 12 ms and the painting at 30 ms, the samples are 12 and
        // 30. Further changes without a new move aren't measured.
        highlightingMove_ = std::exchange(move_, {});
    }

    // Starts the stopwatch of the command. Executing the same definition again before it is taken
    // out restarts it.
    void commandDefinitionPreExecute(CommandEvent& event) override {
        commands_[event.commandDefinition()] = {};
    }
    // An interactive command is measured up to its begin, since the time after that depends on the
    // user. Its stopwatch is then gone, so its real end finds none and adds no second sample.
    void commandBegin(CommandEvent& event) override {
        if (dynamic_cast<InteractiveCommandBase*>(event.command()))
            commandPostEnd(event);
    }
    // The stopwatch is taken out even if CommandInteractivity isn't running, so finished commands
    // leave no entries behind.
    void commandPostEnd(CommandEvent& event) override {
        if (const auto started = commands_.extract(event.commandDefinition()))
            sample(CommandInteractivity, started.mapped());
    }

    // Contains just the metrics that have been started and not yet validated.
    std::map<EMetricType, Run> running_;
    std::map<EMetricType, double> limits_;
    std::map<const CommandDefinition*, Stopwatch> commands_;
    Stopwatch paint_;
    // A mouse move passes through both: move_ waits for a change of the highlight,
    // highlightingMove_ for the painting after it.
    std::optional<Stopwatch> move_, highlightingMove_;
};

/// Owns the measuring object, which exists only during a validation.
class PerformanceValidationMgr : ApplicationEventSite {
public:
    static PerformanceValidationMgr& get() {
        static PerformanceValidationMgr manager;
        return manager;
    }
    // Starting during a validation replaces the object, and with it all limits and running
    // metrics. The new object is built before the old one is destroyed.
    void startPerformanceValidation() { context_ = std::make_unique<PerfTestingContext>(); }
    void endPerformanceValidation() { context_.reset(); }
    // Null outside a validation. The pointer becomes invalid when the validation ends or is
    // started again, so callers fetch it anew for each command.
    PerfTestingContext* performanceTestingContext() const { return context_.get(); }

private:
    PerformanceValidationMgr() { ApplicationEventSource::get()->subscribe(this); }
    // The manager is static and would otherwise keep the object until the program exits, when the
    // application object and the canvases its destructor deals with may be gone.
    void applicationClosing(ApplicationEvent&) override { endPerformanceValidation(); }
    std::unique_ptr<PerfTestingContext> context_;
};

// ---- text commands. They return code 0 for all results of a validation, and the result in the message.

using MetricType = PerfTestingContext::EMetricType;
const wchar_t notStarted[] = L"The performance validation has not been started.";
const wchar_t noMemoryMetric[] = L"Failed to validate memory metric";

/// Runs a command whose first parameter is a metric.
template <TextCommandResult (*work)(PerfTestingContext&, MetricType, const Parameters&)>
TextCommandResult withMetric(const Parameters& parameters) {
    const auto& metrics = PerfTestingContext::metrics;
    // Compares the text of the names, not their addresses, because the parameter is an IString.
    const auto* const metric = std::ranges::find(metrics, parameters[0], &PerfTestingContext::Metric::name);
    if (metric == std::end(metrics))
        return {1, L"The metric type is not a valid one"};
    // The name is checked first, so an unknown metric is reported even if no validation is
    // running.
    PerfTestingContext* const context = PerformanceValidationMgr::get().performanceTestingContext();
    // The position is the type: "PrehighlightSelect" is found at index 2, which is the value of
    // the enumerator.
    return context ? work(*context, MetricType(metric - metrics), parameters)
                   : TextCommandResult(1, notStarted);
}

TextCommandResult startMetric(PerfTestingContext& context, MetricType type, const Parameters& parameters) {
    context.startMetric(type);
    return {0, L"Start " + parameters[0] + L" metric"};
}

TextCommandResult validate(PerfTestingContext& context, MetricType type, const Parameters& parameters) {
    const IString problem = context.validate(type, parameters[1]);
    return {0, problem.empty() ? L"Success to validate " + parameters[0] + L" metric"
                               : L"Failed to validate " + parameters[0] + L" metric\r\n" + problem};
}

TextCommandResult setLimit(PerfTestingContext& context, MetricType type, const Parameters& parameters) {
    // Limits are kept apart from the runs, so one can be set before or during a metric and counts
    // when the metric is validated.
    context.limit(type, parameters.parameterAsDouble(1));
    return {};
}

TextCommandResult validateMemory(const Parameters& parameters) {
    // Needs no running validation. Without the flag "physical" the virtual size is measured, so
    // "virtual" doesn't have to be checked.
    const auto size = PerfTestingContext::validateMemory(parameters.hasFlag("physical"), parameters[0]);
    return {0, size ? L"\nMeomory Size: " + QString::number(*size).toStdWString() + L" mb" : noMemoryMetric};
}

/// The program draws without a graphics card, so there is no graphics memory to measure.
TextCommandResult validateGPUMemoryPressure(const Parameters&) {
    // Unlike ValidateMemory, this command requires a started validation.
    const bool isStarted = PerformanceValidationMgr::get().performanceTestingContext();
    return isStarted ? TextCommandResult(0, noMemoryMetric) : TextCommandResult(1, notStarted);
}

// The objects from here on are initialized in the order of their definition, so the table of calls
// must stay below the functions it names.
const Ks::TextCommandSubjectArea area("Performance", "Text commands related to performance validation.");

const Ks::TextCommandFunction startText("Performance", "StartPerformanceValidation",
                                        "Start performance validation.", "", [](const Parameters&) {
                                            PerformanceValidationMgr::get().startPerformanceValidation();
                                            return TextCommandResult(0, L"Start performance validation");
                                        });
const Ks::TextCommandFunction endText("Performance", "EndPerformanceValidation",
                                      "End performance validation.", "", [](const Parameters&) {
                                          PerformanceValidationMgr::get().endPerformanceValidation();
                                          return TextCommandResult(0, L"End performance validation");
                                      });
const Ks::TextCommandFunction startMetricText(
    "Performance", "StartMetric",
    "Start metric, <type>: FramesRate, CommandInteractivity, PrehighlightSelect, PrehighlightInteractivity, "
    "ElapsedTime",
    "", withMetric<startMetric>);
const Ks::TextCommandFunction validateText("Performance", "Validate",
                                           "Validate metric, <type>: FramesRate, CommandInteractivity, "
                                           "PrehighlightSelect, PrehighlightInteractivity, "
                                           "ElapsedTime, <description>: metric description",
                                           "", withMetric<validate>);
const Ks::TextCommandFunction limitText(
    "Performance", "Limit", "<type> <milliseconds> Sets the limit of a metric until the validation ends.", "",
    withMetric<setLimit>);
const Ks::TextCommandFunction memoryText(
    "Performance", "ValidateMemory",
    "Validate memory, [/physical]: physical memory, [/virtual]: virtual memory, <description>: metric "
    "description.",
    "", validateMemory);
const Ks::TextCommandFunction gpuText("Performance", "ValidateGPUMemoryPressure",
                                      "Validate GPU memory pressure, <description>: metric description.", "",
                                      validateGPUMemoryPressure);

// The arguments follow the format of Python's argument parsing: "s" is a text, "O" an object, and
// what comes after "|" is optional. Validate thus needs its description here.
const Ks::PythonTextCommandInfo calls[] = {
    {startMetricText, {.arguments = "s", .keywords = {"type"}, .result = 's'}},
    {validateText, {.arguments = "ss", .keywords = {"type", "description"}, .result = 's'}},
    {memoryText,
     {.arguments = "s|O",
      .keywords = {"description", "flags"},
      .flags = {"physical", "virtual"},
      .result = 's'}},
    {gpuText, {.arguments = "s|O", .keywords = {"description"}, .result = 's'}},
};

}  // namespace
}  // namespace Ku
