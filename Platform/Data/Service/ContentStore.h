#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <functional>
#include <mutex>
#include <set>

namespace Ks::Store {

/// The stored files. Equal content is stored once, under its hash as name, and never changed.
class ContentStore {
public:
    explicit ContentStore(std::filesystem::path folder);

    /// Stores the content of a file and returns its name. With `share`, the store begins with a hard link to
    /// the file and replaces it by a copy in the background, so nobody may change the file in place until
    /// then. When this returns, the content survives a power cut.
    Status add(const std::filesystem::path& file, bool share, HString& name);
    std::filesystem::path path(const HString& name) const;

    /// The files that `add` has stored since the last call. Some may be of versions that were then refused.
    std::vector<HString> takeAdded();

    /// A seal is a random text that the database has too. It is the name of an empty file, so that a backup
    /// that is copied over this folder brings another seal, but doesn't replace the one that is here.
    std::set<HString> seals() const;
    /// Replaces all seals by this one. After a power cut the former one can be back until `keepSeal` returns.
    Status seal(const HString& text);
    /// Flushes the last seal, unless this object has done that before.
    Status keepSeal();

    /// Restores those of `used` that were put aside. Returns whether all of them exist.
    bool gather(const std::set<HString>& used);
    /// The stored files that are not in `used`.
    std::vector<std::filesystem::path> others(const std::set<HString>& used) const;
    /// Moves a stored file to a folder for the user, from which `gather` can restore it. A design's file gets
    /// a name that says which design it is, and when it was saved.
    void putAside(const std::filesystem::path& file);
    std::filesystem::path asideFolder() const { return folder_.parent_path() / "put aside"; }

private:
    /// The names of all stored files.
    std::set<HString> names() const;

    const std::filesystem::path folder_;
    /// False at the start, since an earlier run may have ended before it flushed its last seal.
    bool isSealKept_ = false;
    std::mutex addedMutex_;
    std::vector<HString> added_;
};

/// Computes the hash of a file, under which its content is stored.
Status hashFile(const std::filesystem::path& file, HString& hash);
/// Returns a function for `ZipPackage::save`, which calls it while it writes a file. It hashes each finished
/// part in the background, so that `nameOf` needs less time afterwards. The last call has `from` 0 and is for
/// the whole file. Then the file may be renamed, but call `nameOf` before another file is hashed, since only
/// the last result is kept.
std::function<void(const std::filesystem::path& file, std::uint64_t from, std::uint64_t to)> hashAhead();
/// The same as `hashFile`, but remembers the result for the last file until that changes.
Status nameOf(const std::filesystem::path& file, HString& name);

/// Makes `target` have the same bytes: with `share` as a hard link if the file system allows it, else as a
/// copy.
Status linkOrCopy(const std::filesystem::path& source, const std::filesystem::path& target, bool share);

}  // namespace Ks::Store
