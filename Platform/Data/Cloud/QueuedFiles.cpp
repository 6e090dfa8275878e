#include "Platform/Data/Cloud/QueuedFiles.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StoredPath.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/MeshReaders.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <QtCore/QDateTime>
#include <QtCore/QFileInfo>
#include <QtCore/QScopeGuard>

#include <fcntl.h>
#include <unistd.h>
#include <fstream>
#include <future>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace Ks::CloudService {

namespace {

constexpr const char* recordName = "entry.json";
/// The extension of a folder that is being deleted.
constexpr const char* removed = ".removed";

JSONNode toJSON(const QueueItem& item) {
    JSONNode json;
    json["lineageUrn"] = item.lineageUrn;
    json["name"] = item.name;
    json["extension"] = item.extension;
    json["localPath"] = toStoredPath(item.localPath).string();
    json["uploadFile"] = item.uploadPath.filename().string();
    json["content"] = item.content;
    json["projectId"] = item.projectId;
    json["parentFolderUrn"] = item.parentFolderUrn;
    json["target"] = int(item.target);
    json["isImportWithPIMData"] = item.isImportWithPIMData;
    json["queuedTime"] = item.queuedTime;
    json["workflowId"] = item.workflowId;
    json["arguments"] = item.arguments;
    return json;
}

QueueItem fromJSON(const JSONNode& json, const fs::path& folder) {
    QueueItem item;
    item.id = folder.filename().string();
    item.lineageUrn = json["lineageUrn"].asHString();
    item.name = json["name"].asIString();
    item.extension = json["extension"].asHString();
    item.localPath = fromStoredPath(json["localPath"].asHString());
    item.uploadPath = folder / fs::path(json["uploadFile"].asHString()).filename();
    item.content = json["content"].asHString();
    item.projectId = json["projectId"].asHString();
    item.parentFolderUrn = json["parentFolderUrn"].asHString();
    item.target = QueueItem::Target(json["target"].asInt());
    item.isImportWithPIMData = json["isImportWithPIMData"].asBool();
    item.queuedTime = json["queuedTime"].asInt64();
    item.workflowId = json["workflowId"].asHString();
    item.arguments = JSONNode(json["arguments"]);
    return item;
}

bool hasRecord(const QueueItem& item) {
    return Store::isLineageId(item.lineageUrn) && !item.name.empty() && !item.parentFolderUrn.empty() &&
           item.uploadPath.stem() == "content";
}

IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("KsData", key, english);
}

/// The user finds here what could not be uploaded.
fs::path rescuedFolder() {
    return PathInfo::userDataDirectory() / "Rescued";
}

/// Moves the content of a queue entry to a folder for the user, since it may be the only copy. Returns its
/// new path, or the old one if it could not be moved; empty when there is no content.
fs::path rescue(const fs::path& entry) {
    std::error_code error;
    const auto files = folderEntries(entry);
    const auto content =
        std::ranges::find(files, "content", [](const fs::path& file) { return file.stem(); });
    if (content == files.end())
        return {};
    fs::path kept = rescuedFolder() / entry.filename();
    kept += content->extension();
    fs::create_directories(kept.parent_path(), error);
    fs::rename(*content, kept, error);
    if (error)
        kept = *content;
    else
        fs::remove_all(entry, error);
    return kept;
}

void tellOfDamagedRecord(const fs::path& kept) {
    const IString message =
        text("UploadRecordDamaged",
             "A saved file could not be uploaded, because the record of where it belongs is damaged. Choose "
             "Upload in the File menu to put it into its project again: ") +
        Strings::sanitizeName(ToIString(kept));
    Application::get()->tasks()->add([message] { CloudFileStore::fireErrorMessage(message); },
                                     "Rescued upload");
}

/// `missing` are files that were read but not queued. Others of the same upload may have arrived, or not even
/// been read.
void tellOfInterruptedUpload(const std::set<IString>& missing) {
    constexpr std::ptrdiff_t most = 5;
    IString list;
    for (const IString& name : missing | std::views::take(most))
        list += (list.empty() ? L"" : L", ") + Strings::sanitizeName(name);
    if (std::ssize(missing) > most)
        list += L", …";
    const IString message =
        text("UploadInterrupted",
             "The program ended while you were uploading files. Upload those again that haven't "
             "arrived, such as:") +
        L" " + list;
    Application::get()->tasks()->add([message] { CloudFileStore::fireErrorMessage(message); },
                                     "Interrupted upload");
}

/// Returns an id that begins with the time, so that the ids are sorted by the time of queueing.
HString newId(std::int64_t time) {
    static std::atomic<unsigned> counter{0};
    return QString::asprintf("%014lld-%04u-%s", static_cast<long long>(time), ++counter % 10000,
                             QUuid::createUuid().toString(QUuid::Id128).left(8).toLatin1().constData())
        .toStdString();
}

/// Writes the record into the entry's folder, which still has its incomplete name.
Status writeRecord(const QueueItem& item) {
    const fs::path record = item.uploadPath.parent_path() / recordName;
    std::ofstream file(record);
    return file << toJSON(item).stringify(true) << std::flush ? Status() : FileUtil::failure(record, errno);
}

/// Stores the content of the saved file in the queue and flushes it, so that it survives a power failure.
Status keepSaved(QueueItem& item) {
    const fs::path folder = item.uploadPath.parent_path();
    Status status = shareFile(item.localPath, item.uploadPath);
    if (status.isOk())
        status = Store::nameOf(item.uploadPath, item.content);
    if (status.isError())
        return status;
    if (const fs::path picture = pictureBeside(item.localPath); !picture.empty())
        shareFile(picture, folder / "thumbnail.png");
    status = writeRecord(item);
    if (status.isOk())
        status = FileUtil::flush(folder / recordName);
    return status.isOk() ? FileUtil::flush(folder) : status;
}

/// Whether another program is writing the file: it has the file open for that, and has written within the
/// last seconds. Some programs keep a file open as long as they show it.
bool isBeingWritten(const fs::path& file) {
    const auto written = QFileInfo(file).lastModified();
    if (written.secsTo(QDateTime::currentDateTime()) > 3)
        return false;
    const int handle = ::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    const auto close = qScopeGuard([handle] { ::close(handle); });
    // The system grants this lease only if no program can write the file.
    return handle >= 0 && ::fcntl(handle, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
}

/// Copies a file of the user, unless another program is still writing it. The copy would lack the rest, or
/// mix the former content with the new one.
Status copyComplete(const fs::path& source, const fs::path& copy) {
    const auto before = FileUtil::stateOf(source);
    const Status copied = isBeingWritten(source) ? Status() : FileUtil::copy(source, copy);
    if (copied.isError() ||
        (FileUtil::stateOf(copy).first == before.first && FileUtil::stateOf(source) == before))
        return copied;
    return StatusCode::makeError(
        text("FileBeingWritten",
             "Another program is still writing this file. Upload it again when it is complete: ") +
            ToIString(source),
        "FILE");
}

bool isClosing() {
    return OperationContext::isOperationActive(OperationContext::eApplicationClosing);
}

/// Reads files of the user on a thread of its own, and returns what `read` does. When the user cancels the
/// upload or ends the program, nobody waits for a file that can't be read to its end, as on a stalled network
/// drive. Returns nothing then, and `read` may still go on, so it must own all that it uses.
template <class Read>
auto unlessCancelled(Read read) -> std::optional<decltype(read())> {
    std::packaged_task<decltype(read())()> task(std::move(read));
    auto result = task.get_future();
    std::thread(std::move(task)).detach();
    // Small files are queued on the user-interface thread.
    std::optional<LongWork::InSteps> steps;
    if (isUIThread())
        steps.emplace(text("ReadingFiles", "Reading files"));
    while (result.wait_for(20ms) != std::future_status::ready) {
        if (steps)
            steps->goOn();
        if (Progress::current().isCancelled() || (steps && steps->isCancelled()) || isClosing())
            return {};
    }
    return result.get();
}

Status copyUnlessCancelled(const fs::path& source, const fs::path& copy) {
    return unlessCancelled([=] { return copyComplete(source, copy); }).value_or(LongWork::cancelled());
}

/// Returns the files of this computer that a design shows, by the names of its links.
std::map<HString, HString> shownFiles(const fs::path& design) {
    std::map<HString, HString> files;
    for (const auto& link : LinkMgr::readLinksFromDisk(ToIString(design))) {
        if (const fs::path file = LinkUtility::fileOf(*link); link->lineageUrn().empty() && !file.empty())
            files[ToHString(link->name())] = file.string();
    }
    return files;
}

/// Stores an import without flushing, since there may be a thousand at once. After a power failure the user
/// still has the source files.
Status keepImport(const QueueItem& item) {
    const fs::path folder = item.uploadPath.parent_path();
    std::error_code error;
    fs::create_directory(folder, error);
    if (const Status written = writeRecord(item); written.isError())
        return written;
    for (std::size_t i = 0; i < item.arguments["sources"].size(); ++i) {
        const fs::path content = contentOf(item, i);
        fs::create_directory(content.parent_path(), error);
        Status status = copyUnlessCancelled(sourceOf(item, i), content);
        if (status.isOk() && Strings::equalIgnoringCase(ToIString(content.extension()), L".obj")) {
            const auto colors =
                unlessCancelled([obj = sourceOf(item, i)] { return MeshReaders::materialFilesOf(obj); });
            if (!colors)
                return LongWork::cancelled();
            for (const fs::path& file : *colors)
                status += copyUnlessCancelled(file, content.parent_path() / file.filename());
        }
        // If a part of an assembly can't be read, the import names it and stores the others.
        if (status.isError() &&
            (i == 0 || status.matchingError("DISK_FULL") || LongWork::wasCancelled(status)))
            return status;
    }
    if (!DocumentMgr::get()->documentType(item.extension))
        return {};
    // The user may move or remove his file before the upload, and then nobody knows any more what lay beside
    // it.
    const auto shown = unlessCancelled([design = sourceOf(item)] { return shownFiles(design); });
    if (!shown)
        return LongWork::cancelled();
    for (const auto& [link, file] : *shown)
        item.arguments["shownFiles"][link] = file;
    return writeRecord(item);
}

}  // namespace

static fs::path incomplete(fs::path folder) {
    return folder += ".new";
}

Status QueuedFiles::keep(QueueItem& item, const fs::path& queue) {
    const Status status = prepare(item, queue);
    return status.isOk() ? complete(item) : status;
}

Status QueuedFiles::prepare(QueueItem& item, const fs::path& queue) {
    // `item.queuedTime` is still the time of the last entry. The new entry gets a later one, even if the
    // clock was set back. Otherwise the older save would be uploaded last.
    item.queuedTime = std::max(Store::now(), item.queuedTime + 1);
    item.id = newId(item.queuedTime);
    const fs::path folder = queue / item.id, fresh = incomplete(folder);
    const HString extension = item.extension.empty() ? "" : "." + item.extension;
    item.uploadPath = fresh / ("content" + extension);
    const bool imports = isImport(item);
    // The user may import a file that is itself in the cache. So the import gets a path of its own, and isn't
    // mistaken for a save of that cached design.
    if (imports)
        item.localPath = folder / item.uploadPath.filename();
    const Status status = imports ? keepImport(item) : keepSaved(item);
    item.uploadPath = folder / item.uploadPath.filename();
    if (status.isError())
        discard(item);
    return status;
}

Status QueuedFiles::complete(const QueueItem& item) {
    const fs::path folder = item.uploadPath.parent_path();
    std::error_code error;
    fs::rename(incomplete(folder), folder, error);
    Status status = error ? FileUtil::failure(folder.parent_path(), error.value()) : Status();
    if (status.isOk() && !isImport(item))
        status = FileUtil::flush(folder.parent_path());
    if (status.isError())
        discard(item);
    else if (!isImport(item))
        SharedFiles::get()->separate(item.uploadPath);
    return status;
}

void QueuedFiles::discard(const QueueItem& item) {
    // At the next start, `find` removes it and tells the user that his files were not uploaded.
    if (isImport(item) && isClosing())
        return;
    const fs::path folder = item.uploadPath.parent_path();
    std::error_code ignored;
    fs::remove_all(incomplete(folder), ignored);
    fs::remove_all(folder, ignored);
}

std::vector<QueueItem> QueuedFiles::find(const fs::path& queue) {
    std::vector<QueueItem> found;
    std::error_code error;
    std::set<IString> interrupted;
    for (const fs::path& each : folderEntries(queue)) {
        if (each.extension() == ".new" || each.extension() == removed) {
            const QueueItem item = fromJSON(readJSONFile(each / recordName), each);
            if (each.extension() == ".new" && isImport(item))
                interrupted.insert(item.fileName());
            fs::remove_all(each, error);
        } else if (QueueItem item = fromJSON(readJSONFile(each / recordName), each); hasRecord(item)) {
            found.push_back(std::move(item));
        } else if (const fs::path kept = rescue(each); !kept.empty()) {
            tellOfDamagedRecord(kept);
        }
    }
    if (!interrupted.empty())
        tellOfInterruptedUpload(interrupted);
    std::ranges::sort(found, {}, &QueueItem::id);
    return found;
}

/// Whether the file can be read and has this hash. Entries of earlier program versions have no hash.
static bool holds(const fs::path& file, const HString& content) {
    HString name;
    return Store::nameOf(file, name).isOk() && (content.empty() || name == content);
}

bool QueuedFiles::isIntact(const QueueItem& item) {
    return holds(item.uploadPath, item.content);
}

Status QueuedFiles::mend(const QueueItem& item) {
    if (isIntact(item))
        return {};
    if (holds(item.localPath, item.content))
        return copyFile(item.localPath, item.uploadPath);
    // If the data folder isn't available, its files can't be checked, so the entry stays as it is.
    if (Status status = LocalService::get()->checkFolder(); status.isError())
        return status;
    IString message = text("SaveDamaged",
                           "Your last changes were damaged on this computer before they reached the project. "
                           "If the design is open, save it again.");
    const fs::path kept = rescue(item.uploadPath.parent_path());
    if (!kept.empty())
        message += L" " + text("SaveDamagedKept", "What is left of them:") + L" " + ToIString(kept);
    // After "LOST_CONTENT", the upload queue deletes the entry. If the file could not be moved, the
    // entry still contains it, so another code is returned.
    return StatusCode::makeError(message, kept == item.uploadPath ? "FILE" : "LOST_CONTENT");
}

void QueuedFiles::remove(const QueueItem& item) {
    const fs::path folder = item.uploadPath.parent_path(), gone = fs::path(folder) += removed;
    std::error_code error;
    // Renamed first, so that the entry disappears in one step. If the program were killed while deleting, the
    // rest would look like a save with a damaged record.
    fs::rename(folder, gone, error);
    fs::remove_all(error ? folder : gone, error);
}

/// Whether the user has removed or changed one of his files since he has uploaded it.
static bool lacksOriginals(const QueueItem& import) {
    for (std::size_t i = 0; i < import.arguments["sources"].size(); ++i) {
        const fs::path original = sourceOf(import, i), copy = contentOf(import, i);
        std::error_code error;
        // A part of an assembly that could not be read has no copy.
        if (fs::exists(copy, error) && (fs::file_size(original, error) != fs::file_size(copy, error) ||
                                        fs::last_write_time(original, error) > fs::last_write_time(copy)))
            return true;
    }
    return false;
}

Status QueuedFiles::rescueImport(const QueueItem& import, Status& reason) {
    if (!lacksOriginals(import))
        return {};
    const fs::path entry = import.uploadPath.parent_path(), folder = rescuedFolder();
    // The files of a folder that the user has uploaded keep their places, since many can have the same name.
    const fs::path userFolders = "/" + import.arguments["userFolders"].asHString(),
                   place = folder / userFolders.lexically_normal().relative_path();
    std::error_code error;
    fs::create_directories(place, error);
    const fs::path kept = place / Store::freeName(sourceOf(import).stem().string(), [&](const HString& name) {
                              return fs::exists(place / name, error);
                          });
    // The entry leaves the queue in one step with all its files.
    fs::rename(entry, kept, error);
    const IString lost =
        text("OriginalsMissing", "Your own file has been removed or changed since you uploaded it.");
    if (error)
        return StatusCode::makeError(
            reason.toString() + L" " + lost + L" " +
                text("ImportNotKept", "What you uploaded can't be moved to a folder for you:") + L" " +
                FileUtil::failure(folder, error.value()).toString(),
            "FILE");
    fs::remove(kept / recordName, error);
    for (const fs::path& file : folderEntries(kept / "0"))
        fs::rename(file, kept / file.filename(), error);
    fs::remove(kept / "0", error);
    reason =
        StatusCode::makeError(reason.toString() + L" " + lost + L" " +
                              text("ImportKept", "What you uploaded is kept in") + L" " + ToIString(folder));
    return {};
}

std::vector<Store::Reference> QueuedFiles::references(const QueueItem& save) {
    std::vector<Store::Reference> references;
    for (const JSONRef& each : save.arguments["references"].children()) {
        Store::Reference reference;
        reference.toItemId = each["lineageUrn"].asHString();
        reference.toVersion = each["version"].asInt();
        reference.kind = each["kind"].asHString("XREF");
        reference.name = each["name"].asHString();
        references.push_back(std::move(reference));
    }
    return references;
}

}  // namespace Ks::CloudService
