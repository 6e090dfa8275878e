/*
 * Sends news about uploads, thumbnails and configured designs to the pages that list files. The
 * functions build a JSON item, and sendProgress wraps it with the kind of progress and fires it as
 * an event for one region. Thumbnails and configured designs are reported only for files that the
 * file store finds by path. Saving thumbnails comes before reporting them, since the report reads
 * the picture back from disk.
 */
#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/Records.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"

#include <QtGui/QImageReader>

namespace Ku::Commands::Utils {

namespace {

using Ks::CloudBrowser::Browser;

/// Tells the pages with lists of files about the progress of an upload, with the same event as the file
/// store.
void sendProgress(const char* progress, const Ks::JSONRef& item, const Ks::HString& region) {
    Ks::JSONNode news;
    news["itemProgress"] = progress;
    news["itemJson"] = item;
    Ks::CloudFileStoreEvent event(region);
    event.JSONParams(news.toIString());
    Ks::CloudFileStoreEventSource::get()->fireFileUploadProgress(event);
}

std::unique_ptr<Ks::CloudService::CloudFile> cachedFile(const Ks::IString& path) {
    return Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path));
}

Ks::HString extensionOf(const Ks::IString& name) {
    const Ks::HString extension = Ks::toPath(name).extension().string();
    // Drops the leading dot, so "Part.step" gives "step"; a name without an extension has no dot
    // to drop and stays empty.
    return extension.empty() ? extension : extension.substr(1);
}

void sendItem(const char* progress, const Ks::IString& entityId, const Ks::IString& parentFolder,
              const Ks::IString& name) {
    using namespace std::chrono;
    const auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
    Ks::JSONNode item;
    item["parentVd"] = parentFolder;
    item["name"] = name;
    item["entityId"] = entityId;
    item["timestamp"] = std::to_string(now);
    Ks::HString extension = extensionOf(name);
    // The display name may lack an extension, so the entity id is the second source.
    if (extension.empty())
        extension = extensionOf(entityId);
    // An archive keeps the type of its content apart: for the id "Part.step.zip", the stem
    // "Part.step" gives "step" as entityExtension, while fileExtension and the MIME type are those
    // of "zip", whatever the name says.
    if (extensionOf(entityId) == "zip") {
        item["entityExtension"] = extensionOf(Ks::ToIString(Ks::toPath(entityId).stem()));
        extension = "zip";
    }
    item["mimeType"] = Ks::Store::mimeTypeOf(extension);
    item["fileExtension"] = extension;
    sendProgress(progress, item, Browser::get()->currentRegionId());
}

}  // namespace

void DocumentUtils::createTempSidePanelItem(const Ks::IString& entityId, const Ks::IString& parentFolder,
                                            const Ks::IString& name) {
    sendItem(Browser::kCreated, entityId, parentFolder, name);
}

void DocumentUtils::removeTempSidePanelItem(const Ks::IString& entityId, const Ks::IString& parentFolder,
                                            const Ks::IString& name) {
    sendItem(Browser::kFailed, entityId, parentFolder, name);
}

void DocumentUtils::sendThumbnailToSidePanel(const Ks::IString& documentPath, const Ks::IString& thumbnail) {
    const auto file = cachedFile(documentPath);
    if (!file)
        return;
    // A script can name any file here, but only pictures may be sent to the pages.
    const bool isPicture = QImageReader(Ks::toQString(thumbnail), "PNG").canRead();
    // Stays null if the check or the reading fails; the item then goes out with an empty
    // thumbnail.
    const auto bytes = isPicture ? Ks::FileUtil::readTextFile(Ks::toPath(thumbnail)) : std::nullopt;
    Ks::JSONNode item;
    // A file without an id goes by its path, as in sendConfiguredDesignProgress.
    item["entityId"] = file->id.empty() ? Ks::ToHString(documentPath) : file->id;
    item["local_thumbnail"] = bytes ? "data:image/png;base64," + Ks::Base64::toBase64(*bytes) : Ks::HString();
    sendProgress(Browser::kThumbnail, item, Browser::get()->currentRegionId());
}

void sendConfiguredDesignProgress(const Ks::IString& path) {
    const auto file = cachedFile(path);
    // Once the file has an id, nothing is sent, because the item below is identified by its path.
    if (!file || !file->id.empty() || !file->isConfiguredDesign)
        return;
    Ks::JSONNode item;
    item["entityId"] = path;
    item["isConfiguredDesign"] = true;
    sendProgress(Browser::kIsConfigured, item, file->regionId);
}

void saveThumbnails(const std::vector<Ks::Document*>& designs) {
    for (const Ks::Document* const design : designs) {
        // The validity test has to come first, since the others dereference the pointer. A design
        // that is still dirty differs from its file, so it gets no picture.
        if (!Ks::DocumentMgr::get()->isValid(design) || !design->isOnDisk() || design->isDirty() ||
            !cachedFile(design->path()))
            continue;
        // Only the last extension is replaced: "Part.v2.step" becomes "Part.v2.png" in the same
        // folder.
        const Ks::IString file = design->path(),
                          picture = Ks::ToIString(Ks::toPath(file).replace_extension("png"));
        Ks::TextCommandMgr::get()->executeCommandWithoutOutput(
            L"Document.SaveThumbnail " + Ks::Strings::quote(picture) + L" " + Ks::Strings::quote(file));
        DocumentUtils::sendThumbnailToSidePanel(file, picture);
    }
}

}  // namespace Ku::Commands::Utils
