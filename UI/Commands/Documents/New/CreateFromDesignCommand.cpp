/*
 * Defines the Create menu and decides when it applies. `hasEntries` looks the menu up in the quick
 * access toolbar and asks its entries whether they are visible for the current context, so the
 * menu depends on the commands that the toolbar lists.
 */
#include "Platform/Data/Documents/Asset.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

static bool hasEntries(const CommandContext& context) {
    const Ks::Asset* const design = context.asset();
    if (!design || design->assetTypeIdentifier() != Ks::veltraAssetType)
        return false;
    const Toolbar* const toolbar = ToolbarManager::get()->QAT();
    // This id has to equal the one that the command below declares. If the toolbar is missing, or
    // the item isn't a menu, the command doesn't apply.
    const ToolbarItem* const menu = toolbar ? toolbar->item(L"CreateFromDesignCommand") : nullptr;
    return menu && menu->type() == ToolbarItem::menu &&
           std::ranges::any_of(menu->items, [&](const auto& item) {
               // An entry without a definition doesn't count as visible.
               return item->definition() && item->definition()->isVisible(&context);
           });
}

/// A menu of commands that create something from the active design. Its entries are defined in QAT.xml.
struct CreateFromDesignCmdDef : SimpleCommand {
    CreateFromDesignCmdDef()
        : SimpleCommand(
              {.id = "CreateFromDesignCommand",
               .name = localizedString("CreateFromDesignCommand", "Create"),
               .icon = Resources::CreateFromDesign(),
               .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup, CommandGroup::DebugGroup},
               .applies = hasEntries}) {}
};
KU_ADDIN_MEMBER(CreateFromDesignCmdDef);

}  // namespace Ku::Commands
