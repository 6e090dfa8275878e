#include "Platform/Data/Documents/Asset.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

/// A menu with what can be made from the active design. Its entries stand in the toolbar's file.
class CreateFromDesignCmdDef : public CommandDefinition {
public:
    CreateFromDesignCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        joinCommandGroup(CommandGroup::DebugGroup);
        readonly(true);
    }
    static Info* info() {
        static Info info{L"CreateFromDesignCommand", localizedString("CreateFromDesignCommand", "Create"),
                         Resources::CreateFromDesign()};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        const Ks::Asset* const design = context ? context->asset() : nullptr;
        if (!design || design->assetTypeIdentifier() != Ks::veltraAssetType)
            return false;
        const Toolbar* const toolbar = ToolbarManager::get()->QAT();
        const ToolbarItem* const menu = toolbar ? toolbar->item(info()->key()) : nullptr;
        return menu && menu->type() == ToolbarItem::menu &&
               std::any_of(menu->items.begin(), menu->items.end(), [&](const auto& item) {
                   return item->definition() && item->definition()->isVisible(context);
               });
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return nullptr; }
};

KU_ADDIN_MEMBER(CreateFromDesignCmdDef);

}  // namespace Ku::Commands
