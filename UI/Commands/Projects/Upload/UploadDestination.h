#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <QtWidgets/QFrame>

class QLabel;
class QPushButton;

namespace Ku {

class QTPathControl;

/// Shows the folder to which files are uploaded, with a button to change it, and warns if it can't be used.
class UploadDestination : public QFrame, private Ks::OnlineStatusEventSite {
    Q_OBJECT
public:
    /// The folder to start with: either `folderId`, or `folderHierarchy`, a JSON list of the ids from the
    /// project's root folder down to the folder. `projectGroupId` is the project of this list. Without an id
    /// or a list, the data panel's current folder is used, or else the project for new files.
    struct Start {
        Ks::HString folderId, folderHierarchy, projectGroupId;
    };
    /// With `isFixed`, for a new version of an item, hides the folder and its button. The user is still told
    /// if nothing can be uploaded there.
    UploadDestination(const Start& start, bool isFixed);

    /// False if the user's current folder is not loaded yet.
    bool isResolved() const { return isResolved_; }
    bool mayWrite() const;
    /// The reason why nothing can be uploaded. Empty if that is possible.
    QString refusal() const;
    const Ks::HString& projectId() const { return projectId_; }
    /// The `mergedProjectJson` of the destination's folder, as text. Empty without a destination.
    Ks::HString mergedProjectJson() const;

Q_SIGNALS:
    void changed();

private:
    void findPlace(const Start& start);
    /// If no place was found, looks again when the service has sent the list of projects.
    void awaitProjects(const Start& start);
    void startWhereTheUserIs();
    void setFolder(const std::shared_ptr<Ks::CloudBrowser::Folder>& folder);
    void ask();
    void showPlace();
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override;
    void enableButton();

    const bool isFixed_;
    bool isResolved_ = true;
    /// The folders from the project's root folder down to the destination.
    std::vector<std::shared_ptr<Ks::CloudBrowser::Folder>> folders_;
    Ks::HString projectId_;

    QTPathControl* path_;
    QPushButton* changeButton_;
    QLabel *warning_, *noProject_, *demoProject_;
};

}  // namespace Ku
