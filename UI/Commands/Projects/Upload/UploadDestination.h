#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "Platform/Data/Session/OnlineStatusController.h"

#include <QtWidgets/QFrame>

class QLabel;
class QPushButton;

namespace Ku {

class QTPathControl;

/// Shows the folder that files are uploaded to, with a button that changes it, and says what is wrong with
/// it.
class UploadDestination : public QFrame, private Ks::OnlineStatusEventSite {
    Q_OBJECT
public:
    /// Where to begin: a folder, or a JSON list of ids from the project down. Without either, where the user
    /// is.
    struct Start {
        Ks::HString folderId, folderHierarchy, projectGroupId;
    };
    /// A new version goes where its item is: then the place is fixed, and only problems are shown.
    UploadDestination(const Start& start, bool isFixed);

    /// False while the folder that the user is in is not known yet.
    bool isResolved() const { return isResolved_; }
    bool mayWrite() const;
    /// Why nothing can be uploaded there. Empty when it can, or when there is no place.
    QString refusal() const;
    const Ks::HString& projectId() const { return projectId_; }
    /// Empty without a destination.
    Ks::HString mergedProjectJson() const;

Q_SIGNALS:
    void changed();

private:
    void startWhereTheUserIs();
    void setFolder(const std::shared_ptr<Ks::CloudBrowser::Folder>& folder);
    void ask();
    void showPlace();
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override;
    void enableButton();

    const bool isFixed_;
    bool isResolved_ = true;
    /// From the project's root down to the destination.
    std::vector<std::shared_ptr<Ks::CloudBrowser::Folder>> folders_;
    Ks::HString projectId_;

    QTPathControl* path_;
    QPushButton* changeButton_;
    QLabel *warning_, *noProject_, *demoProject_;
};

}  // namespace Ku
