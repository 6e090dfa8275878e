#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Archives/ArchiveImport.h"
#include "Platform/Data/Cloud/AssetTypeIdentifiers.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Imports.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Commands/Projects/Upload/FileImportCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Ks::IString;
using Ks::JSONNode;
using Ks::CloudService::CloudFileStore;
namespace ImportType = Ks::CloudService::ImportType;

/// Describes a version for the upload queue, except for its file. For a configured design, `members` has the
/// lineage for each row of its table.
JSONNode describe(const Ks::Store::NewVersion& version, const std::map<Ks::HString, Ks::HString>& members) {
    const JSONNode json;
    if (!version.subType.empty())
        json["subType"] = version.subType;
    if (!version.properties.empty())
        json["properties"] = JSONNode(version.properties);
    for (const Ks::Store::Reference& reference : version.references) {
        const JSONNode each;
        each["lineageUrn"] = reference.toItemId;
        each["version"] = reference.toVersion;
        each["kind"] = reference.kind;
        each["name"] = reference.name;
        json["references"].push_back(each);
    }
    for (const auto& [row, lineage] : members)
        json["members"][row] = lineage;
    return json;
}

/// Imports the designs of an archive into a folder. Either the upload queue gets the whole archive and
/// unpacks it when its turn comes, or the designs are prepared here and uploaded one by one.
class V3ZFileImportCmd {
public:
    V3ZFileImportCmd(const CommandContext& context, Ks::Status& status)
        : context_(context), status_(status) {}

    void run() {
        if (!CloudFileStore::get()->isSignedIn())
            return status_.addError(
                localizedString("V3Znotauthenticated", "No valid login session, try logging in again."));
        const bool needsServer = Ks::Utility::isConfigurationsExportConfigurableAssemblyEnabled() &&
                                 !argument("pimManifestVersion").empty();
        Ks::appLog(Ks::LogType::information,
                   "Import options - doesImportFromServer: " + std::to_string(needsServer));
        const bool isQueuedWhole = needsServer || Ks::Utility::Pim::isResilientSaveEnabled();
        if (isQueuedWhole && !isArchive())
            return queueWhole(ImportType::part);

        // An archive is unpacked even if it is queued as a whole, so that the user learns at once if it is
        // damaged.
        if (!succeeds([this] { return archive_.unpack(file_); }))
            return;
        if (isQueuedWhole)
            queueWhole(ImportType::archive);
        else
            queueDesigns();
        if (hasStarted_)
            tellStarted();
    }

private:
    IString argument(const char* name) const { return context_.argumentAsString(name); }
    /// A damaged archive is recognised by its name.
    bool isArchive() const {
        return Ks::Strings::equalIgnoringCase(Ks::ToIString(file_.extension()), L".v3z") ||
               Ks::ArchiveImport::inspect(file_).isArchive;
    }
    /// The item that gets the root design as its next version; empty if a new item is created.
    Ks::HString replacedItem() const {
        const bool reImport = Ks::Strings::equalIgnoringCase(argument("reImport"), L"true");
        return reImport ? Ks::ToHString(argument("extUrn")) : Ks::HString();
    }

    bool succeeds(const std::function<Ks::Status()>& work) {
        Ks::Status own;
        Ks::LongWork::run(localizedString("Extracting v3z", "Extracting Veltra Archive..."),
                          [&](Ks::Progress&) { own = work(); });
        if (own.isError() && !Ks::LongWork::wasCancelled(own))
            status_.addError(localizedString("V3ZImportError", "Error extracting files to local cache"));
        status_ += own;
        status_.reported(own.reported());
        return own.isOk();
    }

    JSONNode request(std::string_view type) const {
        const JSONNode json;
        json["type"] = type;
        for (const char* name :
             {"versionNotes", "projectId", "parentFolder", "subfolders", "CyclonReqInfoWorkflowId"})
            json[name] = argument(name);
        return json;
    }

    void queue(const std::filesystem::path& file, const JSONNode& request, const Ks::HString& subTypes) {
        Ks::Status own;
        FileImport::queue(file, std::make_shared<JSONNode>(request), own);
        status_ += own;
        if (own.isError())
            return;
        hasStarted_ = true;
        // The analytics measure the time until this file has been uploaded.
        auto& tracker = Ks::Analytics::getWorkflowTracker(Ks::Analytics::WorkflowKind::import);
        const IString key = request["uploadFile"].asIString();
        tracker.start(key);
        tracker.setProperty(key, "importType", request["type"].asIString());
        tracker.setProperty(key, "subTypes", Ks::ToIString(subTypes));
        tracker.setProperty(key, "pimManifestVersion", argument("pimManifestVersion"));
        FileImport::tellDataPanel(request);
        FileImport::waitWhileReplaying(request, status_);
    }

    void queueWhole(std::string_view type) {
        const JSONNode json = request(type);
        json["CyclonAssetType"] = Ks::CloudFileUtility::veltraAssetTypeIdentifier;
        if (!replacedItem().empty())
            json["CyclonItemId"] = replacedItem();
        queue(file_, json, type == ImportType::archive ? archive_.root().subTypes : "");
    }

    void queueDesigns() {
        const auto item = Ks::LocalService::get()->item(replacedItem());
        // A design of another type can't become a version of this item, so it becomes a new item.
        const bool replaces = item && item->extension == archive_.root().extension() &&
                              item->subType.empty() && archive_.root().subTypes.empty();
        std::vector<std::pair<std::filesystem::path, JSONNode>> requests;
        const bool prepared = succeeds([&] {
            const Ks::Status status =
                archive_.prepareForProject(replaces ? item->id : Ks::Store::newLineageId());
            for (const Ks::V3zNode* design :
                 status.isOk() ? archive_.designs() : decltype(archive_.designs())())
                requests.emplace_back(design->localPath, requestFor(*design));
            return status;
        });
        if (!prepared)
            return;
        const JSONNode& root = requests.back().second;
        root["v3zVersion"]["isArchiveRoot"] = true;
        if (replaces)
            root["CyclonItemId"] = item->id;
        // Stops at the first failure, since later designs may refer to the failed one.
        for (auto each = requests.begin(); each != requests.end() && status_.isOk(); ++each)
            queue(each->first, each->second, each->second["v3zVersion"]["subType"].asHString());
    }

    JSONNode requestFor(const Ks::V3zNode& design) const {
        const JSONNode json = request(ImportType::v3z);
        Ks::HString mimeType = Ks::Store::mimeTypeOf(design.extension());
        json["v3zItemName"] = design.friendlyName;
        json["v3zDocIdentifier"] = design.newLineage;
        json["v3zVersion"] = describe(archive_.versionOf(design), archive_.membersOf(design));
        json["CyclonAssetType"] = Ks::assetTypeForMimeType(mimeType);
        return json;
    }

    void tellStarted() const {
        IString message = localizedString("UploadStartedMsg",
                                          "Upload of %1% started.<br>This may take several minutes. We will "
                                          "notify you when it is complete.",
                                          Ks::Strings::sanitizeName(argument("fileDisplayName")));
        // The warning contains, for example, the names of referenced designs that are missing in the archive.
        if (status_.isWarning())
            message += L"<br>" + Ks::Strings::sanitizeName(status_.toString());
        Ks::NotificationStore::get()->createNotification(
            {.presentation = Ks::NotificationInfo::unstickyToast,
             .heading = localizedString("UploadStartedTitle", "Upload started"),
             .message = message,
             .time = std::chrono::system_clock::now()});
    }

    const CommandContext& context_;
    Ks::Status& status_;
    const std::filesystem::path file_ = Ks::toPath(argument("fileUri"));
    Ks::ArchiveImport archive_;
    bool hasStarted_ = false;
};

}  // namespace

struct V3ZFileImportCmdDef : SimpleCommand {
    V3ZFileImportCmdDef()
        : SimpleCommand({.id = "V3ZFileImportCommand",
                         .name = localizedString("V3ZFileImportCommand", "Import an V3Z archive"),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .requiresConnection = true,
                         .applies =
                             [](const CommandContext& context) {
                                 const CloudFileStore& store = *CloudFileStore::get();
                                 return context.assetSession() && store.isSignedIn() && !store.isOffline();
                             },
                         .run = [](const CommandContext& context,
                                   Ks::Status& status) { V3ZFileImportCmd(context, status).run(); }}) {}
};
KU_ADDIN_MEMBER(V3ZFileImportCmdDef);

}  // namespace Ku::Commands
