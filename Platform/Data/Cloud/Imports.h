#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Status.h"

#include <filesystem>

/// Files from outside on their way into a project. The "type" of a request to
/// `CloudFileStore::importDocument` says how they get there; with any other than these, a copy of the file is
/// queued as it is.
namespace Ks::CloudService::ImportType {

// These are read where they lie when their turn comes, and are never changed. Each has a job.
/// One file. It is translated into a design if that is possible, and kept as it is otherwise.
inline constexpr char part[] = "part";
/// Paths with ";" between them: the top assembly of another program, then what it needs.
inline constexpr char assembly[] = "assembly";
/// A whole archive, which the service unpacks.
inline constexpr char archive[] = "archive";

/// One design of an archive that was unpacked here; "v3zVersion" describes it.
inline constexpr char v3z[] = "v3z";

}  // namespace Ks::CloudService::ImportType

namespace Ks {

namespace CloudService {

/// Waits until the upload of an item has ended. The error says why it has not arrived.
Status waitForImport(const HString& lineageUrn, int seconds);
/// Removes an item that was only made to translate a file for a new design. Other items stay.
void discardTranslation(const HString& lineageUrn);

}  // namespace CloudService

/// Stores files of other programs as they are.
struct GenericFileUploader {
    /// The file becomes the next version of the item that has its name. Long work.
    static Status uploadDocument(const std::filesystem::path& file, const std::shared_ptr<JSONNode>& request);
};

namespace LoquoUtilities {
/// Whether a name is too long once it is encoded for an address.
bool maxUploadFileNameLengthEncoded(const IString& name);
}  // namespace LoquoUtilities

/// The files of an assembly could not be put together.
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
