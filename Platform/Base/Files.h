#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <functional>
#include <optional>

namespace Ks {

namespace FileUtil {

/// The whole file, or nothing when it can't be read.
std::optional<HString> readTextFile(const std::filesystem::path& file);

/// Writes beside the target, flushes and renames into place: readers see the old file or the new one, and
/// after a crash one of the two is there.
Status writeFile(const std::filesystem::path& file, std::string_view content);
/// The same for content that a function produces in a file whose name it is given.
Status writeFile(const std::filesystem::path& file,
                 const std::function<Status(const std::filesystem::path&)>& produce);

/// Puts the same bytes into another file, with the same permissions. File systems that can share blocks until
/// one of the files is changed copy none. `written` hears how many are there.
Status copy(const std::filesystem::path& source, const std::filesystem::path& target,
            const std::function<void(std::uint64_t)>& written = {});

/// Makes what was written to a file, or the names in a folder, survive a power cut.
Status flush(const std::filesystem::path& path);

/// The file that a person or script names. A relative path starts at the current folder.
std::filesystem::path fullPath(std::wstring_view name);
/// The one path of a file, which need not exist yet, without links on the way. Empty for an empty one.
std::filesystem::path realPath(const std::filesystem::path& path);
/// An error when the folder of a file that is to be written doesn't exist.
Status checkFolder(const std::filesystem::path& file);

/// Whether a path lies in a folder, at any depth.
bool isBelow(const std::filesystem::path& path, const std::filesystem::path& folder);

/// Takes all permissions of a file or folder from everybody but its owner.
void makePrivate(const std::filesystem::path& path);
/// Creates the folder if needed, makes it private and returns it.
std::filesystem::path makePrivateFolder(const std::filesystem::path& folder);

/// What the system's error `code` at a file means, for people. The code of a full disk is "DISK_FULL", of all
/// else "FILE".
Status failure(const std::filesystem::path& file, int code);

}  // namespace FileUtil

/// A file that goes away with this object. It lies in the data folder: the system's temporary one is small or
/// in memory on many computers, and the service takes a file from here without copying it.
class TemporaryFile {
public:
    explicit TemporaryFile(std::string_view extension = {});
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    const std::filesystem::path& path() const { return path_; }

    /// Where they lie. A program that was killed may have left some.
    static std::filesystem::path folder();
    /// A new path in the system's temporary folder. Characters of `name` that file names shouldn't have are
    /// left out.
    static std::filesystem::path generate(std::string_view name, std::string_view extension);

private:
    std::filesystem::path path_;
};

/// The folders of the program.
class PathInfo {
public:
    /// Everything the program keeps lies below this folder. Empty: the usual folders of the desktop.
    static void dataDirectory(const std::filesystem::path& folder);

    static std::filesystem::path coreAddInDirectory();
    static std::filesystem::path optionsDirectory();
    static std::filesystem::path scriptsDirectory();
    static std::filesystem::path cloudCacheDirectory();
    static std::filesystem::path userDataDirectory();
    static std::filesystem::path userDataDirectoryLocal();
    /// Has a folder for everybody who has signed in here, with what waits for its upload.
    static std::filesystem::path uploadsDirectory();
    static std::filesystem::path logDirectory();
    static std::filesystem::path crashRecoveryDirectory();
    static std::filesystem::path testSampleDirectory();
};

}  // namespace Ks
