/*
 * Imports a local file into a cloud project. The command turns its arguments into a JSON request,
 * FileImport::queue hands it to the file store, tellDataPanel makes the item visible, and
 * waitWhileReplaying holds back a transcript replay until the file has arrived. Outside a replay
 * the command can end before the upload does. The analytics workflow that it starts is therefore
 * ended or cancelled by the command definition, which listens to the events of the store.
 */
#include "UI/Commands/Projects/Upload/FileImportCommand.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/AssetTypeIdentifiers.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Commands/Documents/CyclonCmd.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;
using Ks::CloudService::CloudFileStore;

// Passes the file to the store, either directly or as long work with a progress title. The outcome
// is in the status, which the caller reads right afterwards. The lambda refers to the parameters
// instead of copying them, so it must not run after this method has returned.
void FileImport::queue(const std::filesystem::path& file, const std::shared_ptr<Ks::JSONNode>& request,
                       Ks::Status& status) {
    const auto import = [&](Ks::Progress&) { CloudFileStore::get()->importDocument(file, request, status); };
    // The queue copies the file. For a small one, this takes less time than starting a thread.
    constexpr std::uintmax_t small = 1 << 20;
    std::error_code error;
    const std::uintmax_t size = file_size(file, error);
    // The limit is 1,048,576 bytes: a file of exactly this size is still imported directly. If the
    // size can't be read, as with several paths joined by ";", the import is treated like a large
    // one. The type v3z takes this way at any size.
    if (error || size > small || (*request)["type"].asHString() == Ks::CloudService::ImportType::v3z)
        Ks::LongWork::run(localizedString("UploadFileOptionsTitle", "Upload"), import);
    else
        import(Ks::Progress::current());
}

// Shows the upload in the data panel before it is complete. A request without "CyclonItemId" gets
// a temporary item; one with an id gets a progress event for that item instead.
void FileImport::tellDataPanel(const Ks::JSONNode& request) {
    if (!request.exists("CyclonItemId")) {
        // Decides which field holds the name to show: "itemFileName" for assets of the non-CAD
        // type, "itemName" for all others.
        const bool isPlain =
            request["CyclonAssetType"].asHString() == Ks::CloudFileUtility::nonCADAssetTypeIdentifier;
        return Utils::DocumentUtils::createTempSidePanelItem(
            request["uploadFile"].asIString(), request["parentFolder"].asIString(),
            request[isPlain ? "itemFileName" : "itemName"].asIString());
    }
    const Ks::JSONNode news;
    news["itemProgress"] = Browser::kThumbnail;
    news["itemJson"]["entityId"] = request["CyclonItemId"];
    news["itemJson"]["local_thumbnail"] = "";
    Ks::CloudFileStoreEvent event(Browser::get()->currentRegionId());
    event.JSONParams(news.toIString());
    Ks::CloudFileStoreEventSource::get()->fireFileUploadProgress(event);
}

// Does nothing after an error or outside a replay. During a replay it waits up to 600 seconds for
// the import, and adds an error if it hasn't arrived by then, unless the file is still queued and
// the store is offline.
void FileImport::waitWhileReplaying(const Ks::JSONNode& request, Ks::Status& status) {
    constexpr int seconds = 600;
    if (status.isError() || !Ks::TranscriptMgr::get()->replaying())
        return;
    const Ks::HString lineage = request["lineageUrn"].asHString();
    const Ks::IString name = request["itemName"].asIString();
    const Ks::Status arrived = Ks::CloudService::waitForImport(lineage, seconds);
    if (arrived.isOk())
        return;
    const auto* const store = CloudFileStore::get();
    // An empty queue means that the upload is no longer pending, so it is reported as failed. If
    // the file is still queued and the store is online, the error says that the upload goes on and
    // adds what troubles the first queued file.
    if (const auto waiting = store->queuedFiles(lineage); waiting.empty())
        status.addError(withArguments(L"Upload %1% failed : %2%", {name, arrived.toString()}), "UPLOAD");
    else if (!store->isOffline())
        status.addError(
            localizedString("UploadNotArrived",
                            "\"%1%\" has not arrived in its project yet. Its upload goes on by itself. %2%",
                            name, Ks::CloudService::troubleOf(waiting.front())),
            "UPLOAD");
}

namespace {

// The command starts workflows here and the event handlers of the definition finish them, so both
// must use the same key.
Ks::Analytics::WorkflowTracker& tracker() {
    return Ks::Analytics::getWorkflowTracker(Ks::Analytics::WorkflowKind::import);
}

/// Imports the file "fileUri" into a project. `importDocument` gets all arguments of the command.
class CyclonFileImportCmd : public CyclonCmd {
public:
    using CyclonCmd::CyclonCmd;

private:
    void onExecute(Ks::Status& status) override {
        // Checked before the workflow starts, so there is nothing to cancel on this exit.
        if (!CloudFileStore::get()->isSignedIn())
            return status.addError(
                localizedString("cyclonnotauthenticated", "No valid login session, try logging in again."));
        CommandContext& context = commandContext();
        const auto request = std::make_shared<Ks::JSONNode>();
        for (const auto& [name, value] : context.argumentMap())
            (*request)[name->name()] = context.argumentAsString(name);
        // For an assembly this can be a list such as "a.x;b.x", from which the key "a.x" is taken.
        // Without a ";" the search gives npos, and substr then returns the whole text.
        const Ks::IString file = context.argumentAsString("fileUri");
        // The analytics identify an import by its file, and that of an assembly by the first of its files.
        const Ks::IString key =
            (*request)["type"].asHString() == "assembly" ? file.substr(0, file.find(L';')) : file;
        // The handlers below look up the workflow by the queuedFilePath of their event, so the key
        // has to equal that path.
        tracker().start(key);
        FileImport::queue(Ks::toPath(file), request, status);
        // If queueing fails, the workflow is cancelled here and the data panel isn't told about an
        // item.
        if (status.isError())
            return tracker().cancelWorkflow(key);
        tracker().step(key, "queue");
        if (!request->exists("NewDesignFromLocalWithCloud"))
            FileImport::tellDataPanel(*request);
        FileImport::waitWhileReplaying(*request, status);
        // Comes after the request was filled, and is also reached if the wait above has added an
        // error. The earlier exits skip it.
        for (const char* name :
             {"type", "description", "zpj", "versionNotes", "CyclonAssetType", "UploadFileName"})
            context.argumentTranscriptSupport(name, false);
    }

    // Adds details only for a completed command. The file type is the extension in lower case with
    // its dot, so "Part.STEP" gives ".step".
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override {
        if (reason != completed)
            return;
        const auto extension = Ks::toPath(commandContext().argumentAsString("fileUri")).extension();
        report.misc = Ks::toQString(extension.string()).toLower().toStdWString();
        const Ks::Asset* const design = asset();
        // The asset can be null, and the MIME type is added only for documents of other CAD
        // systems.
        if (design && design->document()->nonVeltraCADFile())
            report.addAttribute(L"MimeType", Ks::ToIString(design->document()->nonVeltraCADFileMimeType()));
        // Without a current hub both options are left out. Its id is sent only as a hash.
        if (const auto hub = Browser::get()->currentTenant()) {
            report.setOption(0, Ks::ToIString(hub->edition()), L"hubEdition");
            report.setOption(1, Ks::ToIString(Ks::Analytics::hash_of(hub->id())), L"hubIdHashed");
        }
    }
};

}  // namespace

// Creates the commands and receives the events of the store for their uploads. The constructor
// subscribes it to both event sources, so it can finish a workflow after the command that started
// it has ended.
class CyclonFileImportCmdDef : public CyclonCmdDef,
                               private Ks::FileImportEventSite,
                               private Ks::CloudFileStoreEventSite {
public:
    CyclonFileImportCmdDef() : CyclonCmdDef(info()) {
        Ks::FileImportEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
    }
    // The base class needs this in the constructor, before any member of the object exists. The
    // local static is built at the first call and shared by all later ones.
    static Info* info() {
        static Info info{L"CyclonFileImportCommand", localizedString("CyclonFileImportCommand", "Import")};
        return &info;
    }

private:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<CyclonFileImportCmd>(this, context);
    }
    void onFileImportZipWrapperFailed(Ks::FileImportZipWrapperFailedEvent& event) override {
        Ks::OldNotificationCenter::get()->sendNotification(
            L"Import Upload Packaging Error", {}, Ks::Strings::sanitizeName(event.reason), event.file,
            L"ZipWrapperError", Ks::OldNotificationType::makeByType(Ks::OldNotificationType::failed));
    }
    // The store reports by path, which leads back to the workflow started in onExecute. A finished
    // upload ends it, and a canceled one cancels it.
    void fileUploaded(Ks::CloudFileStoreEvent& event) override { tracker().end(event.queuedFilePath); }
    void uploadCanceled(Ks::CloudFileStoreEvent& event) override {
        tracker().cancelWorkflow(event.queuedFilePath);
    }
};
KU_ADDIN_MEMBER(CyclonFileImportCmdDef);

}  // namespace Ku::Commands
