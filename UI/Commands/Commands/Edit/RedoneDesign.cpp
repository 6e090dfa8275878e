#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Commands/UndoRedoCommands.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku::Commands {

namespace {

/// A document may hold several designs: the one in which a step was done again is shown.
class RedoneDesign : public UndoRedoEventSite {
public:
    RedoneDesign() { UndoRedoEventSource::get()->subscribe(this); }

    void stepUndoneOrRedone(UndoRedoEvent& event) override {
        if (event.isUndo || !event.assetSession)
            return;
        AssetSession* const active = SessionMgr::assetSession(event.assetSession->asset()->document()->activeAsset());
        auto* const shell = Ks::query<IAssetShell>(WorkspaceMgr::get()->shell(event.assetSession));
        if (active && active != event.assetSession && shell)
            shell->setCurrentAssetSession(active, true, true);
    }
};
RedoneDesign redoneDesign;

}  // namespace
}  // namespace Ku::Commands
