/*
 * The place for the files is held as a chain of folders plus a project id, and the widgets are
 * redrawn from these two. On construction a start place is searched for and shown. If none is
 * found while online, the search runs once more when the list of projects arrives. The button
 * opens a dialog that can replace the chain. Code that changes the chain must then refresh the
 * display, and after construction it also emits `changed()`.
 */
#include "UI/Commands/Projects/Upload/UploadDestination.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/ProjectForNewFiles.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Documents/Save/QTSaveFileDestinationOffline.h"
#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"
#include "UI/Commands/FolderBrowser/QTPathControl.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QPointer>
#include <QtCore/QTimer>

namespace Ku {

namespace {

using Commands::localizedQString;
using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::Folder;

// Null if the lookup yields no folder, which `findPlace` and `setFolder` both accept.
std::shared_ptr<Folder> folderOf(const Ks::HString& id) {
    std::shared_ptr<Folder> folder;
    Browser::get()->getFolderById(id, folder);
    return folder;
}

/// Creates a hidden label for plain text.
QLabel* hint(const char* objectName, const char* look, const QString& text = {}) {
    auto* const label = new QLabel(text);
    label->setObjectName(objectName);
    // Project names and status messages from the service end up in these labels, so any markup in
    // them must appear literally.
    label->setTextFormat(Qt::PlainText);
    label->setProperty("look", look);
    label->setWordWrap(true);
    // An explicit hide persists when the frame is shown, so a label stays invisible until
    // `showPlace` reveals it.
    label->hide();
    return label;
}

}  // namespace

UploadDestination::UploadDestination(const Start& start, bool isFixed) : isFixed_(isFixed) {
    setObjectName("changeLocationFrame");
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(0, 4, 0, 0);
    auto* const caption = new QHBoxLayout;
    column->addLayout(caption);
    auto* const label = new QLabel(localizedQString("UploadFileOptionsUploadingTo", "Location") + ":");
    label->setObjectName("locationLabel");
    caption->addWidget(label);
    warning_ = hint("locationWarning", "error",
                    localizedQString("QTUploadFileOptions_NoWriteAccessWarning",
                                     "You do not have permission to upload to this location."));
    caption->addWidget(warning_, 1);

    auto* const row = new QHBoxLayout;
    column->addLayout(row);
    const Theme& theme = *Theme::get();
    path_ = new QTPathControl;
    path_->setObjectName("locationPath");
    path_->setAppearance(theme.color("surface"), theme.color("text"), theme.color("line"), 1, 12,
                         theme.size("control-height"));
    row->addWidget(path_, 1);
    changeButton_ = DialogParts::addButton(
        row, "changeLocationButton", localizedQString("UploadFileOptionsChangeLocation", "Change Location"));
    connect(changeButton_, &QPushButton::clicked, this, &UploadDestination::ask);
    for (QWidget* part : std::initializer_list<QWidget*>{label, path_, changeButton_})
        part->setHidden(isFixed);

    noProject_ = hint("noProjectLabel", "warning",
                      localizedQString("QTUploadFileOptions_NoProjectInstruction",
                                       "No projects available. Create one to save your design."));
    column->addWidget(noProject_);
    demoProject_ = hint("demoProjectLabel", "warning");
    column->addWidget(demoProject_);

    // `awaitProjects` relies on this order: it checks whether `findPlace` filled `folders_`, and
    // it changes the text of `noProject_`.
    findPlace(start);
    showPlace();
    awaitProjects(start);
    enableButton();
    Ks::OnlineStatusEventSource::get()->subscribe(this);
}

// Appends to `folders_` without clearing it, so it may be called only while no place is set, as
// both callers ensure.
void UploadDestination::findPlace(const Start& start) {
    projectId_ = Ks::CloudBrowser::projectForNewFiles();
    if (const Ks::JSONNode ids(start.folderHierarchy); ids.isArray() && ids.size() > 0) {
        // For the list ["r","f"] without a `projectGroupId`, "r" serves as project id. `showPlace`
        // replaces it once a folder has been found.
        projectId_ = start.projectGroupId.empty() ? ids[0].asHString() : start.projectGroupId;
        for (const Ks::JSONRef& id : ids.children()) {
            // Ids that yield no folder are skipped, so the chain can be shorter than the list.
            if (const auto folder = folderOf(id.asHString()))
                folders_.push_back(folder);
        }
    } else if (!start.folderId.empty()) {
        setFolder(folderOf(start.folderId));
    } else {
        startWhereTheUserIs();
    }
}

void UploadDestination::awaitProjects(const Start& start) {
    const auto hub = Browser::get()->currentTenant();
    if (!folders_.empty() || !hub || !Browser::get()->isOnline())
        return;
    // Kept because the waiting text replaces it, and it must return if the reply brings no usable
    // project.
    const QString none = noProject_->text();
    noProject_->setText(localizedQString("dlgSaveFileOptions_Wait", "One moment..."));
    // The reply can come after the frame is gone, hence the guarded pointer, and after the
    // caller's `start` has ended, hence the copy.
    hub->groups([self = QPointer(this), start, none](const Ks::Status& status, const auto&) {
        // The user may have chosen a place meanwhile.
        if (!self || !self->folders_.empty())
            return;
        self->noProject_->setText(status.isError() ? Ks::toQString(status.toString()) : none);
        self->findPlace(start);
        self->showPlace();
        Q_EMIT self->changed();
    });
}

void UploadDestination::startWhereTheUserIs() {
    std::vector<Ks::HString> ids;
    if (Browser::get()->getcurrentPath(ids)) {
        const auto folder = Browser::get()->getCachedFolderById(ids.back());
        // A current folder that is not in the cache ends the search here, rather than silently
        // falling back to the project's root folder.
        isResolved_ = folder != nullptr;
        setFolder(Ks::CloudBrowser::folderForNewFiles(folder));
        if (!isResolved_ || !folders_.empty())
            return;
    }
    // While the data panel shows the list of projects, there is no current folder. Then the root folder of
    // the project for new files is taken, as for a place where the user can't save.
    const auto project = Browser::get()->getGroupByIdAsync(projectId_);
    // Without a project this leaves `folders_` empty, the state in which `awaitProjects` asks for
    // the list.
    setFolder(project ? project->rootFolder() : nullptr);
}

void UploadDestination::setFolder(const std::shared_ptr<Folder>& folder) {
    folders_.clear();
    // Walks upwards and inserts at the front: from "Bolts" in "Frame" in the root folder, the
    // result is root, "Frame", "Bolts". A null folder gives an empty chain.
    for (auto each = folder; each; each = each->isRoot() ? nullptr : each->parent())
        folders_.insert(folders_.begin(), each);
}

void UploadDestination::ask() {
    if (Browser::get()->isOnline()) {
        const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eSelect);
        picker->setTitle(localizedQString("QTDestinationsDlg_ChangeLocation", "Change Location"));
        picker->wantToAddProjectAndFolder(true);
        if (!folders_.empty())
            picker->setFolderUrn(folders_.back()->id());
        if (picker->doModal() != 0)
            setFolder(picker->getFolder());
        window()->raise();
    } else {
        // Offline, only a project's root folder can be chosen, not a folder below it.
        QTSaveFileDestinationOffline projects(window(), true);
        if (projects.doModal() != 0)
            setFolder(projects.rootFolder());
    }
    // Also reached after a cancelled dialog, so `changed()` doesn't prove that the destination
    // differs.
    showPlace();
    Q_EMIT changed();
}

void UploadDestination::showPlace() {
    // With an empty chain the earlier id stays, so the project can still be looked up and named.
    if (!folders_.empty())
        projectId_ = folders_.back()->projectId();
    path_->setPathWithProject(folders_, projectId_, false);
    const auto project = Browser::get()->getGroupByIdAsync(projectId_);
    noProject_->setHidden(project != nullptr);
    demoProject_->setHidden(!project || !project->isDemo() || isFixed_);
    if (project)
        demoProject_->setText(localizedQString(
            "QTUploadFileOptions_DemoProjectWarning",
            "%1% is usually used for trying out project features such as data uploads, project settings, and "
            "so on.\nAlthough you can save your design in %1%, consider using or creating a different "
            "project.",
            Ks::ToIString(project->name())));
    // A missing destination is not reported as missing permission; `noProject_` covers that case.
    warning_->setHidden(folders_.empty() || mayWrite());
}

bool UploadDestination::mayWrite() const {
    // Only the last folder, the destination itself, is checked, not the folders above it.
    return !folders_.empty() && folders_.back()->permission(Ks::CloudBrowser::Actions::WRITE_ACTION);
}

QString UploadDestination::refusal() const {
    // Reads the label's current text, even if the label is hidden. While the projects are being
    // loaded, the reason is therefore the waiting text.
    return mayWrite() ? QString() : folders_.empty() ? noProject_->text() : warning_->text();
}

void UploadDestination::onlineStatusChanged(Ks::OnlineStatusChangeEvent&) {
    // Deferred until control returns to the event loop. With `this` as context, the call is
    // dropped if the frame is destroyed first.
    QTimer::singleShot(0, this, &UploadDestination::enableButton);
}

void UploadDestination::enableButton() {
    // Matches the two branches of `ask`: offline, the button works only if the offline dialog is
    // in use.
    changeButton_->setEnabled(Browser::get()->isOnline() || QTSaveFileDestinationOffline::isInUse());
}

Ks::HString UploadDestination::mergedProjectJson() const {
    return folders_.empty() ? Ks::HString() : folders_.back()->mergedProjectJson().stringify();
}

}  // namespace Ku
