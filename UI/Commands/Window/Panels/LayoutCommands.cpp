#include "Platform/Data/Documents/AssetSettings.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

void showSingleView() {
    SplitViewMgr* const views = SplitViewMgr::get(-1);
    const auto* const arrangement = views->getSplitViewArrangement();
    if (!arrangement || arrangement->arrangementFilter().empty())
        return;
    views->updateArrangement({});
}

const Ks::Resource* layoutOfActiveShell() {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    const Shell* const shell = workspace ? workspace->shellManager()->activeShell() : nullptr;
    const Ks::Resource* const layout = shell ? shell->defaultLayout() : nullptr;
    return layout ? layout : Resources::AssetShellLayout();
}

void resetLayout(const CommandContext& context, Ks::Status& status) {
    Arrangement* const arrangement = WorkspaceWindow::activeArrangement();
    const std::unique_ptr<Layout> layout(Layout::load(layoutOfActiveShell()->localPath().wstring()));
    if (!arrangement || !layout)
        return status.addError(localizedString(
            "NoDefaultLayout", "The default layout can't be read. Install the application again."));
    showSingleView();
    UIBaseOptionGroup::get()->tipsAndTricksFirstShow(true);
    arrangement->layout()->resetTo(layout.get());
    if (AssetSession* const session = context.assetSession()) {
        CommandManagerEvent event(session->commandManager());
        CommandEventSource::get()->fireResetToDefaultLayout(event);
    }
}

}  // namespace

class ResetToDefaultLayoutCmdDef : public FunctionCommandDefinition {
public:
    ResetToDefaultLayoutCmdDef()
        : FunctionCommandDefinition(
              info(),
              [](const CommandContext&) { return SessionMgr::get()->activeDocumentSession() != nullptr; },
              resetLayout) {
        joinCommandGroup(CommandGroup::DebugGroup);
    }
    static Info* info() {
        static Info info{L"ResetToDefaultLayoutCommand",
                         localizedString("ResetToDefaultLayoutCommand", "Reset to Default Layout"),
                         Resources::DeselectedListItem()};
        return &info;
    }
};

KU_ADDIN_MEMBER(ResetToDefaultLayoutCmdDef);
static const KuCommandsTextCommand resetToDefaultLayout{
    "ResetToDefaultLayoutCommand", "Reset Layout to default.", ResetToDefaultLayoutCmdDef::info()};

}  // namespace Ku::Commands
