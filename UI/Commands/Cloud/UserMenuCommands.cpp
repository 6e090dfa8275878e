/*
 * Defines two controls that show the signed-in user; the commands behind them do nothing when they
 * run. Sign-in happens in the click handler instead, which asks the session manager for a session
 * if nobody is authenticated. The sign-in control changes its label and picture as the user
 * changes, while the name control is only applicable when the options have a user folder. The
 * definitions are registered as add-in members at the end.
 */
#include "UI/Commands/Cloud/UserMenuCommands.h"

#include "Platform/Base/Option.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/AddIn/AddInMember.h"
#include "UI/Commands/Cloud/CloudSessionManager.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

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
}

Info* ShareCmdDef::info() {
    // Built at the first call, so the localized text is read once. The definition and the text
    // command below share this object; later changes of the label go through updateInfo().
    static Info info{L"ShareCommand", localizedString("ShareCommand", "Sign In"), Resources::Share()};
    return &info;
}

void ShareCmdDef::updateInfo(const Ks::IString& userName) {
    // An empty name restores the same label and picture that info() starts with, so signing out
    // needs no separate function.
    if (userName.empty())
        changeAppearance(localizedString("ShareCommand", "Sign In"), Resources::Share());
    else
        changeAppearance(userName, Resources::ShareLoggedIn());
}

void ShareCmdDef::onClicked() {
    if (Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return;
    // Permits the login page before the session is requested, so that the permission already holds
    // when the session manager needs it.
    Ks::BaseAuth::globalInstance()->canShowLoginPage(true);
    CloudSessionManager::get()->ensureSessionAndActivateUI();
}

std::unique_ptr<CommandBase> ShareCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<NothingCmd>(this, context);
}

/// The control with the user's name and picture, which the data panel fills.
class UserDisplayNameCmdDef : public CommandDefinition {
public:
    UserDisplayNameCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
        UIInternalOptionGroup::get()->option<bool>("UserDisplayNameCmd_showAvatar", true);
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
