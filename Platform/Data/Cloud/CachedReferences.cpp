#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/Links.h"

namespace Ks {

namespace {

/// Returns the file that the link shows if `cached` is what this computer has of the design. The components
/// of an earlier version stay as they are. All others follow the newest version, even if only an older one
/// can be had now.
std::filesystem::path fileFor(const LinkInfo& link, const std::filesystem::path& cached) {
    const LinkMgr* const holder = link.linkMgr();
    const bool isFixed = link.keepsGeometry() ||
                         (holder && EarlierVersions::isBesideWorkingCopy(toPath(holder->document()->path())));
    return isFixed ? cached : EarlierVersions::workingCopy(cached);
}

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
        path = ToIString(fileFor(*link, file->localPath));
        return !path.empty();
    }
};

[[maybe_unused]] const auto* const references = new CachedReferences;

}  // namespace
}  // namespace Ks
