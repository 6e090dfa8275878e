#include "Platform/Data/Cloud/RelationshipGraph.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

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

namespace {

using CloudService::CloudFile, CloudService::CloudFileStore;

/// Downloads the design itself. If that isn't possible, the path is empty and the response says why.
std::filesystem::path downloadDesign(const HString& urn, bool previousVersion,
                                     OperationResponseInfo& response) {
    auto* store = CloudFileStore::get();
    const bool exact = Store::isVersionId(urn);
    const HString lineage = exact ? Store::lineageOfVersion(urn) : urn;
    CloudFileStore::eDownloadContentStatus content = CloudFileStore::contentReady;
    std::filesystem::path path;
    try {
        path = previousVersion ? store->downloadPrevious(lineage, content)
               : exact         ? store->downloadVersion(urn, content)
                               : store->downloadLatest(lineage, content);
    } catch (const CloudService::RateLimitedException&) {
        response.downloadStatus = eDownloadStatus::rateLimited;
    } catch (const CloudService::MissingReferencesException&) {
        response.downloadStatus = eDownloadStatus::referenceNotFound;
    }
    if (!path.empty())
        return path;
    if (response.downloadStatus == eDownloadStatus::ready)
        response.downloadStatus = eDownloadStatus(content);
    response.status = CloudFileStore::whyNotDownloaded();
    if (const auto reason = MissingXRefUtil::whyMissing(lineage))
        response.responseText = ToHString(MissingXRefUtil::missingReasonAndActionUIString(*reason));
    return {};
}

/// Downloads the wanted version of a reference, or the newest one if that was deleted. If that fails,
/// `fileOf` uses another cached version. Returns false when the user has cancelled, which the download
/// reports as `missingReferences`.
bool fetchReference(const HString& urn) {
    std::error_code error;
    const auto cached = Store::isVersionId(urn) ? CloudFileStore::get()->fileById(urn) : nullptr;
    if (cached && std::filesystem::exists(cached->localPath, error))
        return true;
    auto content = CloudFileStore::contentReady;
    try {
        if (LocalService::get()->version(urn))
            CloudFileStore::get()->downloadVersion(urn, content);
        else
            CloudFileStore::get()->downloadLatest(Store::lineageOf(urn), content);
    } catch (const std::runtime_error& error) {
        appLog(LogType::warning, std::string("The wanted version of a reference: ") + error.what());
    }
    return content != CloudFileStore::missingReferences;
}

/// Whether there is a copy of the file on this computer.
bool isHere(const std::unique_ptr<CloudFile>& file) {
    return file && !file->localPath.empty();
}

/// The file that a reference leads to. If the wanted version isn't available, any other version is used. In
/// an earlier version it is a separate copy, since the next save or download would change the working copy.
std::unique_ptr<CloudFile> fileOf(const Store::Reference& reference, const HString& wanted,
                                  const Store::Composition& shown) {
    const auto* store = CloudFileStore::get();
    // Until the component's save has arrived, only the working copy has it.
    const HString awaited = shown.awaited(reference.toItemId);
    if (!awaited.empty() &&
        std::ranges::count(store->queuedFiles(reference.toItemId), awaited, &CloudService::QueueItem::id) > 0)
        return store->fileById(reference.toItemId);
    auto file = store->fileById(wanted);
    if (!isHere(file))
        file = store->fileById(reference.toItemId);
    // A component follows the newest version, even if only an older one can be had now.
    if (shown.isNewest() && isHere(file) && reference.kind == "XREF" && file->versionUrn != wanted)
        return store->fileByPath(EarlierVersions::workingCopy(file->localPath));
    if (shown.isNewest() || !isHere(file))
        return file;
    Status ignored;
    auto copy = store->fileByPath(
        EarlierVersions::apartFromWorkingCopy(file->localPath, ignored, file->versionUrn, shown));
    return copy ? std::move(copy) : std::move(file);
}

std::shared_ptr<DocumentNode> nodeOf(const CloudFile& file) {
    auto node = std::make_shared<DocumentNode>();
    node->path = file.localPath;
    node->versionUrn = file.versionUrn.empty() ? file.lineageUrn : file.versionUrn;
    node->type = ToIString(file.extension);
    node->status = eDownloadStatus::rootFileOnDisk;
    return node;
}

/// Returns the composition for a version that is opened as it was at a time, usually that of its save.
Store::Composition compositionAt(const HString& urn, const HString& timeStamp) {
    const auto moment = QDateTime::fromString(QString::fromStdString(timeStamp), Qt::ISODateWithMs);
    if (!moment.isValid())
        return {};
    const auto version = LocalService::get()->version(urn);
    return version && version->created == moment.toMSecsSinceEpoch()
               ? Store::Composition::savedIn(urn)
               : Store::Composition::at(moment.toMSecsSinceEpoch());
}

}  // namespace

RelationshipGraphMgr* RelationshipGraphMgr::get() {
    static auto* instance = new RelationshipGraphMgr;
    return instance;
}

std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> RelationshipGraphMgr::create(
    const HString& urn, const RelationshipGraphParams& params) {
    OperationResponseInfo response;
    const std::filesystem::path path = downloadDesign(urn, params.previousVersion, response);
    const Store::Composition shown =
        params.shown.isNewest() ? compositionAt(urn, params.timeStamp) : params.shown;
    const bool isThen = !shown.isNewest();
    const auto* const store = CloudFileStore::get();
    auto root = store->fileByPath(path);
    // While a save waits for its upload, the download returns the working copy, even if another user has
    // stored a newer version. With other components than the working copy, the newest version needs a file of
    // its own.
    if (root && isThen && Store::isVersionId(urn) && (root->versionUrn != urn || !params.shown.isNewest()))
        root = store->fileByPath(
            EarlierVersions::apartFromWorkingCopy(path, response.status, urn, params.shown));
    if (!root)
        return {nullptr, response};

    auto graph = std::make_shared<RelationshipGraph>();
    graph->nodes.push_back(nodeOf(*root));
    std::set<HString> known{root->versionUrn}, components;
    // The newest version of a design shows the newest versions of its components.
    const bool isOpenedAsLatest =
        params.openAsLatest && !isThen && !EarlierVersions::isEarlier(graph->getRootNode()->versionUrn);
    const auto* service = LocalService::get();
    bool isWanted = true;
    for (std::size_t i = 0; i < graph->nodes.size(); ++i) {
        const auto node = graph->nodes[i];
        const auto references = service->references(node->versionUrn);
        if (references.empty())
            continue;
        std::vector<HString> wanted;
        for (const Store::Reference& reference : references) {
            const auto item = service->item(reference.toItemId);
            const bool isOvertaken = item && reference.toVersion && reference.toVersion < item->tipVersion;
            const bool asLatest = params.composition == eComposition::latest ||
                                  (isOpenedAsLatest && isOvertaken && reference.kind == "XREF");
            const bool follows = asLatest || reference.toVersion == 0 || (isThen && reference.kind == "XREF");
            wanted.push_back(follows ? shown.shown(reference.toItemId)
                                     : Store::versionId(reference.toItemId, reference.toVersion));
            if (isWanted && (isThen || asLatest) && !(item && MissingXRefUtil::isInTrash(*item)))
                isWanted = fetchReference(wanted.back());
        }
        std::vector<std::unique_ptr<CloudFile>> targets(references.size());
        const auto find = [&](std::size_t number) {
            targets[number] = fileOf(references[number], wanted[number], shown);
        };
        // The components of an earlier version are copied here, which takes a while for a large assembly.
        if (isThen) {
            const bool isWhole = LongWork::run(
                StringTable::getLocalizedString("KsData", "FetchingComponents", "Downloading components"),
                [&](Progress& progress) {
                    severalAtOnce(references.size(), [&](std::size_t number) {
                        if (!progress.isCancelled())
                            find(number);
                    });
                });
            if (!isWhole) {
                response.downloadStatus = eDownloadStatus::refused;
                response.status = LongWork::cancelled();
                return {nullptr, response};
            }
        } else {
            for (std::size_t number = 0; number < references.size(); ++number)
                find(number);
        }
        for (std::size_t number = 0; number < references.size(); ++number) {
            const Store::Reference& reference = references[number];
            const auto& target = targets[number];
            const auto item = service->item(reference.toItemId);
            // A design in the trash is missing for everybody, even if there is a cached copy.
            const bool isGone = item && MissingXRefUtil::isInTrash(*item);
            node->links.emplace_back(reference,
                                     target && target->isReady() ? target->versionUrn : wanted[number],
                                     !isHere(target) || isGone);
            if (isHere(target) && reference.kind == "XREF")
                components.insert(target->versionUrn);
            if (isHere(target) && known.insert(target->versionUrn).second)
                graph->nodes.push_back(nodeOf(*target));
        }
    }
    // Geometry can come from another version of a design than the one that is shown as a component. Links to
    // components find the first node of their design.
    std::stable_partition(graph->nodes.begin() + 1, graph->nodes.end(),
                          [&](const auto& node) { return components.contains(node->versionUrn); });
    response.downloadStatus = eDownloadStatus::rootFileOnDisk;
    return {graph, response};
}

}  // namespace Ks
