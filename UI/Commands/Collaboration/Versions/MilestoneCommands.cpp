// Commands that give names to versions. They create milestones, which the newer vocabulary calls versions.

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/SaveTexts.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/ContextMenuEntry.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/Collaboration/Versions/MilestoneUIEvents.h"
#include "UI/Commands/Collaboration/Versions/QTCreateMilestoneDialog.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Documents/Save/DocumentUtils.h"
#include "UI/Commands/Documents/Save/SaveChecks.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

Ku::MilestoneDataUIEventSource* Ku::MilestoneDataUIEventSource::get() {
    static MilestoneDataUIEventSource source;
    return &source;
}

namespace Ku::Commands {

namespace {

using Ks::HString;
using Ks::IString;
using Ks::CloudBrowser::Browser;
using Ks::CloudService::LastSave;
namespace MilestoneCloudUtil = Ks::CloudBrowser::MilestoneCloudUtil;
namespace History = HistoryControllerUtility;

HString textOf(const CommandContext& context, const char* name) {
    return Ks::ToHString(context.argumentAsString(name));
}

// A description of spaces alone becomes empty, while other text is returned unchanged: "   " gives
// "", but " a " keeps its spaces. Only the space character is tested, so a tab counts as text.
HString descriptionIn(const CommandContext& context) {
    const HString description = textOf(context, "milestoneDesc");
    return description.find_first_not_of(' ') == HString::npos ? HString() : description;
}

// Counts over the whole lineage, not up to a certain version.
int numberOfMilestones(const HString& lineage) {
    return int(Ks::MilestoneDataCache::getAllMilestoneVersions(lineage).size());
}

/// Asks for the name and adds the answer to the context, so that it is recorded. Scripts usually have the
/// answer in the context. `state` says what gets the name.
bool askForName(CommandContext& context, int versionNumber, const IString& state, Ks::Status& status) {
    // An "isAccepted" that is already in the context replaces the dialog, which lets scripts and
    // replays run without one. Its value still decides below.
    if (!context.hasArgument("isAccepted")) {
        QTCreateMilestoneDialog dialog(versionNumber, context.argumentAsString("name"), state);
        dialog.selectNameText();
        const bool accepted = dialog.doModal() == QDialog::Accepted;
        // Stored for a refusal too, as 0, so that a replay of a cancelled command doesn't open the
        // dialog.
        context.addArgument("isAccepted", int(accepted));
        if (accepted)
            context.addArgument("milestoneName", dialog.nameText());
        else
            status += cancelledByUser();
    }
    // Both ways meet here. An accepted dialog stored the number 1, which reads back as "1". A
    // recorded 0 returns false without adding an error, whereas a fresh cancel has already added
    // one above, so callers can't take an error for granted when they get false.
    if (textOf(context, "isAccepted") != "1")
        return false;
    // Checks names from scripts as well as typed ones. A refused name leaves its error in the
    // status and returns false.
    status += Ks::checkMilestoneName(context.argumentAsString("milestoneName"));
    return status.isOk();
}

class VersionCommandDefinition : public CommandDefinition {
protected:
    explicit VersionCommandDefinition(Info* info) : CommandDefinition(info) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
    }
    /// If projects aren't available, tells the user and returns false.
    bool areProjectsAvailable() {
        if (Browser::get()->areProjectsAvailable().isOk())
            return true;
        const IString reason = Ks::DocumentUtils::infoSynchronizingWithCloud();
        MessageBox::information(reason);
        // The message box has already told the user, so the status is marked as reported. Caching
        // it keeps the reason available although no command gets created.
        Ks::Status told = Ks::StatusCode::makeError(reason);
        told.reported(true);
        cacheCommandStatus(told);
        return false;
    }
};

// ---- milestones

/// Base of the milestone commands. After a success the service fires the events that update pages. After a
/// failure this class fires one, so that pages show the unchanged file again.
class MilestoneCmd : public Command {
public:
    using Command::Command;

protected:
    // Has to run for each attempt to change a milestone, because it sets succeeded_, which the
    // analytics reports read afterwards. A cancelled piece of long work is marked as reported, so
    // that it isn't presented as an error; other outcomes are marked as not reported.
    void finish(const HString& versionUrn, const Ks::Status& outcome, Ks::Status& status) {
        succeeded_ = outcome.isOk();
        status += outcome;
        status.reported(Ks::LongWork::wasCancelled(outcome));
        // The lookup is skipped after a success. If the file isn't cached after a failure, no
        // event is fired.
        if (const auto file = succeeded_ ? nullptr : Browser::get()->getCachedFileById(versionUrn))
            Ks::CloudBrowser::announceFile(file->id(), file->parentFolderUrn());
    }

    // Stays false if a command returns before finish, so the analytics count such a run as failed.
    bool succeeded_ = false;
};

/// Returns the active design, unless the arguments of a recorded command mean one with another name.
Ks::Document* recordedDesign(const CommandContext& context, Ks::Document* active) {
    // An empty name accepts whatever is active. If the name is "Gear" and the active design is
    // called "Bolt", the result is null, so a replay doesn't touch the wrong design.
    const IString name = context.argumentAsString("name");
    return active && (name.empty() || name == Ks::EarlierVersions::designName(*active)) ? active : nullptr;
}

IString unavailable(const char* key, const char* reason) {
    // The prefix belongs to the default text, so a translation stored under the key has to contain
    // it too.
    return localizedString(key, HString("Create Version (unavailable) \n") + reason);
}

IString outOfDate() {
    return unavailable("CreateVersionOODTooltip", "This design is out of date and can't be versioned.");
}

/// Returns the version that gets the name. A lineage means the newest work on the design, which has to be in
/// its project.
HString versionToName(const HString& urn, Ks::Status& status) {
    // The URN of a certain version is returned as it is, without a look at the state of the
    // design.
    if (!Ks::Store::isLineageId(urn))
        return urn;
    // An error doesn't end the method: the URN of the last save is returned all the same. Callers
    // have to check the status before they use the result.
    if (const HString state = History::getCurrentVersionState(urn); !state.empty())
        status.addError(History::whyNoVersion(state, urn));
    return Ks::CloudService::lastSaveOf(urn).versionUrn;
}

/// Returns the URN of the active design's version or, if the design shows a file of another program, that of
/// the file's version. Replays use it if the recorded version doesn't exist here.
HString replayDocumentUri(const CommandContext& context) {
    // Returns an empty URN if no design is active or the active one has another name than the
    // recorded one.
    const Ks::Document* const document = recordedDesign(context, ActiveAssetUtils::getActiveDocument());
    if (!document)
        return {};
    // The first link to a file of another program wins. Without one, the loop falls through to the
    // design's own URL.
    for (const auto& [name, link] : document->linkMgr()->allLinkInfos()) {
        if (link->nonVeltraCADFile())
            return Ks::ToHString(link->versionUrn());
    }
    return Ks::ToHString(document->url());
}

// Gives a name to a version that already exists. The version is determined before the user is
// asked and again afterwards, and the service is called only if both agree.
class CyclonCreateMilestoneCmd : public MilestoneCmd {
public:
    using MilestoneCmd::MilestoneCmd;

private:
    void onExecute(Ks::Status& status) override {
        CommandContext& context = commandContext();
        const HString wanted = textOf(context, "fileUri");
        // Waiting matters for a lineage alone, because its newest version may still change through
        // saves that are missing. The URN of a certain version stays the same.
        if (Ks::Store::isLineageId(wanted))
            Ks::CloudService::awaitMissingSaves(wanted, status);
        HString version = status.isOk() ? versionToName(wanted, status) : HString();
        if (status.isError())
            return;
        // "extUrn" only has to be present here; the lineage is derived from the version itself.
        if (version.empty() || textOf(context, "extUrn").empty())
            return status.addError(localizedString("MilestoneNeedsVersion", "Choose a version first."));
        const int number = Ks::Store::numberOfVersion(version);
        // Version 12 of a design with three milestones passes 3 to the dialog if the rebranding is
        // enabled and 12 if not. The state text is "V12" in both cases.
        if (!askForName(context,
                        Ks::Utility::isVersionRebrandingEnabled()
                            ? numberOfMilestones(Ks::Store::lineageOfVersion(version))
                            : number,
                        L"V" + std::to_wstring(number), status))
            return;
        // The design may have been saved while the user was asked. The name wasn't meant for that version.
        if (versionToName(wanted, status) != version && status.isOk())
            status.addError(outOfDate());
        if (status.isError())
            return;
        // This exchange has to come after the comparison above, which would otherwise see a URN
        // that differs from the resolved one and refuse the replay.
        if (Ks::TranscriptMgr::get()->replaying() && !Ks::LocalService::get()->version(version))
            version = replayDocumentUri(context);
        finish(version,
               Ks::MilestoneService::createMilestone(textOf(context, "milestoneName"), descriptionIn(context),
                                                     version),
               status);
    }

    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason) override {
        if (!MilestoneCloudUtil::enabled())
            return;
        // Option 2 is sent for failures too, the options below after a success alone.
        report.setOption(2, succeeded_ ? L"Create Milestone Successfully" : L"Create Milestone Failed",
                         L"CreateMilestoneFromSidePanel");
        if (!succeeded_)
            return;
        report.misc = commandContext().argumentAsString("fileType");
        if (const auto hub = Browser::get()->currentTenant()) {
            report.setOption(0, Ks::ToIString(hub->edition()), L"hubEdition");
            // Sends a hash in place of the hub's id.
            report.setOption(1, Ks::ToIString(Ks::Analytics::hash_of(hub->id())), L"hubIdHashed");
        }
        const auto file = Browser::get()->getCachedFileById(textOf(commandContext(), "fileUri"));
        if (file && file->subType() == Ks::CloudFileUtility::ConfiguredDesignSubType)
            report.setOption(3, Ks::ToIString(file->subType()), L"SubTypes");
    }
};

class CyclonCreateMilestoneCmdDef : public VersionCommandDefinition, private Ks::MilestoneEventSite {
public:
    CyclonCreateMilestoneCmdDef() : VersionCommandDefinition(info()) {
        // The definition itself listens, so milestone events are handled even while no command
        // runs.
        Ks::MilestoneEventSource::get()->subscribe(this);
    }
    static Info* info() {
        static Info info{L"DashboardCreateMilestoneCommand",
                         localizedString("DashboardCreateMilestoneCommand", "Create"),
                         Resources::CloudSave()};
        return &info;
    }

private:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        // If this returns null, areProjectsAvailable has already told the user and cached the
        // reason.
        return areProjectsAvailable() ? std::make_unique<CyclonCreateMilestoneCmd>(this, context) : nullptr;
    }

    // Serves two kinds of use of the changed lineage in the active design: components that show
    // it, and links that refer to it. Without an active design the event has no effect here.
    void onMilestoneDataUpdated(MilestoneEvent& event) override {
        const IString lineage = Ks::ToIString(event.lineageUri());
        Ks::Document* const active = ActiveAssetUtils::getActiveDocument();
        if (!active)
            return;
        // Updates the browser, which shows the milestones' names at components with a chosen version.
        if (std::ranges::any_of(Ks::Utility::getTopologicallySortedChildren(active),
                                [&](const Ks::Document* shown) { return shown->lineageId() == lineage; }))
            CollaborationUtil::refreshDesignRootCompBrowserEntry(active);
        // There is no break after a match, so two links to the same lineage fire both events
        // twice.
        for (const auto& [name, link] : active->linkMgr()->allLinkInfos()) {
            if (link->lineageId() != lineage)
                continue;
            MilestoneDataUIEventSource::get()->fireRelatedMilestoneChanged(event);
            MilestoneDataUIEventSource::get()->fireTimelineUpdated(event);
        }
    }
};

class CyclonUpdateMilestoneCmd : public MilestoneCmd {
public:
    using MilestoneCmd::MilestoneCmd;

private:
    // Works without a dialog, since the arguments carry the new texts.
    void onExecute(Ks::Status& status) override {
        const CommandContext& context = commandContext();
        const HString version = textOf(context, "fileUri");
        // What the arguments leave out stays as it is now.
        const auto now = Ks::LocalService::get()->version(version).value_or(Ks::Store::Version());
        // hasArgument separates a text that was left out from an empty one. Leaving out
        // "milestoneDesc" keeps the present description, while passing "  " clears it, because
        // descriptionIn turns spaces into an empty text. If the local service doesn't know the
        // version, the values of a default Version stand in for what was left out.
        finish(version,
               Ks::MilestoneService::updateMilestoneByPIM(
                   context.hasArgument("milestoneName") ? textOf(context, "milestoneName") : now.milestone,
                   context.hasArgument("milestoneDesc") ? descriptionIn(context) : now.milestoneDescription,
                   version),
               status);
    }

    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason) override {
        if (MilestoneCloudUtil::enabled())
            report.setOption(0, succeeded_ ? L"Update Milestone Successfully" : L"Update Milestone Failed",
                             L"UpdateMilestoneFromSidePanel");
    }
};

class CyclonUpdateMilestoneCmdDef : public VersionCommandDefinition {
public:
    CyclonUpdateMilestoneCmdDef() : VersionCommandDefinition(info()) {}
    static Info* info() {
        static Info info{L"DashboardUpdateMilestoneCommand",
                         localizedString("DashboardUpdateMilestoneCommand", "Update"),
                         Resources::CloudSave()};
        return &info;
    }

private:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<CyclonUpdateMilestoneCmd>(this, context);
    }
};

// A script that passes isAccepted as 1 creates a milestone without a dialog, because askForName
// looks for that argument first.
const TranscriptedCommandTextCommand textCommands[] = {
    {"Dashboard", "CreateMilestoneCmd",
     "Create milestone tag for a specific version.\nUsage: Dashboard.CreateMilestoneCmd /o extUrn "
     "string::lineage_urn fileUri string::urn isAccepted int::1 milestoneDesc string::\"description\" "
     "milestoneName string::\"Milestone name\" name string::\"fie name\"",
     "", L"DashboardCreateMilestoneCommand"},
    {"Dashboard", "UpdateMilestoneCmd",
     "Update milestone information for milestone tag.\nUsage: Dashboard.UpdateMilestoneCmd /o fileUri "
     "string::urn milestoneDesc string::\"description\" milestoneName string::\"Milestone Name\"",
     "", L"DashboardUpdateMilestoneCommand"}};

// ---- versions

constexpr const char* unsavedText = "You must save your design before you can version it.";

IString readOnly() {
    return unavailable("CreateVersionReadOnlyTooltip", "Unavailable for read-only designs.");
}

IString configured() {
    return unavailable("CreateVersionConfigDesignTooltip", "Unavailable for Configured Designs.");
}

IString generalTooltip() {
    return localizedString(
        "CreateVersionTooltip",
        "Marks the current state of the design as a significant \niteration.\n\nBy default, the latest "
        "version of your design is the \none referenced by other designs. Changes don't \nappear in external "
        "references until you create a new \nversion of your design.");
}

Ks::Document* designToVersion(bool fromSelection) {
    if (!fromSelection)
        return ActiveAssetUtils::getActiveDocument();
    // The result is the document that owns the selected component, which can differ from the
    // active one. It is null if nothing is selected or the instance has no target component.
    const auto* const instance = History::selectedInstance();
    const auto* const component = instance ? instance->targetComponent() : nullptr;
    return component ? component->asset()->document() : nullptr;
}

/// Returns why no version can be created now; empty if it is possible.
IString whyNoVersion(bool fromSelection) {
    // The tests run in a fixed order and the first that applies supplies the text, so moving one
    // changes what the user reads. Tooltips use the text, and onIsApplicable tests whether it is
    // empty.
    const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
    if (fromSelection && selection && selection->size() > 1)
        return unavailable("CreateVersionMultiSelTooltip",
                           "Cannot create a version for multiple selections.");
    const Ks::Document* const active = ActiveAssetUtils::getActiveDocument();
    // The general tooltip is returned as a reason because it isn't empty: the command becomes
    // unavailable, yet the tooltip still explains what it is for.
    if (!active)
        return generalTooltip();
    if (History::isWorkingOffline())
        return unavailable("CreateVersionOfflineTooltip", "Unavailable in Offline mode.");
    // Looks at the active design even if the version is meant for a selected component.
    if (Ks::EIPMgr::get()->isEditInPlaceSessionActive(active))
        return unavailable("CreateVersionEIPTooltip",
                           "Cannot create a version when an Edit in Place session \nis active.");
    Ks::Document* const document = designToVersion(fromSelection);
    if (!document)
        return unavailable("CreateVersionUnavailableTooltip", "Cannot create a version for this selection.");
    // Unsaved changes in a design that the user edits are no obstacle, since the command saves
    // them together with the version. They count here only in a document that was opened for
    // reference. An empty path is refused in either case.
    if (document->path().empty() ||
        (document->openedForReference() && Ks::UnsavedWork(document).canBeSaved()))
        return unavailable("CreateVersionDirtyTooltip", unsavedText);
    // A design that was opened as of a certain time has a timestamp, and counts as out of date
    // even if it contains the newest work.
    if (!Ks::CloudService::hasNewestWork(*document) ||
        (Ks::Utility::openAtTimeEnabled() && !Ks::DocumentMgr::get()->documentTimestamp(document).empty()))
        return outOfDate();
    if (!document->isCloud())
        return unavailable("CreateVersionLocalTooltip", "Cannot create a version for locally-saved designs.");
    // Only the prefix is looked up by key, because the state supplies its own reason.
    if (const Ks::DesignState state = Ks::DesignStates::get()->of(*document); state.isMissing())
        return localizedString("CreateVersionMissingTooltip", "Create Version (unavailable) \n") +
               state.reason();
    // A read-only member of a configuration passes this test, so that it isn't called read-only.
    // The next test still refuses it if it counts as a configured design.
    if (document->isReadOnly() && !document->isConfigMember())
        return readOnly();
    if (document->isConfiguredDesign())
        return configured();
    return {};
}

// The numbers are sent in the analytics reports, so changing them would change what the reports
// mean.
enum class CreateVersionStatus { cancelled = 0, refused = 1 };

void addAnalyticsReport(CreateVersionStatus status, const IString& reason = {}) {
    Ks::Analytics::Report report(L"CreateVersion");
    report.addAttribute(L"status", int(status));
    report.addAttribute(L"reason", reason);
    Ks::Analytics::trackEvent(report);
}

// Creates a version in one of two ways. A design with changes is saved and the save carries the
// name; otherwise the service gives the name to the latest version. changedDesign makes this
// choice and is asked anew at each step, because saving or editing can change the answer.
class CyclonCreateVersionCmd : public Command {
public:
    CyclonCreateVersionCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context), lineage_(textOf(context, "extUrn")) {}

private:
    void onExecute(Ks::Status& status) override {
        CommandContext& context = commandContext();
        if (!prepare(status))
            return;
        const int latest = latestVersion();
        // An unchanged design gets the name on its latest version, which must not have a milestone
        // yet. A changed design gets a new version from the save, so the latest one doesn't
        // matter.
        if (!changedDesign())
            status += Ks::MilestoneDataCache::checkIsNoMilestone(Ks::Store::versionId(lineage_, latest));
        if (status.isError())
            return;
        const IString state = changedDesign() ? localizedString("VersionOfChanges", "with your changes")
                                              : L"V" + std::to_wstring(latest);
        if (!askForName(context, numberOfMilestones(lineage_), state, status))
            return addAnalyticsReport(CreateVersionStatus::cancelled);
        const IString name = context.argumentAsString("milestoneName");
        // The assignment loses no earlier error, because askForName returns true only with a
        // status that is ok. In the other case the version is compared again: if it was 7 before
        // the dialog and is 7 now, the service is called; if it is 8, the command ends with an
        // error.
        if (Ks::Document* const document = changedDesign())
            status = saveWithVersion(document, name);
        else if (latestVersion() == latest)
            Ks::VersionPluginsService::createVersionAsync(lineage_, Ks::ToHString(name));
        else
            // A colleague has saved another version while the user was asked. The name wasn't meant for that
            // version.
            status.addError(outOfDate());
    }

    // Reads the cached file, so a file that isn't cached gives 0.
    int latestVersion() const {
        const auto file = Browser::get()->getCachedFileById(lineage_);
        return file ? file->tipVersion() : 0;
    }

    // Checks what must hold before the user is asked for a name. On false the status contains the
    // reason.
    bool prepare(Ks::Status& status) const {
        // Refusals through this helper also send an analytics report. The places below that return
        // false directly send none.
        const auto refuse = [&](const char* key, const char* text, const wchar_t* reason) {
            status.addError(unavailable(key, text));
            addAnalyticsReport(CreateVersionStatus::refused, reason);
            return false;
        };
        // onCreateCommand passes an empty lineage for a design that isn't in the cloud. This comes
        // first, because the checks below look the design up by its lineage.
        if (lineage_.empty())
            return refuse("CreateVersionDirtyTooltip", unsavedText, L"Unsaved");
        if (!Ks::VersionPluginsService::isServiceAvailable())
            return refuse("CreateVersionPIMTooltip",
                          "Service unavailable at the moment: please try again later.",
                          L"Service_Unavailable");
        // Has to come before the checks of the last save and the version state, which would
        // otherwise judge a design whose saves are still missing.
        Ks::CloudService::awaitMissingSaves(lineage_, status);
        if (status.isError())
            return false;
        // Only a save works offline, and brings a deleted design back.
        if (!changedDesign()) {
            if (History::isWorkingOffline())
                return refuse("CreateVersionOfflineTooltip", "Unavailable in Offline mode.", L"Offline");
            if (const auto missing = Ks::MissingXRefUtil::whyMissing(lineage_)) {
                status.addError(Ks::MissingXRefUtil::missingReasonAndActionUIString(*missing));
                return false;
            }
        }
        const auto last = Ks::CloudService::lastSaveOf(lineage_);
        if (last.place == LastSave::onItsWay)
            return refuse("CreateVersionUploadingTooltip",
                          "Cannot create a version while a file is uploading.", L"Uploading");
        Ks::Document* const open = openDesign();
        const HString state = History::getCurrentVersionState(lineage_);
        // A component that was changed inside an assembly can only be saved together with that.
        const bool isSavedNow = open && state == "CV_NEEDSAVE" && last.place != LastSave::refused &&
                                (changedDesign() || Ks::CloudService::missingSave(lineage_).empty());
        // A state that isn't empty normally forbids a version. "CV_NEEDSAVE" is the exception if
        // this command can do the save itself: the design is open, its last save wasn't refused,
        // and it either has changes of its own or no missing save. With the same state but no open
        // document, the command is refused.
        if (!state.empty() && !isSavedNow) {
            status.addError(History::whyNoVersion(state, lineage_));
            return false;
        }
        // If there are other changes to save, the save itself tells which ones it leaves out.
        if (open && !changedDesign() && !Utils::checkComponents(open, status))
            return false;
        if (!open && !Browser::get()->getFileById(lineage_))
            Ks::appLog(Ks::LogType::information,
                       "[CreateVersion] Could not retrieve file info for lineage: " + lineage_ +
                           ", proceeding with version creation");
        return true;
    }

    /// Returns the document in which the user edits the design, or null. It need not be the active document.
    Ks::Document* openDesign() const {
        // The first match wins. A document without a session, such as one loaded for an assembly
        // alone, is passed over, as is a file that is read-only on disk.
        for (Ks::Document* document : Ks::DocumentMgr::get()->documentsByLineage(Ks::ToIString(lineage_))) {
            if (SessionMgr::documentSession(document) && !document->isReadOnlyOnDisk())
                return document;
        }
        return nullptr;
    }

    /// Returns the open design if it has to be saved for the version, otherwise null. The user may see other
    /// components than those with which it was saved.
    Ks::Document* changedDesign() const {
        // Showing other components than the saved ones counts as a change even without unsaved
        // work. Otherwise the version would get components that the user doesn't see.
        Ks::Document* const document = openDesign();
        return document && (Ks::UnsavedWork(document).canBeSaved() ||
                            Ks::EarlierVersions::showsOtherComponents(*document))
                   ? document
                   : nullptr;
    }

    Ks::Status saveWithVersion(Ks::Document* document, const IString& name) const {
        // The save gets a context of its own, which keeps the access point of this command. The
        // session is named explicitly because the design need not be the active document.
        CommandContext saving = CommandContext::activeContext(commandContext().commandAccessPoint());
        saving.addArgument(CommandContext::documentSessionArgumentName(),
                           SessionMgr::documentSession(document));
        // The name is also the description of the changes, so the user isn't asked for one.
        saving.addArgument(CyclonNewItemCmdDef::labelArgument(), name);
        Utils::DocumentUtils::addMilestoneVersionArguments(saving, name, document->lineageUrl(),
                                                           document->lineageUrl());
        // The outcome of the save becomes the outcome of this command.
        return CommandDefinitionMgr::get()->executeCommand(CyclonSaveCmdDef::info()->key(), saving);
    }

    const HString lineage_;
};

class CyclonCreateVersionCmdDefUtility : public VersionCommandDefinition {
protected:
    // The flag is the difference between the two commands: the active design for the file menu,
    // the selected component for the context menu.
    CyclonCreateVersionCmdDefUtility(Info* info, bool fromSelection)
        : VersionCommandDefinition(info), fromSelection_(fromSelection) {}
    static Info infoOf(const wchar_t* id) {
        const IString name = localizedString("CreateVersion", "Create Version");
        return {id, name, Resources::VersionFlag(), ToolTipInfo(name, {}, nullptr, {}, 2)};
    }
    bool onIsVisible(const CommandContext*) const override {
        return Ks::Utility::isBrightwaterOptInEnabledHub();
    }

private:
    bool onIsApplicable(const CommandContext* context) const override {
        // The visibility test comes first, so hubs without the opt-in skip the longer series of
        // checks.
        return onIsVisible(context) && whyNoVersion(fromSelection_).empty();
    }

    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        if (!areProjectsAvailable())
            return nullptr;
        // The incoming context is const, so missing arguments are added to a copy. If "extUrn" is
        // already there, the copy goes to the command unchanged.
        CommandContext complete = context;
        if (!context.hasArgument("extUrn")) {
            const Ks::Document* const document = recordedDesign(context, designToVersion(fromSelection_));
            const IString reason =
                !document ? localizedString("CreateVersionNotOpen", "Open the design that gets the version.")
                : Ks::EarlierVersions::isEarlierVersion(*document) ? outOfDate()
                                                                   : IString();
            if (!reason.empty()) {
                // Returning null alone wouldn't tell why there is no command, so the reason is
                // cached first.
                cacheCommandStatus(Ks::StatusCode::makeError(reason));
                return nullptr;
            }
            // During its first upload a design has no `lineageUrl` yet, but already a `lineageId`. With this
            // id, the command finds the upload and tells the user about it.
            complete.addArgument("extUrn", document->isCloud() ? document->lineageId() : IString());
            complete.addArgument("fileUri", document->url());
            // Unlike the two ids, the name isn't excluded from recording. On a replay
            // recordedDesign compares it with the design found, so that another design doesn't get
            // the version.
            complete.addArgument("name", document->documentName());
            // These ids aren't recorded, because a replay has other ones. It finds the design in the same way
            // as here.
            for (const char* id : {"extUrn", "fileUri"})
                complete.argumentTranscriptSupport(id, false);
        }
        return std::make_unique<CyclonCreateVersionCmd>(this, complete);
    }

    const bool fromSelection_;
};

class CyclonCreateVersionCmdDefFromFileMenu : public CyclonCreateVersionCmdDefUtility {
public:
    CyclonCreateVersionCmdDefFromFileMenu() : CyclonCreateVersionCmdDefUtility(info(), false) {}
    static Info* info() {
        static Info info = infoOf(L"CreateVersionCommand");
        return &info;
    }
};

class CyclonCreateVersionCmdDefFromCtxMenu : public CyclonCreateVersionCmdDefUtility,
                                             public IContextMenuEntry {
public:
    CyclonCreateVersionCmdDefFromCtxMenu() : CyclonCreateVersionCmdDefUtility(info(), true) {}
    static Info* info() {
        static Info info = infoOf(L"CreateVersionCommandFromCtxMenu");
        return &info;
    }

    bool standsInContextMenu(const CommandContext& context) override {
        // May be null. The use of instance-> below relies on the order of the tests:
        // designToVersion(true) returns null without a selected instance, which ends the condition
        // before the pointer is used.
        const auto* const instance = History::selectedInstance();
        if (!onIsVisible(&context) || !BrowserManager::isInBrowser(context) || !designToVersion(true) ||
            !(instance->isRootComponentInstance() || instance->isXDocumentRef()))
            return false;
        // A reason doesn't remove the entry. It stays in the menu with the reason as its tooltip,
        // while onIsApplicable runs the same checks to decide whether the command is available.
        const IString reason = whyNoVersion(true);
        setTooltipDescription(reason.empty() ? generalTooltip() : reason);
        return true;
    }
};

}  // namespace

KU_ADDIN_MEMBER(CyclonCreateMilestoneCmdDef);
KU_ADDIN_MEMBER(CyclonUpdateMilestoneCmdDef);
KU_ADDIN_MEMBER(CyclonCreateVersionCmdDefFromFileMenu);
KU_ADDIN_MEMBER(CyclonCreateVersionCmdDefFromCtxMenu);

}  // namespace Ku::Commands
