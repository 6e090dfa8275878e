/*
 * Builds a small save dialog whose projects come from the browser's list for the current tenant,
 * limited to those that the user may write to. Save fills in the file name, and both Save and
 * Don't Save clear the cancelled flag before they close the dialog. Other ways of closing leave
 * the flag set, so the caller can tell them apart after the dialog has ended.
 */
#include "UI/Commands/Documents/Save/QTSaveFileDestinationOffline.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QDateTime>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QFormLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;
using Ks::CloudBrowser::Browser;

QTSaveFileDestinationOffline::QTSaveFileDestinationOffline(QWidget* parent, bool projectOnly)
    : QTFrameWindow(parent), projectCombo_(new QComboBox) {
    using namespace DialogParts;
    setObjectName("dlgSaveFileOptions");
    QVBoxLayout* const column = addHeader(
        this,
        projectOnly ? localizedQString("QTSaveFileOptionsProjectOnly", "Save to a project in the cloud")
                    : localizedQString("QTSaveFileOptions", "Save As"),
        400);
    auto* const form = new QFormLayout;
    column->addLayout(form);
    // The form creates the label itself from the text, so the label can only be named once the row
    // exists.
    const auto addRow = [form](const char* labelName, const QString& text, const char* name, QWidget* field) {
        form->addRow(text, field);
        form->labelForField(field)->setObjectName(labelName);
        field->setObjectName(name);
    };
    if (!projectOnly)
        addRow("labelFileName", localizedQString("dlgOfflineSaveName", "File name:"), "editName",
               editName_ = new QLineEdit);
    addRow("labelProjects", localizedQString("dlgOfflineSaveProjectLabel", "Project") + ":", "projectCombo",
           projectCombo_);
    auto* const hub = new QLineEdit(Ks::toQString(UserMachineSpecificOptionGroup::get()->lastUserHubName()));
    hub->setReadOnly(true);
    hub->setFrame(false);
    addRow("labelHub", localizedQString("dlgOfflineSaveHubName", "Hub:"), "hubValue", hub);

    Browser& browser = *Browser::get();
    for (const auto& project : browser.getGroupsFromTenant(browser.currentTenant())) {
        if (!project->isExcluded() && project->permission(Ks::CloudBrowser::Actions::WRITE_ACTION))
            projectCombo_->addItem(Ks::toQString(project->name()), Ks::toQString(project->id()));
    }
    // findData() returns -1 if the last used project isn't in the list, and then the first entry
    // is chosen.
    projectCombo_->setCurrentIndex(
        std::max(0, projectCombo_->findData(Ks::toQString(browser.getLastUsedProjectId()))));

    QHBoxLayout* const buttons = addButtonRow(column);
    // There is no explicit connection for this button or for Save. Their slots follow Qt's pattern
    // on_<object name>_<signal>, so the object names and the slot names have to change together.
    addButton(buttons, "CancelBtn", localizedQString("dlgOfflineSaveCancel", "Cancel"));
    if (!projectOnly)
        connect(addButton(buttons, "DontSaveBtn", localizedQString("dlgOfflineSaveDontSave", "Don't Save")),
                &QPushButton::clicked, this, [this] {
                    cancelled_ = false;
                    reject();
                });
    addButton(buttons, "SaveBtn",
              projectOnly ? localizedQString("dlgOfflineSaveDoSelectProject", "Select Project")
                          : localizedQString("dlgOfflineSaveDoSave", "Save"),
              true)
        ->setEnabled(projectCombo_->count() > 0);
    setupUI();
}

bool QTSaveFileDestinationOffline::isInUse() {
    return Ks::FlagsManager::get()->isOn("veltra-offline-destination-dialog", false);
}

// Needs the name field, so it must not be called on a dialog that only asks for a project.
void QTSaveFileDestinationOffline::proposeName(const QString& name) {
    editName_->setText(name);
    editName_->selectAll();
}

std::shared_ptr<Ks::CloudBrowser::Folder> QTSaveFileDestinationOffline::rootFolder() const {
    // The constructor stored the project's id as the data of the entry.
    const auto project =
        Browser::get()->getGroupByIdAsync(projectCombo_->currentData().toString().toStdString());
    return project ? project->rootFolder() : nullptr;
}

void QTSaveFileDestinationOffline::on_SaveBtn_clicked() {
    fileName_ = editName_ ? editName_->text() : QString();
    // A name of spaces only counts as none, but any other name is kept as it was entered.
    if (editName_ && fileName_.trimmed().isEmpty()) {
        const QDateTime now = QDateTime::currentDateTime();
        // simplified() also turns special spaces, which some locales put before AM or PM, into
        // plain ones. So "3/5/24_2:07 PM" becomes "3/5/24_2:07_PM".
        fileName_ = (QLocale().toString(now.date(), QLocale::ShortFormat) + "_" +
                     QLocale().toString(now.time(), QLocale::ShortFormat))
                        .simplified()
                        .replace(' ', '_');
    }
    cancelled_ = false;
    accept();
}

}  // namespace Ku
