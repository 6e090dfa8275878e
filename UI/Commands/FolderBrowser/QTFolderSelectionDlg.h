#pragma once

#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"

namespace Ku {

/// The dialog for destinations, reduced to the choice of one folder.
class QTFolderSelectionDlg : public QTDestinationsDlg {
public:
    explicit QTFolderSelectionDlg(QWidget* parent) : QTDestinationsDlg(parent, eSelect, {}, {}) {}

    /// Lists only this project. An empty id lists all projects.
    void setProjectIdToShow(const Ks::HString& id) { projectId_ = id; }
    void wantToShowNewProjectBtn(bool value) { showsNewProject_ = value; }

    /// Returns the path of a folder, for example "Project > Folder".
    static QString displayPath(std::shared_ptr<Folder> folder) {
        QStringList names;
        for (; folder; folder = folder->parent())
            names.prepend(QString::fromStdString(folder->name()));
        return names.join(" > ");
    }

protected:
    bool wantToShowNewProjectBtn() const override { return showsNewProject_; }
    bool canAddGroup(const std::shared_ptr<Group>& project) const override {
        return QTDestinationsDlg::canAddGroup(project) && (projectId_.empty() || project->id() == projectId_);
    }

private:
    Ks::HString projectId_;
    bool showsNewProject_ = false;
};

}  // namespace Ku
