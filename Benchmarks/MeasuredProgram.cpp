/*
 * Measures text commands of the application in a process of their own. compare calls runProgram,
 * which starts this same executable again with the lines as arguments; there beMeasuredProgram
 * adds the benchmark commands and runs the application. The command function measure executes one
 * line, watches for freezes and new versions meanwhile, and returns its numbers as text made by
 * reportOf. runProgram reads these texts back from the standard output, so the two must agree on
 * the form. compare then sets the last measurement of each round against the time of the bare
 * work.
 */
#include "Benchmarks/MeasuredProgram.h"

#include "Application/Program.h"
#include "Application/Usage.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QProcess>
#include <QtCore/QTemporaryDir>
#include <QtCore/QTimer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMainWindow>

#include <benchmark/benchmark.h>

#include <fstream>

namespace {

constexpr char resultMark[] = "measured:";
// Both in milliseconds: the pause of 2.5 seconds before and after a measured command, and the ten
// minutes after which a wait or a process counts as failed.
constexpr int untilCalm = 2500, patience = 600'000;

double millisecondsOf(const QElapsedTimer& clock) {
    return double(clock.nsecsElapsed()) / 1e6;
}

// Runs an event loop instead of sleeping, so that painting, timers and the watch for freezes go on
// during the pause.
void rest(int milliseconds) {
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

/// Finds the longest time in which the window neither paints nor takes events.
class Freezes : QObject {
public:
    explicit Freezes(double& longest) : longest_(longest) {
        sinceLife_.start();
        startTimer(4);
        qApp->installEventFilter(this);
    }

private:
    // The tick comes from the event loop, so it is late by as long as something blocks that loop.
    // If a command blocks it for 300 ms, the next tick notes about 300 instead of 4.
    void timerEvent(QTimerEvent*) override { lives(); }
    bool eventFilter(QObject* object, QEvent* event) override {
        // A paint event of any widget shows that the window is painted, since Qt paints all changed widgets
        // together.
        const auto* part = event->type() == QEvent::Paint ? qobject_cast<QWidget*>(object) : nullptr;
        if (part && qobject_cast<QMainWindow*>(part->window()))
            lives();
        return false;
    }
    void lives() {
        longest_ = std::max(longest_, millisecondsOf(sinceLife_));
        sinceLife_.start();
    }

    double& longest_;
    QElapsedTimer sinceLife_;
};

/// Notes the time when the service has a new version.
class NewVersion : Ks::LocalServiceEventSite {
public:
    explicit NewVersion(const QElapsedTimer& clock) : clock_(clock) {
        listenOnAnyThread();
        Ks::LocalServiceEventSource::get()->subscribe(this);
    }
    /// 0 when there was no new version.
    double milliseconds() const { return milliseconds_; }

private:
    void serviceChangedOnAnyThread(Ks::LocalServiceEvent& event) override {
        if (event.kind == Ks::LocalServiceEvent::version && event.action == Ks::LocalServiceEvent::added)
            milliseconds_ = millisecondsOf(clock_);
    }

    const QElapsedTimer& clock_;
    // Atomic, since the service may report on another thread while the command reads the time.
    std::atomic<double> milliseconds_ = 0;
};

/// Runs the text command in the first parameter, and measures the time until its result is visible. For a
/// command that saves, this is the time until it has ended and the new version is stored.
Ks::TextCommandResult measure(const Ks::TextCommandParameters& parameters) {
    // Without a display, the window would be small and its pictures quick to draw.
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (qobject_cast<QMainWindow*>(window))
            window->resize(1280, 800);
    }
    rest(untilCalm);
    Measurement found;
    QElapsedTimer clock;
    const Freezes freezes(found.longestFreeze);
    clock.start();
    // Made after the clock has started, because it reads the clock, and before the command, so
    // that a version stored during the command is noted.
    const NewVersion version(clock);
    if (auto result = Ks::TextCommandMgr::get()->executeCommand(parameters[0]); result.code != 0)
        return result;
    const double ended = millisecondsOf(clock);
    const auto* store = Ks::CloudService::CloudFileStore::get();
    if (!Ks::waitFor([&] { return !store->isUploading() && !Ku::GraphicsCanvas::allCanvases().empty(); },
                     patience))
        return {1, L"There is no result to be seen."};
    QCoreApplication::processEvents();
    // An empty or hidden canvas would be painted in no time.
    Ku::GraphicsCanvas* const canvas = Ku::GraphicsCanvas::allCanvases().front();
    if (!canvas->isVisible() || !canvas->view() || canvas->view()->modelFragment()->bounds().isEmpty())
        return {1, L"The design is not shown."};
    // Draws at once instead of queuing a paint event, so that the time taken next includes the
    // picture.
    canvas->repaint();
    const double seen = millisecondsOf(clock), stored = version.milliseconds();
    // A command that stored a version counts until the later of its end and the storing: ended 120
    // and stored 900 give 900, ended 1200 and stored 900 give 1200. Without a version, stored is 0
    // and the time of the painted canvas counts.
    found.milliseconds = stored > 0 ? std::max(ended, stored) : seen;
    rest(untilCalm);

    found.peakMegabytes = peakMegabytes();
    return {0, reportOf(found).toStdWString()};
}

Ks::TextCommandResult change(const Ks::TextCommandParameters&) {
    Ks::Document* const document = Ks::DocumentMgr::get()->currentDocument();
    if (!document)
        return {1, L"No design is open."};
    // Changes the content, since the service stores equal content only once and wouldn't write it again.
    document->setCustomFlag("Changed", std::to_string(QDateTime::currentMSecsSinceEpoch()));
    document->markDirty(false);
    return {};
}

/// Fails if the upload has failed or is waiting, since the measurement has then ended too early.
Ks::TextCommandResult expectVersion(const Ks::TextCommandParameters& parameters) {
    const Ks::Document* const document = Ks::DocumentMgr::get()->currentDocument();
    if (!document || Ks::LinkUtility::versionNumFromVersionURI(Ks::ToHString(document->url())) !=
                         parameters.parameterAsInt(0))
        return {1, L"That version was not stored."};
    return {};
}

Ks::TextCommandResult backUp(const Ks::TextCommandParameters& parameters) {
    const auto changed = change(parameters);
    if (changed.code != 0)
        return changed;
    Ks::Document* const document = Ks::DocumentMgr::get()->currentDocument();
    Ks::AutoSaveController::get()->backUpInBackground(document);
    // The copy is made in the background, so success is returned once the document no longer needs
    // one, and an error if that takes longer than the ten minutes.
    return Ks::waitFor([&] { return !document->needsAutoSave(); }, patience)
               ? changed
               : Ks::TextCommandResult{1, L"No copy was made."};
}

}  // namespace

int beMeasuredProgram(int count, char** arguments) {
    const Ks::TextCommandFunction commands[] = {
        {"Benchmark", "Measure", "Run a line and measure it.", "%s", measure},
        {"Benchmark", "Change", "Change the current design.", "", change},
        {"Benchmark", "ExpectVersion", "Fail unless the current design is stored as this version.", "%d",
         expectVersion},
        {"Benchmark", "AutoSave", "Change the current design and wait for its recovery copy.", "", backUp}};
    // Removes the first argument: "program beProgram -data x" becomes "program -data x", read from
    // the second element on. The application would otherwise see an argument that is meant for
    // main.
    arguments[1] = arguments[0];
    --count;
    if (const auto status = Veltra::readCommandLine(count, arguments + 1))
        return *status;
    return Veltra::Program(count, arguments + 1).run();
}

// Reads the words of the Linux status file up to the label, then the number of kilobytes after it:
// 307200 gives 300. Without the label the result is 0.
double peakMegabytes() {
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word && word != "VmHWM:";) {
    }
    status >> kilobytes;
    return kilobytes / 1024;
}

int storedFiles() {
    const auto& service = *Ks::LocalService::get();
    return int(service.search(service.hubs().at(0).id, "", std::numeric_limits<int>::max()).size());
}

double processorTime(clockid_t whose) {
    timespec time{};
    clock_gettime(whose, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

QString reportOf(const Measurement& found) {
    return QString("%1 %2 %3 %4")
        .arg(resultMark)
        .arg(found.milliseconds)
        .arg(found.longestFreeze)
        .arg(found.peakMegabytes);
}

QString measured(const QString& line) {
    return "Benchmark.Measure " + QString::fromStdWString(Ks::Strings::quote(line.toStdWString()));
}

std::vector<Measurement> runProgram(const QString& dataFolder, const QStringList& lines) {
    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    program.start(QCoreApplication::applicationFilePath(),
                  QStringList{measuredProgramArgument, "-data", dataFolder, "execute"} + lines);
    std::vector<Measurement> found;
    if (!program.waitForFinished(patience) || program.exitStatus() != QProcess::NormalExit ||
        program.exitCode() != 0)
        return found;
    for (const QByteArray& line : program.readAllStandardOutput().split('\n')) {
        // Other output of the program is skipped. A report has the mark and three numbers, such as
        // "measured: 412.5 96 310".
        if (const auto words = line.split(' '); words.size() == 4 && words[0] == resultMark)
            found.push_back({words[1].toDouble(), words[2].toDouble(), words[3].toDouble()});
    }
    return found;
}

// Sorts its own copy, so the caller's order stays. Needs at least one value; of an even number it
// takes the upper middle one, so 1, 2, 3, 4 give 3.
static double medianOf(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

void compare(benchmark::State& state, const QStringList& lines, const std::function<double()>& bare) {
    std::vector<double> own, least;
    double freeze = 0, peak = 0;
    for (auto _ : state) {
        const QTemporaryDir data;
        const auto found = runProgram(data.path(), lines);
        if (found.empty())
            return state.SkipWithError("the program failed");
        // In seconds, so 500 ms become 0.5. The library uses this time for benchmarks registered
        // with manual time.
        state.SetIterationTime(found.back().milliseconds / 1000);
        own.push_back(found.back().milliseconds);
        least.push_back(bare());
        // Ends the benchmark here, as bare times of 0 would make the ratio below a division by
        // zero.
        if (least.back() <= 0)
            return state.SkipWithError("the bare work failed");
        freeze = std::max(freeze, found.back().longestFreeze);
        peak = std::max(peak, found.back().peakMegabytes);
    }
    state.counters["medianMs"] = medianOf(own);
    state.counters["timesBareWork"] = medianOf(own) / medianOf(least);
    state.counters["longestFreeze"] = freeze;
    state.counters["peakMB"] = peak;
}
