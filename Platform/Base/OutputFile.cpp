/*
 * Writes a file while a second thread flushes what is already written. `write` advances `sent_` in
 * steps of 4 MiB; the first step starts the thread and later ones wake it. The thread's errors
 * stay in `flushError_` until `finish` has joined it. Links in a folder mark the files in
 * progress, from which `keepIn` finds the leftovers of an earlier run.
 */
#include "Platform/Base/OutputFile.h"

#include "Platform/Base/FolderEntries.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>

namespace Ks {

OutputFile::OutputFile(const std::filesystem::path& file, int flags)
    : handle_(::open(file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | flags, 0644)),
      error_(handle_ < 0 ? errno : 0) {}

OutputFile::~OutputFile() {
    // The thread flushes through the handle, so it has to end before the handle is closed.
    finish();
    if (handle_ >= 0)
        ::close(handle_);
}

int OutputFile::finish() {
    if (flusher_.joinable()) {
        flusher_.request_stop();
        // A wait only ends when the value has changed; a notification alone isn't enough.
        ++sent_;
        sent_.notify_one();
        flusher_.join();
        error_ = error_ ? error_ : flushError_;
    }
    return error_;
}

bool OutputFile::clone(int from) {
    // A failure leaves `error_` unchanged, so the caller can still write the content instead.
    return error_ == 0 && ::ioctl(handle_, FICLONE, from) == 0;
}

void OutputFile::write(std::string_view bytes, std::uint64_t at) {
    while (!bytes.empty() && error_ == 0) {
        const ssize_t written = ::pwrite(handle_, bytes.data(), bytes.size(), off_t(at));
        if (written < 0 && errno != EINTR)
            error_ = errno;
        // After EINTR this is 0, and the loop tries the same bytes again.
        const auto count = std::size_t(std::max<ssize_t>(written, 0));
        bytes.remove_prefix(count);
        at += count;
    }
    size_ = std::max(size_, at);

    constexpr std::uint64_t step = 4 << 20;
    // Rounded down: at 9 MiB, `whole` is 8 MiB.
    const std::uint64_t whole = size_ / step * step;
    if (whole <= sent_ || error_ != 0)
        return;
    ::sync_file_range(handle_, off_t(sent_), off_t(whole - sent_), SYNC_FILE_RANGE_WRITE);
    sent_ = whole;
    sent_.notify_one();
    if (!flusher_.joinable())
        flusher_ = std::jthread([this](const std::stop_token& stop) { flushSteadily(stop); });
}

void OutputFile::flushSteadily(const std::stop_token& stop) {
    for (;;) {
        // This value has to be read before the check: `finish` first requests the stop and then changes
        // `sent_`, so the wait below always ends.
        const std::uint64_t flushed = sent_;
        if (stop.stop_requested())
            return;
        if (::fdatasync(handle_) != 0)
            flushError_ = errno;
        // Returns at once if `sent_` has grown during the flush.
        sent_.wait(flushed);
    }
}

namespace {
std::atomic<const std::filesystem::path*> folderOfUnfinished = nullptr;
}

UnfinishedFile::UnfinishedFile(const std::filesystem::path& file) {
    const std::filesystem::path* const folder = folderOfUnfinished;
    if (!folder)
        return;
    std::error_code ignored;
    link_ = *folder / file.filename();
    // A relative target would be resolved from the link's folder.
    std::filesystem::create_symlink(std::filesystem::absolute(file, ignored), link_, ignored);
}

UnfinishedFile::~UnfinishedFile() {
    std::error_code ignored;
    if (!link_.empty())
        std::filesystem::remove(link_, ignored);
}

void UnfinishedFile::keepIn(const std::filesystem::path& folder) {
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    for (const auto& link : folderEntries(folder)) {
        // The file goes first: if the program dies in between, the link still leads the next start
        // here.
        std::filesystem::remove(std::filesystem::read_symlink(link, ignored), ignored);
        std::filesystem::remove(link, ignored);
    }
    delete folderOfUnfinished.exchange(new std::filesystem::path(folder));
}

}  // namespace Ks
