#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Window/Shells/AssetShell.h"
#include "UI/Commands/Window/Shells/ManagementShell.h"

namespace Ku::Commands {

/// Makes the shells for each window: one for designs, and one for a window without designs.
class DefaultShellFactory : public WorkspaceEventSite {
public:
    DefaultShellFactory() { WorkspaceEventSource::get()->subscribe(this); }

private:
    template <class T>
    static void answer(WorkspaceShellEvent& event) {
        ShellMgr* const shells = event.workspace()->shellManager();
        T* const existing = shells->find<T>();
        event.shell(existing ? existing : shells->add(T::make(shells)));
    }

    void workspaceDefaultShell(WorkspaceShellEvent& event) override { answer<ManagementShell>(event); }
    void workspaceDefaultAssetShell(WorkspaceShellEvent& event) override { answer<AssetShell>(event); }
};

KU_ADDIN_MEMBER(DefaultShellFactory);

}  // namespace Ku::Commands
