#include "Platform/Data/Cloud/Imports.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/AssetTypeIdentifiers.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Session/JobManager.h"

#include <QtCore/QUrl>

namespace fs = std::filesystem;

namespace Ks {

namespace CloudService {

namespace {

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("KsData", key, otherwise);
}

LocalService& service() {
    return *LocalService::get();
}

QueueItem queueItemOf(const fs::path& source, const JSONNode& request, const Store::Item* existing) {
    const HString type = request["type"].asHString();
    const QStringList sources = type == ImportType::assembly ? toQString(source.string()).split(';')
                                                             : QStringList(toQString(source.string()));
    const fs::path first = sources.first().toStdString();

    QueueItem item;
    item.lineageUrn = existing ? existing->id : Store::newLineageId();
    item.target = existing ? QueueItem::Target::newVersion : QueueItem::Target::newItem;
    item.parentFolderUrn = existing ? existing->folderId : request["parentFolder"].asHString();
    item.projectId = service().folder(item.parentFolderUrn).value_or(Store::Folder()).projectId;
    item.name = existing ? ToIString(existing->name) : ToIString(first.stem());
    item.extension = extensionOf(first);
    item.workflowId = request["CyclonReqInfoWorkflowId"].asHString();

    const JSONNode& arguments = item.arguments;
    for (const QString& each : sources)
        arguments["sources"].push_back(fs::absolute(each.toStdString()).string());
    arguments["description"] = request["versionNotes"].asHString();
    arguments["options"] = request["moreOptions"].asHString();
    // New parts of an existing assembly are stored beside it.
    const HString subfolders = request["subfolders"].asHString();
    arguments["subfolders"] = existing && !subfolders.empty() ? "." : subfolders;
    // `subfolders` changes when some of the folders exist in the project.
    arguments["userFolders"] = subfolders;
    if (existing)
        arguments["base"] = existing->tipVersion;
    arguments["isArchive"] = type == ImportType::archive;
    arguments["isNewDesign"] = request.exists("NewDesignFromLocalWithCloud");
    // A new version has to have the same kind as the existing item.
    arguments["wantsDesign"] =
        existing ? CloudFileUtility::isNativeFile(existing->mimeType)
                 : request["CyclonAssetType"].asHString() != CloudFileUtility::nonCADAssetTypeIdentifier;
    enterFolder(item);
    return item;
}

/// Whether the file belongs to an unpacked archive. The type alone doesn't say so, since some dialogs pass
/// the file's extension as the type.
bool isOfArchive(const JSONNode& request) {
    return request["type"].asHString() == ImportType::v3z && request.exists("v3zDocIdentifier");
}

/// Describes the new item that a file becomes.
CloudFile newFile(const fs::path& source, const JSONNode& request, const IString& name) {
    Store::Item item{
        .id = isOfArchive(request) ? request["v3zDocIdentifier"].asHString() : Store::newLineageId(),
        .folderId = request["parentFolder"].asHString(),
        .name = ToHString(Strings::trimmed(request["v3zItemName"].asIString(name)))};
    item.projectId = service().folder(item.folderId).value_or(Store::Folder()).projectId;
    CloudFile file;
    followItem(file, item);
    file.lineageUrn = item.id;
    file.extension = extensionOf(source);
    file.assetType = request["CyclonAssetType"].asHString();
    return file;
}

/// Returns the newest save of a file with this name that waits for its first upload to the folder.
std::optional<QueueItem> waitingFile(const HString& folder, const IString& name, const HString& extension) {
    std::optional<QueueItem> newest;
    for (const QueueItem& upload : CloudBrowser::uploadsOfNewFiles(folder)) {
        if (!isImport(upload) && upload.name == name && upload.extension == extension)
            newest = upload;
    }
    return newest;
}

/// The file in a project whose next version an import becomes.
struct Destination {
    /// Empty if the service has no such item yet.
    std::optional<Store::Item> item;
    /// A save of this file that waits for its first upload.
    std::optional<QueueItem> waiting;
};

/// Finds the item that the request names. If there is none and `replaceExisting` is set, finds the file with
/// the same name in the request's folder.
Destination destinationOf(const JSONNode& request, const IString& name, const HString& extension,
                          bool replaceExisting) {
    const HString itemId = request["CyclonItemId"].asHString(), folder = request["parentFolder"].asHString();
    Destination found;
    // The upload queue is asked before the service. If it were asked afterwards and the upload arrived in
    // between, neither would know the file.
    if (replaceExisting)
        found.waiting = waitingFile(folder, name, extension);
    const auto arriving = CloudBrowser::arrivingItems(
        itemId.empty() ? std::vector<QueueItem>() : CloudFileStore::get()->queuedFiles(itemId));
    found.item = service().item(itemId);
    if (!found.item && !arriving.empty())
        found.item = arriving.front();
    if (!found.item && replaceExisting)
        found.item = found.waiting ? service().item(found.waiting->lineageUrn)
                                   : service().itemByName(folder, ToHString(name), extension);
    return found;
}

}  // namespace

bool CloudFileStore::importDocument(const Path& source, std::shared_ptr<JSONNode> request, Status& status,
                                    bool replaceExisting, bool temporaryFile) {
    const LastKnownData whileOffline;
    if (!request)
        request = std::make_shared<JSONNode>();
    const JSONNode& arguments = *request;
    const HString type = arguments["type"].asHString();
    const IString name = Strings::trimmed(arguments["itemName"].asIString(ToIString(source.stem())));
    const auto [existing, waiting] = destinationOf(arguments, name, extensionOf(source), replaceExisting);
    const auto refuses = [&status](const Status& own) { return (status += own), own.isError(); };
    if (refuses(data_->ensureOpen()))
        return false;
    if (!arguments["CyclonItemId"].asHString().empty() && !existing &&
        refuses(
            StatusCode::makeError(text("ImportItemGone", "The item does not exist any more."), "NOT_FOUND")))
        return false;
    if (refuses(checkFolder(
            service().folder(existing ? existing->folderId : arguments["parentFolder"].asHString()))))
        return false;
    // Tells the caller what becomes of the file.
    const auto answer = [&](const HString& lineage, const IString& itemName, const Path& file) {
        arguments["itemName"] = itemName;
        arguments["itemFileName"] = itemName + ToIString(file.extension());
        arguments["uploadFile"] = file.string();
        arguments["lineageUrn"] = lineage;
        return true;
    };

    // These are converted or unpacked when their upload starts. All other files are stored as they are.
    if (type == ImportType::part || type == ImportType::assembly || type == ImportType::archive) {
        const QueueItem item = queueItemOf(source, arguments, existing ? &*existing : nullptr);
        return !refuses(data_->queue.add(item)) && answer(item.lineageUrn, item.name, sourceOf(item));
    }

    const bool hasArrived = existing && existing->tipVersion > 0;
    CloudFile file = hasArrived ? describe(*existing) : newFile(source, arguments, name);
    if (existing || waiting)
        file.lineageUrn = existing ? existing->id : waiting->lineageUrn;
    if (refuses(data_->importCopy(source, arguments, file)))
        return false;
    if (std::error_code ignored; temporaryFile)
        fs::remove(source, ignored);
    return answer(file.lineageUrn, file.name, file.localPath);
}

Status CloudFileStore::Data::importCopy(const Path& source, const JSONNode& request, CloudFile& file) {
    std::error_code error;
    if (!fs::is_regular_file(source, error))
        return StatusCode::makeError(
            text("ImportFileMissing", "The file can't be read: ") + ToIString(source), "FILE");
    file.localPath = cache.place(file.lineageUrn, 0, file.name, file.extension);
    // Replaces the cached file, unless it is a separate copy of an earlier version.
    if (const auto cached = cache.byId(file.lineageUrn);
        cached && cached->localPath.parent_path() == file.localPath.parent_path()) {
        file.localPath = cached->localPath;
        file.keepOffline = cached->keepOffline;
        if (const Status kept = keepUnsent(*cached, replacedByOthers()); kept.isError())
            return kept;
    }
    const JSONNode version = request["v3zVersion"].isObject() ? JSONNode(request["v3zVersion"]) : JSONNode();
    if (request.exists("tempId"))
        version["tempId"] = request["tempId"];
    file.isConfiguredDesign |= version.exists("subType");
    if (const Status copied = copyFile(source, file.localPath); copied.isError())
        return copied;
    if (const Path picture = Path(source).replace_extension("png");
        isOfArchive(request) && fs::exists(picture, error))
        copyFile(picture, Path(file.localPath).replace_extension("png"));
    const IString notes = request["versionNotes"].asIString();
    Status status = cache.save(file);
    if (!status.isError())
        status += CloudFileStore::get()->queueUpload(
            file.localPath, notes.empty() ? request["description"].asIString() : notes, {}, version);
    if (status.isError()) {
        // The upload was not queued, so the cached file gets its former content again. The source file still
        // exists.
        const auto saves = queue.items(file.localPath);
        const Path former = saves.empty() ? service().content(file.versionUrn) : saves.back().uploadPath;
        if (copyFile(former, file.localPath).isError())
            cache.remove(file.localPath);
    }
    return status;
}

ImportsTogether::~ImportsTogether() {
    current_ = former_;
    for (const auto& [file, finish] : prepared_)
        finish(false);
}

std::vector<std::pair<fs::path, Status>> ImportsTogether::queue() {
    // The first files may arrive before the last ones are queued, so it is too late to cancel.
    current_ = former_;
    const LongWork::InSteps steps{IString()};
    std::vector<std::pair<fs::path, Status>> failed;
    for (const auto& [file, finish] : std::exchange(prepared_, {})) {
        if (const Status status = finish(true); status.isError())
            failed.emplace_back(file, status);
        steps.goOn();
    }
    return failed;
}

Status waitForImport(const HString& lineageUrn, int seconds) {
    const CloudFileStore& store = *CloudFileStore::get();
    waitUnlessClosing([&] { return !store.isLineageUploading(lineageUrn) || !store.canUploadsArrive(); },
                      seconds * 1000);
    JSONNode last;
    for (const auto& job : JobManager::Manager::get()->jobs()) {
        const JSONNode json;
        job->toJSON(json);
        if (json["attachment"]["lineageUri"].asHString() == lineageUrn)
            last = json;
    }
    if (last["status"].asHString() == "complete")
        return {};
    return StatusCode::makeError(
        last["workerLog"].asIString(text("ImportNotArrived", "The file has not arrived in its project.")));
}

void discardTranslation(const HString& lineageUrn) {
    const auto item = service().item(lineageUrn);
    const auto version = item ? service().version(item->tipVersionId()) : std::nullopt;
    if (version && version->number == 1 && JSONNode(version->properties)["isTemporary"].asBool() &&
        service().usedBy(lineageUrn).empty())
        service().trashItem(lineageUrn);
}

}  // namespace CloudService

Status GenericFileUploader::uploadDocument(const fs::path& file, const std::shared_ptr<JSONNode>& request) {
    Status status;
    LongWork::run(CloudService::text("Uploading", "Uploading ") + ToIString(file.filename()), [&](Progress&) {
        CloudService::CloudFileStore::get()->importDocument(file, request, status, true);
    });
    return status;
}

bool LoquoUtilities::maxUploadFileNameLengthEncoded(const IString& name) {
    constexpr int longest = 250;
    return QUrl::toPercentEncoding(toQString(name), " ").size() > longest;
}

FileImportEventSource* FileImportEventSource::get() {
    static auto* const instance = new FileImportEventSource;
    return instance;
}

}  // namespace Ks
