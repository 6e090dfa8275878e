#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/CopyMove.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Session/CircuitBreakers.h"
#include "Platform/Data/Session/DependentServices.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/Documents/Copy/CopyPrompts.h"
#include "UI/Commands/Documents/Copy/QTCopyDocumentDialog.h"
#include "UI/Commands/Documents/Copy/QTDrawingListDialog.h"
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QPushButton>

/// Commands that copy and move the items selected in the data panel or on the home tab. Pages pass the items
/// in the argument "datasets": [{"id", "versionUrn", "mimeType", "isFolder"}]. Only the id is required.
namespace Ku::Commands {

namespace {

using namespace Ks::CloudBrowser;
namespace Switches = Ks::Utility;

AggregatorUIHelperInterface& helper() {
    return *Aggregator::get()->getUIHelperInterface();
}

Ks::HString argument(const CommandContext& context, const char* name) {
    return Ks::ToHString(context.argumentAsString(Ks::UniqueString::find(name, true)));
}

/// The folder that a script has chosen for its next copy.
std::shared_ptr<Folder> recordedDestination;

const Ks::TextCommandFunction copyTo{
    "Transcripting", "CopyTo", "<CBNP:1:F=Project/Folder> Choose the folder of the next copy.", "%s",
    [](const Ks::TextCommandParameters& parameters) {
        Transcript::Object place;
        const Ks::Status status = place.toObject(Ks::ToHString(parameters[0]), place.id, place.type);
        recordedDestination.reset();
        if (status.isOk())
            Browser::get()->getFolderById(place.id, recordedDestination);
        return Ks::TextCommandResult(status);
    }};

/// Returns the script line that repeats the user's choice in a dialog. `design` is the path of the version.
Ks::IString answerLine(const Ks::IString& design, const wchar_t* button, bool drawings = false,
                       bool components = false) {
    return L"Test.CopyUI " + Ks::Strings::quote(design) + (drawings ? L" /includeDrawings" : L"") +
           (components ? L" /includeExternalComponents" : L"") + L" /" + button;
}

bool areCopyDependentServicesDown() {
    if (Switches::cwdDependentServicesCheckDisabled())
        return false;
    for (const Ks::HString service : {"veltradm", "wip-dm", "smeltarag"}) {
        if (Ks::PIM::ServiceHealthStatusMgr::get()->getServiceHealthStatus(service) !=
            Ks::PIM::ServiceHealthStatusMgr::good) {
            appLog(Ks::LogType::detail,
                   "[CWDr] " + service + " is down or degraded, copy with related data blocked");
            return true;
        }
    }
    return false;
}

/// The items are arguments, which only pages and scripts give.
Ks::IString nothingSelected() {
    return localizedString("CopyMoveNothing", "The argument \"datasets\" names no items.");
}

/// One run of the copy command: it finds out which dialogs the selection needs, and shows them.
class Copy {
public:
    explicit Copy(const CommandContext& context) : context_(context), items_(argument(context, "datasets")) {}

    void run(Ks::Status& status) {
        if (argument(context_, "historicCopy") == "true" && !Switches::historicVersionCopyEnabled())
            return status.addError(
                localizedString("CopyNoEarlierVersion", "Earlier versions can't be copied here."));
        if (!items_.isArray() || items_.size() == 0)
            return status.addError(nothingSelected());
        if (!awaitUploads() || !awaitDrawings())
            return cancelCopy(items_);
        if (!completeItems())
            return status.addError(
                localizedString("CopyItemClosed",
                                "Nothing was copied, because an item was deleted, or you may "
                                "no longer open it."));
        if (processFolderSelection())
            return;
        file_ = Browser::get()->getFileById(items_[0]["id"].asHString());
        if (!file_)
            return;
        version_ = items_[0]["versionUrn"].asHString();
        describeDesign();
        const bool isOneDesign = items_.size() == 1 && Ks::CloudFileUtility::isDesignFile(file_->mimeType());
        bool goesOn = true;
        if (file_->isSample() && Switches::isDesignCopyFromSampleProjectEnabled())
            goesOn = askAboutSample();
        else if (isOneDesign && Switches::CopyWithExternalComponentsEnabled() &&
                 !Switches::selworthCopyDrawingsEnabled())
            return showCopyDialog();
        else if (isOneDesign && Switches::copyWithDrawingsEnabled() && !isConfigured() &&
                 !isCopyBlocked(items_[0]))
            goesOn = askAboutDrawings();
        if (!goesOn)
            return cancelCopy(items_);
        // Nothing can be copied to the folder of a sample, so the picker doesn't start there.
        showPicker(argument(context_, "source") == "AppHome" && !file_->isSample() ? file_->parentFolderUrn()
                                                                                   : Ks::HString());
    }

private:
    bool isConfigured() const { return file_->subType() == Ks::CloudFileUtility::ConfiguredDesignSubType; }
    bool isHistoric() const { return version_ != file_->tipVersionUrn(); }

    /// Waits up to ten seconds for uploads of the selected items, so that the copy contains the last save.
    /// Returns false when the user cancels.
    bool awaitUploads() const {
        const auto areOnTheirWay = [this] {
            return std::ranges::any_of(items_.children(), [](const Ks::JSONRef& item) {
                return Ks::CloudService::CloudFileStore::get()->isLineageUploading(item["id"].asHString());
            });
        };
        if (argument(context_, "historicCopy") == "true" || !areOnTheirWay())
            return true;
        if (!Ks::LongWork::run(
                localizedString("CopyAwaitsUpload", "Waiting for the upload"), [&](Ks::Progress& progress) {
                    Ks::waitFor([&] { return progress.isCancelled() || !areOnTheirWay(); }, 10'000);
                }))
            return false;
        // Makes `completeItems` use the newest versions, which may come from these uploads.
        for (const Ks::JSONRef& item : items_.children())
            item["versionUrn"] = "";
        return true;
    }

    /// Drawings are only copied with a single design. Returns false when the user cancels.
    bool awaitDrawings() const {
        Ks::Status cancelled;
        if (items_.size() == 1)
            Ks::CloudBrowser::awaitDrawings(items_[0]["id"].asHString(), cancelled);
        return cancelled.isOk();
    }

    /// Adds the data that the page has left out. Returns false when a file can't be read any more.
    bool completeItems() const {
        for (const Ks::JSONRef& item : items_.children()) {
            const Ks::HString id = item["id"].asHString();
            if (Ks::Store::isFolderId(id)) {
                item["isFolder"] = true;
                continue;
            }
            const auto file = Browser::get()->getFileById(id);
            if (!file || !file->permission(Actions::READ_ACTION)) {
                helper().showSpinnerOnFileOrFolder(false, id);
                return false;
            }
            item["id"] = file->id();
            item["mimeType"] = file->mimeType();
            if (Ks::Store::lineageOfVersion(item["versionUrn"].asHString()) != file->id())
                item["versionUrn"] = file->tipVersionUrn();
        }
        return true;
    }

    /// If a folder is selected, shows the picker at once, starting at the folder's parent. Otherwise returns
    /// false.
    bool processFolderSelection() const {
        for (const Ks::JSONRef& item : items_.children()) {
            if (!item["isFolder"].asBool() || !Switches::selworthCopyMultiSelectEnabled())
                continue;
            const auto folder = Browser::get()->getCachedFolderById(item["id"].asHString());
            const auto parent = folder ? folder->parent() : nullptr;
            if (!parent)
                appLog(Ks::LogType::warning,
                       "Failed to fetch parent folder URN for copy destination selection - "
                       "dialog will open at last used location");
            showPicker(parent ? parent->id() : Ks::HString());
            return true;
        }
        return false;
    }

    /// Adds the data that the dialogs need.
    void describeDesign() const {
        const Ks::JSONRef design = items_[0];
        design["designVersionUrn"] = version_;
        design["isHistoricCopy"] = isHistoric();
        design["areDependentServicesDown"] = areCopyDependentServicesDown();
        design["isCopyWorkerDown"] = Ks::CopyJobsOutageDetector::get()->isCopyWorkerDown();
        design["isConfigDesign"] = isConfigured();
        design["isVDMCicruitBreakerOpen"] =
            Ks::CircuitBreakerMonitor::get()->isCircuitBreakerOpen(Ks::UniqueString::find("VeltraDM", true));
        design["isSampleFile"] = file_->isSample();
    }

    /// A sample can only be copied together with all its components. If it has any, asks the user about that,
    /// or tells him why it is impossible. Returns false when the sample isn't copied.
    bool askAboutSample() const {
        CopySummary summary(version_);
        summary.generateDesignCopySummaryData();
        const bool hasForeignParts = summary.hasManyformFile || summary.hasECadFile;
        if (!hasForeignParts && summary.xrefCount() == 0)
            return true;
        if (!hasForeignParts && isCopyBlocked(items_[0])) {
            showSampleCopyServiceDownMessage();
            return false;
        }
        if (hasForeignParts || isConfigured() || summary.reuseCount() || !summary.hasValidChildComponents() ||
            summary.derivesCount) {
            showSampleCopyUnsupportedMessage(file_->name());
            return false;
        }
        items_[0]["includes"].push_back("XREFS");
        return confirmSampleCopy(summary.xrefCount());
    }

    /// Shows the dialog. If a script has chosen a button, presses it as soon as the dialog has its summary.
    template <class Dialog>
    int runDialog(Dialog& dialog) const {
        if (button_.empty())
            return dialog.doModal();
        const auto* const ok = dialog.template findChild<QPushButton*>("okButton");
        return DialogParts::replay(
            dialog, [ok] { return !ok || ok->isEnabled(); },
            [&] { dialog.autoButtonClick(Ks::toQString(button_)); });
    }

    void showCopyDialog() const {
        QTCopyDocumentDialog dialog(items_, version_, file_);
        const bool wantsComponents = argument(context_, "includeExternalComponents") == "true",
                   wantsDrawings = argument(context_, "includeDrawings") == "true";
        if (!button_.empty()) {
            if (wantsComponents)
                dialog.clickCopyChildComponentCheckbox();
            if (wantsDrawings)
                dialog.clickCopyDrawingsCheckbox();
            dialog.setDestination(std::exchange(recordedDestination, {}));
        }
        // The dialog makes the copy, and a replay has to find the design before that.
        const Ks::IString design = Transcript::Object::toPath(Ks::ToIString(version_));
        const bool accepted = runDialog(dialog) != 0;
        // A script doesn't see what the dialog tells.
        if (const Ks::IString why = dialog.whyIncomplete(wantsComponents, wantsDrawings);
            accepted && (wantsComponents || wantsDrawings) && !why.empty())
            Ks::CloudService::CloudFileStore::fireErrorMessage(why);
        const Ks::IString line =
            answerLine(design, accepted ? L"okButton" : L"cancelButton",
                       dialog.isCopyDrawingsCheckBoxChecked(), dialog.isChildComponentCheckBoxChecked());
        accepted ? recordCopy(dialog.destination()->id(), line) : CommandTranscript::write(line);
    }

    bool askAboutDrawings() const {
        CopySummary summary(version_);
        summary.generateDrawingCopySummaryData();
        if (summary.drawings.empty()) {
            QTFolderBrowser::changeIncludeDrawingsState(false);
            items_[0]["noDrawingsFound"] = true;
            return true;
        }
        for (const Ks::Store::Reference& reference : summary.drawings) {
            const Ks::JSONNode drawing("{}");
            drawing["toUrn"] = version_;
            drawing["sourceToUrn"] =
                reference.toVersion ? Ks::Store::versionId(file_->id(), reference.toVersion) : version_;
            drawing["sourceFromUrn"] = reference.fromVersionId;
            items_[0]["drawingRelationships"].push_back(drawing);
        }
        return !Ks::GeneralOptionGroup::get()->warnDrawingCopyLimitExceeded() ||
               Switches::selworthCopyDrawingsEnabled() || showDrawingList(summary);
    }

    bool showDrawingList(const CopySummary& summary) const {
        QTDrawingListDialog dialog(summary, isHistoric(), Ks::ToIString(file_->name()));
        if (Ks::TranscriptMgr::get()->replaying())
            dialog.fetchDialogDetails();
        const int answer = runDialog(dialog);
        if (dialog.isDoNotShowAgainChecked())
            Ks::GeneralOptionGroup::get()->warnDrawingCopyLimitExceeded(false);
        const bool includes = answer == QTDrawingListDialog::include,
                   skips = answer == QTDrawingListDialog::skip;
        if (includes || skips)
            QTFolderBrowser::changeIncludeDrawingsState(includes);
        const Ks::IString line = answerLine(Transcript::Object::toPath(Ks::ToIString(version_)),
                                            includes ? L"includeDrawingsButton"
                                            : skips  ? L"skipDrawingsButton"
                                                     : L"cancelButton");
        // This line is recorded later, together with the folder that the user chooses in the picker.
        if (includes || skips)
            items_[0]["answerLine"] = line;
        else
            CommandTranscript::write(line);
        return includes || skips;
    }

    void showPicker(const Ks::HString& startFolder) const {
        const auto recorded = button_.empty() ? nullptr : std::exchange(recordedDestination, {});
        helper().showCopyMoveDialog(localizedString("QTDestinationsDlg_CopyTo", "Copy to"), false,
                                    items_.stringify(), recorded ? recorded->id() : startFolder);
    }

    const CommandContext& context_;
    /// The answer of a script to the dialog; empty if the user is asked.
    const Ks::HString button_ = argument(context_, "drawingDialogKeyClick");
    const Ks::JSONNode items_;
    std::shared_ptr<File> file_;
    Ks::HString version_;
};

void copyDocuments(const CommandContext& context, Ks::Status& status) {
    Copy(context).run(status);
}

void moveDocuments(const CommandContext& context, Ks::Status& status) {
    if (Ks::JSONNode(argument(context, "datasets")).size() == 0)
        return status.addError(nothingSelected());
    helper().showCopyMoveDialog(localizedString("QTDestinationsDlg_MoveTo", "Move to"), true,
                                argument(context, "datasets"), {});
}

CommandDeclaration hidden(const char* id, const char* name, void (*run)(const CommandContext&, Ks::Status&)) {
    return {.id = id,
            .name = localizedString(id, name),
            .icon = Resources::Save(),
            .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup, CommandGroup::DebugGroup},
            .scriptable = false,
            .visible = [] { return false; },
            .run = run};
}

const SimpleCommands commands{
    {"CopyDocumentsCmdDef", [] { return hidden("CopyDocumentsCommand", "Copy documents", copyDocuments); }},
    {"MoveDocumentsCmdDef", [] { return hidden("MoveDocumentsCommand", "Move documents", moveDocuments); }}};

/// Copies or moves the items for pages that send a ticket with {"items": […]}, with a list, or with one item.
const Ks::Initializer tickets([] {
    for (const auto& [ticket, command] : {std::pair("copy_items", L"CopyDocumentsCommand"),
                                          std::pair("move_items", L"MoveDocumentsCommand")}) {
        const auto run = [command = command](const Ks::JSONRef& arguments, const Ks::JSONRef&) {
            const Ks::HString items = arguments["items"].isArray() ? arguments["items"].stringify()
                                      : arguments.isArray()        ? arguments.stringify()
                                                                   : "[" + arguments.stringify() + "]";
            CommandContext context(CommandContext::programCode);
            context.addArgument(Ks::UniqueString::find("datasets", true), Ks::ToIString(items));
            context.addArgument(Ks::UniqueString::find("source", true), L"AppHome");
            return CommandDefinitionMgr::get()->executeCommand(command, context);
        };
        Aggregator::get()->registerTicket(ticket, run, true);
    }
});

}  // namespace
}  // namespace Ku::Commands
