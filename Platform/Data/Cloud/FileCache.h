#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"

#include <boost/multi_index/key.hpp>
#include <boost/multi_index/ordered_index.hpp>
#include <boost/multi_index_container.hpp>

#include <functional>
#include <mutex>
#include <optional>

namespace Ks::CloudService {

/// The cached designs of one user: a folder for each item with its file, its picture and its record. An older
/// version has a folder of its own, so that it never replaces the copy that people work on. Usable from any
/// thread.
class FileCache {
public:
    using Path = std::filesystem::path;

    /// Takes up a folder. Without one, there are no files.
    void open(const Path& folder);
    Path folder() const;

    std::optional<CloudFile> byPath(const Path& file) const;
    /// By version, or by lineage: then the copy that people work on, else the newest one.
    std::optional<CloudFile> byId(std::string_view urn) const;
    std::vector<CloudFile> files() const;
    /// All cached versions of a design.
    std::vector<CloudFile> files(const HString& lineageUrn) const;
    std::optional<int> newestVersion(const HString& lineageUrn) const;
    /// Remembers the record of a file.
    Status save(const CloudFile& file);
    /// Comes before a file is replaced and its new record saved. When the program ends between the two, the
    /// next `open` finds out which version is there.
    Status announce(const CloudFile& file);
    /// Changes the record of a file, if there is one.
    void change(const Path& file, const std::function<void(CloudFile&)>& change);
    /// Removes the file with its whole folder.
    Status remove(const Path& file);

    /// Where a file belongs. `version` is 0 for the copy that people work on.
    Path place(std::string_view lineageUrn, int version, const IString& name,
               std::string_view extension) const;

private:
    struct Entry {
        /// The name of its folder.
        HString folder;
        CloudFile file;
        const HString& lineage() const { return file.lineageUrn; }
        bool isWorkingCopy() const { return folder.find(".v") == HString::npos; }
    };
    struct ByLineage {};
    using Entries = boost::multi_index_container<
        Entry,
        boost::multi_index::indexed_by<
            boost::multi_index::ordered_unique<boost::multi_index::key<&Entry::folder>>,
            boost::multi_index::ordered_unique<boost::multi_index::tag<ByLineage>,
                                               boost::multi_index::key<&Entry::lineage, &Entry::folder>>>>;

    auto versionsOf(const HString& lineageUrn) const;
    Status write(const CloudFile& file, std::unique_lock<std::mutex> writing);

    /// Held while the disk is changed. Whoever only looks something up doesn't wait for that.
    std::mutex writing_;
    mutable std::mutex mutex_;
    Path folder_;
    Entries entries_;
};

/// Puts the same content at another place at once: shared where the file system allows it, else copied and
/// flushed. `SharedFiles` has to separate the path that nobody else replaces.
Status shareFile(const std::filesystem::path& from, const std::filesystem::path& to);
/// A real copy, for files that others may change.
Status copyFile(const std::filesystem::path& from, const std::filesystem::path& to);

}  // namespace Ks::CloudService
