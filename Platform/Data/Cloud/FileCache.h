#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"

#include <functional>
#include <map>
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
    /// Remembers the record of a file.
    Status save(const CloudFile& file);
    /// Changes the record of a file, if there is one.
    void change(const Path& file, const std::function<void(CloudFile&)>& change);
    /// Removes the file with its whole folder.
    Status remove(const Path& file);

    /// Where a file belongs. `version` is 0 for the copy that people work on.
    Path place(std::string_view lineageUrn, int version, const IString& name,
               std::string_view extension) const;

private:
    void load() const;

    mutable std::recursive_mutex mutex_;
    Path folder_;
    mutable bool loaded_ = false;
    /// By the names of their folders.
    mutable std::map<HString, CloudFile> files_;
};

/// Puts the same content at another place at once: shared where the file system allows it, else copied and
/// flushed. `SharedFiles` has to separate the path that nobody else replaces.
Status shareFile(const std::filesystem::path& from, const std::filesystem::path& to);
/// A real copy, for files that others may change.
Status copyFile(const std::filesystem::path& from, const std::filesystem::path& to);

}  // namespace Ks::CloudService
