#pragma once

#include "Platform/Data/Documents/DocumentMgr.h"

namespace Ks {

/// Collects changes of design files that are not open, and writes each file once.
class FileOnDiskBatchUpdater {
public:
    struct FileUpdate {
        /// The whole text of its properties, when they change.
        std::optional<HString> properties;
        /// It becomes a design of its own, with a new identifier.
        bool placedInCache = false;
        std::set<DocumentMgr::UpdateLinkInfo> updateLinkInfos;
        std::set<IString> unrepairedLinkNames;
    };

    /// The first update of a link counts.
    void updateLinkInfoOnDisk(const std::filesystem::path& file, DocumentMgr::UpdateLinkInfo update);
    /// Adds a version to those that the design has been. False when its properties can't be read.
    bool updateDocumentPropertiesStream(const std::filesystem::path& file, const HString& oldVersionUri);
    /// Writes the files side by side. After a failure the changes are still here.
    bool saveAllToDisk();

    std::map<std::filesystem::path, FileUpdate> files;
};

}  // namespace Ks
