#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <thread>

namespace Ks {

/// A file that is being written. A large one is flushed again and again meanwhile, so that the flush at its
/// end finds little left to do and nobody else waits long for the disk. After a failure the rest does
/// nothing.
class OutputFile {
public:
    /// The flags decide what happens to a file that is there, O_TRUNC or O_EXCL.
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
    /// Call it at the end, since a flush on the way may have failed, and the next one wouldn't say so.
    int finish();

private:
    void flushSteadily(const std::stop_token& stop);

    const int handle_;
    int error_, flushError_ = 0;
    std::uint64_t size_ = 0;
    /// The part that is on its way to the disk.
    std::atomic<std::uint64_t> sent_ = 0;
    std::jthread flusher_;
};

/// While it lives, a file counts as half written, and goes with the next start should the program be killed.
class UnfinishedFile {
public:
    explicit UnfinishedFile(const std::filesystem::path& file);
    ~UnfinishedFile();
    UnfinishedFile(const UnfinishedFile&) = delete;
    UnfinishedFile& operator=(const UnfinishedFile&) = delete;

    /// Removes what a killed program has left, and has links to such files kept in this folder from now on.
    /// Until then nobody keeps any. No other program may use the folder.
    static void keepIn(const std::filesystem::path& folder);

private:
    std::filesystem::path link_;
};

}  // namespace Ks
