#pragma once

#include <QtCore/QSocketNotifier>

#include <memory>

namespace Veltra {

/// Ends the program without asking anything.
void leave();

/// While it lives, the system can ask the program to end, as it does when the user's session ends. Nobody is
/// there to answer questions then, so unsaved work goes into recovery copies. A second request ends the
/// program at once.
class Termination {
public:
    Termination();

    /// The signal that ends the program; 0 without one.
    static int signal();

private:
    std::unique_ptr<QSocketNotifier> arrived_;
};

}  // namespace Veltra
