#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Status.h"

#include <map>
#include <vector>

namespace Ks {

/// Files are about to be copied, moved or deleted, or such an operation has ended. Or the user has chosen a
/// local file to open.
class AddInFileEvent : public Event {
public:
    explicit AddInFileEvent(HString sourceFolderURN = {}, std::vector<HString> fileNames = {}, int error = 0)
        : sourceFolderURN_(std::move(sourceFolderURN)), fileNames_(std::move(fileNames)), error_(error) {}
    AddInFileEvent(const IString& localFile) : fileNames_{ToHString(localFile)} {}

    const HString& sourceFolderURN() const { return sourceFolderURN_; }
    /// Names of files and folders in a project, or the path of a local file.
    const std::vector<HString>& fileNames() const { return fileNames_; }
    void fileNames(std::vector<HString> names) { fileNames_ = std::move(names); }
    /// 1 if the operation has ended with an error, otherwise 0.
    int getEventError() const { return error_; }

private:
    HString sourceFolderURN_;
    std::vector<HString> fileNames_;
    int error_ = 0;
};

class AddInFileEventSite : public EventSite {
public:
    /// The user has chosen a local file in the folder browser. `OpenDocumentCommand.cpp` opens it.
    virtual void fileOpen(AddInFileEvent&) {}
    virtual void preCopy(AddInFileEvent&) {}
    virtual void postCopy(AddInFileEvent&) {}
    virtual void copyCanceled(AddInFileEvent&) {}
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
    void fireFileCopyCanceled(AddInFileEvent& event) { fire(&Site::copyCanceled, event); }
    void fireFilePreMove(AddInFileEvent& event) { fire(&Site::preMove, event); }
    void fireFilePostMove(AddInFileEvent& event) { fire(&Site::postMove, event); }
    void fireFileMoveCanceled(AddInFileEvent& event) { fire(&Site::moveCanceled, event); }
    void fireFilePreDelete(AddInFileEvent& event) { fire(&Site::preDelete, event); }
    void fireFilePostDelete(AddInFileEvent& event) { fire(&Site::postDelete, event); }
    void fireFileDeleteCanceled(AddInFileEvent& event) { fire(&Site::deleteCanceled, event); }
};

/// Fires the events of one copy, move or deletion, once for each folder that its items come from.
class FileOperation {
public:
    enum Kind { copy, move, remove };
    /// Looks up the names and folders of the items immediately, since they change with the operation.
    FileOperation(Kind kind, const std::vector<HString>& ids);

    void begin() const;
    void end(const Status& status) const;
    /// The user has refused the operation, or has stopped it.
    void cancel() const;

private:
    using Fire = void (AddInFileEventSource::*)(AddInFileEvent&);
    void fire(Fire how, int error = 0) const;

    const Kind kind_;
    /// The ids and former names of the items, by the folders that they come from.
    std::map<HString, std::vector<std::pair<HString, HString>>> itemsByFolder_;
};

}  // namespace Ks
