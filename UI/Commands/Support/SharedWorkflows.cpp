/*
 * Finds the window and shell that show a design or session, and creates documents by type name.
 * The lookups go from WorkspaceMgr to a workspace, and its shell manager then gives the default
 * shell of the asset, which is queried for IAssetShell. If a step finds nothing, the functions
 * return null or leave everything as it was.
 */
#include "UI/Commands/Support/SharedWorkflows.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku::Commands {

IAssetShell* SharedWorkflows::activeAssetShell(Ks::Asset* asset, int workspaceIndex) {
    Workspace* const workspace = WorkspaceMgr::get()->findByIndex(workspaceIndex);
    return workspace ? Ks::query<IAssetShell>(workspace->shellManager()->defaultAssetShellForAsset(asset))
                     : nullptr;
}

IAssetShell* SharedWorkflows::activeAssetShell(const EnvironmentState* state) {
    const AssetSession* const session = state->assetSession();
    return session ? activeAssetShell(session->asset(), session->workspaceIndex()) : nullptr;
}

Ks::Document* SharedWorkflows::createNewDocument(Ks::Status& status, std::string_view assetType,
                                                 std::string_view subType, Ks::IString name) {
    Ks::AssetType* const type = Ks::AssetTypeMgr::get()->assetType(assetType);
    const Ks::AssetSubType* const finer = Ks::AssetSubTypeMgr::get()->assetSubType(subType);
    // The type alone decides whether anything is created. The result of the subtype lookup is
    // passed on unchecked.
    return type ? Ks::DocumentMgr::get()->create(type, finer, status, name) : nullptr;
}

void SharedWorkflows::setCurrentAssetSessionForWorkspace(AssetSession* session) {
    Workspace* const workspace = WorkspaceMgr::get()->workspace(session);
    if (!workspace)
        return;
    Shell* const shell = workspace->shellManager()->defaultAssetShellForAsset(session->asset());
    auto* const designs = Ks::query<IAssetShell>(shell);
    if (!designs)
        return;
    // The session is added before it becomes the current one, and the shell is activated last,
    // when it already has its session.
    designs->add(session);
    designs->setCurrentAssetSession(session);
    workspace->shellManager()->activeShell(shell);
}

}  // namespace Ku::Commands
