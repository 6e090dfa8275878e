#pragma once

#include "Platform/Data/Updates/LiveUpdateEvents.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QProgressBar;

namespace Ku {

/// Stands before the window while a major update is downloaded.
class UpdateProgressDialog : public QTFrameWindow {
public:
    UpdateProgressDialog();
    void displayProgress(double fraction);

private:
    QProgressBar* const bar_;
};

namespace QTProxyLoginDialog {
/// Asks for the proxy's name and password. After Cancel both are as they were.
void ProxyLogin(const Ks::IString& reason, Ks::IString& user, Ks::IString& password);
}  // namespace QTProxyLoginDialog

/// The questions about updates. Whichever of them ends the program first asks about unsaved work.
namespace Commands::UpdateDialogs {

void showBlocked(const Ks::LiveUpdateDraconianBlockEvent& event);
void askAboutMajorUpdate();
void askAboutHub(const Ks::LiveUpdateHubCompatibilityEvent& event);
/// Lets the user choose when a waiting update comes. Never stops the exit.
void promptOnExit();

}  // namespace Commands::UpdateDialogs
}  // namespace Ku
