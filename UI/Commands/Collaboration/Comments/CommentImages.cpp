/*
 * Moves the pictures of comments between the service's storage and a folder on this computer, and
 * turns picture files into data URLs for the page. A download is answered from the folder if
 * possible; otherwise the file is stored there first and then looked up like a cached one. Without
 * a storage instance, transfers fail but cached pictures can still be found.
 */
#include "UI/Commands/Collaboration/Comments/CommentImages.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Service/OSSService.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"

#include <QtCore/QBuffer>
#include <QtGui/QImageReader>

namespace Ku::Commands {

namespace fs = std::filesystem;
namespace Comments = Ks::CloudBrowser::Comments;
using Ks::HString;
using Ks::OSSService;

namespace {

class CommentsOSSSerice : public Comments::IOSSService {
public:
    explicit CommentsOSSSerice(HString namespaceName) : namespaceName_(std::move(namespaceName)) {}

    bool uploadFile(const HString& key, const Ks::IString& file, HString& answer) override {
        const OSSService* const storage = OSSService::getGlobalInstance();
        return storage && succeeded(storage->upload(namespaceName_, key, Ks::toPath(file)), answer);
    }
    bool queryObject(const HString& key, HString& answer) override {
        const OSSService* const storage = OSSService::getGlobalInstance();
        return storage && succeeded(storage->query(namespaceName_, key), answer);
    }
    bool downloadFile(const HString& key, HString& file) override {
        if (cachedFile(key, file))
            return true;
        const OSSService* const storage = OSSService::getGlobalInstance();
        const fs::path target = cachePath(key);
        // The last call checks that the file has arrived and also fills in `file`.
        return storage && !target.empty() && storage->download(namespaceName_, key, target).isOk() &&
               cachedFile(key, file);
    }
    bool cachedFile(const HString& key, HString& file) const override {
        const fs::path path = cachePath(key);
        std::error_code ignored;
        // `file` is changed only if the picture exists.
        return is_regular_file(path, ignored) && (file = path.string(), true);
    }
    /// If the copy fails, the picture is downloaded when it is needed.
    void addToCache(const HString& key, const HString& file) override {
        const fs::path target = cachePath(key);
        if (const auto bytes = Ks::FileUtil::readTextFile(file); bytes && !target.empty())
            Ks::FileUtil::writeFile(target, *bytes);
    }
    // "a/b/pic.png" gives "pic.png". Without a slash, rfind() returns npos, and adding 1 wraps to
    // 0, which keeps the whole key.
    HString cacheFileName(const HString& key) const override { return key.substr(key.rfind('/') + 1); }
    void removeFile(const HString& key) override {
        if (const OSSService* const storage = OSSService::getGlobalInstance())
            storage->remove(namespaceName_, key);
        std::error_code ignored;
        // Without this, downloadFile() would go on returning the cached copy.
        fs::remove(cachePath(key), ignored);
    }

private:
    // The answer is filled in for failed requests too; only code 200 counts as success.
    static bool succeeded(const Ks::HTTPResponse& response, HString& answer) {
        answer = response.getData();
        return response.getCode() == 200;
    }
    /// Returns an empty path if the key contains no valid file name, or if there is no folder for pictures.
    fs::path cachePath(const HString& key) const {
        const fs::path folder = ActivityFeedController::commentImagesFolder();
        const HString name = cacheFileName(key);
        // The dot rule excludes "." and "..", which name folders.
        return folder.empty() || name.empty() || name.starts_with('.') ? fs::path() : folder / name;
    }

    const HString namespaceName_;
};

}  // namespace

std::unique_ptr<Comments::IOSSService> ossServiceFactory(HString nameSpace) {
    return std::make_unique<CommentsOSSSerice>(nameSpace.empty() ? "WIPDM" : std::move(nameSpace));
}

HString imageDataUrl(const fs::path& file, int largestSide) {
    QImageReader reader(Ks::toQString(file.string()));
    // A picture with the wrong file extension is still recognized.
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const bool isJPGFile = reader.format() == "jpeg";
    // With a limit of 640, 4000 x 3000 becomes 640 x 480. A picture of 10000 x 5 would get height
    // 0, which expandedTo() raises to 1. Smaller pictures aren't enlarged.
    if (const QSize size = reader.size();
        largestSide > 0 && std::max(size.width(), size.height()) > largestSide)
        reader.setScaledSize(size.scaled(largestSide, largestSide, Qt::KeepAspectRatio).expandedTo({1, 1}));
    QBuffer encoded;
    // An unreadable file gives a null image, which can't be saved, so it ends here as well.
    // Formats other than JPEG become PNG, which keeps transparency.
    if (!reader.read().save(&encoded, isJPGFile ? "JPG" : "PNG")) {
        Ks::appLog(Ks::LogType::warning, "Image file '" + file.string() + "' is not valid!");
        return {};
    }
    return (isJPGFile ? "data:image/jpg;base64," : "data:image/png;base64,") +
           encoded.data().toBase64().toStdString();
}

}  // namespace Ku::Commands
