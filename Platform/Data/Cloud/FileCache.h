#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"

#include <boost/multi_index/key.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index_container.hpp>

#include <array>
#include <functional>
#include <mutex>
#include <optional>
#include <vector>

namespace Ks::CloudService {

/// Lets one thread at a time work in each folder of the cache. On a slow disk, a thread spends most of its
/// time waiting for flushes, and threads that work in different folders do that together.
class FolderLocks {
public:
    /// Locks the folder of a file.
    std::unique_lock<std::mutex> lock(const std::filesystem::path& file) {
        const std::size_t number = hash_value(file.lexically_normal().parent_path());
        return std::unique_lock(locks_[number % locks_.size()]);
    }
    std::vector<std::unique_lock<std::mutex>> lockAll() { return {locks_.begin(), locks_.end()}; }

private:
    /// Some folders share a lock.
    std::array<std::mutex, 32> locks_;
};

/// The cached designs of one user. Each has a folder with its working copy, its thumbnail and its record.
/// Earlier versions have other folders, so that they never replace it. Can be used on any thread.
class FileCache {
public:
    using Path = std::filesystem::path;

    /// Opens a cache folder. With an empty path the cache is closed and has no files.
    void open(const Path& folder);
    Path folder() const;

    std::optional<CloudFile> byPath(const Path& file) const;
    /// `urn` is a version or a lineage. For a lineage the working copy is returned, or the newest version if
    /// there is none.
    std::optional<CloudFile> byId(std::string_view urn) const;
    std::vector<CloudFile> files() const;
    /// The files whose `openArguments` have this key.
    std::vector<CloudFile> filesWith(const char* argument) const;
    /// All cached versions of a design.
    std::vector<CloudFile> files(const HString& lineageUrn) const;
    std::optional<int> newestVersion(const HString& lineageUrn) const;
    /// Stores the record of a file.
    Status save(const CloudFile& file);
    /// Has to be called before a version from the service replaces a file, with the record that is saved
    /// afterwards. If the program is killed in between, the next `open` keeps the record that fits the file.
    Status announce(const CloudFile& file);
    /// Changes the record of a file, if there is one.
    void change(const Path& file, const std::function<void(CloudFile&)>& change);
    /// Removes the file together with its folder.
    Status remove(const Path& file);

    /// Returns a new path for a file that isn't complete yet, in the same cache as `file`. What a killed
    /// program has left there is deleted by the next `open`.
    static Path placeForIncomplete(const Path& file);
    /// Returns the path for a file. `version` is 0 for the working copy.
    Path place(std::string_view lineageUrn, int version, const IString& name,
               std::string_view extension) const;

private:
    struct Entry {
        /// The name of its folder.
        HString folder;
        CloudFile file;
        const HString& lineage() const { return file.lineageUrn; }
    };
    struct ByLineage {};
    using Entries = boost::multi_index_container<
        Entry,
        boost::multi_index::indexed_by<
            boost::multi_index::ordered_unique<boost::multi_index::key<&Entry::folder>>,
            boost::multi_index::ordered_unique<boost::multi_index::tag<ByLineage>,
                                               boost::multi_index::key<&Entry::lineage, &Entry::folder>>>>;

    auto versionsOf(const HString& lineageUrn) const;
    /// With `hasHappened`, the cache knows the file's new state even if the record can't be written, as on a
    /// full disk. Otherwise the user's own upload would be taken for a newer version of somebody else.
    Status write(const CloudFile& file, std::unique_lock<std::mutex> writing, bool hasHappened = false);

    /// Locked while files are written. Lookups don't need it, so they don't wait.
    FolderLocks writing_;
    mutable std::mutex mutex_;
    Path folder_;
    Entries entries_;
};

/// Returns the picture beside a cached design; empty if there is none. Downloaded pictures aren't flushed, so
/// a power failure may have cut one off. Such a picture counts as missing.
std::filesystem::path pictureBeside(const std::filesystem::path& design);

/// Creates a file with the same content, as a hard link if possible, otherwise as a flushed copy. A program
/// that writes to one of two linked files changes both. So if both remain, the caller has to pass one of the
/// paths to `SharedFiles::separate`, which soon gives that file its own blocks on the disk. Nobody may
/// replace that file meanwhile.
Status shareFile(const std::filesystem::path& from, const std::filesystem::path& to);
/// Creates a real copy, for files that other programs may change.
Status copyFile(const std::filesystem::path& from, const std::filesystem::path& to);

}  // namespace Ks::CloudService
