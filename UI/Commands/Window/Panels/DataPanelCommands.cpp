/*
 * Defines the commands that show, hide and toggle the data panel, and one that activates its
 * project filter. The wish to see the panel is stored in an option, apart from the visibility of
 * the layout area, so code that changes one has to change the other as well. The toggle does no
 * work of its own: it picks the close or the open command by the panel's state and runs that by
 * name. It also keeps its own name and toolbar button in step with the panel whenever its
 * applicability is asked.
 */
#include "UI/Commands/Window/Panels/DataPanelCommands.h"

#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtWidgets/QWidget>

namespace Ku::Commands {

namespace {

// Returns the option itself: `wanted()()` reads it and `wanted()(value)` writes it. This is the
// state that all commands here share.
Ks::Option<bool>& wanted() {
    return UIBaseOptionGroup::get()->wantToShowDataPanel;
}

Ks::IString hideText() {
    return localizedString("DashboardModeCloseCommand", "Hide Data Panel");
}
Ks::IString showText() {
    return localizedString("DashboardModeOpenCommand", "Show Data Panel");
}

/// Whether the window shows a design.
bool showsDesign(const CommandContext& context) {
    return WorkspaceMgr::get()->shell(context.assetSession());
}

// Stricter than `showsDesign`: it also needs an application bar, and is false while the home tab
// is shown.
bool canSwitch(const CommandContext& context) {
    return ApplicationBar::get(-1) && showsDesign(context) && !HomeTabSelectionUtility::isHomeTabShown();
}

void select(const Info* info, bool selected) {
    Toolbar* const toolbar = ToolbarManager::get()->QAT();
    // Does nothing if there is no toolbar or the command has no button on it.
    if (ToolbarItem* item = toolbar ? toolbar->item(info->key()) : nullptr)
        item->selected(selected);
}

// Searches the workspace of the context's session by the area's name. Takes the first match, or
// returns null if there is none.
Area* panelOf(const CommandContext& context) {
    std::vector<Area*> areas;
    LayoutUtil::findAreas(WorkspaceMgr::get()->workspace(context.assetSession()),
                          Ks::UniqueString::find("MainDashboardPalette"), areas);
    return areas.empty() ? nullptr : areas.front();
}

/// Whether the panel is open. A folded panel is only a strip at the edge, so it counts as closed.
bool isOpen(const CommandContext& context) {
    const Area* const panel = panelOf(context);
    // Without a panel the option alone decides. With the option on, a folded panel gives false and
    // an unfolded one true.
    return wanted()() && !(panel && panel->collapsed());
}

// Without a panel the option stays as it was, so it doesn't claim a change that never reached the
// layout.
void showPanel(const CommandContext& context, bool show) {
    Area* const panel = panelOf(context);
    if (!panel)
        return;
    if (show)
        LayoutWindow::open(panel);
    wanted()(show);
    panel->setVisible(show);
    panel->update();
}

// Looks only at the option, not at whether the panel is folded, which `isOpen` does consider.
bool canShow(const CommandContext& context) {
    return showsDesign(context) && !wanted()();
}

// Decides about visibility only. On the home tab it is true even if `canShow` is false, so the
// command can be visible there without being applicable.
bool offersToShow(const CommandContext& context) {
    return ApplicationBar::get(-1) && (HomeTabSelectionUtility::isHomeTabShown() || canShow(context));
}

}  // namespace

DashboardModeCloseCmdDef::DashboardModeCloseCmdDef()
    : SimpleCommand(
          {.id = "DashboardModeCloseCommand",
           .name = hideText(),
           .icon = Resources::DashboardModeSwitchSel(),
           .groups = {CommandGroup::DebugGroup, CommandGroup::BaseGroup},
           .undisturbing = true,
           .applies = [](const CommandContext& context) { return canSwitch(context) && wanted()(); },
           .run = [](const CommandContext& context) { showPanel(context, false); }}) {}
KU_ADDIN_MEMBER(DashboardModeCloseCmdDef);

// For callers that already have the area and don't run a command. A null area leaves the option
// unchanged too.
void DashboardModeCloseCmdDef::hide(Area* area) {
    if (!area)
        return;
    wanted()(false);
    area->setVisible(false);
}

void DashboardModeCloseCmdDef::onUpdateInputControl(const CommandContext&) {
    // Always selected, because the command applies only while the option is on.
    select(info(), true);
}

DashboardModeOpenCmdDef::DashboardModeOpenCmdDef()
    : SimpleCommand({.id = "DashboardModeOpenCommand",
                     .name = showText(),
                     .icon = Resources::DashboardModeSwitchSel(),
                     .groups = {CommandGroup::DebugGroup, CommandGroup::BaseGroup},
                     .undisturbing = true,
                     .visible = offersToShow,
                     .applies = canShow,
                     .run = [](const CommandContext& context) { showPanel(context, true); }}) {}
KU_ADDIN_MEMBER(DashboardModeOpenCmdDef);

// The counterpart of `hide`. Unlike `showPanel`, it doesn't call `LayoutWindow::open`, and it uses
// the given area instead of searching for one.
void DashboardModeOpenCmdDef::show(Area* area) {
    if (!area)
        return;
    wanted()(true);
    area->setVisible(true);
    area->update();
}

/// The button that shows or hides the panel. Recordings contain the command that it has run, since the panel
/// may have another state in a replay.
class DashboardModeSwitchCmdDef : public SimpleCommand {
public:
    DashboardModeSwitchCmdDef()
        : SimpleCommand({.id = "DashboardModeSwitchCommand",
                         .name = showText(),
                         .icon = Resources::DashboardModeSwitchSel(),
                         .textCommand = {"DashboardModeSwitchCmdDef", "Dashboard mode switch."},
                         .groups = {CommandGroup::DebugGroup, CommandGroup::BaseGroup},
                         .scriptable = false,
                         .undisturbing = true,
                         .visible = [] { return ApplicationBar::get(-1); },
                         .applies = canSwitch,
                         .run =
                             [](const CommandContext& context) {
                                 // `isOpen` is asked when the button is pressed, not when it was
                                 // last drawn, so the choice fits the panel's present state.
                                 CommandMgr::get()->executeCommand(isOpen(context)
                                                                       ? L"DashboardModeCloseCommand"
                                                                       : L"DashboardModeOpenCommand",
                                                                   context);
                             }}) {}

private:
    /// The state of the button is updated here, since the panel may also be shown and hidden without a
    /// command.
    bool onIsApplicable(const CommandContext* context) const override {
        // A missing context counts as closed, so the button then offers to show the panel. The
        // name and the selection are set before the base class answers, and so are current even if
        // the command turns out not to be applicable.
        const bool isPanelOpen = context && isOpen(*context);
        info()->name(isPanelOpen ? hideText() : showText());
        select(info(), isPanelOpen);
        return SimpleCommand::onIsApplicable(context);
    }
};
KU_ADDIN_MEMBER(DashboardModeSwitchCmdDef);

static void activateProjectFilter(const CommandContext&, Ks::Status& status) {
    // Checks the option only, so a folded panel passes. Otherwise the command fails with a message
    // that tells the user what to do first.
    if (wanted()())
        DataPanel::activateProjectFilter();
    else
        status.addError(localizedString("DataPanelIsHidden", "Show the data panel first."));
}

// Sets no `applies` condition; the check for the panel is made in `activateProjectFilter`, where
// the reason can be reported through the status.
struct ActivateProjectFilterCmdDef : SimpleCommand {
    ActivateProjectFilterCmdDef()
        : SimpleCommand({.id = "ActivateProjectFilterCommand",
                         .name = localizedString("ActivateProjectFilterCommand", "Activate Project Filter"),
                         .textCommand = {"ActivateProjectFilterCmd", "Activate Project Filter."},
                         .groups = {CommandGroup::DebugGroup, CommandGroup::BaseGroup},
                         .repeatable = true,
                         .run = activateProjectFilter}) {}
};
KU_ADDIN_MEMBER(ActivateProjectFilterCmdDef);

/// The name and icon for a submenu with the commands for files. No toolbar of this program uses it.
struct FileSubmenuCmdDef : SimpleCommand {
    // Has no `run`, as it stands for a menu and not for an action. It is also the only definition
    // here that sets `readonly`, to false.
    FileSubmenuCmdDef()
        : SimpleCommand({.id = "FileSubMenuCommand",
                         .name = localizedString("FileSubmenu", "File"),
                         .icon = Resources::fileMenu(),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .readonly = false}) {}
};
KU_ADDIN_MEMBER(FileSubmenuCmdDef);

}  // namespace Ku::Commands
