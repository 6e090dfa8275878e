/*
 * Checks that designs reach the disk before the database names them. The code replaces the
 * system's flush functions with versions that send every call to the current Disk, if one is set.
 * Disk counts flushes by inode until it sees the database commit, and sleeps a little each time so
 * that parallel flushes overlap. The fixture owns a Disk, and each test sets it only around the
 * operation under test, since a commit during the preparation would end the recording. Afterwards
 * the fixture looks up the content files of the designs and compares their counts.
 */
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Documents/SampleDesigns.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Tests/Support/SignedIn.h"

#include <sys/stat.h>
#include <unistd.h>

using namespace Ks;

namespace {

/// A slow disk. Records which files and folders are flushed before the next change of the database is.
class Disk {
public:
    /// Other threads may still flush when a test has ended, so they share the disk.
    static inline std::atomic<std::shared_ptr<Disk>> current;

    // Reports success without flushing anything. With no current disk the call isn't recorded
    // either, so preparation and other tests run without the delay. The loaded pointer keeps the
    // disk alive until note() has returned, even if the test ends in the meantime.
    static int flush(int file) {
        if (const auto disk = current.load())
            disk->note(file);
        return 0;
    }
    /// How often this file or folder was flushed.
    std::size_t flushes(const std::filesystem::path& path) const {
        // Looks the path up by inode, so a file that was flushed under a temporary name and then
        // renamed is still found. A path that doesn't exist counts as 0.
        struct stat info {};
        return ::stat(path.c_str(), &info) == 0 ? flushed_.count(info.st_ino) : 0;
    }
    int mostAtOnce() const { return mostAtOnce_; }

private:
    void note(int file) {
        std::error_code ignored;
        // Only the descriptor is known here, so Linux's /proc has to tell the name. If that fails,
        // the path is empty and the file is treated like one that isn't the log.
        const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), ignored);
        struct stat info {};
        ::fstat(file, &info);
        {
            const std::lock_guard lock(mutex_);
            // The first flush of a write-ahead log marks the commit. The flag is never reset, so
            // later flushes aren't counted, and a design that is flushed too late shows up with 0
            // flushes.
            isCommitted_ |= path.native().ends_with("-wal");
            if (isCommitted_)
                return;
            flushed_.insert(info.st_ino);
            mostAtOnce_ = std::max(mostAtOnce_, ++now_);
        }
        // Sleeps without the lock. If it were held, other threads couldn't raise now_ during the
        // sleep and mostAtOnce_ would never exceed 1.
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        const std::lock_guard lock(mutex_);
        --now_;
    }

    std::mutex mutex_;
    // A multiset, because the tests must tell one flush of a file from two.
    std::multiset<ino_t> flushed_;
    bool isCommitted_ = false;
    int now_ = 0, mostAtOnce_ = 0;
};

}  // namespace

// These replace the functions of the system for all libraries.
extern "C" __attribute__((visibility("default"))) int fsync(int file) {
    return Disk::flush(file);
}
// Libraries may use either function, so both lead to the same count. A file that is flushed once
// through each has 2 flushes.
extern "C" __attribute__((visibility("default"))) int fdatasync(int file) {
    return Disk::flush(file);
}

namespace {

class SlowDisk : public testing::Test, protected Tests::SignedIn {
protected:
    // Also takes the disk away if a test is left early, so that later tests don't record into it.
    ~SlowDisk() { Disk::current.store(nullptr); }

    /// Returns the number of designs in the folder, including configurations. Expects that each of them was
    /// flushed exactly once before the database.
    std::size_t flushedDesigns(const HString& folder) const {
        auto items = service.items(folder);
        // Iterates over a copy, since push_back() below can reallocate items and would invalidate
        // the iterators of the loop.
        for (const Store::Item& item : std::vector(items)) {
            for (const auto& [row, member] : Store::configurationsOf(item.id))
                items.push_back(member);
        }
        for (const Store::Item& item : items) {
            const auto content = service.content(item.tipVersionId());
            EXPECT_EQ(disk->flushes(content), 1u) << item.name;
            // At least once rather than exactly once, since several content files can share a
            // folder. The folder needs a flush of its own for the new directory entry to be
            // durable.
            EXPECT_GE(disk->flushes(content.parent_path()), 1u) << item.name;
        }
        return items.size();
    }

    const std::shared_ptr<Disk> disk = std::make_shared<Disk>();
};

TEST_F(SlowDisk, FlushesACopiedFolderOnceAndTogetherBeforeTheProjectListsIt) {
    Status status;
    const auto samples = makeSampleDesigns(Tests::newFolder(), status, SampleLineages::own);
    const HString source = ownFolder(), target = ownFolder();
    constexpr int rounds = 5;
    for (int i = 0; i < rounds; ++i) {
        for (const SampleDesign& sample : samples) {
            // The extension is stored without its dot, so ".v3d" becomes "v3d". Each round gets
            // new lineage ids, so the same samples count as different designs.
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
    // From here on flushes are recorded. The designs stored above have already committed to the
    // database, which would have closed the record.
    Disk::current.store(disk);
    const Status copied = browser.doCopyMove(false, R"([{"id": ")" + source + R"("}])", destination);
    Disk::current.store(nullptr);
    ASSERT_TRUE(copied.isOk()) << ToHString(copied.toString());
    const HString copy = service.folders(target).at(0).id;
    EXPECT_EQ(service.items(copy).size(), rounds * samples.size());
    EXPECT_GT(flushedDesigns(copy), rounds * samples.size()) << "the configurations are copied too";
    // Flushing one design after the other would give 1 here. At least 5 flushes must have been in
    // progress together.
    EXPECT_GT(disk->mostAtOnce(), 4);
}

TEST_F(SlowDisk, FlushesTheDesignsOfAnArchiveOnceBeforeTheProjectListsThem) {
    const auto projects = service.projects(service.hubs().at(0).id);
    const auto samples =
        service.items(std::ranges::find_if(projects, &Store::Project::isSample)->rootFolderId);
    // Picks an assembly that references other designs, so that the archive holds more than one and
    // the last check can expect more than 1.
    const auto assembly = std::ranges::find_if(samples, [this](const Store::Item& item) {
        return item.extension == "v3d" && !service.references(item.tipVersionId()).empty();
    });
    ASSERT_NE(assembly, samples.end());
    const auto archive = Tests::newFolder() / "assembly.v3z";
    ASSERT_TRUE(ExportedDistributedDesignFile(archive).writeStored(assembly->id).isOk());

    const HString folder = ownFolder();
    CloudService::QueueItem item;
    item.id = "import";
    item.lineageUrn = Store::newLineageId();
    item.parentFolderUrn = folder;
    item.target = CloudService::QueueItem::Target::newItem;
    item.arguments["isArchive"] = true;
    item.arguments["sources"] = JSONNode("[]");
    item.arguments["sources"].push_back(archive.string());
    CloudService::QueuedImport import(item);
    Disk::current.store(disk);
    Store::Version created;
    Status status = import.prepare();
    // Stores only what was prepared successfully. The disk is removed before the assertion, so a
    // failure doesn't leave it in place.
    if (status.isOk())
        status += import.store(created);
    Disk::current.store(nullptr);
    ASSERT_TRUE(status.isOk()) << ToHString(status.toString());
    EXPECT_GT(flushedDesigns(folder), 1u);
}

}  // namespace
