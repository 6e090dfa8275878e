/*
 * Creates an item in a cloud project and saves a design to it, either an open design or a new one.
 * createPLMNewItem packs a request into command arguments and runs the command; createPLMItem then
 * reserves the item, moves the document to it and runs the save command for the content. The steps
 * share their state through the document and through arguments passed on from command to command.
 * The document's former identity has to be kept before anything changes it, so that a failed save
 * can remove the item and put the document back.
 */
#include "UI/Commands/Documents/Save/CyclonNewItem.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DocumentSaveAsMgr.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LostVersions.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/ProjectForNewFiles.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Data/Documents/PartNumbers.h"
#include "Platform/Data/Documents/ProductData.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/RecentDocumentMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Sessions/SessionTranscriptingHelper.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/ReadOnlyKinds.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <boost/uuid/uuid_generators.hpp>
#include <boost/uuid/uuid_io.hpp>

namespace Ku::Commands {

using Args = CyclonNewItemCmdDef;
using Ks::CloudService::CloudFileStore;
using Utils::DocumentUtils;

KU_ADDIN_MEMBER(CyclonNewItemCmdDef);

CyclonNewItemCmdDef::CyclonNewItemCmdDef(Info* info)
    : CyclonCmdDef(info ? info : CyclonNewItemCmdDef::info()) {}

// The info is built on the first call and then shared. That call can come from the static
// newItemText during start-up, and the local static exists by then whatever the order of
// initialization.
Info* CyclonNewItemCmdDef::info() {
    static Info info{L"CyclonNewItemCommand", localizedString("CyclonNewItemCommand", "New Item"),
                     Resources::New()};
    return &info;
}

std::unique_ptr<CommandBase> CyclonNewItemCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<CyclonNewItemCmd>(this, context);
}

// The address as a decimal number, which means something only while this process runs.
// openDocument compares it with the open documents and never turns it back into a pointer.
Ks::IString documentPtrText(const Ks::Document* document) {
    return std::to_wstring(reinterpret_cast<std::uintptr_t>(document));
}

Ks::IString documentIdText(const Ks::Document* document) {
    return Ks::ToIString(to_string(document->identifier()));
}

// Drops one leading dot, so ".abc" gives "abc". A document without a type gives an empty text.
Ks::IString extensionOf(const Ks::Document* document) {
    const auto* type = document->documentType();
    const Ks::IString extension = type ? type->extension() : L"";
    return extension.starts_with(L'.') ? extension.substr(1) : extension;
}

// Only the value 1 counts as set. value starts at 0, so that a missing argument reads as not set.
bool isSet(const CommandContext& context, const Ks::UniqueString* name) {
    int value = 0;
    context.argument(name, CommandContext::intType, value);
    return value == 1;
}

// Continues the request whose workflow id is in the arguments, so that the steps of one save share
// their ids. Otherwise it starts a new one, and an "o" marks a start while offline: "saveAs"
// becomes "osaveAs".
std::shared_ptr<Ks::NWReqInfo> requestInfo(const CommandContext& context, const Ks::HString& workflow) {
    const auto text = [&](const Ks::UniqueString* name) {
        return Ks::ToHString(context.argumentAsString(name));
    };
    if (const Ks::HString given = text(Args::reqInfoWorkflowId()); !given.empty())
        return std::make_shared<Ks::NWReqInfo>(given, text(Args::reqInfoRequestId()),
                                               text(Args::reqInfoUniqueId()));
    return std::make_shared<Ks::NWReqInfo>((Ks::OfflineFileCache::get()->isOnline() ? "" : "o") + workflow);
}

boost::uuids::uuid recordedDocumentId(const CommandContext& context) {
    return SessionTranscriptingHelper::fromText(context.argumentAsString(Args::documentId()));
}

// A matching pointer wins over a matching identifier, even if the identifier was found first. The
// search runs from the end of the list, so of several documents with the same identifier the last
// one is taken. Returns null if neither matches.
Ks::Document* openDocument(const CommandContext& context) {
    const Ks::IString pointer = context.argumentAsString(Args::documentPtr());
    Ks::IString id = context.argumentAsString(Args::documentId());
    // The recorded identifier belongs to the document of the recorded run. If the helper knows
    // which one has replaced it, that one is searched for; a nil result leaves the recorded one in
    // use.
    if (Ks::TranscriptMgr::get()->replaying()) {
        const auto current = SessionTranscriptingHelper::findNewUuid(recordedDocumentId(context));
        if (!current.is_nil())
            id = Ks::ToIString(to_string(current));
    }
    const auto* documents = Ks::DocumentMgr::get();
    Ks::Document* byId = nullptr;
    for (int i = documents->documents() - 1; i >= 0; --i) {
        Ks::Document* document = documents->document(i);
        if (!pointer.empty() && documentPtrText(document) == pointer)
            return document;
        if (!byId && !id.empty() && documentIdText(document) == id)
            byId = document;
    }
    return byId;
}

namespace {

/// Arguments about the saves of a design that its project has refused: the file that they belong to, whether
/// the open design is as it was last saved, and whether its other changes stay unsaved.
constexpr const char *formerFile = "formerFile", *isAsSaved = "isAsSaved", *keepsChanges = "keepsChanges";
// itemArguments leaves these names out of what is stored with the item, so a further argument that
// is only meant for this run belongs here too.
const std::set<Ks::HString> refusedSavesOnly{formerFile, isAsSaved, keepsChanges};

// The key serves twice: it finds the translation of the English text and is the code of the error.
void fail(Ks::Status& status, const char* key, const char* english) {
    status.addError(localizedString(key, english), key);
}

/// The command's arguments, which the cache stores with the new design for its uploads
/// (`CloudFile::openArguments`). Those are left out that are only valid in this run.
Ks::JSONNode itemArguments(const CommandContext& context) {
    Ks::JSONNode json("{}");
    for (const auto& [name, value] : context.argumentMap()) {
        if (name != Args::documentPtr() && !refusedSavesOnly.contains(name->name()))
            json[name->name()] = context.argumentAsString(name);
    }
    return json;
}

// Falls back to the shown design only if the arguments name none. An identifier that matches no
// open document gives null, since saving the shown design instead would store the wrong one.
Ks::Document* documentToSave(const CommandContext& context) {
    if (Ks::Document* named = openDocument(context))
        return named;
    const AssetSession* session = SessionMgr::get()->currentAssetSession();
    const bool namesNone = context.argumentAsString(Args::documentId()).empty() && meansShownDesign(context);
    return namesNone && session && session->asset() ? session->asset()->document() : nullptr;
}

}  // namespace

/// Copies the arguments that one of these commands passes on to the next.
static void passOn(const CommandContext& from, CommandContext& to,
                   std::initializer_list<ArgumentName> names) {
    // An argument that is missing stays missing instead of arriving empty, so the next command can
    // still tell the difference. Values travel as text, whatever type they had.
    for (const ArgumentName name : names) {
        if (from.hasArgument(name))
            to.addArgument(name, from.argumentAsString(name));
    }
}

/// Adds the arguments that identify the design and the request for its upload.
static void identify(CommandContext& context, const Ks::Document* document,
                     const DocumentUtils::RequestInfo& request) {
    // The pointer is kept out of the transcript because it is worthless in another run; a replay
    // finds the document by its identifier. Without a request no ids are added, and requestInfo
    // then starts a new one.
    context.addArgument(Args::documentId(), documentIdText(document));
    context.addArgument(Args::documentPtr(), documentPtrText(document));
    context.argumentTranscriptSupport(Args::documentPtr(), false);
    if (!request)
        return;
    context.addArgument(Args::reqInfoWorkflowId(), Ks::ToIString(request->workflowId));
    context.addArgument(Args::reqInfoRequestId(), Ks::ToIString(request->requestId));
    context.addArgument(Args::reqInfoUniqueId(), Ks::ToIString(request->uniqueId));
}

// The mere presence of UseDefaultCmdMgr selects the default manager, whatever its value. The
// callers pass the argument on, so that the nested save command runs in the same manager.
static Ks::Status run(const Ks::IString& id, const CommandContext& context) {
    auto* const manager =
        context.hasArgument("UseDefaultCmdMgr") ? CommandMgr::get() : CommandMgr::getActiveCommandManager(-1);
    return manager->executeCommand(id, context);
}

/// Returns the text after the key, such as "Release 1" for "milestone:Release 1".
static std::optional<Ks::IString> option(const std::vector<Ks::IString>& options, std::wstring_view key) {
    // The first option with the key wins. "milestone:" alone gives an empty text, which differs
    // from the missing value for an option that isn't there.
    for (const Ks::IString& one : options) {
        if (one.starts_with(key))
            return one.substr(key.size());
    }
    return {};
}

// Each option depends on the one before: without the checked state no name is passed on, and
// without a name nothing about the default name.
static void addMilestone(CommandContext& context, const std::vector<Ks::IString>& options) {
    const auto checked = option(options, L"isMilestoneChecked:");
    if (!checked)
        return;
    context.addArgument(Args::isMilestoneChecked(), *checked);
    const auto name = option(options, L"milestone:");
    if (!name)
        return;
    context.addArgument(Args::milestoneName(), *name);
    if (const auto isDefault = option(options, L"isMilestoneDefaultNameUsed:"))
        context.addArgument(Args::isMilestoneDefaultNameUsed(), *isDefault);
}

// Without a folder the user gets a notice and status stays as it was, so callers have to go by the
// returned value.
bool Utils::createCloudItemInFolder(const NewItem& item, Ks::Status& status) {
    if (item.folder)
        return DocumentUtils::createPLMNewItem(item, status);
    notifyNoPlace(L"docutility_nosavesynchronizing", L"docutility_nosaveoffline");
    return false;
}

// Starts from a fresh context and takes over only the listed arguments of the calling command.
// item.folder and the document's type are used without a check, so both have to exist;
// createCloudItemInFolder makes sure of the folder.
bool DocumentUtils::createPLMNewItem(const Utils::NewItem& item, Ks::Status& status) {
    CommandContext context(CommandContext::programCode);
    if (item.context)
        passOn(*item.context, context,
               {Args::isSaveAs(), "ConfigSaveState", CommandContext::waitContentArgumentName(),
                "UseDefaultCmdMgr", keepsChanges});
    if (item.saveAs)
        context.addArgument(Args::isSaveAs(), 1);
    // The former file is named only if it has refused saves. takeRefusedSaves finds them by this
    // path and uses the second argument to decide whether the last of them equals the open design.
    if (item.former && item.former->containsSaves()) {
        context.addArgument(formerFile, item.former->path());
        context.addArgument(isAsSaved, int(item.former->isAsSaved()));
    }
    identify(context, item.document, item.info);
    const Ks::DocumentType* const type = item.document->documentType();
    const std::pair<const Ks::UniqueString*, Ks::IString> texts[] = {
        {Args::labelArgument(), L"item saved on close"},
        {Args::itemid(), L"0"},
        {Args::notes(), LR"({"note":"this is note"})"},
        {Args::itemName(), item.name},
        {Args::description(), item.description},
        {Args::docType(), Ks::ToIString(type->identifier())},
        {Args::assetType(), Ks::ToIString(type->defaultAssetType())},
        {Args::parentFolder(), Ks::ToIString(item.folder->id())},
        {Args::projectId(), Ks::ToIString(item.folder->projectId())}};
    for (const auto& [name, text] : texts)
        context.addArgument(name, text);
    // Makes createPLMItem save the open document; without this argument it would create a new
    // design.
    context.addArgument(Args::saveExisting(), 1);
    if (item.closing)
        context.addArgument(Args::closingNewDocument(), 1);
    addMilestone(context, item.options);
    if (const auto standardDesign = option(item.options, L"converts:"))
        context.addArgument("converts", *standardDesign);
    context.executionBehavior(CommandTranscript::unrecorded);
    context.runAPIMode(item.apiMode);
    status = run(CyclonNewItemCmdDef::info()->key(), context);
    return status.isOk();
}

void CyclonNewItemCmd::onExecute(Ks::Status& status) {
    createPLMItem(commandContext(), status);
}

// Prefers the session named in the arguments and falls back to that of the command's asset
// session. Only a completed command with a document adds anything to the report.
void CyclonNewItemCmd::onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) {
    auto* session =
        Ks::query<DocumentSession>(commandContext().argument(CommandContext::documentSessionArgumentName()));
    if (!session && assetSession())
        session = assetSession()->documentSession();
    const Ks::Document* const document = session ? session->document() : nullptr;
    if (reason != completed || !document)
        return;
    // Joins the subtypes of all assets with underscores, so "a" and "b" give "a_b". Assets without
    // a subtype or with an empty identifier add nothing, not even an underscore.
    for (int i = 0; i < document->assets(); ++i) {
        const Ks::AssetSubType* const subType = document->asset(i)->assetSubType();
        if (subType && !subType->identifier().empty())
            report.misc += (report.misc.empty() ? L"" : L"_") + Ks::ToIString(subType->identifier());
    }
    report.addAttribute(L"extension", extensionOf(document));
}

/// Stores the saves that the former project of a design has refused as the first versions of its new item.
/// If nothing was changed since, the last of them remains for `savePLMItem`. Sets `isComplete` if nothing
/// does, since the user's later changes stay unsaved.
static Ks::Status takeRefusedSaves(const CommandContext& context, Ks::Document& document, bool& isComplete) {
    // No refused saves is the usual case: the status is fine, isComplete stays false and the
    // caller goes on to savePLMItem.
    auto saves = Ks::CloudService::refusedSaves(Ks::toPath(context.argumentAsString(formerFile)));
    if (saves.empty())
        return {};
    isComplete = isSet(context, Ks::UniqueString::find(keepsChanges));
    // If the open design equals the last refused save, that save is dropped from the list and its
    // description and milestone move to the document. With three refused saves, two are stored
    // here and savePLMItem writes the third; if the design has changed since, all three are stored
    // and savePLMItem adds a fourth. A description or milestone already on the document is not
    // overwritten, and then all are stored too.
    if (!isComplete && isSet(context, Ks::UniqueString::find(isAsSaved)) && document.description().empty() &&
        document.milestone().empty()) {
        document.description(saves.back().arguments["description"].asIString());
        document.milestone(saves.back().arguments["milestoneName"].asIString());
        saves.pop_back();
    }
    // The part number is handed over only if it differs from the one that the design already has;
    // an empty text stands for no change.
    const Ks::IString& number = document.newRootPartNumber();
    return Ks::CloudService::storeElsewhere(
        saves, document, number == Ks::PartNumbers::of(document) ? Ks::IString() : number, isComplete);
}

/// Makes the open design one with unsaved changes to the last version of its new item.
static void stayChanged(Ks::Document& document) {
    // The pending part number is applied before it is cleared, as the save command doesn't run on
    // this path. The design then counts as on disk, because its versions are stored, but also as
    // changed, because the user's later edits are not.
    if (!document.newRootPartNumber().empty())
        Ks::PartNumbers::set(document, document.newRootPartNumber());
    document.newRootPartNumber({});
    document.onDisk(true);
    document.markChange();
    Ks::CloudService::followArrival(Ks::toPath(document.path()));
    // The recovery copy has to belong to the new item too.
    if (auto* const backups = Ks::AutoSaveController::get(); backups->isAutoSaveCrashRecoveryEnabled())
        backups->backUpInBackground(&document);
}

/// Removes the file and the record of a new item whose first version could not be saved.
static void removeItem(const CommandContext& context, const std::filesystem::path& localPath) {
    // The withdrawal applies only where the former file has refused saves, which takeRefusedSaves
    // may have begun to store under the new item.
    if (!Ks::CloudService::refusedSaves(Ks::toPath(context.argumentAsString(formerFile))).empty())
        Ks::CloudService::withdraw(localPath);
    Ks::DocumentSaveAsMgr::get()->removeDocument(Ks::ToIString(localPath));
    std::error_code error;
    // The overload with an error code doesn't throw, so a file that was never written doesn't stop
    // the clean-up. The code itself is ignored.
    std::filesystem::remove(localPath, error);
    if (const auto reserved = CloudFileStore::get()->fileByPath(localPath))
        CloudFileStore::get()->removeFromCache(reserved->lineageUrn);
}

// Reserves the item, stores refused saves if there are any, then saves the open content. If one of
// the later steps fails, the item is removed and the document goes back to its former identity, or
// becomes a new design without a place. Returns true only if the design has arrived in the item.
bool CyclonNewItemCmd::createPLMItem(CommandContext& context, Ks::Status& status) {
    const auto request = requestInfo(context, "saveAs");
    const bool existing = isSet(context, Args::saveExisting());
    Ks::Document* document = existing ? documentToSave(context) : nullptr;
    if (existing && !document) {
        fail(status, "NoDesignToSave", "There is no design to save.");
        return false;
    }
    // Both are taken now because createPLMDocument changes the document's path, name and lineage,
    // and for a copy also its identifier and its read-only kinds. A new design has nothing to go
    // back to.
    const auto before = document ? std::optional<Utils::DocumentIdentity>(document) : std::nullopt;
    const auto kinds = document ? std::optional<ReadOnlyKinds>(document) : std::nullopt;

    std::filesystem::path localPath;
    // Needs no clean-up here: its checks come before the document is touched, and it gives up the
    // reserved record itself if no new document can be made.
    if (!createPLMDocument(context, localPath, document, request, status))
        return false;
    bool isComplete = false;
    const Ks::Status taken = takeRefusedSaves(context, *document, isComplete);
    status += taken;
    if (taken.isOk() && isComplete) {
        stayChanged(*document);
        return true;
    }
    if (taken.isOk() && savePLMItem(localPath, document, status, request, context))
        return true;

    removeItem(context, localPath);
    // The save command may have closed the document, so the pointer is checked before anything is
    // restored through it.
    if (!Ks::DocumentMgr::get()->isValid(document))
        return false;
    if (before) {
        before->restore();
        kinds->set(true);
    } else {
        // The new design stays open and can be saved somewhere else.
        document->isCloud(false);
        document->url({});
        document->projectId({});
        document->parentFolderUrn({});
        document->clearPath();
    }
    return false;
}

/// Turns the open document into a copy of its design, which shows the same and is a product of its own. All
/// commands that save a copy do this.
static void becomeCopy(Ks::Document* document, const Ks::IString& localPath, const Ks::IString& formerPath) {
    // Has to run while the document still has its old address, because the source of the drawings
    // comes from it; takePlaceOf replaces it afterwards. If the opened version can be determined,
    // the drawings are taken from that one, otherwise from the document's address.
    if (auto* drawings = Ks::DocumentSaveAsMgr::get();
        drawings->currentCmdCopyDrawings() && !document->url().empty()) {
        // The document has left its file, so it doesn't get the version of a save that arrives now.
        const auto original = Ks::EarlierVersions::openVersion(formerPath, document->url(), document->base());
        drawings->addDocument(localPath, original ? Ks::ToIString(original->versionUrn) : document->url());
    }
    Ks::EarlierVersions::pinEarlierComponents(*document);
    // A number chosen earlier stays. createPLMDocument may have put the present one here already
    // if the design keeps it.
    if (document->newRootPartNumber().empty())
        document->newRootPartNumber(Ks::PartNumbers::next());
    Ks::ProductData::Numbering(*document).remove();
    document->setIsConfigMember(false);
    // The copy needs an identifier of its own, since documents are looked up by it. savePLMItem
    // runs later and so passes on the new one.
    document->identifier(boost::uuids::random_generator()());
    document->isCloudTipVersion(true);
    // createPLMItem sets the kinds back with set(true) if the save fails.
    ReadOnlyKinds(document).set(false);
}

/// Gives the design the lineage and the place of the new item. The lineage that the design had before stays
/// with its former item.
static void takePlaceOf(Ks::Document* document, const Ks::CloudService::CloudFile& item) {
    // The values come from the record of the store rather than from the arguments, which may have
    // named no project. The links are updated last, when the new place is complete.
    document->lineageId(Ks::ToIString(item.lineageUrn));
    document->lineageUrl(L"");
    document->url(Ks::ToIString(item.versionUrn));
    document->parentFolderUrn(Ks::ToIString(item.parentFolderUrn));
    document->projectId(Ks::ToIString(item.projectId));
    document->isCloud(true);
    DocumentUtils::updateLinks(document);
}

/// A recovered design that its project has lost becomes the same item again, since other designs refer to it.
static void keepIdentity(const Ks::Document& recovered, Ks::JSONNode& arguments) {
    // Does nothing if the design has no lineage, or if the service or the local store still has an
    // item with it, since two items can't share one. Otherwise the lineage goes into the arguments
    // for createItem, so that references from other designs lead to the new item.
    const Ks::HString lineage = Ks::ToHString(recovered.lineageId());
    if (lineage.empty() || Ks::LocalService::get()->item(lineage) || CloudFileStore::get()->fileById(lineage))
        return;
    arguments["lineage"] = lineage;
    Ks::CloudService::noteMoved(recovered, arguments);
    if (const Ks::HString standard = Ks::CloudService::convertsAgain(recovered); !standard.empty())
        arguments["converts"] = standard;
}

// document is both input and output: an open one moves to the new item, and null is replaced by a
// newly created one. The checks of sign-in and types come before createItem, so that a refusal
// leaves no reserved item behind.
bool CyclonNewItemCmd::createPLMDocument(CommandContext& context, std::filesystem::path& localPath,
                                         Ks::Document*& document, std::shared_ptr<Ks::NWReqInfo> requestInfo,
                                         Ks::Status& status) {
    auto* store = CloudFileStore::get();
    if (!store->isSignedIn()) {
        fail(status, "CyclonNotAuthenticated", "No valid login session, try logging in again.");
        return false;
    }
    Ks::HString assetTypeId = Ks::ToHString(context.argumentAsString(Args::assetType()));
    if (assetTypeId.empty())
        assetTypeId = Ks::veltraAssetType;
    const Ks::AssetType* assetType = Ks::AssetSDK::assetType(assetTypeId);
    // A document type in the arguments wins over the default of the asset type. Both types have to
    // be known before anything is reserved.
    Ks::HString documentType = Ks::ToHString(context.argumentAsString(Args::docType()));
    if (documentType.empty() && assetType)
        documentType = assetType->defaultDocType();
    if (!assetType || !Ks::DocumentMgr::get()->documentType(documentType)) {
        fail(status, "UnknownKindOfDesign", "Designs of this kind can't be saved in a project.");
        return false;
    }

    Ks::IString itemName = context.argumentAsString(Args::itemName());
    if (itemName.empty())
        itemName = L"Untitled";
    const Ks::IString parentFolder = context.argumentAsString(Args::parentFolder());
    Ks::HString projectId = Ks::ToHString(context.argumentAsString(Args::projectId()));
    // Chooses a project if a script has left out both the project and the folder.
    if (projectId.empty() && parentFolder.empty())
        projectId = Ks::CloudBrowser::projectForNewFiles();
    Ks::JSONNode arguments = itemArguments(context);
    // A copy is left out, because it has to become an item of its own and must not take over the
    // lineage.
    if (document && document->isRecoveredFile() && !isSet(context, Args::isSaveAs()))
        keepIdentity(*document, arguments);
    localPath = store->createItem(documentType, itemName, Ks::ToHString(parentFolder), projectId, arguments,
                                  requestInfo, status);
    // The record decides whether the item exists. If it is missing although the store reported no
    // error, an error is added so that the caller doesn't fail without a reason.
    const auto record = localPath.empty() ? nullptr : store->fileByPath(localPath);
    if (!record) {
        if (status.isOk())
            fail(status, "ItemNotCreated", "The item could not be created in the project.");
        return false;
    }
    // Taken from the record, so it is the project that the item really went to, even if the
    // arguments named only a folder.
    Ks::CloudBrowser::rememberProjectForNewFiles(record->projectId);

    if (!document) {
        document = NewDocumentCmd::NewFile(Ks::ToIString(localPath), record->name, status, assetTypeId);
        if (!document) {
            // Gives the reserved item back, since no document will ever be saved to it.
            store->removeFromCache(record->lineageUrn);
            return false;
        }
    } else {
        // Has to come before becomeCopy, which gives a design without a pending number the next
        // free one. A number that is already pending is left alone.
        if (document->newRootPartNumber().empty() &&
            Ks::CloudService::keepsPartNumber(*document, Ks::toPath(context.argumentAsString(formerFile))))
            document->newRootPartNumber(Ks::PartNumbers::of(*document));
        if (isSet(context, Args::isSaveAs()))
            becomeCopy(document, Ks::ToIString(localPath), context.argumentAsString(formerFile));
        // The old path goes before the rename and the new one is set after it, so the document
        // isn't tied to its former file under the new name.
        document->clearPath();
        Ks::StepOrder::keepState(*document, [&] { document->documentName(record->name); });
        document->path(Ks::ToIString(localPath));
    }
    takePlaceOf(document, *record);
    if (!parentFolder.empty())
        DocumentUtils::createTempSidePanelItem(document->path(), parentFolder, record->name);
    return true;
}

// Runs the save command on the document, which by now has the name, path and identifier of the new
// item. Returns false without a file on disk, and the caller then removes the item.
bool CyclonNewItemCmd::savePLMItem(const std::filesystem::path& localPath, Ks::Document* document,
                                   Ks::Status& status, std::shared_ptr<Ks::NWReqInfo> requestInfo,
                                   CommandContext& context) {
    const auto record = CloudFileStore::get()->fileByPath(localPath);
    if (!record)
        return false;

    CommandContext save(CommandContext::programCode, SessionMgr::assetSession(document->activeAsset()));
    passOn(context, save,
           {"ConfigSaveState", CommandContext::waitContentArgumentName(), "UseDefaultCmdMgr",
            Args::closingNewDocument(), Args::parentFolder(), Args::isMilestoneChecked(),
            Args::milestoneName(), Args::isMilestoneDefaultNameUsed(), Args::description()});
    identify(save, document, requestInfo);
    save.addArgument(Args::itemName(), record->name);
    // The label is the document's description, which takeRefusedSaves may have filled from the
    // last refused save. An empty one is replaced by the default.
    save.addArgument(Args::labelArgument(), document->description().empty()
                                                ? Ks::Document::defaultDescription()
                                                : document->description());
    if (isSet(context, Args::isSaveAs()) && Ks::DocumentSaveAsMgr::get()->currentCmdCopyDrawings())
        save.addArgument(Args::copyDrawings(), 1);
    save.runAPIMode(context.runAPIMode());
    const Ks::Status saved = run(CyclonSaveCmdDef::info()->key(), save);
    // A save can end without an error and still write nothing, so the document is asked as well
    // whether it is on disk.
    if (saved.isError() || !document->isOnDisk()) {
        status += saved;
        if (status.isOk())
            fail(status, "NothingSaved", "The design was not saved.");
        // If the save ended without an error, nothing more needs to be shown, so the added
        // NothingSaved counts as reported. An error of the save command keeps its own mark.
        status.reported(saved.reported() || saved.isOk());
        return false;
    }

    // Comes after the check, so that only designs that were really saved appear among the recent
    // ones.
    RecentDocumentMgr::get()->add(documentIdText(document), Ks::ToIString(localPath), record->displayName(),
                                  true);
    return true;
}

namespace {

class NewItemTextCommand : public TranscriptedCommandTextCommand {
public:
    NewItemTextCommand()
        : TranscriptedCommandTextCommand(
              "Dashboard", "NewItemCmd",
              "New dashboard item.\nUsage: Dashboard.NewItem <ItemName> <WorkspaceId> "
              "<LinkedItemId> <LinkedWorkspaceId> <AssetType>",
              "%s", CyclonNewItemCmdDef::info()->key()) {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        // The order has to match the usage text, since parameters are assigned by position. Two
        // parameters set the item name and the workspace; missing ones are left out and surplus
        // ones ignored.
        const Ks::UniqueString* const names[] = {Args::itemName(), Args::workspaceId(), Args::linkedItemId(),
                                                 Args::linkedItemWorkspaceId(), Args::assetType()};
        // With the flag "o" the positions are not read as these arguments at all.
        if (!parameters.hasFlag("o")) {
            for (int i = 0; i < std::min(parameters.parameters(), int(std::size(names))); ++i)
                context.addArgument(names[i], parameters[i]);
        }
        return {};
    }
};
const NewItemTextCommand newItemText;

}  // namespace
}  // namespace Ku::Commands
