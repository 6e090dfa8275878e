#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>
#include <functional>
#include <optional>

namespace Ks {

namespace FileUtil {

/// Returns the content of the file, or no value when it can't be read.
std::optional<HString> readTextFile(const std::filesystem::path& file);

/// Writes a new file beside the target, flushes it and renames it. Other programs see the old content or the
/// new one, never a part, and after a crash one of the two exists. Files in `TemporaryFile::folder` aren't
/// flushed, since the next start deletes them. The service flushes those that it takes over.
Status writeFile(const std::filesystem::path& file, std::string_view content);
/// Does the same with a file that `produce` writes. Its parameter is the path to write to.
Status writeFile(const std::filesystem::path& file,
                 const std::function<Status(const std::filesystem::path&)>& produce);

/// Copies the content and the permissions. The owner can write the copy even if the source is
/// write-protected. If the file system can share blocks between files, nothing is copied until one of the
/// files changes. Otherwise `written` is called with the number of bytes so far.
Status copy(const std::filesystem::path& source, const std::filesystem::path& target,
            const std::function<void(std::uint64_t)>& written = {});

/// Flushes a file, or the list of names in a folder, to the disk, so that it isn't lost in a power cut.
Status flush(const std::filesystem::path& path);

/// Returns the absolute path for a name that a user or a script has entered. Relative names start at the
/// current folder.
std::filesystem::path fullPath(std::wstring_view name);
/// Returns the absolute path without links, so that paths of the same file can be compared. The file need not
/// exist. Empty for an empty path.
std::filesystem::path realPath(const std::filesystem::path& path);
/// Returns an error when the folder of this file doesn't exist. For names that a user or a script has
/// entered, since `writeFile` would create the folder.
Status checkFolder(const std::filesystem::path& file);

/// The size and the time of a file. They are different after it was written, replaced or removed.
using State = std::pair<std::uintmax_t, std::filesystem::file_time_type>;
State stateOf(const std::filesystem::path& file);

/// Whether a path lies in a folder, at any depth.
bool isBelow(const std::filesystem::path& path, const std::filesystem::path& folder);

/// Removes the permissions of all users but the owner.
void makePrivate(const std::filesystem::path& path);
/// Creates the folder if needed, makes it private and returns it.
std::filesystem::path makePrivateFolder(const std::filesystem::path& folder);

/// Returns an error with a message for users. `code` is the system's error code. The code of the status is
/// "DISK_FULL" for a full disk and "FILE" for all other problems.
Status failure(const std::filesystem::path& file, int code);

}  // namespace FileUtil

/// A file that is deleted with this object. It is in the data folder, for two reasons: the system's temporary
/// folder is often small or in memory, and the service can take over a file from the data folder without
/// copying it.
class TemporaryFile {
public:
    explicit TemporaryFile(std::string_view extension = {});
    ~TemporaryFile();
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    const std::filesystem::path& path() const { return path_; }

    /// The folder of all these files. If the program was killed, some may still be there.
    static std::filesystem::path folder();
    /// Returns a new path for a small file, in a private folder below the system's temporary one. That folder
    /// is deleted when the program ends. Removes characters from `name` that file names shouldn't have. Some
    /// callers use only the unique file name, in another folder.
    static std::filesystem::path generate(std::string_view name, std::string_view extension);

private:
    std::filesystem::path path_;
};

/// The folders of the program.
class PathInfo {
public:
    /// Sets the folder for all data of the program. With an empty path, the usual folders of the desktop are
    /// used.
    static void dataDirectory(const std::filesystem::path& folder);

    static std::filesystem::path coreAddInDirectory();
    static std::filesystem::path optionsDirectory();
    static std::filesystem::path scriptsDirectory();
    static std::filesystem::path cloudCacheDirectory();
    static std::filesystem::path userDataDirectory();
    static std::filesystem::path userDataDirectoryLocal();
    /// Contains a folder for each user who has signed in on this computer, with the files that wait for their
    /// upload.
    static std::filesystem::path uploadsDirectory();
    static std::filesystem::path logDirectory();
    static std::filesystem::path crashRecoveryDirectory();
    static std::filesystem::path testSampleDirectory();
};

}  // namespace Ks
