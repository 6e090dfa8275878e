/*
 * Shows the selection filter of a command definition as a drop-down menu and hands the user's
 * clicks back to it. The items come from the definition, which updates them whenever the menu is
 * requested or drops down. A click first changes what depends on the clicked item, and only then
 * is the definition told through `menuSelectionChanged`, so that it finds the other items already
 * switched.
 */
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Commands/SelectionFilterCommand.h"

namespace Ku::Commands {

namespace {

constexpr const wchar_t* all = L"selectAllFilters";
constexpr const wchar_t* through = L"selectThrough";

/// The menu with the kinds of objects that can be selected. It has two special items: one switches all kinds,
/// and with the other the user can select objects behind those that the filter excludes.
class SelectionFilterMenu : public CommandDefinitionUI, public IMenuControlHandler {
public:
    explicit SelectionFilterMenu(SelectionFilterCmdDef* definition) : definition_(definition) {}
    ~SelectionFilterMenu() override {
        if (menu_)
            menu_->destroy();
    }

    InputControl* onInputControl() override {
        if (!menu_)
            menu_ = MenuControl::make(SelectionFilterCmdDef::info(), this);
        onDropDownStart();
        return menu_;
    }
    void onDropDownStart() override {
        definition_->updateMenuItems();
        menu_->items(definition_->menuItems());
    }

    void onMenuSelectionChanged(MenuItem* item) override {
        if (!item || definition_->isProcessingSelection())
            return;
        // While this is set, the check above ends nested calls, so items that the code below
        // switches aren't handled as clicks of their own.
        definition_->isProcessingSelection(true);
        if (item->key() == all)
            selectAll(item->selected);
        else if (item->key() == through)
            Ks::Scene::GraphicsOptionGroup::get()->selectClosestItemOnly(!item->selected);
        else if (!item->selected)
            uncheckAll();
        definition_->menuSelectionChanged();
    }

private:
    void selectAll(bool selected) {
        bool any = false;
        for (MenuItem* other : definition_->menuItems()) {
            // This also skips the clicked item for all kinds, which already has the new state.
            if (other->key() == through || other->selected == selected)
                continue;
            menu_->selectItem(other, selected, false);
            any = true;
        }
        if (any)
            menu_->selectItemNotification();
    }
    // When one kind is switched off, the item for all kinds can't stay checked. The other kinds
    // keep their state.
    void uncheckAll() {
        for (MenuItem* other : definition_->menuItems())
            if (other->key() == all)
                return menu_->selectItem(other, false, true);
    }

    SelectionFilterCmdDef* const definition_;
    MenuControl* menu_ = nullptr;
};

const QScopeGuard registered = CompanionFactory<SelectionFilterCmdDef>::get()->add(
    [](SelectionFilterCmdDef* definition) { return Ks::makeRef<SelectionFilterMenu>(definition); });

}  // namespace
}  // namespace Ku::Commands
