#pragma once

#include "Platform/Data/Documents/DocumentMgr.h"

namespace Ks {

/// Collects changes of design files that are not open, and writes each file once.
class FileOnDiskBatchUpdater {
public:
    struct FileUpdate {
        /// All properties of the design as JSON, if they change.
        std::optional<HString> properties;
        /// Whether the file gets a new identifier, because it becomes a design of its own.
        bool placedInCache = false;
        std::set<DocumentMgr::UpdateLinkInfo> updateLinkInfos;
        /// Links that stay as they are, since their targets weren't found.
        std::set<IString> unrepairedLinkNames;
    };

    /// Only the first update of a link counts.
    void updateLinkInfoOnDisk(const std::filesystem::path& file, DocumentMgr::UpdateLinkInfo update);
    /// Adds a version to the list of earlier versions of the design. Returns false when its properties can't
    /// be read.
    bool updateDocumentPropertiesStream(const std::filesystem::path& file, const HString& oldVersionUri);
    /// Writes several files at the same time. After a failure, `files` still has the changes.
    bool saveAllToDisk();

    std::map<std::filesystem::path, FileUpdate> files;
};

}  // namespace Ks
