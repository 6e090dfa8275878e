#pragma once

#include "Platform/Base/Task.h"
#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"

namespace Ku::Commands {

/// Shows the folder dialog for a request of the cloud browser. With a filter, such as "png;jpg", the user
/// chooses files. Without one, `items` are copied or moved to the folder that he chooses.
class DialogDestinationTask : public Ks::Task {
    KS_INTERFACE("Ku::Commands::DialogDestinationTask", DialogDestinationTask, Ks::Task)
public:
    DialogDestinationTask(Ks::IString title, QTDestinationsDlg::ActionType actionType, Ks::HString filter,
                          Ks::HString folderUrn)
        : title(std::move(title)),
          actionType(actionType),
          filter(std::move(filter)),
          folderUrn(std::move(folderUrn)) {}

    const Ks::IString title;
    const QTDestinationsDlg::ActionType actionType;
    const Ks::HString filter, folderUrn;
    Ks::HString items, replacedId;
    QTDestinationsDlg::QTFolderBrowserInfo folderBrowserInfo;
    QTDestinationsDlg::DocumentCategory documentCategory{};
    QTDestinationsDlg::CustomAction customAction;
    bool wantToAddProjectAndFolder = false;
    bool allowLocalSelect = false;
    bool multipleSelection = false;
    bool allowCreateCopy = false;

    // The user's choice; empty if he has cancelled.
    QTDestinationsDlg::Files files;
    Ks::HString projectId;
    bool localChosen = false;
    bool createCopyChecked = false;
    bool replaceAll = false;

protected:
    bool onExecute() override;
    virtual void requestCopyMove(const Ks::IString& destination, bool withDrawings, bool withPartNumbers);

private:
    /// Returns whether drawings can be copied too. The tooltip of the check box tells how many, or why not.
    bool offerDrawings(QTDestinationsDlg& picker) const;
};

}  // namespace Ku::Commands
