#include "UI/Client/Commands/CloudStatusCommand.h"

#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Toolbars/Menus.h"

#include <QtGui/QCursor>
#include <QtWidgets/QLabel>
#include <QtWidgets/QMenu>
#include <QtWidgets/QWidgetAction>

namespace Ku::Commands {

CloudStatusCmdDef::CloudStatusCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
    OnlineStatusUIEventSource::get()->subscribe(this);
}

Info* CloudStatusCmdDef::info() {
    static Info info{L"CloudStatusCommand", ClientCommands::text("CloudStatusCommand", "Connection"),
                     ClientCommands::Resources::picture(L"Online")};
    return &info;
}

void CloudStatusCmdDef::iconStatusChanged(StatusIconChangeEvent& event) {
    const Ks::IString text = StatusIconChangeEvent::describe(event.iconStatus());
    if (text.empty())
        return;
    const wchar_t* picture = event.isOffline()                                             ? L"Offline"
                             : event.iconStatus() == StatusIconChangeEvent::onlineDegraded ? L"OnlineDegraded"
                                                                                           : L"Online";
    const auto* maintenance = event.scheduledMaintenanceTime();
    const Ks::IString plan = maintenance
                                 ? L" " + ClientCommands::text("MaintenancePlanned", "Planned maintenance:") +
                                       L" " + Ks::ToIString(*maintenance)
                                 : Ks::IString();
    // During a change the icon still shows the former state.
    const bool isSwitching = event.iconStatus() == StatusIconChangeEvent::switching;
    changeAppearance(text + plan, isSwitching ? nullptr : ClientCommands::Resources::picture(picture),
                     text + plan);
    // After `offlineManual`, the program doesn't go online by itself.
    if (!isSwitching && std::exchange(isGoingOnline_, false) && event.isOffline() &&
        event.iconStatus() != StatusIconChangeEvent::offlineManual)
        MessageManager::get()->addMessage(
            Message::make(text + L" " +
                              ClientCommands::text("GoesOnlineLater",
                                                   "The program goes online by itself as soon as it can."),
                          L"goes_online_later", MessageBox::warningIcon));
}

void CloudStatusCmdDef::switcherStatusChanged(StatusIconChangeEvent& event) {
    iconStatusChanged(event);
}

void CloudStatusCmdDef::onClicked() {
    QMenu menu;
    menu.setObjectName("actionMenu");
    // A label, since a disabled menu entry would be hard to read.
    auto* const state = new QWidgetAction(&menu);
    auto* const text = new QLabel(Ks::toQString(info()->name()));
    text->setTextFormat(Qt::PlainText);
    text->setContentsMargins(12, 5, 12, 5);
    state->setDefaultWidget(text);
    menu.addAction(state);
    menu.addSeparator();
    const bool online = Ks::OnlineStatusController::get()->isOnline();
    const QAction* change =
        menu.addAction(Ks::toQString(online ? ClientCommands::text("WorkOffline", "Work Offline")
                                            : ClientCommands::text("GoOnline", "Go Online")));
    if (Menus::showBelowButton(&menu) != change)
        return;
    // The command gets the state that the user has chosen. It would otherwise change the present state, which
    // may be another one than when the menu was opened.
    CommandContext context(CommandContext::menu);
    context.addArgument("goOffline", int(online));
    isGoingOnline_ = !online;
    CommandMgr::get()->executeCommand(L"WorkOfflineCommand", context);
}

std::unique_ptr<CommandBase> CloudStatusCmdDef::onCreateCommand(const CommandContext&) {
    // The home tab runs the command to update the icon. A click on the icon calls `onClicked` instead.
    invalidate();
    return nullptr;
}

KU_CLIENT_COMMAND(CloudStatusCmdDef);

}  // namespace Ku::Commands
