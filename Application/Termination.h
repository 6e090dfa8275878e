#pragma once

#include <QtCore/QSocketNotifier>

#include <memory>

namespace Veltra {

/// Ends the program without asking the user about unsaved work.
void leave();

/// Has to be called with each message of Qt. When the connection to the display server breaks, Qt ends the
/// program by itself, and only a message tells so before. Unsaved work is then stored in recovery copies.
void backUpIfDisplayIsLost(const QString& message);

/// While this object exists, the program loses no work when the system ends it, as at the end of the user's
/// session. Nobody can answer questions then, so unsaved work is stored in recovery copies. Only after that,
/// another signal ends the program at once, since many programs send SIGTERM twice. Recovery copies are also
/// made before each Python script.
class Termination {
public:
    Termination();

    /// The signal that has ended the program, or 0.
    static int signal();

private:
    std::unique_ptr<QSocketNotifier> arrived_;
};

}  // namespace Veltra
