#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QLabel;
class QListWidget;
class QPushButton;

namespace Ks {
class UploadJob;
}
namespace Ks::JobManager {
class Job;
}

namespace Ku {

/// Tells the user at exit or sign-out which uploads or other jobs are not finished. If the dialog has a
/// Cancel button, closing it means to stay.
class TransferDialog : public QTFrameWindow {
    Q_OBJECT
public:
    /// Dims the window behind the dialog and waits for the answer. Returns false if the user wants to stay.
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

/// Lists the files that are not uploaded yet, and closes after the last upload. If uploads have failed
/// meanwhile, the dialog stays open and lists these instead, so that the program isn't closed as if the files
/// had arrived. It also tells the user when he waits in vain, because the connection is lost.
class UploadShutdownDialog : public TransferDialog {
    Q_OBJECT
public:
    explicit UploadShutdownDialog(QWidget* parent);

private:
    void refresh();

    const std::vector<std::shared_ptr<Ks::UploadJob>> jobs_;
};

/// Lists the uploads that are still running when the user quits. The question before has told him that they
/// continue at the next start, so the dialog asks nothing. It closes by itself, at once when the last one has
/// arrived. If all have ended and some have failed, it stays open and lists these.
class UploadJobListDialog : public TransferDialog {
    Q_OBJECT
public:
    UploadJobListDialog(const std::vector<Ks::IString>& names, QWidget* parent);
    /// Shows the list for a moment.
    void tell();

private:
    void refresh();

    std::vector<Ks::IString> names_;
    const std::vector<std::shared_ptr<Ks::UploadJob>> jobs_;
};

/// Lists work that can't be continued after the user has closed the program or signed out, and cancels it if
/// the user agrees. What ends meanwhile disappears from the list, and the dialog closes after the last one.
/// If some work has failed, it stays open and lists this.
class QTCancelConfirmMenu : public TransferDialog {
    Q_OBJECT
public:
    bool hasEntries() const { return !jobs_.empty(); }
    void accept() override;

protected:
    /// Leaves out jobs of the type `knownType`, about which the user was already asked.
    QTCancelConfirmMenu(const char* name, QWidget* parent, int knownType = -1);

private:
    void refresh();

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
