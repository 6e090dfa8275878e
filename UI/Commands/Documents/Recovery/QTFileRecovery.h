#pragma once

#include "Platform/Data/Documents/AutoSave.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QPushButton;
class QTableWidget;

namespace Ku {

/// The dialog that lists recovery copies. The user can open or delete them.
class QTFileRecovery : public QTFrameWindow, private Ks::AutoSaveEventSite {
    Q_OBJECT
public:
    explicit QTFileRecovery(QWidget* parent);
    ~QTFileRecovery() override;

    /// Lists the backups that a crash has left. If the user has seen that list before, he only gets a notice.
    static void offer();
    /// Whether this list waits until other dialogs are closed, or is open. The user may then need no new
    /// design.
    static bool isOffering();

    /// The client ID of the notice that opens this dialog.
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
    /// Offers to switch to the hub of recovery copies that can't be opened in the current hub.
    void switchToDocumentHub(const std::vector<Row>& rows);

    QTableWidget* const table_;
    QPushButton* openButton_;
    QPushButton* deleteButton_;
    std::vector<Row> rows_;
};

}  // namespace Ku
