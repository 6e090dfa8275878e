#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

/// A command for the window in use: when it can be used, and what it does there.
class WindowCmdDef : public CommandDefinition {
public:
    using Condition = std::function<bool(const WorkspaceWindow&)>;
    using Action = std::function<void(WorkspaceWindow&)>;

    WindowCmdDef(Info* info, Condition condition, Action action)
        : CommandDefinition(info, true), condition_(std::move(condition)), action_(std::move(action)) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }

protected:
    class WindowCmd : public Command {
    public:
        WindowCmd(WindowCmdDef* definition, const CommandContext& context, Action action)
            : Command(definition, context), action_(action) {
            repeatable(false);
        }
        void onExecute(Ks::Status&) override {
            if (auto* window = WorkspaceWindow::activeWorkspaceWindow())
                action_(*window);
        }

    private:
        const Action action_;
    };

    bool onIsApplicable(const CommandContext*) const override {
        const auto* window = WorkspaceWindow::activeWorkspaceWindow();
        return window && condition_(*window);
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<WindowCmd>(this, context, action_);
    }

private:
    const Condition condition_;
    const Action action_;
};

bool isShown(const WorkspaceWindow& window) {
    return !window.minimized() && !window.fullScreen();
}

}  // namespace

class BringAllToFrontCmdDef : public WindowCmdDef {
public:
    BringAllToFrontCmdDef()
        : WindowCmdDef(info(), isShown, [](WorkspaceWindow& window) { window.activateWindow(); }) {}
    static Info* info() {
        static Info info{L"BringAllToFrontCommand",
                         localizedString("BringAllToFrontCommand", "Bring All to Front"),
                         Resources::FullScreen()};
        return &info;
    }
};

class MinimizeCmdDef : public WindowCmdDef {
public:
    MinimizeCmdDef()
        : WindowCmdDef(info(), isShown, [](WorkspaceWindow& window) { window.minimizeWindow(); }) {}
    static Info* info() {
        static Info info{L"MinimizeCommand", localizedString("MinimizeCommand", "Minimize"),
                         Resources::FullScreen()};
        return &info;
    }
};

class ZoomWindowCmdDef : public WindowCmdDef {
public:
    ZoomWindowCmdDef() : WindowCmdDef(info(), isShown, zoom) {}
    static Info* info() {
        static Info info{L"ZoomWindowCommand", localizedString("ZoomWindowCommand", "Zoom Window"),
                         Resources::FullScreen()};
        return &info;
    }

private:
    static void zoom(WorkspaceWindow& window) {
        const int state = window.windowState();
        if (state == Qt::WindowMaximized)
            window.windowState(Qt::WindowNoState);
        else if (state == Qt::WindowNoState)
            window.windowState(Qt::WindowMaximized);
    }
};

namespace {

/// Entering and leaving full screen share a key: only one of them can be used at a time.
class FullScreenCmdDef : public WindowCmdDef, private WorkspaceWindow::Observer {
public:
    FullScreenCmdDef(Info* info, bool enter)
        : WindowCmdDef(
              info,
              [enter](const WorkspaceWindow& window) {
                  return window.supportFullScreen() && window.fullScreen() != enter;
              },
              [enter](WorkspaceWindow& window) { switchTo(window, enter); }) {
        joinCommandGroup(CommandGroup::WorkspaceGroup);
        if (auto* window = WorkspaceWindow::activeWorkspaceWindow())
            window->subscribe(this);
    }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        auto command = WindowCmdDef::onCreateCommand(context);
        command->isReportV2(true);
        command->domainIntent(L"Platform");
        return command;
    }

    static Info makeInfo(const char* id, const char* name, Ks::ImageSetResource* icon, const char* tooltip) {
        const ToolTipInfo tip{localizedString(Ks::HString(id) + "Desc", tooltip), {}, nullptr, {}, 2};
        return {Ks::ToIString(id), localizedString(id, name), icon, tip, "Ctrl+Shift+F"};
    }

private:
    /// The tabs make room for the design, and come back with the window's frame.
    static void switchTo(WorkspaceWindow& window, bool fullScreen) {
        window.fullScreen(fullScreen);
        ApplicationBar* const bar = ApplicationBar::get(-1);
        if (bar && bar->area()) {
            bar->area()->setVisible(!fullScreen);
            bar->area()->update();
            UIBaseOptionGroup::get()->wantToShowApplicationBar(!fullScreen);
        }
        CommandDefinitionMgr::get()->updateInputControlsByIds(
            {L"ShowWorkspaceFullScreenCommand", L"ShowWorkspaceNormalCommand"});
    }

    void resized() override { invalidate(); }
};

}  // namespace

class ShowWorkspaceFullScreenCmdDef : public FullScreenCmdDef {
public:
    ShowWorkspaceFullScreenCmdDef() : FullScreenCmdDef(info(), true) {}
    static Info* info() {
        static Info info = makeInfo("ShowWorkspaceFullScreenCommand", "Enter Full Screen",
                                    Resources::FullScreen(), "Full Screen");
        return &info;
    }
};

class ShowWorkspaceNormalCmdDef : public FullScreenCmdDef {
public:
    ShowWorkspaceNormalCmdDef() : FullScreenCmdDef(info(), false) {}
    static Info* info() {
        static Info info = makeInfo("ShowWorkspaceNormalCommand", "Exit Full Screen",
                                    Resources::NormalScreen(), "Normal Screen");
        return &info;
    }
};

KU_ADDIN_MEMBER(BringAllToFrontCmdDef);
KU_ADDIN_MEMBER(MinimizeCmdDef);
KU_ADDIN_MEMBER(ZoomWindowCmdDef);
KU_ADDIN_MEMBER(ShowWorkspaceFullScreenCmdDef);
KU_ADDIN_MEMBER(ShowWorkspaceNormalCmdDef);

static const KuCommandsTextCommand bringAllToFront{"BringAllToFrontCmd", "Bring All To Front.",
                                                   BringAllToFrontCmdDef::info()};
static const KuCommandsTextCommand minimize{"MinimizeCmd", "Minimize Window.", MinimizeCmdDef::info()};
static const KuCommandsTextCommand zoomWindow{"ZoomWindowCmd", "Zoom Window", ZoomWindowCmdDef::info()};
static const KuCommandsTextCommand fullScreen{
    "ShowWorkspaceFullScreenCmd", "Fullscreen the active workspace.", ShowWorkspaceFullScreenCmdDef::info()};
static const KuCommandsTextCommand normalScreen{"ShowWorkspaceNormalCmd", "Normalize the active workspace.",
                                                ShowWorkspaceNormalCmdDef::info()};

}  // namespace Ku::Commands
