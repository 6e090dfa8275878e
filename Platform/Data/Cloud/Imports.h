#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <filesystem>

/// Imports files into a project. The "type" of a request to `CloudFileStore::importDocument` determines how.
/// For all types that are not listed here, a copy of the file is queued without changes.
namespace Ks::CloudService::ImportType {

// For these three types, the queue keeps a copy of the user's files, and reads it when the upload starts.
// Each import has a job.
/// One file. A new item becomes a design if there is a translator for the format. Otherwise, or if the
/// request's asset type is `nonCADAssetTypeIdentifier`, the file is stored unchanged. A new version becomes
/// what the item is.
inline constexpr char part[] = "part";
/// Paths separated by ";": the top assembly of another program, then the files that it needs.
inline constexpr char assembly[] = "assembly";
/// A whole archive, which the upload queue unpacks.
inline constexpr char archive[] = "archive";

/// One design of an archive that was unpacked on this computer. The request's "v3zVersion" has the further
/// data of its version that `CloudFileStore::queueUpload` takes as `more`.
inline constexpr char v3z[] = "v3z";

}  // namespace Ks::CloudService::ImportType

namespace Ks {

namespace CloudService {

/// While this object exists, imports are only prepared. `queue` then adds them to the upload queue all at
/// once. Without it, none of them is imported. Must be used on the user-interface thread.
class ImportsTogether {
public:
    ImportsTogether() : former_(std::exchange(current_, this)) {}
    ~ImportsTogether();
    ImportsTogether(const ImportsTogether&) = delete;
    ImportsTogether& operator=(const ImportsTogether&) = delete;

    /// Returns the files that could not be added, with the reasons.
    std::vector<std::pair<std::filesystem::path, Status>> queue();

    /// The object that collects the imports now; null if there is none.
    static ImportsTogether* current() { return current_; }
    /// `finish` adds the import to the queue or, with false, removes what was prepared.
    void add(std::filesystem::path file, std::function<Status(bool)> finish) {
        prepared_.emplace_back(std::move(file), std::move(finish));
    }

private:
    static inline ImportsTogether* current_ = nullptr;
    ImportsTogether* const former_;
    std::vector<std::pair<std::filesystem::path, std::function<Status(bool)>>> prepared_;
};

/// Waits up to `seconds` for the upload of an item. Returns an error if it has failed or hasn't ended yet.
Status waitForImport(const HString& lineageUrn, int seconds);
/// Moves the item to the trash if it only served to convert a file that is opened as a new design.
void discardTranslation(const HString& lineageUrn);

}  // namespace CloudService

/// Stores files in a project without converting them.
struct GenericFileUploader {
    /// Queues the file as the next version of the item that the request names. If it names none, this is the
    /// item with the same name in the request's folder, or else a new item. May take long.
    static Status uploadDocument(const std::filesystem::path& file, const std::shared_ptr<JSONNode>& request);
};

namespace LoquoUtilities {
/// Whether a name is too long after encoding it for a URL.
bool maxUploadFileNameLengthEncoded(const IString& name);
}  // namespace LoquoUtilities

/// An assembly of another program is imported without one of its files, which can't be read.
class FileImportZipWrapperFailedEvent : public Event {
public:
    FileImportZipWrapperFailedEvent(IString file, IString reason)
        : file(std::move(file)), reason(std::move(reason)) {}
    IString file, reason;
};

class FileImportEventSite : public EventSite {
public:
    virtual void onFileImportZipWrapperFailed(FileImportZipWrapperFailedEvent&) {}
};

class FileImportEventSource : public EventSource<FileImportEventSite> {
public:
    static FileImportEventSource* get();
    void fireZipWrapperFailed(FileImportZipWrapperFailedEvent& event) {
        fire(&FileImportEventSite::onFileImportZipWrapperFailed, event);
    }
};

}  // namespace Ks
