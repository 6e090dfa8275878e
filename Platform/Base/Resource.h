#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>

class QIcon;
class QImage;

namespace Ks {

/// A file or folder that is installed with the program. The content is read only when it is needed. A missing
/// file reads as empty.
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

/// An image file. Each call of `image` loads it again. If the file is missing, the image is null, and nothing
/// is shown.
class ImageResource : public Resource {
public:
    using Resource::Resource;
    /// Scales the image to fit this size. With 0, uses the size in the file.
    QImage image(int size = 0) const;
    int width() const;
    int height() const;
};

/// One picture in several sizes and kinds: a folder with files such as "16x16.png" or "32x32-dark.svg".
class ImageSetResource : public Resource {
public:
    enum EType { typeNormal, typeHighlight, typeDark, typeLightGray, typeDarkGray, typeDarkBlue };
    using Resource::Resource;

    /// Returns the image that fits this size best, or the smallest one for size 0. If the set has no image of
    /// this type, returns the normal one.
    ImageResource* image(int size, EType type = typeNormal) const;
    ImageResource* image(int width, int height, EType type, EType = typeNormal) const {
        return image(width > height ? width : height, type);
    }
    ImageResource* image(EType type = typeNormal, EType = typeNormal) const { return image(0, type); }
    /// Returns an icon with all sizes of one type, for widgets.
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

    /// The position of the hot spot in the picture; -1 stands for the middle.
    int x() const { return x_; }
    int y() const { return y_; }
    /// A value of Qt::CursorShape, or -1 for a picture.
    int shape() const { return shape_; }

private:
    const int x_, y_, shape_;
};

/// Provides the resources in a folder. Each function always returns an object, even if the file is missing.
/// The objects exist as long as the manager, so callers may keep the pointers. Derive a class with a function
/// for each resource.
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
    /// Files that don't exist in `folder` are taken from `fallback`.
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
