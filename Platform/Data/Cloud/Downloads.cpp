#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStoreData.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileKinds.h"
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

/// Longer than any single design takes; a person can interrupt it at any time.
constexpr int patience = 10 * 60 * 1000;

Status interrupted() {
    return StatusCode::makeError(
        StringTable::getLocalizedString("KsData", "DownloadCancelled", "The download was cancelled."),
        "CANCELLED");
}

/// What a refusal means for a download.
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

/// The answers of a service that needs time, as exceptions where callers expect them.
[[noreturn]] void throwAs(const Status& status) {
    const std::string text = ToHString(status.toString());
    if (status.matchingError("RATE_LIMITED"))
        throw RateLimitedException(text);
    throw MissingReferencesException(text);
}

/// The versions that the service lists already, and doesn't hand out yet.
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

/// Of a thread that downloads: whether somebody waits for it.
thread_local const std::atomic<bool>* isWanted = nullptr;

/// A thread that nobody waits for any more has to leave: the session, or the program, may be ending.
bool isGivenUp() {
    return isWanted && !*isWanted;
}

/// Waits as long as the service takes.
Status ask() {
    const Status answer = LocalService::get()->answer("download");
    if (isGivenUp())
        return interrupted();
    return answer.isError() ? refusal(answer) : answer;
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

/// Works on a thread of its own while the window stays alive.
Status CloudFileStore::Data::wait(std::function<Status()> work) {
    struct Shared {
        std::atomic<bool> done{false}, wanted{true};
        Status status;
    };
    const auto shared = std::make_shared<Shared>();
    const bool isForWindow = isUIThread();
    const auto ends = [&] { return interruptions + (isForWindow ? cancellations.load() : 0); };
    const int start = ends(), cancelledBefore = cancellations;
    std::thread([shared, work = std::move(work)] {
        isWanted = &shared->wanted;
        shared->status = work();
        shared->done = true;
    }).detach();
    // What the user opens meanwhile has nothing to do with the version that waits for this.
    std::optional<ContextRGNodeForDocumentOpen> noVersion;
    if (isForWindow)
        noVersion.emplace(nullptr);
    const Progress& progress = Progress::current();
    const auto isUnwanted = [&] { return ends() != start || progress.isCancelled(); };
    const bool ended = waitUnlessClosing([&] { return shared->done || isUnwanted(); }, patience);
    shared->wanted = ended && !isUnwanted();
    // The window may wait for another one around this, which goes on.
    if (isForWindow)
        cancellations = cancelledBefore;
    return shared->wanted ? shared->status : interrupted();
}

/// Whether the file holds the version that its record names, or something newer. Records of earlier program
/// versions don't say what that version held.
bool CloudFileStore::Data::isAsRecorded(const CloudFile& cached) {
    if (!cached.content.empty() || !cached.isReady() || queue.hasSave(cached.lineageUrn))
        return true;
    const auto version = LocalService::get()->version(cached.versionUrn);
    HString content;
    // A save that never arrived was written after the version that it builds on.
    const bool isKnown =
        version && (knownVersion(version->id, cached.localPath) == version->id ||
                    (Store::hashFile(cached.localPath, content).isOk() && content == version->content));
    if (isKnown)
        cache.change(cached.localPath, [&](CloudFile& file) { file.content = version->content; });
    return isKnown;
}

/// Brings one version into the cache. On any thread.
Status CloudFileStore::Data::fetch(const Store::Item& item, int number, Path& path) {
    auto* service = LocalService::get();
    const bool newest = number == 0 || number == item.tipVersion;
    CloudFile file = describe(item, newest ? item.tipVersion : number);
    // A saved state that has not arrived yet is newer than anything in the project.
    const auto isAhead = [&] { return queue.hasSave(item.id); };
    // Archiving closes a project for everybody, whatever copies there are; only such a state stays in reach.
    if (const auto project = service->project(item.projectId); project && project->archived && !isAhead())
        return StatusCode::makeError(DesignStates::get()->ask(item.id).reason(), "NO_PERMISSION");
    // Whoever was dismissed reaches only own work that never arrived.
    const bool hasAccess = service->role(item.folderId) != Store::Role::none;
    auto working = cache.byId(item.id);
    // A copy for earlier versions of other designs may be all that is left.
    if (newest && working && EarlierVersions::isBesideWorkingCopy(working->localPath))
        working.reset();
    std::error_code error;
    const auto savedAt = [&] {
        return working ? fs::last_write_time(working->localPath, error) : fs::file_time_type();
    };
    const auto savedBefore = savedAt();
    if (working && (hasAccess || isAhead() || neverArrived(*working)) &&
        fs::exists(working->localPath, error)) {
        follow(*working, item);
        // A save may have arrived since the item was looked up.
        const bool isNewer = working->versionNumber > file.versionNumber || isAhead();
        if ((working->versionUrn == file.versionUrn || (newest && isNewer)) && isAsRecorded(*working)) {
            path = working->localPath;
            return {};
        }
    }
    file.localPath = cache.place(item.id, newest ? 0 : number, file.name, file.extension);
    // The session has ended, and its cache is closed.
    if (file.localPath.is_relative())
        return interrupted();
    if (newest && working && working->localPath.parent_path() == file.localPath.parent_path()) {
        file.localPath = working->localPath;
        file.keepOffline = working->keepOffline;
        file.openArguments = working->openArguments;
    } else if (const auto older = cache.byId(file.versionUrn);
               older && !newest && hasAccess && fs::exists(older->localPath, error)) {
        follow(*older, item);
        path = older->localPath;
        return {};
    }
    if (Status status = ask(); status.isError())
        return status;
    if (!hasAccess)
        return StatusCode::makeError(DesignStates::get()->ask(item.id).reason(), "NO_PERMISSION");
    if (Processing::get().has(file.versionUrn))
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsData", "NotYetAvailable",
                                            "This version is not yet available. Try again in a moment."),
            "NOT_YET_AVAILABLE");
    const Path content = service->content(file.versionUrn);
    if (content.empty())
        return StatusCode::makeError(
            StringTable::getLocalizedString("KsData", "NoContent", "This version has no content."),
            "NOT_FOUND");
    if (!fs::exists(content, error)) {
        const IString advice = StringTable::getLocalizedString(
            "KsData", "LostContent",
            "The stored file of this version is missing. A backup of this folder brings it back:");
        return StatusCode::makeError(advice + L" " + ToIString(content.parent_path().parent_path()),
                                     "LOST_CONTENT");
    }
    const bool isReplaced = working && working->localPath == file.localPath;
    std::unique_lock oneAtATime(replacing, std::defer_lock);
    if (isReplaced) {
        oneAtATime.lock();
        // It may have been wanted twice at the same time.
        if (const auto now = cache.byPath(file.localPath); now && now->versionNumber >= file.versionNumber &&
                                                           fs::exists(file.localPath, error) &&
                                                           isAsRecorded(*now)) {
            path = file.localPath;
            return {};
        }
    }
    // The user can go on meanwhile, and what is saved here by now is newer. After a sign-out the cache
    // belongs to nobody.
    const auto isOvertaken = [&] { return isReplaced && (isAhead() || savedAt() != savedBefore); };
    const auto hasSession = [&] { return cache.folder() == file.localPath.parent_path().parent_path(); };
    const Path beside = file.localPath.parent_path() / ("." + Store::newId() + ".new");
    Status status = copyFile(content, beside);
    if (status.isOk() && isReplaced && !isOvertaken() && hasSession())
        status = keepUnsent(*working, replacedByNewer());
    if (status.isOk() && !hasSession())
        status = interrupted();
    if (status.isOk() && isReplaced)
        status = cache.announce(file);
    // Nothing may come between this look and the change.
    const bool leavesSaved = status.isOk() && isOvertaken();
    if (status.isOk() && !leavesSaved && ::rename(beside.c_str(), file.localPath.c_str()) != 0)
        status = FileUtil::failure(file.localPath, errno);
    fs::remove(beside, error);
    if (leavesSaved) {
        path = file.localPath;
        return {};
    }
    if (const Path picture = service->thumbnail(file.versionUrn); status.isOk() && !picture.empty())
        copyFile(picture, Path(file.localPath).replace_extension("png"));
    if (status.isOk())
        status = cache.save(file);
    path = file.localPath;
    return status;
}

CloudFileStore::Path CloudFileStore::download(std::string_view lineageUrn,
                                              const std::function<int(int)>& choose,
                                              eDownloadContentStatus& contentStatusOut) {
    contentStatusOut = contentReady;
    lastFailure = {};
    const auto cached = data_->cache.byId(lineageUrn);
    if (isOffline() || !isSignedIn()) {
        contentStatusOut = cached ? contentReady : noContent;
        return cached ? cached->localPath : Path();
    }
    const auto item = LocalService::get()->item(HString(lineageUrn));
    if (!item) {
        // A new design that waits for its upload exists only here.
        contentStatusOut = cached ? contentReady : badVersion;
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
        // What the design refers to comes along, so that it can be opened whole.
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
        StringTable::getLocalizedString("KsData", "CheckConnection", "Check the connection and try again."));
}

Status CloudFileStore::Data::fetchReferences(const HString& versionUrn) {
    auto* service = LocalService::get();
    Status failure;
    const auto arrives = [&](const Store::Item& item, int number) {
        Path path;
        const Status status = fetch(item, number, path);
        if (status.isError() && !status.matchingError("NO_PERMISSION") && !status.matchingError("NOT_FOUND"))
            failure = status;
        return status.isOk();
    };
    std::set<HString> seen{versionUrn};
    std::vector<HString> open{versionUrn};
    while (!open.empty() && !isGivenUp()) {
        const HString from = open.back();
        open.pop_back();
        const bool isNewest = !EarlierVersions::momentOf(from);
        for (const Store::Reference& reference : service->references(from)) {
            const auto item = service->item(reference.toItemId);
            if (!item || MissingXRefUtil::isInTrash(*item))
                continue;
            // A newest version shows the newest ones of its components, but for those that the user chose.
            std::set<int> wanted{reference.toVersion};
            if (isNewest && reference.kind == "XREF")
                wanted.insert(0);
            for (const int number : wanted) {
                const HString to = Store::versionId(item->id, number ? number : item->tipVersion);
                if (arrives(*item, number) && seen.insert(to).second)
                    open.push_back(to);
            }
        }
    }
    return failure;
}

CloudFileStore::Path CloudFileStore::downloadVersion(std::string_view versionUrn,
                                                     eDownloadContentStatus& status, RequestInfo) {
    const auto cached = isOffline() ? data_->cache.byId(versionUrn) : std::nullopt;
    if (cached) {
        status = contentReady;
        return cached->localPath;
    }
    const int number = Store::numberOfVersion(versionUrn);
    return download(
        Store::lineageOfVersion(versionUrn), [number](int) { return number; }, status);
}

CloudFileStore::Path CloudFileStore::downloadLatest(std::string_view lineageUrn,
                                                    eDownloadContentStatus& status, RequestInfo) {
    return download(
        lineageUrn, [](int newest) { return newest; }, status);
}

CloudFileStore::Path CloudFileStore::downloadPrevious(std::string_view lineageUrn,
                                                      eDownloadContentStatus& status, RequestInfo) {
    return download(
        lineageUrn, [](int newest) { return newest - 1; }, status);
}

bool CloudFileStore::fetchAgain(const Path& file) {
    const auto cached = data_->cache.byPath(file);
    if (!cached || !isSignedIn())
        return false;
    // A save that still waits is newer than anything in the project.
    Path source;
    for (const QueueItem& waiting : data_->queue.items(file)) {
        if (QueuedFiles::isIntact(waiting))
            source = waiting.uploadPath;
    }
    if (source.empty() && isOffline())
        return false;
    const Status status = data_->wait([source, cached = *cached]() -> Status {
        auto* service = LocalService::get();
        if (Status answer = source.empty() ? ask() : Status(); answer.isError())
            return answer;
        // It may hold work that never arrived, of which an expert can still save something.
        shareFile(cached.localPath, Path(cached.localPath) += ".damaged");
        return copyFile(source.empty() ? service->content(cached.versionUrn) : source, cached.localPath);
    });
    appLog(LogType::warning, L"The cached copy of \"" + cached->name +
                                 L"\" is damaged and is fetched again. " + status.toString());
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
    // Without a component it would open with a gap.
    if (path.empty() || lastFailure.isError())
        return StatusCode::makeError(StringTable::getLocalizedString("KsData", "CannotKeepOffline",
                                                                     "The design can't be fetched now.") +
                                         L" " + whyNotDownloaded().toString(),
                                     "NOT_FOUND");
    data_->cache.change(path, [](CloudFile& file) { file.keepOffline = true; });
    return {};
}

}  // namespace CloudService

HString downloadStatusToString(eDownloadStatus status) {
    static const char* const names[] = {
        "ready",       "latest not yet available", "no content",  "refused",      "rate limited",
        "bad version", "reference not found",      "cloud error", "already open", "file on disk"};
    return names[int(status)];
}

HString VDX::Relationship::attributeValue(std::string_view name) const {
    if (name == "toDocDisplayName")
        return reference_.name;
    if (name == "type")
        return reference_.kind;
    return name == unresolvedLinkReasonAndDetailsAttribute() && missing_ ? "not found" : "";
}

std::shared_ptr<DocumentNode> RelationshipGraph::node(std::string_view urn) const {
    for (const auto& each : nodes) {
        if (each->versionUrn == urn || Store::lineageOfVersion(each->versionUrn) == urn)
            return each;
    }
    return nullptr;
}

std::shared_ptr<RelationshipGraph> ContextRGNodeForDocumentOpen::current_;

/// A reference that can't be had in the wanted version stays as it is here. False: the user wants no more.
static bool fetchReference(CloudService::CloudFileStore& store, const HString& urn) {
    auto content = CloudService::CloudFileStore::contentReady;
    try {
        if (Store::isVersionId(urn))
            store.downloadVersion(urn, content);
        else
            store.downloadLatest(urn, content);
    } catch (const std::runtime_error& error) {
        appLog(LogType::warning, std::string("The wanted version of a reference: ") + error.what());
    }
    return content != CloudService::CloudFileStore::missingReferences;
}

HString versionAt(const HString& lineageUrn, Store::Time time) {
    for (const Store::Version& version : LocalService::get()->versions(lineageUrn)) {
        if (version.created <= time)
            return version.id;
    }
    return lineageUrn;
}

RelationshipGraphMgr* RelationshipGraphMgr::get() {
    static auto* instance = new RelationshipGraphMgr;
    return instance;
}

std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> RelationshipGraphMgr::create(
    const HString& urn, const RelationshipGraphParams& params) {
    using CloudService::CloudFileStore;
    auto* store = CloudFileStore::get();
    auto* service = LocalService::get();
    OperationResponseInfo response;
    const bool exact = Store::isVersionId(urn);
    const HString lineage = exact ? Store::lineageOfVersion(urn) : urn;

    CloudFileStore::eDownloadContentStatus content = CloudFileStore::contentReady;
    std::filesystem::path path;
    try {
        path = params.previousVersion ? store->downloadPrevious(lineage, content)
               : exact                ? store->downloadVersion(urn, content)
                                      : store->downloadLatest(lineage, content);
    } catch (const CloudService::RateLimitedException&) {
        response.downloadStatus = eDownloadStatus::rateLimited;
    } catch (const CloudService::MissingReferencesException&) {
        response.downloadStatus = eDownloadStatus::referenceNotFound;
    }
    if (path.empty()) {
        if (response.downloadStatus == eDownloadStatus::ready)
            response.downloadStatus = eDownloadStatus(content);
        response.status = CloudService::lastFailure;
        if (const auto reason = MissingXRefUtil::whyMissing(lineage))
            response.responseText = ToHString(MissingXRefUtil::missingReasonAndActionUIString(*reason));
        return {nullptr, response};
    }

    auto graph = std::make_shared<RelationshipGraph>();
    const auto add = [&](const CloudService::CloudFile& file) {
        auto node = std::make_shared<DocumentNode>();
        node->path = file.localPath;
        node->versionUrn = file.versionUrn.empty() ? file.lineageUrn : file.versionUrn;
        node->type = ToIString(file.extension);
        node->status = eDownloadStatus::rootFileOnDisk;
        graph->nodes.push_back(std::move(node));
    };
    add(*store->fileByPath(path));
    const auto moment = QDateTime::fromString(QString::fromStdString(params.timeStamp), Qt::ISODateWithMs);
    const Store::Time time = moment.isValid() ? moment.toMSecsSinceEpoch() : 0;
    // The newest version of a design shows the newest ones of its components.
    const bool isOpenedAsLatest =
        params.openAsLatest && !time && !EarlierVersions::momentOf(graph->getRootNode()->versionUrn);
    bool isWanted = true;
    for (std::size_t i = 0; i < graph->nodes.size(); ++i) {
        const auto node = graph->nodes[i];
        for (const Store::Reference& reference : service->references(node->versionUrn)) {
            const auto item = service->item(reference.toItemId);
            const bool isOvertaken = item && reference.toVersion && reference.toVersion < item->tipVersion;
            const bool asLatest = params.composition == eComposition::latest ||
                                  (isOpenedAsLatest && isOvertaken && reference.kind == "XREF");
            const bool follows = asLatest || reference.toVersion == 0;
            const HString wanted = !follows ? Store::versionId(reference.toItemId, reference.toVersion)
                                   : time   ? versionAt(reference.toItemId, time)
                                            : reference.toItemId;
            if (isWanted && (time || asLatest))
                isWanted = fetchReference(*store, wanted);
            // Any version is better than a gap.
            auto target = store->fileById(wanted);
            if (!target || target->localPath.empty())
                target = store->fileById(reference.toItemId);
            // The user's next change, or the next download, would replace what is shown from here.
            if (auto apart =
                    time && target && !target->localPath.empty()
                        ? store->fileByPath(EarlierVersions::apartFromWorkingCopy(target->localPath, true))
                        : nullptr)
                target = std::move(apart);
            const bool isHere = target && !target->localPath.empty();
            // A design in the trash is missing for everybody, also for those who have a copy.
            const bool isGone = item && MissingXRefUtil::isInTrash(*item);
            node->links.emplace_back(reference, target && target->isReady() ? target->versionUrn : wanted,
                                     !isHere || isGone);
            if (isHere && !graph->node(target->versionUrn))
                add(*target);
        }
    }
    response.downloadStatus = eDownloadStatus::rootFileOnDisk;
    return {graph, response};
}

}  // namespace Ks
