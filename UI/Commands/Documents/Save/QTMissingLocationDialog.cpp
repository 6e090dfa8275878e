#include "UI/Commands/Documents/Save/QTMissingLocationDialog.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Commands/Support/Localized.h"

#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

QTMissingLocationDialog::QTMissingLocationDialog(const std::vector<Ks::Document*>& documents,
                                                 const Ks::IString& projectId,
                                                 const std::shared_ptr<Ks::CloudBrowser::Folder>& proposed)
    : folders_(new QComboBox(this)) {
    setWindowTitle(Commands::localizedQString("MissingLocationTitle", "Choose a Folder"));
    auto* const title = new QLabel(windowTitle(), this);
    title->setProperty("look", "title");
    auto* const explanation = new QLabel(
        Commands::localizedQString("MissingLocationText",
                                   "These components are saved as designs of their own. Where to?"),
        this);
    explanation->setWordWrap(true);
    auto* const names = new QListWidget(this);
    names->setObjectName("components");
    names->setSelectionMode(QAbstractItemView::NoSelection);
    names->setFocusPolicy(Qt::NoFocus);
    names->setMaximumHeight(120);
    for (const Ks::Document* document : documents)
        names->addItem(Ks::toQString(document->displayName()));

    folders_->setObjectName("folder");
    std::shared_ptr<Ks::CloudBrowser::Group> project;
    Ks::CloudBrowser::Browser::get()->getGroupById(Ks::ToHString(projectId), project);
    if (!project && proposed)
        project = proposed->group();
    if (project)
        addFolder(project->rootFolder(), 0);
    if (proposed)
        folders_->setCurrentIndex(std::max(0, folders_->findData(QString::fromStdString(proposed->id()))));

    auto* const cancel = new QPushButton(Commands::localizedQString("Cancel", "Cancel"), this);
    auto* const save = new QPushButton(Commands::localizedQString("SaveDirtyDocument", "Save"), this);
    save->setObjectName("save");
    save->setDefault(true);
    save->setEnabled(folders_->count() > 0);
    connect(save, &QPushButton::clicked, this, &QDialog::accept);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    auto* const buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(cancel);
    buttons->addWidget(save);

    auto* const layout = new QVBoxLayout(this);
    layout->setContentsMargins(20, 20, 20, 16);
    layout->setSpacing(12);
    for (QWidget* widget : std::initializer_list<QWidget*>{title, explanation, names, folders_})
        layout->addWidget(widget);
    layout->addLayout(buttons);
    setupUI();
}

void QTMissingLocationDialog::addFolder(const std::shared_ptr<Ks::CloudBrowser::Folder>& folder, int depth) {
    if (!folder)
        return;
    if (folder->permission(Ks::CloudBrowser::Actions::WRITE_ACTION))
        folders_->addItem(QString(depth * 4, ' ') + QString::fromStdString(folder->name()),
                          QString::fromStdString(folder->id()));
    for (const auto& inner : folder->folders())
        addFolder(inner, depth + 1);
}

Ks::HString QTMissingLocationDialog::getSelectedFolderUrn() const {
    return folders_->currentData().toString().toStdString();
}

QWidget* QTMissingLocationDialog::getQWidget() {
    return folders_;
}

}  // namespace Ku
