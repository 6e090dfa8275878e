/*
 * Finds a design on this computer that still waits for its upload, and opens it in place of the
 * version that was requested. The upload queue is searched first, and the user is asked if the
 * queued file isn't the very one requested. The file is then opened and takes its address and name
 * from the cloud store.
 */
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <boost/format.hpp>

using Ku::Commands::localizedString;
using Ku::Commands::worded;

namespace OpenDocumentUtil {

namespace {

/// Whether both files are versions of the same design, but different ones.
bool isOtherVersion(const Ks::CloudService::CloudFileStore& store, const std::filesystem::path& queued,
                    const std::filesystem::path& wanted) {
    // A file that the store doesn't know gives null here and counts as no match.
    const auto a = store.fileByPath(queued);
    const auto b = store.fileByPath(wanted);
    return a && b && a->lineageUrn == b->lineageUrn && a->versionUrn != b->versionUrn;
}

bool userWants(const Ks::UploadQueuedFileInfo& queued) {
    const auto text = worded("OpenLocalFileIfQueuedMsg",
                             "A previously saved version of the file exists and is being uploaded. Do "
                             "you want to open that file instead?\n\nPreviously saved file info: %1%",
                             "Previously saved change of the file exists and is being uploaded. Do you "
                             "want to open that file instead?\n\nPreviously saved file info: %1%");
    const auto file =
        Ks::Strings::sanitizeName(queued.fileName) + L": saved at " + formatSavedTime(queued.queuedTime);
    Ku::MessageBox box;
    box.title(localizedString("OpenLocalFileIfQueued", "Open locally saved file instead?"));
    box.text((boost::wformat(text) % file).str());
    box.icon(Ku::MessageBox::question);
    const int yes = box.addButton(Ku::MessageBox::yes, true);
    box.addButton(Ku::MessageBox::no);
    // Any result but the yes button keeps the requested version.
    return box.show() == yes;
}

}  // namespace

// The first match in the queue decides, and later entries aren't looked at. If version 3 is
// requested while version 4 of the same lineage is queued and still on disk, the user is asked. If
// the queued path is the requested one, the result is true without a question. After a "no",
// `localFile` is set although the result is false, so use it only after true.
bool getLocalVersionFile(const Ks::IString& path, Ks::IString& localFile) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    for (const auto& [id, queued] : store->getQueuedFileList()) {
        const bool same = queued.oriDocFilePath == Ks::toPath(path);
        if (!same && !(exists(queued.oriDocFilePath) &&
                       isOtherVersion(*store, queued.oriDocFilePath, Ks::toPath(path))))
            continue;
        localFile = Ks::ToIString(queued.oriDocFilePath);
        return same || userWants(queued);
    }
    return false;
}

// Null means that nothing was opened here. Tests skip the search, so no message box can block
// them.
Ks::Document* openLocalVersionIfQueued(const OpenDocumentParams& params, Ks::Status& status) {
    const OpeningSession session;
    Ks::IString path;
    const bool isWanted = !Ks::Test::TestMgr::testing() && getLocalVersionFile(params.filePath, path);
    if (!session.goesOn(status) || !isWanted)
        return nullptr;
    auto* const documents = Ks::DocumentMgr::get();
    // A design that is already open is returned as it is, with its address and name unchanged.
    if (Ks::Document* const open = documents->document(path))
        return open;
    // The version that waits for its upload is the newest one, even if an earlier one was requested. So it is
    // opened with the newest components, and not with those that the requested version had.
    const Ks::ContextRGNodeForDocumentOpen newest(nullptr);
    // If this version can't be opened, the requested one is opened instead.
    Ks::Status attempt;
    Ks::Document* const document = documents->open(path, attempt);
    // Other failures are dropped, but a cancellation is passed on, so that the caller can tell the
    // two apart.
    if (document || Ks::LongWork::wasCancelled(attempt))
        status += attempt;
    if (!document)
        return nullptr;
    if (const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(path))) {
        document->url(Ks::ToIString(file->versionUrn));
        document->setDocumentNameSilently(file->name);
    }
    return document;
}

// Cuts off the fraction of a second, then parses the rest: "20240305T140709.123" becomes "02:07
// PM, March 5, 2024". A stamp in another form gives an empty text. The time zone isn't converted.
Ks::IString formatSavedTime(const Ks::IString& stamp) {
    const QString seconds = Ks::toQString(stamp).section('.', 0, 0);
    return QDateTime::fromString(seconds, "yyyyMMddThhmmss")
        .toString("hh:mm AP, MMMM d, yyyy")
        .toStdWString();
}

}  // namespace OpenDocumentUtil
