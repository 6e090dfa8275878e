#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Commands/Projects/Upload/UploadFileTypes.h"

#include <QtCore/QPointer>
#include <QtWidgets/QLabel>

class QCheckBox;
class QPropertyAnimation;
class QRadioButton;
class QTableWidget;
class QVBoxLayout;

namespace Ku {

class QTHubOnboardingWidget;
class QTPathControl;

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
class QTUploadFileOptions : public QTFrameWindow, private Ks::OnlineStatusEventSite {
    Q_OBJECT
public:
    struct Setup {
        UploadFileTypes types;
        /// The item that gets a new version.
        Ks::IString dmsId;
        /// Where to upload to: a folder, or a JSON list of ids from the project down. Without either, where
        /// the user is.
        Ks::HString folderId, folderHierarchy, projectGroupId;
        // Each adds a line that says why the user is here.
        bool publicShare = false, filesAvailableToUpload = false;
        QWidget* parent = nullptr;
    };
    static std::shared_ptr<QTUploadFileOptions> create(Setup setup);

    bool isCancelled() const { return result() != Accepted; }
    bool isLocationResolved() const { return locationResolved; }
    UploadFiles getUploadFiles() const;
    /// Empty without a destination.
    Ks::HString getMergedProjectJson() const;

    /// Adds files, and all files below folders.
    void dragDrop(const FileDialog::Filenames& pathList);
    void reject() override;

private Q_SLOTS:
    void on_uploadButton_clicked();
    void on_selectButton_clicked();
    void on_changeLocationButton_clicked();

private:
    using Group = Ks::CloudBrowser::Group;
    enum Column { topColumn, nameColumn, typeColumn, iconColumn, sizeColumn, removeColumn, columns };

    explicit QTUploadFileOptions(Setup setup);
    void setupUi();
    void addWarningRow(QVBoxLayout* column, const char* objectName, const QString& text);
    QWidget* makeDragZone();
    QWidget* makeTable();
    QWidget* makeLocation();
    QWidget* makeActions();
    QWidget* getQWidget() override;
    void animateToHeight(int height);
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent&) override;
    void setOffline(bool offline);

    // The destination.
    void initLocation();
    void initDefaultLocation();
    void startIn(const std::shared_ptr<Ks::CloudBrowser::Folder>& folder);
    void updateLocation();
    void checkProject(const Group* project, int projectCount);
    bool mayWrite() const;
    void updateUploadButton();

    // The invitation to work in a team.
    QWidget* makeHubOnboardingWidget();
    void updateHubOnboardingWidget();
    void displayHubOnboardingCoachMark();

    // The table.
    void addFile(const Ks::IString& path);
    void addFolder(const Ks::IString& path);
    void addFileRow(const UploadFile& file);
    QString warningAbout(const UploadFile& file) const;
    void removeRow(const QString& path);
    void sortTable();
    QRadioButton* topChoice(int row) const;
    UploadFiles readRows() const;
    void UpdateTable();

    // How the files belong together, and whether they can go.
    bool isPartsOnly() const;
    void updateIdentificationMessage();
    void autoSelectTopLevelAssembly();
    void updatePartsOnlyCheckbox();
    bool validateFiles();
    /// Each returns what is wrong, or nothing.
    QString checkDifferentFileType(const UploadFiles& files) const;
    QString checkPackagesAndNameLength(const UploadFiles& files, bool hasTop);
    QString checkSingleDesign(const UploadFiles& files) const;
    QString checkInvalidCharacters(const UploadFiles& files);
    /// Returns whether it holds for any.
    bool markRed(const UploadFiles& files, const std::function<bool(const UploadFile&)>& isWrong);
    /// With a widget it is an error, which that widget shows too.
    void showMessage(const QString& text, QWidget* widget = nullptr);

    const Setup setup;
    /// By their paths, which the rows carry.
    std::map<QString, UploadFile> listed;
    /// From the project's root down to the destination.
    std::vector<std::shared_ptr<Ks::CloudBrowser::Folder>> folders;
    Ks::HString projectId;
    bool locationResolved = true;
    bool hasNonDestructivePart = false;

    QWidget *dragZoneFrame = nullptr, *fileTableFrame = nullptr, *errorWidget = nullptr;
    QLabel *tableHeaderLabel = nullptr, *locationWarning = nullptr, *demoProjectLabel = nullptr,
           *noProjectLabel = nullptr;
    QCheckBox* partsOnlyCheckbox = nullptr;
    QTableWidget* filesTable = nullptr;
    QTPathControl* locationPath = nullptr;
    QPushButton *selectButton = nullptr, *changeLocationButton = nullptr, *uploadButton = nullptr;
    QTHubOnboardingWidget* hubOnboardingWidget = nullptr;
    QPropertyAnimation* geometryAnimation = nullptr;
};

}  // namespace Ku
