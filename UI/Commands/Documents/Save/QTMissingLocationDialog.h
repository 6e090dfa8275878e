#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

namespace Ks {
class Document;
}

namespace Ku {

/// Asks for a folder for designs that were created inside another one and have no valid folder.
class QTMissingLocationDialog : public QTFrameWindow {
public:
    using FolderPointer = std::shared_ptr<Ks::CloudBrowser::Folder>;

    /// `onlyProjectId` is the project that the designs have to stay in, or empty. `fallback` is proposed if
    /// they can't go to the current folder of the data panel.
    QTMissingLocationDialog(const std::vector<Ks::Document*>& documents, Ks::HString onlyProjectId,
                            const FolderPointer& fallback);

    /// Returns the id of the chosen folder. Never empty after OK.
    Ks::HString getSelectedFolderUrn() const { return folder_ ? folder_->id() : Ks::HString(); }

private:
    void onFolderSelectionButtonClicked();
    /// Returns false if the designs can't go to this folder.
    bool select(const FolderPointer& folder);

    const Ks::HString onlyProjectId_;
    FolderPointer folder_;
    QPushButton *folderButton_, *okButton_;
};

}  // namespace Ku
