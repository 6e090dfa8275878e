/*
 * Puts the active window's layout back to the default of its active shell. The command first reads
 * the default layout, then gives up a split canvas, turns the standard panels on and replaces the
 * current layout. At the end it tells listeners of `CommandEventSource`, provided the context has
 * a session.
 */
#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Canvas/SplitViewUtil.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

void showSingleView(const Ks::Asset* asset) {
    const auto* const arrangement = SplitViewMgr::get(-1)->getSplitViewArrangement();
    auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(asset);
    // An empty filter means that the canvas isn't split, as in `AssetShell`, so there is nothing
    // to undo or to store.
    if (!arrangement || arrangement->arrangementFilter().empty() || !settings)
        return;
    SplitViewUtil::get()->showSingleViewPort();
    settings->diplayViewPorts({});
    // Stores the sizes of the viewports for the next design whose canvas is split.
    const Ks::JSONNode sizes("[]");
    for (const double part : settings->SplitViewPortdim())
        sizes.push_back(part);
    Ks::Scene::GraphicsOptionGroup::get()->SplitViewportRects(sizes.stringify());
}

// Falls back to the layout of the asset shell if there is no active workspace, no active shell or
// no default layout of that shell, so the result doesn't depend on a shell being active.
const Ks::Resource* layoutOfActiveShell() {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    const Shell* const shell = workspace ? workspace->shellManager()->activeShell() : nullptr;
    const Ks::Resource* const layout = shell ? shell->defaultLayout() : nullptr;
    return layout ? layout : Resources::AssetShellLayout();
}

void resetLayout(const CommandContext& context, Ks::Status& status) {
    Arrangement* const arrangement = WorkspaceWindow::activeArrangement();
    const std::unique_ptr<Layout> layout(Layout::load(Ks::ToIString(layoutOfActiveShell()->localPath())));
    // Both are checked before anything is changed. If this fails, the user keeps the present
    // layout, split and options.
    if (!arrangement || !layout)
        return status.addError(localizedString(
            "NoDefaultLayout", "The default layout can't be read. Install the application again."));
    showSingleView(context.asset());
    auto* const options = UIBaseOptionGroup::get();
    // These options are the stored choices behind the panel commands. Once they are true, the
    // menus offer to hide these panels and not to show them. The choices for the other panels,
    // such as the comments, stay as they are.
    for (auto* option :
         {&options->wantToShowBrowser, &options->wantToShowNavigationToolbar, &options->wantToShowOrientix})
        option->value(true);
    arrangement->layout()->resetTo(layout.get());
    // The canvas is new and needs the view of the design.
    if (!layout->graphicsCanvasAreas().empty())
        SplitViewMgr::get(-1)->updateArrangement({});
    if (AssetSession* const session = context.assetSession()) {
        CommandManagerEvent event(session->commandManager());
        CommandEventSource::get()->fireResetToDefaultLayout(event);
    }
}

}  // namespace

// Offered only while a document session is active.
struct ResetToDefaultLayoutCmdDef : SimpleCommand {
    ResetToDefaultLayoutCmdDef()
        : SimpleCommand({.id = "ResetToDefaultLayoutCommand",
                         .name = localizedString("ResetToDefaultLayoutCommand", "Reset to Default Layout"),
                         .icon = Resources::DeselectedListItem(),
                         .textCommand = {"ResetToDefaultLayoutCommand", "Reset Layout to default."},
                         .groups = {CommandGroup::BaseGroup, CommandGroup::DebugGroup},
                         .applies = [] { return SessionMgr::get()->activeDocumentSession(); },
                         .run = resetLayout}) {}
};
KU_ADDIN_MEMBER(ResetToDefaultLayoutCmdDef);

}  // namespace Ku::Commands
