/*
 * Creates the controls of the save dialog from `m_question` and later fits the dialog's height to
 * them. `build` runs once from top to bottom, and the order of its calls is the order on the
 * screen. A part that the question doesn't offer isn't created, so code that runs later has to
 * test the pointers of optional controls. `m_contentLayout` is the shared cursor: labels, hints
 * and most fields go into the section it points to. `setLocationExpanded` then folds or unfolds
 * the folder browser and ends in `fitHeight`, which sets the limits for the user's own resizing.
 */
#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"

#include "Platform/Base/Flags.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/VersionTexts.h"

#include <QtGui/QScreen>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;
using Commands::Resources;
using Intent = SaveDialogSubdialogIntent;

namespace {

/// The height of the lines that show a place, and of the buttons beside them.
constexpr int placeHeight = 28;

/// Returns a tooltip for a kind of export.
QString exportTooltip(const char* key, const Ks::HString& english, const Ks::HString& rebranded) {
    // This tail is appended to both wordings, so each of them has to end in such a way that "and
    // saves it to your device" continues its sentence. The callers end theirs with "document
    // <br>".
    constexpr const char* steps =
        "and saves it to your device.<br><br>Enter a name, select the file type, specify the <br>location, "
        "then click Export.";
    return Ks::toQString(Commands::worded(key, english + steps, rebranded + steps));
}

}  // namespace

// The section must exist before the first control, since `addLabel` and `addHint` write to
// `m_contentLayout` without a check. The buttons come last, because `buildButtons` looks at
// `m_hideableUI` to decide whether New Project and New Folder are needed, and only `buildLocation`
// creates that widget.
void QTSaveFileOptions::build() {
    m_mainLayout = new QVBoxLayout(this);
    m_mainLayout->setContentsMargins(24, 20, 24, 20);
    m_mainLayout->setSpacing(12);
    m_mainLayout->addLayout(buildTitle());

    beginSection();
    if (m_question.isExport)
        buildConfigExport();
    buildName();
    if (!m_question.filters.empty())
        buildFileTypes();
    if (m_question.offerPartNumber)
        buildPartNumber();
    if (m_question.cloud.intent != Intent::notOffered) {
        buildLocation();
        // `buildLocation` has added the list of projects. All further controls are below it.
        beginSection();
    }
    if (m_question.local.intent != Intent::notOffered)
        buildLocalTarget();
    buildOptions();
    buildButtons();
}

/// Starts a new section below all existing controls.
void QTSaveFileOptions::beginSection() {
    // The previous section stays in `m_mainLayout`, which owns it. Only the pointer moves on, so
    // nothing can be added to the older section through it any more.
    m_contentLayout = new QVBoxLayout;
    m_contentLayout->setSpacing(6);
    m_mainLayout->addLayout(m_contentLayout);
}

QLabel* QTSaveFileOptions::addLabel(const Ks::IString& text, const char* objectName) {
    auto* label = new QLabel(Ks::toQString(text), this);
    label->setObjectName(objectName);
    // These 6 pixels come on top of the section's own spacing of 6. A caption thus stands closer
    // to its field below than to the control above it.
    m_contentLayout->addSpacing(6);
    m_contentLayout->addWidget(label);
    return label;
}

// Creates a hint that is hidden and empty, so it takes no room until `showHint` gives it a text.
QLabel* QTSaveFileOptions::addHint(const char* objectName, const char* look) {
    auto* label = new QLabel(this);
    label->setObjectName(objectName);
    label->setProperty("look", look);
    // Hints can contain names that users have typed, such as the name of a project. As plain text,
    // a name with "<b>" in it appears as it was typed.
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->hide();
    m_contentLayout->addWidget(label);
    return label;
}

// The text alone decides about visibility: an empty one hides the label. Showing or hiding a hint
// changes the height that the dialog needs, but this method doesn't refit it. `onProjectSelected`,
// for example, does so after it has set its hints.
void QTSaveFileOptions::showHint(QLabel* label, const QString& text) {
    // A hint is missing when its part of the dialog wasn't built, so callers needn't know which
    // parts the question offered.
    if (!label)
        return;
    label->setText(text);
    label->setVisible(!text.isEmpty());
}

// The two offers are independent of each other: the dialog can show the list of types, the check
// box, both or neither. A control that isn't offered keeps its pointer unset.
void QTSaveFileOptions::buildConfigExport() {
    const ConfigExport& options = m_question.configExport;
    if (options.isConfiguredDesign) {
        m_configExportType = new QComboBox(this);
        m_configExportType->setObjectName("configExportType");
        const auto add = [this](const Ks::ImageResource* image, const QString& name, ConfigExport::Type type,
                                const QString& tooltip) {
            // The type is stored as the item's data, so a reader can use that and needn't rely on
            // the order of the rows.
            m_configExportType->addItem(QIcon(QString::fromStdString(image->localPath().string())), name,
                                        int(type));
            // `addItem` has no parameter for a tooltip, so it is set on the row just appended.
            // That is `count() - 1`: row 0 after the first call and row 1 after the second.
            m_configExportType->setItemData(m_configExportType->count() - 1, tooltip, Qt::ToolTipRole);
        };
        add(Resources::ConfiguredFileImage(), localizedQString("ConfigExportTypeCD", "Configured Design"),
            ConfigExport::configuredDesign,
            exportTooltip("ExportDCTooltipMenu",
                          "<b>Configured Design</b><br><br>Exports the latest version of the Configured "
                          "<br>Design as a separate Configured Design document <br>",
                          "<b>Configured Design</b><br><br>Exports the latest change of the Configured "
                          "<br>Design as a separate Configured Design document <br>"));
        add(Resources::ConfigurationFileImage(),
            localizedQString("ConfigExportTypeActiveConfig", "Active Configuration"),
            ConfigExport::activeConfiguration,
            exportTooltip("ExportActiveTooltipMenu",
                          "<b>Active Configuration</b><br><br>Exports the latest version of the Active "
                          "<br>Configuration as a Standard Design document <br>",
                          "<b>Active Configuration</b><br><br>Exports the latest change of the Active "
                          "<br>Configuration as a Standard Design document <br>"));
        m_contentLayout->addWidget(m_configExportType);
    }
    if (options.offerConfiguredDesigns) {
        m_ExportAsConfiguredDesignsButton =
            new QCheckBox(localizedQString("dlgSaveFileOptions_ExportAsConfiguredDesigns",
                                           "Export configured components as Configured Designs"),
                          this);
        m_ExportAsConfiguredDesignsButton->setObjectName("ExportAsConfiguredDesignsButton");
        m_contentLayout->addWidget(m_ExportAsConfiguredDesignsButton);
    }
}

void QTSaveFileOptions::buildName() {
    addLabel(localizedString("dlgSaveFileOptions_Name", "Name") + L":", "labelName");
    m_editName = new QLineEdit(this);
    m_editName->setObjectName("editName");
    m_editName->setAccessibleName(localizedQString("dlgSaveFileOptions_Name", "Name"));
    m_contentLayout->addWidget(m_editName);
    m_labelNameWarning = addHint("labelWarning", "error");
    // It has always room for a line. Otherwise the projects below would move while the user clicks one.
    m_labelNameWarning->setMinimumHeight(m_labelNameWarning->fontMetrics().height());
    // `addHint` hides the label, and a layout normally gives the room of a hidden widget to
    // others, whatever its minimum height. Retaining the size prevents that. `sizePolicy()`
    // returns a copy, so the change only takes effect with `setSizePolicy`.
    QSizePolicy policy = m_labelNameWarning->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    m_labelNameWarning->setSizePolicy(policy);
    m_hiddenFileLabelWarning = addHint("hiddenFileLabelWarning", "warning");
}

// The list of types is still empty when this method returns. The icon and the text for the status
// start hidden and can be shown separately.
void QTSaveFileOptions::buildFileTypes() {
    addLabel(localizedString("dlgSaveFileOptions_Type", "Type:"), "labelType");
    m_comboType = new QComboBox(this);
    m_comboType->setObjectName("comboType");
    m_contentLayout->addWidget(m_comboType);

    auto* row = new QHBoxLayout;
    m_statusIcon = new QLabel(this);
    m_statusLabel = new QLabel(this);
    m_statusLabel->setWordWrap(true);
    // Unlike the hints, this label interprets markup. File names and other plain text have to be
    // escaped before they are put into it.
    m_statusLabel->setTextFormat(Qt::RichText);
    // Keeps the icon beside the first line when the text wraps.
    row->addWidget(m_statusIcon, 0, Qt::AlignTop);
    row->addWidget(m_statusLabel, 1);
    m_contentLayout->addLayout(row);
    m_statusIcon->hide();
    m_statusLabel->hide();
}

void QTSaveFileOptions::buildPartNumber() {
    addLabel(localizedString("PartNumber", "Part Number:"), "labelPartNumber");
    auto* row = new QHBoxLayout;
    row->setSpacing(12);
    m_partNumberType = new QComboBox(this);
    m_partNumberType->setObjectName("partNumberType");
    m_partNumberType->addItem(localizedQString("SharedPartNumber", "Shared Part Number"), 0);
    m_partNumberType->addItem(localizedQString("NewPartNumber", "New Part Number"), 1);
    m_partNumberEdit = new QLineEdit(this);
    m_partNumberEdit->setObjectName("editName");
    // A combo box selects its first item by itself, here the shared part number with the data 0.
    // The field starts disabled to match that choice.
    m_partNumberEdit->setEnabled(false);
    row->addWidget(m_partNumberType, 1);
    row->addWidget(m_partNumberEdit, 1);
    m_contentLayout->addLayout(row);
}

// If saving to the cloud is optional, a check box takes the place of the caption. Otherwise
// `m_checkSaveIn` stays unset, and there is nothing the user could switch off.
void QTSaveFileOptions::buildLocation() {
    const bool optional = m_question.cloud.intent == Intent::optional;
    if (optional) {
        m_checkSaveIn = new QCheckBox(
            m_question.isExport
                ? localizedQString("dlgSaveFileOptions_SaveInOptionalExport",
                                   "Export to a project in the cloud")
                : localizedQString("dlgSaveFileOptions_SaveInOptional", "Save to a project in the cloud"),
            this);
        m_checkSaveIn->setObjectName("checkSaveIn");
        // `setChecked` doesn't emit `clicked`, so the default set on the next line doesn't run the
        // slot while the dialog is half built. Code that ticks the box later has to update the
        // dependent controls itself.
        connect(m_checkSaveIn, &QCheckBox::clicked, this, &QTSaveFileOptions::on_checkSaveIn_clicked);
        m_checkSaveIn->setChecked(m_question.cloud.checkedByDefault);
        m_contentLayout->addSpacing(6);
        m_contentLayout->addWidget(m_checkSaveIn, 0, Qt::AlignLeft);
    } else {
        addLabel(localizedString("dlgSaveFileOptions_SaveIn", "Location") + L":", "labelSaveIn");
    }

    auto* row = new QHBoxLayout;
    m_pahSaveIn = new QTPathControl(this);
    m_pahSaveIn->setObjectName("pahSaveIn");
    withTheme(m_pahSaveIn, [this] {
        m_pahSaveIn->setAppearance(
            ToolbarFramework::Utility::queryColor(35, 2, ToolbarFramework::backgroundRole, 0, Qt::white),
            ToolbarFramework::Utility::queryColor(35, 2, ToolbarFramework::textRole, 0, "#666666"),
            ToolbarFramework::Utility::queryColor(35, 2, ToolbarFramework::borderRole, 0, "#D2D2D2"), 1, 8,
            placeHeight);
    });
    // Stands in until a place is known. `updateLabels` replaces it with the real path, and
    // `selectLastUsedProject` clears it if no place can be opened.
    m_pahSaveIn->setPathLabel(localizedQString("QTDestinationsDlg_ReceivingData", "Receiving data..."));
    connect(m_pahSaveIn, &QTPathControl::pathItemClicked, this,
            &QTSaveFileOptions::on_breadcrumb_pathItemClicked);
    m_ExpandButton = new ElideLabel(this);
    m_ExpandButton->setObjectName("ExpandButton");
    // The control shows only a picture and acts as a button. The focus policy lets the user reach
    // it with Tab, and the accessible name below gives a screen reader something to say.
    m_ExpandButton->setFocusPolicy(Qt::StrongFocus);
    m_ExpandButton->setAlignment(Qt::AlignCenter);
    m_ExpandButton->setFixedSize(placeHeight, placeHeight);
    m_ExpandButton->setAccessibleName(localizedQString("dlgSaveFileOptions_Browse", "Choose a location"));
    row->addWidget(m_pahSaveIn, 1);
    row->addWidget(m_ExpandButton);
    m_contentLayout->addLayout(row);
    // `updateLabels` fills the first of these hints when the user may not write to the chosen
    // folder. `onProjectSelected` fills the instruction and the reminder.
    m_labelLocationWarning = addHint("labelWarning", "error");
    m_labelInstruction = addHint("labelInstruction", "warning");
    m_labelReminder = addHint("labelReminder", "caption");
    m_labelFixedFolder = addHint("labelFixedFolder", "caption");

    m_hideableUI = new QWidget(this);
    m_hideableUI->setObjectName("hideableUI");
    m_hideableUI->setMinimumHeight(250);
    setupPathSelector(m_hideableUI, localizedQString("dlgSaveFileOptions_Projects", "Project"));
    // Goes into the main layout rather than the section, and as the only item there with a stretch
    // factor it receives the extra height when the user enlarges the dialog.
    m_mainLayout->addWidget(m_hideableUI, 1);
    // Has to follow the creation of `m_hideableUI`, since `showExpandIcon` reads its state without
    // a check.
    withTheme(m_ExpandButton, [this] { showExpandIcon(); });
}

// Down means folded, up means open. `isHidden` looks at the widget's own state only. `isVisible`
// would also be false as long as the dialog itself isn't on the screen, and the arrow would be
// wrong then.
void QTSaveFileOptions::showExpandIcon() {
    m_ExpandButton->setPixmap(
        picture(m_hideableUI->isHidden() ? Resources::SaveAsDnArrow() : Resources::SaveAsUpArrow()));
}

void QTSaveFileOptions::buildLocalTarget() {
    if (m_question.local.intent == Intent::optional) {
        m_checkLocalSave = new QCheckBox(
            m_question.isExport
                ? localizedQString("dlgSaveFileOptions_CheckLocalSaveExport", "Export to my computer")
                : localizedQString("dlgSaveFileOptions_CheckLocalSave", "Save to my computer"),
            this);
        m_checkLocalSave->setObjectName("checkLocalSave");
        connect(m_checkLocalSave, &QCheckBox::clicked, this, &QTSaveFileOptions::on_checkLocalSave_clicked);
        m_checkLocalSave->setChecked(m_question.local.checkedByDefault);
        m_contentLayout->addWidget(m_checkLocalSave, 0, Qt::AlignLeft);
    } else {
        addLabel(localizedString("dlgSaveFileOptions_SaveIn", "Location") + L":", "labelSaveIn");
    }
    m_labelLocalSavePath = new ElideLabel(this);
    m_labelLocalSavePath->setObjectName("labelLocalSavePath");
    // Connected before the first `setText`, so that the slot can hear of the initial folder too.
    // The slot must therefore manage without the controls that are created later, such as
    // `m_labelLocalWarning` and `m_saveButton`.
    connect(m_labelLocalSavePath, &ElideLabel::textChanged, this,
            &QTSaveFileOptions::on_labelLocalSavePath_textChanged);
    m_labelLocalSavePath->setTextFormat(Qt::PlainText);
    m_labelLocalSavePath->setText(Ks::toQString(FileDialogUI::get()->getLastDirectoryOrDefault(false)));
    m_labelLocalSavePath->setFixedHeight(placeHeight);
    m_BrowseLocalSave = new QPushButton(localizedQString("dlgSaveFileOptions_BrowseLocalSave", "..."), this);
    m_BrowseLocalSave->setObjectName("BrowseLocalSave");
    connect(m_BrowseLocalSave, &QPushButton::clicked, this, &QTSaveFileOptions::on_BrowseLocalSave_clicked);
    m_BrowseLocalSave->setAccessibleName(localizedQString("dlgSaveFileOptions_Title", "Select Location"));
    // In a dialog, a push button that has the focus otherwise becomes the default button. Return
    // would then open the folder selection instead of saving.
    m_BrowseLocalSave->setAutoDefault(false);
    m_BrowseLocalSave->setFlat(true);
    m_BrowseLocalSave->setFixedSize(placeHeight, placeHeight);
    auto* row = new QHBoxLayout;
    row->addWidget(m_labelLocalSavePath, 1);
    row->addWidget(m_BrowseLocalSave);
    m_contentLayout->addLayout(row);
    m_labelLocalWarning = addHint("labelLocalWarning", "error");
}

void QTSaveFileOptions::buildOptions() {
    const auto add = [this](const std::optional<bool>& offered, const char* name, const Ks::IString& text,
                            const Ks::IString& tooltip) -> QTCheckBox* {
        // This tests whether there is a value, not what it is. An option that holds false still
        // gets a box, and `*offered` passes the false on. Only an empty option yields null.
        if (!offered)
            return nullptr;
        auto* box = new QTCheckBox(true, true, text, Ks::ToIString(name), tooltip, *offered, this);
        auto* row = new QHBoxLayout;
        row->addWidget(box);
        m_mainLayout->addLayout(row);
        // Converting one side compares the characters. Two `const char*` would be compared by
        // address. The icon must be added before the stretch below, so that it stands right beside
        // the box.
        if (name == Ks::HString("IncludeDrawingsButton")) {
            m_drawingsErrorIcon = new QLabel(this);
            m_drawingsErrorIcon->setObjectName("IncludeDrawingsError");
            m_drawingsErrorIcon->setPixmap(Theme::get()->picture("error", 16));
            m_drawingsErrorIcon->hide();
            row->addWidget(m_drawingsErrorIcon);
        }
        row->addStretch();
        return box;
    };
    m_replaceAllInstancesCheck =
        add(m_question.replaceAllInstances, "ReplaceAllInstancesButton",
            localizedString("dlgSaveFileOptions_ReplaceAllInstances", "Replace All Instances"),
            localizedString("dlgSaveFileOptions_SaveAsReplaceAll_tooltip",
                            "Replaces all identical instances of the selected component in the assembly."));
    m_IncludeDrawingsButton =
        add(m_question.includeDrawings, "IncludeDrawingsButton",
            localizedString("dlgSaveFileOptions_IncludeDrawings", "Include Drawings"),
            localizedString("dlgSaveFileOptions_IncludeDrawings_tooltip",
                            "Select to also save or copy all drawings related to the parent design."));
    m_IncludeConfigRulesButton =
        add(m_question.includeConfigurationRules, "IncludeConfigRulesButton",
            localizedString("dlgSaveFileOptions_IncludeConfigRules", "Include Configuration Rules"),
            localizedString("dlgSaveFileOptions_IncludeConfigRules_tooltip",
                            "Check to include Configuration Rules in the resulting Configured Design."));
}

// The stretch splits the row: the buttons that create projects and folders stand on the left,
// those that close the dialog on the right.
void QTSaveFileOptions::buildButtons() {
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    const auto add = [this, row](const char* name, const Ks::IString& text) {
        return addButton(row, name, text);
    };
    if (m_hideableUI) {
        m_newProjectButton =
            add("NewProjectButton", localizedString("dlgSaveFileOptions_NewProject", "New Project"));
        m_newFolderButton =
            add("NewFolderButton", localizedString("dlgSaveFileOptions_NewFolder", "New Folder"));
        updateNewProjectButtonState();
        updateNewFolderButtonState();
    }
    row->addStretch();
    if (m_question.offerDontSave)
        m_dontSaveButton =
            add("DoNotSaveButton", localizedString("dlgSaveFileOptions_DontSave", "Don't Save"));
    add("CancelButton", localizedString("dlgSaveFileOptions_Cancel", "Cancel"));
    // What counts is that the option is offered, not that it is ticked, since an optional in a
    // condition only tells whether it holds a value. An export keeps its own caption in any case,
    // because `isExport` is tested first below.
    const bool replaces =
        m_question.replaceAllInstances && Ks::Utility::selworthCopyAndSaveOutdatedDrawingEnabled();
    m_saveButton =
        add("SaveButton", m_question.isExport ? localizedString("dlgSaveFileOptions_Save", "Export")
                          : replaces ? localizedString("SaveAsAndReplaceNewTitle", "Save As and Replace")
                                     : localizedString("QTSaveFileOptions_Save_1", "Save"));
    m_saveButton->setDefault(true);
    m_mainLayout->addLayout(row);
}

// ---- the size

void QTSaveFileOptions::saveUISize() {
    const QRect place = geometry();
    UIBaseOptionGroup::get()->SaveDialogUIWindowRect(QString("%1,%2,%3,%4")
                                                         .arg(place.x())
                                                         .arg(place.y())
                                                         .arg(place.width())
                                                         .arg(place.height())
                                                         .toStdWString());
}

// May only be called once `build` is done, since the two buttons are used without a check. They
// exist whenever `m_hideableUI` does. The visibility has to be set first, because both the arrow
// and `fitHeight` are derived from it.
void QTSaveFileOptions::setLocationExpanded(bool expanded) {
    if (!m_hideableUI)
        return;
    m_hideableUI->setVisible(expanded);
    // Not every member of a team has the right to create projects.
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    // While no team is known, the button is shown. It is only hidden if the team is known and
    // denies the right.
    m_newProjectButton->setVisible(expanded && (!hub || hub->canCreateProjects()));
    m_newFolderButton->setVisible(expanded);
    showExpandIcon();
    if (expanded)
        updateBreadcrumbs();
    fitHeight();
}

/// Fits the dialog's height to its content. The user can only enlarge it while the folder browser is visible.
void QTSaveFileOptions::fitHeight() {
    // Without this, the layout could still answer with the sizes from before the last control was
    // shown or hidden.
    m_mainLayout->activate();
    // Labels with word wrap need more lines in a narrow dialog, so the height is asked for the
    // present width.
    const int needed = m_mainLayout->hasHeightForWidth() ? m_mainLayout->totalHeightForWidth(width())
                                                         : m_mainLayout->totalSizeHint().height();
    // `isVisibleTo` also gives the right answer before the dialog is shown.
    const bool expanded = m_hideableUI && m_hideableUI->isVisibleTo(this);
    setMinimumHeight(needed);
    // When folded, both limits equal `needed`, so the height is fixed. They have to be set before
    // `resize`, which obeys them: a dialog folded at 420 couldn't grow to 640 under its old
    // maximum.
    setMaximumHeight(expanded ? QWIDGETSIZE_MAX : needed);
    // With `needed` 520, an open dialog of height 480 grows to 640, and one of 800 stays as it is.
    // Folding it brings it back to exactly `needed`.
    resize(width(), expanded ? std::max({needed, height(), 640}) : needed);
    // Moves the dialog to the middle if it has grown beyond the lower edge of the screen.
    const QRect room = screen()->availableGeometry();
    // In a room of 1000, a dialog of 640 starts 180 below the top. One of 900 in a room of 700
    // would start at -100, so the maximum with 0 keeps its upper edge on the screen.
    if (isVisible() && frameGeometry().bottom() > room.bottom())
        move(x(), room.top() + std::max(0, (room.height() - height()) / 2));
}

// The list of projects gets a fixed share of the width, recalculated at each resize: a dialog of
// 650 gives (650 - 50) / 3 = 200. The list doesn't exist if no cloud location is offered, hence
// the check.
void QTSaveFileOptions::resizeEvent(QResizeEvent* event) {
    QTFolderBrowser::resizeEvent(event);
    if (m_projectTree)
        m_projectTree->setFixedWidth((width() - 50) / 3);
}

}  // namespace Ku
