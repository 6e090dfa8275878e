#pragma once

#include "UI/Commands/Cloud/Session/CloudSessionManager.h"

#include <QtWidgets/QDialog>

class QLabel;
class QProgressBar;
class QPushButton;

namespace Ku {

/// Waits until the user's hub is ready, and makes it first if there is none. After lasting failures it says
/// so, and offers a way out. The status that it leaves tells the caller how to go on.
class QTHubWaitDialog : public QDialog {
    Q_OBJECT
public:
    using HubStatus = CloudSessionManager::HubStatus;

    /// With `overlay`, the dialog covers the window it belongs to, and can't be closed by hand.
    QTHubWaitDialog(QWidget* parent, bool createSite, bool overlay, HubStatus status,
                    std::shared_ptr<Ks::NWReqInfo> request);
    ~QTHubWaitDialog() override;

    /// Shows the dialog until it is over.
    HubStatus wait();
    HubStatus hubStatus() const { return status_; }

    /// Between two questions to the service. Tests wait shorter.
    static inline std::chrono::milliseconds pollInterval{5000};
    /// Until the user may leave, since some waits never end. Tests wait shorter.
    static inline std::chrono::milliseconds patience{5000};

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    struct Texts;
    struct Answer {
        HubStatus status;
        /// Asking again would change nothing.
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
