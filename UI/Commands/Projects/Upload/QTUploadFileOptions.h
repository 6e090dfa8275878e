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

/// Takes files and folders that are dropped on it.
class QTUploadFileOptionsDragZone : public QLabel {
    Q_OBJECT
public:
    QTUploadFileOptionsDragZone();

Q_SIGNALS:
    void dragDrop(const Ku::FileDialog::Filenames& pathList);
    /// The link "#browse" in its text was clicked.
    void on_selectButton_clicked();

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
};

/// Gathers files of this computer, and says where they go. The caller uploads them.
class QTUploadFileOptions : public QTFrameWindow {
    Q_OBJECT
public:
    struct Setup {
        UploadFileTypes types;
        /// The item that gets a new version.
        Ks::IString dmsId;
        UploadDestination::Start start;
        // Each adds a line that says why the user is here.
        bool publicShare = false, filesAvailableToUpload = false;
        QWidget* parent = nullptr;
    };
    static std::shared_ptr<QTUploadFileOptions> create(Setup setup);

    bool isCancelled() const { return result() != Accepted; }
    bool isLocationResolved() const { return destination->isResolved(); }
    UploadFiles getUploadFiles() const;
    /// Empty without a destination.
    Ks::HString getMergedProjectJson() const { return destination->mergedProjectJson(); }

    /// Adds files, and all files below folders.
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
    /// Follows what the files and the destination are now.
    void followChoice();
    void updatePartsOnlyCheckbox(const UploadFiles& files);
    /// Says what becomes of the files. False: something keeps them from being uploaded, and the user sees
    /// what.
    bool explain(const UploadFiles& files);
    /// With a widget it is an error, which that widget shows too.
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
