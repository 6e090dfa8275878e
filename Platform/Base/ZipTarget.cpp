/*
 * Lets libzip write a new archive through a sink that gathers its small writes into large blocks.
 * libzip drives the sink with commands: it begins a write, then writes, asks for the position or
 * seeks, and commits at the end. Bytes wait in memory until the block is full or a seek or commit
 * forces them out, so the position in the file and the waiting bytes together tell where libzip
 * stands. The sink belongs to the libzip source, whose free command deletes it.
 */
#include "Platform/Base/ZipTarget.h"

#include "Platform/Base/LongWork.h"

#include <fcntl.h>
#include <unistd.h>
#include <zip.h>

namespace Ks {

namespace {

/// What libzip writes into. Its own files write 4 KB at a time.
class Target {
public:
    Target(std::filesystem::path file, std::uint64_t expectedSize)
        : file_(std::move(file)), expectedSize_(std::max<std::uint64_t>(expectedSize, 1)) {
        zip_error_init(&error_);
    }
    ~Target() {
        if (handle_ >= 0)
            ::close(handle_);
        zip_error_fini(&error_);
    }

    zip_int64_t perform(void* data, zip_uint64_t size, zip_source_cmd_t command) {
        switch (command) {
            case ZIP_SOURCE_SUPPORTS:
                return ZIP_SOURCE_SUPPORTS_WRITABLE;
            case ZIP_SOURCE_STAT:
                return fail(ZIP_ER_READ, ENOENT);  // there is nothing to read: the archive is new
            case ZIP_SOURCE_BEGIN_WRITE:
                handle_ = ::open(file_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
                return handle_ < 0 ? fail(ZIP_ER_OPEN, errno) : 0;
            case ZIP_SOURCE_WRITE:
                block_.append(static_cast<const char*>(data), size);
                // Reports the bytes as written though they may only wait in the block, so a full
                // disk can show up at a later write, a seek or the commit.
                return block_.size() < blockSize || writeBlock() ? zip_int64_t(size) : -1;
            case ZIP_SOURCE_TELL_WRITE:
                return zip_int64_t(position_ + block_.size());
            case ZIP_SOURCE_SEEK_WRITE:
                return seek(data, size);
            case ZIP_SOURCE_COMMIT_WRITE:
                return writeBlock() ? 0 : -1;
            case ZIP_SOURCE_ERROR:
                return zip_error_to_data(&error_, data, size);
            case ZIP_SOURCE_FREE:
                delete this;
                return 0;
            default:
                return 0;  // whoever named the file removes it after a failure
        }
    }

private:
    /// Small enough to stay in the processor's cache.
    static constexpr std::size_t blockSize = 512 << 10;
    static constexpr std::uint64_t sendSize = 4 << 20;

    zip_int64_t fail(int code, int systemCode) {
        zip_error_set(&error_, code, systemCode);
        return -1;
    }

    zip_int64_t seek(void* data, zip_uint64_t size) {
        // The waiting bytes belong at the old position, so they go out before it changes. This
        // also brings `end_` up to date for seeks that count from the end.
        if (!writeBlock())
            return -1;
        const zip_int64_t position = zip_source_seek_compute_offset(position_, end_, data, size, &error_);
        if (position < 0)
            return -1;
        position_ = std::uint64_t(position);
        return 0;
    }

    bool writeBlock() {
        if (progress_.isCancelled())
            return fail(ZIP_ER_WRITE, ECANCELED), false;
        for (std::string_view left = block_; !left.empty();) {
            // After an interruption nothing counts as written and the same bytes are tried again;
            // a partial write goes on with the rest.
            const ssize_t written = ::pwrite(handle_, left.data(), left.size(), off_t(position_));
            if (written < 0 && errno != EINTR)
                return fail(ZIP_ER_WRITE, errno), false;
            const auto count = std::size_t(std::max<ssize_t>(written, 0));
            left.remove_prefix(count);
            position_ += count;
        }
        block_.clear();
        end_ = std::max(end_, position_);
        // Only whole steps of 4 MB are sent: with `end_` at 9 MB and `sent_` at 4 MB, `whole` is 8
        // MB and the range from 4 to 8 MB starts.
        if (const auto whole = end_ / sendSize * sendSize; whole > sent_) {
            ::sync_file_range(handle_, off_t(sent_), off_t(whole - sent_), SYNC_FILE_RANGE_WRITE);
            sent_ = whole;
            progress_.report(std::min(1.0, double(end_) / double(expectedSize_)));
        }
        return true;
    }

    const std::filesystem::path file_;
    const std::uint64_t expectedSize_;
    Progress& progress_ = Progress::current();
    int handle_ = -1;
    zip_error_t error_;
    std::string block_;
    /// Where the block belongs, where the file ends, and up to where it is on its way to the disk.
    std::uint64_t position_ = 0, end_ = 0, sent_ = 0;
};

}  // namespace

::zip* createZipFile(const std::filesystem::path& file, std::uint64_t expectedSize) {
    const auto perform = [](void* target, void* data, zip_uint64_t size, zip_source_cmd_t command) {
        return static_cast<Target*>(target)->perform(data, size, command);
    };
    auto* const target = new Target(file, expectedSize);
    zip_source_t* const source = zip_source_function_create(perform, target, nullptr);
    if (!source) {
        delete target;
        return nullptr;
    }
    zip_t* const archive = zip_open_from_source(source, ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    // A source that could not be opened still belongs to this function. Freeing it also deletes
    // the target through ZIP_SOURCE_FREE, so the target must not be deleted here as well.
    if (!archive)
        zip_source_free(source);
    return archive;
}

}  // namespace Ks
