#pragma once

#include "Platform/Data/Session/JobManager.h"

namespace Ku {

/// The data that the list of jobs shows for one job.
struct JobRow {
    enum class State { none, running, paused, delayed, complete, cancelled, failed };
    enum class Action { none, cancel, open, openDesign, openProject, showFile, download, report, explain };
    /// The progress of a job that can't be measured.
    static constexpr int unknown = -1;

    Ks::IString id;
    /// The time when the job was created, as a text. Later times come later in alphabetical order.
    Ks::HString created;
    Ks::IString name;
    std::vector<Ks::IString> files;
    State state = State::none;
    Ks::IString status;
    /// The name of one of the theme's pictures, or empty.
    std::string_view picture;
    /// Rich text. Names in it are escaped.
    Ks::IString details;
    /// In percent, while the job is running.
    int progress = unknown;
    Action action = Action::none;
    /// The text of the link that runs the action. Without an action, it is plain information.
    Ks::IString actionText;
    Ks::IString actionToolTip;
    /// The job's error message without its code: the reason for the failure. If the translation of a file has
    /// failed with a report, the id of the report's file.
    Ks::IString failure;
    /// A saved design couldn't be uploaded, and isn't tried again. The message about it then shows `failure`
    /// alone, without a general text.
    bool isAborted = false;

    bool operator==(const JobRow&) const = default;

    /// When `isOnline` is false, jobs that still need the service are shown as paused.
    static JobRow of(const Ks::JobManager::Job& job, bool isOnline);
};

}  // namespace Ku
