/*
 * Declares the commands that act on the active workspace window: bring to front, minimize, zoom,
 * and enter or leave full screen. The simple ones are built by forWindow() from a name and an
 * action. The two full-screen commands share one class and one function, showFullScreen(), which
 * changes the window, the tabs, the stored option and the notice together. The class also observes
 * the window, so that a change of mode from outside is followed by the same clean-up.
 */
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

// Looked up on every use and may be null, so callers test it first. Nothing here keeps the
// pointer.
WorkspaceWindow* window() {
    return WorkspaceWindow::activeWorkspaceWindow();
}

// Toggles between maximized and normal. The state is compared as a whole value, so any other
// state, such as minimized, full screen or a combination of flags, is left as it is.
void zoom(WorkspaceWindow& window) {
    const int state = window.windowState();
    if (state == Qt::WindowMaximized)
        window.windowState(Qt::WindowNoState);
    else if (state == Qt::WindowNoState)
        window.windowState(Qt::WindowMaximized);
}

/// Declares a command for the active window. It is disabled while the window is minimized or in full-screen
/// mode.
CommandDeclaration forWindow(const Ks::HString& id, const char* name, const char* help,
                             const std::function<void(WorkspaceWindow&)>& action) {
    // The command id and the text command both come from id: "Minimize" gives "MinimizeCommand"
    // and "MinimizeCmd".
    return {.id = id + "Command",
            .name = localizedString(id + "Command", name),
            .icon = Resources::FullScreen(),
            .textCommand = {id + "Cmd", help},
            .applies = [] { return window() && !window()->minimized() && !window()->fullScreen(); },
            .run =
                [action] {
                    // Tested again here because the window may have gone since the command was
                    // found to apply.
                    if (window())
                        action(*window());
                }};
}

// Each entry holds a function that builds the declaration, so the localized texts and icons are
// fetched only when that function is called. An action may be a member function of the window or a
// free function such as zoom(), as std::function accepts both.
const SimpleCommands windowCommands{
    {"BringAllToFrontCmdDef",
     [] {
         return forWindow("BringAllToFront", "Bring All to Front", "Bring All To Front.",
                          &WorkspaceWindow::activateWindow);
     }},
    {"MinimizeCmdDef",
     [] { return forWindow("Minimize", "Minimize", "Minimize Window.", &WorkspaceWindow::minimizeWindow); }},
    {"ZoomWindowCmdDef", [] { return forWindow("ZoomWindow", "Zoom Window", "Zoom Window", zoom); }},
};

/// Enters or leaves full-screen mode, in which the tabs are hidden.
void showFullScreen(bool fullScreen) {
    if (!window())
        return;
    // The window changes first, because the update of the two commands at the end reads its new
    // mode.
    window()->fullScreen(fullScreen);
    ApplicationBar* const bar = ApplicationBar::get(-1);
    if (bar && bar->area()) {
        bar->area()->setVisible(!fullScreen);
        bar->area()->update();
        // Besides storing the choice, this option tells resized() whether the tabs are still
        // hidden after full screen has ended.
        UIBaseOptionGroup::get()->wantToShowApplicationBar(!fullScreen);
    }
    // The menu is hidden with the tabs, so a notice tells how to leave the full screen.
    const Ks::IString hint = L"fullscreen_leave";
    // The same hint string is given to the message and to the deletion, so that leaving full
    // screen removes the notice that entering it has shown.
    if (fullScreen)
        MessageManager::get()->addMessage(Message::make(
            localizedString("LeaveFullScreen", "Press Ctrl+Shift+F to leave full screen."), hint, 2));
    else
        Ks::NotificationStore::get()->deleteNotification(hint);
    CommandDefinitionMgr::get()->updateInputControlsByIds(
        {L"ShowWorkspaceFullScreenCommand", L"ShowWorkspaceNormalCommand"});
}

/// Entering and leaving full screen have the same key, but only one of them is enabled at a time.
class FullScreenCmdDef : public SimpleCommand, private WorkspaceWindow::Observer {
public:
    // enter is both the mode to switch to and the basis of the test: the command applies while the
    // window's mode differs from it. With enter true, it is enabled only outside full screen;
    // without a window, neither command is.
    FullScreenCmdDef(bool enter, const Ks::HString& id, const char* name, const char* tooltip,
                     const char* help)
        : SimpleCommand({.id = id + "Command",
                         .name = localizedString(id + "Command", name),
                         .icon = enter ? Resources::FullScreen() : Resources::NormalScreen(),
                         .tooltip = {localizedString(id + "CommandDesc", tooltip), {}, nullptr, {}, 2},
                         .shortcut = "Ctrl+Shift+F",
                         .textCommand = {id + "Cmd", help},
                         .groups = {CommandGroup::BaseGroup, CommandGroup::WorkspaceGroup},
                         .domainIntent = L"Platform",
                         .applies = [enter] { return window() && window()->fullScreen() != enter; },
                         .run = [enter] { showFullScreen(enter); }}) {
        // Subscribes to the window that is active at construction, so one must exist by then for
        // resized() to be called.
        if (window())
            window()->subscribe(this);
    }

private:
    void resized() override {
        // Shows the tabs again if the window manager has ended the full screen.
        if (window() && !window()->fullScreen() && !UIBaseOptionGroup::get()->wantToShowApplicationBar())
            showFullScreen(false);
        // Done on every resize, even if the tabs needed no change, because the mode on which the
        // command's test depends may have changed.
        invalidate();
    }
};

}  // namespace

// The id passed here becomes "ShowWorkspaceFullScreenCommand", which showFullScreen() lists by
// name. Change both together, or the control is no longer updated.
struct ShowWorkspaceFullScreenCmdDef : FullScreenCmdDef {
    ShowWorkspaceFullScreenCmdDef()
        : FullScreenCmdDef(true, "ShowWorkspaceFullScreen", "Enter Full Screen", "Full Screen",
                           "Fullscreen the active workspace.") {}
};
KU_ADDIN_MEMBER(ShowWorkspaceFullScreenCmdDef);

// The counterpart with enter false. Its id is also listed in showFullScreen().
struct ShowWorkspaceNormalCmdDef : FullScreenCmdDef {
    ShowWorkspaceNormalCmdDef()
        : FullScreenCmdDef(false, "ShowWorkspaceNormal", "Exit Full Screen", "Normal Screen",
                           "Normalize the active workspace.") {}
};
KU_ADDIN_MEMBER(ShowWorkspaceNormalCmdDef);

}  // namespace Ku::Commands
