#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <functional>
#include <future>
#include <memory>

struct zip;

namespace Ks {

class ZipFolder;
class ZipWriter;

/// Content that is in several places in memory. `owner` keeps all of them alive.
struct ZipPieces {
    std::vector<std::string_view> views;
    std::shared_ptr<const void> owner;
};

/// A file or folder in a package.
class ZipData {
public:
    virtual ~ZipData() = default;
    /// The name without the folders that contain it.
    const HString& getName() const { return name_; }

protected:
    explicit ZipData(HString name) : name_(std::move(name)) {}

private:
    const HString name_;
};

/// A file in a package.
class ZipPart : public ZipData {
public:
    /// Returns 0 for content that was still being made when it was added.
    std::uint64_t size() const;
    /// Returns the whole content. If it is damaged, adds an error and returns an empty text.
    HString read(Status& status) const;
    /// Copies the next bytes to `into`. Returns false if they are damaged or the thread's progress was
    /// cancelled.
    using Take = std::function<bool(void* into, std::size_t count)>;
    /// Reads a part of an opened package in pieces. `reader` gets a function with which it has to read all
    /// bytes. Returns false if `reader` does, if it hasn't read everything, or if the checksum is wrong.
    bool readInPieces(const std::function<bool(const Take&)>& reader) const;

private:
    friend class ZipFolder;
    friend class ZipPackage;
    ZipPart(HString name, class ZipPackage* package) : ZipData(std::move(name)), package_(package) {}

    void save(ZipWriter& writer, const HString& path) const;

    class ZipPackage* const package_;
    std::int64_t index_ = -1;  // in the file; -1 for a part that was added
    ZipPieces content_;
    std::shared_future<HString> awaited_;
    std::filesystem::path file_;
    std::pair<std::uintmax_t, std::filesystem::file_time_type> fileState_;  // when it was added
    bool compressed_ = true;
};

class ZipFolder : public ZipData {
public:
    std::uint32_t folders() const { return std::uint32_t(folders_.size()); }
    ZipFolder* folder(std::uint32_t index) const {
        return index < folders() ? folders_[index].get() : nullptr;
    }
    ZipFolder* getFolder(std::string_view name) const;
    std::vector<ZipPart*> parts() const;
    /// Finds a file by its path, such as "Views/front.json". Returns null if there is none.
    ZipPart* getPart(std::string_view path) const;

    bool extractPartToJSONNode(std::string_view path, JSONNode& node) const;

    /// Add a file or replace it. Content that can hardly be compressed is written faster with `compressed`
    /// false. `addFile` only stores the path; the file is read when the package is saved, and if it has
    /// changed by then, saving fails.
    ZipPart* addPart(std::string_view path, HString content, bool compressed = true);
    ZipPart* addPart(std::string_view path, ZipPieces content, bool compressed);
    /// Adds content that is still being made. Saving waits until it is complete.
    ZipPart* addPart(std::string_view path, std::future<HString> content, bool compressed = false);
    ZipPart* addFile(std::string_view path, const std::filesystem::path& file, bool compressed = true);
    ZipFolder* addFolder(std::string_view name);
    bool removePart(std::string_view path);
    bool removeFolder(ZipFolder* folder);

private:
    friend class ZipPackage;
    ZipFolder(HString name, class ZipPackage* package) : ZipData(std::move(name)), package_(package) {}
    ZipPart* makePart(std::string_view path);
    std::uint64_t size() const;
    void save(ZipWriter& writer, const HString& path) const;

    class ZipPackage* const package_;
    std::vector<std::unique_ptr<ZipFolder>> folders_;
    std::vector<std::unique_ptr<ZipPart>> parts_;
};

/// A zip file with its folders and files. Saving writes a new file, which replaces the old one. After that,
/// all pointers to folders and parts are invalid. A package is refused if its paths lead outside of it, or if
/// it would be too large when unpacked.
class ZipPackage {
public:
    /// Returns null and adds an error if the file isn't a zip package.
    static std::unique_ptr<ZipPackage> open(const std::filesystem::path& file, Status& status);
    /// Returns a new, empty package. The file is created when the package is saved.
    static std::unique_ptr<ZipPackage> create(const std::filesystem::path& file);
    ~ZipPackage();

    ZipFolder* getRoot() const { return root_.get(); }
    const std::filesystem::path& path() const { return path_; }
    bool changed() const { return changed_; }
    /// Reads an opened package to its end. Returns false if a part is damaged or the thread's progress was
    /// cancelled.
    bool isSound() const;
    /// Called again and again while the file is written, so that the caller can already use its content. The
    /// bytes between the two positions won't change any more. The last call is for the whole file, from
    /// position 0. Only after that call is the file flushed to the disk and renamed to its final name.
    using Written =
        std::function<void(const std::filesystem::path& file, std::uint64_t from, std::uint64_t to)>;
    /// Called directly before the new file takes the place of the old one. With an error, the old one stays.
    using MayReplace = std::function<Status()>;
    bool save(
        Status& status, const Written& written = {}, const MayReplace& mayReplace = [] { return Status(); });
    bool saveAs(
        const std::filesystem::path& file, Status& status, const Written& written = {},
        const MayReplace& mayReplace = [] { return Status(); });

private:
    friend class ZipFolder;
    friend class ZipPart;
    explicit ZipPackage(std::filesystem::path path);
    bool readContents(Status& status);

    std::filesystem::path path_;
    ::zip* archive_ = nullptr;
    std::unique_ptr<ZipFolder> root_;
    bool changed_ = false;
};

}  // namespace Ks
