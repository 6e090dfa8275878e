#pragma once

#include "UI/Commands/Cloud/Session/CloudSessionManager.h"

#include <QtWidgets/QDialog>

class QLabel;
class QProgressBar;
class QPushButton;

namespace Ku {

/// Waits until the user's hub is ready. With `createSite`, creates the hub first. After repeated failures, or
/// when it takes too long, the user can choose to sign in again. The result is then `eTryToLoginAgain`.
class QTHubWaitDialog : public QDialog {
    Q_OBJECT
public:
    using HubStatus = CloudSessionManager::HubStatus;

    /// With `overlay`, the dialog covers its parent window, and the user can't close it.
    QTHubWaitDialog(QWidget* parent, bool createSite, bool overlay, HubStatus status,
                    std::shared_ptr<Ks::NWReqInfo> request);
    ~QTHubWaitDialog() override;

    /// Shows the dialog and returns when it is closed.
    HubStatus wait();
    HubStatus hubStatus() const { return status_; }

    /// The interval between two requests to the service. Tests use a shorter one.
    static inline std::chrono::milliseconds pollInterval{5000};
    /// The time after which the user may leave, since some hubs never become ready. Tests use a shorter one.
    static inline std::chrono::milliseconds patience{5000};

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    struct Texts;
    struct Answer {
        HubStatus status;
        /// Whether the failure is permanent, so that another request wouldn't help.
        bool lasts = false;
    };
    void setupUi();
    void tick();
    void ask();
    void start(std::function<Answer()> question);
    void collect();
    void handleFailure(const char* reason, const Texts& texts);
    void showTexts(const Texts& texts);
    void offerWayOut();
    void finish(HubStatus status);
    static Answer createHub(const std::shared_ptr<Ks::NWReqInfo>& request);

    QWidget* background_ = nullptr;
    QLabel* heading_ = nullptr;
    QLabel* body_ = nullptr;
    QProgressBar* progress_ = nullptr;
    QPushButton* tryLoginAgainButton_ = nullptr;
    QTimer timer_;
    std::chrono::steady_clock::time_point nextQuestion_;
    const std::chrono::steady_clock::time_point shown_ = std::chrono::steady_clock::now();

    HubStatus status_;
    int failures_ = 0;
    int answers_ = 0;
    bool gaveUp_ = false;
    bool closeAllowed_ = false;
    bool failureLasts_ = false;
    std::future<Answer> question_;
};

CloudSessionManager::HubStatus runHubWaitDialog(CloudSessionManager::HubStatus status);
CloudSessionManager::HubStatus runHubWaitDialogWithSiteCheck(CloudSessionManager::HubStatus status,
                                                             const std::shared_ptr<Ks::NWReqInfo>& request);

}  // namespace Ku
