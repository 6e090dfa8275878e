#pragma once

#include "Platform/Data/Documents/AutoSave.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QPushButton;
class QTableWidget;

namespace Ku {

/// The designs that a crash has left unsaved: the user opens them again, or gives them up.
class QTFileRecovery : public QTFrameWindow, private Ks::AutoSaveEventSite {
    Q_OBJECT
public:
    explicit QTFileRecovery(QWidget* parent);
    ~QTFileRecovery() override;

    /// Of the notice that leads to this dialog.
    static constexpr const wchar_t* notificationClientID = L"AutoSaveNotification";
    static void clearRecoverySaveAvailableNotifications();

Q_SIGNALS:
    void updateList();

public Q_SLOTS:
    void EnableDisableActionButtons();

private Q_SLOTS:
    void onUpdateList();
    void openFile();
    void deleteFile();

private:
    struct Row {
        Ks::AutoSavedFileInfo info;
        bool inCurrentHub;
    };
    void recoverySavesChanged(Ks::AutoSaveEvent&) override { Q_EMIT updateList(); }
    void makeTable();
    std::vector<Row> selectedRows() const;
    /// Offers to go to the hub of designs that can't be opened in this one.
    void switchToDocumentHub(const std::vector<Row>& rows);

    QTableWidget* const table_;
    QPushButton* openButton_;
    QPushButton* deleteButton_;
    std::vector<Row> rows_;
};

}  // namespace Ku
