/*
 * Shows the components without a valid folder and lets the user choose one folder for all of them.
 * Folders come from the data panel, from the caller's fallback or from the folder browser, and
 * they all pass through select(). That method alone stores the folder and enables OK, which starts
 * disabled, so the dialog can't be accepted without a folder. A refused folder leaves the former
 * choice in place.
 */
#include "UI/Commands/Documents/Save/QTMissingLocationDialog.h"

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/FolderBrowser/QTFolderSelectionDlg.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>

namespace Ku {

using Commands::localizedQString;
using Ks::CloudBrowser::Browser;

/// Lists the components with the folders that they were meant for, if these are still known.
static QWidget* listOf(const std::vector<Ks::Document*>& documents) {
    // These widgets start without a parent. The grid, the scroll area and the caller's layout take
    // them over, so Qt deletes them with the dialog.
    auto* const content = new QWidget;
    auto* const grid = new QGridLayout(content);
    grid->setAlignment(Qt::AlignTop);
    int row = 0;
    for (const Ks::Document* document : documents) {
        const auto former = Browser::get()->getCachedFolderById(Ks::ToHString(document->parentFolderUrn()));
        auto* const place = new QLabel(QTFolderSelectionDlg::displayPath(former));
        // Plain text shows markup characters in a folder name as they are. The component's name is
        // escaped instead, since it needs the bold tag.
        place->setTextFormat(Qt::PlainText);
        grid->addWidget(new QLabel("<b>" + Ks::toQString(document->displayName()).toHtmlEscaped() + "</b>"),
                        row, 0);
        grid->addWidget(place, row++, 1);
    }
    auto* const area = new QScrollArea;
    area->setObjectName("components");
    area->setWidgetResizable(true);
    area->setMaximumHeight(125);
    area->setWidget(content);
    return area;
}

QTMissingLocationDialog::QTMissingLocationDialog(const std::vector<Ks::Document*>& documents,
                                                 Ks::HString onlyProjectId, const FolderPointer& fallback)
    : onlyProjectId_(std::move(onlyProjectId)) {
    using namespace DialogParts;
    QVBoxLayout* const column =
        addHeader(this, localizedQString("MissingLocationDialog", "Invalid Location"), 400);
    addText(column, localizedQString("MissingLocationTitle",
                                     "The save location for the following components is "
                                     "not valid. Please choose a new location."));
    column->addWidget(listOf(documents));

    auto* const location = new QHBoxLayout;
    location->addWidget(new QLabel(localizedQString("NewLocationForMissingLocationDialog", "New Location")),
                        1);
    folderButton_ = addButton(location, "folderButton",
                              localizedQString("QTDestinationsDlg_SelectFolder", "Select Folder"));
    folderButton_->setIcon(Theme::get()->picture("folder", 16));
    folderButton_->setFixedWidth(200);
    column->addLayout(location);

    QHBoxLayout* const buttons = addButtonRow(column);
    connect(addButton(buttons, "cancelButton", localizedQString("ButtonCancel", "Cancel")),
            &QPushButton::clicked, this, &QDialog::reject);
    okButton_ = addButton(buttons, "okButton", localizedQString("ButtonOK", "OK"), true);
    okButton_->setEnabled(false);
    connect(okButton_, &QPushButton::clicked, this, &QDialog::accept);
    connect(folderButton_, &QPushButton::clicked, this,
            &QTMissingLocationDialog::onFolderSelectionButtonClicked);
    // If select() refuses the current folder, for example because it belongs to another project,
    // the fallback is tried. If that is refused too, the dialog opens without a folder.
    if (!select(Browser::get()->getCachedFolderById(Commands::DataPanel::getCurrentFolderUrn())))
        select(fallback);
    setupUI();
}

void QTMissingLocationDialog::onFolderSelectionButtonClicked() {
    QTFolderSelectionDlg picker(this);
    picker.setTitle(localizedQString("QTDestinationsDlg_SelectFolder", "Select Folder"));
    picker.wantToAddProjectAndFolder(true);
    picker.setProjectIdToShow(onlyProjectId_);
    // A new project could never match a given project id, so the button is only offered without
    // one.
    picker.wantToShowNewProjectBtn(onlyProjectId_.empty());
    if (picker.doModal() != 0)
        select(picker.getFolder());
}

bool QTMissingLocationDialog::select(const FolderPointer& folder) {
    if (!folder || !folder->permission(Ks::CloudBrowser::Actions::WRITE_ACTION) ||
        (!onlyProjectId_.empty() && folder->projectId() != onlyProjectId_))
        return false;
    folder_ = folder;
    // Qt takes a single "&" in a button text as the mark of a shortcut key, so "R&D" is set as
    // "R&&D".
    folderButton_->setText(QString::fromStdString(folder->name()).replace("&", "&&"));
    // The tag makes the tooltip rich text, which Qt wraps if it is long. The path has to be
    // escaped for that.
    folderButton_->setToolTip("<qt>" + QTFolderSelectionDlg::displayPath(folder).toHtmlEscaped());
    okButton_->setEnabled(true);
    return true;
}

}  // namespace Ku
