#pragma once

#include <QtCore/QSocketNotifier>

#include <memory>

namespace Veltra {

/// Ends the program without asking the user about unsaved work.
void leave();

/// While this object exists, the program loses no work when the system ends it, as at the end of the user's
/// session. Nobody can answer questions then, so unsaved work is stored in recovery copies. If the program
/// gets the same signal, such as SIGTERM, a second time, it ends at once.
class Termination {
public:
    Termination();

    /// The signal that has ended the program, or 0.
    static int signal();

private:
    std::unique_ptr<QSocketNotifier> arrived_;
};

}  // namespace Veltra
