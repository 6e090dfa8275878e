/*
 * Records steps as lines of a script and runs such scripts again. A TranscriptTrigger asks its
 * step for a line, and write puts it into the open file, as text or as a Python call. In the other
 * direction, replay gives the script its own number through runApart, and replayText sends each
 * step of a text script through runStep to the text commands. One mutex guards the file and its
 * first error, which endRecording returns, while the nesting of steps is counted for each thread.
 */
#include "Platform/Base/Transcript.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Replays.h"
#include "Platform/Base/ScriptLine.h"
#include "Platform/Base/SecretLines.h"
#include "Platform/Base/Test/TestMgr.h"

#include <QtCore/QScopeGuard>

#include <cstring>
#include <optional>
#include <ranges>

namespace fs = std::filesystem;

namespace Ks {

namespace {

bool isPython(const fs::path& file) {
    return Strings::equalIgnoringCase(ToIString(file.extension().string()), L".py");
}

/// Converts a text-command line to a call in Python. A JSON text is also a valid Python text.
HString pythonCall(const IString& line) {
    JSONNode text;
    text["line"] = line;
    return "kvn.run(" + text["line"].stringify() + ")";
}

}  // namespace

TranscriptMgr* TranscriptMgr::get() {
    static auto* instance = new TranscriptMgr;
    return instance;
}

/// Returns the number of a new recording or replay.
static int nextRun() {
    // Recordings and replays share this counter, so no two get the same number. The first gets 1,
    // since 0 means none.
    static std::atomic<int> last{0};
    return ++last;
}

static std::vector<std::function<void(bool)>>& replayObservers() {
    static auto* observers = new std::vector<std::function<void(bool)>>;
    return *observers;
}

void addReplayObserver(std::function<void(bool begins)> observer) {
    replayObservers().push_back(std::move(observer));
}

static std::vector<std::function<void()>>& recordingObservers() {
    static auto* observers = new std::vector<std::function<void()>>;
    return *observers;
}

void addRecordingObserver(std::function<void()> observer) {
    recordingObservers().push_back(std::move(observer));
}

static void tellReplayObservers(bool begins) {
    for (const auto& observer : replayObservers() | std::views::reverse)
        observer(begins);
}

namespace {
/// The number that `continueRun` has given to the thread.
thread_local std::optional<int> continuedRun;
thread_local int ignoring = 0;
thread_local bool areOfUser = false;
}  // namespace

int TranscriptMgr::runNumber() const {
    // A continued number comes first. Otherwise, with recording 1 and script 2 running during it,
    // the result is 2, but 1 within StepsOfUser and again after the script.
    return continuedRun.value_or(scriptRun_ == 0 || areOfUser ? recordingRun_ : scriptRun_);
}

Status TranscriptMgr::runApart(const fs::path& script, const std::function<void()>& run) {
    std::error_code ignored;
    // Normalized, so that another spelling of the path, such as a/../b.txt for b.txt, doesn't hide
    // that the script is running.
    const fs::path file = fs::absolute(script, ignored).lexically_normal();
    static std::vector<fs::path> running;
    Status endless;
    if (std::ranges::find(running, file) != running.end()) {
        endless.addError(ToIString(script.string()) + L" is running already.");
        return endless;
    }
    running.push_back(file);
    // The new number is set while the guard is created, before run is called. The guard restores
    // the outer one even if run throws: script 3 is 3 again after calling script 4.
    const auto ended = qScopeGuard([&, outer = scriptRun_.exchange(nextRun())] {
        running.pop_back();
        scriptRun_ = outer;
    });
    run();
    return {};
}

void TranscriptMgr::continueRun(int number) {
    // Holds until the thread ends or calls this again, and takes precedence over scripts that
    // start later.
    continuedRun = number;
}

Status TranscriptMgr::startRecording(const fs::path& file) {
    // Checked first, so that a wrong folder leaves a running recording untouched.
    if (const Status status = FileUtil::checkFolder(file); status.isError())
        return status;
    // The old recording is still open here, so lines that observers write go to it. The mutex must
    // not be held yet, since write and endRecording lock it themselves.
    for (const auto& observer : recordingObservers())
        observer();
    Status status = endRecording();
    std::lock_guard lock(mutex_);
    // The e keeps programs started meanwhile from inheriting the open file.
    stream_ = std::fopen(file.c_str(), "we");
    if (!stream_) {
        status += FileUtil::failure(file, errno);
        return status;
    }
    file_ = file;
    if (isPython(file))
        std::fputs("import kvn\n\n", stream_);
    recording_ = true;
    recordingRun_ = nextRun();
    return status;
}

Status TranscriptMgr::endRecording() {
    std::lock_guard lock(mutex_);
    Status status;
    recording_ = false;
    // Closing may fail too, but an earlier error from write is kept. Returning the error clears
    // it, so that the next recording starts without it.
    if (stream_ && std::fclose(std::exchange(stream_, nullptr)) != 0 && error_ == 0)
        error_ = errno;
    if (error_ != 0)
        status += FileUtil::failure(file_, std::exchange(error_, 0));
    return status;
}

void TranscriptMgr::write(const IString& line) {
    std::lock_guard lock(mutex_);
    if (!stream_)
        return;
    const bool comment = line.starts_with(L"//");
    const HString text = !isPython(file_) ? ToHString(line)
                         : comment        ? "#" + ToHString(line.substr(2))
                                          : pythonCall(line);
    // Each line is flushed, so that the script is complete after a crash.
    const bool written = std::fputs((text + "\n").c_str(), stream_) >= 0 && std::fflush(stream_) == 0;
    if (!written && error_ == 0)
        error_ = errno;
}

TextCommandResult TranscriptMgr::runLine(const IString& line) {
    ++get()->step_;
    return TextCommandMgr::get()->executeCommand(line);
}

TextCommandResult TranscriptMgr::runStep(const IString& line) {
    Application* const application = Application::get();
    const TextCommandResult closed(1, L"The program is being closed.");
    if (application->isExiting())
        return closed;
    // This script may have been started by a command that had already reported a failure. That failure is
    // kept in `outer` during the step.
    TextCommandMgr* const commands = TextCommandMgr::get();
    const IString outer = commands->takeFailure();
    TextCommandResult result = runLine(line);
    constexpr int patience = 10000;
    // Tasks of this line should run before the next line, which may rely on them. If the patience
    // runs out, the step isn't failed for that.
    waitUnlessClosing(
        [&] { return application->tasks()->nextDue() != 0 && application->urgentTasks()->nextDue() != 0; },
        patience);
    // Taken before the outer failure is put back, or this step would return the outer one as its
    // own.
    const IString late = commands->takeFailure();
    if (!outer.empty())
        commands->fail(outer);
    if (result.code != 0)
        return result;
    if (!late.empty())
        return {1, late};
    // What the step was waiting for may not have happened.
    return application->isExiting() && !application->isExitRequested() ? closed : result;
}

Status TranscriptMgr::replay(const fs::path& file, Status& status, ETranscriptType type) {
    // Before the new number, since what the user is doing still belongs to his recording.
    if (!replaying())
        tellReplayObservers(true);
    // Nested scripts count 1, 2, 1, 0, and only the change to 0 tells the observers, also after an
    // exception. By then, runApart has put the outer number back.
    struct Running {
        explicit Running(std::atomic<int>& count) : count(count) { ++count; }
        ~Running() {
            if (--count == 0)
                tellReplayObservers(false);
        }
        std::atomic<int>& count;
    } running(replaying_);
    Status result;
    result += runApart(file, [&] {
        // A script may run other scripts. The files and baselines of each are searched beside it.
        auto* const tests = Test::TestMgr::get();
        const fs::path outer = tests->getCurrentRuuningCase();
        std::error_code ignored;
        tests->currentRunningCase(fs::absolute(file, ignored));
        if (type == ePython || isPython(file))
            PythonManager::get()->runScriptFile(file, result);
        else
            result = replayText(file);
        // What failed after the last line of a Python script must not count for a later one.
        if (const IString late = TextCommandMgr::get()->takeFailure(); !late.empty() && result.isOk())
            result.addError(late);
        tests->currentRunningCase(outer);
    });
    status += result;
    return result;
}

Status TranscriptMgr::replayText(const fs::path& file) {
    Status status;
    const auto text = FileUtil::readTextFile(file);
    if (!text) {
        status.addError(ToIString(file.string()) + L" can't be read.", "FILE");
        return status;
    }
    // The raw bytes are kept beside the decoded lines, since decoding replaces wrong bytes and
    // would hide them. Both lists have the same indexes.
    const QByteArrayList written = QByteArray::fromStdString(*text).split('\n');
    std::vector<IString> lines;
    for (const QByteArray& line : written)
        lines.push_back(QString::fromUtf8(line).toStdWString());
    // Letters that can't be read would give files wrong names. In remarks, they do no harm.
    for (std::size_t next = 0, number = 0; number < lines.size(); number = next) {
        if (ScriptLine::take(lines, next).command.empty())
            continue;
        while (number < next && QUtf8StringView(written[qsizetype(number)]).isValidUtf8())
            ++number;
        if (number < next) {
            status.addError(ToIString(file.string()) + L":" + std::to_wstring(number + 1) +
                                L": This line is not in UTF-8. Save the script in this encoding. (" +
                                withoutSecrets(lines[number]) + L")",
                            "FILE");
            return status;
        }
    }
    // With `execute`, nobody is there who could disturb the replay.
    std::optional<LongWork::Script> script;
    if (!CommandLineMgr::get()->actionInCommandLine("execute"))
        script.emplace(file);
    const auto isCancelled = [&] { return script && script->isCancelled(); };
    for (std::size_t number = 0; number < lines.size() && !isCancelled();) {
        const ScriptLine step = ScriptLine::take(lines, number);
        if (step.command.empty())
            continue;
        if (script)
            script->goOn();
        // Asked again, so that a cancellation during goOn keeps this step from running.
        if (isCancelled())
            break;
        const auto result = runStep(step.command);
        if (result.code == 0 || isCancelled())
            continue;
        // Here number is already behind the step, which makes it the one-based number of the
        // step's last line: 5 for a step at index 4.
        const IString failure = ToIString(file.string()) + L":" + std::to_wstring(number) + L": " +
                                result.message + L" (" + withoutSecrets(step.command) + L")";
        if (!step.mayFail) {
            status.addError(failure);
            break;
        }
        status.addWarning(failure);
    }
    // Also after the last line, which may have waited for something that has not happened.
    if (isCancelled())
        status += LongWork::cancelled();
    return status;
}

std::array<fs::path, 2> TranscriptMgr::sessionScripts() {
    const fs::path folder = PathInfo::logDirectory();
    return {folder / "session.txt", folder / "earlier session.txt"};
}

void TranscriptMgr::autoRecordScriptPreOpenFile(const IString& path) {
    if (!recording() && !replaying() && GeneralOptionGroup::get()->autoRecordScript()) {
        // After a crash, the report about it needs the script that led there.
        const auto [present, earlier] = sessionScripts();
        std::error_code ignored;
        // Replaces the script of the session before. If there is nothing to rename, recording
        // starts all the same.
        fs::rename(present, earlier, ignored);
        startRecording(present);
    }
    // Line breaks in the path become blanks, so that the remark stays on one line and its rest
    // isn't replayed as a command.
    if (recording())
        write(L"// " + toQString(path).simplified().toStdWString());
}

// With the count at 0, a step that begins now isn't nested. The destructor restores both values of
// this thread, so such objects must end there in reverse order.
StepsOfUser::StepsOfUser() : ignoring_(std::exchange(ignoring, 0)), outer_(std::exchange(areOfUser, true)) {}

StepsOfUser::~StepsOfUser() {
    ignoring = ignoring_;
    areOfUser = outer_;
}

// The count is read before it is raised, so a step doesn't hold itself back: the first finds 0 and
// may write, one that begins during it finds 1.
TranscriptTrigger::TranscriptTrigger() : nested_(ignoring > 0) {
    ++ignoring;
}

TranscriptTrigger::~TranscriptTrigger() {
    if (ignoresNested_)
        --ignoring;
}

void TranscriptTrigger::setIgnoreNestedTrigger(bool ignore) {
    // Only a change counts, so that calling this twice with false lowers the count once. The
    // destructor relies on this.
    if (ignore != ignoresNested_)
        ignoring += ignore ? 1 : -1;
    ignoresNested_ = ignore;
}

void TranscriptTrigger::writeTranscriptEntry() {
    IString line;
    const auto* manager = TranscriptMgr::get();
    // The step is asked for its line only after the other conditions hold. During a replay, only
    // steps within StepsOfUser pass.
    if (manager->recording() && (!manager->replaying() || areOfUser) && !nested_ &&
        onCreateTextCommandTranscriptEntry(line))
        TranscriptMgr::get()->write(line);
}

}  // namespace Ks
