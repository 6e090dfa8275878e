#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <thread>

namespace Tests {

/// Another program that changes one byte of the file, after somebody has begun to open it and before he
/// reads.
class ChangedFile {
public:
    explicit ChangedFile(const std::filesystem::path& file)
        : file_(::open(file.c_str(), O_RDWR | O_CLOEXEC)) {
        // The system's clock for files has coarse steps.
        std::filesystem::last_write_time(
            file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
        std::signal(SIGIO, SIG_IGN);
        // With this lease, the system holds back everybody else who opens the file.
        isHeld_ = ::fcntl(file_, F_SETLEASE, F_WRLCK) == 0;
    }
    ~ChangedFile() {
        program_ = {};
        ::close(file_);
    }
    ChangedFile(const ChangedFile&) = delete;
    ChangedFile& operator=(const ChangedFile&) = delete;

    bool isHeld() const { return isHeld_; }

private:
    void run(const std::stop_token& isOver) const {
        while (!isOver.stop_requested() && ::fcntl(file_, F_GETLEASE) == F_WRLCK)
            std::this_thread::yield();
        char byte = 0;
        if (::pread(file_, &byte, 1, 0) == 1)
            ::pwrite(file_, &byte, 1, 0);
        ::fcntl(file_, F_SETLEASE, F_UNLCK);
    }

    const int file_;
    bool isHeld_ = false;
    std::jthread program_{[this](const std::stop_token& isOver) { run(isOver); }};
};

}  // namespace Tests
