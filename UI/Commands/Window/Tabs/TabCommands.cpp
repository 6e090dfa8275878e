/*
 * Declares the commands that close the document tabs or step through them. Each one gives
 * SimpleCommand a function to run and, where needed, a test of whether it applies. The functions
 * look up the application bar or window on every call and store nothing between calls, so a
 * missing bar or window simply means that nothing is done. Closing all tabs is passed on to
 * another command, whose status comes back, while closing or cycling a single tab is a request to
 * the bar.
 */
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

// A missing bar counts as having no tabs, so Close All is then disabled.
bool hasTabs() {
    const ApplicationBar* const bar = ApplicationBar::get(-1);
    return bar && bar->count(false) >= 1;
}

// Both cycling commands use this as their test. It looks only at the window, so they stay enabled
// with no tabs open, and cycleTabs() then returns without doing anything.
bool windowIsShown() {
    const WorkspaceWindow* const window = WorkspaceWindow::activeWorkspaceWindow();
    return window && !window->minimized();
}

// Ignores the context it is given and works from the active one. The command runs in the manager
// of the active session, or in the global manager if there is no session. Its result goes out
// through status.
void closeAllTabs(const CommandContext&, Ks::Status& status) {
    const CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    const AssetSession* const session = context.assetSession();
    CommandMgr* const manager = session ? session->commandManager() : CommandMgr::get();
    status = manager->executeCommand(L"CloseAllDocumentsCommand", context);
    // The user has cancelled it. A replay would close the designs without a question.
    if (status.exitCode() != 0)
        CommandTranscript::drop();
}

/// In recordings, the design's own command to close it gets a line instead.
void closeTab() {
    if (ApplicationBar* const bar = ApplicationBar::get(-1))
        bar->requestTabClose(bar->currentIndex());
}

/// Activates the next or previous tab. The first one follows the last. In recordings, the tab names its
/// design, since there may be other tabs at the replay.
void cycleTabs(int step) {
    ApplicationBar* const bar = ApplicationBar::get(-1);
    const int count = bar ? bar->tabs() : 0;
    // Covers a missing bar as well as one without tabs, and keeps the modulo below from dividing
    // by zero.
    if (count == 0)
        return;
    // The home tab has the index -1: after it comes the first tab, and before it the last one.
    const int current = step < 0 ? std::max(bar->currentIndex(), 0) : bar->currentIndex();
    // Adding count keeps the sum from going negative, since % would keep the sign. With 3 tabs,
    // forward from 2 gives (2 + 1 + 3) % 3 = 0 and backward from 0 gives (0 - 1 + 3) % 3 = 2. From
    // the home tab, forward gives (-1 + 1 + 3) % 3 = 0; backward starts from 0 instead of -1 and
    // gives 2.
    bar->requestTabActivate((current + step + count) % count);
}

}  // namespace

struct CloseAllDocumentTabsCmdDef : SimpleCommand {
    CloseAllDocumentTabsCmdDef()
        : SimpleCommand(
              {.id = "CloseAllDocumentTabsCommand",
               .name = localizedString("CloseAllDocumentTabsCommand", "Close All"),
               .icon = Resources::CloseAll(),
               .textCommand = {"CloseAllDocumentTabsCmd", "Close all the tabs, but except the Loquo tab."},
               .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
               .applies = hasTabs,
               .run = closeAllTabs}) {}
};
KU_ADDIN_MEMBER(CloseAllDocumentTabsCmdDef);

struct CloseDocumentTabCmdDef : SimpleCommand {
    CloseDocumentTabCmdDef()
        : SimpleCommand({.id = "CloseDocumentTabCommand",
                         .name = localizedString("CloseDocumentTabCommand", "Close"),
                         .icon = ClientCommands::Resources::Close(),
                         .textCommand = {"CloseDocumentTabCmd",
                                         "Close the active document tab, but except the Loqu tab."},
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .scriptable = false,
                         .run = closeTab}) {}
};
KU_ADDIN_MEMBER(CloseDocumentTabCmdDef);

struct CycleTabsForwardCmdDef : SimpleCommand {
    CycleTabsForwardCmdDef()
        : SimpleCommand({.id = "CycleTabsForwardCommand",
                         .name = localizedString("CycleTabsForwardCommand", "Show Next Tab"),
                         .shortcut = "ctrl+tab",
                         .textCommand = {"CycleTabsForwardCmd", "Cycle Tabs Forward.", "%s%s"},
                         .scriptable = false,
                         .applies = windowIsShown,
                         .run = [] { cycleTabs(1); }}) {}
};
KU_ADDIN_MEMBER(CycleTabsForwardCmdDef);

struct CycleTabsBackwardCmdDef : SimpleCommand {
    CycleTabsBackwardCmdDef()
        : SimpleCommand({.id = "CycleTabsBackwardCommand",
                         .name = localizedString("CycleTabsBackwardCommand", "Show Previous Tab"),
                         .shortcut = "ctrl+shift+tab",
                         .textCommand = {"CycleTabsBackwardCmd", "Cycle Tabs Backward.", "%s%s"},
                         .scriptable = false,
                         .applies = windowIsShown,
                         .run = [] { cycleTabs(-1); }}) {}
};
KU_ADDIN_MEMBER(CycleTabsBackwardCmdDef);

}  // namespace Ku::Commands
