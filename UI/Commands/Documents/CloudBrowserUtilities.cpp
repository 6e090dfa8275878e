/*
 * Helps commands that work with cloud files: it fetches files to insert, waits for uploads and
 * marks a file as being opened. Chosen cloud files are inserted as temporary copies, while local
 * ones come from an ordinary file dialog. The waits end early when a script is cancelled, and the
 * two that take a status then report saves that can't reach their project soon.
 * `BrowserEventWaitorScope` sets the one document whose readiness event `waitUntilCloudFileReady`
 * can wait for.
 */
#include "UI/Commands/Documents/CloudBrowserUtilities.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DataReadyEvents.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::File;
using Ks::CloudService::CloudFileStore;

namespace {

// In milliseconds: 10 * 60,000 = 600,000, which is 10 minutes. The error text in
// `waitUntilCloudFileReady` names the same time.
constexpr int longestWait = 10 * 60'000;

/// Remembers the document that a command waits for, until the cloud reports that others can use it.
class BrowserEventWaitor : public Ks::DataReadyEventSite {
public:
    static BrowserEventWaitor& get() {
        static BrowserEventWaitor waitor;
        return waitor;
    }
    void dataReadyNotificationReceived(Ks::DataReadyEvent& event) override {
        // Events of other designs leave the wait as it is.
        if (event.getLineageUri() == awaited)
            awaited.clear();
    }
    // The lineage address of the document, or empty if none is awaited or its event has come.
    // `waitUntilCloudFileReady` takes both cases as "nothing to wait for".
    Ks::HString awaited;

private:
    BrowserEventWaitor() { Ks::DataReadyEventSource::get()->subscribe(this); }
};

bool isAutomated() {
    const auto* transcripts = Ks::TranscriptMgr::get();
    return transcripts->replaying() || transcripts->recording() || Ks::UnitTestMgr::get()->runningTests();
}

/// Reports the saves of a design and its open components that have not reached their projects, and that
/// can't do so soon. Offline, that is no failure.
void reportMissingSaves(const std::filesystem::path& file, Ks::Status& status) {
    const auto* const store = CloudFileStore::get();
    const auto saved = store->fileByPath(file);
    if (!saved || store->isOffline() || Ks::Application::get()->isExiting())
        return;
    std::vector<Ks::HString> designs{saved->lineageUrn};
    // Components can be found only while the design is open. If it has been closed meanwhile, only
    // the design itself is checked.
    if (Ks::Document* const open = Ks::DocumentMgr::get()->document(Ks::ToIString(file))) {
        for (const Ks::Document* component : Ks::Utility::getTopologicallySortedChildren(open, false))
            designs.push_back(Ks::ToHString(component->lineageId()));
    }
    for (const Ks::HString& design : designs) {
        const auto last = Ks::CloudService::lastSaveOf(design);
        const auto record = store->fileById(design);
        const auto waiting = store->queuedFiles(design);
        // A component that isn't waiting for its upload was not saved now.
        const bool isSavedNow = !waiting.empty() || design == saved->lineageUrn;
        // Skips what has arrived, has no record, wasn't saved now or can still arrive. For
        // example, a component with an empty queue is skipped, but the design itself with an empty
        // queue is reported if its last save isn't in the project.
        if (last.isInProject() || !record || !isSavedNow || store->canDocumentArrive(design))
            continue;
        status.addError(
            localizedString("SaveNotArrived", "\"%1%\" has not arrived in its project: %2%", record->name,
                            waiting.empty() ? last.reason() : Ks::CloudService::troubleOf(waiting.front())));
    }
}

/// Downloads the newest version of the file. `path` gets the path of a temporary copy, which the command may
/// change.
Ks::Status download(const File& file, Ks::IString& path) {
    // For the extension "others", the part after the last dot of the name is used, so "plate.step"
    // gives "step".
    const auto name = QFileInfo(QString::fromStdString(file.name()));
    const Ks::HString extension =
        file.extension() != "others" ? file.extension() : name.suffix().toStdString();
    try {
        auto status = CloudFileStore::contentReady;
        const auto cached = CloudFileStore::get()->downloadLatest(file.lineageUrn(), status);
        if (!cached.empty()) {
            const auto copy =
                Ks::TemporaryFile::folder() / Ks::TemporaryFile::generate(file.name(), extension).filename();
            // The command gets a copy, so its changes don't reach the cached file. `copy_file`
            // throws if the target already exists, which ends in the same error as a failed
            // download.
            std::filesystem::copy_file(cached, copy);
            path = Ks::ToIString(copy);
            return {};
        }
    } catch (const std::exception& error) {
        Ks::appLog(Ks::LogType::warning, std::string("Download for an insertion: ") + error.what());
    }
    return CloudFileStore::notDownloaded(localizedString(
        "InsertDownloadFailed", "\"%1%\" could not be downloaded.", Ks::ToIString(file.name())));
}

}  // namespace

void CloudBrowserUtilities::getCurrentHubInfo(Ks::IString& hubUrl, Ks::IString& regionId) {
    hubUrl = Ks::ToIString(Browser::get()->currentHubUrl());
    regionId = Ks::ToIString(Browser::get()->currentRegionId());
}

// ---- files to insert

Ks::HString CloudBrowserUtilities::getExtensions(const Ks::IString& fileFilter) {
    // Takes the text between the first parentheses: "Meshes (*.stl *.obj)" becomes "*.stl;*.obj"
    // and then "stl;obj". Without both parentheses the result is empty. If the closing one comes
    // first, everything after the opening one is taken.
    const auto open = fileFilter.find(L'('), close = fileFilter.find(L')');
    if (open == fileFilter.npos || close == fileFilter.npos)
        return {};
    Ks::IString extensions = fileFilter.substr(open + 1, close > open ? close - open - 1 : fileFilter.npos);
    std::replace(extensions.begin(), extensions.end(), L' ', L';');
    std::erase_if(extensions, [](wchar_t c) { return c == L'*' || c == L'.'; });
    return Ks::ToHString(extensions);
}

// Offers the cloud files first. The dialog sets `localChosen` if the user wants a local file
// instead, and only then does a file dialog follow. Paths are appended to `names`.
bool CloudBrowserUtilities::getFileNamesToInsert(const Ks::IString& title, bool& localChosen, bool showLocal,
                                                 bool multiSelect, CommandContext* context,
                                                 const Ks::IString& fileFilter,
                                                 std::vector<Ks::IString>& names) {
    constexpr int selectKind = 3;
    auto* helper = Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface();
    const auto chosen = helper->selectFiles(title, getExtensions(fileFilter), {}, localChosen, showLocal,
                                            multiSelect, selectKind);
    Ks::Status status;
    // `names` may already have entries, so only those beyond this count belong to this call.
    const std::size_t before = names.size();
    for (const auto& file : chosen) {
        Ks::IString path;
        const Ks::Status downloaded = download(*file, path);
        // Cancelling takes back the files of this call. With 2 names before and 1 added since, the
        // list returns to 2.
        if (Ks::LongWork::wasCancelled(downloaded)) {
            names.resize(before);
            return false;
        }
        // Any other failure doesn't stop the loop. The remaining files are still downloaded, and
        // one message lists all errors at the end.
        status += downloaded;
        if (downloaded.isOk())
            names.push_back(path);
    }
    if (status.isError())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
    // One downloaded file is enough for success, even if others have failed.
    if (!localChosen)
        return names.size() > before;

    if (multiSelect)
        return FileDialog::getFilenamesForOpen(fileFilter, names, {}, title) && !names.empty();
    Ks::IString name;
    const auto& where = context ? *context : CommandContext::emptyContext();
    // A single file name is asked for with the command's context, or with an empty one if the
    // caller gave none.
    if (!FileDialog::getTranscriptableFilename(fileFilter, name, where, {}) || name.empty())
        return false;
    names.push_back(name);
    return true;
}

// ---- waits

bool CloudBrowserUtilities::isUploadQueueEmpty() {
    // Counts uploads that are held back too, so this can still be false after
    // `waitForUploadToComplete` has returned.
    return CloudFileStore::get()->numQueuedFiles() == 0;
}

void CloudBrowserUtilities::waitForUploadToComplete() {
    // An upload that a colleague's reservation holds back can stay in the queue for days.
    Ks::waitUnlessClosing(
        [] { return !CloudFileStore::get()->canUploadsArrive() || Ks::LongWork::isScriptCancelled(); },
        longestWait);
}

void CloudBrowserUtilities::waitForSecondaryCopyToComplete(const Ks::IString& path) {
    if (!Ks::TranscriptMgr::get()->replaying())
        KS_BUG("Wait should only be used during automation testing");
    const auto isOver = [&] {
        return !Ks::DocumentSaveAsMgr::get()->isDocCopyDrawingActive(path) ||
               Ks::LongWork::isScriptCancelled();
    };
    // Waits at most 300,000 milliseconds, which is 5 minutes. The caller isn't told whether the
    // copy was finished by then.
    Ks::waitFor(isOver, 300'000, false);
}

bool CloudBrowserUtilities::waitForSave(const Ks::IString& path, int milliseconds, Ks::Status& status) {
    // Copies the path, since the design can be closed during the wait.
    const std::filesystem::path file = Ks::toPath(path);
    // Also over when the save can't arrive soon, so the end of the wait doesn't prove an upload.
    // `reportMissingSaves` tells the two cases apart.
    const auto isOver = [&] {
        return !CloudFileStore::get()->canDocumentArrive(file) || Ks::Application::get()->isExiting() ||
               Ks::LongWork::isScriptCancelled();
    };
    // The user can go on working during the wait, except in an automated run.
    const bool done = Ks::waitFor(isOver, milliseconds, !isAutomated());
    // A save that can still arrive isn't reported as an error, so a wait that ran out of time
    // shows only in the returned false.
    reportMissingSaves(file, status);
    return done;
}

void CloudBrowserUtilities::waitUntilCloudFileReady(const Ks::IString& path, Ks::Status& status,
                                                    const CommandContext* context) {
    const auto* const store = CloudFileStore::get();
    const std::filesystem::path saved = Ks::toPath(path);
    const auto before = store->fileByPath(saved);
    // Does nothing for a user at work, or for a file that the store doesn't know.
    if (!before || !isAutomated())
        return;
    int waitsForContent = 0;
    if (context)
        context->argument(CommandContext::waitContentArgumentName(), CommandContext::intType,
                          waitsForContent);

    // Checked repeatedly during the wait. The first condition gives up, the second waits for the
    // uploads, and the rest examines what has become of this design.
    const auto ready = [&] {
        if (Ks::OfflineFileCache::get()->isOffline() || Ks::Application::get()->isExiting() ||
            Ks::LongWork::isScriptCancelled())
            return true;
        // Waits for all uploads, since the design may have been saved together with its components. Those
        // that have failed several times, or that wait for another user, can stay in the queue for days.
        if (store->canUploadsArrive())
            return false;
        // Fetched anew each time, since the upload changes the record. `before` keeps the old
        // version for the comparison below.
        const auto now = store->fileByPath(saved);
        // More waiting wouldn't help a save that has failed. `reportMissingSaves` reports it
        // afterwards.
        if (!now || !Ks::CloudService::lastSaveOf(now->lineageUrn).isInProject())
            return true;
        const auto file = now->id.empty() ? nullptr : Browser::get()->getCachedFileById(now->id);
        // With `waitsForContent` 0, a complete file is enough. Otherwise the awaited event must
        // have come too, or the version must differ from the one before the wait.
        return file && file->status() == File::complete &&
               (!waitsForContent || BrowserEventWaitor::get().awaited.empty() ||
                now->versionUrn != before->versionUrn);
    };
    // The user's input waits, since a recording would take his actions for a part of the running command.
    if (store->isDocumentUploading(saved) && !Ks::waitFor(ready, longestWait, false))
        status.addError(L"Translation step failed to be finished within 10 minutes");
    reportMissingSaves(saved, status);
}

// ---- scopes

CleanupCloudBrowserUtil::CleanupCloudBrowserUtil(Ks::HString fileId) : fileId_(std::move(fileId)) {
    // The file counts as being opened for the lifetime of this object. The destructor ends that on
    // every way out of the scope, also after an exception.
    Browser::get()->setFileStatus(fileId_, File::opening);
}

CleanupCloudBrowserUtil::~CleanupCloudBrowserUtil() {
    Browser::get()->setFileStatus(fileId_, File::complete);
    DataPanel::showWaitCursor(false);
}

BrowserEventWaitorScope::BrowserEventWaitorScope(const Ks::Document* document) {
    // Keeps the former document, so that scopes can be nested. Without a document nothing is
    // exchanged, and the destructor then leaves the awaited one alone.
    if (document)
        former_ = std::exchange(BrowserEventWaitor::get().awaited, Ks::ToHString(document->lineageUrl()));
}

BrowserEventWaitorScope::~BrowserEventWaitorScope() {
    // The former value may be an empty string, which is put back as well. That differs from having
    // no value at all.
    if (former_)
        BrowserEventWaitor::get().awaited = *former_;
}

}  // namespace Ku::Commands
