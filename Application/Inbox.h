#pragma once

#include <QtCore/QFileSystemWatcher>

#include <string>
#include <vector>

namespace Veltra {

/// Links and files from the command line. They wait in a folder of the data folder. The program that uses the
/// data folder opens them: one that runs already, or the one that was started with them.
class Inbox {
public:
    /// Stores the targets and returns the name of their file. Empty when there are none or they could not be
    /// stored.
    static QString leave(const std::vector<std::string>& targets);
    /// Removes all waiting links and files, including those of processes that wait until this one has ended.
    static void clear();

    /// While this object exists, opens what waits and what arrives.
    Inbox();

private:
    static bool take();

    QFileSystemWatcher watcher_;
};

}  // namespace Veltra
