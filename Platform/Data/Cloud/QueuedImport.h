#pragma once

#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Service/ConfiguredItems.h"

namespace Ks::CloudService {

/// An entry of the upload queue that names files of the user, and holds no content of its own.
inline bool isImport(const QueueItem& item) {
    return item.arguments.exists("sources");
}
/// The file that the entry is made of: the first one of an import.
inline std::filesystem::path sourceOf(const QueueItem& item) {
    return isImport(item) ? std::filesystem::path(item.arguments["sources"][0].asHString()) : item.uploadPath;
}
/// Without the dot.
inline HString extensionOf(const std::filesystem::path& file) {
    return file.extension().string().erase(0, 1);
}

/// What the service makes of an import: designs where it can read the files, else the files as they are.
class QueuedImport {
public:
    explicit QueuedImport(const QueueItem& item) : item_(item) {}

    /// Reads, translates and unpacks. It takes time, reports progress and can be cancelled. A warning says
    /// what was lost on the way.
    Status prepare();
    /// Stores all of it or nothing. `created` is the version of the top design.
    Status store(Store::Version& created);
    /// Whether a design of another program is kept as it came.
    bool isUntranslated() const { return isUntranslated_; }

private:
    Status prepareDesigns(const std::filesystem::path& source);
    Status prepareFile(Store::NewVersion version);
    Status add(Store::NewVersion version, std::map<HString, HString> members = {});

    const QueueItem item_;
    std::optional<Store::Item> existing_;
    ArchiveImport archive_;
    std::list<TemporaryFile> designs_;
    std::vector<StrongRef<Document>> translated_;
    std::list<Store::DesignVersion> versions_;
    bool isUntranslated_ = false;
};

}  // namespace Ks::CloudService
