#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/SampleDesigns.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Tests/Support/SignedIn.h"

#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace Ks;

namespace {

/// A slow disk. Records which files and folders are flushed before the next change of the database is.
class Disk {
public:
    /// Other threads may still flush when a test has ended, so they share the disk.
    static inline std::atomic<std::shared_ptr<Disk>> current;

    static int flush(int file, long call) {
        if (const auto disk = current.load())
            disk->note(file);
        return int(::syscall(call, file));
    }
    /// How often this file or folder was flushed.
    std::size_t flushes(const std::filesystem::path& path) const {
        struct stat info {};
        return ::stat(path.c_str(), &info) == 0 ? flushed_.count(info.st_ino) : 0;
    }
    int mostAtOnce() const { return mostAtOnce_; }

private:
    void note(int file) {
        std::error_code ignored;
        const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), ignored);
        struct stat info {};
        ::fstat(file, &info);
        {
            const std::lock_guard lock(mutex_);
            isCommitted_ |= path.native().ends_with("-wal");
            if (isCommitted_)
                return;
            flushed_.insert(info.st_ino);
            mostAtOnce_ = std::max(mostAtOnce_, ++now_);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        const std::lock_guard lock(mutex_);
        --now_;
    }

    std::mutex mutex_;
    std::multiset<ino_t> flushed_;
    bool isCommitted_ = false;
    int now_ = 0, mostAtOnce_ = 0;
};

}  // namespace

// These replace the functions of the system for all libraries.
extern "C" __attribute__((visibility("default"))) int fsync(int file) {
    return Disk::flush(file, SYS_fsync);
}
extern "C" __attribute__((visibility("default"))) int fdatasync(int file) {
    return Disk::flush(file, SYS_fdatasync);
}

namespace {

class CopiedFolder : public testing::Test, protected Tests::SignedIn {};

TEST_F(CopiedFolder, IsFlushedOnceAndTogetherBeforeTheProjectListsIt) {
    Status status;
    const auto samples = makeSampleDesigns(Tests::newFolder(), status, SampleLineages::own);
    const HString source = ownFolder(), target = ownFolder();
    constexpr int rounds = 5;
    for (int i = 0; i < rounds; ++i) {
        for (const SampleDesign& sample : samples) {
            Store::DesignVersion design({.itemId = Store::newLineageId(),
                                         .name = ToHString(sample.name),
                                         .extension = sample.file.extension().string().substr(1),
                                         .subType = sample.subType,
                                         .properties = sample.properties,
                                         .file = sample.file});
            Store::Version created;
            ASSERT_TRUE(design.prepare().isOk());
            ASSERT_TRUE(design.store(source, created).isOk());
        }
    }
    auto& browser = *CloudBrowser::Browser::get();
    const IString destination = browser.getCachedFolderById(target)->mergedProjectJson().toIString();
    const auto disk = std::make_shared<Disk>();
    Disk::current.store(disk);
    const Status copied = browser.doCopyMove(false, R"([{"id": ")" + source + R"("}])", destination);
    Disk::current.store(nullptr);
    ASSERT_TRUE(copied.isOk()) << ToHString(copied.toString());

    auto copies = service.items(service.folders(target).at(0).id);
    ASSERT_EQ(copies.size(), rounds * samples.size());
    for (const Store::Item& copy : std::vector(copies)) {
        for (const auto& [row, member] : Store::configurationsOf(copy.id))
            copies.push_back(member);
    }
    EXPECT_GT(copies.size(), rounds * samples.size());
    for (const Store::Item& copy : copies) {
        const auto content = service.content(copy.tipVersionId());
        EXPECT_EQ(disk->flushes(content), 1u) << copy.name;
        EXPECT_GE(disk->flushes(content.parent_path()), 1u) << copy.name;
    }
    EXPECT_GT(disk->mostAtOnce(), 4);
}

}  // namespace
