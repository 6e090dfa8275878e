#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"
#include "UI/Commands/Documents/Open/AttachmentOpening.h"
#include "UI/Commands/Documents/Open/OpenAttachmentEvents.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/StepLog.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <deque>

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;
using Ks::CloudService::CloudFileStore;
using TranscriptObject = Ks::CloudBrowser::Transcript::Object;

KU_ADDIN_MEMBER(CyclonOpenAttachmentCmdDef);

OpenAttachmentEventSource* OpenAttachmentEventSource::get() {
    static OpenAttachmentEventSource source;
    return &source;
}

#define ARGUMENT_NAME(function, text)                                       \
    const Ks::UniqueString* CyclonOpenAttachmentCmdDef::function() {        \
        static const auto* const name = Ks::UniqueString::find(text, true); \
        return name;                                                        \
    }
ARGUMENT_NAME(fileUri, "fileUri")
ARGUMENT_NAME(loadOffline, "loadOffline")
ARGUMENT_NAME(composition, "composition")
ARGUMENT_NAME(getFilePathfromCache, "getFilePathfromCache")
#undef ARGUMENT_NAME

namespace {

const Ks::UniqueString* argumentName(const char* name) {
    return Ks::UniqueString::find(name);
}

/// Records the names of the file and its folders, since a replay may take place where the ids are different.
void record(CommandContext& context, const Ks::IString& path) {
    if (!Ks::TranscriptMgr::get()->recording())
        return;
    const Ks::IString names = TranscriptObject::toPath(path);
    context.addArgument(CommandContext::pathArgumentName(), names.empty() ? path : names);
    for (const char* name : {"fileUri", "extUrn", "versionedFileAndLineage"})
        context.argumentTranscriptSupport(argumentName(name), false);
}

}  // namespace

CyclonOpenAttachmentCmdDef::CyclonOpenAttachmentCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
}

Info* CyclonOpenAttachmentCmdDef::info() {
    static Info info{L"CyclonOpenAttachmentCommand", localizedString("CyclonOpenAttachmentCommand", "Open"),
                     Resources::CloudOpen()};
    return &info;
}

bool CyclonOpenAttachmentCmdDef::canAddToContextMenu() const {
    const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
    const auto* const instance = Ks::Comp::selectedComponent(selection);
    const auto* target = instance && instance->isXDocumentRef() ? instance->targetComponent() : nullptr;
    // Not offered for a file of another CAD system, which is no design, and for a component that was created
    // in place, which has no file until it is saved.
    if (!target || instance->linkInfo()->nonVeltraCADFile() || !target->asset()->document()->isOnDisk() ||
        Ks::DesignStates::get()->of(*instance).isMissing())
        return false;
    OpenAttachmentAllowEvent event(*target->asset()->document());
    OpenAttachmentEventSource::get()->fireOpenAttachmentAllowEvent(event);
    if (!event.allow())
        return false;
    // Not offered for a component that is being edited in place, since it is already open for editing.
    const auto* const session = SessionMgr::get(-1, true)->activeAssetSession();
    const Ks::Document* const document = session && session->asset() ? session->asset()->document() : nullptr;
    return !document || !Ks::EIPMgr::get()->isEdited(document, selection->paths().front());
}

std::unique_ptr<CommandBase> CyclonOpenAttachmentCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<CyclonOpenAttachmentCmd>(this, context);
}

void CyclonOpenAttachmentCmdDef::openAttachmentForSpecialJob(Ks::JobManager::Job* job) {
    Ks::JSONNode json("{}");
    if (job)
        job->toJSON(json);
    const Ks::IString uri = json["fileUri"].asIString(),
                      lineage = json["versionedFileAndLineage"].asIString();
    const Ks::JSONRef isNew = json["newDesignFromLocalWithCloud"];
    if (!(isNew.asBool() || isNew.asInt() == 1) || uri.empty() || lineage.empty() ||
        json["customPostCompleteStatus"].asHString() == "opened")
        return;
    job->setCustomPostCompleteStatus("opened");
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(fileUri(), uri);
    context.addArgument(argumentName("versionedFileAndLineage"), lineage);
    context.addArgument(argumentName("newDesignFromLocalWithCloud"), L"true");
    Ks::Analytics::trackEvent(Ks::Analytics::Report(L"JobStatusOpenFileButton"));
    // After an error the job counts as not opened, so that the user can try again.
    if (CommandMgr::getActiveCommandManager(-1)->executeCommand(info()->key(), context).isError())
        job->setCustomPostCompleteStatus({});
}

void CyclonOpenAttachmentCmd::onBegin() {
    CommandContext& context = commandContext();
    if (!context.hasArgument(argumentName("CancelOpenAttachmentCmd")))
        return Command::onBegin();
    const Ks::IString path = context.argumentAsString(CommandContext::pathArgumentName());
    record(context, path.empty() ? context.argumentAsString(CyclonOpenAttachmentCmdDef::fileUri()) : path);
    // The caller may have marked the item as being opened. The destructor of this object resets that.
    const CleanupCloudBrowserUtil busy(Ks::ToHString(context.argumentAsString(argumentName("extUrn"))));
    cancelAndEndCommand();
}

namespace {

/// Lets the user open several designs quickly: while one is being opened, the others wait. So their tabs get
/// the order of his clicks, and the last one is in front.
class Turn {
public:
    /// Returns false when the design has to wait. It is opened later. Scripts don't wait, since they use the
    /// design at once, and neither does the design of the selected component, which may change until then.
    bool begin(const CommandContext& context) {
        if (current_.expired()) {
            current_ = own_ = std::make_shared<int>();
            return true;
        }
        const bool isScript = context.runAPIMode() || Ks::TextCommandMgr::get()->runningTextCmds();
        const bool waits = !isScript && context.hasArgument(CyclonOpenAttachmentCmdDef::fileUri());
        if (waits)
            waiting_.push_back(context);
        return !waits;
    }
    ~Turn() {
        if (own_ && !CloudFileStore::get()->isSignedIn())
            waiting_.clear();
        if (!own_ || waiting_.empty())
            return;
        Ks::Application::get()->tasks()->add([turn = own_]() mutable {
            turn.reset();
            const CommandContext next = waiting_.front();
            waiting_.pop_front();
            CommandDefinitionMgr::get()->executeCommand(CyclonOpenAttachmentCmdDef::info()->key(), next);
        });
    }

private:
    std::shared_ptr<int> own_;
    static inline std::weak_ptr<int> current_;
    static inline std::deque<CommandContext> waiting_;
};

}  // namespace

void CyclonOpenAttachmentCmd::onExecute(Ks::Status& status) {
    Turn turn;
    if (!turn.begin(commandContext()))
        return;
    const StepLog log("Selworth :: Open Documents Workflow - Start",
                      "Selworth :: Open Documents Workflow - End");
    CommandContext& context = commandContext();
    const auto* documents = Ks::DocumentMgr::get();
    if (Ks::Services::ApplicationEditionService::get()->defaultDocument() && documents->documents() == 1 &&
        documents->document(0)->findAsset(Ks::veltraAssetType))
        defaultDocument_ = documents->document(0);

    const Ks::IString item = context.argumentAsString(argumentName("extUrn"));
    const Ks::IString fileUri = context.argumentAsString(CyclonOpenAttachmentCmdDef::fileUri());
    Ks::IString path = context.argumentAsString(CommandContext::pathArgumentName());
    if (path.empty())
        path = fileUri;
    TranscriptObject::getValueFromJobPath(Ks::ToHString(path), "fileUri", path);
    bool offline = context.hasArgument(CyclonOpenAttachmentCmdDef::loadOffline()) ||
                   !Ks::OfflineFileCache::get()->isOnline();
    Ks::JSONNode arguments("{}");
    if (path.empty() && item.empty()) {
        if (!openFromSelection(path, offline))
            return status.addError(localizedString(
                "OpenNothing", "Nothing is selected that can be opened. Select a component with a design."));
    } else {
        for (const auto& [name, value] : context.argumentMap()) {
            Ks::IString text = context.argumentAsString(name);
            TranscriptObject::getValueFromJobPath(Ks::ToHString(text), name->name(), text);
            arguments[name->name()] = text;
        }
    }
    if (!item.empty() && !path.starts_with(L"urn:"))
        path = item;
    record(context, path);

    OpenAttachmentPreOpenEvent event(context, arguments["openVersion"].asHString() == "true", path);
    OpenAttachmentEventSource::get()->fireOpenAttachmentPreOpenEvent(event);
    if (event.status().isError())
        return refuse(path, event.status(), status);
    announceTime(item, fileUri);

    if (event.readOnly())
        arguments["readOnly"] = "true";
    int visible = 1;
    context.argument(argumentName("bIsVisible"), CommandContext::intType, visible);
    const CleanupCloudBrowserUtil busy(Ks::ToHString(item.empty() ? event.pathOrUrl() : item));
    opened_ = openAttachment(event.pathOrUrl(), arguments, status, offline, visible != 0, &context);
    if (opened_ && arguments["composition"].asHString() == "latest")
        status += Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface()->executeBUComputeOnOAL(
            opened_->activeAsset());
    // Only stored for callers that read the result, since it keeps the design in memory after it was closed.
    if (opened_ && (context.runAPIMode() || context.hasArgument(argumentName("IsPullDerive"))))
        commandDefinition()->cacheCommandResult(opened_.get());
    commandDefinition()->cacheCommandStatus(status);
}

/// Tells other modules the time of the version that will be opened, or "NOW" if that is the newest one or its
/// time isn't known.
void CyclonOpenAttachmentCmd::announceTime(const Ks::IString& item, const Ks::IString& fileUri) {
    const Ks::HString uris[] = {Ks::ToHString(item), Ks::ToHString(fileUri)};
    Ks::HString version, lineage;
    for (const Ks::HString& uri : uris) {
        if (version.empty() && Ks::LinkUtility::isVersionURI(uri))
            version = uri;
        if (lineage.empty() && Ks::LinkUtility::isLineageURI(uri))
            lineage = uri;
    }
    if (lineage.empty())
        lineage = Ks::LinkUtility::versionURItoLineageURI(version);
    if (lineage.empty())
        return;
    CommandContext& context = commandContext();
    const auto text = [&context](const char* name) { return Ks::ToHString(context.argumentAsString(name)); };
    Ks::HString time = text("timestamp");
    if (context.runAPIMode() && !version.empty() && time.empty() && Ks::Utility::openAsLatestEnabled()) {
        // The caller has named only the version. Its time is added to the arguments, since an earlier version
        // is shown with all designs that it refers to as they were at that time.
        const auto file = Browser::get()->getFileById(lineage);
        const auto wanted =
            file && file->tipVersionUrn() != version ? file->versions().find(version) : nullptr;
        if (wanted) {
            time = timeOf(*wanted);
            context.addArgument("timestamp", Ks::ToIString(time));
        }
    }
    Ks::DocumentOpenAtTimeEvent event(lineage, version, time.empty() ? "NOW" : time, text("historyChangeId"),
                                      Ks::Event::plain);
    Ks::DocumentEventSource::get()->fireOpenDocumentAtTime(event);
}

void CyclonOpenAttachmentCmd::refuse(const Ks::IString& path, const Ks::Status& reasons,
                                     Ks::Status& status) const {
    status += reasons;
    const Ks::HString url = Ks::ToHString(path);
    Ks::DocumentOpenFailedEvent event(
        Ks::ToHString(commandContext().argumentAsString(argumentName("parentUrn"))),
        Ks::Store::lineageOf(url), url, false, status, "");
    Ks::DocumentEventSource::get()->fireDocumentOpenFailed(event);
}

bool CyclonOpenAttachmentCmd::openFromSelection(Ks::IString& path, bool& loadOffline) {
    AssetSession* session = assetSession();
    const auto* instance =
        session ? Ks::Comp::selectedComponent(session->selectionManager()->selectionSet()) : nullptr;
    const auto link = instance ? instance->linkInfo() : nullptr;
    if (!link)
        return false;
    const Ks::IString file = link->resolvedToPath();
    const bool isCloud = !link->lineageUrn().empty();
    // The list of recent designs needs this argument.
    if (isCloud)
        commandContext().addArgument(CyclonOpenAttachmentCmdDef::fileUri(), link->lineageUrn());
    if (!isCloud || Ks::OfflineFileCache::get()->isOffline()) {
        const auto newest =
            isCloud ? CloudFileStore::get()->fileById(Ks::ToHString(link->lineageUrn())) : nullptr;
        path = newest ? Ks::ToIString(newest->localPath) : file;
        loadOffline = true;
        return !path.empty();
    }
    path = link->lineageUrn();
    // If the component shows an older version with unsaved changes, that version is opened. So the user isn't
    // warned that the latest one will be opened.
    Ks::Document* const shown = link->toDocument();
    const bool opensOlder =
        shown && Ks::EarlierVersions::isOutdated(*shown) && !Ks::UnsavedWork(shown).changed.empty();
    if (Ks::LinkUtility::isSourceDocDirectlyOOD(link) && !opensOlder) {
        Ks::Status warning;
        warning.addWarning(worded("NotLastestVersion",
                                  "Referred component is not latest. Command will open the latest version",
                                  "Referred component is not latest. Command will open the latest change"));
        AlertMessage::pushAlert(session, warning);
    }
    return true;
}

void CyclonOpenAttachmentCmd::onEnd(ETerminationReason reason) {
    DataPanel::showWaitCursor(false, L"OpenCmdEnd");
    Command::onEnd(reason);
    Ks::Document* document = defaultDocument_.get();
    if (!opened_ || !document || document == opened_.get() || document->isDirty() || document->isOnDisk() ||
        document->isCloud() || commandContext().hasArgument(argumentName("IsPullDerive")))
        return;
    // Closes the empty design that the program has started with, since it isn't needed any more.
    Ks::Application::get()->tasks()->add(
        [unused = defaultDocument_] {
            DocumentSession* session =
                unused && !unused->isDirty() ? SessionMgr::documentSession(unused.get()) : nullptr;
            if (!session)
                return;
            CommandContext context = CommandContext::activeContext(CommandContext::programCode);
            context.addArgument(CommandContext::documentSessionArgumentName(), session);
            context.executionBehavior(CommandTranscript::unrecorded);
            CommandMgr::getActiveCommandManager(-1)->executeCommand(L"CloseDocumentCommand", context);
        },
        "Ks::CloseDefaultDocTask");
}

void CyclonOpenAttachmentCmd::onPrepareAnalyticsReport(Ks::Analytics::Report& report,
                                                       ETerminationReason reason) {
    Command::onPrepareAnalyticsReport(report, reason);
    report.addAttribute(L"Invoked via DesktopAPI", std::int64_t(commandContext().runAPIMode()));
    report.resetDocIDs();
    if (reason != completed || !opened_)
        return;
    const int references = opened_->linkMgr()->numLinks();
    report.misc = references
                      ? L"Distributed Document Open with " + std::to_wstring(references) + L" references"
                      : L"Monolithic Document Open";
    report.docIDs.push_back(Ks::ToHString(opened_->lineageId()));
}

namespace {

/// Dashboard.OpenAttachmentCmd <filename> [offline]: opens a path, a version or a lineage. With a second
/// parameter, the copy on this computer is opened.
class OpenTextCommand : public TranscriptedCommandTextCommand {
public:
    OpenTextCommand()
        : TranscriptedCommandTextCommand(
              "Dashboard", "OpenAttachmentCmd",
              "Open dashboard file.\nUsage: Dashboard.OpenAttachmentCmd <filename>",
              "Dashboard.OpenAttachmentCmd [filename] [offline]", CyclonOpenAttachmentCmdDef::info()->key()) {
    }

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        if (parameters.hasFlag("o") || parameters.parameters() == 0)
            return {};
        const Ks::IString& path = parameters[0];
        std::error_code ignored;
        TranscriptObject item;
        Ks::Status status;
        if (!TranscriptObject::isUri(path) && !std::filesystem::exists(Ks::FileUtil::fullPath(path), ignored))
            status = item.toObject(Ks::ToHString(path), item.id, item.type);
        context.addArgument(CommandContext::pathArgumentName(), path);
        if (parameters.parameters() > 1)
            context.addArgument(CyclonOpenAttachmentCmdDef::loadOffline(), parameters[1]);
        return status;
    }
};
const OpenTextCommand openText;

}  // namespace
}  // namespace Ku::Commands
