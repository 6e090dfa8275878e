#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QComboBox;
class QLineEdit;

namespace Ku {

/// A small question for offline work, in place of the folder browser: a name and a project, or a project
/// only.
class QTSaveFileDestinationOffline : public QTFrameWindow {
    Q_OBJECT
public:
    explicit QTSaveFileDestinationOffline(QWidget* parent = nullptr, bool projectOnly = false);

    /// Whether offline work asks in this form.
    static bool isInUse();

    void proposeName(const QString& name);
    /// Without one, the date and time. Empty unless the user has pressed Save.
    const QString& fileName() const { return fileName_; }
    /// Of the chosen project.
    std::shared_ptr<Ks::CloudBrowser::Folder> rootFolder() const;
    /// False after Don't Save, too.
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
