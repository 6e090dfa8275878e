#include "Platform/Data/Service/ContentStore.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/FourHashes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <tbb/task_group.h>
#include <unistd.h>

#include <future>
#include <map>
#include <optional>

#include <QtCore/QCryptographicHash>
#include <QtCore/QDateTime>
#include <QtCore/QFileInfo>
#include <QtCore/QMimeDatabase>
#include <QtCore/QRegularExpression>
#include <QtCore/QScopeGuard>

namespace fs = std::filesystem;

namespace Ks::Store {

namespace {

using FileUtil::failure;

class OpenFile {
public:
    explicit OpenFile(const fs::path& file) : handle(::open(file.c_str(), O_RDONLY | O_CLOEXEC)) {}
    ~OpenFile() {
        if (handle >= 0)
            ::close(handle);
    }
    OpenFile(const OpenFile&) = delete;
    explicit operator bool() const { return handle >= 0; }
    const int handle;
};

int flush(const fs::path& folder) {
    const OpenFile file(folder);
    return file && ::fsync(file.handle) == 0 ? 0 : errno;
}

/// Takes hardly any time for a file that was flushed before, even if it has got another link since.
int flushContent(const fs::path& path) {
    const OpenFile file(path);
    return file && ::fdatasync(file.handle) == 0 ? 0 : errno;
}

/// Computes the hash of a file from the hashes of its blocks, so that all processors work on a large file. It
/// can start while the file is still being written.
class Hasher {
public:
    explicit Hasher(const fs::path& file) : file_(file) {}
    ~Hasher() { tasks_.wait(); }
    Hasher(const Hasher&) = delete;

    /// Starts to hash the complete blocks between these positions. Skips those before the last hashed one.
    void begin(std::int64_t from, std::int64_t to) {
        if (!input_)
            input_.emplace(file_);
        for (at_ = std::max(at_, (from + blockSize - 1) / blockSize * blockSize); at_ + blockSize <= to;
             at_ += blockSize) {
            if (const auto [block, isNew] = hashes_.try_emplace(at_); isNew)
                waiting_.push_back(&*block);
            if (!FourHashes::isSupported())
                hashEach(to);
            else if (waiting_.size() == FourHashes::count)
                tasks_.run([this, blocks = std::exchange(waiting_, {})] { hashFour(blocks); });
        }
    }
    Status finish(HString& hash) {
        begin(0, 0);
        struct stat info {};
        if (!*input_ || ::fstat(input_->handle, &info) != 0)
            return failure(file_, errno);
        if (!S_ISREG(info.st_mode))
            return failure(file_, EISDIR);
        at_ = 0;
        begin(0, info.st_size);
        if (at_ < info.st_size)
            waiting_.push_back(&*hashes_.try_emplace(at_).first);
        hashEach(info.st_size);
        tasks_.wait();
        if (error_)
            return failure(file_, error_);

        QCryptographicHash whole(algorithm);
        whole.addData(QByteArray::number(qint64(info.st_size)));
        for (const auto& [at, block] : hashes_)
            whole.addData(block);
        hash = whole.result().toHex().toStdString();
        return {};
    }

private:
    static constexpr std::int64_t blockSize = 4 << 20;
    /// Small enough for the processor's cache.
    static constexpr std::int64_t pieceSize = 1 << 16;
    static constexpr auto algorithm = QCryptographicHash::Blake2b_256;

    /// The position of a block, and its hash.
    using Block = std::pair<const std::int64_t, QByteArray>;

    /// Reads so many bytes, unless there is an error.
    bool read(char* bytes, std::int64_t count, std::int64_t at) {
        for (std::int64_t done = 0; done < count;) {
            const ssize_t got = ::pread(input_->handle, bytes + done, std::size_t(count - done), at + done);
            if (got <= 0 && !(got < 0 && errno == EINTR)) {
                error_ = got < 0 ? errno : EIO;
                return false;
            }
            done += std::max<ssize_t>(got, 0);
        }
        return true;
    }
    /// Starts to hash the waiting blocks one by one.
    void hashEach(std::int64_t fileSize) {
        for (Block* const block : std::exchange(waiting_, {}))
            tasks_.run([this, block, fileSize] { hashOne(*block, fileSize); });
    }
    /// Hashes a block that ends after `blockSize` bytes or with the file.
    void hashOne(Block& block, std::int64_t fileSize) {
        thread_local std::vector<char> bytes(pieceSize);
        QCryptographicHash hash(algorithm);
        const std::int64_t end = std::min(block.first + blockSize, fileSize);
        for (std::int64_t at = block.first; at < end; at += pieceSize) {
            const std::int64_t count = std::min(pieceSize, end - at);
            if (!read(bytes.data(), count, at))
                return;
            hash.addData(QByteArrayView(bytes.data(), count));
        }
        block.second = hash.result();
    }
    void hashFour(const std::vector<Block*>& blocks) {
        thread_local std::vector<char> bytes(FourHashes::count * pieceSize);
        FourHashes hashes;
        for (std::int64_t done = 0; done < blockSize; done += pieceSize) {
            std::array<const char*, FourHashes::count> pieces{};
            for (std::size_t i = 0; i < blocks.size(); ++i) {
                pieces[i] = &bytes[i * pieceSize];
                if (!read(&bytes[i * pieceSize], pieceSize, blocks[i]->first + done))
                    return;
            }
            hashes.add(pieces, pieceSize, done + pieceSize == blockSize);
        }
        for (std::size_t i = 0; i < blocks.size(); ++i)
            blocks[i]->second = hashes.result(i);
    }

    const fs::path file_;
    std::optional<OpenFile> input_;
    std::int64_t at_ = 0;
    /// By the positions of the blocks.
    std::map<std::int64_t, QByteArray> hashes_;
    /// Complete blocks that are hashed as soon as there are four of them, if the processor can do that.
    std::vector<Block*> waiting_;
    std::atomic<int> error_{0};
    tbb::task_group tasks_;
};

/// Identifies a file and its state. All hard links of an unchanged file have the same identity.
struct Identity {
    explicit Identity(const fs::path& file) {
        struct stat info {};
        if (::stat(file.c_str(), &info) == 0)
            values = {std::int64_t(info.st_dev), std::int64_t(info.st_ino), info.st_size, info.st_mtim.tv_sec,
                      info.st_mtim.tv_nsec};
    }
    bool operator==(const Identity&) const = default;
    std::array<std::int64_t, 5> values{};
};

using Hashed = std::pair<Status, HString>;

/// The file whose hash was computed last.
struct Named {
    std::mutex mutex;
    std::optional<Identity> file;
    std::shared_future<Hashed> hash;
};

Named& lastNamed() {
    static auto& instance = *new Named;
    // Waits for the thread that computes the hash, if the program ends right after a save that has failed.
    static const auto end = qScopeGuard([] {
        const std::lock_guard lock(instance.mutex);
        instance.file.reset();
        instance.hash = {};
    });
    return instance;
}

/// Returns the hash of a file, as a future. If it isn't known from the last call, `hasher` computes it;
/// without a hasher, the future is invalid then.
std::shared_future<Hashed> naming(const fs::path& file, std::shared_ptr<Hasher> hasher) {
    auto& [mutex, last, hash] = lastNamed();
    const std::lock_guard lock(mutex);
    const Identity now(file);
    if (last != now && !hasher)
        return {};
    if (last != now) {
        // Opens the file on this thread, since the caller may rename it soon.
        hasher->begin(0, 0);
        hash = std::async(std::launch::async, [hasher = std::move(hasher)] {
            HString name;
            const Status status = hasher->finish(name);
            return Hashed(status, name);
        });
    }
    last = now;
    return hash;
}

/// The extension that a stored file needs when people are to open it.
HString extensionByContent(const fs::path& file) {
    Status ignored;
    if (const auto package = ZipPackage::open(file, ignored)) {
        const DocumentType* const type =
            package->getRoot()->getPart("manifest.json")
                ? DocumentMgr::get()->documentType(
                      DesignFile::readManifest(ToIString(file), ignored)["documentType"].asHString())
                : nullptr;
        if (type)
            return ToHString(type->extension());
        for (const auto& [part, extension] : {std::pair("word/document.xml", ".docx"),
                                              {"xl/workbook.xml", ".xlsx"},
                                              {"ppt/presentation.xml", ".pptx"}}) {
            if (package->getRoot()->getPart(part))
                return extension;
        }
    }
    const QString extension = QMimeDatabase()
                                  .mimeTypeForFile(toQString(ToIString(file)), QMimeDatabase::MatchContent)
                                  .preferredSuffix();
    return extension.isEmpty() ? "" : "." + extension.toStdString();
}

/// Returns the name of a stored design and the time when it was saved, as a part of a file name.
HString nameAndTime(const fs::path& design) {
    constexpr int longest = 40;
    static const QRegularExpression forbidden(R"(^\.|[\x00-\x1f\\/<>|":?*])");
    Status ignored;
    QString name = toQString(DesignFile::readManifest(ToIString(design), ignored)["name"].asIString());
    name = name.left(longest).replace(forbidden, "_");
    const QDateTime saved = QFileInfo(toQString(ToIString(design))).lastModified();
    return (name + saved.toString(" yyyy-MM-dd HH.mm.ss")).toStdString();
}

/// With `share`, makes a hard link if possible. Otherwise copies the file, while `hasher` reads the new one.
Status linkOrCopy(const fs::path& source, const fs::path& target, bool share, Hasher* hasher) {
    if (share) {
        if (::linkat(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), AT_SYMLINK_FOLLOW) == 0)
            return {};
        // On another file system, or one without links, the file is copied.
        if (errno == EEXIST || errno == ENOENT || errno == ENOSPC || errno == EROFS)
            return failure(target, errno);
    }
    const Status status = FileUtil::copy(source, target, [hasher](std::uint64_t size) {
        if (hasher)
            hasher->begin(0, std::int64_t(size));
    });
    if (status.isError()) {
        std::error_code ignored;
        fs::remove(target, ignored);
    }
    return status;
}

constexpr const char* sealExtension = ".seal";

bool isHash(const HString& name) {
    return name.size() > 2 && name.find_first_not_of("0123456789abcdef") == HString::npos;
}

}  // namespace

Status hashFile(const fs::path& file, HString& hash) {
    return Hasher(file).finish(hash);
}

std::function<void(const fs::path&, std::uint64_t, std::uint64_t)> hashAhead() {
    return [hasher = std::shared_ptr<Hasher>()](const fs::path& file, std::uint64_t from,
                                                std::uint64_t to) mutable {
        if (!hasher)
            hasher = std::make_shared<Hasher>(file);
        if (from > 0)
            hasher->begin(std::int64_t(from), std::int64_t(to));
        else
            naming(file, std::move(hasher));
    };
}

Status nameOf(const fs::path& file, HString& name) {
    const auto named = naming(file, std::make_shared<Hasher>(file));
    name = named.get().second;
    return named.get().first;
}

Status linkOrCopy(const fs::path& source, const fs::path& target, bool share) {
    return linkOrCopy(source, target, share, nullptr);
}

ContentStore::ContentStore(fs::path folder) : folder_(std::move(folder)) {
    // Deletes incomplete files of an earlier run. They are copies or links, so nothing is lost.
    std::error_code ignored;
    fs::remove_all(folder_ / "new", ignored);
    fs::create_directories(folder_ / "new", ignored);
    // Earlier program versions had the seal as the content of a file.
    const fs::path former = folder_ / "seal";
    if (const auto text = FileUtil::readTextFile(former); text && isHash(*text))
        fs::rename(former, folder_ / (*text + sealExtension), ignored);
}

fs::path ContentStore::path(const HString& name) const {
    return isHash(name) ? folder_ / name.substr(0, 2) / name : fs::path();
}

Status ContentStore::add(const fs::path& file, bool share, HString& name) {
    const fs::path incoming = folder_ / "new" / QUuid::createUuid().toString(QUuid::Id128).toStdString();
    struct Remover {
        const fs::path& path;
        ~Remover() { ::unlink(path.c_str()); }
    } remover{incoming};

    // The folder is missing if the disk was full at the start. If the folder above is missing too, the disk
    // was removed.
    std::error_code error;
    if (fs::create_directory(incoming.parent_path(), error); error)
        return failure(folder_, error.value());
    Hasher hasher(incoming);
    Status status = linkOrCopy(file, incoming, share, &hasher);
    if (status.isError())
        return status;
    FileUtil::makePrivate(incoming);
    // The name is the hash of the stored copy, since the original may change meanwhile. Large files are
    // flushed at the same time.
    std::error_code ignored;
    constexpr std::uintmax_t large = 4 << 20;
    std::future<int> flushed =
        std::async(fs::file_size(incoming, ignored) > large ? std::launch::async | std::launch::deferred
                                                            : std::launch::deferred,
                   [&] { return flushContent(incoming); });
    if (const auto named = naming(incoming, nullptr); named.valid() && named.get().first.isOk())
        name = named.get().second;
    else
        status = hasher.finish(name);
    if (status.isError())
        return status;

    const fs::path target = path(name);
    bool isNewFolder = false;
    if (!fs::exists(target, ignored)) {
        if (const int code = flushed.get())
            return failure(target, code);
        isNewFolder = fs::create_directory(target.parent_path(), error);
        if (error)
            return failure(folder_, error.value());
        if (::link(incoming.c_str(), target.c_str()) != 0 && errno != EEXIST &&
            ::rename(incoming.c_str(), target.c_str()) != 0)
            return failure(target, errno);
        SharedFiles::get()->separate(target);
        const std::lock_guard lock(addedMutex_);
        added_.push_back(name);
    }
    // Most file systems write both changes at once, so the second flush takes no time.
    if (const int code = flush(target.parent_path()))
        return failure(target, code);
    if (isNewFolder)
        flush(folder_);
    return {};
}

std::vector<HString> ContentStore::takeAdded() {
    const std::lock_guard lock(addedMutex_);
    return std::exchange(added_, {});
}

std::set<HString> ContentStore::seals() const {
    std::error_code ignored;
    std::set<HString> found;
    for (const fs::path& file : fs::directory_iterator(folder_, ignored)) {
        if (file.extension() == sealExtension)
            found.insert(file.stem());
    }
    return found;
}

Status ContentStore::seal(const HString& text) {
    const fs::path place = folder_ / (text + sealExtension);
    std::error_code error;
    for (const HString& former : seals())
        fs::rename(folder_ / (former + sealExtension), place, error);
    if (!fs::exists(place, error))
        return FileUtil::writeFile(place, "");
    isSealKept_ = false;
    return {};
}

Status ContentStore::keepSeal() {
    const int code = std::exchange(isSealKept_, true) ? 0 : flush(folder_);
    return code ? failure(folder_, code) : Status();
}

bool ContentStore::gather(const std::set<HString>& used) {
    std::error_code error;
    const std::vector<fs::path> aside(fs::directory_iterator(asideFolder(), error), {});
    for (const fs::path& file : aside) {
        const HString name = file.filename(), end = name.substr(name.rfind(' ') + 1),
                      content = end.substr(0, end.find('.'));
        const fs::path place = path(content);
        if (!used.contains(content) || fs::exists(place, error))
            continue;
        fs::create_directory(place.parent_path(), error);
        fs::rename(file, place, error);
    }
    return std::ranges::includes(names(), used);
}

std::vector<fs::path> ContentStore::others(const std::set<HString>& used) const {
    std::vector<fs::path> found;
    for (const HString& name : names()) {
        if (!used.contains(name))
            found.push_back(path(name));
    }
    return found;
}

/// Reads only the names in the folders, since checking many thousand files would delay the start.
std::set<HString> ContentStore::names() const {
    std::error_code ignored;
    std::set<HString> found;
    for (const fs::path& folder : fs::directory_iterator(folder_, ignored)) {
        for (const fs::path& file : fs::directory_iterator(folder, ignored)) {
            if (const HString name = file.filename(); path(name).parent_path() == folder)
                found.insert(name);
        }
    }
    return found;
}

void ContentStore::putAside(const fs::path& file) {
    const HString extension = extensionByContent(file);
    HString name = file.filename().string() + extension;
    if (DocumentMgr::get()->documentType(extension))
        name = nameAndTime(file) + " " + name;
    fs::create_directories(asideFolder());
    fs::rename(file, asideFolder() / name);
}

}  // namespace Ks::Store
