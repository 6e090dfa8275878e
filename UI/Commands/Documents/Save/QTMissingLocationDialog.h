#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QComboBox;

namespace Ks {
class Document;
}

namespace Ku {

/// Asks for the folder of designs that were made inside another one and have no valid place yet.
class QTMissingLocationDialog : public QTFrameWindow {
    Q_OBJECT
public:
    QTMissingLocationDialog(const std::vector<Ks::Document*>& documents, const Ks::IString& projectId,
                            const std::shared_ptr<Ks::CloudBrowser::Folder>& proposed);
    Ks::HString getSelectedFolderUrn() const;

private:
    void addFolder(const std::shared_ptr<Ks::CloudBrowser::Folder>& folder, int depth);
    QWidget* getQWidget() override;

    QComboBox* folders_;
};

}  // namespace Ku
