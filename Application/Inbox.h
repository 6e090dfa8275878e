#pragma once

#include <QtCore/QFileSystemWatcher>

#include <string>
#include <vector>

namespace Veltra {

/// Links and files from the command line. They are left in the data folder, and whichever program has that
/// folder takes them from there: one that runs already, or the one that left them.
class Inbox {
public:
    /// Returns the file in which they wait to be taken. No name: there was nothing, or it could not be left.
    static QString leave(const std::vector<std::string>& targets);
    /// Drops what waits, also for programs that have left it and wait for the end of this one.
    static void clear();

    /// While it lives, opens what is there and what arrives.
    Inbox();

private:
    static bool take();

    QFileSystemWatcher watcher_;
};

}  // namespace Veltra
