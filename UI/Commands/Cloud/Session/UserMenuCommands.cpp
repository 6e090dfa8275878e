#include "UI/Commands/Cloud/Session/UserMenuCommands.h"

#include "Platform/Base/Option.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtGui/QCursor>
#include <QtWidgets/QMenu>

namespace Ku::Commands {

namespace {

/// Empty without one.
Ks::IString userName() {
    Ks::IString name;
    Ks::BaseAuth::globalInstance()->getUserName(name);
    return name;
}

/// A command that is only there for its control.
class NothingCmd : public Command {
public:
    NothingCmd(CommandDefinition* definition, const CommandContext& context) : Command(definition, context) {
        repeatable(false);
    }

protected:
    ECommandType onCommandType() const override { return undisturbing; }
};

}  // namespace

ShareCmdDef::ShareCmdDef() : CommandDefinition(info(), true) {
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
    requiresConnection(true);
    Ks::NimboEventSource::get()->subscribe(this);
}

ShareCmdDef::~ShareCmdDef() {
    Ks::NimboEventSource::get()->unsubscribe(this);
}

void ShareCmdDef::onLoggedInEvent(Ks::LoggedInEvent&) {
    updateInfo(userName());
}

Info* ShareCmdDef::info() {
    static Info info{L"ShareCommand", localizedString("ShareCommand", "Sign In"), Resources::Share()};
    return &info;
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
    Ks::BaseAuth::globalInstance()->canShowLoginPage(true);
    CloudSessionManager::get()->ensureSessionAndActivateUI();
}

std::unique_ptr<CommandBase> ShareCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<NothingCmd>(this, context);
}

/// The control with the user's name. A click offers to sign out, or in.
class UserDisplayNameCmdDef : public CommandDefinition, public Ks::NimboEventSite {
public:
    UserDisplayNameCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
        UIInternalOptionGroup::get()->option<bool>("UserDisplayNameCmd_showAvatar", true);
        Ks::NimboEventSource::get()->subscribe(this);
    }
    ~UserDisplayNameCmdDef() override { Ks::NimboEventSource::get()->unsubscribe(this); }

    void onLoggedInEvent(Ks::LoggedInEvent& event) override {
        changeAppearance(event.loggedIn() ? userName()
                                          : localizedString("UserDisplayNameCommand", "no user logged in"));
    }

    void onClicked() override {
        const wchar_t* id = userName().empty() ? L"ShareCommand" : L"LoquoLogoutCommand";
        auto* command = CommandDefinitionMgr::get()->findCommandDefinitionById(id);
        QMenu menu;
        menu.setObjectName("userMenu");
        const QAction* action = menu.addAction(Ks::toQString(command->info()->name()));
        if (menu.exec(QCursor::pos()) == action)
            command->onClicked();
    }

    static Info* info() {
        static Info info{L"UserDisplayNameCommand",
                         localizedString("UserDisplayNameCommand", "no user logged in")};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext*) const override {
        return !Ks::OptionMgr::get()->userFolderId().empty();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<NothingCmd>(this, context);
    }
};

namespace {
KU_ADDIN_MEMBER(ShareCmdDef);
KU_ADDIN_MEMBER(UserDisplayNameCmdDef);
const KuCommandsTextCommand shareText{"ShareCmd", "Share menu item.", ShareCmdDef::info()};
}  // namespace

}  // namespace Ku::Commands
