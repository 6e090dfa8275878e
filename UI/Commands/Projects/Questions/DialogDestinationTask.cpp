/*
 * Shows the folder dialog and carries out what the user chose in it. onExecute copies the task's
 * fields into the dialog before it opens. With a filter, the choice is stored in the task's result
 * fields for the caller to read; without one, it goes to requestCopyMove, which asks the cloud
 * browser to copy or move the items. For a copy, offerDrawings first decides from the JSON of the
 * items whether related drawings can be included, and sets the matching tooltip from the table.
 * The remaining helpers send analytics events.
 */
#include "UI/Commands/Projects/Questions/DialogDestinationTask.h"

#include "Platform/Base/Flags.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CopySummary.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Documents/CloudBrowserUtilities.h"
#include "UI/Commands/Documents/Copy/CopyPrompts.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"

namespace Ku::Commands {

static const Ks::InterfaceRegister registration(DialogDestinationTask::interfaceId());

namespace {

// Sends one event with one option and one attribute. Mind the order: setOption takes the value
// before the name, while this function takes the name first.
void report(const wchar_t* name, const wchar_t* value, const wchar_t* attribute, const Ks::IString& text) {
    Ks::Analytics::Report report(L"CopyWithDrawings");
    report.setOption(0, value, name);
    report.addAttribute(attribute, text);
    Ks::Analytics::trackEvent(report);
}

// Tells whether an item with references went to another project: "cpx" is 1 if the two ids differ
// and 0 if they are equal. The ids themselves are sent only as hashes. Without a destination id
// there is nothing to compare, so no event is sent.
void reportCrossProject(bool moves, const Ks::HString& source, const Ks::HString& destination) {
    if (destination.empty())
        return;
    Ks::Analytics::Report report(moves ? L"moveXRefItem" : L"copyXRefItem", {}, L"Cloud", L"CloudBrowser");
    report.setOption(0, source != destination ? L"1" : L"0", L"cpx");
    report.setOption(1, Ks::ToIString(Ks::Analytics::hash_of(source)), L"srcProjectIdHashed");
    report.setOption(2, Ks::ToIString(Ks::Analytics::hash_of(destination)), L"dstProjectIdHashed");
    AnalyticsMgr::get()->track(report);
}

// One text of the check box. The ending completes the key "IncludeDrawingsTooltip", and both
// wordings are passed to worded() together with that key. The entries that speak of a design
// version have a second wording that speaks of a design change instead.
struct Tooltip {
    const char* ending;
    const char* english;
    const char* rebranded = "";
};

/// The tooltips of the check box for drawings. They also tell why it is disabled. The keys of texts about an
/// earlier version end in "_historicCopy".
constexpr Tooltip tooltips[] = {
    {"_MultiSelection",
     "<b>Include Drawings (unavailable)</b><p>Copy a single design to include related drawings.</p>"},
    {"_NoDrawingsFound", "<p>No drawings found</p>"},
    {"_NoDrawingsFound_historicCopy",
     "<b>Include Drawings (unavailable)</b><p>There are no drawings that reference the <br/>selected design "
     "version.</p>",
     "<b>Include Drawings (unavailable)</b><p>There are no drawings that reference the <br/>selected design "
     "change.</p>"},
    {"_CopyWorkerDown",
     "<b>Include Drawings (unavailable)</b><p>Drawing copy failed multiple times due to an issue with "
     "dependent services. Include Drawings is temporarily unavailable. Restart Veltra, then try again.</p>"},
    {"_ConfiguredDesign", "<b>Unavailable</b><p>Cannot copy related drawings for Configured Designs.</p>"},
    {"_VDMDown",
     "<b>Include Drawings (unavailable)</b><p>The service to copy related drawings is temporarily "
     "unavailable. Check the Varnholt Health Dashboard or try again later.</p>"},
    {"_NoDrawings",
     "<b>Include Drawings (unavailable)</b><p>There are no drawings related <br/>to the selected "
     "design.</p>"},
    {"_NoDrawings_historicCopy",
     "<b>Include Drawings (unavailable)</b><p>There are no drawings that reference the <br/>selected design "
     "version.</p>",
     "<b>Include Drawings (unavailable)</b><p>There are no drawings that reference the <br/>selected design "
     "change.</p>"},
    {"_LimitExceeded",
     "<b>Include Drawings (unavailable)</b><p>You can only include drawings when you <br/>copy a design with "
     "20 or fewer related <br/>drawings. <br/>There are %1% drawings related to this <br/>design. Reduce the "
     "number of drawings <br/>or manually copy them.</p>"},
    {"_OOD",
     "<b>Include Drawings (unavailable)</b><p>All related drawings are out-of-date. Open and update related "
     "drawings so they can be copied with the design."},
    {"_FolderPermission",
     "<b>Include Drawings (unavailable)</b><p>All related drawings are in a project or folder where you have "
     "insufficient access.</p>"},
    {"", "<b>Include Drawings</b><p>Copies all drawings related to the selected design.</p>"},
    {"_historicCopy",
     "<b>Include Drawings</b><p>Copies all drawings that reference the <br/>selected design version.</p>",
     "<b>Include Drawings</b><p>Copies all drawings that reference the <br/>selected design change.</p>"},
    {"_OneDrawing", "<b>Include Drawings</b><p>Copy 1 drawing related to the selected design.</p>"},
    {"_OneDrawing_historicCopy",
     "<b>Include Drawings</b><p>Copy 1 drawing that references the selected design version.</p>",
     "<b>Include Drawings</b><p>Copy 1 drawing that references the selected design change.</p>"},
    {"_MultipleDrawings", "<b>Include Drawings</b><p>Copy %1% drawings related to the selected design.</p>"},
    {"_MultipleDrawings_historicCopy",
     "<b>Include Drawings</b><p>Copy %1% drawings that reference the selected design version.</p>",
     "<b>Include Drawings</b><p>Copy %1% drawings that reference the selected design change.</p>"},
    // The next four texts are for designs with drawings that are out of date. One of the last two texts in
    // this table is appended to them.
    {"_OneDrawingWithOOD_Base", "<b>Include Drawings</b><p>Copy 1 drawing related to the selected design."},
    {"_OneDrawingWithOOD_Base_historicCopy",
     "<b>Include Drawings</b><p>Copy 1 drawing that references the selected design version.",
     "<b>Include Drawings</b><p>Copy 1 drawing that references the selected design change."},
    {"_MultipleDrawingsWithOOD_Base",
     "<b>Include Drawings</b><p>Copy %1% drawings related to the selected design."},
    {"_MultipleDrawingsWithOOD_Base_historicCopy",
     "<b>Include Drawings</b><p>Copy %1% drawings that reference the selected design version.",
     "<b>Include Drawings</b><p>Copy %1% drawings that reference the selected design change."},
    {"_OneOOD", "<br/>The 1 drawing that is out-of-date <br/>will also be copied.</p>"},
    {"_MultipleOOD", "<br/>The %1% drawings that are out-of-date <br/>will also be copied.</p>"},
};

// Builds the text for an ending and puts the count in the place of %1%. For example,
// "_MultipleOOD" with 3 uses the key "IncludeDrawingsTooltip_MultipleOOD" and says that the 3
// drawings that are out-of-date will also be copied. Texts without %1% have no use for the count,
// so their callers can omit it.
Ks::IString tooltip(const Ks::HString& ending, int count = 0) {
    // The result of the search isn't checked, so the ending must be in the table. Add a new ending
    // there before a caller uses it, and append "_historicCopy" only to endings that have such an
    // entry.
    const Tooltip& found = *std::ranges::find(tooltips, ending, &Tooltip::ending);
    return withArguments(worded("IncludeDrawingsTooltip" + ending, found.english, found.rebranded),
                         {std::to_wstring(count)});
}

}  // namespace

bool DialogDestinationTask::onExecute() {
    const auto picker = QTDestinationsDlg::create(actionType, folderBrowserInfo, documentCategory);
    picker->setTitle(Ks::toQString(title));
    picker->setItems(items);
    picker->setFilter(filter);
    picker->wantToAddProjectAndFolder(wantToAddProjectAndFolder);
    picker->setFolderUrn(folderUrn);
    picker->allowLocalSelect(allowLocalSelect);
    picker->enableMultiSelect(multipleSelection);
    picker->allowCreateCopy(allowCreateCopy);
    picker->setReplacedId(replacedId);
    picker->setCustomAction(customAction);
    // Only a copy can include drawings. This has to happen before doModal, because it sets the
    // state and the tooltip with which the dialog opens.
    if (actionType == QTDestinationsDlg::eCopy)
        picker->enableIncludeDrawingsCheckbox(offerDrawings(*picker));
    // After a cancel, the result fields keep their initial values. A move also sends a canceled
    // answer with the unchanged items; a cancelled copy sends nothing.
    if (picker->doModal() == 0) {
        // Tells the pages that the files are not moved.
        if (actionType == QTDestinationsDlg::eMove)
            Ks::CloudBrowser::Browser::get()->doCopyMove(true, items, LR"({"canceled":true})");
        return true;
    }

    // With a filter nothing is copied or moved here. The caller takes the choice from these fields
    // after the task has run.
    if (!filter.empty()) {
        files = picker->getFiles();
        localChosen = picker->callForLocalOpen();
        projectId = picker->getProjectId();
        createCopyChecked = picker->checkOnCreateCopy();
        replaceAll = picker->replaceAll();
        return true;
    }
    // The destination is JSON text. Its "rootFolder" names the target folder in "fd", and its "id"
    // is compared with the source project for the analytics below.
    const Ks::IString destination = picker->getMergedProjectJson();
    requestCopyMove(destination, picker->isIncludeDrawingsChecked(), picker->isIncludePartNumbersChecked());
    if (picker->hasReferences())
        reportCrossProject(actionType == QTDestinationsDlg::eMove, picker->getSourcePrjId(),
                           Ks::JSONNode(Ks::ToHString(destination))["id"].asHString());
    return true;
}

// Sends the copy or move, records it in the transcript if it succeeds, and passes the status on in
// either case. A derived class can replace this step and still use the dialog and the
// cross-project report of onExecute.
void DialogDestinationTask::requestCopyMove(const Ks::IString& destination, bool withDrawings,
                                            bool withPartNumbers) {
    const Ks::JSONNode request(items);
    // Both marks go into the "includes" list of the first item; further items of a multiple
    // selection stay as they are. They must be added before the request is used for the transcript
    // line and turned into text for the browser.
    if (withDrawings)
        request[0]["includes"].push_back("DRAWINGS");
    if (withPartNumbers)
        request[0]["includes"].push_back("PART_NUMBERS");
    const bool moves = actionType == QTDestinationsDlg::eMove;
    // The transcript line is prepared before the call but written only after it succeeded, so a
    // failed request leaves no line that a replay would repeat.
    const Ks::JSONNode step;
    step["sourceData"] = request;
    step["folderId"] = Ks::JSONNode(Ks::ToHString(destination))["rootFolder"]["fd"];
    const Ks::IString line = CommandTranscript::workflow(moves ? "move" : "copy", step);
    const Ks::Status status =
        Ks::CloudBrowser::Browser::get()->doCopyMove(moves, request.stringify(), destination);
    // An item can bring its own "answerLine". A successful request is then recorded by recordCopy
    // with that line and the target folder, instead of by the line prepared above, so it is
    // recorded one way or the other, not twice.
    const Ks::IString answerLine = request[0]["answerLine"].asIString();
    if (status.isOk() && answerLine.empty())
        CommandTranscript::write(line);
    else if (status.isOk())
        Commands::recordCopy(step["folderId"].asHString(), answerLine);
    Commands::reportCopyMove(status);
}

// Goes through the reasons against copying drawings, and the first one that applies decides the
// tooltip. The flags in the item's JSON come first; only if none of them refuses are the drawings
// themselves counted. The result is passed to the picker by onExecute.
bool DialogDestinationTask::offerDrawings(QTDestinationsDlg& picker) const {
    const Ks::JSONNode copied(items);
    const Ks::JSONRef design = copied[0];
    // Chooses the texts about an earlier version. It is appended only to endings for which the
    // table has that variant, so "_OOD" or "_LimitExceeded" are used without it.
    const Ks::HString historic = design["isHistoricCopy"].asBool() ? "_historicCopy" : "";
    // Sets the tooltip that explains the refusal and returns false, so that a check can end the
    // method with one return statement.
    const auto refuse = [&](const Ks::HString& why, int count = 0) {
        picker.setCheckboxTooltipText(tooltip(why, count));
        QTFolderBrowser::changeIncludeDrawingsState(false);
        return false;
    };
    // For refusals caused by a service rather than by the design: it also turns on the icon of the
    // check box and sends an event with the URN of the design version.
    const auto blocked = [&](const wchar_t* by, const Ks::HString& why) {
        picker.enableIncludeDrawingsCheckBoxIcon(true);
        report(L"CWD_Workflow_Blocked", by, L"SourceUrn", design["designVersionUrn"].asIString());
        return refuse(why);
    };

    // Everything except an array of exactly one item counts as a multiple selection. The event is
    // sent whether or not the switch then allows drawings. If it does, the tooltip is the general
    // one, since drawings are counted only for a single design.
    if (!copied.isArray() || copied.size() != 1) {
        report(L"CWD_Workflows", L"MultiSelection", L"SelectedCount", std::to_wstring(copied.size()));
        if (!Ks::Utility::selworthCopyMultiSelectEnabled())
            return refuse("_MultiSelection");
        picker.setCheckboxTooltipText(tooltip(""));
        return true;
    }
    if (design["noDrawingsFound"].asBool())
        return refuse("_NoDrawingsFound" + historic);
    if (design["isCopyWorkerDown"].asBool())
        return blocked(L"CopyWorkerDown", "_CopyWorkerDown");
    if (design["isConfigDesign"].asBool())
        return refuse("_ConfiguredDesign");
    // Both states show the same tooltip and differ only in the event. If both are set, the open
    // breaker is the one reported.
    const bool breakerOpen = design["isVDMCicruitBreakerOpen"].asBool();
    if (breakerOpen || design["areDependentServicesDown"].asBool())
        return blocked(breakerOpen ? L"CopyWorkerVDMCircuitBreakerOpen" : L"CopyWorkerDependentsDown",
                       "_VDMDown");
    // Without the list of drawings or the URN of the version, nothing can be counted. Drawings are
    // then not offered, and the tooltip stays as it was.
    const Ks::JSONRef drawings = design["drawingRelationships"];
    if (!drawings.isArray() || !design.exists("designVersionUrn"))
        return false;

    Ks::CloudBrowser::CopySummary summary(design["designVersionUrn"].asHString());
    summary.generateDrawingCopySummaryData();
    const auto& hidden = summary.inaccessibleDrawingUrns;
    const int total = int(drawings.size());
    int noAccess = 0, outOfDate = 0;
    // Counts each drawing at most once, and missing access goes first. Of 5 drawings with 1
    // inaccessible and 2 others whose "toUrn" differs from "sourceToUrn", noAccess becomes 1 and
    // outOfDate 2, even if the inaccessible one is outdated as well.
    for (const Ks::JSONRef& drawing : drawings.children()) {
        if (std::count(hidden.begin(), hidden.end(), drawing["sourceFromUrn"].asHString()))
            ++noAccess;
        else if (drawing["toUrn"].asHString() != drawing["sourceToUrn"].asHString())
            ++outOfDate;
    }
    const int valid = CloudBrowserUtilities::getValidDrawingsCount(total, outOfDate, noAccess);
    // Must come before the comparison of total and outOfDate: without drawings both are 0, and the
    // user would read that all drawings are out-of-date.
    if (total == 0)
        return refuse("_NoDrawings" + historic);
    // The valid drawings are compared with the limit, but the text names all related ones. It also
    // spells out its limit of 20 in words of its own, so a change of drawingLimit needs a change
    // of that text in the table.
    if (valid > Ks::CloudBrowser::CopySummary::drawingLimit)
        return refuse("_LimitExceeded", total);
    // Inaccessible drawings aren't counted as outdated, so this holds only if every drawing is
    // accessible and out of date, such as 3 of 3. If just some are outdated, they are offered
    // together with the others.
    if (total == outOfDate)
        return refuse("_OOD");
    if (valid == 0)
        return refuse("_FolderPermission");

    // Without this switch the tooltip gives no numbers. The general text promises all drawings, so
    // it is set only if all of them are valid; otherwise the tooltip is left alone, though
    // drawings are still offered.
    if (!Ks::Utility::selworthCopyDrawingsEnabled()) {
        if (valid == total)
            picker.setCheckboxTooltipText(tooltip(historic));
        return true;
    }
    // Joins the text from one or two entries. With 3 valid drawings, 1 of them outdated, and an
    // earlier version, it takes "_MultipleDrawingsWithOOD_Base_historicCopy" with 3 and appends
    // "_OneOOD". The base texts leave their paragraph open and the appended text closes it, so
    // neither is complete alone.
    const Ks::HString one = valid == 1 ? "_OneDrawing" : "_MultipleDrawings";
    Ks::IString text = tooltip(one + (outOfDate ? "WithOOD_Base" : "") + historic, valid);
    if (outOfDate)
        text += tooltip(outOfDate == 1 ? "_OneOOD" : "_MultipleOOD", outOfDate);
    picker.setCheckboxTooltipText(text);
    return true;
}

}  // namespace Ku::Commands
