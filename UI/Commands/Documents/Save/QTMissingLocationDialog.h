#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

namespace Ks {
class Document;
}

namespace Ku {

/// Asks for the folder of designs that were made inside another one and have no valid place.
class QTMissingLocationDialog : public QTFrameWindow {
public:
    using FolderPointer = std::shared_ptr<Ks::CloudBrowser::Folder>;

    /// `onlyProjectId` names the project that they have to stay in, if any. `fallback` is proposed when the
    /// data panel shows no folder that they can go to.
    QTMissingLocationDialog(const std::vector<Ks::Document*>& documents, Ks::HString onlyProjectId,
                            const FolderPointer& fallback);

    /// Never empty after OK.
    Ks::HString getSelectedFolderUrn() const { return folder_ ? folder_->id() : Ks::HString(); }

private:
    void onFolderSelectionButtonClicked();
    /// Answers whether they can go there.
    bool select(const FolderPointer& folder);

    const Ks::HString onlyProjectId_;
    FolderPointer folder_;
    QPushButton *folderButton_, *okButton_;
};

}  // namespace Ku
