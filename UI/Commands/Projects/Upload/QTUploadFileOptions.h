#pragma once

#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Commands/Projects/Upload/UploadDestination.h"
#include "UI/Commands/Projects/Upload/UploadFilesTable.h"

#include <QtWidgets/QLabel>

class QCheckBox;
class QPropertyAnimation;
class QVBoxLayout;

namespace Ku {

class UploadTeamInvitation;

/// A label that accepts dropped files and folders.
class QTUploadFileOptionsDragZone : public QLabel {
    Q_OBJECT
public:
    QTUploadFileOptionsDragZone();

Q_SIGNALS:
    void dragDrop(const Ku::FileDialog::Filenames& pathList);
    /// The user has clicked a link to "#browse" in the label's text. The English text has no such link, but a
    /// translation can have one.
    void on_selectButton_clicked();

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
};

/// Lets the user choose files of this computer and the folder to upload them to. The caller uploads them.
class QTUploadFileOptions : public QTFrameWindow {
    Q_OBJECT
public:
    struct Setup {
        UploadFileTypes types;
        /// The item that gets a new version; empty for new items.
        Ks::IString dmsId;
        UploadDestination::Start start;
        // Each adds a line that tells the user why the dialog is shown.
        bool publicShare = false, filesAvailableToUpload = false;
        QWidget* parent = nullptr;
    };
    static std::shared_ptr<QTUploadFileOptions> create(Setup setup);

    bool isCancelled() const { return result() != Accepted; }
    bool isLocationResolved() const { return destination->isResolved(); }
    UploadFiles getUploadFiles() const;
    /// Empty without a destination.
    Ks::HString getMergedProjectJson() const { return destination->mergedProjectJson(); }

    /// Adds files, and all files in folders and their subfolders.
    void dragDrop(const FileDialog::Filenames& pathList);
    void reject() override;

private Q_SLOTS:
    void on_uploadButton_clicked();
    void on_selectButton_clicked();

private:
    explicit QTUploadFileOptions(Setup setup);
    void setupUi();
    void addWarningRow(QVBoxLayout* column, const char* objectName, const QString& text);
    QWidget* makeDragZone();
    QWidget* makeActions();
    QWidget* getQWidget() override;
    void animateToHeight(int height);

    bool isPartsOnly() const;
    /// The files as the user has described them: with a top assembly, or as parts only.
    UploadFiles describedFiles() const;
    /// Updates the dialog after the files or the destination have changed.
    void followChoice();
    void updatePartsOnlyCheckbox(const UploadFiles& files);
    /// Tells the user how the files will be uploaded. If they can't be uploaded, shows the reason and returns
    /// false.
    bool explain(const UploadFiles& files);
    /// With `widget`, the text is an error, and the widget is marked too.
    void showMessage(const QString& text, QWidget* widget = nullptr);

    const Setup setup;
    UploadFilesTable* filesTable;
    UploadDestination* destination;
    UploadTeamInvitation* invitation;
    QWidget *dragZoneFrame, *fileTableFrame;
    QLabel* tableHeaderLabel;
    QCheckBox* partsOnlyCheckbox;
    QPushButton *selectButton, *uploadButton;
    QPropertyAnimation* geometryAnimation;
};

}  // namespace Ku
