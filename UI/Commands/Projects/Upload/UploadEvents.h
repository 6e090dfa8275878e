#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <list>
#include <set>

namespace Ku {

class CommandContext;

enum class UploadFileKind { other = 0, native = 1, assembly = 2, part = 3, nonDestructive = 4 };

/// A file on this computer that is to be uploaded.
struct UploadFile {
    Ks::IString filePath, fileName, folderPath;
    /// Without its type.
    Ks::IString displayName;
    /// In small letters: "prt" for "a.PRT.3". "v3z" for every archive, whatever it is called.
    Ks::IString fileType;
    Ks::IString assetType;
    /// 3 for "a.prt.3".
    int version = 0;
    std::uint64_t size = 0;
    UploadFileKind kind = UploadFileKind::other;
    bool isTopLevel = false;
    bool isConfiguredDesign = false;
    /// Of the manifest that comes with configured designs.
    Ks::IString pimVersion;
};
using UploadFiles = std::list<UploadFile>;

/// An upload is about to start. Add-ins may cancel it, or take files over.
class UploadFilesEvent : public Ks::Event {
public:
    UploadFilesEvent(bool isImport, UploadFiles files) : isImport_(isImport), files_(std::move(files)) {}

    /// Whether it makes a new version of an item.
    bool isImport() const { return isImport_; }
    const UploadFiles& uploadFileList() const { return files_; }
    bool cancleUpload() const { return cancelled_; }
    void setCancleUpload() { cancelled_ = true; }
    const std::set<Ks::IString>& uploadedFiles() const { return uploaded_; }
    void addUploadedFile(const Ks::IString& filePath) { uploaded_.insert(filePath); }

    Ks::IString userContext;
    /// The destination.
    Ks::IString projectJson;
    /// Valid while the event is delivered.
    CommandContext* commandContext = nullptr;

private:
    bool isImport_;
    UploadFiles files_;
    bool cancelled_ = false;
    std::set<Ks::IString> uploaded_;
};

/// The user does not upload a new version of this item after all.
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
