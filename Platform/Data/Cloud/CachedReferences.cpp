#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Links.h"

namespace Ks {

namespace {

/// The file of an assembly whose save waits still refers to a component that a colleague has converted. If
/// the user's changes to that component have arrived as a separate copy, the link leads to this copy.
void followSeparateCopy(const std::shared_ptr<LinkInfo>& link) {
    auto* const store = CloudService::CloudFileStore::get();
    LinkMgr* const links = link->linkMgr();
    const auto waiting = links && !link->keepsGeometry()
                             ? store->queuedFiles(toPath(links->document()->path()))
                             : std::vector<CloudService::QueueItem>();
    const auto copy =
        waiting.empty() ? std::nullopt
                        : CloudService::separateCopyOf(
                              waiting.back().arguments["properties"]["shown"][ToHString(link->lineageId())]);
    if (!copy)
        return;
    Document* const assembly = links->document();
    const bool hasChanges = assembly->isDirty();
    const IString lineage = ToIString(copy->id);
    link->lineageId(lineage);
    link->lineageUrn(lineage);
    link->attributeValue(LinkUtility::DocDisplayNameAttribute, ToIString(copy->name));
    links->updateLinkName(link, lineage);
    // The user has changed nothing.
    if (!hasChanges)
        assembly->clearChange();
}

/// Finds the files of referenced designs in the cache. Designs in projects refer to each other by lineage,
/// since the paths differ from computer to computer.
class CachedReferences : public LinkResolverBase {
public:
    CachedReferences() { LinkResolverMgr::get()->setHighestPriorityLinkResolver(this); }

    bool onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) override {
        followSeparateCopy(link);
        const HString lineage = ToHString(link->lineageId());
        if (lineage.empty())
            return false;
        const auto& graph = ContextRGNodeForDocumentOpen::current();
        std::error_code ignored;
        if (const auto node = graph ? graph->node(lineage) : nullptr;
            node && exists(node->filePath(), ignored)) {
            path = ToIString(node->filePath());
            return true;
        }
        auto* const store = CloudService::CloudFileStore::get();
        const auto file = store->fileById(lineage);
        if (!file || LinkUtility::namesOtherFile(*link, ToIString(file->localPath)))
            return false;
        // If somebody has deleted the file, its last save may still be in the upload queue.
        if (!std::filesystem::is_regular_file(file->localPath, ignored) &&
            !(store->isLineageQueued(lineage) && store->fetchAgain(file->localPath)))
            return false;
        path = ToIString(file->localPath);
        return true;
    }
};

[[maybe_unused]] const auto* const references = new CachedReferences;

}  // namespace
}  // namespace Ks
