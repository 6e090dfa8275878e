#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/ProjectForNewFiles.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;

namespace {

/// Remembers the folder that the user has chosen in the last save dialog, until he switches to another team.
/// Forgets all choices when he signs out.
class QTDefaultSaveFileOptions : public Ks::CloudFileStoreEventSite {
public:
    QTDefaultSaveFileOptions() { Ks::CloudFileStoreEventSource::get()->subscribe(this); }
    void onSignOut(Ks::CloudFileStoreEvent&) override {
        folder.reset();
        QTSaveFileOptions::resetLastExportTypeIndex();
        QTSaveFileOptions::forgetChoices();
    }
    void hubSwitched(Ks::CloudFileStoreEvent&) override { folder.reset(); }
    std::shared_ptr<Folder> folder;
} lastSave;

/// Returns the present path of the folder from the project down, since the folder may have been moved. Empty
/// when it was deleted.
QTFolderBrowser::FolderPath pathTo(std::shared_ptr<Folder> folder) {
    QTFolderBrowser::FolderPath path;
    for (; folder; folder = folder->parent()) {
        if (folder->contentLink().empty())
            return {};
        path.insert(path.begin(), folder);
    }
    return path;
}

/// Returns the folder that is open in the home tab, or null.
std::shared_ptr<Folder> folderAtHome() {
    const Ks::HString id = Commands::HomeTabSelectionUtility::openFolderId();
    return id.empty() ? nullptr : Browser::get()->getCachedFolderById(id);
}

}  // namespace

void QTSaveFileOptions::loadProjectList() {
    if (const auto hub = Browser::get()->currentTenant())
        m_projects = hub->groups();
    fillProjects(true);
}

void QTSaveFileOptions::getLastFolderPath(std::vector<Ks::HString>& ids) {
    if (m_question.cloud.folder)
        ids = getFolderPath(m_question.cloud.folder->id());
    else
        QTFolderBrowser::getLastFolderPath(ids);
}

void QTSaveFileOptions::selectLastUsedProject() {
    const FolderPath proposed = getCurrentDatapanelPath();
    std::shared_ptr<Group> project;
    Browser::get()->getGroupById(Ks::CloudBrowser::projectForNewFiles(), project);
    // Opens the first of these places that still exists and in which the user can save.
    const std::shared_ptr<Folder> places[] = {
        m_bUserNavigated ? getFolder() : folderForNewFiles(lastSave.folder),
        folderForNewFiles(proposed.empty() ? nullptr : proposed.back()), folderForNewFiles(folderAtHome()),
        project ? project->rootFolder() : nullptr};
    for (const auto& place : places) {
        if (const FolderPath path = pathTo(place); !path.empty() && openPath(path))
            return;
    }
    m_pahSaveIn->setPathLabel({});
}

bool QTSaveFileOptions::setPath(FolderPath path) {
    if (!QTFolderBrowser::setPath(std::move(path)))
        return false;
    updateLabels();
    // Saves now if the user has already pressed Return, and has neither typed nor chosen anything since then.
    if (std::exchange(m_nameWithoutPlace, {}) == m_editName->text() && focusWidget() == m_editName)
        QMetaObject::invokeMethod(
            this,
            [this] {
                if (isVisible())
                    save();
            },
            Qt::QueuedConnection);
    return true;
}

/// Forgets the remembered folder, since it may have caused the error. Keeps the folder that is open in this
/// dialog, so that the user can try again or choose another one.
void QTSaveFileOptions::initializeAfterContentError() {
    m_bUserNavigated = false;
    lastSave.folder.reset();
    QTFolderBrowser::initializeAfterContentError();
    if (!getPath().empty())
        return;
    m_pahSaveIn->setPathLabel({});
    // Hides the hint that there are no projects, since that isn't known. Shows the folder browser, so that
    // the user sees the error and can try again.
    showHint(m_labelInstruction, {});
    setLocationExpanded(isCloudSaveChosen());
}

void QTSaveFileOptions::rememberPlace() {
    if (m_bUserNavigated)
        lastSave.folder = getFolder();
}

void QTSaveFileOptions::on_ExpandButton_clicked() {
    if (ignoreEvents() || !m_ExpandButton->isEnabled())
        return;
    const bool expanded = !m_hideableUI->isVisibleTo(this);
    UIBaseOptionGroup::get()->showSaveDialogExpanded(expanded);
    setLocationExpanded(expanded);
    if (expanded && m_projects.empty())
        initializeProjectList(true, false);
}

// ---- notes about the chosen place

void QTSaveFileOptions::onProjectSelected(std::shared_ptr<Group> project, const int& projectCount) {
    showHint(m_labelInstruction,
             projectCount == 0 ? localizedQString("QTSaveFileOptions_NoProjectInstruction",
                                                  "No projects available. Create one to save your design.")
                               : QString());
    const Ks::IString name = project ? Ks::ToIString(project->name()) : Ks::IString();
    const bool isDemo = project && project->isDemo();
    showHint(m_labelReminder,
             isDemo ? localizedQString("QTSaveFileOptions_DemoProjectWarning",
                                       "%1% is usually used for trying out project features such as data "
                                       "uploads, project settings, and so on.\nAlthough you can save your "
                                       "design in %1%, consider using or creating a different project.",
                                       name)
                    : QString());
    if (isDemo || projectCount == 0)
        setLocationExpanded(true);
    else
        fitHeight();
}

void QTSaveFileOptions::updateLabels() {
    const FolderPath place = selectedPath();
    if (!place.empty())
        m_pahSaveIn->setPathWithProject(place, getProjectId(), false);
    const bool readOnly = isCloudSaveChosen() && !isOffline() && !place.empty() &&
                          !place.back()->permission(Actions::WRITE_ACTION);
    const Ks::IString closed = readOnly ? Commands::Utils::whyPlaceIsClosed(Ks::DesignStates::ofPlace(
                                              place.back()->projectId(), place.back()->id()))
                                        : Ks::IString();
    const QString warning =
        !readOnly ? QString()
        : !closed.empty()
            ? localizedQString("dlgSaveFileOptions_place_closed", "%1%. Choose another place.", closed)
            : localizedQString("dlgSaveFileOptions_save_warning",
                               "You do not have permission to save to this location.");
    showHint(m_labelLocationWarning, warning);
    m_saveButton->setToolTip(warning);
    // Checks the name again, since it may be taken at the new place.
    on_editName_textChanged();
}

void QTSaveFileOptions::onSetOffline(bool offline) {
    setCloudSaveEnabled(!offline);
    askCallback();
    explainOffline();
    updateSaveButtonState();
}

void QTSaveFileOptions::explainOffline() {
    const auto explain = [this](QPushButton* button, const char* key, const char* english) {
        if (button)
            button->setToolTip(isOffline() ? localizedQString(key, english) : QString());
    };
    explain(m_newFolderButton, "NewFolderOfflineToolTip",
            "You're in offline mode right now.\nSwitch to online to create a new folder.");
    explain(m_newProjectButton, "NewProjectOfflineToolTip",
            "You're in offline mode right now.\nSwitch to online to create a new project.");
}

}  // namespace Ku
