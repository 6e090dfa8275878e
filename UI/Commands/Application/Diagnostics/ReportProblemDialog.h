#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

#include <filesystem>

class QCheckBox;
class QHBoxLayout;
class QPlainTextEdit;

namespace Ku {

/// Puts a description, screenshots and the logs into one file on this machine. It stands beside the user's
/// work, so that the problem can be shown, and deletes itself when it is closed.
class QTReportProblemDialog : public QTFrameWindow, private Ks::PulsaroEventSite {
public:
    QTReportProblemDialog();

private:
    void addScreenshot();
    void accept() override;
    /// The next user doesn't get this one's text and pictures.
    void onLoggedOut(Ks::AuthenticationEvent&) override { close(); }

    QPlainTextEdit* const description_;
    QCheckBox* const withLogs_;
    QHBoxLayout* const thumbnails_;
    QPushButton* add_ = nullptr;
    std::vector<QPixmap> screenshots_;
};

/// Says where a file for support was put, and offers to open its folder.
void showSupportFile(const Ks::IString& title, const Ks::IString& text, const std::filesystem::path& file);

}  // namespace Ku
