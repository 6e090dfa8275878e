#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QLabel;
class QListWidget;
class QPushButton;

namespace Ks::JobManager {
class Job;
}

namespace Ku {

/// A question about work that is still going on, with a list of it. Closing it means to wait.
class TransferDialog : public QTFrameWindow {
    Q_OBJECT
public:
    /// Shows it over its window, which is dimmed, and waits. True: go on.
    bool ask();

protected:
    TransferDialog(const char* name, QWidget* parent);
    void texts(const Ks::IString& title, const Ks::IString& text, const Ks::IString& goOn,
               const Ks::IString& stay);
    void entries(const std::vector<Ks::IString>& names);

private:
    QLabel* title_;
    QLabel* text_;
    QListWidget* list_;
    QPushButton* goOn_;
    QPushButton* stay_;
};

/// Files still wait for their upload. Follows the uploads, and is done when the last one has arrived.
class UploadShutdownDialog : public TransferDialog {
    Q_OBJECT
public:
    explicit UploadShutdownDialog(QWidget* parent);

private:
    void refresh();
};

/// Names the uploads that were interrupted and go on at the next start.
class UploadJobListDialog : public TransferDialog {
    Q_OBJECT
public:
    UploadJobListDialog(const std::vector<Ks::IString>& names, QWidget* parent);
};

/// Lists work that ends for good when the user leaves or signs out, and cancels it when the user agrees.
class QTCancelConfirmMenu : public TransferDialog {
    Q_OBJECT
public:
    bool hasEntries() const { return !jobs_.empty(); }
    void accept() override;

protected:
    QTCancelConfirmMenu(const char* name, QWidget* parent);

private:
    std::vector<std::shared_ptr<Ks::JobManager::Job>> jobs_;
};

class QTShutdownMenu : public QTCancelConfirmMenu {
    Q_OBJECT
public:
    explicit QTShutdownMenu(QWidget* parent);
};

class QTSignOutMenu : public QTCancelConfirmMenu {
    Q_OBJECT
public:
    explicit QTSignOutMenu(QWidget* parent);
};

}  // namespace Ku
