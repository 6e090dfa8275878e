#pragma once

#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Service/ConfiguredItems.h"

namespace Ks::CloudService {

/// Whether the queue entry is an import. Its "sources" are the paths of the user's files.
inline bool isImport(const QueueItem& item) {
    return item.arguments.exists("sources");
}
/// Whether the user has saved an open design. The others were imported, converted or unpacked.
inline bool isSavedDesign(const QueueItem& item) {
    return item.arguments.exists("savedOffline");
}
/// Returns the user's file of an import, or the content of a save. The user may have changed or removed his
/// file since he has uploaded it.
inline std::filesystem::path sourceOf(const QueueItem& item, std::size_t number = 0) {
    return isImport(item) ? std::filesystem::path(item.arguments["sources"][number].asHString())
                          : item.uploadPath;
}
/// Returns the file with the content to upload.
inline std::filesystem::path contentOf(const QueueItem& item, std::size_t number = 0) {
    return isImport(item)
               ? item.uploadPath.parent_path() / std::to_string(number) / sourceOf(item, number).filename()
               : item.uploadPath;
}
/// Returns the extension without the dot.
inline HString extensionOf(const std::filesystem::path& file) {
    return file.extension().string().erase(0, 1);
}

/// Returns the folder in which the file will arrive. If that doesn't exist yet, returns the one in which it
/// will be created, and sets `isMissing`.
HString folderOf(const QueueItem& item, bool* isMissing = nullptr);
/// Notes the id of that folder in a new entry, so that the file arrives there even if somebody renames or
/// moves the folder meanwhile.
void enterFolder(QueueItem& item);

/// Creates the items for an import: designs if the files can be converted, otherwise the unchanged files.
class QueuedImport {
public:
    explicit QueuedImport(const QueueItem& item) : item_(item) {}

    /// Reads, converts and unpacks the files. May take long, reports its progress and can be cancelled. A
    /// warning tells which data were lost.
    Status prepare();
    /// Stores all items or none. `created` receives the version of the top item.
    Status store(Store::Version& created);
    /// Whether a design of another program was stored without converting it.
    bool isUntranslated() const { return isUntranslated_; }
    /// The name of the top item after `store`, if the folder had another item with the intended one.
    /// Otherwise empty.
    HString otherName() const;

private:
    Status prepareDesigns(const std::filesystem::path& source);
    /// `number` is the position of the file among those of the import.
    Status prepareFile(Store::NewVersion version, std::size_t number);
    static Status keepPartNumber(Store::NewVersion& version);
    Status add(Store::NewVersion version, std::map<HString, HString> members = {});

    const QueueItem item_;
    std::optional<Store::Item> existing_;
    ArchiveImport archive_;
    std::list<TemporaryFile> designs_;
    std::vector<StrongRef<Document>> translated_;
    std::list<Store::DesignVersion> versions_;
    /// The new versions of parts that an earlier upload of their assembly has stored.
    std::vector<Store::Reference> newVersions_;
    /// The folder of each version, below the one that the user has chosen.
    std::vector<std::filesystem::path> subfolders_;
    /// Empty for a new version of an item.
    HString intendedName_;
    bool isUntranslated_ = false;
};

}  // namespace Ks::CloudService
