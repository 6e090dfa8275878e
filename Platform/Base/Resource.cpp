/*
 * Finds installed files and wraps them in objects that read their content on request. ResourceMgr
 * turns a relative path into a file in its folder or the fallback and keeps one object for each
 * type and path. An image set then chooses among the files in its folder by type and size, and
 * keeps its images in the same way. Each of the two caches has its own mutex.
 */
#include "Platform/Base/Resource.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/Log.h"

#include <QtGui/QIcon>
#include <QtGui/QImage>
#include <QtGui/QImageReader>

namespace fs = std::filesystem;

namespace Ks {

Resource::Resource(fs::path path)
    : path_(std::move(path)),
      uri_(QUrl::fromLocalFile(QString::fromStdString(path_.string())).toString().toStdWString()) {}

bool Resource::exists() const {
    std::error_code ignored;
    return fs::exists(path_, ignored);
}

HString Resource::asHString() const {
    auto text = FileUtil::readTextFile(path_);
    if (!text)
        appLog(LogType::warning, "The resource " + path_.string() + " can't be read");
    return text.value_or(HString());
}

QImage ImageResource::image(int size) const {
    QImageReader reader(QString::fromStdString(localPath().string()));
    // The size has to be set before read(). The proportions stay: an image of 32x16 becomes 64x32
    // for size 64.
    if (size > 0 && reader.supportsOption(QImageIOHandler::ScaledSize))
        reader.setScaledSize(reader.size().scaled(size, size, Qt::KeepAspectRatio));
    return reader.read();
}

int ImageResource::width() const {
    // The size of an unreadable file is invalid, with -1 for each side, which becomes 0 here.
    return std::max(0, QImageReader(QString::fromStdString(localPath().string())).size().width());
}

int ImageResource::height() const {
    return std::max(0, QImageReader(QString::fromStdString(localPath().string())).size().height());
}

namespace {

// EType is the index into this list, so both need the same order.
constexpr const char* suffixes[] = {"", "-highlight", "-dark", "-lightgray", "-darkgray", "-darkblue"};

/// The files of one type in a set, or else the normal ones, by the size in their names. Vector images without
/// a size have the key 0.
std::map<int, fs::path> filesOf(const fs::path& folder, ImageSetResource::EType type) {
    std::map<int, fs::path> files;
    for (const fs::path& entry : folderEntries(folder)) {
        const std::string name = entry.stem().string();
        const std::string extension = entry.extension().string();
        if (extension != ".png" && extension != ".svg" && extension != ".gif")
            continue;
        const auto dash = name.find('-');
        // For "32x32-dark.svg", the suffix is "-dark" and atoi stops at the "x", which gives 32.
        // If two files have the same size, the first one listed stays.
        if ((dash == std::string::npos ? "" : name.substr(dash)) == suffixes[type])
            files.emplace(std::atoi(name.c_str()), entry);
    }
    // The second call asks for the normal type, so it can't repeat itself, even if the folder is
    // empty.
    return files.empty() && type != ImageSetResource::typeNormal
               ? filesOf(folder, ImageSetResource::typeNormal)
               : files;
}

}  // namespace

fs::path ImageSetResource::best(int size, EType type) const {
    const auto files = filesOf(localPath(), type);
    if (files.empty())
        return localPath() / "16x16.png";
    // With the keys 0, 16 and 32, size 20 gives 32. Size 0 searches from 1, which skips the vector
    // image and gives 16.
    const auto fitting = files.lower_bound(size > 0 ? size : 1);
    if (fitting != files.end())
        return fitting->second;
    // Nothing is large enough, so a vector image is preferred, as it has no fixed size; otherwise
    // the largest file is taken.
    const auto vector = files.find(0);
    return vector != files.end() ? vector->second : files.rbegin()->second;
}

ImageResource* ImageSetResource::image(int size, EType type) const {
    const fs::path path = best(size, type);
    std::lock_guard lock(mutex_);
    // The key is the file, so different sizes that lead to the same file share one object.
    auto& image = images_[path];
    if (!image)
        image = std::make_unique<ImageResource>(path);
    return image.get();
}

QIcon ImageSetResource::icon(EType type) const {
    QIcon icon;
    for (const auto& [size, path] : filesOf(localPath(), type))
        icon.addFile(QString::fromStdString(path.string()));
    return icon;
}

// Keeps one object for each shape and never frees it, so callers may keep the pointer.
CursorResource* CursorResource::defaultCursor(int shape) {
    static std::mutex mutex;
    static auto& cursors = *new std::map<int, std::unique_ptr<CursorResource>>;
    std::lock_guard lock(mutex);
    auto& cursor = cursors[shape];
    if (!cursor)
        cursor = std::make_unique<CursorResource>(fs::path(), -1, -1, shape);
    return cursor.get();
}

fs::path ResourceMgr::find(const IString& path) const {
    const fs::path relative = fs::path(ToHString(path)).lexically_normal();
    std::error_code ignored;
    // The fallback counts only if it has the file. If neither folder does, the result is the path
    // in the main folder.
    if (!fallback_.empty() && !fs::exists(folder_ / relative, ignored) &&
        fs::exists(fallback_ / relative, ignored))
        return fallback_ / relative;
    return folder_ / relative;
}

template <class T, class... Arguments>
T* ResourceMgr::get(const IString& path, Arguments... arguments) {
    std::lock_guard lock(mutex_);
    // The type belongs to the key, which makes the cast below valid: one path asked for as two
    // types gives two objects. The arguments matter only when the object is created.
    auto& resource = resources_[{typeid(T).name(), path}];
    if (!resource)
        resource = std::make_unique<T>(find(path), arguments...);
    return static_cast<T*>(resource.get());
}

// The header's inline functions call these from other source files, where the template's body
// isn't visible.
template ImageSetResource* ResourceMgr::get<ImageSetResource>(const IString&);
template Resource* ResourceMgr::get<Resource>(const IString&);

ImageResource* ResourceMgr::image(const IString& path) {
    // Most callers leave out the extension, so these are tried.
    for (const wchar_t* extension : {L"", L".svg", L".png"}) {
        std::error_code ignored;
        // Both folders are searched for one extension before the next, so an ".svg" in the
        // fallback wins over a ".png" in the main folder.
        if (fs::is_regular_file(find(path + extension), ignored))
            return get<ImageResource>(path + extension);
    }
    return get<ImageResource>(path + L".svg");
}

CursorResource* ResourceMgr::cursor(const IString& path, int x, int y) {
    std::error_code ignored;
    // The picture is a ".png" unless an ".svg" exists, so a missing cursor still gets an object.
    const bool vector = fs::is_regular_file(find(path + L".svg"), ignored);
    return get<CursorResource>(path + (vector ? L".svg" : L".png"), x, y);
}

}  // namespace Ks
