#include "Platform/Base/Files.h"

#include "Platform/Base/FileReplacement.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OutputFile.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"

#include <fcntl.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

#include <QtCore/QScopeGuard>

namespace fs = std::filesystem;

namespace Ks {

namespace FileUtil {

std::optional<HString> readTextFile(const fs::path& file) {
    std::error_code error;
    if (!fs::is_regular_file(file, error))
        return {};
    std::ifstream stream(file, std::ios::binary);
    if (!stream)
        return {};
    const auto size = fs::file_size(file, error);
    HString text(error ? 0 : size, '\0');
    text.resize(std::size_t(stream.read(text.data(), std::streamsize(text.size())).gcount()));
    // Some files, such as those in /proc, report the size 0 although they have content.
    for (std::array<char, 4096> more; stream;)
        text.append(more.data(), std::size_t(stream.read(more.data(), more.size()).gcount()));
    return stream.bad() ? std::nullopt : std::optional(std::move(text));
}

Status failure(const fs::path& file, int code) {
    const auto text = [](const char* key, const char* english) {
        return StringTable::getLocalizedString("KsBase", key, english);
    };
    const IString path = ToIString(file);
    switch (code) {
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return StatusCode::makeError(
                text("DiskFull", "The disk is full. Make room, then try again: ") + path, "DISK_FULL");
        case ENAMETOOLONG:
            return StatusCode::makeError(text("PathTooLong", "This path is too long: ") + path, "FILE");
        case EROFS:
            return StatusCode::makeError(text("DiskReadOnly", "This disk can only be read: ") + path, "FILE");
        case EACCES:
        case EPERM:
            return StatusCode::makeError(
                text("FilePermissions", "The permissions of this file or folder don't allow it: ") + path,
                "FILE");
        default:
            return StatusCode::makeError(path + L": " + ToIString(std::strerror(code)), "FILE");
    }
}

namespace {

int flush(const fs::path& path, int flags) {
    const int handle = ::open(path.c_str(), flags | O_CLOEXEC);
    if (handle < 0)
        return errno;
    const int result = ::fsync(handle) == 0 ? 0 : errno;
    ::close(handle);
    return result;
}

}  // namespace

Status copy(const fs::path& source, const fs::path& target,
            const std::function<void(std::uint64_t)>& written) {
    const int from = ::open(source.c_str(), O_RDONLY | O_CLOEXEC);
    if (from < 0)
        return failure(source, errno);
    const auto close = qScopeGuard([from] { ::close(from); });
    OutputFile to(target, O_TRUNC);
    std::vector<char> buffer(to.clone(from) ? 0 : 256 << 10);
    while (!buffer.empty() && to.error() == 0) {
        const ssize_t got = ::read(from, buffer.data(), buffer.size());
        if (got == 0)
            break;
        if (got < 0 && errno != EINTR)
            return failure(source, errno);
        to.write({buffer.data(), std::size_t(std::max<ssize_t>(got, 0))}, to.size());
        if (written && to.error() == 0)
            written(to.size());
    }
    if (to.finish())
        return failure(target, to.error());
    struct stat info {};
    constexpr mode_t all = S_IRWXU | S_IRWXG | S_IRWXO;
    const bool done =
        ::fstat(from, &info) == 0 && ::chmod(target.c_str(), (info.st_mode & all) | S_IWUSR) == 0;
    return done ? Status() : failure(target, errno);
}

fs::path fullPath(std::wstring_view name) {
    std::error_code ignored;
    return name.empty() ? fs::path() : fs::absolute(toPath(name), ignored);
}

/// If the path is a link, returns the file that it leads to, even if that is missing. So that file is
/// replaced, and the link remains.
static fs::path behindLinks(const fs::path& file) {
    std::error_code error;
    if (!fs::is_symlink(file, error))
        return file;
    const fs::path target = fs::canonical(file, error);
    if (error == std::errc::no_such_file_or_directory)
        return behindLinks(file.parent_path() / fs::read_symlink(file, error));
    return error ? file : target;
}

Status checkFolder(const fs::path& file) {
    std::error_code ignored;
    const fs::path folder = behindLinks(file).parent_path();
    if (folder.empty() || fs::is_directory(folder, ignored))
        return {};
    return StatusCode::makeError(
        StringTable::getLocalizedString("KsBase", "NoSuchFolder", "There is no folder ") + ToIString(folder));
}

fs::path realPath(const fs::path& path) {
    if (path.empty())
        return {};
    std::error_code error;
    const fs::path real = fs::weakly_canonical(fs::absolute(path, error), error);
    return error ? path.lexically_normal() : real;
}

State stateOf(const fs::path& file) {
    std::error_code ignored;
    return {fs::file_size(file, ignored), fs::last_write_time(file, ignored)};
}

bool isBelow(const fs::path& path, const fs::path& folder) {
    return !folder.empty() && path.native().starts_with((folder / "").native());
}

Status flush(const fs::path& path) {
    const int code = flush(path, O_RDONLY);
    return code ? failure(path, code) : Status();
}

static constexpr fs::perms others = fs::perms::group_all | fs::perms::others_all;

fs::path makePrivateFolder(const fs::path& folder) {
    std::error_code ignored;
    // Opening an assembly asks for the program's folders several times for each component, so a folder that
    // is there takes only one call of the system.
    const fs::file_status present = fs::status(folder, ignored);
    if (fs::is_directory(present) && (present.permissions() & others) == fs::perms::none)
        return folder;
    fs::create_directories(folder, ignored);
    makePrivate(folder);
    return folder;
}

void makePrivate(const fs::path& path) {
    std::error_code ignored;
    if ((fs::status(path, ignored).permissions() & others) != fs::perms::none)
        fs::permissions(path, others, fs::perm_options::remove, ignored);
}

namespace {

constexpr const char* accessListName = "system.posix_acl_access";

std::optional<HString> attribute(const fs::path& file, const char* name) {
    HString value(XATTR_SIZE_MAX, '\0');
    const ssize_t size = ::getxattr(file.c_str(), name, value.data(), value.size());
    return size < 0 ? std::nullopt : std::optional(value.substr(0, std::size_t(size)));
}

/// Copies the extended attributes, such as the tags of file managers.
void copyAttributes(const fs::path& former, const fs::path& file) {
    HString names(XATTR_LIST_MAX, '\0');
    names.resize(std::max<ssize_t>(::listxattr(former.c_str(), names.data(), names.size()), 0));
    for (std::size_t at = 0; at < names.size(); at += std::strlen(&names[at]) + 1) {
        const char* const name = &names[at];
        // The system gives the new file its own security attributes.
        if (HString(name).starts_with("security.") || HString(name) == accessListName)
            continue;
        if (const auto value = attribute(former, name))
            ::setxattr(file.c_str(), name, value->data(), value->size(), 0);
    }
}

/// Changes the access list of a file for a new one that another user or group owns. The former owner and
/// group keep their access, since the list names them now.
void nameFormerOwners(HString& accessList, const struct stat& before, const struct stat& now) {
    using Entry = posix_acl_xattr_entry;
    constexpr std::size_t start = sizeof(posix_acl_xattr_header);
    std::vector<Entry> entries((accessList.size() - start) / sizeof(Entry));
    std::memcpy(entries.data(), &accessList[start], entries.size() * sizeof(Entry));
    const auto accessOf = [&](int kind) -> __le16& {
        return std::ranges::find(entries, kind, &Entry::e_tag)->e_perm;
    };
    const auto name = [&](int kind, unsigned id, __le16 access) {
        std::erase_if(entries, [&](const Entry& each) { return each.e_tag == kind && each.e_id == id; });
        entries.push_back({__le16(kind), access, id});
    };
    if (now.st_uid != before.st_uid)
        name(ACL_USER, before.st_uid, accessOf(ACL_USER_OBJ));
    if (now.st_gid != before.st_gid) {
        name(ACL_GROUP, before.st_gid, accessOf(ACL_GROUP_OBJ));
        accessOf(ACL_GROUP_OBJ) &= accessOf(ACL_OTHER);
    }
    // The system expects this order.
    std::ranges::sort(entries, {}, [](const Entry& each) { return std::pair(each.e_tag, each.e_id); });
    accessList.resize(start);
    accessList.append(reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof(Entry));
}

/// Gives a new file the owner of the file that it replaces, if the system allows that, and other users the
/// same access. So a private file stays private and a shared one stays shared.
void takePermissions(const fs::path& former, const fs::path& file) {
    constexpr mode_t others = S_IRWXG | S_IRWXO;
    struct stat before {
    }, now{};
    if (::stat(former.c_str(), &before) != 0 || ::stat(file.c_str(), &now) != 0)
        return;
    copyAttributes(former, file);
    // Only an administrator can give a file to its former owner, as with `sudo`.
    if (now.st_uid != before.st_uid && ::lchown(file.c_str(), before.st_uid, gid_t(-1)) == 0)
        now.st_uid = before.st_uid;
    // The user may not be in the group of the former file.
    if (now.st_gid != before.st_gid && ::lchown(file.c_str(), uid_t(-1), before.st_gid) == 0)
        now.st_gid = before.st_gid;
    bool isGroupRight = now.st_gid == before.st_gid;
    // The new file may have got another list from its folder.
    ::removexattr(file.c_str(), accessListName);
    if (auto list = attribute(former, accessListName)) {
        nameFormerOwners(*list, before, now);
        isGroupRight = ::setxattr(file.c_str(), accessListName, list->data(), list->size(), 0) == 0;
    }
    mode_t mode = (now.st_mode & S_IRWXU) | (before.st_mode & others);
    // The user's own group gets no more access than it had as one of the others. With an access list, this
    // part of the mode is the most that the list can allow.
    if (!isGroupRight)
        mode &= ~mode_t(S_IRWXG) | (before.st_mode & S_IRWXO) << 3;
    ::chmod(file.c_str(), mode);
}

}  // namespace

Status writeFile(const fs::path& file, const std::function<Status(const fs::path&)>& produce) {
    return replaceFile(file, produce, [] { return Status(); });
}

Status replaceFile(const fs::path& wanted, const std::function<Status(const fs::path&)>& produce,
                   const std::function<Status()>& mayReplace) {
    static std::atomic<unsigned> counter{0};
    const fs::path file = behindLinks(wanted);
    std::error_code error;
    // Replacing a device such as /dev/null would break it for all programs.
    if (fs::is_other(file, error))
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsBase", "NotAFile", "This can't be replaced by a file: ") +
            ToIString(file));
    fs::create_directories(file.parent_path(), error);
    if (error && file.has_parent_path())
        return failure(file.parent_path(), error.value());
    const fs::path beside =
        file.parent_path() / ("." + std::to_string(::getpid()) + "-" + std::to_string(++counter) + ".new");

    const UnfinishedFile unfinished(beside);
    Status status = produce(beside);
    if (status.isOk() && Progress::current().isCancelled())
        status = LongWork::cancelled();
    if (status.isOk()) {
        takePermissions(file, beside);
        const bool isTemporary = isBelow(file, TemporaryFile::folder());
        int code = isTemporary ? 0 : flush(beside, O_RDONLY);
        if (code == 0)
            status += mayReplace();
        if (code == 0 && status.isOk() && ::rename(beside.c_str(), file.c_str()) != 0)
            code = errno;
        if (code != 0)
            status += failure(file, code);
        else if (!isTemporary)
            flush(file.parent_path(), O_RDONLY | O_DIRECTORY);
    }
    if (status.isError())
        fs::remove(beside, error);
    return status;
}

Status writeFile(const fs::path& file, std::string_view content) {
    return writeFile(file, [&](const fs::path& beside) -> Status {
        OutputFile output(beside, O_TRUNC);
        output.write(content, 0);
        return output.finish() ? failure(file, output.error()) : Status();
    });
}

}  // namespace FileUtil

TemporaryFile::TemporaryFile(std::string_view extension)
    : path_(folder() / generate("veltra", extension).filename()) {}

fs::path TemporaryFile::folder() {
    return FileUtil::makePrivateFolder(PathInfo::userDataDirectoryLocal() / "temporary");
}

TemporaryFile::~TemporaryFile() {
    std::error_code ignored;
    fs::remove(path_, ignored);
}

fs::path TemporaryFile::generate(std::string_view name, std::string_view extension) {
    static std::atomic<unsigned> counter{0};
    HString safe;
    for (const char c : name) {
        if (std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_' || c == ' ')
            safe += c;
    }
    safe = safe.substr(0, 80) + "-" + std::to_string(::getpid()) + "-" + std::to_string(++counter) + "-" +
           QUuid::createUuid().toString(QUuid::Id128).left(8).toStdString();
    if (!extension.empty())
        safe += (extension.front() == '.' ? "" : ".") + HString(extension);
    // Temporary files may contain designs, so other users have no access to this folder.
    static const QTemporaryDir folder(QDir::tempPath() + "/veltra-XXXXXX");
    return (folder.isValid() ? fs::path(folder.path().toStdString()) : PathInfo::userDataDirectoryLocal()) /
           safe;
}

namespace {

fs::path& dataFolder() {
    static auto& folder = *new fs::path;
    return folder;
}

fs::path standardFolder(QStandardPaths::StandardLocation location) {
    return fs::path(QStandardPaths::writableLocation(location).toStdString()) / "veltra";
}

/// Returns the folder `name` in the data folder or, if none is set, in a standard folder of the desktop.
/// Creates it if needed.
fs::path below(QStandardPaths::StandardLocation location, const char* name) {
    const fs::path root = dataFolder().empty() ? standardFolder(location) : dataFolder();
    const fs::path folder = root / name;
    // A data folder that the user has chosen becomes private only if it is new or empty. Otherwise it may
    // contain other files, which other users may need to read.
    std::error_code ignored;
    if (dataFolder().empty() ||
        (!fs::exists(folder, ignored) && (!fs::exists(root, ignored) || fs::is_empty(root, ignored))))
        FileUtil::makePrivateFolder(root);
    return FileUtil::makePrivateFolder(folder);
}

}  // namespace

void PathInfo::dataDirectory(const fs::path& folder) {
    // If there is no current folder, the path stays relative. The function that opens the data then reports
    // the error. Stored files are found by their path, so it has no ".." in it.
    std::error_code error;
    const fs::path full = fs::weakly_canonical(fs::absolute(folder, error), error);
    dataFolder() = folder.empty() || error ? folder : full;
}

fs::path PathInfo::coreAddInDirectory() {
    if (const char* folder = std::getenv("VELTRA_ADDINS"))
        return folder;
    // The programs are in bin/, and the modules in addins/ beside it.
    return fs::read_symlink("/proc/self/exe").parent_path().parent_path() / "addins";
}

fs::path PathInfo::optionsDirectory() {
    return below(QStandardPaths::GenericConfigLocation, "options");
}
fs::path PathInfo::scriptsDirectory() {
    return below(QStandardPaths::GenericDataLocation, "scripts");
}
fs::path PathInfo::cloudCacheDirectory() {
    return below(QStandardPaths::GenericCacheLocation, "cloud");
}
fs::path PathInfo::userDataDirectory() {
    return below(QStandardPaths::GenericDataLocation, "data");
}
fs::path PathInfo::userDataDirectoryLocal() {
    return below(QStandardPaths::GenericDataLocation, "local");
}
fs::path PathInfo::uploadsDirectory() {
    return userDataDirectoryLocal() / "uploads";
}
fs::path PathInfo::logDirectory() {
    return below(QStandardPaths::GenericCacheLocation, "logs");
}
fs::path PathInfo::crashRecoveryDirectory() {
    return below(QStandardPaths::GenericDataLocation, "recovery");
}
/// The folder in which test scripts look for files that are not beside the script.
fs::path PathInfo::testSampleDirectory() {
    return below(QStandardPaths::GenericDataLocation, "samples");
}

}  // namespace Ks
