/*
 * Lets the user choose what a design copy takes along and where it goes, then sends the copy
 * request. The constructor builds the widgets, proposes a destination and fills the rows before
 * any summary data exists. Toggling an option marks it busy; a timer then generates the missing
 * part of m_copySummary, checks whether the option is possible and refills the rows. The checks
 * can disable boxes and the counts depend on that, so the checks have to run first. m_destination
 * and m_computing together decide whether OK is enabled.
 */
#include "UI/Commands/Documents/Copy/QTCopyDocumentDialog.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/ProjectForNewFiles.h"
#include "UI/Client/Dialogs/QtDialogEvents.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/Copy/CopyPrompts.h"
#include "UI/Commands/FolderBrowser/QTFolderSelectionDlg.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QDateTime>
#include <QtCore/QTimer>
#include <QtGui/QTextDocument>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;
using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::CopySummary;

namespace {

// The fixed size keeps the space free while there is no picture, so a row doesn't shift when an
// icon appears.
QLabel* makeIcon() {
    auto* const icon = new QLabel;
    icon->setFixedSize(16, 16);
    return icon;
}

/// Shows a picture, or none if `picture` is null. Names in the tooltip are escaped, so a tooltip with an
/// escaped character is shown as rich text.
void showIcon(QLabel* label, const char* picture, const QString& tooltip) {
    label->setPixmap(picture ? Theme::get()->picture(picture, 16) : QPixmap());
    // The tag makes Qt decode escaped characters: shown as plain text, a name would read "A &amp;
    // B" instead of "A & B".
    label->setToolTip(tooltip.contains('&') && !Qt::mightBeRichText(tooltip) ? "<qt>" + tooltip : tooltip);
    label->setAccessibleName(tooltip);
}

// Returns the warning for the designs row. An empty text for zero makes Row::show leave out the
// icon, and the two functions below follow the same rule.
QString outOfDateComponentsText(int count) {
    if (count == 0)
        return {};
    if (count == 1)
        return localizedQString(
            "DeepCopyDialog_CopySummary_Component_Tooltip",
            "1 external component is not latest. It will be copied from\nthe point in history "
            "which is being referenced by the parent\nassembly or update it before copying the "
            "parent assembly.");
    return localizedQString(
        "DeepCopyDialog_CopySummary_Components_Tooltip",
        "%1% external components are not latest. They will be copied from\nthe point in history "
        "which is being referenced by the parent\nassembly or update them before copying the "
        "parent assembly.",
        count);
}

QString outOfDateDrawingsText(const std::vector<Ks::IString>& drawings) {
    if (drawings.empty())
        return {};
    Ks::IString names;
    for (const Ks::IString& name : drawings)
        names += Ks::Strings::sanitizeName(name) + L" \n";
    if (drawings.size() == 1)
        return localizedQString(
            "DeepCopyDialog_CopySummary_Drawing_Tooltip",
            "The following drawing is out-of-date and cannot be copied. \nOpen it and update "
            "before copying.\n %1%",
            names);
    return localizedQString(
        "DeepCopyDialog_CopySummary_Drawings_Tooltip",
        "The following drawings are out-of-date and cannot be copied. \nOpen them and update "
        "before copying.\n %1%",
        names);
}

QString inaccessibleText(int count) {
    if (count == 0)
        return {};
    if (count == 1)
        return localizedQString(
            "DeepCopyDialog_CannotCopyComponent_Tooltip",
            "There is %1% inaccessible document related to this assembly.\nIt can be a child "
            "component or a drawing that has been deleted or\nis located in a project or folder "
            "to which you do not have sufficient\naccess. You can contact the project admin to "
            "request access.",
            count);
    return localizedQString(
        "DeepCopyDialog_CannotCopyComponents_Tooltip",
        "There are %1% inaccessible documents related to this assembly.\nThese can be child "
        "components or drawings that have been deleted or\nare located in a project or folder to "
        "which you do not have sufficient\naccess. You can contact the project admin to request "
        "access.",
        count);
}

// Writes the line only if the option is on or the environment variable equals YES in any letter
// case. The zeros in the time format are literal, so 345 milliseconds are logged as .345000.
void logStart() {
    if (Ks::GeneralOptionGroup::get()->logApphomePerfomance() ||
        Ks::Strings::equalIgnoringCase(Ks::OS::platformGetEnvironmentVariable("APPLOG_FOR_PERFORMANCE"),
                                       L"YES"))
        appLog(Ks::LogType::information,
               "Selworth :: Copy Documents Workflow - Start " +
                   QDateTime::currentDateTime().toString("yyyy-MMM-dd HH:mm:ss.zzz000").toStdString());
}

}  // namespace

// ---- layout

QTCopyDocumentDialog::QTCopyDocumentDialog(const Ks::JSONNode& request, const Ks::HString& versionUrn,
                                           std::shared_ptr<Ks::CloudBrowser::File> file)
    : m_copyRequest(request.duplicate()), m_file(std::move(file)), m_copySummary(versionUrn) {
    using namespace DialogParts;
    setObjectName("QtCopyDocumentDialog");
    QVBoxLayout* const column =
        addHeader(this, localizedQString("DeepCopyDialog_Heading", "<b>Copy</b>"), 400);
    addText(column, localizedQString("DeepCopyDialog_DesignName", "Parent design: <b>%1%</b>", shownName()));
    addOption(
        column, m_components, "includeExternalComponents",
        localizedQString("DeepCopyDialog_CopyChildComponents", "Copy external child components"),
        localizedQString("DeepCopyDialog_CopyChildComponentsCheckbox_Tooltip",
                         "Select to copy all child components along with the parent design. \nUnselect to "
                         "reuse all child external components."),
        localizedQString("DeepCopyDialog_computeProcessTooltip_Tooltip",
                         "Computing the number of external child components that will be copied. \nThe "
                         "number will be shown when the process is complete."));
    addOption(
        column, m_drawings, "includeDrawings",
        localizedQString("DeepCopyDialog_CopyRelatedDrawings", "Copy related drawings"),
        localizedQString("DeepCopyDialog_CopyRelatedDrawingsCheckbox_Tooltip",
                         "Select to copy all drawings related to the parent design."),
        localizedQString("DeepCopyDialog_computeDrawingsProcessTooltip",
                         "Computing the number of drawings that will be copied. \nThe number will be shown "
                         "when the process is complete."));
    addDestination(column);

    m_copied = addSection(column, "copySummaryButton");
    m_designsRow = m_copied.addRow(localizedQString("DeepCopyDialog_Designs", "Designs: "));
    m_drawingsRow = m_copied.addRow(localizedQString("DeepCopyDialog_Drawings", "Drawings: "));
    m_reused = addSection(column, "reuseSummaryButton");
    m_libraryRow =
        m_reused.addRow(localizedQString("DeepCopyDialog_librayComponent", "Library components: "));
    m_otherProjectsRow =
        m_reused.addRow(localizedQString("DeepCopyDialog_OtherProjects", "Of other projects: "));
    m_leftOut = addSection(column, "cannotCopyButton");
    m_inaccessibleRow = m_leftOut.addRow(
        localizedQString("DeepCopyDialog_ComponentsNotAccessible", "Documents not accessible: "));

    QHBoxLayout* const buttons = addButtonRow(column);
    m_cancelButton = addButton(buttons, "cancelButton", localizedQString("DeepCopyDialog_Cancel", "Cancel"));
    m_okButton = addButton(buttons, "okButton", localizedQString("DeepCopyDialog_OK", "OK"), true);
    connect(m_cancelButton, &QPushButton::clicked, this, &QTCopyDocumentDialog::_onCancelClicked);
    connect(m_okButton, &QPushButton::clicked, this, &QTCopyDocumentDialog::_onOkClicked);

    // While the home tab is shown, the data panel is hidden, so the design's own folder is proposed first.
    const auto panelFolder = Ks::CloudBrowser::folderForNewFiles(
        Browser::get()->getCachedFolderById(Commands::DataPanel::getCurrentFolderUrn()));
    const auto ownFolder = Ks::CloudBrowser::folderForNewFiles(m_file->parent());
    const bool isAtHome = Commands::HomeTabSelectionUtility::isHomeTabShown();
    // setDestination refuses a missing or read-only folder, and then the other one is tried. If
    // both are refused, m_destination stays empty. This has to come after the buttons are made,
    // since setDestination also updates OK.
    if (!setDestination(isAtHome ? ownFolder : panelFolder))
        setDestination(isAtHome ? panelFolder : ownFolder);
    // No box is checked yet, so at this point just a blocked or a configured design can disable
    // the options. Only the parent design is counted, and the heading starts as "Copy Summary
    // (1)".
    _toggleCheckBoxesVisibility();
    _updateWidgets();
    // setDestination updates the button just when it accepts a folder. If neither folder was
    // accepted, this call is what disables OK.
    updateOkButton();
    setupUI();
}

// The lambdas keep a reference to the option, so it has to be a member that lives as long as the
// dialog. With the dialog as context, a pending timer is dropped when the dialog is destroyed.
void QTCopyDocumentDialog::addOption(QVBoxLayout* column, Option& option, const char* objectName,
                                     const QString& text, const QString& tooltip,
                                     const QString& busyTooltip) {
    option.box = new QCheckBox(text);
    option.box->setObjectName(objectName);
    option.box->setToolTip(tooltip);
    option.icon = makeIcon();
    auto* const row = new QHBoxLayout;
    row->addWidget(option.box);
    row->addWidget(option.icon);
    row->addStretch();
    column->addLayout(row);
    // Runs for checking and unchecking, since both change the counts. The box can be toggled again
    // before the timer fires: two quick clicks raise m_computing to 2, the first timer lowers it
    // to 1, and OK stays disabled until the second is done.
    connect(option.box, &QCheckBox::toggled, this, [this, &option, busyTooltip] {
        showIcon(option.icon, "progress", busyTooltip);
        ++m_computing;
        updateOkButton();
        // Delayed, so that the icon is painted first.
        QTimer::singleShot(100, this, [this, &option] {
            generateCopySummary();
            // The busy icon has to go before the checks run, because they may put a warning and
            // its tooltip on the same label.
            showIcon(option.icon, nullptr, {});
            _toggleCheckBoxesVisibility();
            _updateWidgets();
            // Unfolds the sections, so that the new totals are seen with their rows. The reuse
            // section opens just for components, since drawings add nothing to it.
            for (const Section* section : {&m_copied, &m_leftOut})
                section->header->setChecked(true);
            if (m_components.applies())
                m_reused.header->setChecked(true);
            --m_computing;
            updateOkButton();
        });
    });
}

void QTCopyDocumentDialog::addDestination(QVBoxLayout* column) {
    m_destinationText = new QLineEdit;
    m_destinationText->setReadOnly(true);
    m_destinationText->setFocusPolicy(Qt::NoFocus);
    // This is shown if the user can't write to the folders that would be proposed.
    m_destinationText->setPlaceholderText(
        localizedQString("DeepCopyDialog_NoDestination", "Choose a folder"));
    auto* const row = new QHBoxLayout;
    row->addWidget(new QLabel(localizedQString("DeepCopyDialog_Destination", "Destination")));
    row->addWidget(m_destinationText, 1);
    QPushButton* const change = DialogParts::addButton(row, "destinationButton", {});
    change->setIcon(Theme::get()->picture("folder", 16));
    change->setToolTip(localizedQString("QTDestinationsDlg_ChangeLocation", "Change Location"));
    change->setAccessibleName(change->toolTip());
    connect(change, &QPushButton::clicked, this, &QTCopyDocumentDialog::_onDestinationClicked);
    column->addLayout(row);
}

// A section is a checkable button above a widget with a three-column grid for name, count and
// icon. The struct holds plain pointers, so copies of it refer to the same widgets.
QTCopyDocumentDialog::Section QTCopyDocumentDialog::addSection(QVBoxLayout* column, const char* objectName) {
    const Section section{new QPushButton, new QWidget};
    section.header->setObjectName(objectName);
    section.header->setProperty("look", "section");
    // In a dialog, a push button is auto-default unless told otherwise and could then react to
    // Enter in place of OK.
    section.header->setAutoDefault(false);
    section.header->setCheckable(true);
    auto* const grid = new QGridLayout(section.list);
    grid->setContentsMargins(28, 0, 12, 0);
    grid->setColumnStretch(0, 1);
    column->addWidget(section.header);
    column->addWidget(section.list);
    const auto unfold = [section](bool open) {
        section.header->setIcon(Theme::get()->picture(open ? "arrow-down" : "arrow-right", 12));
        section.list->setVisible(open);
    };
    connect(section.header, &QPushButton::toggled, section.list, unfold);
    // A new button is unchecked and sends no signal for that, so the folded state with its arrow
    // is set by hand.
    unfold(false);
    return section;
}

QTCopyDocumentDialog::Row QTCopyDocumentDialog::Section::addRow(const QString& name) const {
    auto* const grid = static_cast<QGridLayout*>(list->layout());
    // A row puts three items into the grid, so the count gives the next free line: 0 items give 0,
    // 3 give 1 and 6 give 2. A fourth item per row would break this.
    const int line = grid->count() / 3;
    const Row row{new QLabel, makeIcon()};
    grid->addWidget(new QLabel(name), line, 0);
    grid->addWidget(row.count, line, 1, Qt::AlignRight);
    grid->addWidget(row.icon, line, 2);
    return row;
}

Ks::IString QTCopyDocumentDialog::shownName() const {
    return Ks::Strings::sanitizeName(Ks::ToIString(m_file->name()));
}

// ---- the destination

void QTCopyDocumentDialog::_onDestinationClicked() {
    QTFolderSelectionDlg picker(this);
    picker.setTitle(localizedQString("QTDestinationsDlg_ChangeLocation", "Change Location"));
    picker.wantToAddProjectAndFolder(true);
    picker.wantToShowNewProjectBtn(true);
    picker.setFolderUrn(m_destination ? m_destination->id() : Ks::HString());
    if (picker.doModal() != 0)
        setDestination(picker.getFolder());
    raise();
}

// Checks first and changes nothing if it refuses, so a caller can try another folder or keep the
// old destination.
bool QTCopyDocumentDialog::setDestination(const std::shared_ptr<Ks::CloudBrowser::Folder>& folder) {
    if (!folder || !folder->permission(Ks::CloudBrowser::Actions::WRITE_ACTION))
        return false;
    m_destination = folder;
    const QString path = QTFolderSelectionDlg::displayPath(folder);
    // The project's name is left out, since there is no room for it.
    const QString belowProject = path.section(" > ", 1);
    // The first part of the path is dropped: "Project > Parts > Bolts" becomes "Parts > Bolts". A
    // path with nothing below the project leaves an empty text, and then the whole path is shown.
    m_destinationText->setText(belowProject.isEmpty() ? path : belowProject);
    // The path is escaped only when Qt would take a folder name for markup, because a plain
    // tooltip would show the escapes literally.
    m_destinationText->setToolTip(Qt::mightBeRichText(path) ? "<qt>" + path.toHtmlEscaped() : path);
    updateOkButton();
    return true;
}

void QTCopyDocumentDialog::updateOkButton() const {
    m_okButton->setEnabled(m_destination && m_computing == 0);
}

// ---- the summary

void QTCopyDocumentDialog::generateCopySummary() {
    // The flag is set just when the box is checked, so each part is generated once per dialog.
    // Unchecking and checking again uses the stored data.
    if (m_drawings.box->isChecked() && !std::exchange(m_drawings.generated, true))
        m_copySummary.generateDrawingCopySummaryData();
    if (m_components.box->isChecked() && !std::exchange(m_components.generated, true))
        m_copySummary.generateDesignCopySummaryData();
}

// Both tests are needed: disable leaves the check mark in place, so a checked box can stand for an
// option that isn't possible.
bool QTCopyDocumentDialog::Option::applies() const {
    return box->isEnabled() && box->isChecked();
}

// With the defaults, the icon and its tooltip are cleared. Nothing in this class enables a box
// again, so a disabled option stays out while the dialog lives.
void QTCopyDocumentDialog::Option::disable(const char* picture, const QString& why) const {
    box->setEnabled(false);
    showIcon(icon, picture, why);
}

void QTCopyDocumentDialog::Row::show(int number, const QString& warning) const {
    count->setNum(number);
    showIcon(icon, warning.isEmpty() ? nullptr : "warning", warning);
}

// A blocked or a configured design rules out both options, so these cases are tested first and end
// the method. The reason is put on the components icon alone, and whyIncomplete relies on that.
void QTCopyDocumentDialog::_toggleCheckBoxesVisibility() const {
    const Ks::JSONRef design = m_copyRequest[0];
    if (Commands::isCopyBlocked(design)) {
        m_components.disable("error",
                             localizedQString("DeepCopyDialog_ServiceUnavailable_Tooltip",
                                              "<b>Copying related data</b> is currently not available. A "
                                              "required service is \ncurrently offline. Please try again in "
                                              "a few minutes or continue \ncopying %1% without related data.",
                                              shownName()));
        return m_drawings.disable();
    }
    if (design["isConfigDesign"].asBool()) {
        m_components.disable("warning",
                             localizedQString("DeepCopyDialog_CurrentDesignIsConfig_Tooltip",
                                              "%1% is a configured design. Copying child components\nis "
                                              "currently not available for configured designs.",
                                              shownName()));
        return m_drawings.disable();
    }
    // The data for an unchecked box may not be generated yet. It would look like a design without
    // components and disable the box too early.
    if (m_components.box->isChecked())
        _validateXrefsAndManageCheckboxVisibility();
    if (m_drawings.box->isChecked())
        _validateDrawingsAndManageCheckboxVisibility();
}

// Finds the first reason that rules out copying components; later ones aren't looked at. The last
// case, no components at all, is reached just when none are unresolved. A design with nothing but
// reused components passes it.
void QTCopyDocumentDialog::_validateXrefsAndManageCheckboxVisibility() const {
    const CopySummary& summary = m_copySummary;
    // Stays empty when copying is possible. The text about too many components states 200
    // literally, so it has to be changed together with CopySummary::xrefLimit.
    QString why;
    if (summary.unresolvedCount)
        why = localizedQString(
            "DeepCopyDialog_UnresolvedComponents_Tooltip",
            "External child components cannot be copied because the parent assembly\ncontains %1% "
            "unresolved components. Open the parent assembly\nthen right-click on the unresolved "
            "components to see why they're\nunresolved and to resolve them. Or continue copying "
            "the parent\nassembly without copying child components.",
            summary.unresolvedCount);
    else if (summary.hasECadFile)
        why = localizedQString(
            "DeepCopyDialog_containsEcadComponents",
            "<b>%1%</b> contains electronics designs as child components. Copying child "
            "components\n is currently not available for designs that have electronics components",
            shownName());
    else if (summary.hasManyformFile)
        why = localizedQString(
            "DeepCopyDialog_containsManyformComponents",
            "<b>%1%</b> contains components thats are linked to an external CAD source. Copying "
            "child components\n is currently disabled for this scenario.",
            shownName());
    else if (summary.xrefCount() > CopySummary::xrefLimit)
        why = localizedQString(
            "DeepCopyDialog_componentsCountExceeded",
            "External child components cannot be copied because the number \nexceeds the maximum "
            "of 200. Uncheck \"Copy external child \ncomponents\" to continue copying the parent "
            "assembly and reuse all \nexternal child components. Or you can use \"Export\" from "
            "the File \nmenu to create an archive of the parent assembly and all external \nchild "
            "components.");
    else if (summary.xrefCount() + summary.reuseCount() == 0)
        why = localizedQString("DeepCopyDialog_NoRelatedChildComponentsData_Tooltip",
                               "The parent design has no child components.");
    // Disabling makes applies() false, so the components no longer count in _updateWidgets or go
    // into the request, even though the box keeps its check mark.
    if (!why.isEmpty())
        m_components.disable("warning", why);
}

// Exactly drawingLimit drawings are still allowed. If there are related drawings but none is
// valid, the box is disabled without an icon, because the warnings of the drawings row and the
// inaccessible row tell the reason.
void QTCopyDocumentDialog::_validateDrawingsAndManageCheckboxVisibility() const {
    if (m_copySummary.validDrawingUrns.size() > CopySummary::drawingLimit)
        m_drawings.disable("warning", Commands::drawingLimitText());
    else if (m_copySummary.drawings.empty())
        m_drawings.disable("warning", localizedQString("DeepCopyDialog_NoRelatedDrawings_Tooltip",
                                                       "No related drawings found."));
    else if (m_copySummary.validDrawingUrns.empty())
        m_drawings.disable();
}

/// Copies are only counted for options that are checked and enabled. What can't be copied is shown for all
/// checked options.
void QTCopyDocumentDialog::_updateWidgets() const {
    const CopySummary nothing({});
    const CopySummary& components = m_components.applies() ? m_copySummary : nothing;
    // Tests the check mark alone, because drawings that are all out of date disable the box, and
    // their names still have to appear in the warning.
    const CopySummary& wantedDrawings = m_drawings.box->isChecked() ? m_copySummary : nothing;
    // The 1 is the parent design itself. With 4 components to copy and 2 valid drawings, the rows
    // show 5 and 2 and the heading shows 7.
    const int designs = 1 + components.xrefCount();
    const int drawings = m_drawings.applies() ? int(m_copySummary.validDrawingUrns.size()) : 0;
    // Unresolved components disable their box, so applies() would be false exactly when this
    // number matters. With 2 unresolved components and 1 inaccessible drawing, the total is 3.
    const int inaccessible = (m_components.box->isChecked() ? m_copySummary.unresolvedCount : 0) +
                             int(wantedDrawings.inaccessibleDrawingUrns.size());
    m_copied.header->setText(
        localizedQString("DeepCopyDialog_CopySummary", "Copy Summary (%1%)", designs + drawings));
    m_designsRow.show(designs, outOfDateComponentsText(components.outOfDateXrefCount));
    m_drawingsRow.show(drawings, outOfDateDrawingsText(wantedDrawings.outOfDateDrawingNames));
    m_reused.header->setText(
        localizedQString("DeepCopyDialog_Reuse", "Reuse Summary (%1%)", components.reuseCount()));
    m_libraryRow.show(components.libraryCount);
    m_otherProjectsRow.show(components.otherProjectCount);
    m_leftOut.header->setText(
        localizedQString("DeepCopyDialog_CannotCopy", "Cannot Copy (%1%)", inaccessible));
    m_inaccessibleRow.show(inaccessible, inaccessibleText(inaccessible));
}

// ---- OK and Cancel

void QTCopyDocumentDialog::_onOkClicked() {
    accept();
    // The entries go into the dialog's own duplicate of the request, so the caller's JSON stays as
    // it was.
    if (m_drawings.applies())
        m_copyRequest[0]["includes"].push_back("DRAWINGS");
    if (m_components.applies())
        m_copyRequest[0]["includes"].push_back("XREFS");
    logStart();
    // m_destination needs no test here, because OK is disabled as long as it is empty.
    const Ks::Status status = Browser::get()->doCopyMove(false, m_copyRequest.stringify(),
                                                         m_destination->mergedProjectJson().toIString());
    Commands::reportCopyMove(status);
    fetchDialogDetails();
}

void QTCopyDocumentDialog::_onCancelClicked() {
    reject();
    Commands::cancelCopy(m_copyRequest);
    fetchDialogDetails();
}

// ---- transcripts

bool QTCopyDocumentDialog::isChildComponentCheckBoxChecked() const {
    return m_components.box->isChecked();
}

bool QTCopyDocumentDialog::isCopyDrawingsCheckBoxChecked() const {
    return m_drawings.box->isChecked();
}

// click() acts like the user: it does nothing on a disabled box, and otherwise starts the delayed
// computation. The counts are thus not up to date yet when this returns.
void QTCopyDocumentDialog::clickCopyChildComponentCheckbox() const {
    m_components.box->click();
}

void QTCopyDocumentDialog::clickCopyDrawingsCheckbox() const {
    m_drawings.box->click();
}

void QTCopyDocumentDialog::autoButtonClick(const QString& objectName) const {
    DialogParts::replayClick(this, objectName);
}

Ks::IString QTCopyDocumentDialog::whyIncomplete(bool components, bool drawings) const {
    const CopySummary& summary = m_copySummary;
    // A design that has no components loses nothing, so its tooltip isn't a reason. This can be
    // told only after the data was generated.
    const bool hasNoComponents =
        m_components.generated && summary.xrefCount() + summary.reuseCount() + summary.unresolvedCount == 0;
    // If just drawings are asked for, the components tooltip is still read as long as no drawing
    // data exists: a blocked or configured design disables both boxes and explains it there.
    QStringList reasons;
    // What prevents both options is only told at the first one.
    if ((components || !m_drawings.generated) && !m_components.box->isEnabled() && !hasNoComponents)
        reasons << m_components.icon->toolTip();
    // Without related drawings, nothing is left out. Otherwise the texts tell why the box is
    // disabled, which drawings are out of date and how many documents are inaccessible.
    if (drawings && !summary.drawings.empty())
        reasons << m_drawings.icon->toolTip() << m_drawingsRow.icon->toolTip()
                << m_inaccessibleRow.icon->toolTip();
    // Tooltips that aren't set add empty entries, which would become blank lines in the result.
    reasons.removeAll({});
    return Ks::ToIString(reasons.join("\n").toStdString());
}

// Does nothing outside recording and replaying. The values are read back from the widgets, so the
// event holds what the user saw, for example "Copy Summary (7)" and not the bare number.
void QTCopyDocumentDialog::fetchDialogDetails() const {
    if (!Ks::TranscriptMgr::get()->recording() && !Ks::TranscriptMgr::get()->replaying())
        return;
    const auto flag = [](bool value) { return value ? "true" : "false"; };
    // The keys are built from one name, as in "designsCount" and "isDesignsWarningIconVisible".
    const auto is = [](Ks::HString name) {
        // Replaces one character at position 0 with its upper-case form, so "designs" becomes
        // "isDesigns".
        return "is" + name.replace(0, 1, 1, char(QChar::toUpper(char32_t(name[0]))));
    };
    const auto option = [&](const Ks::JSONRef& into, const Option& each, const Ks::HString& name) {
        into[is(name) + "Enabled"] = flag(each.box->isEnabled());
        // Written with applies(), so a box that is checked but disabled is reported as "false",
        // unlike in isChildComponentCheckBoxChecked.
        into[is(name) + "Checked"] = flag(each.applies());
        into[name + "Tooltip"] = each.box->toolTip().toStdString();
        into[name + "IconTooltip"] = each.icon->toolTip().toStdString();
    };
    const auto row = [&](const Ks::JSONRef& into, const Row& each, const Ks::HString& name) {
        into[name + "Count"] = each.count->text().toStdString();
        into[is(name) + "WarningIconVisible"] = flag(!each.icon->pixmap().isNull());
        into[name + "WarningIconTooltip"] = each.icon->toolTip().toStdString();
    };
    const Ks::JSONNode details("{}");
    details["fileName"] = m_file->name();
    details["destinationDisplayPath"] = m_destinationText->text().toStdString();
    details["destinationTooltip"] = m_destinationText->toolTip().toStdString();
    option(details["includeExternalComponents"], m_components, "childComponentsCheckbox");
    option(details["includeDrawings"], m_drawings, "copyDrawingsCheckbox");
    details["copySummaryWidget"]["TotalCopyCount"] = m_copied.header->text().toStdString();
    row(details["copySummaryWidget"], m_designsRow, "designs");
    row(details["copySummaryWidget"], m_drawingsRow, "drawings");
    details["reuseSummaryWidget"]["TotalReuseCount"] = m_reused.header->text().toStdString();
    row(details["reuseSummaryWidget"], m_libraryRow, "libraryComponents");
    row(details["reuseSummaryWidget"], m_otherProjectsRow, "otherProjectComponents");
    details["cannotCopyWidget"]["TotalCannotCopyCount"] = m_leftOut.header->text().toStdString();
    row(details["cannotCopyWidget"], m_inaccessibleRow, "componentsNotAccessible");
    details["isOkButtonEnabled"] = flag(m_okButton->isEnabled());
    details["isCancelButtonEnabled"] = flag(m_cancelButton->isEnabled());
    QtDialogEvent event("QtCopyDocumentDialog", details);
    QtDialogEventSource::get()->fireDialogEvent(event);
}

}  // namespace Ku
