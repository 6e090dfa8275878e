#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"

#include <map>
#include <mutex>
#include <set>

namespace Ks {

/// Gives a design that was saved as a new one its own copies of the drawings that show the original, as soon
/// as it has arrived in its project.
class DocumentSaveAsMgr : private CloudFileStoreEventSite {
public:
    static DocumentSaveAsMgr* get();

    /// Whether the user wants that for the Save As that runs now.
    bool currentCmdCopyDrawings() const { return currentCopiesDrawings_; }
    void setCurrentCmdCopyDrawings(bool value) { currentCopiesDrawings_ = value; }

    void addDocument(const IString& path, const IString& originalUrn);
    void removeDocument(const IString& path);
    /// Whether drawings for this design are still to come.
    bool isDocCopyDrawingActive(const IString& path) const;

private:
    DocumentSaveAsMgr();
    void fileUploaded(CloudFileStoreEvent& event) override;
    void copyDrawings(const IString& path, const HString& originalLineage);

    bool currentCopiesDrawings_ = false;
    mutable std::mutex mutex_;
    /// The lineages of the originals by the new files.
    std::map<IString, HString> waiting_;
    std::set<IString> copying_;
};

}  // namespace Ks
