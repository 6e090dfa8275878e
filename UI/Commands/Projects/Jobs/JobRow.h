#pragma once

#include "Platform/Data/Session/JobManager.h"

namespace Ku {

/// What the list of jobs shows about one of them.
struct JobRow {
    enum class State { none, running, paused, delayed, complete, cancelled, failed };
    enum class Action { none, cancel, open, openDesign, openProject, showFile, download, report, explain };
    /// The progress of work that can't be measured.
    static constexpr int unknown = -1;

    Ks::IString id;
    /// As text that sorts by time.
    Ks::HString created;
    Ks::IString name;
    std::vector<Ks::IString> files;
    State state = State::none;
    Ks::IString status;
    /// One of the theme's pictures, or empty.
    std::string_view picture;
    /// Rich text. Names in it are escaped.
    Ks::IString details;
    /// In percent, of a running job.
    int progress = unknown;
    Action action = Action::none;
    /// Without an action it is only a remark.
    Ks::IString actionText;
    Ks::IString actionToolTip;
    /// What the worker said about a failure, without its code: a reason, or the id of a report.
    Ks::IString failure;
    /// The upload was given up, and `failure` says all there is to say.
    bool isAborted = false;

    bool operator==(const JobRow&) const = default;

    /// Offline, some jobs pause.
    static JobRow of(const Ks::JobManager::Job& job, bool isOnline);
};

}  // namespace Ku
