#include "UI/Commands/Documents/Save/QTSaveFileOptions.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Documents/Save/SaveChecks.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;
using Commands::localizedString;

namespace {

/// The folder that the user went to in the last save, until he signs out.
class QTDefaultSaveFileOptions : public Ks::CloudFileStoreEventSite {
public:
    QTDefaultSaveFileOptions() { Ks::CloudFileStoreEventSource::get()->subscribe(this); }
    void onSignOut(Ks::CloudFileStoreEvent&) override {
        folder.reset();
        QTSaveFileOptions::resetLastExportTypeIndex();
    }
    std::shared_ptr<Folder> folder;
} lastSave;

/// From the project down, as it is now: the folder may have been moved since the user went there. Empty when
/// it was deleted.
QTFolderBrowser::FolderPath pathTo(std::shared_ptr<Folder> folder) {
    QTFolderBrowser::FolderPath path;
    for (; folder; folder = folder->parent()) {
        if (folder->contentLink().empty())
            return {};
        path.insert(path.begin(), folder);
    }
    return path;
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
    FolderPath path = pathTo(m_bUserNavigated ? getFolder() : lastSave.folder);
    if (path.empty())
        path = getCurrentDatapanelPath();
    if (!path.empty() && openPath(path))
        return;
    std::shared_ptr<Group> project;
    Browser::get()->getGroupById(Browser::get()->getLastUsedProjectId(), project);
    if (const auto root = project ? project->rootFolder() : nullptr)
        openPath({root});
    else
        m_pahSaveIn->setPathLabel({});
}

bool QTSaveFileOptions::setPath(FolderPath path) {
    if (!QTFolderBrowser::setPath(std::move(path)))
        return false;
    updateLabels();
    return true;
}

/// The place may be the remembered one: the next dialog does without it. This one stays where the user is,
/// who can try again or go elsewhere.
void QTSaveFileOptions::initializeAfterContentError() {
    m_bUserNavigated = false;
    lastSave.folder.reset();
    QTFolderBrowser::initializeAfterContentError();
    if (!getPath().empty())
        return;
    m_pahSaveIn->setPathLabel({});
    // Whether there are projects is not known, and the reason and the way to try again have to be seen.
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

// What the user should know about the place.

void QTSaveFileOptions::onProjectSelected(std::shared_ptr<Group> project, const int& projectCount) {
    showHint(m_labelInstruction,
             projectCount == 0 ? localizedQString("QTSaveFileOptions_NoProjectInstruction",
                                                  "No projects available. Create one to save your design.")
                               : QString());
    const Ks::IString name = project ? Ks::ToIString(project->name()) : Ks::IString();
    const bool isDemo = project && project->isDemo();
    showHint(m_labelReminder,
             isDemo ? localizedQString(
                          "QTSaveFileOptions_DemoProjectWarning",
                          "%1% is usually used for trying out project features such as data uploads, project "
                          "settings, and so on.\nAlthough you can save your design in %1%, consider using or "
                          "creating "
                          "a different project.",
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
    // Whether a name can be used depends on the place.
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
