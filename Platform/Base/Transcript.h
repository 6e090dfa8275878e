#pragma once

#include "Platform/Base/TextCommand.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <mutex>

namespace Ks {

/// Records what the user does as a script, one text-command line for each step, and replays such scripts.
class TranscriptMgr {
public:
    enum ETranscriptType { eText = 0, ePython = 1 };

    static TranscriptMgr* get();

    /// Records to this file until `endRecording` is called. Ends a recording that is already running. A ".py"
    /// file gets Python calls.
    Status startRecording(const std::filesystem::path& file);
    Status endRecording();
    bool recording() const { return recording_; }
    /// Adds a line to the recording, if there is one.
    void write(const IString& line);

    /// Runs a script. It stops at the first line that fails, unless that line begins with "-". The errors are
    /// returned and also added to `status`.
    Status replay(const std::filesystem::path& file, Status& status, ETranscriptType type = eText);
    /// Runs one line of a script and then the tasks that it has queued. Lines fail while the program is
    /// closing.
    static TextCommandResult runStep(const IString& line);
    /// Runs one line without waiting for its tasks.
    static TextCommandResult runLine(const IString& line);
    /// The number of script lines that were run since the program was started, including the running one.
    int step() const { return step_; }
    /// The number of the present recording or script. A script has its own even during a recording or another
    /// script, since it may be a recording itself, and keeps it if it starts a recording. When it has ended,
    /// what it has made belongs to the outer one, too. So code that keeps designs and files of a recording or
    /// script by this number also finds them under later ones. Before the first recording, the number is 0.
    int runNumber() const;
    /// Calls `run`, which runs this script, under a new number. Returns an error if the script is running
    /// already: it would never end if it runs itself.
    Status runApart(const std::filesystem::path& script, const std::function<void()>& run);
    /// The calling thread goes on with what was begun in the recording or replay of this number.
    static void continueRun(int number);
    bool replaying() const { return replaying_ > 0; }

    /// Whether the details of message boxes are collected for the next validation of alerts.
    bool willValidateUIAlerts() const { return validateAlerts_; }
    void validateUIAlerts(bool value) { validateAlerts_ = value; }
    /// Whether the user runs a script line by line.
    bool isDebugging() const { return debugging_; }
    void debugging(bool value) { debugging_ = value; }
    bool recordSmoothCameraChange() const { return recording() && !replaying(); }
    /// Called before a document is opened. If the user has chosen to record every session, starts a recording
    /// in the folder of the logs. A running recording gets the document's path as a remark.
    void autoRecordScriptPreOpenFile(const IString& path);
    /// The scripts of this session and of the one before, which `autoRecordScriptPreOpenFile` records.
    static std::array<std::filesystem::path, 2> sessionScripts();

private:
    TranscriptMgr() = default;
    Status replayText(const std::filesystem::path& file);

    std::mutex mutex_;
    std::filesystem::path file_;
    std::FILE* stream_ = nullptr;
    /// The system's code for the first error of the current recording, or 0.
    int error_ = 0;
    std::atomic<bool> recording_{false}, validateAlerts_{false}, debugging_{false};
    std::atomic<int> replaying_{0}, step_{0};
    /// The number of the last recording, and that of the innermost running script, or 0.
    std::atomic<int> recordingRun_{0}, scriptRun_{0};
};

/// A step that is recorded as a line of the script. Create the object when the step begins, and keep it until
/// the step ends: steps that begin meanwhile get no lines, since a replay of this step repeats them.
class TranscriptTrigger {
public:
    TranscriptTrigger();
    virtual ~TranscriptTrigger();
    TranscriptTrigger(const TranscriptTrigger&) = delete;
    TranscriptTrigger& operator=(const TranscriptTrigger&) = delete;

    /// With false, steps that begin during this one get lines too.
    void setIgnoreNestedTrigger(bool ignore);
    /// Adds the line, if a script is being recorded.
    void writeTranscriptEntry();

protected:
    /// Sets the text-command line. If it returns false, no line is written.
    virtual bool onCreateTextCommandTranscriptEntry(IString& line) = 0;

private:
    const bool nested_;
    bool ignoresNested_ = true;
};

/// While this object exists, steps get lines also during another step or a replay, and `runNumber` is that of
/// the recording. For what the user was typing when these have ended his input: they don't repeat it.
class StepsOfUser {
public:
    StepsOfUser();
    ~StepsOfUser();
    StepsOfUser(const StepsOfUser&) = delete;
    StepsOfUser& operator=(const StepsOfUser&) = delete;

private:
    const int ignoring_;
    const bool outer_;
};

/// While this object exists, steps get no lines, since the line of another one repeats them.
class UnrecordedSteps : public TranscriptTrigger {
    bool onCreateTextCommandTranscriptEntry(IString&) override { return false; }
};

}  // namespace Ks
