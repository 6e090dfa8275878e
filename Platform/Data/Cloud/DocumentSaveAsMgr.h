#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"

#include <mutex>
#include <set>

namespace Ks {

/// After a design was saved as a new one, copies the drawings of the original for it as soon as it has
/// arrived in its project.
class DocumentSaveAsMgr : private CloudFileStoreEventSite {
public:
    static DocumentSaveAsMgr* get();

    /// Whether the user has chosen to copy the drawings in the running Save As command.
    bool currentCmdCopyDrawings() const { return currentCopiesDrawings_; }
    /// `wasNewest` tells whether the design was the newest version when the user was asked. Then all drawings
    /// are copied, even if it has a later version now.
    void setCurrentCmdCopyDrawings(bool value, bool wasNewest = false) {
        currentCopiesDrawings_ = value;
        currentWasNewest_ = wasNewest;
    }

    /// Requests copies of the drawings. `originalUrn` is the version from which the new file was created.
    void addDocument(const IString& path, const IString& originalUrn);
    void removeDocument(const IString& path);
    /// Whether drawings for this design still have to be copied.
    bool isDocCopyDrawingActive(const IString& path) const;

private:
    DocumentSaveAsMgr();
    void fileUploaded(CloudFileStoreEvent& event) override;
    void userAuthenticated(CloudFileStoreEvent& event) override;
    void copyLater(const IString& path);
    void copyDrawings(const IString& path);

    bool currentCopiesDrawings_ = false, currentWasNewest_ = false;
    std::mutex mutex_;
    std::set<IString> copying_;
};

}  // namespace Ks
