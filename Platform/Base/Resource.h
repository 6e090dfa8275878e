#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>

class QIcon;
class QImage;

namespace Ks {

/// A file or folder that the program ships. Holds its path; content is read when someone asks for it.
/// A missing file reads as empty.
class Resource {
public:
    explicit Resource(std::filesystem::path path);
    virtual ~Resource() = default;

    const std::filesystem::path& localPath() const { return path_; }
    /// The address for pages and widgets: "file:///…".
    const IString& uri() const { return uri_; }
    bool exists() const;
    IString asString() const { return ToIString(asHString()); }
    HString asHString() const;

private:
    const std::filesystem::path path_;
    const IString uri_;
};

/// One picture. Loaded on first use; a missing one is a null image, which shows as no picture.
class ImageResource : public Resource {
public:
    using Resource::Resource;
    /// Vector pictures are drawn in this size; 0 stands for their own size.
    QImage image(int size = 0) const;
    int width() const;
    int height() const;
};

/// One picture in several sizes and kinds: a folder with files such as "16x16.png" or "32x32-dark.svg".
class ImageSetResource : public Resource {
public:
    enum EType { typeNormal, typeHighlight, typeDark, typeLightGray, typeDarkGray, typeDarkBlue };
    using Resource::Resource;

    /// The best picture for a size. When the set lacks this type, the normal picture.
    ImageResource* image(int size, EType type = typeNormal) const;
    ImageResource* image(int width, int height, EType type, EType = typeNormal) const {
        return image(width > height ? width : height, type);
    }
    ImageResource* image(EType type = typeNormal, EType = typeNormal) const { return image(0, type); }
    /// All sizes of one kind together, as widgets want them.
    QIcon icon(EType type = typeNormal) const;

private:
    std::filesystem::path best(int size, EType type) const;
    mutable std::mutex mutex_;
    mutable std::map<std::filesystem::path, std::unique_ptr<ImageResource>> images_;
};

/// The shape of the mouse pointer: a picture with its hot spot, or one of the system's shapes.
class CursorResource : public ImageResource {
public:
    CursorResource(std::filesystem::path path, int x, int y, int shape = -1)
        : ImageResource(std::move(path)), x_(x), y_(y), shape_(shape) {}
    /// A cursor of the system, by the number of Qt::CursorShape.
    static CursorResource* defaultCursor(int shape);

    /// The hot spot; -1 stands for the middle.
    int x() const { return x_; }
    int y() const { return y_; }
    /// The system's shape, or -1 for a picture.
    int shape() const { return shape_; }

private:
    const int x_, y_, shape_;
};

/// Hands out the resources below a folder. They live as long as the manager, so callers keep the pointers,
/// and there is always an object, even for a file that is missing. Derive a catalogue from it.
class ResourceMgr {
public:
    virtual ~ResourceMgr() = default;
    ResourceMgr(const ResourceMgr&) = delete;
    ResourceMgr& operator=(const ResourceMgr&) = delete;

    ImageSetResource* imageSet(const IString& path) { return get<ImageSetResource>(path); }
    ImageResource* image(const IString& path);
    CursorResource* cursor(const IString& path, int x, int y);
    Resource* resource(const IString& path) { return get<Resource>(path); }
    const std::filesystem::path& folder() const { return folder_; }

protected:
    /// Files that are missing in the first folder are taken from the second one.
    explicit ResourceMgr(std::filesystem::path folder, std::filesystem::path fallback = {})
        : folder_(std::move(folder)), fallback_(std::move(fallback)) {}

private:
    std::filesystem::path find(const IString& path) const;
    template <class T, class... Arguments>
    T* get(const IString& path, Arguments... arguments);

    const std::filesystem::path folder_, fallback_;
    std::mutex mutex_;
    std::map<std::pair<const char*, IString>, std::unique_ptr<Resource>> resources_;
};

}  // namespace Ks
