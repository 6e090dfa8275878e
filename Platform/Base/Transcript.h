#pragma once

#include "Platform/Base/TextCommand.h"

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <mutex>

namespace Ks {

/// Records what the user does as a script, one text-command line for each step, and replays such scripts.
class TranscriptMgr {
public:
    enum ETranscriptType { eText = 0, ePython = 1 };

    static TranscriptMgr* get();

    /// Records to this file until `endRecording`; a ".py" file gets Python calls. Ends a recording that
    /// runs.
    Status startRecording(const std::filesystem::path& file);
    Status endRecording();
    bool recording() const { return recording_; }
    /// Adds a line to the recording. Nothing happens when none runs.
    void write(const IString& line);

    /// Runs a script. It stops at the first line that fails.
    Status replay(const std::filesystem::path& file, Status& status, ETranscriptType type = eText);
    /// Runs one line of a script, and then the tasks that it has queued. While the program closes, lines
    /// fail.
    static TextCommandResult runStep(const IString& line);
    /// The number of the line that runs, counted over all scripts.
    int step() const { return step_; }
    /// A number that changes with each recording and each replay.
    int runNumber() const { return runNumber_; }
    bool replaying() const { return replaying_ > 0; }

    /// Whether recordings also note the message boxes that were shown, and replays compare them.
    bool willValidateUIAlerts() const { return validateAlerts_; }
    void validateUIAlerts(bool value) { validateAlerts_ = value; }
    /// Whether somebody runs a script line by line.
    bool isDebugging() const { return debugging_; }
    void debugging(bool value) { debugging_ = value; }
    bool recordSmoothCameraChange() const { return recording() && !replaying(); }
    /// Starts a recording beside the logs before a document is opened, if the user has chosen to record every
    /// session.
    void autoRecordScriptPreOpenFile(const IString& path);

private:
    TranscriptMgr() = default;
    Status replayText(const std::filesystem::path& file);

    std::mutex mutex_;
    std::filesystem::path file_;
    std::FILE* stream_ = nullptr;
    /// The first error of the current recording.
    int error_ = 0;
    std::atomic<bool> recording_{false}, validateAlerts_{false}, debugging_{false};
    std::atomic<int> replaying_{0}, runNumber_{0}, step_{0};
};

/// Writes one entry into the recording, unless it comes from within another recorded step.
class TranscriptTrigger {
public:
    TranscriptTrigger();
    virtual ~TranscriptTrigger();
    TranscriptTrigger(const TranscriptTrigger&) = delete;
    TranscriptTrigger& operator=(const TranscriptTrigger&) = delete;

    /// Whether steps inside this one are left out of the recording, since replaying this one repeats them.
    void setIgnoreNestedTrigger(bool ignore);
    void writeTranscriptEntry();

protected:
    /// The text-command line; false writes none.
    virtual bool onCreateTextCommandTranscriptEntry(IString& line) = 0;

private:
    const bool nested_;
    bool ignoresNested_ = true;
};

}  // namespace Ks
