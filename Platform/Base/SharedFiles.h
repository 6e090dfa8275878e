#pragma once

#include <condition_variable>
#include <filesystem>
#include <mutex>
#include <set>
#include <thread>

namespace Ks {

/// Files that were taken in as hard links, since a copy would have kept somebody waiting. Whoever changes
/// such a file at its other path changes it here as well, so a moment later it gets blocks of its own.
class SharedFiles {
public:
    static SharedFiles* get();

    /// A file, or a folder with all that is below it, which nobody else replaces.
    void separate(const std::filesystem::path& fileOrFolder);
    /// Does at once what still waits. Folders that a start looks through have time until the next one.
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
