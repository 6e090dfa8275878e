#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <list>
#include <set>

namespace Ku {

class CommandContext;

enum class UploadFileKind { other = 0, native = 1, assembly = 2, part = 3, nonDestructive = 4 };

/// A local file that will be uploaded.
struct UploadFile {
    Ks::IString filePath, fileName, folderPath;
    /// The folder below the destination that the file gets, such as "Frame/Bolts" for a file in a folder that
    /// the user has added.
    Ks::IString subfolders;
    /// The name without the extension.
    Ks::IString displayName;
    /// In lower case, such as "prt" for "a.PRT.3". Archives have "v3z", even with the extension ".v3d".
    Ks::IString fileType;
    Ks::IString assetType;
    /// For example 3 for "a.prt.3".
    int version = 0;
    std::uint64_t size = 0;
    UploadFileKind kind = UploadFileKind::other;
    bool isTopLevel = false;
    bool isConfiguredDesign = false;
    /// For a configured design: the version of the format that describes its configurations, such as "1.0".
    Ks::IString pimVersion;
};
using UploadFiles = std::list<UploadFile>;

/// Fired before an upload starts. Add-ins may cancel the upload, or upload some of the files themselves.
class UploadFilesEvent : public Ks::Event {
public:
    UploadFilesEvent(bool isImport, UploadFiles files) : isImport_(isImport), files_(std::move(files)) {}

    /// Whether the upload was started for an existing item, to give it a new version.
    bool isImport() const { return isImport_; }
    const UploadFiles& uploadFileList() const { return files_; }
    bool cancleUpload() const { return cancelled_; }
    void setCancleUpload() { cancelled_ = true; }
    const std::set<Ks::IString>& uploadedFiles() const { return uploaded_; }
    void addUploadedFile(const Ks::IString& filePath) { uploaded_.insert(filePath); }

    Ks::IString userContext;
    /// The destination as JSON, see `Folder::mergedProjectJson`.
    Ks::IString projectJson;
    /// Valid only during the event.
    CommandContext* commandContext = nullptr;

private:
    bool isImport_;
    UploadFiles files_;
    bool cancelled_ = false;
    std::set<Ks::IString> uploaded_;
};

/// Fired when the user cancels the dialog for uploading a new version of this item. For an upload that has
/// already started, `CloudFileStoreEventSite::uploadCanceled` is called instead.
class FileUploadCancelEvent : public Ks::Event {
public:
    explicit FileUploadCancelEvent(Ks::IString fileId) : fileId_(std::move(fileId)) {}
    const Ks::IString& fileId() const { return fileId_; }

private:
    Ks::IString fileId_;
};

class UploadFilesSite : public Ks::EventSite {
public:
    virtual void preUploadFiles(UploadFilesEvent&) {}
    virtual void fileUploadCanceled(FileUploadCancelEvent&) {}
};

class UploadFilesSource : public Ks::EventSource<UploadFilesSite> {
public:
    static UploadFilesSource* get();
    void firePreUploadFiles(UploadFilesEvent& event) { fire(&UploadFilesSite::preUploadFiles, event); }
    void fireFileUploadCancel(FileUploadCancelEvent& event) {
        fire(&UploadFilesSite::fileUploadCanceled, event);
    }
};

}  // namespace Ku
