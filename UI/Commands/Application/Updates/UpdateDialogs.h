#pragma once

#include "Platform/Data/Updates/LiveUpdateEvents.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QProgressBar;

namespace Ku {

/// Shows the progress while a major update is downloaded.
class UpdateProgressDialog : public QTFrameWindow {
public:
    UpdateProgressDialog();
    void displayProgress(double fraction);

private:
    QProgressBar* const bar_;
};

namespace QTProxyLoginDialog {
/// Asks for the proxy's user name and password. Both stay as they are if the user cancels.
void ProxyLogin(const Ks::IString& reason, Ks::IString& user, Ks::IString& password);
}  // namespace QTProxyLoginDialog

/// The questions about updates. If a question ends the program, the user is first asked about unsaved work.
namespace Commands::UpdateDialogs {

void showBlocked(const Ks::LiveUpdateDraconianBlockEvent& event);
void askAboutMajorUpdate();
void askAboutHub(const Ks::LiveUpdateHubCompatibilityEvent& event);
/// Asks whether to install a waiting update at the next start or some days later. Never prevents the exit.
void promptOnExit();

}  // namespace Commands::UpdateDialogs
}  // namespace Ku
