#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Archives/V3zNodeMap.h"
#include "Platform/Data/Service/Records.h"

#include <set>

namespace Ks {

class FileOnDiskBatchUpdater;

/// Turns the designs of an archive into new designs that refer to each other. All of it happens in a private
/// folder that ends with this object, so a refused archive leaves nothing behind. Usable on any thread.
class ArchiveImport {
public:
    using Path = std::filesystem::path;

    ArchiveImport() = default;
    ~ArchiveImport();
    ArchiveImport(const ArchiveImport&) = delete;
    ArchiveImport& operator=(const ArchiveImport&) = delete;

    /// What can be said of a file without unpacking it.
    struct Summary {
        bool isArchive = false;
        bool isConfiguredDesign = false;
        HString pimVersion;
    };
    static Summary inspect(const Path& file);

    /// Whether the file has come out of an archive, and is gone when the program ends.
    static bool isUnpacked(const Path& file);

    /// Unpacks an archive. A warning names the designs that it should have and lacks.
    Status unpack(const Path& archive);
    /// In place of that: one design by itself.
    Status take(const Path& design);

    /// Gives each design a new identity, and leads its links to the others by lineage. The root gets
    /// `rootLineage`, which may be that of an item that exists.
    Status prepareForProject(const HString& rootLineage);
    /// The same for designs that stay files beside each other, which can only be read.
    Status prepareAsFiles();

    V3zNode& root() { return map_.root(); }
    /// The prepared designs in the order of storing, the root last. Configurations are not among them: they
    /// come of their configured design.
    std::vector<const V3zNode*> designs() const;
    /// Lacks only the folder.
    Store::NewVersion versionOf(const V3zNode& design) const;
    /// The lineages that the archive's links expect for the rows of a configured design.
    std::map<HString, HString> membersOf(const V3zNode& design) const;

private:
    void makeFolder(const Path& source);
    Status createV3zMap();
    Status place(V3zNode& node);
    void noteUndescribed(const V3zNode& host);
    void countReferences();
    void assignLineages(const HString& rootLineage);
    Status rewrite(bool asFiles);
    void repairLinks(const V3zNode& host, bool asFiles, FileOnDiskBatchUpdater& updater);

    Path folder_;
    V3zNodeMap map_;
    std::deque<int> uploadOrder_;
    std::set<IString> missing_;
};

}  // namespace Ks
