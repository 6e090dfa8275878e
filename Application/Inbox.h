#pragma once

#include <QtCore/QDateTime>
#include <QtCore/QFileSystemWatcher>

#include <string>
#include <vector>

namespace Veltra {

/// Links and files from the command line. They are left in the data folder, and whichever program has that
/// folder takes them from there: one that runs already, or the one that left them.
class Inbox {
public:
    /// Returns whether there was something, and it was left.
    static bool leave(const std::vector<std::string>& targets);

    /// While it lives, opens what is there and what arrives.
    Inbox();

private:
    static void take(const QDateTime& oldest);

    QFileSystemWatcher watcher_;
};

}  // namespace Veltra
