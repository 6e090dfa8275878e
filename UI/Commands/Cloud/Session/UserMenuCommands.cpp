#include "UI/Commands/Cloud/Session/UserMenuCommands.h"

#include "Platform/Base/Option.h"
#include "UI/Client/Commands/CommandSearch.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Support/Resources.h"

#include <QtGui/QCursor>
#include <QtWidgets/QMenu>

namespace Ku::Commands {

namespace {

/// Returns an empty text if nobody is signed in.
Ks::IString userName() {
    Ks::IString name;
    Ks::BaseAuth::globalInstance()->getUserName(name);
    return name;
}

}  // namespace

ShareCmdDef::ShareCmdDef()
    : SimpleCommand({.id = "ShareCommand",
                     .name = localizedString("ShareCommand", "Sign In"),
                     .icon = Resources::Share(),
                     .textCommand = {"ShareCmd", "Share menu item."},
                     .requiresConnection = true,
                     // After the sign-in, `UserDisplayNameCommand` shows the user's name.
                     .visible = [] { return !Ks::BaseAuth::isGlobalInstanceAuthenticated(); }}) {
    Ks::NimboEventSource::get()->subscribe(this);
}
KU_ADDIN_MEMBER(ShareCmdDef);

void ShareCmdDef::onLoggedInEvent(Ks::LoggedInEvent&) {
    updateInfo(userName());
}

void ShareCmdDef::updateInfo(const Ks::IString& userName) {
    if (userName.empty())
        changeAppearance(localizedString("ShareCommand", "Sign In"), Resources::Share());
    else
        changeAppearance(userName, Resources::ShareLoggedIn());
}

void ShareCmdDef::onClicked() {
    if (Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return;
    auto* const session = CloudSessionManager::get();
    if (Ks::OS::NetworkMonitor::get()->getStatus() == Ks::OS::NetworkMonitor::disconnected)
        return session->showNoConnection();
    Ks::BaseAuth::globalInstance()->canShowLoginPage(true);
    session->ensureSessionAndActivateUI();
}

/// The control with the user's name. Clicking it offers the account and signing out. It is disabled while
/// nobody is signed in.
class UserDisplayNameCmdDef : public SimpleCommand, public Ks::NimboEventSite, SearchItemEventSite {
public:
    UserDisplayNameCmdDef()
        : SimpleCommand({.id = "UserDisplayNameCommand",
                         .name = localizedString("UserDisplayNameCommand", "no user logged in"),
                         .applies = [] { return !Ks::OptionMgr::get()->userFolderId().empty(); }}) {
        UIInternalOptionGroup::get()->option<bool>("UserDisplayNameCmd_showAvatar", true);
        Ks::NimboEventSource::get()->subscribe(this);
        SearchItemEventSource::get()->subscribe(this);
    }

    void onLoggedInEvent(Ks::LoggedInEvent& event) override {
        changeAppearance(event.loggedIn() ? userName()
                                          : localizedString("UserDisplayNameCommand", "no user logged in"));
    }

    void onClicked() override {
        const auto context = CommandContext::activeContext(CommandContext::menu);
        QMenu menu;
        menu.setObjectName("userMenu");
        std::map<const QAction*, CommandDefinition*> commands;
        for (const wchar_t* id : signedIn) {
            auto* command = CommandDefinitionMgr::get()->findCommandDefinitionById(id);
            if (id != signedIn.back() && !command->isVisible(&context))
                continue;
            QAction* const action = menu.addAction(Ks::toQString(command->info()->name()));
            action->setEnabled(command->isApplicable(&context));
            commands[action] = command;
        }
        if (const QAction* action = Menus::showBelowButton(&menu))
            commands[action]->onClicked();
    }

private:
    void wantToAddToSearchItems(SearchItemEvent& event) override {
        for (const wchar_t* id : signedIn)
            event.addCommand(CommandDefinitionMgr::get()->findCommandDefinitionById(id)->info());
    }

    static constexpr std::array signedIn{L"GoToMyAccountCommand", L"GoToMyProfileCommand",
                                         L"LoquoLogoutCommand"};
};
KU_ADDIN_MEMBER(UserDisplayNameCmdDef);

}  // namespace Ku::Commands
