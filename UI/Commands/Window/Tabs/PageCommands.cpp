#include "UI/Commands/Window/Tabs/PageCommands.h"

#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Window/Shells/WebShell.h"

namespace Ku::Commands {

namespace {

WebBrowser* pageBrowser() {
    const WebShell* shell = WebShell::activeWebShell();
    return shell ? shell->dashboard() : nullptr;
}

bool isOffline() {
    return Ks::OfflineFileCache::get()->isOffline();
}

/// Moves between the pages of a window that shows pages.
class PageCmdDef : public CommandDefinition {
public:
    using Action = void (WebBrowser::*)();
    using Condition = std::function<bool(const WebBrowser&)>;

    PageCmdDef(Info* info, Action action, Condition condition)
        : CommandDefinition(info, true), action_(action), condition_(std::move(condition)) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }

protected:
    class PageCmd : public Command {
    public:
        PageCmd(PageCmdDef* definition, Action action)
            : Command(definition, CommandContext::activeContext(CommandContext::programCode)),
              action_(action) {
            repeatable(false);
        }
        void onExecute(Ks::Status&) override {
            if (WebBrowser* browser = pageBrowser())
                (browser->*action_)();
        }
        ECommandType onCommandType() const override { return undisturbing; }

    private:
        const Action action_;
    };

    bool onIsVisible(const CommandContext*) const override { return WebShell::isWebShellActive(); }
    bool onIsApplicable(const CommandContext*) const override {
        const WebBrowser* browser = pageBrowser();
        return browser && condition_(*browser);
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override {
        return std::make_unique<PageCmd>(this, action_);
    }

private:
    const Action action_;
    const Condition condition_;
};

}  // namespace

class GoBackwardCmdDef : public PageCmdDef {
public:
    GoBackwardCmdDef()
        : PageCmdDef(info(), &WebBrowser::back, [](const WebBrowser& browser) {
              return !isOffline() && WebShell::isWebShellActive() && browser.canGoBack();
          }) {}
    static Info* info() {
        static Info info{L"GoBackwardCommand", localizedString("GoBackwardCommand", "Back"),
                         Resources::GoBackward()};
        return &info;
    }
};

class GoForwardCmdDef : public PageCmdDef {
public:
    GoForwardCmdDef()
        : PageCmdDef(info(), &WebBrowser::forward, [](const WebBrowser& browser) {
              return !isOffline() && WebShell::isWebShellActive() && browser.canGoForward();
          }) {}
    static Info* info() {
        static Info info{L"GoForwardCommand", localizedString("GoForwardCommand", "Forward"),
                         Resources::GoForward()};
        return &info;
    }
};

class RefreshCmdDef : public PageCmdDef {
public:
    RefreshCmdDef() : PageCmdDef(info(), &WebBrowser::reload, [](const WebBrowser&) { return true; }) {}
    static Info* info() {
        static Info info{L"RefreshCommand", localizedString("RefreshCommand", "Refresh"),
                         Resources::Refresh()};
        return &info;
    }
};

/// Kept for scripts and toolbars that name it: the home tab has a command of its own.
class HomeCmdDef : public CommandDefinition {
public:
    HomeCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }
    static Info* info() {
        static Info info{L"HomeCommand", localizedString("HomeCommand", "Home"), Resources::GoHome()};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext*) const override { return !isOffline(); }
    bool onIsVisible(const CommandContext*) const override { return false; }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return nullptr; }
};

// ---- the pages in tabs

namespace {

class CurrentlyOpenPagesCmd : public Command {
public:
    CurrentlyOpenPagesCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(false);
    }
    void onExecute(Ks::Status&) override {
        const auto number = [this](const Ks::UniqueString* name) {
            return Ks::toQString(commandContext().argumentAsString(name)).toULongLong();
        };
        const auto tab = number(CurrentlyOpenPagesCmdDef::tabIdentifierArgumentName());
        // Only ever compared: the number comes as text from elsewhere.
        const auto browser = number(CurrentlyOpenPagesCmdDef::multiTabBrowserArgumentName());
        const auto& living = WebBrowser::all();
        const auto found = std::find_if(living.begin(), living.end(), [&](const WebBrowser* each) {
            return reinterpret_cast<std::uintptr_t>(dynamic_cast<const MultiTabBrowser*>(each)) == browser;
        });
        if (!tab || !browser || found == living.end())
            return;
        if (WebShell* shell = WebShell::activeWebShell()) {
            shell->shellManager()->activeShell(shell);
            dynamic_cast<MultiTabBrowser*>(*found)->activateTab(tab);
        }
        CommandDefinitionMgr::get()->invalidateOld("CurrentlyOpenPages");
    }
};

}  // namespace

CurrentlyOpenPagesCmdDef::CurrentlyOpenPagesCmdDef(Info* own) : CommandDefinition(own ? own : info(), true) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
}

Info* CurrentlyOpenPagesCmdDef::info() {
    static Info info{L"CurrentlyOpenPagesCommand",
                     localizedString("CurrentlyOpenPagesCommand", "My Active Pages"), Resources::Open()};
    return &info;
}

bool CurrentlyOpenPagesCmdDef::onIsVisible(const CommandContext*) const {
    return LayoutUtil::displayQAT();
}

std::unique_ptr<CommandBase> CurrentlyOpenPagesCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<CurrentlyOpenPagesCmd>(this, context);
}

KU_ADDIN_MEMBER(GoBackwardCmdDef);
KU_ADDIN_MEMBER(GoForwardCmdDef);
KU_ADDIN_MEMBER(RefreshCmdDef);
KU_ADDIN_MEMBER(HomeCmdDef);
KU_ADDIN_MEMBER(CurrentlyOpenPagesCmdDef);

}  // namespace Ku::Commands
