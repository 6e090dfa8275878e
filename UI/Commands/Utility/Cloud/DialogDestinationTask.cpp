/*
 * Shows a dialog for choosing a destination, then either hands the choice back or starts a copy or
 * move in the cloud. onExecute passes the task's members to the dialog. With a filter it stores
 * the picked files and options in members for the caller; without one it sends the destination to
 * requestCopyMove. For a copy, offerDrawings decides before the dialog opens whether related
 * drawings can be included, and explains this in a tooltip. The JSON text in `items` links these
 * steps: the dialog receives it, offerDrawings examines it and requestCopyMove builds the request
 * from it.
 */
#include "UI/Commands/Utility/Cloud/DialogDestinationTask.h"

#include "Platform/Base/Flags.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Utility/Cloud/CloudBrowserUtilities.h"

namespace Ku::Commands {

static const Ks::InterfaceRegister registration(DialogDestinationTask::interfaceId());

namespace {

// Applies to the drawings that count as valid: 20 are accepted, 21 are refused. The number also
// appears in the tooltip for _LimitExceeded, so both must be changed together.
constexpr int mostDrawings = 20;

void report(const wchar_t* name, const wchar_t* value, const wchar_t* attribute, const Ks::IString& text) {
    Ks::Analytics::Report report(L"CopyWithDrawings");
    report.setOption(0, value, name);
    report.addAttribute(attribute, text);
    Ks::Analytics::trackEvent(report, true);
}

// Tracks whether a copy or move with references crosses projects. The project ids are sent as
// hashes, and "cpx" is 1 if they differ. Without a destination id there is nothing to compare, so
// no event is sent.
void reportCrossProject(bool moves, const Ks::HString& source, const Ks::HString& destination) {
    if (destination.empty())
        return;
    Ks::Analytics::Report report(moves ? L"moveXRefItem" : L"copyXRefItem", {}, L"Cloud", L"CloudBrowser");
    report.setOption(0, source != destination ? L"1" : L"0", L"cpx");
    report.setOption(1, Ks::ToIString(Ks::Analytics::hash_of(source)), L"srcProjectIdHashed");
    report.setOption(2, Ks::ToIString(Ks::Analytics::hash_of(destination)), L"dstProjectIdHashed");
    AnalyticsMgr::get()->track(report);
}

/// What the check box for drawings says. In the newer vocabulary a version is called a change.
template <class... Arguments>
Ks::IString tooltip(const Ks::HString& ending, bool historic, const char* text,
                    const Arguments&... arguments) {
    // The newer words matter only for historic copies, because the other texts do not mention a
    // version. The replacement looks for "design version" literally, so a tag or line break
    // between the two words would prevent it.
    const bool newWords = historic && Ks::Utility::isVersionRebrandingEnabled();
    QString english = text;
    if (newWords)
        english.replace("design version", "design change");
    // The key must change together with the English text. For "_NoDrawings", a historic copy with
    // the newer words uses IncludeDrawingsTooltip_NoDrawings_historicCopy_ccy. A new historic text
    // therefore needs entries for both vocabularies.
    const Ks::HString key =
        "IncludeDrawingsTooltip" + ending + (historic ? "_historicCopy" : "") + (newWords ? "_ccy" : "");
    return localizedString(key, english.toStdString(), arguments...);
}

}  // namespace

bool DialogDestinationTask::onExecute() {
    const auto picker = QTDestinationsDlg::create(actionType, folderBrowserInfo, documentCategory);
    picker->setTitle(QString::fromStdWString(title));
    picker->setItems(items);
    picker->setFilter(filter);
    picker->wantToAddProjectAndFolder(wantToAddProjectAndFolder);
    picker->setFolderUrn(folderUrn);
    picker->allowLocalSelect(allowLocalSelect);
    picker->enableMultiSelect(multipleSelection);
    picker->allowCreateCopy(allowCreateCopy);
    picker->setReplacedId(replacedId);
    picker->setCustomAction(customAction);
    // Has to run before doModal, so that the check box and its tooltip are ready when the dialog
    // appears. Moves do not offer drawings.
    if (actionType == QTDestinationsDlg::eCopy)
        picker->enableIncludeDrawingsCheckbox(offerDrawings(*picker));
    // If the dialog returns 0, the members keep their values and nothing is requested. The command
    // still counts as executed.
    if (picker->doModal(false, true, false) == 0)
        return true;

    // A filter means that the caller wants to pick files. The results are left in the members, and
    // no copy or move is started.
    if (!filter.empty()) {
        files = picker->getFiles();
        localChosen = picker->callForLocalOpen();
        projectId = picker->getProjectId();
        createCopyChecked = picker->checkOnCreateCopy();
        replaceAll = picker->replaceAll();
        return true;
    }
    const Ks::IString destination = picker->getMergedProjectJson(true);
    requestCopyMove(destination, picker->isIncludeDrawingsChecked(), picker->isIncludePartNumbersChecked());
    // The event is sent even if the request reported an error, since requestCopyMove shows the
    // error itself and returns nothing.
    if (picker->hasReferences())
        reportCrossProject(actionType == QTDestinationsDlg::eMove, picker->getSourcePrjId(),
                           Ks::JSONNode(Ks::ToHString(destination))["id"].asHString());
    return true;
}

void DialogDestinationTask::requestCopyMove(const Ks::IString& destination, bool withDrawings,
                                            bool withPartNumbers) {
    // Parses a fresh copy of the text, so the additions below do not change `items`. With both
    // options, the first item gets "includes" with "DRAWINGS" and "PART_NUMBERS".
    const Ks::JSONNode request(items);
    if (withDrawings)
        request[0]["includes"].push_back("DRAWINGS");
    if (withPartNumbers)
        request[0]["includes"].push_back("PART_NUMBERS");
    const Ks::Status status = Ks::CloudBrowser::Browser::get()->doCopyMove(
        actionType == QTDestinationsDlg::eMove, request.stringify(), destination);
    if (status.isError())
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
}

// Returns whether the check box for drawings may be enabled. The tests run from general to
// specific and the first that applies determines the tooltip, so their order matters.
bool DialogDestinationTask::offerDrawings(QTDestinationsDlg& picker) const {
    const Ks::JSONNode copied(items);
    const Ks::JSONRef design = copied[0];
    const bool historic = design["isHistoricCopy"].asBool();
    // Besides setting the explanation, this switches the include state off, so that an earlier
    // choice does not remain in effect while the box is disabled.
    const auto refuse = [&](const Ks::IString& why) {
        picker.setCheckboxTooltipText(why);
        QTFolderBrowser::changeIncludeDrawingsState(false);
        return false;
    };
    // For problems with the services and not with the design: in addition to refusing, it shows an
    // icon and reports the cause for analytics.
    const auto blocked = [&](const wchar_t* by, const Ks::IString& why) {
        picker.enableIncludeDrawingsCheckBoxIcon(true);
        report(L"CWD_Workflow_Blocked", by, L"SourceUrn", design["designVersionUrn"].asIString());
        return refuse(why);
    };

    if (!copied.isArray() || copied.size() != 1) {
        report(L"CWD_Workflows", L"MultiSelection", L"SelectedCount", std::to_wstring(copied.size()));
        return refuse(
            tooltip("_MultiSelection", false,
                    "<b>Include Drawings (unavailable)</b><p>Copy a single design to include related "
                    "drawings.</p>"));
    }
    if (design["noDrawingsFound"].asBool())
        return refuse(
            historic ? tooltip("_NoDrawingsFound", true,
                               "<b>Include Drawings (unavailable)</b><p>There are no drawings that reference "
                               "the <br/>selected design version.</p>")
                     : tooltip("_NoDrawingsFound", false, "<p>No drawings found</p>"));
    if (design["isCopyWorkerDown"].asBool())
        return blocked(
            L"CopyWorkerDown",
            tooltip("_CopyWorkerDown", false,
                    "<b>Include Drawings (unavailable)</b><p>Drawing copy failed multiple times due to an "
                    "issue with dependent services. Include Drawings is temporarily unavailable. Restart "
                    "Veltra, then try again.</p>"));
    if (design["isConfigDesign"].asBool())
        return refuse(
            tooltip("_ConfiguredDesign", false,
                    "<b>Unavailable</b><p>Cannot copy related drawings for Configured Designs.</p>"));
    const bool breakerOpen = design["isVDMCicruitBreakerOpen"].asBool();
    // Both causes share one tooltip, but analytics tells them apart. If both apply, the open
    // breaker is reported.
    if (breakerOpen || design["areDependentServicesDown"].asBool())
        return blocked(
            breakerOpen ? L"CopyWorkerVDMCircuitBreakerOpen" : L"CopyWorkerDependentsDown",
            tooltip("_VDMDown", false,
                    "<b>Include Drawings (unavailable)</b><p>The service to copy related drawings is "
                    "temporarily unavailable. Check the Varnholt Health Dashboard or try again later.</p>"));
    // Without the list of drawings or the design's URN nothing can be counted. The box stays
    // disabled, and this function sets no tooltip.
    const Ks::JSONRef drawings = design["drawingRelationships"];
    if (!drawings.isArray() || !design.exists("designVersionUrn"))
        return false;

    const auto hidden =
        Ks::CloudFileUtility::getRelationshipByAccess(design["designVersionUrn"].asHString()).unreachable;
    const int total = int(drawings.size());
    int noAccess = 0, outOfDate = 0;
    for (const Ks::JSONRef& drawing : drawings.children()) {
        // Access is tested first, so a drawing that is both unreachable and out of date is counted
        // once, as unreachable. The two counts together therefore cannot exceed the total.
        if (std::count(hidden.begin(), hidden.end(), drawing["sourceFromUrn"].asHString()))
            ++noAccess;
        else if (drawing["toUrn"].asHString() != drawing["sourceToUrn"].asHString())
            ++outOfDate;
    }
    const int valid = CloudBrowserUtilities::getValidDrawingsCount(total, outOfDate, noAccess);
    // Must come before the comparison of total and outOfDate below. Without drawings both are 0,
    // and the user would be told that all drawings are out of date.
    if (total == 0)
        return refuse(
            historic
                ? tooltip("_NoDrawings", true,
                          "<b>Include Drawings (unavailable)</b><p>There are no drawings that reference "
                          "the <br/>selected design version.</p>")
                : tooltip("_NoDrawings", false,
                          "<b>Include Drawings (unavailable)</b><p>There are no drawings related <br/>to "
                          "the selected design.</p>"));
    if (valid > mostDrawings)
        return refuse(tooltip(
            "_LimitExceeded", false,
            "<b>Include Drawings (unavailable)</b><p>You can only include drawings when you <br/>copy "
            "a design with 20 or fewer related <br/>drawings. <br/>There are %1% drawings related to "
            "this <br/>design. Reduce the number of drawings <br/>or manually copy them.</p>",
            total));
    if (total == outOfDate)
        return refuse(
            tooltip("_OOD", false,
                    "<b>Include Drawings (unavailable)</b><p>All related drawings are out-of-date. Open and "
                    "update related drawings so they can be copied with the design."));
    if (valid == 0)
        return refuse(
            tooltip("_FolderPermission", false,
                    "<b>Include Drawings (unavailable)</b><p>All related drawings are in a project or folder "
                    "where you have insufficient access.</p>"));

    // With this switched off, the general text is set only if every drawing is valid. Otherwise
    // the box is enabled as well, but its tooltip is left as it is.
    if (!Ks::Utility::selworthCopyDrawingsEnabled()) {
        if (valid == total)
            picker.setCheckboxTooltipText(
                historic
                    ? tooltip(
                          "", true,
                          "<b>Include Drawings</b><p>Copies all drawings that reference the <br/>selected "
                          "design version.</p>")
                    : tooltip("", false,
                              "<b>Include Drawings</b><p>Copies all drawings related to the selected "
                              "design.</p>"));
        return true;
    }
    // The key and the English text depend on the same conditions and must stay in step. With 3
    // valid drawings the ending is "_MultipleDrawings" and the text contains %1%, which is filled
    // with 3.
    const Ks::HString one = valid == 1 ? "_OneDrawing" : "_MultipleDrawings";
    const Ks::HString words = Ks::HString("<b>Include Drawings</b><p>Copy ") +
                              (valid == 1 ? "1 drawing" : "%1% drawings") +
                              (!historic    ? " related to the selected design."
                               : valid == 1 ? " that references the selected design version."
                                            : " that reference the selected design version.");
    // If drawings are out of date, the base text has no closing tag, because the sentence added
    // below ends the paragraph. With 3 valid and 2 out of date, the key ending
    // "_MultipleDrawingsWithOOD_Base" is followed by the text for "_MultipleOOD".
    Ks::IString text = outOfDate == 0 ? tooltip(one, historic, (words + "</p>").c_str(), valid)
                                      : tooltip(one + "WithOOD_Base", historic, words.c_str(), valid);
    if (outOfDate == 1)
        text +=
            tooltip("_OneOOD", false, "<br/>The 1 drawing that is out-of-date <br/>will also be copied.</p>");
    else if (outOfDate > 1)
        text +=
            tooltip("_MultipleOOD", false,
                    "<br/>The %1% drawings that are out-of-date <br/>will also be copied.</p>", outOfDate);
    picker.setCheckboxTooltipText(text);
    return true;
}

}  // namespace Ku::Commands
