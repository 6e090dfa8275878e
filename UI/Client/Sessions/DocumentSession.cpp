#include "UI/Client/Sessions/DocumentSession.h"

#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku {

bool DocumentSession::activateDocument() {
    Ks::Document* const open = document();
    AssetSession* const session = open ? SessionMgr::assetSession(open->activeAsset()) : nullptr;
    Workspace* const workspace = WorkspaceMgr::get()->workspace(session);
    Shell* const shell =
        workspace ? workspace->shellManager()->defaultAssetShellForAsset(session->asset()) : nullptr;
    auto* const designs = Ks::query<IAssetShell>(shell);
    if (!designs)
        return false;
    if (!designs->has(session))
        designs->add(session);
    if (!designs->setCurrentAssetSession(session))
        return false;
    workspace->shellManager()->activeShell(shell);
    // If the tab was active already, a script may have opened another design without a tab since then.
    Ks::DocumentMgr::get()->currentDocument(document());
    return true;
}

}  // namespace Ku
