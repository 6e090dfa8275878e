/*
 * Runs the web page that shows a design's history and keeps it current. A derived class tells
 * through `shownLineage` which design is shown, and nothing is sent while that is empty. Events
 * either send the page a short `historyChanged` message or go through `onInputDataChange`, where
 * `attach` selects the page variant and its settings before the new input is collected and sent.
 * In the other direction, the handlers registered in the constructor answer the page's requests,
 * and `HistoryCommit` reads an entry from the page's arguments and opens it through the command
 * for opening files.
 */
#include "UI/Commands/Collaboration/Versions/HistoryPage.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/CDE/CDEStatus.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"
#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtCore/QLocale>
#include <QtGui/QCursor>
#include <QtGui/QGuiApplication>

namespace Ku {

namespace {

namespace History = Commands::HistoryControllerUtility;
using Ks::Utility::isBrightwaterOptInEnabledHub;

const char* textOfFlag(bool value) {
    return value ? "true" : "false";
}

class CDEHistoryDef : public CDEComponentDef {
public:
    CDEHistoryDef() : CDEComponentDef(L"history") {}

private:
    void onInitConfig() override { setConfig("reuseBrowser", true); }
};

class CDEHistory2Def : public CDEComponentDef {
public:
    CDEHistory2Def() : CDEComponentDef(L"history-v2") {}

private:
    // Reads the flags at the start in the same way as at a later update, so the two can't drift
    // apart.
    void onInitConfig() override {
        onUpdateConfig();
        setConfig("reuseBrowser", true);
    }
    void onUpdateConfig() override {
        const auto* const flags = Ks::FlagsManager::get();
        // The flags reach the page under their own names, so another on/off flag needs only an
        // entry in this list.
        for (const char* flag : {"data-consolidate-history-records", "data-enable-history-eventing",
                                 "data-enable-datepicker-history-panel"})
            setFeatureConfig(flag, textOfFlag(flags->isOn(flag)));
        // This setting is a text and not a switch, so it is passed on as it is, outside the loop.
        constexpr const char* interval = "data-history-records-grouping-interval";
        setFeatureConfig(interval, flags->text(interval));
    }
    bool shouldBeLoadedFromVcdr() const override {
        return Ks::FlagsManager::get()->isOn("data-decouple-history-2-release");
    }
};

// `currentDefinition` hands out pointers to these two objects, which is why they are global and
// last as long as the program.
CDEHistoryDef historyDef;
CDEHistory2Def history2Def;

// `rebranded` stays empty for a text that has no second wording.
struct PageText {
    const char* name;
    const char* english;
    const char* rebranded = "";
};

// Each name serves twice: the page finds the text under it, and the translation is looked up with
// "History_" in front, so "open" becomes "History_open". Renaming an entry therefore affects both.
constexpr PageText pageTexts[] = {
    {"title", "History"},
    {"open", "Open"},
    {"use", "Use"},
    {"save", "Save"},
    {"name", "Name"},
    {"description", "Description"},
    {"latest", "Latest"},
    {"inUse", "In use"},
    {"unsaved", "There are unsaved changes."},
    {"saveWaits", "Your last save waits for its upload. It is listed when it has arrived."},
    {"refresh", "Refresh"},
    {"goToDate", "Go to a date"},
    {"grouped", "and %d more"},
    {"ungroup", "Show All"},
    {"describe", "Edit Description"},
    {"milestone", "Milestone", "Version"},
    {"revision", "Revision Milestone", "Revision"},
    {"onlyMilestones", "Milestones only", "Versions only"},
    {"createMilestone", "Create Milestone", "Create Version"},
    {"renameMilestone", "Rename Milestone", "Rename Version"},
    {"noMilestones", "This design has no milestones yet.", "This design has no versions yet."},
    {"isMilestone", "The latest version is a milestone already.", "The latest change is a version already."},
    {"noHistory", "No history to show"},
    {"neverSaved", "This design is not in a project yet. Its history begins when it is saved there."},
    {"notUploaded",
     "This design waits for its upload. Its history begins when it has arrived in its project."},
    {"offline", "You are working offline. Go online to see the history."},
};

Ks::JSONNode localizedTexts() {
    // `const` fixes only the variable. The content of a `JSONNode` can still be set through it,
    // and the functions below that fill a `const JSONNode&` rely on this too.
    const Ks::JSONNode texts;
    for (const PageText& text : pageTexts)
        texts[text.name] =
            Commands::worded(Ks::HString("History_") + text.name, text.english, text.rebranded);
    return texts;
}

// A command that the page is to start through "run" has to be in this list, which is built once,
// at the first request.
std::optional<bool> runCommand(const Ks::JSONNode& request) {
    static const Commands::PageCommandList commands{
        L"DashboardCreateMilestoneCommand", L"DashboardUpdateMilestoneCommand", L"CreateVersionCommand"};
    return commands.run(request);
}

}  // namespace

// The values are in the order of the struct's fields, so reordering those fields would mix them up
// silently. Only the key of the URN is left to the caller.
HistoryCommit HistoryCommit::from(const Ks::JSONNode& arguments, const char* urnKey) {
    return {arguments[urnKey].asHString(), arguments["isTip"].asBool(), arguments["timestamp"].asHString(),
            arguments["historyChangeId"].asHString()};
}

// There are three outcomes. With `exactly` false, just the URN and a given `extUrn` are passed.
// The newest entry, once its save is in the project, opens without the read-only arguments. Any
// other entry, including a newest one whose last save is still on its way, opens as a version and
// read-only.
void HistoryCommit::open(const Ks::IString& extUrn, bool exactly) const {
    using Open = Commands::CyclonOpenAttachmentCmdDef;
    // If the last save isn't in the project yet, the design shows that save, and not the latest entry.
    const bool isShown = isTip && Ks::CloudService::lastSaveOf(urn).isInProject();
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(Open::fileUri(), Ks::ToIString(urn));
    if (!extUrn.empty())
        context.addArgument("extUrn", extUrn);
    if (exactly && Ks::Utility::useGraphQLForPropertyReadWritesAndEventing()) {
        // The timestamp is left empty for the entry that the design shows anyway, while the
        // change's ID is passed in both cases.
        context.addArgument("timestamp", isShown ? Ks::IString() : Ks::ToIString(timeStamp));
        context.addArgument("historyChangeId", Ks::ToIString(historyChangeId));
    }
    if (exactly && !isShown) {
        context.addArgument("openVersion", L"true");
        context.addArgument("readOnly", L"true");
    }
    CommandMgr::getActiveCommandManager(-1)->executeCommand(Open::info()->key(), context);
}

HistoryPage::HistoryPage(const char* jsObjectIdentifier)
    : CDEWebController(currentDefinition(), Ks::UniqueString::find(jsObjectIdentifier, true)) {
    on("getLocalizeStrings", localizedTexts);
    on("run", runCommand);
    // If the message names no operation, the previous value is the default and so isn't lost.
    on("historyV2Error",
       [this](const Ks::JSONNode& error) { historyError_ = error["operation"].asIString(historyError_); });
    // The handler of the base class reads the HTML only in tests and recordings, but the text command
    // `CDE.waitDataLoadFinish` always waits for it.
    on("CDEDataLoadFinished", [this] {
        if (webBrowser())
            webBrowser()->toHtml(CDEDataCollector::get());
    });
    on("CDEITTestFinished", [this](const Ks::JSONNode& result) {
        CDEDataCollector::get()->setInterfaceTestResult(cdeDef()->cdeId(), textOf(result));
    });
    Ks::LocalServiceEventSource::get()->subscribe(this);
    Ks::OnlineStatusEventSource::get()->subscribe(this);
}

CDEComponentDef* HistoryPage::currentDefinition() {
    // The cast is needed because the two branches have different pointer types, which the
    // conditional operator can't join by itself.
    return isBrightwaterOptInEnabledHub() ? static_cast<CDEComponentDef*>(&history2Def) : &historyDef;
}

Ks::IString HistoryPage::historyType() {
    return isBrightwaterOptInEnabledHub() ? L"TimeBasedHistory" : L"VersionHistory";
}

// The definition is set first, because the lines below it use `cdeDef()` and have to reach the
// page variant that was just selected.
void HistoryPage::attach(const Ks::HString& lineageUrn) {
    cdeDef(currentDefinition());
    // From now on, a script that waits for the page waits until the page shows this design.
    CDEDataCollector::get()->setCDEDataLoadStatus(cdeDef()->cdeId(), false);
    // Samples count as read-only. A design that isn't cached doesn't, so milestones stay enabled
    // for it if they are enabled in general.
    const auto file = Ks::CloudBrowser::Browser::get()->getCachedFileById(lineageUrn);
    const bool isReadOnly = file && (file->isReadOnly() || file->isSample());
    cdeDef()->setCommonConfig("enable-milestone",
                              textOfFlag(Ks::CloudBrowser::MilestoneCloudUtil::enabled() && !isReadOnly));
}

// Sends the whole input again. `attach` runs each time because the hub, and with it the page
// variant, or the design's access may have changed since the last call.
void HistoryPage::onInputDataChange() {
    if (shownLineage().empty())
        return;
    attach(shownLineage());
    const Ks::JSONNode input;
    onGetInputData(input);
    updateData(input.stringify());
}

// Qt keeps override cursors on a stack, so each one set needs exactly one restore. Comparing the
// old and new state ensures this: the calls true, true, false set the cursor once and restore it
// once.
void HistoryPage::showBusy(bool busy) {
    if (std::exchange(isBusy_, busy) != busy)
        busy ? QGuiApplication::setOverrideCursor(Qt::BusyCursor) : QGuiApplication::restoreOverrideCursor();
}

// A change of the shown design or of one of its versions needs only a message, and the page then
// updates itself. Changes of members or folders aren't compared with the lineage. They cause a
// full update, in which `attach` checks again whether the design is read-only.
void HistoryPage::serviceChanged(Ks::LocalServiceEvent& event) {
    const Ks::HString lineage = shownLineage();
    if (lineage.empty())
        return;
    if (event.kind == Ks::LocalServiceEvent::item && event.id == lineage) {
        sendEventToCDEApp("historyChanged", "{}");
    } else if (event.kind == Ks::LocalServiceEvent::version && event.placeId == lineage) {
        // The page may have an older thumbnail of this version.
        const Ks::JSONNode changed;
        changed["versionUrn"] = event.id;
        sendEventToCDEApp("historyChanged", changed.stringify());
    } else if (event.kind == Ks::LocalServiceEvent::member || event.kind == Ks::LocalServiceEvent::folder) {
        onInputDataChange();
    }
}

// An empty result means that the request can be handled. Only the presence of "fileUri" is tested,
// not its value. Arguments that aren't an object are told apart from an object without that key,
// so that the message fits.
std::optional<Ks::HString> HistoryPage::refusalOf(const Ks::JSONNode& arguments) {
    if (arguments.isObject() && arguments.exists("fileUri"))
        return {};
    const Ks::IString reason =
        arguments.isObject()
            ? Commands::localizedString("CDE.FileNotSpecfiedError", "File is not specified")
            : Commands::localizedString("CDE.JsonFormatError", "Input json argument format error");
    return CDEStatus(CDEStatusType::error, Ks::ToHString(reason)).toJsonString();
}

// Call this before `addVersionState`, which reads "sourceAssetUrn" back from the same node.
void HistoryPage::addCommonInputData(const Ks::JSONNode& json, const Ks::HString& versionUrn) {
    const bool hasOwnRow =
        !isBrightwaterOptInEnabledHub() && Ks::MilestoneDataCache::isMilestoneversionUrn(versionUrn);
    json["sourceAssetUrn"] = Ks::LinkUtility::versionURItoLineageURI(versionUrn);
    // The older page lists a milestone in a row of its own, whose key has a suffix: version X is
    // marked in row "X:milestone". The newer page gets the plain URN.
    json["inUseRowKey"] = hasOwnRow ? versionUrn + ":milestone" : versionUrn;
    // This is the system's pattern for short dates and times, not a point in time.
    json["dateAndTime"] = QLocale::system().dateTimeFormat(QLocale::ShortFormat).toStdString();
}

// With an empty `stateCode` the button is enabled and the reason is empty as well, because
// `whyNoVersion` returns nothing for it.
void HistoryPage::addVersionState(const Ks::JSONNode& json, bool isDirty, const Ks::HString& stateCode) {
    json["workingOffline"] = History::isWorkingOffline();
    json["isDocumentDirty"] = isDirty;
    json["isCreateVersionEnabled"] = stateCode.empty();
    json["createVersionStatusCode"] = stateCode;
    json["whyNoVersion"] = History::whyNoVersion(stateCode, json["sourceAssetUrn"].asHString());
}

// The validity test comes first, so `UnsavedWork` isn't created for a null document. Any unsaved
// work counts here, while the check by lineage disregards work that `isOnlyViewed` accepts.
bool HistoryPage::hasChanges(Ks::Document* document) {
    return Ks::DocumentMgr::get()->isValid(document) && !Ks::UnsavedWork(document).isEmpty();
}

}  // namespace Ku
