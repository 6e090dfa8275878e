#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"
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

/// Declares a command that navigates in the pages of a window. Going back and forward needs a connection.
CommandDeclaration navigation(const char* id, const char* name, Ks::ImageSetResource* icon,
                              void (WebBrowser::*go)(), bool (WebBrowser::*canGo)() const = nullptr) {
    return {.id = id,
            .name = localizedString(id, name),
            .icon = icon,
            .undisturbing = true,
            .visible = WebShell::isWebShellActive,
            .applies =
                [canGo] {
                    const WebBrowser* const browser = pageBrowser();
                    return browser &&
                           (!canGo || (!isOffline() && WebShell::isWebShellActive() && (browser->*canGo)()));
                },
            .run =
                [go] {
                    if (WebBrowser* const browser = pageBrowser())
                        (browser->*go)();
                }};
}

const SimpleCommands navigations{
    {"GoBackwardCmdDef",
     [] {
         return navigation("GoBackwardCommand", "Back", Resources::GoBackward(), &WebBrowser::back,
                           &WebBrowser::canGoBack);
     }},
    {"GoForwardCmdDef",
     [] {
         return navigation("GoForwardCommand", "Forward", Resources::GoForward(), &WebBrowser::forward,
                           &WebBrowser::canGoForward);
     }},
    {"RefreshCmdDef",
     [] { return navigation("RefreshCommand", "Refresh", Resources::Refresh(), &WebBrowser::reload); }},
};

void showPage(const CommandContext& context) {
    const auto number = [&context](const char* name) {
        return Ks::toQString(context.argumentAsString(name)).toULongLong();
    };
    const auto tab = number("TabIdentifier");
    // The pointer is only compared with existing browsers, since it was made from a text.
    const auto browser = number("MultiTabBrowser");
    const auto& living = WebBrowser::all();
    const auto found = std::ranges::find_if(living, [&](const WebBrowser* each) {
        return reinterpret_cast<std::uintptr_t>(dynamic_cast<const MultiTabBrowser*>(each)) == browser;
    });
    if (!tab || !browser || found == living.end())
        return;
    if (WebShell* shell = WebShell::activeWebShell()) {
        shell->shellManager()->activeShell(shell);
        dynamic_cast<MultiTabBrowser*>(*found)->activateTab(tab);
    }
    CommandDefinitionMgr::get()->invalidateOld();
}

}  // namespace

/// Does nothing and is never shown. It exists so that scripts that run "HomeCommand" don't fail.
/// `ShowVeltraHomeCmdDef` shows the home tab.
struct HomeCmdDef : SimpleCommand {
    HomeCmdDef()
        : SimpleCommand({.id = "HomeCommand",
                         .name = localizedString("HomeCommand", "Home"),
                         .icon = Resources::GoHome(),
                         .visible = [] { return false; },
                         .applies = [] { return !isOffline(); }}) {}
};
KU_ADDIN_MEMBER(HomeCmdDef);

/// Shows one of the pages that are open in tabs.
struct CurrentlyOpenPagesCmdDef : SimpleCommand {
    CurrentlyOpenPagesCmdDef()
        : SimpleCommand({.id = "CurrentlyOpenPagesCommand",
                         .name = localizedString("CurrentlyOpenPagesCommand", "My Active Pages"),
                         .icon = Resources::Open(),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .run = showPage}) {}
};
KU_ADDIN_MEMBER(CurrentlyOpenPagesCmdDef);

}  // namespace Ku::Commands
