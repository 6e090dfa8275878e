#pragma once

#include "Platform/Data/Session/JobManager.h"

namespace Ku {

/// What the list of jobs shows about one of them.
struct JobRow {
    enum class State { none, running, paused, delayed, complete, cancelled, failed };
    enum class Action { none, cancel, open, openDesign, showFile, download };
    /// The progress of work that can't be measured.
    static constexpr int unknown = -1;

    Ks::IString name;
    std::vector<Ks::IString> files;
    State state = State::none;
    Ks::IString status;
    /// Rich text. Names in it are escaped.
    Ks::IString details;
    /// In percent, of a running job.
    int progress = unknown;
    Action action = Action::none;
    Ks::IString actionText;
    Ks::IString actionToolTip;

    /// Offline, some jobs pause.
    static JobRow of(const Ks::JobManager::Job& job, bool isOnline);
};

}  // namespace Ku
