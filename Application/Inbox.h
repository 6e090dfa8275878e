#pragma once

#include <QtCore/QFileSystemWatcher>

#include <string>
#include <vector>

namespace Veltra {

/// Links and files from the command line. They wait in a folder of the data folder. The program that uses the
/// data folder opens them: one that runs already, or the one that was started with them. Scripts open only
/// those of their own command line, and don't use the inbox.
class Inbox {
public:
    /// The absolute path or address, since the program that opens it may have another working folder.
    static QString absolute(const QString& target);
    /// Stores the targets in a file, which the program that opens them deletes, and returns its path. Empty
    /// when they could not be stored. Without targets, a running program only comes to the front.
    static QString leave(const std::vector<std::string>& targets);
    /// Whether the running program shows a dialog before it ends, on which it depends who takes this file.
    static bool isNoticed(const QString& file);
    /// Forgets all waiting links and files, because the user has closed the program before it opened them.
    /// A process that was started to open some of them, and waits for this one to end, then ends too.
    static void clear();
    /// Renames the waiting files, so that the processes that have left them end. The program that a restart
    /// starts next opens these files.
    static void leaveToSuccessor();

    /// While this object exists, the window comes to the front when the user starts the program again. With
    /// `opensFiles`, it also opens the links and files that wait already, and those that arrive later.
    explicit Inbox(bool opensFiles);

private:
    static bool take(bool opensFiles);

    QFileSystemWatcher watcher_;
};

}  // namespace Veltra
