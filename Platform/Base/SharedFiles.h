#pragma once

#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <set>
#include <thread>

namespace Ks {

/// Files that were stored as hard links, since copying would have kept the user waiting. A program that
/// writes to such a file through its other path would change the stored file too, so a moment later the
/// stored file gets its own blocks.
class SharedFiles {
public:
    static SharedFiles* get();

    /// Gives a file, or each file in a folder, its own blocks on the disk, soon and on another thread. Other
    /// code must not replace these files meanwhile.
    void separate(const std::filesystem::path& fileOrFolder);
    /// Separates the waiting files now. Waiting folders are left to the next start, which checks them again.
    void finish();

private:
    SharedFiles() = default;
    void run(const std::stop_token& stop);

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::set<std::filesystem::path> waiting_;
    std::jthread thread_;
};

}  // namespace Ks
