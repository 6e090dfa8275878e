/*
 * Keeps an order to copy drawings in the cached record of a new design and carries it out once the
 * design is uploaded. `addDocument` only writes the order; the copying starts from an upload event
 * or, for designs that arrived earlier, from the sign-in. Both go through `copyLater`, which hands
 * the work to a pool thread, and `copyDrawings` deletes the order at the end. An order written
 * after the upload event therefore waits for the next upload or sign-in.
 */
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CopyMove.h"
#include "Platform/Data/Cloud/EarlierVersions.h"

namespace Ks {

using CloudService::CloudFile;
using CloudService::CloudFileStore;

DocumentSaveAsMgr* DocumentSaveAsMgr::get() {
    static auto* const instance = new DocumentSaveAsMgr;
    return instance;
}

/// Created at the start, since copies that an earlier run hasn't finished are continued.
static const Initializer start([] { DocumentSaveAsMgr::get(); });

DocumentSaveAsMgr::DocumentSaveAsMgr() {
    CloudFileStoreEventSource::get()->subscribe(this);
}

/// While the drawings of a copied design still have to be copied too, `openArguments` of its cached file has
/// the original's version under the first name, and under the second one whether that was the newest. So they
/// are copied even if the program is restarted meanwhile.
static constexpr const char *orderName = "copyDrawingsOf", *wasNewestName = "copiedNewest";

static HString orderOf(const IString& path) {
    const auto file = CloudFileStore::get()->fileByPath(toPath(path));
    return file ? file->openArguments[orderName].asHString() : HString();
}

// An empty `originalUrn` deletes the order. A repeated order for the same original changes
// nothing, so the first `isNewest` stays.
static void order(const IString& path, const HString& originalUrn, bool isNewest) {
    auto* const store = CloudFileStore::get();
    const auto file = store->fileByPath(toPath(path));
    if (!file || file->openArguments[orderName].asHString() == originalUrn)
        return;
    store->change(file->localPath, [&](CloudFile& record) {
        record.openArguments[orderName] = originalUrn;
        record.openArguments[wasNewestName] = isNewest;
    });
}

void DocumentSaveAsMgr::addDocument(const IString& path, const IString& originalUrn) {
    // The answer from the time of the question counts first, because a version that was newest
    // then may be an earlier one by now.
    order(path, ToHString(originalUrn),
          currentWasNewest_ || !EarlierVersions::isEarlier(ToHString(originalUrn)));
}

void DocumentSaveAsMgr::removeDocument(const IString& path) {
    order(path, {}, false);
}

bool DocumentSaveAsMgr::isDocCopyDrawingActive(const IString& path) const {
    return !orderOf(path).empty();
}

void DocumentSaveAsMgr::fileUploaded(CloudFileStoreEvent& event) {
    copyLater(event.filePath);
}

void DocumentSaveAsMgr::userAuthenticated(CloudFileStoreEvent&) {
    for (const CloudFile& file : CloudFileStore::get()->files()) {
        if (file.isReady() && !file.isUploading())
            copyLater(ToIString(file.localPath));
    }
}

void DocumentSaveAsMgr::copyLater(const IString& path) {
    const bool isOrdered = isDocCopyDrawingActive(path);
    const std::lock_guard lock(mutex_);
    // Two events for one design start a single job, since the second `insert` finds the path
    // already there.
    if (isOrdered && copying_.insert(path).second)
        ThreadPool::sharedThreadPool()->push([this, path] { copyDrawings(path); });
}

void DocumentSaveAsMgr::copyDrawings(const IString& path) {
    const auto design = CloudFileStore::get()->fileByPath(toPath(path));
    // A design that has left the cache counts as done, without a message.
    const Status status =
        design ? CloudBrowser::copyDrawings(design->openArguments[orderName].asHString(),
                                            design->openArguments[wasNewestName].asBool(), design->versionUrn)
               : Status();
    if (status.isError())
        CloudFileStore::fireErrorMessage(
            Strings::sanitizeName(StringTable::getLocalizedString("KsData", "DrawingsNotCopied",
                                                                  "No drawings could be copied for") +
                                  L" " + design->name + L". " + status.toString()));
    // The order is deleted after a failure too, so the user sees one message and the copying isn't
    // repeated. This comes before the path leaves `copying_`, or an event in between could start
    // the same copies again.
    removeDocument(path);
    const std::lock_guard lock(mutex_);
    copying_.erase(path);
}

}  // namespace Ks
