#pragma once

#include "Platform/Base/Json.h"

#include <filesystem>

namespace Ks {

/// An entry of the upload queue, as lists show it.
struct UploadQueuedFileInfo {
    IString fileName;
    /// The file with the content that is uploaded.
    std::filesystem::path filePath;
    /// The saved file in the cache.
    std::filesystem::path oriDocFilePath;
    /// The local time when it was queued: "yyyyMMddThhmmss".
    IString queuedTime;
    HString lineageUrn;
};

namespace CloudService {

/// Returns "Bracket.v3d", or only the name when there is no extension.
inline IString fileNameOf(const IString& name, const HString& extension) {
    return extension.empty() ? name : name + L"." + ToIString(extension);
}

/// A design in the local cache. It belongs to a project or is being uploaded to one.
struct CloudFile {
    /// The id of the item in its project, which is its lineage. Empty until the first version has arrived
    /// there.
    HString id;
    HString lineageUrn;
    /// Empty until the first version has arrived.
    HString versionUrn;
    int versionNumber = 0;
    /// The hash of that version's content in the service. It shows whether the service still has this
    /// version: after a backup was restored, another version can get the same number. Empty in records of
    /// earlier program versions; `isAsRecorded` then checks the file itself.
    HString content;
    /// The names without and with the version: "Bracket", "Bracket v3".
    IString name;
    IString displayName() const;
    IString fileName() const { return fileNameOf(name, extension); }
    /// The file extension without the dot.
    HString extension;
    HString documentType;
    HString assetType;
    HString projectId;
    HString parentFolderUrn;
    HString hubId;
    HString hubUrl;
    HString regionId;
    HString description;
    bool isTeamHub = true;
    bool isConfiguredDesign = false;
    /// Whether it stays on this computer for offline work.
    bool keepOffline = false;
    std::filesystem::path localPath;
    /// The arguments with which a new design was created, and instructions for its next upload, such as
    /// "copyDrawingsOf".
    JSONNode openArguments;

    /// The version number as text; empty when there is no version yet.
    IString versionText() const { return versionNumber > 0 ? std::to_wstring(versionNumber) : IString(); }
    /// Whether a version of it waits for its upload or is being uploaded. False while uploads are stopped,
    /// for example offline.
    bool isUploading() const;
    /// Whether the user's saves go into this copy. The folders of all other copies have the extension ".v"
    /// with the version number.
    bool isWorkingCopy() const { return !localPath.parent_path().has_extension(); }
    /// Whether a version of it exists in a project.
    bool isReady() const { return !versionUrn.empty(); }
};

/// A saved or imported file that waits for its upload.
struct QueueItem {
    enum class Target { newItem = 0, newVersion = 1 };
    enum class State {
        waiting,
        /// Another user has reserved or locked the design. The upload waits until the design is released. Or
        /// it is an assembly, and the user has yet to save the changes to a component elsewhere.
        heldBack,
        running,
        /// The service is storing the file, so the upload can no longer be cancelled.
        handedOver,
        /// The service has refused the file. As soon as no modal dialog is open, the state becomes `failed`
        /// and the user is asked to save the design elsewhere. Until then, `CloudFileStore::isUploading`
        /// returns true.
        asking,
        failed
    };

    IString fileName() const { return fileNameOf(name, extension); }

    /// The id of this entry of the upload queue, and of its job in the job list.
    HString id;
    HString lineageUrn;
    IString name;
    HString extension;
    /// The saved file in the cache. The next save replaces it.
    std::filesystem::path localPath;
    /// The file in the queue's folder that keeps the content of this save for the upload. For an import,
    /// neither file exists.
    std::filesystem::path uploadPath;
    /// The hash of the saved content, by which damage is noticed before the upload.
    HString content;
    HString projectId;
    HString parentFolderUrn;
    Target target = Target::newVersion;
    State state = State::waiting;
    bool isImportWithPIMData = false;
    int attempts = 0;
    /// In milliseconds since 1970.
    std::int64_t queuedTime = 0;
    HString workflowId;
    /// Data of the new version, such as "description" and "references", and how it came into the queue, such
    /// as "savedOffline" for a save or "isArchive" for an import.
    JSONNode arguments;
};

}  // namespace CloudService
}  // namespace Ks
