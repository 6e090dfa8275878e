#include "UI/Commands/Window/Panels/DataPanelCommands.h"

#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtWidgets/QWidget>

namespace Ku::Commands {

namespace {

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
bool showsDesign(const CommandContext* context) {
    return context && WorkspaceMgr::get()->shell(context->assetSession());
}

bool canSwitch(const CommandContext* context) {
    return ApplicationBar::get(-1) && showsDesign(context) && !HomeTabSelectionUtility::isHomeTabShown();
}

void select(const Info* info, bool selected) {
    Toolbar* const toolbar = ToolbarManager::get()->QAT();
    if (ToolbarItem* item = toolbar ? toolbar->item(info->key()) : nullptr)
        item->selected(selected);
}

/// A window that is too narrow for one panel more folds those on the other side.
void makeRoom(Workspace* workspace, const Area* panel) {
    LayoutWindow* const window = workspace->window()->arrangementManager()->arrangement()->window();
    auto* const widget = qobject_cast<QDockWidget*>(panel->widget());
    if (!widget || window->canPanelExpand(panel))
        return;
    const bool isRight = window->dockWidgetArea(widget) == Qt::RightDockWidgetArea;
    window->collapsePanelsInArea(isRight ? Qt::LeftDockWidgetArea : Qt::RightDockWidgetArea);
}

class DataPanelCmd : public Command {
public:
    DataPanelCmd(CommandDefinition* definition, const CommandContext& context, bool shows)
        : Command(definition, context), shows_(shows) {
        repeatable(false);
    }
    void onExecute(Ks::Status&) override {
        std::vector<Area*> areas;
        Workspace* const workspace = WorkspaceMgr::get()->workspace(assetSession());
        if (!LayoutUtil::findAreas(workspace, Ks::UniqueString::find("MainDashboardPalette"), areas) ||
            areas.empty())
            return;
        if (shows_)
            makeRoom(workspace, areas.front());
        wanted()(shows_);
        areas.front()->setVisible(shows_);
        areas.front()->update();
    }
    ECommandType onCommandType() const override { return undisturbing; }

private:
    const bool shows_;
};

void joinGroups(CommandDefinition& definition) {
    definition.joinCommandGroup(CommandGroup::DebugGroup);
    definition.joinCommandGroup(CommandGroup::BaseGroup);
    definition.readonly(true);
}

}  // namespace

// ---- hide

DashboardModeCloseCmdDef::DashboardModeCloseCmdDef() : CommandDefinition(info(), true) {
    joinGroups(*this);
}

Info* DashboardModeCloseCmdDef::info() {
    static Info info{L"DashboardModeCloseCommand", hideText(), Resources::DashboardModeSwitchSel()};
    return &info;
}

void DashboardModeCloseCmdDef::hide(Area* area) {
    if (!area)
        return;
    wanted()(false);
    area->setVisible(false);
}

bool DashboardModeCloseCmdDef::onIsApplicable(const CommandContext* context) const {
    return canSwitch(context) && wanted()();
}

std::unique_ptr<CommandBase> DashboardModeCloseCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<DataPanelCmd>(this, context, false);
}

void DashboardModeCloseCmdDef::onUpdateInputControl(const CommandContext& context) {
    CommandDefinition::onUpdateInputControl(context);
    select(info(), true);
}

// ---- show

DashboardModeOpenCmdDef::DashboardModeOpenCmdDef() : CommandDefinition(info(), true) {
    joinGroups(*this);
}

Info* DashboardModeOpenCmdDef::info() {
    static Info info{L"DashboardModeOpenCommand", showText(), Resources::DashboardModeSwitchSel()};
    return &info;
}

void DashboardModeOpenCmdDef::show(Area* area) {
    if (!area)
        return;
    wanted()(true);
    area->setVisible(true);
    area->update();
}

bool DashboardModeOpenCmdDef::onIsApplicable(const CommandContext* context) const {
    return showsDesign(context) && !wanted()();
}

bool DashboardModeOpenCmdDef::onIsVisible(const CommandContext* context) const {
    return ApplicationBar::get(-1) && (HomeTabSelectionUtility::isHomeTabShown() || onIsApplicable(context));
}

std::unique_ptr<CommandBase> DashboardModeOpenCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<DataPanelCmd>(this, context, true);
}

// ---- the button that does either

class DashboardModeSwitchCmdDef : public CommandDefinition, public Ks::OptionEventSite {
public:
    DashboardModeSwitchCmdDef() : CommandDefinition(info(), true) {
        joinGroups(*this);
        Ks::OptionEventSource::get()->subscribe(this);
    }
    static Info* info() {
        static Info info{L"DashboardModeSwitchCommand", showText(), Resources::DashboardModeSwitchSel()};
        return &info;
    }
    void optionValueChanged(Ks::OptionEvent& event) override {
        if (event.option() == &wanted() && event.timing() != Ks::Event::before)
            updateCommandState();
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override { return canSwitch(context); }
    bool onIsVisible(const CommandContext*) const override { return ApplicationBar::get(-1); }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<DataPanelCmd>(this, context, !wanted()());
    }
    void onUpdateInputControl(const CommandContext& context) override {
        CommandDefinition::onUpdateInputControl(context);
        updateCommandState();
    }

private:
    static void updateCommandState() {
        info()->name(wanted()() ? hideText() : showText());
        select(info(), wanted()());
    }
};

// ---- its page

class ActivateProjectFilterCmdDef : public CommandDefinition {
public:
    ActivateProjectFilterCmdDef() : CommandDefinition(info(), true) { joinGroups(*this); }
    static Info* info() {
        static Info info{L"ActivateProjectFilterCommand",
                         localizedString("ActivateProjectFilterCommand", "Activate Project Filter")};
        return &info;
    }

protected:
    class ActivateProjectFilterCmd : public Command {
    public:
        using Command::Command;
        void onExecute(Ks::Status&) override {
            if (wanted()())
                DataPanel::activateProjectFilter();
        }
    };
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<ActivateProjectFilterCmd>(this, context);
    }
};

/// The entry under which menus list the commands for files.
class FileSubmenuCmdDef : public CommandDefinition {
public:
    FileSubmenuCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
    }
    static Info* info() {
        static Info info{L"FileSubMenuCommand", localizedString("FileSubmenu", "File"),
                         Resources::fileMenu()};
        return &info;
    }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return nullptr; }
};

KU_ADDIN_MEMBER(DashboardModeCloseCmdDef);
KU_ADDIN_MEMBER(DashboardModeOpenCmdDef);
KU_ADDIN_MEMBER(DashboardModeSwitchCmdDef);
KU_ADDIN_MEMBER(ActivateProjectFilterCmdDef);
KU_ADDIN_MEMBER(FileSubmenuCmdDef);

static const KuCommandsTextCommand switchText{"DashboardModeSwitchCmdDef", "Dashboard mode switch.",
                                              DashboardModeSwitchCmdDef::info()};
static const KuCommandsTextCommand filterText{"ActivateProjectFilterCmd", "Activate Project Filter.",
                                              ActivateProjectFilterCmdDef::info()};

}  // namespace Ku::Commands
