#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QCheckBox;
class QHBoxLayout;
class QPlainTextEdit;

namespace Ku {

/// Saves a description, screenshots and the logs in one file on this machine. The user can continue to work
/// meanwhile, for example to show the problem in a screenshot. The dialog deletes itself when it is closed.
class QTReportProblemDialog : public QTFrameWindow, private Ks::PulsaroEventSite {
public:
    QTReportProblemDialog();

private:
    void addScreenshot();
    void accept() override;
    /// Asks before an unfinished report is lost.
    void reject() override;
    /// The next user must not see this user's text and pictures.
    void onLoggedOut(Ks::AuthenticationEvent&) override;

    QPlainTextEdit* const description_;
    QCheckBox* const withLogs_;
    QHBoxLayout* const thumbnails_;
    QPushButton* add_ = nullptr;
    std::vector<QPixmap> screenshots_;
};

}  // namespace Ku
