#include "Platform/Base/SharedFiles.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"

namespace fs = std::filesystem;

namespace Ks {

namespace {

void giveOwnBlocks(const fs::path& file) {
    std::error_code gone;
    if (fs::hard_link_count(file, gone) < 2 || gone)
        return;
    // If there is little room on the disk, the file stays shared, so that there is room for the next save.
    const bool hasRoom = fs::space(file, gone).available / 2 >= fs::file_size(file, gone);
    const auto copy = [&](const fs::path& beside) {
        const Status copied = FileUtil::copy(file, beside);
        // Whoever is reading the file, as for an archive, would take it for changed.
        fs::last_write_time(beside, fs::last_write_time(file, gone), gone);
        return copied;
    };
    const Status status = hasRoom ? FileUtil::writeFile(file, copy) : FileUtil::failure(file, ENOSPC);
    if (status.isError())
        appLog(LogType::warning, L"A file still shares its blocks with another one: " + status.toString());
}

void lookThrough(const fs::path& folder, const std::stop_token& stop) {
    std::error_code ignored;
    for (fs::recursive_directory_iterator each(folder, ignored), end; each != end && !stop.stop_requested();
         each.increment(ignored)) {
        // Files whose names begin with a dot are still being written.
        if (each->is_regular_file(ignored) && !each->path().filename().native().starts_with('.'))
            giveOwnBlocks(*each);
    }
}

}  // namespace

SharedFiles* SharedFiles::get() {
    static auto* const instance = new SharedFiles;
    return instance;
}

void SharedFiles::separate(const fs::path& fileOrFolder) {
    const std::lock_guard lock(mutex_);
    waiting_.insert(fileOrFolder);
    if (!thread_.joinable())
        thread_ = std::jthread([this](const std::stop_token& stop) { run(stop); });
    changed_.notify_one();
}

void SharedFiles::finish() {
    std::jthread running;
    const std::lock_guard lock(mutex_);
    running.swap(thread_);
}

void SharedFiles::run(const std::stop_token& stop) {
    constexpr std::chrono::seconds moment(5);
    std::unique_lock lock(mutex_);
    while (changed_.wait(lock, stop, [this] { return !waiting_.empty(); })) {
        // Waits until there were no new files for a moment, so that this work doesn't slow down saves that
        // follow each other closely. After one minute it begins anyway.
        const auto latest = std::chrono::steady_clock::now() + 12 * moment;
        std::size_t known = 0;
        do
            known = waiting_.size();
        while (changed_.wait_for(lock, stop, moment, [&] { return waiting_.size() != known; }) &&
               std::chrono::steady_clock::now() < latest);

        const auto files = std::exchange(waiting_, {});
        lock.unlock();
        for (const fs::path& file : files) {
            if (std::error_code ignored; fs::is_directory(file, ignored))
                lookThrough(file, stop);
            else
                giveOwnBlocks(file);
        }
        lock.lock();
    }
}

}  // namespace Ks
