/*
 * Defines the commands that open the assistant or the form for a support request, and a text
 * command that sets the badge of the toolbar button. Flags, the connection, and on streaming
 * servers the user's country decide which of them can be used. The toolbar command is also the
 * listener of VAChatHandler: a new tip sets the badge, and opening or closing the panel updates
 * the button. The help menu chooses between form and assistant each time it is used.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Help/Assistant/Assistant.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QLocale>

namespace Ku {

using Commands::localizedString;
using Commands::SimpleCommand;

namespace {

enum Badge { plainIcon = 0, withBadge = 2 };

bool hasAssistant() {
    return Ks::FlagsManager::get()->isOn("common-varnholt-assistant-integration");
}

bool hasSupportChat() {
    return Ks::FlagsManager::get()->isOn("veltra-uhm");
}

// Also false on an ordinary machine, so callers can combine it with a flag by "or". The country
// comes from the default locale of the program.
bool isAppStreamChatAvailable() {
    return Ks::Utility::isAppStreamMachine() && QLocale().territory() != QLocale::Japan;
}

/// Whether the assistant or the form for support requests is available. On a server that streams the
/// program's window to users elsewhere, this depends on the user's country, otherwise on the flags and the
/// connection.
bool isOffered(bool byFlags) {
    return Ks::Utility::isAppStreamMachine() ? isAppStreamChatAvailable()
                                             : byFlags && Ks::OnlineStatusController::get()->isOnline();
}

// Null without the toolbar or its button. Callers then skip the change, so tips can arrive while
// no button exists.
ToolbarItem* chatItem() {
    const Toolbar* const toolbar = ToolbarManager::get()->QATRight();
    return toolbar ? toolbar->item(L"VANewChatCommand") : nullptr;
}

void setChatBadge(Badge badge) {
    if (ToolbarItem* item = chatItem())
        item->badgeStatus(badge);
}

void toggleAssistant() {
    auto* const assistant = VAChatHandler::get();
    if (!hasAssistant())
        return;
    if (assistant->isVAWindowReallyVisible())
        return assistant->closeVarnholtAssistant();
    // Read before the reset, which would otherwise lose the news. The reset comes before the panel
    // is shown, because the listener then asks for the same mark to decide about the badge.
    const bool hasNews = assistant->hasNewInsight();
    assistant->resetHasNewInsight();
    setChatBadge(plainIcon);
    assistant->showDockableVarnholtAssistant(hasNews);
}

// The entry point ends up in the saved request. A command started by its shortcut is recorded as
// "Shortcut" instead of the place that the caller names.
void openSupportChat(const CommandContext& context, const wchar_t* entryPoint) {
    if (hasSupportChat() || isAppStreamChatAvailable())
        ChatController::showSupportForm(
            context.commandAccessPoint() == CommandContext::shortcut ? L"Shortcut" : entryPoint);
}

// Used for both the name and the action of the menu entry, so that the two agree.
bool helpMenuOpensSupport() {
    return hasSupportChat() || Ks::Utility::isAppStreamMachine();
}

void openFromHelpMenu(const CommandContext& context) {
    if (helpMenuOpensSupport())
        openSupportChat(context, L"Help menu");
    else
        toggleAssistant();
}

Ks::TextCommandResult setIcon(const Ks::TextCommandParameters& parameters) {
    // Tested first, since parameters[0] is read below. Errors return 1 with a message, and success
    // returns 0.
    if (parameters.parameters() == 0)
        return {1, L"No icon type specified. Use 'default' or 'badge'."};
    if (!CommandDefinitionMgr::get()->findCommandDefinitionById(L"VANewChatCommand"))
        return {1, L"VANewChatCommandDef not found."};
    if (parameters[0] != L"default" && parameters[0] != L"badge")
        return {1, L"Invalid icon type. Use 'default' or 'badge'."};
    setChatBadge(parameters[0] == L"badge" ? withBadge : plainIcon);
    return {0, L"Icon set to " + parameters[0] + L"."};
}

const Ks::TextCommandSubjectArea chatArea("VAChat", "Text commands to test VA related features.");
const Ks::TextCommandFunction setIconText("VAChat", "SetIcon", "Set VA Chat icon [default|badge]", "",
                                          setIcon);

}  // namespace

/// The toolbar button that opens and closes the assistant.
class VANewChatCommandDef : public SimpleCommand, IVAChatListener {
public:
    VANewChatCommandDef()
        : SimpleCommand(
              {.id = "VANewChatCommand",
               .name = localizedString("VANewChatCmd", "Varnholt Assistant"),
               .icon = ClientCommands::Resources::picture(L"VarnholtAssistant"),
               .tooltip = {localizedString("VANewChatCmdTooltip", "Varnholt Assistant")},
               .scriptable = false,
               .requiresConnection = true,
               .undisturbing = true,
               .visible = hasAssistant,
               .applies = [] { return !Ks::Utility::isAppStreamMachine() && isOffered(hasAssistant()); },
               .run = toggleAssistant}) {
        // The handler has room for one listener, so registering another one would replace this
        // command.
        VAChatHandler::get()->registerListener(this);
    }
    // The handler keeps a plain pointer and outlives this object's registration, so it must be
    // removed here.
    ~VANewChatCommandDef() override { VAChatHandler::get()->registerListener(nullptr); }

private:
    void onChatNotification() override { setChatBadge(withBadge); }
    void onVAHostWindowEvent(bool windowOpen) override {
        if (ToolbarItem* item = chatItem())
            item->selected(windowOpen);
        // A tip that arrives while the panel is open is still marked as new when the user closes
        // it, and the badge stays. After toggleAssistant() has reset the mark, the badge is
        // removed.
        if (!VAChatHandler::get()->hasNewInsight())
            setChatBadge(plainIcon);
    }
};
KU_ADDIN_MEMBER(VANewChatCommandDef);

/// The entry of the help menu. It opens the form for a support request if the flag for support is on or the
/// program runs on a streaming server, otherwise the assistant.
struct VAChatCommandDef : SimpleCommand {
    VAChatCommandDef()
        : SimpleCommand(
              {.id = "VAChatCommand",
               .name = localizedString("Chat", "Varnholt Assistant"),
               .scriptable = false,
               .requiresConnection = true,
               .undisturbing = true,
               .applies =
                   [this] {
                       // The name is updated here, since the menu calls this function before it shows the
                       // name.
                       info()->name(helpMenuOpensSupport()
                                        ? localizedString("SupportRequestEntry", "Write a Support Request...")
                                        : localizedString("Chat", "Varnholt Assistant"));
                       // With both flags off, the entry is unavailable on an ordinary machine. On
                       // a streaming server the flags don't matter here, and only the country
                       // counts.
                       return isOffered(hasSupportChat() || hasAssistant());
                   },
               .run = openFromHelpMenu}) {}
};
KU_ADDIN_MEMBER(VAChatCommandDef);

// Leads only to the support form. Unlike the entry of the help menu, it doesn't fall back to the
// assistant when the flag for support is off.
struct ChatCommandDef : SimpleCommand {
    ChatCommandDef()
        : SimpleCommand({.id = "ChatCommand",
                         .name = localizedString("Chat", "Varnholt Assistant"),
                         .icon = ClientCommands::Resources::picture(L"UHM"),
                         .tooltip = {localizedString("ChatButtonTooltip",
                                                     "Find answers or connect with a support agent")},
                         .scriptable = false,
                         .requiresConnection = true,
                         .undisturbing = true,
                         .applies = [] { return isOffered(hasSupportChat()); },
                         .run =
                             [](const CommandContext& context) {
                                 openSupportChat(context, L"Canvas or Notification");
                             }}) {}
};
KU_ADDIN_MEMBER(ChatCommandDef);

}  // namespace Ku
