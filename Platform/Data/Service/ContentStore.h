#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <set>

namespace Ks::Store {

/// The stored files, one for each content and named by its hash. They are never changed in place.
class ContentStore {
public:
    explicit ContentStore(std::filesystem::path folder);

    /// Keeps the content of a file and answers its name. With `share` the file itself is linked, until there
    /// is time to copy it: only for files that nobody changes in place meanwhile. When this returns, the
    /// content survives a power cut.
    Status add(const std::filesystem::path& file, bool share, HString& name);
    std::filesystem::path path(const HString& name) const;

    /// The seal ties the contents to one state of the database, which holds the same text. Empty: none.
    HString seal() const;
    Status seal(const HString& text);

    /// Brings back those of `used` that were put aside. Returns whether all of them are there.
    bool gather(const std::set<HString>& used);
    /// What is stored besides `used`.
    std::vector<std::filesystem::path> others(const std::set<HString>& used) const;
    /// Moves a stored file to where people can get at it, and from where `gather` fetches it.
    void putAside(const std::filesystem::path& file);
    std::filesystem::path asideFolder() const { return folder_.parent_path() / "put aside"; }

private:
    /// Of all that is stored.
    std::set<HString> names() const;

    const std::filesystem::path folder_;
};

/// Names a file's content.
Status hashFile(const std::filesystem::path& file, HString& hash);
/// Begins to name the content of a complete file while the disk still works on it. It is added next, under
/// this or another path.
void hashAhead(const std::filesystem::path& file);
/// The same as `hashFile`, but the file that was named last is not read again unless it has changed.
Status nameOf(const std::filesystem::path& file, HString& name);

/// Puts the same bytes at `target`, as a hard link if the file system allows it and `share` is set, else as a
/// copy.
Status linkOrCopy(const std::filesystem::path& source, const std::filesystem::path& target, bool share);

}  // namespace Ks::Store
