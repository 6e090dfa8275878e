/*
 * Shows a form with one text field, which starts with a default name, and hands the text to the
 * caller through nameText. The rebranding flag selects between two vocabularies, and also decides
 * how the default name is numbered and whether the length is limited. Saving only fills in a blank
 * name and accepts the dialog; nothing is created here.
 */
#include "UI/Commands/Collaboration/Versions/QTCreateMilestoneDialog.h"

#include "Platform/Base/Flags.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/VersionTexts.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;
using Commands::worded;
using Ks::Utility::isVersionRebrandingEnabled;

// The field's initial text comes from defaultName, which reads versionNumber_. That member
// therefore has to stay declared before name_, since members are initialized in the order of their
// declaration.
QTCreateMilestoneDialog::QTCreateMilestoneDialog(int versionNumber, const Ks::IString& fileName,
                                                 const Ks::IString& state)
    : versionNumber_(versionNumber), name_(new QLineEdit(defaultName())) {
    setObjectName("QTCreateMilestoneDialog");
    setStyleSheet(QTStyleSheetMgr::compile(Commands::Resources::CreateMilestoneStyle()->asHString(),
                                           "QTCreateMilestoneDialog"));
    const QString title = Ks::toQString(
        worded("QTCreateMilestoneDialog_CreateMilestone", "Create Milestone", "Create Version"));
    QVBoxLayout* const column = DialogParts::addHeader(this, title, 402, "CloseButton");
    // Relies on addHeader having created a label with this name.
    findChild<QLabel*>("title_lbl")->setObjectName("titleLabel");
    const bool isRebranded = isVersionRebrandingEnabled();
    const QString source = isRebranded ? Ks::toQString(state)
                                       : localizedQString("dlgCreateMilestone_Version", "Version") +
                                             QString::number(versionNumber);
    DialogParts::addText(
        column, (isRebranded ? localizedQString("dlgCreateVersionFrom", "Create a version from ")
                             : localizedQString("dlgCreateMilestoneFrom", "Create a Milestone from ")) +
                    "<b>" + Ks::toQString(Ks::Strings::sanitizeName(fileName)) + " (" + source + ")</b>")
        ->setObjectName("fileNameLabel");
    const QString word =
        Ks::toQString(worded("dlgCreateMilestone_Name", "Milestone Name", "Version Description"));
    DialogParts::addText(
        column, "<b>" + word + "</b> (" + localizedQString("dlgCreateMilestone_Required", "required") + ")")
        ->setObjectName("nameLabel");
    name_->setObjectName("editName");
    // Screen readers get the plain word, without the markup and the "required" note of the visible
    // caption.
    name_->setAccessibleName(word);
    column->addWidget(name_);
    if (isVersionRebrandingEnabled())
        addLimitWarning(column);

    QHBoxLayout* const buttons = DialogParts::addButtonRow(column);
    connect(DialogParts::addButton(buttons, "CancelButton",
                                   localizedQString("dlgCreateMilestone_Cancel", "Cancel")),
            &QPushButton::clicked, this, &QDialog::reject);
    connect(DialogParts::addButton(
                buttons, "SaveButton",
                Ks::toQString(worded("dlgCreateMilestone_Save", "Create Milestone", "Create Version")), true),
            &QPushButton::clicked, this, &QTCreateMilestoneDialog::onSaveButtonClicked);
    setupUI();
}

void QTCreateMilestoneDialog::addLimitWarning(QVBoxLayout* column) {
    // The message below contains the same number, so both have to change together. The field takes
    // no text beyond the limit, so the warning appears as soon as the 1000th character is entered,
    // and goes away when one is deleted.
    name_->setMaxLength(1000);
    auto* const icon = new QLabel;
    icon->setObjectName("warningIcon");
    icon->setPixmap(Theme::get()->picture("error", 16));
    auto* const message = new QLabel(localizedQString("CreateVersionDescLimitMessage_ccy",
                                                      "Maximum of 1,000 characters has been reached"));
    message->setObjectName("warningMessage");
    auto* const row = new QHBoxLayout;
    column->addLayout(row);
    for (QLabel* part : {icon, message}) {
        // The comparison serves as the stretch factor: 1 for the message, which takes the
        // remaining width, and 0 for the icon.
        row->addWidget(part, part == message);
        // Hidden explicitly, so that showing the dialog doesn't show the warning too.
        part->hide();
        connect(name_, &QLineEdit::textChanged, part,
                [this, part](const QString& text) { part->setVisible(text.size() >= name_->maxLength()); });
    }
}

QString QTCreateMilestoneDialog::defaultName() const {
    const QString word = Ks::toQString(worded("MilestoneName", "Milestone", "Version"));
    // In the newer vocabulary the number is that of the version about to be made: 2 gives "Version
    // 3". In the older one it is the number of the version that gets the name: 2 gives "Milestone
    // V2", and 0 gives just "Milestone".
    if (isVersionRebrandingEnabled())
        return word + ' ' + QString::number(versionNumber_ + 1);
    return versionNumber_ ? word + " V" + QString::number(versionNumber_) : word;
}

void QTCreateMilestoneDialog::selectNameText() {
    name_->setFocus();
    name_->selectAll();
}

Ks::IString QTCreateMilestoneDialog::nameText() const {
    return name_->text().toStdWString();
}

// Trimming serves only the test for a blank name. Spaces around other text stay in what nameText
// returns.
void QTCreateMilestoneDialog::onSaveButtonClicked() {
    if (name_->text().trimmed().isEmpty())
        name_->setText(defaultName());
    accept();
}

QWidget* QTCreateMilestoneDialog::getQWidget() {
    return name_;
}

}  // namespace Ku
