#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <thread>

namespace Ks {

/// A file that is being written. Meanwhile a thread flushes a large file again and again, so that the last
/// flush takes little time. The caller does that one itself, for example with `FileUtil::flush`. After an
/// error, all further calls do nothing.
class OutputFile {
public:
    /// `flags` has O_TRUNC to replace the content of an existing file, or O_EXCL to fail if the file exists.
    OutputFile(const std::filesystem::path& file, int flags);
    ~OutputFile();
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    void write(std::string_view bytes, std::uint64_t at);
    /// Makes the content the same as that of an open file, without copying it. Returns false if the file
    /// system can't do that.
    bool clone(int from);
    std::uint64_t size() const { return size_; }
    /// The system's error code, or 0.
    int error() const { return error_; }
    /// Has to be called at the end. Returns the error code, also for errors of earlier flushes, which `error`
    /// doesn't report before this call.
    int finish();

private:
    void flushSteadily(const std::stop_token& stop);

    const int handle_;
    int error_, flushError_ = 0;
    std::uint64_t size_ = 0;
    /// The system was told to write this many bytes to the disk. Each change wakes the flushing thread.
    std::atomic<std::uint64_t> sent_ = 0;
    std::jthread flusher_;
};

/// While this object exists, the file is marked as unfinished. If the program is killed, the next start
/// deletes the file.
class UnfinishedFile {
public:
    explicit UnfinishedFile(const std::filesystem::path& file);
    ~UnfinishedFile();
    UnfinishedFile(const UnfinishedFile&) = delete;
    UnfinishedFile& operator=(const UnfinishedFile&) = delete;

    /// Deletes the unfinished files of a killed program. From now on, this folder contains a link to each
    /// unfinished file. No other program may use the folder.
    static void keepIn(const std::filesystem::path& folder);

private:
    std::filesystem::path link_;
};

}  // namespace Ks
