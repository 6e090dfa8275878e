#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <thread>

namespace Ks {

/// A file that is being written. While a large one grows, a thread flushes it again and again, so that the
/// last flush takes little time. After a failure all further calls do nothing.
class OutputFile {
public:
    /// The flags say what happens to an existing file: O_TRUNC or O_EXCL.
    OutputFile(const std::filesystem::path& file, int flags);
    ~OutputFile();
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    void write(std::string_view bytes, std::uint64_t at);
    /// Takes the content of an open file without copying it. False where the file system can't.
    bool clone(int from);
    std::uint64_t size() const { return size_; }
    /// The system's code for what went wrong, or 0.
    int error() const { return error_; }
    /// Has to be called at the end: a flush that failed on the way is reported only here.
    int finish();

private:
    void flushSteadily(const std::stop_token& stop);

    const int handle_;
    int error_, flushError_ = 0;
    std::uint64_t size_ = 0;
    /// How much of the file has been written, for the thread that flushes it.
    std::atomic<std::uint64_t> sent_ = 0;
    std::jthread flusher_;
};

/// While it lives, its file counts as unfinished. If the program is killed, the next start removes the file.
class UnfinishedFile {
public:
    explicit UnfinishedFile(const std::filesystem::path& file);
    ~UnfinishedFile();
    UnfinishedFile(const UnfinishedFile&) = delete;
    UnfinishedFile& operator=(const UnfinishedFile&) = delete;

    /// Removes unfinished files that a killed program has left, and from now on notes new ones in this
    /// folder, as links. No other program may use the folder.
    static void keepIn(const std::filesystem::path& folder);

private:
    std::filesystem::path link_;
};

}  // namespace Ks
