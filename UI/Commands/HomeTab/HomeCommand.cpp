/*
 * Shows the home tab on request and keeps the button of its command marked. Running the command
 * goes through showHome, which leaves a home tab that is already shown alone. The mark is set from
 * elsewhere through selected(bool) and isn't stored here: both overloads work on the toolbar item
 * that item() looks up anew at each call.
 */
#include "UI/Commands/HomeTab/HomeCommand.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

ToolbarItem* item() {
    const Toolbar* const toolbar = ToolbarManager::get()->QAT();
    return toolbar ? toolbar->item(L"ShowVeltraHomeCmd") : nullptr;
}

void showHome() {
    if (!HomeTabSelectionUtility::isHomeTabShown())
        HomeTabSelectionUtility::showHomeTab(false);
}

}  // namespace

ShowVeltraHomeCmdDef::ShowVeltraHomeCmdDef()
    : SimpleCommand({.id = "ShowVeltraHomeCmd",
                     .name = localizedString("lclzShowVeltraHomeCommand", "Show Home"),
                     .icon = Resources::WebShell(),
                     .textCommand = {"ShowVeltraHomeCmd", "Show Home."},
                     .groups = {CommandGroup::BaseGroup, CommandGroup::DebugGroup},
                     .applies = HomeTabSelectionUtility::isHomeTabEnabled,
                     .run = showHome}) {}

void ShowVeltraHomeCmdDef::selected(bool value) {
    if (ToolbarItem* const home = item())
        home->selected(value);
}

bool ShowVeltraHomeCmdDef::selected() {
    const ToolbarItem* const home = item();
    // The setter ignores a missing button, but reading the mark without one is reported, and the
    // result is then false.
    if (!home)
        KS_BUG("No toolbar item for ShowVeltraHomeCmdDef.");
    return home && home->selected();
}

KU_ADDIN_MEMBER(ShowVeltraHomeCmdDef);

}  // namespace Ku::Commands
