/*
 * Shows the version history of a design in a modal web page and supplies that page with data about
 * one version. A command reads the version's URN from its arguments and hands it to a single
 * manager, which creates the controller on first use, stores the URN in it and then opens the
 * window. The page gets its data through onGetInputData and sends the user's choice back as
 * openHistoryCommit, which runs openCommit. The stored URN is the state that these steps share, so
 * it has to be set before the window opens.
 */
#include "UI/Commands/Collaboration/Versions/HistoryWebController.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku {

namespace History = Commands::HistoryControllerUtility;
namespace Actions = Ks::CloudBrowser::Actions;
using Ks::CloudBrowser::Browser;

HistoryWebController::HistoryWebController() : HistoryPage("HistoryWebControllerIdentifier") {
    // Hides the page and shows the busy state until openHistoryCommit arrives, whose handler
    // begins by ending that state.
    on("openHistoryCommitStart", [this] {
        setWebBrowserVisible(false);
        showBusy(true);
    });
    on("openHistoryCommit", this, &HistoryWebController::openCommit);
}

// Keeps the exact version for the page data but attaches by lineage, so two versions of one design
// attach to the same lineage.
void HistoryWebController::versionUrn(const Ks::HString& urn) {
    versionUrn_ = urn;
    attach(Ks::Store::lineageOfVersion(urn));
}

void HistoryWebController::showModalDialog() {
    if (showDialog(false) && viewer_)
        viewer_->showModal(true);
}

// Empty while the window is hidden, because versionUrn_ keeps its last value after closing.
Ks::HString HistoryWebController::shownLineage() const {
    return isDialogVisible() ? Ks::Store::lineageOfVersion(versionUrn_) : Ks::HString();
}

QTCDEWebViewer* HistoryWebController::createWebViewer() {
    auto* const viewer =
        QTCDEWebViewer::createViewer(this, Commands::localizedString("ChangeCDETitleHistory", "HISTORY"));
    viewer->setCDEDialogSize(500, 650);
    viewer->setMinCDEDialogSize(450, 550);
    viewer->showScrollBar(true);
    viewer->createDialog();
    return viewer;
}

// Each hub gets the common data, but the members below are added for opted-in hubs alone.
void HistoryWebController::onGetInputData(const Ks::JSONNode& json) {
    addCommonInputData(json, versionUrn_);
    if (!Ks::Utility::isBrightwaterOptInEnabledHub())
        return;
    const Ks::IString url = Ks::ToIString(versionUrn_);
    const Ks::Document* const active = ActiveAssetUtils::getActiveDocument();
    // The version counts as being edited if the active document has exactly its URL and is
    // writable. The row key is then empty; otherwise it is the time that belongs to this version.
    const bool isEdited = active && active->url() == url && !active->isReadOnly();
    json["inUseRowKey"] = isEdited ? Ks::HString() : History::getMaterializedTime(versionUrn_);
    json["enableFooter"] = false;

    // The file may have been deleted. This is no error here, since the page tells the user.
    const auto file = Browser::get()->getCachedFileById(Ks::Store::lineageOfVersion(versionUrn_));
    // A deleted file gives a null pointer here. Then mayWrite is false, the name is "Document",
    // the type is "v3d" and the permission falls through both tests to "View".
    const bool mayWrite = file && file->permission(Actions::WRITE_ACTION);
    json["documentName"] = file ? file->name() : "Document";
    json["fileType"] = file ? file->extension() : "v3d";
    json["userPermissionType"] = mayWrite                                         ? "Edit"
                                 : file && file->permission(Actions::READ_ACTION) ? "Read"
                                                                                  : "View";
    // Also guards the code below: past this line mayWrite is true, so file isn't null and
    // file->subType() can be called.
    if (!mayWrite)
        return addVersionState(json, false, {});
    // This is a local list of pointers, so erasing entries below closes no document.
    auto open = Ks::DocumentMgr::get()->documentsByUrl(url);
    // Skips copies of the newest version that were opened only as a part of an earlier version of another
    // design.
    std::erase_if(open, [](const Ks::Document* one) {
        return Ks::EarlierVersions::isBesideWorkingCopy(Ks::toPath(one->path())) &&
               !Ks::EarlierVersions::isEarlierVersion(*one);
    });
    // With no copy left this is null, and hasChanges and getCurrentVersionState are called with
    // null.
    Ks::Document* const document = open.empty() ? nullptr : open.front();
    const bool isDirty = hasChanges(document);
    addVersionState(json, isDirty,
                    History::getCurrentVersionState(document, false, isDirty, file->subType()));
}

// Ends the busy state before anything else, so that it is gone on each way out, including a
// refusal.
Ks::HString HistoryWebController::openCommit(const Ks::JSONNode& arguments) {
    showBusy(false);
    if (const auto refusal = refusalOf(arguments))
        return *refusal;
    const HistoryCommit commit = HistoryCommit::from(arguments, "fileUri");
    // Without a URN there is nothing to open. The running command is cancelled first, then the
    // alert names the entry by its time stamp and kind of change.
    if (commit.urn.empty()) {
        CommandDefinitionMgr::get()->executeCancelCommand();
        History::showCouldNotOpenAlert(commit.timeStamp, arguments["changeType"].asHString());
    } else {
        setWebBrowserVisible(false);
        // A missing "openVersion" counts as true, so a page has to send false explicitly to get
        // the other behaviour.
        commit.open(arguments["extUrn"].asIString(),
                    !arguments.exists("openVersion") || arguments["openVersion"].asBool());
    }
    return "{}";
}

CDEHistoryMgr* CDEHistoryMgr::get() {
    static CDEHistoryMgr manager;
    return &manager;
}

CDEHistoryMgr::CDEHistoryMgr() {
    // Other commands hide the page when they start. The page runs these itself, so it stays visible.
    for (const wchar_t* id :
         {L"DashboardCreateMilestoneCommand", L"DashboardUpdateMilestoneCommand", L"CreateVersionCommand"})
        addCommandToSkipHiding(id);
}

// The cast relies on the controller being the one created here. Setting a controller of another
// type elsewhere would break it.
HistoryWebController& CDEHistoryMgr::controller() {
    if (!getCDEWebController())
        setController(std::make_unique<HistoryWebController>());
    return static_cast<HistoryWebController&>(*getCDEWebController());
}

bool CDEHistoryMgr::showDialog(const Ks::HString& versionUrn) {
    controller().versionUrn(versionUrn);
    controller().showModalDialog();
    return true;
}

namespace Commands {
namespace {

/// Shows the history of a design. The argument "datasets" is a JSON array of files, [{"id", "versionUrn"}],
/// of which only the first is used. Without it, the path argument is the URN of a version.
class HistoryCmd : public Command {
public:
    using Command::Command;

private:
    void onExecute(Ks::Status& status) override {
        const Ks::HString versionUrn = getInputData();
        // Reached with an empty path argument, and also if "datasets" isn't an array or has no
        // entries.
        if (versionUrn.empty())
            return status.addError(L"Fail to get selected design for history command!");
        CDEHistoryMgr::get()->showDialog(versionUrn);
    }

    // While recording, the chosen version is written to the path argument and "datasets" is kept
    // out of the transcript. For example, [{"id": "a", "versionUrn": "b"}] is recorded as the path
    // "b", and a replay reads "b" back through the first branch.
    Ks::HString getInputData() {
        CommandContext& context = commandContext();
        if (Ks::TranscriptMgr::get()->replaying() || !context.hasArgument("datasets"))
            return Ks::ToHString(context.argumentAsString(CommandContext::pathArgumentName()));
        const Ks::JSONNode selection(Ks::ToHString(context.argumentAsString("datasets")));
        if (!selection.isArray() || selection.size() == 0)
            return {};
        // Serves the analytics report alone. It stays empty if the version came from the path
        // argument.
        designId_ = selection[0]["id"].asHString();
        if (Ks::TranscriptMgr::get()->recording()) {
            context.addArgument(CommandContext::pathArgumentName(), selection[0]["versionUrn"].asIString());
            context.argumentTranscriptSupport("datasets", false);
        }
        return selection[0]["versionUrn"].asHString();
    }

    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason) override {
        report.addAttribute(L"HistoryType", HistoryPage::historyType());
        // Asking for the error creates the controller if the command ended before it showed the
        // window.
        if (const Ks::IString error = CDEHistoryMgr::get()->getHistoryError(); !error.empty())
            report.addAttribute(L"Error", error);
        if (const auto file = Browser::get()->getCachedFileById(designId_)) {
            report.addAttribute(L"FileType", Ks::ToIString(file->extension()));
            report.addAttribute(L"FileSubType", Ks::ToIString(file->subType()));
        }
    }

    Ks::HString designId_;
};

class HistoryCmdDef : public CommandDefinition {
public:
    HistoryCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::BaseGroup);
        joinCommandGroup(CommandGroup::DebugGroup);
    }
    static Info* info() {
        // Built on the first call, so it is ready when the constructor passes it to the base
        // class.
        static Info info{L"HistoryCommand", localizedString("HistoryCommand", "Show History"),
                         Resources::Save()};
        return &info;
    }

private:
    // Keeps the command out of the interface. It can still be run by its id, as the text command
    // below does.
    bool onIsVisible(const CommandContext*) const override { return false; }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<HistoryCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(HistoryCmdDef);

class TextCmdKuCommandsHistoryCmd : public KuCommandsTextCommand {
public:
    TextCmdKuCommandsHistoryCmd()
        : KuCommandsTextCommand("HistoryCmd", "Show History", L"HistoryCommand", "[version]", addVersion) {}

private:
    static void addVersion(const Ks::TextCommandParameters& parameters, CommandContext& context) {
        // With the flag "o" the first parameter isn't taken as the version.
        if (parameters.parameters() > 0 && !parameters.hasFlag("o"))
            context.addArgument(CommandContext::pathArgumentName(), parameters[0]);
    }

    /// Waits until the page that this hub uses has loaded its data.
    Ks::TextCommandResult makeResult(const Ks::Status& status) const override {
        // A failed command returns at once, since waiting for page data makes sense only after a
        // success.
        if (status.isError())
            return Ks::TextCommandResult(status);
        return Ks::TextCommandMgr::get()->executeCommandWithoutOutput(
            L"cde.WaitDataLoadFinish " + HistoryPage::currentDefinition()->cdeId());
    }
};
const TextCmdKuCommandsHistoryCmd historyText;

}  // namespace
}  // namespace Commands
}  // namespace Ku
