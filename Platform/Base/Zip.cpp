#include "Platform/Base/Zip.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/ZipTarget.h"

#include <zip.h>

#include <fstream>
#include <map>

namespace fs = std::filesystem;

namespace Ks {

namespace {

constexpr std::uint64_t largestInMemory = 1ull << 30;
constexpr std::uint64_t smallEnough = 64ull << 20;  // grows by any factor without being suspicious
constexpr std::uint64_t largestFactor = 1100;       // deflate can't do more than 1032
constexpr int deepest = 64;

/// Whether the path stays inside the package, and so inside the folder it is unpacked to.
bool isHarmless(std::string_view path) {
    if (path.empty() || path.front() == '/' || path.find('\\') != path.npos || path.find(':') != path.npos)
        return false;
    int depth = 0;
    for (const auto& part : fs::path(path)) {
        if (part == "..")
            return false;
        ++depth;
    }
    return depth <= deepest;
}

IString message(const fs::path& file, const HString& text) {
    return ToIString(file.string() + ": " + text);
}

struct Closer {
    void operator()(zip_file_t* file) const { zip_fclose(file); }
};
using Stream = std::unique_ptr<zip_file_t, Closer>;

}  // namespace

std::uint64_t ZipPart::size() const {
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

/// Passes the part's content on, piece by piece. libzip checks its length and checksum at the end.
bool readThrough(zip_t* archive, std::int64_t index,
                 const std::function<bool(const char*, std::size_t)>& take) {
    const Stream stream(zip_fopen_index(archive, zip_uint64_t(index), 0));
    if (!stream)
        return false;
    std::vector<char> buffer(1 << 18);
    for (;;) {
        const zip_int64_t count = zip_fread(stream.get(), buffer.data(), buffer.size());
        if (count == 0)
            return true;
        if (count < 0 || !take(buffer.data(), std::size_t(count)))
            return false;
    }
}

}  // namespace

HString ZipPart::read(Status& status) const {
    if (!file_.empty())
        return FileUtil::readTextFile(file_).value_or(HString());
    if (awaited_.valid())
        return awaited_.get();
    HString content;
    if (index_ < 0) {
        for (const std::string_view view : content_.views)
            content += view;
        return content;
    }
    const auto append = [&content](const char* data, std::size_t count) {
        content.append(data, count);
        return content.size() <= largestInMemory;
    };
    if (readThrough(package_->archive_, index_, append))
        return content;
    status.addError(message(package_->path_, getName() + " is damaged."), "ZIP");
    return {};
}

bool ZipPart::readInPieces(const std::function<bool(const Take&)>& reader) const {
    const std::uint64_t total = size();
    std::error_code error;
    const std::uint64_t packageSize = fs::file_size(package_->path_, error);
    if (index_ < 0 || total > std::max(largestInMemory, error ? 0 : packageSize))
        return false;
    const Stream stream(zip_fopen_index(package_->archive_, zip_uint64_t(index_), 0));
    Progress& progress = Progress::current();
    std::uint64_t done = 0;
    const Take take = [&](void* into, std::size_t count) {
        // The checksum finds a piece of this size still in the processor's cache.
        constexpr std::size_t piece = 1 << 19;
        for (std::size_t at = 0; at < count;) {
            const auto got =
                zip_fread(stream.get(), static_cast<char*>(into) + at, std::min(piece, count - at));
            if (got <= 0 || progress.isCancelled())
                return false;
            at += std::size_t(got);
            progress.report(double(done += std::size_t(got)) / double(total));
        }
        return true;
    };
    char more;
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
    node = JSONNode(part ? part->read(status) : HString());
    return node.isValid();
}

ZipFolder* ZipFolder::addFolder(std::string_view name) {
    if (ZipFolder* existing = getFolder(name))
        return existing;
    folders_.emplace_back(new ZipFolder(HString(name), package_));
    return folders_.back().get();
}

ZipPart* ZipFolder::makePart(std::string_view path) {
    if (const auto slash = path.find('/'); slash != path.npos)
        return addFolder(path.substr(0, slash))->makePart(path.substr(slash + 1));
    std::erase_if(parts_, [path](const auto& part) { return part->getName() == path; });
    parts_.emplace_back(new ZipPart(HString(path), package_));
    package_->changed_ = true;
    return parts_.back().get();
}

ZipPart* ZipFolder::addPart(std::string_view path, HString content, bool compressed) {
    const auto kept = std::make_shared<const HString>(std::move(content));
    return addPart(path, ZipPieces{{std::string_view(*kept)}, kept}, compressed);
}

ZipPart* ZipFolder::addPart(std::string_view path, ZipPieces content, bool compressed) {
    ZipPart* part = makePart(path);
    part->content_ = std::move(content);
    part->compressed_ = compressed;
    return part;
}

ZipPart* ZipFolder::addPart(std::string_view path, std::future<HString> content) {
    ZipPart* part = makePart(path);
    part->awaited_ = content.share();
    part->compressed_ = false;
    return part;
}

std::uint64_t ZipFolder::size() const {
    std::uint64_t size = 0;
    for (const auto& part : parts_)
        size += part->size();
    for (const auto& folder : folders_)
        size += folder->size();
    return size;
}

ZipPart* ZipFolder::addFile(std::string_view path, const fs::path& file) {
    ZipPart* part = makePart(path);
    part->file_ = file;
    return part;
}

bool ZipFolder::removePart(std::string_view path) {
    if (const auto slash = path.find('/'); slash != path.npos) {
        ZipFolder* folder = getFolder(path.substr(0, slash));
        return folder && folder->removePart(path.substr(slash + 1));
    }
    const bool removed =
        std::erase_if(parts_, [path](const auto& part) { return part->getName() == path; }) > 0;
    package_->changed_ |= removed;
    return removed;
}

bool ZipFolder::removeFolder(ZipFolder* folder) {
    const bool removed =
        std::erase_if(folders_, [folder](const auto& own) { return own.get() == folder; }) > 0;
    package_->changed_ |= removed;
    return removed;
}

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

std::unique_ptr<ZipPackage> ZipPackage::open(const fs::path& file, Status& status) {
    std::unique_ptr<ZipPackage> package(new ZipPackage(file));
    return package->readContents(status) ? std::move(package) : nullptr;
}

bool ZipPackage::readContents(Status& status) {
    int code = 0;
    archive_ = zip_open(path_.c_str(), ZIP_RDONLY | ZIP_CHECKCONS, &code);
    if (!archive_) {
        zip_error_t error;
        zip_error_init_with_code(&error, code);
        status.addError(message(path_, zip_error_strerror(&error)), "ZIP");
        zip_error_fini(&error);
        return false;
    }
    // Nothing is searched for, since a small file can list a million names. libzip refuses equal ones.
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
        if (info.size > smallEnough && info.size / largestFactor > info.comp_size) {
            status.addError(message(path_, "\"" + HString(name) + "\" would grow beyond all measure."),
                            "ZIP");
            return false;
        }
        ZipFolder* folder = root_.get();
        for (std::size_t slash; (slash = name.find('/')) != name.npos; name.remove_prefix(slash + 1)) {
            const HString inner(name.substr(0, slash));
            ZipFolder*& known = folders[{folder, inner}];
            if (!known)
                known = folder->folders_.emplace_back(new ZipFolder(inner, this)).get();
            folder = known;
        }
        if (!name.empty()) {
            ZipPart* part = folder->parts_.emplace_back(new ZipPart(HString(name), this)).get();
            part->index_ = i;
            part->compressed_ = info.comp_method != ZIP_CM_STORE;
        }
    }
    changed_ = false;
    return true;
}

bool ZipPackage::save(Status& status, const Written& written) {
    return saveAs(path_, status, written);
}

namespace {

zip_source_t* sourceOf(zip_t* target, const ZipPieces& content) {
    std::vector<zip_buffer_fragment_t> fragments;
    for (const std::string_view view : content.views) {
        if (!view.empty())
            fragments.push_back(
                {reinterpret_cast<zip_uint8_t*>(const_cast<char*>(view.data())), view.size()});
    }
    return zip_source_buffer_fragment(target, fragments.data(), fragments.size(), 0);
}

/// Lets libzip wait for content.
struct AwaitedSource {
    const std::shared_future<HString> content;
    std::string_view left;

    zip_int64_t perform(void* data, zip_uint64_t size, zip_source_cmd_t command) {
        switch (command) {
            case ZIP_SOURCE_SUPPORTS:
                return ZIP_SOURCE_SUPPORTS_READABLE;
            case ZIP_SOURCE_STAT: {
                auto* const info = static_cast<zip_stat_t*>(data);
                zip_stat_init(info);
                info->size = content.get().size();
                info->valid = ZIP_STAT_SIZE;
                return sizeof *info;
            }
            case ZIP_SOURCE_OPEN:
                left = content.get();
                return 0;
            case ZIP_SOURCE_READ: {
                const auto count = left.copy(static_cast<char*>(data), size);
                left.remove_prefix(count);
                return zip_int64_t(count);
            }
            case ZIP_SOURCE_FREE:
                delete this;
                return 0;
            default:
                return 0;
        }
    }
};

zip_source_t* sourceOf(zip_t* target, const std::shared_future<HString>& content) {
    const auto perform = [](void* source, void* data, zip_uint64_t size, zip_source_cmd_t command) {
        return static_cast<AwaitedSource*>(source)->perform(data, size, command);
    };
    auto* const awaited = new AwaitedSource{content, {}};
    zip_source_t* const source = zip_source_function(target, perform, awaited);
    if (!source)
        delete awaited;
    return source;
}

struct Writer {
    zip_t* source;
    zip_t* target;

    bool add(const HString& name, zip_source_t* content, bool compressed) const {
        if (!content)
            return false;
        const zip_int64_t index = zip_file_add(target, name.c_str(), content, ZIP_FL_ENC_UTF_8);
        if (index < 0) {
            zip_source_free(content);
            return false;
        }
        constexpr zip_uint16_t noon = 12 << 11,
                               firstDay = (1 << 5) | 1;  // of 1980: times would differ each time
        zip_file_set_dostime(target, zip_uint64_t(index), noon, firstDay, 0);
        return compressed || zip_set_file_compression(target, zip_uint64_t(index), ZIP_CM_STORE, 0) == 0;
    }
};

}  // namespace

bool ZipPackage::saveAs(const fs::path& file, Status& status, const Written& written) {
    const Status saved = FileUtil::writeFile(file, [&](const fs::path& beside) {
        Status result;
        zip_t* target = createZipFile(beside, root_->size());
        if (!target) {
            result.addError(message(file, "can't be written."), "ZIP");
            return result;
        }
        const Writer writer{archive_, target};
        const std::function<bool(const ZipFolder&, const HString&)> add = [&](const ZipFolder& folder,
                                                                              const HString& prefix) {
            for (const auto& part : folder.parts_) {
                zip_source_t* content =
                    part->index_ >= 0 ? zip_source_zip(target, archive_, zip_uint64_t(part->index_), 0, 0, -1)
                    : part->awaited_.valid() ? sourceOf(target, part->awaited_)
                    : part->file_.empty()    ? sourceOf(target, part->content_)
                                             : zip_source_file(target, part->file_.c_str(), 0, -1);
                if (!writer.add(prefix + part->getName(), content, part->compressed_))
                    return false;
            }
            for (const auto& inner : folder.folders_) {
                const HString name = prefix + inner->getName();
                if (inner->parts_.empty() && inner->folders_.empty())
                    zip_dir_add(target, name.c_str(), ZIP_FL_ENC_UTF_8);
                if (!add(*inner, name + "/"))
                    return false;
            }
            return true;
        };
        if (!add(*root_, {}) || zip_close(target) != 0) {
            zip_error_t* const error = zip_get_error(target);
            if (Progress::current().isCancelled())
                result += LongWork::cancelled();
            else if (zip_error_system_type(error) == ZIP_ET_SYS)
                result += FileUtil::failure(file, zip_error_code_system(error));
            else
                result.addError(message(file, zip_error_strerror(error)), "ZIP");
            zip_discard(target);
        }
        if (result.isOk() && written)
            written(beside);
        return result;
    });
    status += saved;
    if (saved.isError())
        return false;
    // From now on the parts are read from the new file.
    if (archive_)
        zip_discard(std::exchange(archive_, nullptr));
    path_ = file;
    root_.reset(new ZipFolder({}, this));
    return readContents(status);
}

}  // namespace Ks
