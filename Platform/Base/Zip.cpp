/*
 * Reads and writes zip packages as a tree of folders and parts. Opening builds the tree from the
 * names in the archive, while the content stays there until a part is read. A part that is added
 * holds pieces of memory, a future or the path of a file instead, and has no index in the archive.
 * Saving walks the tree into a new file: parts from the archive are copied in their packed form,
 * added ones are stored or deflated. Once that file has replaced the target, the archive is
 * reopened and the tree is built anew, so that all parts come from the archive again.
 */
#include "Platform/Base/Zip.h"

#include "Platform/Base/FileReplacement.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LargeVectors.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/ZipWriter.h"

#include <zip.h>
#include <zlib.h>

#include <map>

namespace fs = std::filesystem;

namespace Ks {

namespace {

constexpr std::uint64_t largestInMemory = 1ull << 30;
constexpr std::uint64_t smallEnough = 64ull << 20;  // content up to this size is never suspicious
constexpr std::uint64_t largestFactor = 100;        // honest content isn't compressed by more than this
constexpr int deepest = 64;
/// Files are read and written in pieces of this size. The memory for a larger one would come from the system
/// each time, which is slow for the many small parts of a design.
constexpr std::size_t pieceSize = 1 << 16;

/// Whether the path stays inside the package. Otherwise a file could be unpacked to any other folder.
bool isHarmless(std::string_view path) {
    // The backslash and the colon are refused because Windows takes them as a separator and as the
    // end of a drive letter. An empty name is refused too, and readContents relies on that for
    // entries it can't look up.
    if (path.empty() || path.front() == '/' || path.find('\\') != path.npos || path.find(':') != path.npos)
        return false;
    int depth = 0;
    for (const auto& part : fs::path(path)) {
        if (part == "..")
            return false;
        // A trailing slash counts as one more level, since the path then ends with an empty
        // element: "a/b/" has a depth of 3, "a/b" of 2.
        ++depth;
    }
    return depth <= deepest;
}

IString message(const fs::path& file, const HString& text) {
    return ToIString(file.string() + ": " + text);
}

// A unique_ptr doesn't call this for null, so the result of a failed zip_fopen_index can be put
// into a Stream and tested afterwards.
struct Closer {
    void operator()(zip_file_t* file) const { zip_fclose(file); }
};
using Stream = std::unique_ptr<zip_file_t, Closer>;

}  // namespace

std::uint64_t ZipPart::size() const {
    // Only added parts have a negative index. Each of them is filled from one source, so the
    // file's size and the sum of the views are never both counted.
    if (index_ < 0) {
        std::error_code ignored;
        std::uint64_t size = file_.empty() ? 0 : fs::file_size(file_, ignored);
        for (const std::string_view view : content_.views)
            size += view.size();
        return size;
    }
    zip_stat_t info;
    zip_stat_init(&info);
    return zip_stat_index(package_->archive_, zip_uint64_t(index_), 0, &info) == 0 ? info.size : 0;
}

namespace {

/// Reads a part and passes its content on in pieces. At the end, libzip checks the length and the checksum.
bool readThrough(zip_t* archive, std::int64_t index,
                 const std::function<bool(const char*, std::size_t)>& take) {
    const Stream stream(zip_fopen_index(archive, zip_uint64_t(index), 0));
    if (!stream)
        return false;
    UnfilledVector<char> buffer(pieceSize);
    for (;;) {
        const zip_int64_t count = zip_fread(stream.get(), buffer.data(), buffer.size());
        if (count == 0)
            return true;
        // A read error and a refusal by `take` look the same to the caller. A refusal ends the
        // reading before the checksum is compared, so the result has to be false.
        if (count < 0 || !take(buffer.data(), std::size_t(count)))
            return false;
    }
}

}  // namespace

HString ZipPart::read(Status& status) const {
    if (!file_.empty())
        return FileUtil::readTextFile(file_).value_or(HString());
    // Waits until the content is complete. Since the future is shared, the part can be read
    // several times and still be saved later.
    if (awaited_.valid())
        return awaited_.get();
    HString content;
    if (index_ < 0) {
        for (const std::string_view view : content_.views)
            content += view;
        return content;
    }
    // The size that the archive contains may be wrong, so it is checked while reading.
    const std::uint64_t expected = size();
    // Stops at the first piece that exceeds the stated size. If the archive states 10 bytes and 12
    // arrive, the part counts as damaged; without this, the text could grow far beyond the memory
    // reserved for it.
    const auto append = [&](const char* data, std::size_t count) {
        content.append(data, count);
        return content.size() <= expected;
    };
    // The limit is tested before memory is reserved, because the archive itself states the size. A
    // part above 1 GiB isn't read at all and gets the same message as a damaged one.
    if (expected <= largestInMemory) {
        content.reserve(expected);
        if (readThrough(package_->archive_, index_, append))
            return content;
    }
    status.addError(message(package_->path_, getName() + " is damaged."), "ZIP");
    return {};
}

bool ZipPart::readInPieces(const std::function<bool(const Take&)>& reader) const {
    const std::uint64_t total = size();
    std::error_code error;
    const std::uint64_t packageSize = fs::file_size(package_->path_, error);
    // A part may be larger than 1 GiB here if it isn't larger than the package file itself. A
    // stored part of 3 GiB in a package of 3.1 GiB is accepted, but one that unpacks to 3 GiB from
    // a package of 100 MiB is refused. If the file's size can't be found, the limit stays at 1
    // GiB.
    if (index_ < 0 || total > std::max(largestInMemory, error ? 0 : packageSize))
        return false;
    const Stream stream(zip_fopen_index(package_->archive_, zip_uint64_t(index_), 0));
    Progress& progress = Progress::current();
    std::uint64_t done = 0;
    // Delivers exactly `count` bytes or returns false. The loop is needed since zip_fread may
    // return fewer bytes than requested. A result of 0 means that the reader asks for more than
    // the part contains, which is a failure as well.
    const Take take = [&](void* into, std::size_t count) {
        // Reads small pieces, since the checksum is faster for data that are still in the processor's cache.
        constexpr std::size_t piece = 1 << 19;
        for (std::size_t at = 0; at < count;) {
            const auto got =
                zip_fread(stream.get(), static_cast<char*>(into) + at, std::min(piece, count - at));
            if (got <= 0 || progress.isCancelled())
                return false;
            at += std::size_t(got);
            // `done` lives outside of the lambda and adds up over all calls, so the progress
            // refers to the whole part: after 1 MiB of 4 MiB it is 0.25, however many calls that
            // took.
            progress.report(double(done += std::size_t(got)) / double(total));
        }
        return true;
    };
    char more;
    // Reading one more byte makes libzip reach the end and compare the checksum. The result is 1
    // if the reader left something unread and -1 if the content is wrong, so only 0 is a success.
    // The order matters: a null stream must not get to the reader.
    return stream && reader(take) && zip_fread(stream.get(), &more, 1) == 0;
}

ZipFolder* ZipFolder::getFolder(std::string_view name) const {
    for (const auto& folder : folders_) {
        if (folder->getName() == name)
            return folder.get();
    }
    return nullptr;
}

std::vector<ZipPart*> ZipFolder::parts() const {
    std::vector<ZipPart*> list;
    for (const auto& part : parts_)
        list.push_back(part.get());
    return list;
}

// Takes one folder off the path per call: "Views/front.json" looks for the folder "Views" here and
// then for the part "front.json" in it. Only the last section is compared with the names of parts.
ZipPart* ZipFolder::getPart(std::string_view path) const {
    if (const auto slash = path.find('/'); slash != path.npos) {
        const ZipFolder* folder = getFolder(path.substr(0, slash));
        return folder ? folder->getPart(path.substr(slash + 1)) : nullptr;
    }
    for (const auto& part : parts_) {
        if (part->getName() == path)
            return part.get();
    }
    return nullptr;
}

bool ZipFolder::extractPartToJSONNode(std::string_view path, JSONNode& node) const {
    Status status;
    const ZipPart* part = getPart(path);
    // A missing part and a damaged one both arrive as an empty text. The messages in `status` are
    // dropped, so the caller only learns whether the node is valid.
    node = JSONNode(part ? part->read(status) : HString());
    return node.isValid();
}

ZipFolder* ZipFolder::addFolder(std::string_view name) {
    if (ZipFolder* existing = getFolder(name))
        return existing;
    folders_.emplace_back(new ZipFolder(HString(name), package_));
    return folders_.back().get();
}

// Creates the folders on the way to the part if they don't exist yet. A part of the same name is
// destroyed, which makes pointers to it invalid, and the new one is placed at the end of the list.
// It has no content until the calling function fills it.
ZipPart* ZipFolder::makePart(std::string_view path) {
    if (const auto slash = path.find('/'); slash != path.npos)
        return addFolder(path.substr(0, slash))->makePart(path.substr(slash + 1));
    std::erase_if(parts_, [path](const auto& part) { return part->getName() == path; });
    parts_.emplace_back(new ZipPart(HString(path), package_));
    package_->changed_ = true;
    return parts_.back().get();
}

ZipPart* ZipFolder::addPart(std::string_view path, HString content, bool compressed) {
    // The text is moved to its final place before a view of it is taken. A short string keeps its
    // characters inside the object, so a view taken earlier would point to the old place after the
    // move.
    const auto kept = std::make_shared<const HString>(std::move(content));
    return addPart(path, ZipPieces{{std::string_view(*kept)}, kept}, compressed);
}

ZipPart* ZipFolder::addPart(std::string_view path, ZipPieces content, bool compressed) {
    ZipPart* part = makePart(path);
    part->content_ = std::move(content);
    part->compressed_ = compressed;
    return part;
}

ZipPart* ZipFolder::addPart(std::string_view path, std::future<HString> content, bool compressed) {
    ZipPart* part = makePart(path);
    part->awaited_ = content.share();
    part->compressed_ = compressed;
    return part;
}

// Adds up the unpacked sizes of the whole subtree, which saveAs passes to the writer before
// anything is written. Content that is still awaited counts as 0, so the sum can be too low.
std::uint64_t ZipFolder::size() const {
    std::uint64_t size = 0;
    for (const auto& part : parts_)
        size += part->size();
    for (const auto& folder : folders_)
        size += folder->size();
    return size;
}

ZipPart* ZipFolder::addFile(std::string_view path, const fs::path& file, bool compressed) {
    ZipPart* part = makePart(path);
    part->file_ = file;
    part->fileState_ = FileUtil::stateOf(file);
    part->compressed_ = compressed;
    return part;
}

bool ZipFolder::removePart(std::string_view path) {
    if (const auto slash = path.find('/'); slash != path.npos) {
        ZipFolder* folder = getFolder(path.substr(0, slash));
        return folder && folder->removePart(path.substr(slash + 1));
    }
    // The folder stays even if this was its last part, and is then saved as an empty folder.
    const bool removed =
        std::erase_if(parts_, [path](const auto& part) { return part->getName() == path; }) > 0;
    package_->changed_ |= removed;
    return removed;
}

// Only looks among the direct subfolders, so a folder deeper in the tree isn't found. The folder
// is destroyed with everything in it, and the pointer is invalid afterwards.
bool ZipFolder::removeFolder(ZipFolder* folder) {
    const bool removed =
        std::erase_if(folders_, [folder](const auto& own) { return own.get() == folder; }) > 0;
    package_->changed_ |= removed;
    return removed;
}

// The root has an empty name, and every folder and part keeps the address of the package. The
// package therefore has to stay in its place, which is why open and create return it by pointer.
ZipPackage::ZipPackage(fs::path path) : path_(std::move(path)), root_(new ZipFolder({}, this)) {}

ZipPackage::~ZipPackage() {
    if (archive_)
        zip_discard(archive_);
}

std::unique_ptr<ZipPackage> ZipPackage::create(const fs::path& file) {
    std::unique_ptr<ZipPackage> package(new ZipPackage(file));
    package->changed_ = true;
    return package;
}

/// Whether the unpacked archive has a reasonable size. A malicious one could fill the memory or the disk.
static bool isModest(zip_t* archive, const fs::path& file) {
    std::error_code error;
    const std::uint64_t packed = fs::file_size(file, error);
    // The factor only matters for packages above about 655 KiB. One of 2 MiB may unpack to 200
    // MiB, while one of 100 KiB may use the full 64 MiB instead of about 10.
    std::uint64_t room = error ? smallEnough : std::max(smallEnough, packed * largestFactor);
    zip_stat_t info;
    for (zip_int64_t i = 0; i < zip_get_num_entries(archive, 0); ++i) {
        zip_stat_init(&info);
        if (zip_stat_index(archive, zip_uint64_t(i), 0, &info) != 0 || info.size > room)
            return false;
        // Subtracts from the remaining room instead of adding up the sizes, because stated sizes
        // near the 64-bit limit could make a sum overflow. The test above ensures that this never
        // falls below 0.
        room -= info.size;
    }
    return true;
}

std::unique_ptr<ZipPackage> ZipPackage::open(const fs::path& file, Status& status) {
    std::unique_ptr<ZipPackage> package(new ZipPackage(file));
    if (!package->readContents(status))
        return nullptr;
    if (isModest(package->archive_, file))
        return package;
    status.addError(message(file, "It would grow beyond all measure when unpacked."), "ZIP");
    return nullptr;
}

// Expects an empty root and no open archive, as after construction or after the reset in saveAs.
// If it fails halfway, the archive stays open until the package is destroyed.
bool ZipPackage::readContents(Status& status) {
    // The initial value provides the message for a pipe or device, for which zip_open isn't called
    // at all.
    int code = ZIP_ER_NOZIP;
    // Opening a pipe would wait until another program writes to it.
    if (std::error_code ignored; !fs::is_other(path_, ignored))
        archive_ = zip_open(path_.c_str(), ZIP_RDONLY | ZIP_CHECKCONS, &code);
    if (!archive_) {
        zip_error_t error;
        zip_error_init_with_code(&error, code);
        status.addError(message(path_, zip_error_strerror(&error)), "ZIP");
        zip_error_fini(&error);
        return false;
    }
    // A map, since a search for each entry would take too long in an archive with a million names.
    std::map<std::pair<const ZipFolder*, HString>, ZipFolder*> folders;
    const zip_int64_t count = zip_get_num_entries(archive_, 0);
    for (zip_int64_t i = 0; i < count; ++i) {
        zip_stat_t info;
        zip_stat_init(&info);
        const bool readable = zip_stat_index(archive_, zip_uint64_t(i), 0, &info) == 0 && info.name;
        std::string_view name = readable ? info.name : "";
        if (!isHarmless(name)) {
            status.addError(message(path_, "\"" + HString(name) + "\" is no name for a part."), "ZIP");
            return false;
        }
        ZipFolder* folder = root_.get();
        // For "Views/Icons/a.png", this goes down through "Views" and "Icons" and leaves "a.png"
        // as the name. For "Views/", nothing is left, so the entry only creates a folder.
        for (std::size_t slash; (slash = name.find('/')) != name.npos; name.remove_prefix(slash + 1)) {
            const HString inner(name.substr(0, slash));
            // The parent is part of the key, so "a/x/" and "b/x/" lead to different folders. A new
            // key starts with null, and the reference then stores the folder for later entries.
            // These pointers stay valid when the vector grows, since it only moves the
            // unique_ptrs.
            ZipFolder*& known = folders[{folder, inner}];
            if (!known)
                known = folder->folders_.emplace_back(new ZipFolder(inner, this)).get();
            folder = known;
        }
        if (!name.empty()) {
            // The folder has no part with this name yet, since ZIP_CHECKCONS refuses duplicates.
            ZipPart* part = folder->parts_.emplace_back(new ZipPart(HString(name), this)).get();
            part->index_ = i;
            part->compressed_ = info.comp_method != ZIP_CM_STORE;
        }
    }
    changed_ = false;
    return true;
}

bool ZipPackage::isSound() const {
    const zip_int64_t count = zip_get_num_entries(archive_, 0);
    for (zip_int64_t i = 0; i < count; ++i) {
        // The content is thrown away; what counts is reaching the end of each entry, where the
        // checksum is compared. Cancelling is noticed after each piece of 64 KiB.
        if (!readThrough(archive_, i,
                         [](const char*, std::size_t) { return !Progress::current().isCancelled(); }))
            return false;
    }
    return true;
}

bool ZipPackage::save(Status& status, const Written& written, const MayReplace& mayReplace) {
    return saveAs(path_, status, written, mayReplace);
}

namespace {

// With `sum`, a checksum can be continued from piece to piece: "ab" followed by "c" gives the same
// result as "abc" at once.
std::uint32_t checksumOf(const std::vector<std::string_view>& views, std::uint32_t sum = 0) {
    for (const std::string_view view : views) {
        if (!view.empty())  // zlib returns the initial value for a null pointer
            sum = std::uint32_t(crc32_z(sum, reinterpret_cast<const Bytef*>(view.data()), view.size()));
    }
    return sum;
}

void store(ZipWriter& writer, const std::vector<std::string_view>& views) {
    std::uint64_t size = 0;
    for (const std::string_view view : views)
        size += view.size();
    // For large content, another thread computes the checksum while this one writes.
    constexpr std::uint64_t much = 1 << 20;
    // Up to 1 MiB, the checksum is computed on this thread when `sum.get()` is called below, which
    // saves starting a thread. The lambda refers to `views`, so they must not change until then.
    auto sum = std::async(size > much ? std::launch::async : std::launch::deferred,
                          [&views] { return checksumOf(views); });
    for (const std::string_view view : views)
        writer.write(view);
    writer.end({sum.get(), size});
}

/// Compresses and writes the pieces that `next` returns, until it returns an empty one.
void pack(ZipWriter& writer, const std::function<std::string_view()>& next) {
    constexpr int withoutHeader = -MAX_WBITS, usualMemory = 8;
    z_stream stream{};
    // Creates bare deflate data, since the zip format keeps the checksum and the sizes in its own
    // records.
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, withoutHeader, usualMemory,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        return writer.fail(ENOMEM);
    UnfilledVector<Bytef> packed(pieceSize);
    ZipWriter::Content content;
    for (int state = Z_OK; state != Z_STREAM_END && writer.error() == 0;) {
        const std::string_view piece = next();
        content.checksum = checksumOf({piece}, content.checksum);
        content.size += piece.size();
        stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
        stream.avail_in = uInt(piece.size());
        // A full output buffer means that deflate may have more to deliver. For 150,000 bytes of
        // output, this runs three times and writes 65,536, 65,536 and 18,928 bytes. If the output
        // ends exactly with the buffer, the extra call may report Z_BUF_ERROR, which is harmless,
        // so the outer loop only looks for Z_STREAM_END.
        do {
            stream.next_out = packed.data();
            stream.avail_out = uInt(packed.size());
            state = deflate(&stream, piece.empty() ? Z_FINISH : Z_NO_FLUSH);
            writer.write({reinterpret_cast<const char*>(packed.data()), packed.size() - stream.avail_out});
        } while (stream.avail_out == 0);
    }
    deflateEnd(&stream);
    writer.end(content);
}

/// Writes the pieces that `next` returns without compression, until it returns an empty one.
void copy(ZipWriter& writer, const std::function<std::string_view()>& next) {
    ZipWriter::Content content;
    for (auto piece = next(); !piece.empty() && writer.error() == 0; piece = next()) {
        content.checksum = checksumOf({piece}, content.checksum);
        content.size += piece.size();
        writer.write(piece);
    }
    writer.end(content);
}

/// Reads the file in pieces. If the file were mapped into memory, the program would crash when the drive is
/// removed.
void addFileTo(ZipWriter& writer, const fs::path& path, bool compressed) {
    QFile file(QString::fromStdString(path.string()));
    if (!file.open(QFile::ReadOnly | QFile::Unbuffered))
        return writer.fail(ENOENT, path);
    UnfilledVector<char> piece(pieceSize);
    (compressed ? pack : copy)(writer, [&]() -> std::string_view {
        const qint64 count = file.read(piece.data(), qint64(piece.size()));
        // The error has to be recorded here, since the empty piece that follows looks like the
        // normal end of the file to pack and copy.
        if (count < 0)
            writer.fail(EIO, path);
        return {piece.data(), std::size_t(std::max<qint64>(count, 0))};
    });
}

/// Copies an entry from another archive without unpacking it.
void copyPacked(ZipWriter& writer, const HString& name, zip_t* archive, zip_uint64_t index) {
    zip_stat_t info;
    zip_stat_init(&info);
    const Stream stream(zip_stat_index(archive, index, 0, &info) == 0
                            ? zip_fopen_index(archive, index, ZIP_FL_COMPRESSED)
                            : nullptr);
    if (!stream)
        return writer.fail(EIO);
    // Content that can hardly be compressed may become larger when packed, so the larger size is
    // passed: 105 for 100 bytes that were packed into 105.
    writer.begin(name, ZipWriter::Method(info.comp_method), std::max(info.size, info.comp_size));
    UnfilledVector<char> piece(pieceSize);
    zip_int64_t count = 0;
    while (writer.error() == 0 && (count = zip_fread(stream.get(), piece.data(), piece.size())) > 0)
        writer.write({piece.data(), std::size_t(count)});
    if (count < 0)
        writer.fail(EIO);
    // The checksum and size of the unpacked content are taken from the old entry, because the
    // bytes pass through here still packed.
    writer.end({info.crc, info.size});
}

}  // namespace

void ZipPart::save(ZipWriter& writer, const HString& path) const {
    if (index_ >= 0)
        return copyPacked(writer, path, package_->archive_, zip_uint64_t(index_));
    writer.begin(path, compressed_ ? ZipWriter::deflated : ZipWriter::stored, size());
    if (!file_.empty()) {
        addFileTo(writer, file_, compressed_);
        // Compared after reading, so that a change during the reading is noticed as well as one
        // before it.
        if (FileUtil::stateOf(file_) != fileState_)
            writer.fail(EBUSY, file_);
        return;
    }
    // A copy of the views, since the lambda below shortens them while it runs, but the part has to
    // keep its content in case saving fails. The awaited text itself stays in the shared future.
    auto views = awaited_.valid() ? std::vector<std::string_view>{awaited_.get()} : content_.views;
    if (!compressed_)
        return store(writer, views);
    pack(writer, [&views, at = std::size_t(0)]() mutable {
        // Empty views are skipped, because pack takes an empty piece as the end. The views "ab",
        // "" and "c" are passed on as "ab" and "c", and only then does an empty piece follow. A
        // view of 2.5 GiB is passed on in pieces of 1, 1 and 0.5 GiB.
        while (at < views.size() && views[at].empty())
            ++at;
        if (at == views.size())
            return std::string_view();
        constexpr std::size_t largestPiece = 1 << 30;  // zlib counts the bytes with 32 bits
        const std::string_view piece = views[at].substr(0, largestPiece);
        views[at].remove_prefix(piece.size());
        return piece;
    });
}

void ZipFolder::save(ZipWriter& writer, const HString& path) const {
    for (const auto& part : parts_)
        part->save(writer, path + part->getName());
    for (const auto& inner : folders_) {
        const HString name = path + inner->getName() + "/";
        // Other folders need no entry of their own, as they are created again from the paths of
        // their contents. Without this entry, an empty folder would be lost when the package is
        // opened again.
        if (inner->parts_.empty() && inner->folders_.empty()) {
            writer.begin(name, ZipWriter::stored, 0);
            writer.end({});
        }
        inner->save(writer, name);
    }
}

bool ZipPackage::saveAs(const fs::path& file, Status& status, const Written& written,
                        const MayReplace& mayReplace) {
    // While this runs, the old archive is still open, since copyPacked reads from it.
    const auto produce = [&](const fs::path& beside) -> Status {
        ZipWriter writer(beside, root_->size(), [&](std::uint64_t from, std::uint64_t to) {
            if (written)
                written(beside, from, to);
        });
        root_->save(writer, {});
        writer.list();
        const int code = writer.finish();
        if (code == ECANCELED)
            return LongWork::cancelled();
        // The message names the added file that caused the failure, if there is one, and otherwise
        // the target.
        return code ? FileUtil::failure(writer.source().empty() ? file : writer.source(), code) : Status();
    };
    const Status saved = FileUtil::replaceFile(file, produce, mayReplace);
    status += saved;
    // The tree, the archive and the path are still unchanged here, so after a failure the package
    // can be used further and saved again.
    if (saved.isError())
        return false;
    // From now on, parts are read from the new file.
    if (archive_)
        zip_discard(std::exchange(archive_, nullptr));
    path_ = file;
    // The old parts have to go, since their indices refer to the old archive. This also releases
    // the content that was held in memory for added parts.
    root_.reset(new ZipFolder({}, this));
    return readContents(status);
}

}  // namespace Ks
