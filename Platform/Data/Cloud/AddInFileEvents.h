#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {

/// Files are about to be, or were, copied, moved or deleted; or a file of this computer is wanted, which some
/// module knows how to open.
class AddInFileEvent : public Event {
public:
    explicit AddInFileEvent(HString sourceFolderURN = {}, std::vector<HString> fileNames = {}, int error = 0)
        : sourceFolderURN_(std::move(sourceFolderURN)), fileNames_(std::move(fileNames)), error_(error) {}
    AddInFileEvent(const IString& localFile) : fileNames_{ToHString(localFile)} {}

    const HString& sourceFolderURN() const { return sourceFolderURN_; }
    /// Ids in the cloud, or the path of a local file.
    const std::vector<HString>& fileNames() const { return fileNames_; }
    void fileNames(std::vector<HString> names) { fileNames_ = std::move(names); }
    /// 0: it went well.
    int getEventError() const { return error_; }

private:
    HString sourceFolderURN_;
    std::vector<HString> fileNames_;
    int error_ = 0;
};

class AddInFileEventSite : public EventSite {
public:
    virtual void fileOpen(AddInFileEvent&) {}
    virtual void preCopy(AddInFileEvent&) {}
    virtual void postCopy(AddInFileEvent&) {}
    virtual void preMove(AddInFileEvent&) {}
    virtual void postMove(AddInFileEvent&) {}
    virtual void moveCanceled(AddInFileEvent&) {}
    virtual void preDelete(AddInFileEvent&) {}
    virtual void postDelete(AddInFileEvent&) {}
    virtual void deleteCanceled(AddInFileEvent&) {}
};

class AddInFileEventSource : public EventSource<AddInFileEventSite> {
public:
    static AddInFileEventSource* get();

    using Site = AddInFileEventSite;
    void fireFileOpen(AddInFileEvent& event) { fire(&Site::fileOpen, event); }
    void fireFilePreCopy(AddInFileEvent& event) { fire(&Site::preCopy, event); }
    void fireFilePostCopy(AddInFileEvent& event) { fire(&Site::postCopy, event); }
    void fireFilePreMove(AddInFileEvent& event) { fire(&Site::preMove, event); }
    void fireFilePostMove(AddInFileEvent& event) { fire(&Site::postMove, event); }
    void fireFileMoveCanceled(AddInFileEvent& event) { fire(&Site::moveCanceled, event); }
    void fireFilePreDelete(AddInFileEvent& event) { fire(&Site::preDelete, event); }
    void fireFilePostDelete(AddInFileEvent& event) { fire(&Site::postDelete, event); }
    void fireFileDeleteCanceled(AddInFileEvent& event) { fire(&Site::deleteCanceled, event); }
};

}  // namespace Ks
