#pragma once

#include "Platform/Base/Transcript.h"

#include <optional>

namespace Ks {

/// The questions that a replay answers by itself, since recordings have no line for the user's answer. All
/// other questions are answered by a recorded line, or by the user.
struct ReplayedQuestion {
    bool answer;

    /// No value if nothing is replayed, so that the user has to be asked.
    std::optional<bool> answered() const {
        return TranscriptMgr::get()->replaying() ? std::optional(answer) : std::nullopt;
    }
};

inline constexpr ReplayedQuestion
    /// Exit or sign out, although not everything is uploaded? The uploads go on at the next start.
    leaveDuringUploads{true},
    /// Compute the components from other CAD systems anew?
    recomputeForeignComponents{true},
    /// Close a design without saving what the replay has changed in it? If the user has saved it, the
    /// recording has a line for that before the one for closing.
    discardReplayedChanges{true};

}  // namespace Ks
