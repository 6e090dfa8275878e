#include "UI/Commands/Documents/Recovery/CrashRecoveryLinkResolver.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Support/Localized.h"

namespace Ks {

namespace {

/// Whether the user has put off this copy, and saved the design since.
bool wasSavedLater(const CloudService::CloudFile& file, const AutoSavedFileInfo& copy) {
    // Its record has the local time, which jumps with summer time and on journeys.
    const auto writtenAt = [](const IString& path) { return QFileInfo(toQString(path)).lastModified(); };
    return writtenAt(copy.autoSavedFile) < writtenAt(ToIString(file.localPath));
}

/// The copy was opened from the recovery folder, where nothing says which item of which project it is.
void syncCloudDocProperties(Document* document, const AutoSavedFileInfo& copy) {
    const auto file = CloudService::CloudFileStore::get()->fileByPath(toPath(document->path()));
    if (!file)
        return;
    document->isCloud(true);
    // The cache may have a version by now that the recovered work doesn't contain. One that the user saved
    // before may just have arrived late.
    const auto cached = LocalService::get()->version(file->versionUrn);
    const bool isOvertaken =
        cached && !copy.versionUrn.empty() &&
        (cached->createdBy != LocalService::get()->currentUserId() || wasSavedLater(*file, copy));
    document->url(ToIString(isOvertaken
                                ? CloudService::knownVersion(copy.versionUrn, toPath(copy.autoSavedFile))
                                : file->versionUrn));
    document->lineageId(ToIString(file->lineageUrn));
    document->lineageUrl(file->isReady() ? ToIString(file->lineageUrn) : IString());
    document->parentFolderUrn(ToIString(file->parentFolderUrn));
    document->projectId(ToIString(file->projectId));
}

}  // namespace

void takeOver(Document* document, const AutoSavedFileInfo& copy, const IString& original) {
    document->path(original);
    document->onDisk(!original.empty());
    document->setDocumentNameSilently(copy.fileName);
    document->parentFolderUrn(ToIString(copy.docFolderUrn));
    // Its file still names the design that it was a version of, and links to that would lead here.
    if (copy.lineageID.empty())
        document->lineageId(ToIString(Store::newLineageId()));
    syncCloudDocProperties(document, copy);
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos())
        link->fromPath(original);
    document->markDirty(true);
    AutoSaveController::get()->autoSavedFileOpened(document, copy.autoSavedFile);
}

CrashRecoveryLinkResolver::CrashRecoveryLinkResolver(const IString& contextFolder)
    : copies_(AutoSaveController::get()->getAutoSavedFiles(contextFolder)) {
    LinkResolverMgr::get()->setHighestPriorityLinkResolver(this);
}

bool CrashRecoveryLinkResolver::onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) {
    const AutoSavedFileInfo* newest = nullptr;
    for (const auto& [file, each] : copies_) {
        if (ToIString(each.lineageID) == link->lineageId() &&
            (!newest || each.fileSavedTime > newest->fileSavedTime))
            newest = &each;
    }
    if (!newest || link->lineageId().empty())
        return false;
    const AutoSavedFileInfo& copy = *newest;
    for (const auto& [opened, its] : opened_) {
        if (its.autoSavedFile == copy.autoSavedFile) {
            link->resolveToDocument(opened.get());
            path = opened->path();
            return true;
        }
    }
    Status status;
    Document* const document = DocumentMgr::get()->open(copy.autoSavedFile, true, false, status);
    if (!document) {
        if (!LongWork::wasCancelled(status)) {
            // A component that was made in place has no other file.
            appLog(LogType::error, (copy.oriSourceFile.empty() ? L"Failed to recover in place XRef document "
                                                               : L"Failed to recover the changes of ") +
                                       copy.autoSavedFile + L": " + status.toString());
            Ku::MessageBox::error(
                Ku::Commands::localizedString("CrashRecoveryFailureCouldntOpen",
                                              "Auto recovery failed. Could not open the recovered file %1%.",
                                              Strings::sanitizeName(copy.fileName)));
        }
        return false;
    }
    document->openedForReference(true);
    document->path(copy.oriSourceFile);
    opened_.emplace_back(document, copy);
    link->resolveToDocument(document);
    path = document->path();
    return true;
}

void CrashRecoveryLinkResolver::takeAllOver(Document* design) const {
    for (const auto& [document, copy] : opened_) {
        takeOver(document.get(), copy, copy.oriSourceFile);
        document->contextDocumentForRWOpen(design);
    }
}

}  // namespace Ks
