#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"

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

    /// The version that the new file was made from.
    void addDocument(const IString& path, const IString& originalUrn);
    void removeDocument(const IString& path);
    /// Whether drawings for this design are still to come.
    bool isDocCopyDrawingActive(const IString& path) const;

private:
    DocumentSaveAsMgr();
    void fileUploaded(CloudFileStoreEvent& event) override;
    void userAuthenticated(CloudFileStoreEvent& event) override;
    void copyLater(const IString& path);
    void copyDrawings(const IString& path, const HString& originalUrn);

    bool currentCopiesDrawings_ = false;
    std::mutex mutex_;
    std::set<IString> copying_;
};

}  // namespace Ks
