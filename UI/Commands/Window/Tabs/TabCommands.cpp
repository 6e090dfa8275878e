#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

bool hasTabs(const CommandContext&) {
    const ApplicationBar* const bar = ApplicationBar::get(-1);
    return bar && bar->count(false) >= 1;
}

bool windowIsShown(const CommandContext&) {
    const WorkspaceWindow* const window = WorkspaceWindow::activeWorkspaceWindow();
    return window && !window->minimized();
}

void closeAllTabs(const CommandContext&, Ks::Status& status) {
    const CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    const AssetSession* const session = context.assetSession();
    CommandMgr* const manager = session ? session->commandManager() : CommandMgr::get();
    status = manager->executeCommand(L"CloseAllDocumentsCommand", context);
}

void closeTab(const CommandContext&, Ks::Status&) {
    if (ApplicationBar* const bar = ApplicationBar::get(-1))
        bar->requestTabClose(bar->currentIndex());
}

/// Shows the tab beside the current one; after the last comes the first.
void cycleTabs(int step) {
    ApplicationBar* const bar = ApplicationBar::get(-1);
    const int count = bar ? bar->tabs() : 0;
    if (count > 0)
        bar->requestTabActivate((bar->currentIndex() + step + count) % count);
}

struct TabCommand {
    const char* className;
    Info info;
    bool forDocuments;
    FunctionCommandDefinition::Condition condition;
    FunctionCommandDefinition::Action action;
    KuCommandsTextCommand text;
};

Ks::IString name(const char* id, const char* english) {
    return localizedString(id, english);
}

TabCommand commands[] = {
    {"CloseAllDocumentTabsCmdDef",
     {L"CloseAllDocumentTabsCommand", name("CloseAllDocumentTabsCommand", "Close All"),
      Resources::CloseAll()},
     true,
     hasTabs,
     closeAllTabs,
     {"CloseAllDocumentTabsCmd", "Close all the tabs, but except the Loquo tab.",
      L"CloseAllDocumentTabsCommand"}},
    {"CloseDocumentTabCmdDef",
     {L"CloseDocumentTabCommand", name("CloseDocumentTabCommand", "Close"),
      ClientCommands::Resources::Close()},
     true,
     nullptr,
     closeTab,
     {"CloseDocumentTabCmd", "Close the active document tab, but except the Loqu tab.",
      L"CloseDocumentTabCommand"}},
    {"CycleTabsForwardCmdDef",
     {L"CycleTabsForwardCommand", name("CycleTabsForwardCommand", "Show Next Tab"), "ctrl+tab"},
     false,
     windowIsShown,
     [](const CommandContext&, Ks::Status&) { cycleTabs(1); },
     {"CycleTabsForwardCmd", "Cycle Tabs Forward.", L"CycleTabsForwardCommand", "%s%s"}},
    {"CycleTabsBackwardCmdDef",
     {L"CycleTabsBackwardCommand", name("CycleTabsBackwardCommand", "Show Previous Tab"), "ctrl+shift+tab"},
     false,
     windowIsShown,
     [](const CommandContext&, Ks::Status&) { cycleTabs(-1); },
     {"CycleTabsBackwardCmd", "Cycle Tabs Backward.", L"CycleTabsBackwardCommand", "%s%s"}},
};

const std::vector<AddInMember> members = [] {
    std::vector<AddInMember> members;
    for (TabCommand& command : commands) {
        members.emplace_back(command.className, [&command] {
            auto definition =
                std::make_shared<FunctionCommandDefinition>(&command.info, command.condition, command.action);
            if (command.forDocuments)
                definition->joinCommandGroup(CommandGroup::DocumentGroup);
            return definition;
        });
    }
    return members;
}();

}  // namespace
}  // namespace Ku::Commands
