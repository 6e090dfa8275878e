/*
 * Defines the two commands that switch the active design between part and assembly. Both come from
 * `conversion`, which builds three lambdas on top of each other: `fits` tests the present subtype,
 * `isPossible` adds the rule about links, and `convert` tests that again before it changes the
 * design.
 */
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

using Settings = Ks::CommonData::CommonDataAssetSettings;
constexpr int part = 1, assembly = 2;

/// Returns a command that converts a part to an assembly, or the reverse. A part can't contain other designs,
/// so its toolbar doesn't have the commands for inserting them.
CommandDeclaration conversion(const char* id, const char* name, int from, int to) {
    const auto fits = [from](const CommandContext& context) {
        const Settings* const settings = Settings::of(context.asset());
        return settings && settings->DesignSubType() == from;
    };
    // The link manager is only asked when converting to a part. `fits` has to come first, since it
    // makes sure that the asset has settings.
    const auto isPossible = [fits, to](const CommandContext& context) {
        return fits(context) && (to == assembly || !context.asset()->document()->linkMgr()->hasLinks());
    };
    const auto convert = [=](const CommandContext& context, Ks::Status& status) {
        if (!isPossible(context))
            return status.addError(
                localizedString("ConvertRefused", "Open a part, or an assembly without linked components."));
        // The subtype has to change between the opening of this scope and its commit to belong to
        // the transaction.
        Ks::TransactionScope step(context.asset()->transactionMgr(), localizedString(id, name),
                                  Ks::ToIString(id));
        Settings::of(context.asset())->DesignSubType(to);
        step.commit();
        // There may be no command toolbar, and the conversion is complete without it.
        if (Toolbar* const toolbar = ToolbarManager::get()->commandToolbar())
            toolbar->setDesignSubType(to);
    };
    return {.id = id,
            .name = localizedString(id, name),
            .icon = Resources::CreateFromDesign(),
            .readonly = false,
            .whileEditingInPlace = false,
            .visible = fits,
            .applies = isPossible,
            .run = convert};
}

// The last two arguments are the subtypes before and after, so the first entry turns 2 into 1.
const SimpleCommands commands{
    {"ConvertToDMDesignCmdDef",
     [] { return conversion("ConvertToDMDesignCommand", "Convert to Part", assembly, part); }},
    {"ConvertToPMDesignCmdDef",
     [] { return conversion("ConvertToPMDesignCommand", "Convert to Assembly", part, assembly); }}};

}  // namespace
}  // namespace Ku::Commands
