#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/Links.h"

namespace Ks {

namespace {

/// Finds the files of referenced designs in the cache. Designs in projects refer to each other by lineage,
/// since the paths differ from computer to computer.
class CachedReferences : public LinkResolverBase {
public:
    CachedReferences() { LinkResolverMgr::get()->setHighestPriorityLinkResolver(this); }

    bool onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) override {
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
