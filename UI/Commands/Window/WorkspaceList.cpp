/*
 * Supplies the list control for the workspace switcher and connects it to
 * ActivateEnvironmentCmdDef. The control is made on first request, refilled from the active
 * session at each update, and passes the user's choice to the definition.
 */
#include "UI/Client/Commands/ActivateEnvironmentCommand.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku::Commands {

/// The switcher on the toolbar. It lists the workspaces of the active design.
class ActivateEnvironmentCmdDefUI : public CommandDefinitionUI, public IListControlHandler {
    KS_INTERFACE("Ku::Commands::ActivateEnvironmentCmdDefUI", ActivateEnvironmentCmdDefUI,
                 CommandDefinitionUI)
public:
    explicit ActivateEnvironmentCmdDefUI(ActivateEnvironmentCmdDef* definition) : definition_(definition) {}

    InputControl* onInputControl() override {
        if (!control_) {
            // The control must be stored before update(), which returns early without one. The
            // caller gets a plain pointer, while control_ stays the owner.
            control_.reset(ListControl::make(ActivateEnvironmentCmdDef::info(), this));
            update();
        }
        return control_.get();
    }
    void onUpdateSelectedControl(const CommandContext&) override { update(); }
    void onListSelectionChanged(Info* item) override {
        // No item, or the control's own info, is not a choice of workspace and is skipped. If
        // activate() returns false, the control is told that the change was aborted.
        if (item && item != control_->info() && !definition_->activate(item->key()))
            control_->selectedChangeAborted(true);
    }

private:
    void update() {
        if (!control_)
            return;
        const AssetSession* const session = ActiveAssetUtils::assetSession();
        std::vector<Info*> items;
        for (const EnvironmentDefinition* environment : ActivateEnvironmentCmdDef::environments(session))
            items.push_back(environment->info());
        const EnvironmentDefinition* const active = session ? session->activeEnvironment() : nullptr;
        // The items go in before the selection, so that the active workspace is already in the
        // list when it is selected. Without a session, nothing is selected.
        control_->items(items);
        control_->selectedItem(active ? active->info() : nullptr);
    }

    ActivateEnvironmentCmdDef* const definition_;
    std::unique_ptr<ListControl> control_;
};

// Registers the factory during static initialization. The guard runs what add() returned when it
// is destroyed at program exit.
const QScopeGuard registered = CompanionFactory<ActivateEnvironmentCmdDef>::get()->add(
    [](ActivateEnvironmentCmdDef* definition) -> Ks::StrongRef<ScCompanionBase> {
        return Ks::makeRef<ActivateEnvironmentCmdDefUI>(definition);
    });

}  // namespace Ku::Commands
