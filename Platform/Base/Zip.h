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

/// Content that lies in several places, which `owner` keeps alive.
struct ZipPieces {
    std::vector<std::string_view> views;
    std::shared_ptr<const void> owner;
};

/// A file or folder in a package.
class ZipData {
public:
    virtual ~ZipData() = default;
    /// Without the folders above it.
    const HString& getName() const { return name_; }

protected:
    explicit ZipData(HString name) : name_(std::move(name)) {}

private:
    const HString name_;
};

/// A file in a package.
class ZipPart : public ZipData {
public:
    /// Of awaited content 0.
    std::uint64_t size() const;
    /// The whole content; nothing and an error when it is damaged.
    HString read(Status& status) const;
    /// Fills memory with the next bytes. False when they are damaged, or the thread's progress is cancelled.
    using Take = std::function<bool(void* into, std::size_t count)>;
    /// Lets `reader` take the content of a saved part to where it is needed. False when it fails, leaves some
    /// of it, or the checksum is wrong.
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
    /// A file by name, also below a folder ("Views/front.json"); null when there is none.
    ZipPart* getPart(std::string_view path) const;

    bool extractPartToJSONNode(std::string_view path, JSONNode& node) const;

    /// Adds or replaces. A file is read when the package is saved, which fails if it has changed by then.
    /// Large parts that hardly shrink are quicker written uncompressed.
    ZipPart* addPart(std::string_view path, HString content, bool compressed = true);
    ZipPart* addPart(std::string_view path, ZipPieces content, bool compressed);
    /// Content that is still being made. Saving waits for it when its turn comes.
    ZipPart* addPart(std::string_view path, std::future<HString> content);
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

/// A zip file as folders and parts. Saving writes a new file and puts it in place of the old one; ask for
/// folders and parts anew after it. Packages that name files outside themselves, or grow beyond all measure
/// when unpacked, are refused.
class ZipPackage {
public:
    /// Null with an error when the file is no zip package.
    static std::unique_ptr<ZipPackage> open(const std::filesystem::path& file, Status& status);
    /// A new, empty package; the file comes with the first save.
    static std::unique_ptr<ZipPackage> create(const std::filesystem::path& file);
    ~ZipPackage();

    ZipFolder* getRoot() const { return root_.get(); }
    const std::filesystem::path& path() const { return path_; }
    bool changed() const { return changed_; }
    /// What to do with the complete file while it is on its way to the disk. Its name is not its last one.
    using Written = std::function<void(const std::filesystem::path& file)>;
    bool save(Status& status, const Written& written = {});
    bool saveAs(const std::filesystem::path& file, Status& status, const Written& written = {});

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
