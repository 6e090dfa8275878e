#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/QueuedFiles.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"

#include <set>

namespace fs = std::filesystem;

namespace Ks {

namespace CloudService {

namespace {

Status interrupted() {
    return StatusCode::makeError(
        StringTable::getLocalizedString("KsData", "DownloadCancelled", "The download was cancelled."),
        "CANCELLED");
}

/// Converts an error of the service to an error of the download.
Status refusal(const Status& answer) {
    const auto because = [](const char* key, const char* english, const char* id) {
        return StatusCode::makeError(StringTable::getLocalizedString("KsData", key, english), id);
    };
    switch (LocalService::get()->answerCode("download")) {
        case 429:
            return because("DownloadBusy", "The service has too much to do. Try again in a few minutes.",
                           "RATE_LIMITED");
        case 424:
            return because("DownloadReference", "A design that this one refers to can't be found.",
                           "MISSING_REFERENCES");
        default:
            return answer;
    }
}

/// Callers of the download functions expect these two errors as exceptions.
[[noreturn]] void throwAs(const Status& status) {
    const std::string text = ToHString(status.toString());
    if (status.matchingError("RATE_LIMITED"))
        throw RateLimitedException(text);
    throw MissingReferencesException(text);
}

/// Versions that the service lists but doesn't deliver yet, because it is still processing them.
struct Processing {
    static Processing& get() {
        static auto* const instance = new Processing;
        return *instance;
    }
    bool has(const HString& versionUrn) {
        const std::lock_guard lock(mutex);
        return versions.contains(versionUrn);
    }

    std::mutex mutex;
    std::set<HString> versions;
};

TextCommandResult process(const TextCommandParameters& parameters) {
    const LocalService& service = *LocalService::get();
    const HString name = ToHString(parameters[0]);
    for (const Store::Hub& hub : service.hubs()) {
        for (const Store::Item& item : service.search(hub.id, name)) {
            if (item.name != name)
                continue;
            auto& [mutex, versions] = Processing::get();
            const std::lock_guard lock(mutex);
            std::erase_if(versions,
                          [&](const HString& urn) { return Store::lineageOfVersion(urn) == item.id; });
            if (!parameters.hasFlag("done"))
                versions.insert(item.tipVersionId());
            return {};
        }
    }
    return {1, L"There is no file \"" + parameters[0] + L"\""};
}

const TextCommandFunction processCommand(
    "Store", "Processing",
    "The service is still working on the newest version of a file, which can't be downloaded until /done.",
    "Store.Processing <file> [/done]", process);

thread_local Status lastFailure;

/// Set on download threads: whether the caller still waits for the result.
thread_local const std::atomic<bool>* isWanted = nullptr;

/// A download thread must end when its caller no longer waits, since the session or the program may be
/// ending.
bool isGivenUp() {
    return isWanted && !*isWanted;
}

/// Simulates the network request for a download. It fails while there is no connection, and text commands can
/// make it slow or fail.
Status ask() {
    const Status answer = LocalService::get()->answer("download");
    if (isGivenUp())
        return interrupted();
    return answer.isError() ? refusal(answer) : answer;
}

/// Returns an error with the reason why the user can't open the designs of an item's folder. The reason comes
/// from the service, since the cached state of the design may be outdated.
Status closedPlace(const Store::Item& item) {
    return StatusCode::makeError(DesignStates::ofPlace(item.projectId, item.folderId).reason(),
                                 "NO_PERMISSION");
}

/// Finds the service's file with the content of a version. Returns an error if it can't be downloaded now.
Status findContent(const Store::Item& item, const HString& versionUrn, fs::path& content) {
    if (Status status = ask(); status.isError())
        return status;
    const auto* const service = LocalService::get();
    if (service->role(item.folderId) == Store::Role::none)
        return closedPlace(item);
    if (Processing::get().has(versionUrn))
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsData", "NotYetAvailable",
                                            "This version is not yet available. Try again in a moment."),
            "NOT_YET_AVAILABLE");
    content = service->content(versionUrn);
    if (content.empty())
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsData", "NoContent", "This version has no content."),
            "NOT_FOUND");
    if (std::error_code error; !fs::exists(content, error)) {
        const IString advice = StringTable::getLocalizedString(
            "KsData", "LostContent",
            "The stored file of this version is missing. A backup of this folder brings it back:");
        return StatusCode::makeError(advice + L" " + ToIString(content.parent_path().parent_path()),
                                     "LOST_CONTENT");
    }
    return {};
}

CloudFileStore::eDownloadContentStatus contentStatus(const Status& status) {
    if (status.isOk())
        return CloudFileStore::contentReady;
    if (status.matchingError("NOT_YET_AVAILABLE"))
        return CloudFileStore::latestNotYetAvailable;
    if (status.matchingError("CANCELLED"))
        return CloudFileStore::missingReferences;
    return status.matchingError("NOT_FOUND") || status.matchingError("NO_PERMISSION")
               ? CloudFileStore::noContent
               : CloudFileStore::cloudError;
}

}  // namespace

/// Runs `work` on its own thread, while the window stays responsive. If it takes long, the user sees that and
/// can cancel it.
Status CloudFileStore::Data::wait(std::function<Status()> work) {
    struct Shared {
        std::atomic<bool> done{false}, wanted{true};
        Status status;
    };
    const auto shared = std::make_shared<Shared>();
    const int start = interruptions;
    std::thread([shared, work = std::move(work)] {
        isWanted = &shared->wanted;
        shared->status = work();
        shared->done = true;
    }).detach();
    // While waiting, the user may open other designs. These must not show the versions of components that
    // were chosen for the design that waits for this download.
    std::optional<ContextRGNodeForDocumentOpen> noVersion;
    if (isUIThread())
        noVersion.emplace(nullptr);
    // Many designs can be downloaded together, so there is no time limit for all of them. Each request to the
    // service has its own.
    const bool ended = LongWork::wait(StringTable::getLocalizedString("KsData", "Downloading", "Downloading"),
                                      [&] { return shared->done || interruptions != start; });
    shared->wanted = ended && interruptions == start;
    return shared->wanted ? shared->status : interrupted();
}

/// Whether the cached file contains the version that its record names, or a newer save. At the sign-in,
/// `keepLostVersions` has compared the hashes in the records with the service. Records of earlier program
/// versions have no hash, so their files are compared here.
bool CloudFileStore::Data::isAsRecorded(const CloudFile& cached) {
    if (!cached.content.empty() || !cached.isReady() || queue.hasSave(cached.lineageUrn))
        return true;
    const auto version = LocalService::get()->version(cached.versionUrn);
    HString content;
    // A file that was written after this version was created contains the version or a newer save. An older
    // file may contain another version, so its hash is compared.
    const bool isKnown =
        version && (version->created <= QFileInfo(cached.localPath).lastModified().toMSecsSinceEpoch() ||
                    (Store::hashFile(cached.localPath, content).isOk() && content == version->content));
    if (isKnown)
        cache.change(cached.localPath, [&](CloudFile& file) { file.content = version->content; });
    return isKnown;
}

/// Finds a cached file that can be used in place of a download.
bool CloudFileStore::Data::findCached(const Store::Item& item, const CloudFile& wanted,
                                      const std::optional<CloudFile>& working, Path& path) {
    const bool isNewest = wanted.versionNumber == item.tipVersion;
    // A user who has lost access to the folder can only open his own saves that never arrived.
    const bool hasAccess = LocalService::get()->role(item.folderId) != Store::Role::none;
    std::error_code error;
    if (working && (hasAccess || queue.hasSave(item.id) || neverArrived(*working)) &&
        fs::exists(working->localPath, error)) {
        follow(*working, item);
        // A save may have been uploaded since the item was looked up.
        const bool isNewer = working->versionNumber > wanted.versionNumber || queue.hasSave(item.id);
        if ((working->versionUrn == wanted.versionUrn || (isNewest && isNewer)) && isAsRecorded(*working)) {
            path = working->localPath;
            return true;
        }
    }
    const auto older = isNewest || !hasAccess ? std::nullopt : cache.byId(wanted.versionUrn);
    if (!older || !fs::exists(older->localPath, error))
        return false;
    follow(*older, item);
    path = older->localPath;
    return true;
}

/// Puts the content of a version into the cache. `working` is the design's working copy, if there is one, and
/// `savedBefore` the time of its last change before the download.
Status CloudFileStore::Data::keep(const CloudFile& file, const Path& content,
                                  const std::optional<CloudFile>& working, fs::file_time_type savedBefore) {
    std::error_code error;
    // The files are copied before the lock, so that several designs can arrive at the same time.
    const Path incoming = FileCache::placeForIncomplete(file.localPath);
    const Path incomingPicture = Path(incoming) += ".png";
    const auto cleanUp = qScopeGuard([&] {
        fs::remove(incoming, error);
        fs::remove(incomingPicture, error);
    });
    fs::create_directories(file.localPath.parent_path(), error);
    // The folder is flushed later, together with the record. The picture isn't flushed, since `pictureBeside`
    // recognises one that a power failure has cut off.
    Status status = FileUtil::copy(content, incoming);
    if (status.isOk())
        status = FileUtil::flush(incoming);
    if (const Path picture = LocalService::get()->thumbnail(file.versionUrn); !picture.empty())
        FileUtil::copy(picture, incomingPicture);

    const auto oneAtATime = replacing.lock(file.localPath);
    // Another thread may have downloaded a version of the design meanwhile.
    const auto now = cache.byPath(file.localPath);
    const bool isReplaced = now && fs::exists(file.localPath, error);
    if (isReplaced && now->versionNumber >= file.versionNumber && isAsRecorded(*now))
        return {};
    if (!working || working->localPath != file.localPath)
        savedBefore = fs::last_write_time(file.localPath, error);
    // During the download the user may save the design, and that save is newer. After a sign-out, nothing may
    // be written into the cache.
    const auto isOvertaken = [&] {
        return isReplaced &&
               (queue.hasSave(file.lineageUrn) || fs::last_write_time(file.localPath, error) != savedBefore);
    };
    const auto hasSession = [&] { return cache.folder() == file.localPath.parent_path().parent_path(); };
    if (status.isOk() && isReplaced && !isOvertaken() && hasSession())
        status = keepUnsent(*now, replacedByOthers());
    if (status.isOk() && !hasSession())
        status = interrupted();
    if (status.isOk() && isReplaced)
        status = cache.announce(file);
    // The user may save at any moment, so the file is replaced immediately after this check.
    if (status.isError() || isOvertaken())
        return status;
    if (::rename(incoming.c_str(), file.localPath.c_str()) != 0)
        return FileUtil::failure(file.localPath, errno);
    fs::rename(incomingPicture, Path(file.localPath).replace_extension("png"), error);
    return cache.save(file);
}

/// Downloads one version into the cache. Can be called on any thread.
Status CloudFileStore::Data::fetch(const Store::Item& item, int number, Path& path) {
    const bool isNewest = number == 0 || number == item.tipVersion;
    CloudFile file = describe(item, isNewest ? item.tipVersion : number);
    // An archived project is closed for everybody, even if there are cached copies. Only a save that waits
    // for its upload can still be opened.
    if (const auto project = LocalService::get()->project(item.projectId);
        project && project->archived && !queue.hasSave(item.id))
        return closedPlace(item);
    // The path has to be determined before the working copy is looked up. In the other order, the lookup
    // could find the cache closed after a sign-out, and the path could already lie in the cache of the next
    // session, whose working copy would be replaced as if there were none.
    file.localPath = cache.place(item.id, isNewest ? 0 : number, file.name, file.extension);
    // A relative path means that the cache is closed, since the session has ended.
    if (file.localPath.is_relative())
        return interrupted();
    auto working = cache.byId(item.id);
    // The only cached copy may be one that earlier versions of other designs show. It isn't the working copy.
    if (isNewest && working && EarlierVersions::isBesideWorkingCopy(working->localPath))
        working.reset();
    std::error_code error;
    const auto savedBefore = fs::last_write_time(working ? working->localPath : Path(), error);
    if (findCached(item, file, working, path))
        return {};

    // If somebody has deleted the cached file, the last save may still be in the upload queue.
    const auto waiting = isNewest ? queue.items(item.id) : std::vector<QueueItem>();
    Path content = waiting.empty() ? Path() : waiting.back().uploadPath;
    const bool isWaiting = fs::exists(content, error);
    if (isNewest && working && working->localPath.parent_path() == file.localPath.parent_path()) {
        // Others may have saved newer versions, on which the waiting save isn't based.
        if (isWaiting)
            file = *working;
        file.localPath = working->localPath;
        file.keepOffline = working->keepOffline;
        file.openArguments = working->openArguments;
    }
    if (!isWaiting) {
        if (Status refused = findContent(item, file.versionUrn, content); refused.isError())
            return refused;
    }
    path = file.localPath;
    return keep(file, content, working, savedBefore);
}

CloudFileStore::Path CloudFileStore::download(std::string_view lineageUrn,
                                              const std::function<int(int)>& choose,
                                              eDownloadContentStatus& contentStatusOut) {
    contentStatusOut = contentReady;
    // Opens the cache on this thread, not on the download's own, which may still run after a sign-out.
    lastFailure = data_->ensureOpen();
    const auto cached = data_->cache.byId(lineageUrn);
    if (isOffline() || !isSignedIn()) {
        contentStatusOut = cached ? contentReady : noContent;
        return cached ? cached->localPath : Path();
    }
    if (lastFailure.isError()) {
        contentStatusOut = cloudError;
        return {};
    }
    const auto item = LocalService::get()->item(HString(lineageUrn));
    if (!item) {
        // A new design that waits for its upload exists only in the cache.
        contentStatusOut = cached ? contentReady : badVersion;
        lastFailure = cached
                          ? data_->wait([this, cached] { return data_->fetchReferences(cached->lineageUrn); })
                          : StatusCode::makeError(DesignState(DesignState::deleted).reason());
        return cached ? cached->localPath : Path();
    }
    const int number = choose(item->tipVersion);
    if (number < 1 || number > item->tipVersion) {
        contentStatusOut = badVersion;
        return {};
    }
    const auto path = std::make_shared<Path>();
    const auto gaps = std::make_shared<Status>();
    const Status status = data_->wait([this, item = *item, number, path, gaps] {
        Status status = data_->fetch(item, number, *path);
        // The references are downloaded too, so that the design can be opened completely.
        if (status.isOk())
            *gaps = data_->fetchReferences(Store::versionId(item.id, number));
        return status;
    });
    lastFailure = status.isOk() ? *gaps : status;
    if (status.matchingError("RATE_LIMITED") || status.matchingError("MISSING_REFERENCES"))
        throwAs(status);
    contentStatusOut = contentStatus(status);
    if (status.isError())
        appLog(LogType::warning,
               L"The download of \"" + ToIString(item->name) + L"\" failed: " + status.toString());
    return status.isOk() ? *path : Path();
}

Status CloudFileStore::whyNotDownloaded() {
    if (lastFailure.isError())
        return lastFailure;
    return StatusCode::makeError(
        get()->isOffline() ? DesignState(DesignState::notHere).reason()
                           : StringTable::getLocalizedString("KsData", "CheckConnection",
                                                             "Check the connection and try again."));
}

Status CloudFileStore::notDownloaded(const IString& message) {
    const Status why = whyNotDownloaded();
    return LongWork::wasCancelled(why) ? LongWork::cancelled()
                                       : StatusCode::makeError(message + L" " + why.toString());
}

Status CloudFileStore::Data::fetchReferences(const HString& urn) {
    struct Wanted {
        HString urn;
        Store::Item item;
        int number;
        Status status = {};
    };
    auto* service = LocalService::get();
    Status failure;
    std::set<HString> seen{urn};
    std::vector<HString> open{urn};
    while (!open.empty() && !isGivenUp()) {
        std::vector<Wanted> wanted;
        std::vector<HString> next;
        for (const HString& from : open) {
            const bool isNewest = !EarlierVersions::isEarlier(from);
            auto references = service->references(from);
            // The working copy can have new components that its version in the project lacks.
            if (const auto waiting = queue.items(Store::lineageOf(from)); isNewest && !waiting.empty())
                std::ranges::move(QueuedFiles::references(waiting.back()), std::back_inserter(references));
            for (const Store::Reference& reference : references) {
                const auto item = service->item(reference.toItemId);
                if (!item && seen.insert(reference.toItemId).second)
                    next.push_back(reference.toItemId);
                if (!item || MissingXRefUtil::isInTrash(*item))
                    continue;
                // The newest version of a design shows the newest versions of its components, except where
                // the user has chosen others. So the referenced version and the newest one are downloaded.
                // The newest one also takes the place of a version that the project has lost, as after an
                // older backup was put back.
                std::set<int> numbers{reference.toVersion <= item->tipVersion ? reference.toVersion : 0};
                if (isNewest && reference.kind == "XREF")
                    numbers.insert(0);
                for (const int number : numbers) {
                    HString urn = Store::versionId(item->id, number ? number : item->tipVersion);
                    if (seen.insert(urn).second)
                        wanted.push_back({std::move(urn), *item, number});
                }
            }
        }
        severalAtOnce(wanted.size(), [&, stillWanted = isWanted](std::size_t i) {
            isWanted = stillWanted;
            Path path;
            if (!isGivenUp())
                wanted[i].status = fetch(wanted[i].item, wanted[i].number, path);
        });
        open = std::move(next);
        for (const Wanted& each : wanted) {
            if (each.status.isOk())
                open.push_back(each.urn);
            else if (!each.status.matchingError("NO_PERMISSION") && !each.status.matchingError("NOT_FOUND"))
                failure = each.status;
        }
    }
    return failure;
}

CloudFileStore::Path CloudFileStore::downloadVersion(std::string_view versionUrn,
                                                     eDownloadContentStatus& status) {
    const auto cached = isOffline() ? data_->cache.byId(versionUrn) : std::nullopt;
    if (cached) {
        status = contentReady;
        return cached->localPath;
    }
    const int number = Store::numberOfVersion(versionUrn);
    return download(
        Store::lineageOfVersion(versionUrn), [number](int) { return number; }, status);
}

Status CloudFileStore::downloadVersions(const std::vector<HString>& versionUrns) {
    if (isOffline() || !isSignedIn() || data_->ensureOpen().isError())
        return {};
    return data_->wait([this, versionUrns] {
        severalAtOnce(versionUrns.size(), [&, stillWanted = isWanted](std::size_t i) {
            isWanted = stillWanted;
            const HString& urn = versionUrns[i];
            const auto item = LocalService::get()->item(Store::lineageOfVersion(urn));
            Path path;
            if (item && !isGivenUp() && data_->fetch(*item, Store::numberOfVersion(urn), path).isOk())
                data_->fetchReferences(urn);
        });
        return Status();
    });
}

CloudFileStore::Path CloudFileStore::downloadLatest(std::string_view lineageUrn,
                                                    eDownloadContentStatus& status) {
    return download(
        lineageUrn, [](int newest) { return newest; }, status);
}

CloudFileStore::Path CloudFileStore::downloadPrevious(std::string_view lineageUrn,
                                                      eDownloadContentStatus& status) {
    return download(
        lineageUrn, [](int newest) { return newest - 1; }, status);
}

bool CloudFileStore::fetchAgain(const Path& file) {
    const auto cached = data_->cache.byPath(file);
    if (!cached || !isSignedIn())
        return false;
    // A save that still waits for its upload is newer than all versions in the project.
    Path source;
    for (const QueueItem& waiting : data_->queue.items(file)) {
        if (QueuedFiles::isIntact(waiting))
            source = waiting.uploadPath;
    }
    if (source.empty() && isOffline())
        return false;
    const Status status = data_->wait([source, cached = *cached]() -> Status {
        Path content = source;
        const auto item = source.empty() ? LocalService::get()->item(cached.lineageUrn) : std::nullopt;
        if (Status refused = item ? findContent(*item, cached.versionUrn, content) : Status();
            refused.isError())
            return refused;
        // The damaged file is kept, since it may contain changes that never arrived. An expert may be able to
        // recover them.
        shareFile(cached.localPath, Path(cached.localPath) += ".damaged");
        return copyFile(content, cached.localPath);
    });
    // The record may have been deleted with the file, so it is written again.
    if (status.isOk())
        data_->cache.change(file, [](const CloudFile&) {});
    appLog(LogType::warning, L"The cached copy of \"" + cached->name +
                                 L"\" is damaged or missing, and is fetched again. " + status.toString());
    return status.isOk();
}

Status CloudFileStore::makeAvailableOffline(std::string_view lineageUrn) {
    eDownloadContentStatus downloaded = contentReady;
    Path path;
    try {
        path = downloadLatest(lineageUrn, downloaded);
    } catch (const std::runtime_error& refused) {
        return StatusCode::makeError(ToIString(refused.what()));
    }
    // Without one of its components the design would be incomplete offline.
    if (path.empty() || lastFailure.isError())
        return StatusCode::makeError(StringTable::getLocalizedString("KsData", "CannotKeepOffline",
                                                                     "The design can't be fetched now.") +
                                         L" " + whyNotDownloaded().toString(),
                                     "NOT_FOUND");
    data_->cache.change(path, [](CloudFile& file) { file.keepOffline = true; });
    return {};
}

}  // namespace CloudService

}  // namespace Ks
