#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Archives/V3zNodeMap.h"
#include "Platform/Data/Service/Records.h"

#include <set>

namespace Ks {

class FileOnDiskBatchUpdater;

/// Turns the designs of an archive into new designs that refer to each other. This is done in a private
/// folder that is deleted with this object, so a refused archive leaves nothing behind. Any thread may use
/// it.
class ArchiveImport {
public:
    using Path = std::filesystem::path;

    ArchiveImport() = default;
    ~ArchiveImport();
    ArchiveImport(const ArchiveImport&) = delete;
    ArchiveImport& operator=(const ArchiveImport&) = delete;

    /// What is known about a file without unpacking it.
    struct Summary {
        bool isArchive = false;
        bool isConfiguredDesign = false;
        /// The version of the manifest of configurations, such as "1.0"; empty if there is no manifest.
        HString pimVersion;
    };
    static Summary inspect(const Path& file);

    /// Whether the file was unpacked from an archive. A later start of the program deletes it.
    static bool isUnpacked(const Path& file);
    /// Deletes the temporary files of earlier runs. Archives stay unpacked as long as there are recovery
    /// copies of their designs, which need the files of the other designs.
    static void removeTemporaryFiles();

    /// Unpacks an archive. A warning names the designs that are missing in it.
    Status unpack(const Path& archive);
    /// Takes a single design instead of an archive. It goes on to show `shownFiles`, for which see
    /// `DesignFile::showFiles`.
    Status take(const Path& design, const JSONRef& shownFiles);

    /// Gives each design a new identity, and makes its links lead to the others by lineage. The root gets
    /// `rootLineage`, which may be that of an existing item.
    Status prepareForProject(const HString& rootLineage);
    /// The same for designs that aren't stored in a project, but remain as read-only files on this computer.
    Status prepareAsFiles();

    V3zNode& root() { return map_.root(); }
    /// The prepared designs in the order of storing, the root last. Configurations are left out, since they
    /// are made from their configured design.
    std::vector<const V3zNode*> designs() const;
    /// Describes the design as a new version for the service. The caller has to add the folder.
    Store::NewVersion versionOf(const V3zNode& design) const;
    /// Returns the lineages of a configured design's configurations by the ids of their rows. The service has
    /// to give them these lineages, since links of the imported designs already lead to them.
    std::map<HString, HString> membersOf(const V3zNode& design) const;

private:
    void makeFolder(const Path& source);
    Status createV3zMap();
    Status place(V3zNode& node);
    void noteUndescribed(const V3zNode& host);
    void countReferences();
    void assignLineages(const HString& rootLineage);
    Status rewrite(bool asFiles);
    /// `copies` has the new URNs of the designs, as `LinkInfo::keepCopies` needs them.
    void repairLinks(const V3zNode& host, bool asFiles, const std::map<HString, HString>& copies,
                     FileOnDiskBatchUpdater& updater);

    Path folder_;
    V3zNodeMap map_;
    std::deque<int> uploadOrder_;
    /// The numbers of the last versions that the items get, by their new lineages. Empty for files.
    std::map<HString, int> newest_;
    std::set<IString> missing_;
};

}  // namespace Ks
