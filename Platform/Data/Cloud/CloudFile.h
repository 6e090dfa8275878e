#pragma once

#include "Platform/Base/Json.h"

#include <filesystem>

namespace Ks {

/// One entry of the upload queue, for lists that people see.
struct UploadQueuedFileInfo {
    IString fileName;
    std::filesystem::path filePath;
    /// The cached file that was saved.
    std::filesystem::path oriDocFilePath;
    /// When it was queued: "yyyyMMddThhmmss".
    IString queuedTime;
    HString lineageUrn;
};

namespace CloudService {

/// "Bracket.v3d", or only the name of a file without an extension.
inline IString fileNameOf(const IString& name, const HString& extension) {
    return extension.empty() ? name : name + L"." + ToIString(extension);
}

/// What the local cache knows of a design from a project, or of one that is on its way there.
struct CloudFile {
    /// The item's id in its project: its lineage. Empty while the first version has not arrived there.
    HString id;
    HString lineageUrn;
    /// Empty while the first version has not arrived.
    HString versionUrn;
    int versionNumber = 0;
    /// Names the bytes of that version, as the service does. Others can make a version with the same number
    /// after a backup was put back. Empty: the file has to be compared.
    HString content;
    /// With and without the version: "Bracket", "Bracket v3".
    IString name;
    IString displayName() const;
    IString fileName() const { return fileNameOf(name, extension); }
    /// Without the dot.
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
    /// Stays on this computer for work without a connection.
    bool keepOffline = false;
    std::filesystem::path localPath;
    /// What the open command was given for it.
    JSONNode openArguments;

    /// The version as text; empty while there is none.
    IString versionText() const { return versionNumber > 0 ? std::to_wstring(versionNumber) : IString(); }
    /// Whether a version waits for its upload or is on its way.
    bool isUploading() const;
    /// Whether it is a usable design of a project.
    bool isReady() const { return !versionUrn.empty(); }
};

/// A saved file that waits for its upload.
struct QueueItem {
    enum class Target { newItem = 0, newVersion = 1 };
    enum class State {
        waiting,
        /// Somebody else has reserved or locked the design: it waits for the release, however long that
        /// takes.
        heldBack,
        running,
        /// The service is taking it in: too late to cancel.
        handedOver,
        /// It was refused, and counts as on its way until the user has been asked.
        asking,
        failed
    };

    IString fileName() const { return fileNameOf(name, extension); }

    /// Also the id of its job.
    HString id;
    HString lineageUrn;
    IString name;
    HString extension;
    /// The cached file that was saved, and the content that is uploaded.
    std::filesystem::path localPath;
    std::filesystem::path uploadPath;
    /// Names the bytes that were saved, as the service will.
    HString content;
    HString projectId;
    HString parentFolderUrn;
    Target target = Target::newVersion;
    State state = State::waiting;
    bool isImportWithPIMData = false;
    int attempts = 0;
    /// Milliseconds since 1970.
    std::int64_t queuedTime = 0;
    HString workflowId;
    /// What becomes of the version: "description", "milestoneName", "milestoneDescription", "references",
    /// "properties".
    JSONNode arguments;
};

}  // namespace CloudService
}  // namespace Ks
