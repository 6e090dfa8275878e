#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QComboBox;
class QLineEdit;

namespace Ku {

/// A small save dialog for offline work, without the folder browser. It asks for a name and a project, or
/// only for a project.
class QTSaveFileDestinationOffline : public QTFrameWindow {
    Q_OBJECT
public:
    explicit QTSaveFileDestinationOffline(QWidget* parent = nullptr, bool projectOnly = false);

    /// Whether the feature flag for this dialog is on. The dialog then replaces `QTSaveFileOptions` when the
    /// user saves a design into a project offline.
    static bool isInUse();

    void proposeName(const QString& name);
    /// Returns the entered name, or the date and time if there is none. Empty unless the user has pressed
    /// Save.
    const QString& fileName() const { return fileName_; }
    /// Returns the root folder of the chosen project.
    std::shared_ptr<Ks::CloudBrowser::Folder> rootFolder() const;
    /// Whether the dialog was cancelled. `doModal` returns 0 then, but also after Don't Save.
    bool isCancelled() const { return cancelled_; }

private Q_SLOTS:
    void on_SaveBtn_clicked();
    void on_CancelBtn_clicked() { reject(); }

private:
    QLineEdit* editName_ = nullptr;
    QComboBox* projectCombo_;
    QString fileName_;
    bool cancelled_ = true;
};

}  // namespace Ku
