/*
 * Saves an earlier state of a cloud design as its latest version. It does no saving of its own: it
 * checks that the design can become the latest, and then runs the ordinary save command with an
 * argument that marks this case. A weaker condition decides whether the command is visible, a
 * stricter one whether it applies.
 */
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/CyclonSave.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

bool hasLaterVersions(const CommandContext& context) {
    const Ks::Document* const document = context.asset() ? context.asset()->document() : nullptr;
    return document && document->isCloud() &&
           (!document->isCloudTipVersion() || Ks::EarlierVersions::isEarlierVersion(*document));
}

bool maySaveAsLatest(const CommandContext& context) {
    const auto* const saveAs =
        CommandDefinitionMgr::get()->findCommandDefinitionById(CyclonSaveAsCmdDef::info()->key());
    // Asks about the write permission alone, since an earlier version is read-only in itself, and
    // a test for every kind would rule out the designs that this is meant for.
    return hasLaterVersions(context) && saveAs->isApplicable(&context) &&
           !context.asset()->document()->isReadOnly(Ks::ROType::noWritePermission);
}

void saveAsLatest(const CommandContext& context, Ks::Status& status) {
    if (!hasLaterVersions(context))
        return status.addError(
            localizedString("SaveAsLatestNothing", "Open an earlier state of a design first."));
    // Checked first, so that the user doesn't enter a description in vain.
    status += Ks::EarlierVersions::checkCanBecomeLatest(*context.asset()->document());
    if (status.isError())
        return;
    // The context is const, and the added argument concerns the nested save only, so it goes into
    // a copy.
    CommandContext saving = context;
    saving.addArgument(CyclonNewItemCmdDef::isSaveAsLatest(), 1);
    status = CommandDefinitionMgr::get()->executeCommand(CyclonSaveCmdDef::info()->key(), saving);
}

struct CyclonSaveAsLatestCmdDef : SimpleCommand {
    CyclonSaveAsLatestCmdDef()
        : SimpleCommand({.id = "CyclonSaveAsLatestCommand",
                         .name = localizedString("SaveAsLatestDialog", "Save As Latest"),
                         .icon = Resources::CloudSave(),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         // A recording has the line of the save, with its description.
                         .scriptable = false,
                         .visible = hasLaterVersions,
                         .applies = maySaveAsLatest,
                         .run = saveAsLatest}) {}
};
KU_ADDIN_MEMBER(CyclonSaveAsLatestCmdDef);

}  // namespace
}  // namespace Ku::Commands
