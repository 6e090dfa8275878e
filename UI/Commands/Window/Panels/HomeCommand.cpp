/*
 * Defines the command that switches to the home tab and keeps the mark on its button. The mark is
 * stored only in the toolbar item, which is looked up again for each call by the key of the shared
 * `Info`. The command, the lookup and the text command all use this one `Info`.
 */
#include "UI/Commands/Window/Panels/HomeCommand.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

ToolbarItem* item() {
    const Toolbar* const toolbar = ToolbarManager::get()->QAT();
    return toolbar ? toolbar->item(ShowVeltraHomeCmdDef::info()->key()) : nullptr;
}

void showHome(const CommandContext&, Ks::Status&) {
    // If the home tab is already shown, running the command changes nothing.
    if (!HomeTabSelectionUtility::isHomeTabShown())
        HomeTabSelectionUtility::showHomeTab(false);
}

}  // namespace

ShowVeltraHomeCmdDef::ShowVeltraHomeCmdDef()
    : FunctionCommandDefinition(
          info(), [](const CommandContext&) { return HomeTabSelectionUtility::isHomeTabEnabled(); },
          showHome) {
    joinCommandGroup(CommandGroup::DebugGroup);
}

Info* ShowVeltraHomeCmdDef::info() {
    // Created on the first call, so the static objects below can use it while the program is still
    // starting.
    static Info info{L"ShowVeltraHomeCmd", localizedString("lclzShowVeltraHomeCommand", "Show Home"),
                     Resources::WebShell()};
    return &info;
}

void ShowVeltraHomeCmdDef::selected(bool value) {
    // Without an item the value is dropped and not kept for a button that is added later.
    if (ToolbarItem* const home = item())
        home->selected(value);
}

bool ShowVeltraHomeCmdDef::selected() {
    const ToolbarItem* const home = item();
    if (!home)
        KS_BUG("No toolbar item for ShowVeltraHomeCmdDef.");
    return home && home->selected();
}

KU_ADDIN_MEMBER(ShowVeltraHomeCmdDef);
static const KuCommandsTextCommand showHomeText{"ShowVeltraHomeCmd", "Show Home.",
                                                ShowVeltraHomeCmdDef::info()};

}  // namespace Ku::Commands
