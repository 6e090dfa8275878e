#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/SecretLines.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Xml.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/AutologinData.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

using Ks::BaseAuth;
using Ks::IString;

namespace {

const Ks::SecretAfter secrets[] = {Ks::SecretAfter(L"AutoLoginCmd"), Ks::SecretAfter(L"AutoLoginCommand")};

/// Writes the id of the signed-in user to a file, for other programs that start and control this one. This
/// program never reads the file.
void saveLoginState(Ks::Status& status) {
    IString userId;
    BaseAuth::globalInstance()->getUserId(userId);
    Ks::XMLDocument document;
    document.setRoot(document.createNode("WebServices"));
    const Ks::XMLNode session = document.root().append(document.createNode("LoginSession"));
    session["UserId"] = std::wstring_view(userId);
    session.append(document.createNode("ClientId"));
    const auto folder =
        Ks::FileUtil::makePrivateFolder(Ks::PathInfo::cloudCacheDirectory().parent_path() / "Web Services");
    if (document.save(folder / "LoginState.xml", status))
        Ks::appLog(Ks::LogType::information, "AUTOSIGNIN: Login info has been saved into LoginState.xml.");
}

/// Whether `username` is the name or the e-mail address of the signed-in user.
bool isSignedInAs(const IString& username, bool (*same)(std::wstring_view, std::wstring_view)) {
    IString name, email;
    BaseAuth::globalInstance()->getUserName(name);
    BaseAuth::globalInstance()->getEmail(email);
    return !username.empty() && (same(name, username) || same(email, username));
}

void signOut() {
    constexpr int patience = 30000;
    CommandMgr::get()->executeCommand(L"CloseAllDocumentsAndLogoutCommand",
                                      CommandContext::activeContext(CommandContext::programCode));
    Ks::waitFor(
        [] { return !Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggingOut); },
        patience);
}

void signIn(const CommandContext& context, Ks::Status& status) {
    if (Ks::OfflineFileCache::get()->isOffline())
        return status.addError(
            localizedString("AutoLoginOffline", "Nobody can sign in while working offline."));
    const IString username = context.argumentAsString("username");
    const IString password = context.argumentAsString("password");
    Ks::AppLogMgr::get()->hide(Ks::ToHString(password));
    if (isSignedInAs(username, [](std::wstring_view a, std::wstring_view b) { return a == b; })) {
        Ks::appLog(Ks::LogType::error, "AUTOSIGNIN: The user has already logged in.");
        return saveLoginState(status);
    }
    // Stored before the sign-out, because the sign-out is followed by a sign-in, which needs these data.
    auto* const data = Ks::AutologinData::get();
    data->prefill({username, password});
    if (BaseAuth::isGlobalInstanceAuthenticated())
        signOut();
    if (!BaseAuth::isGlobalInstanceAuthenticated() && data->canAutologin())
        CloudSessionManager::get()->ensureSessionAndActivateUI();
    const bool wasTried = !data->take();
    if (wasTried && isSignedInAs(username, Ks::Strings::equalIgnoringCase))
        saveLoginState(status);
    else
        status.addError(localizedString("AutoLoginFailed", "This user could not be signed in."));
}

void loginArguments(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    Ks::Test::TestMgr::get()->inAutoLogin(true);
    context.addArgument("username", parameters[0]);
    context.addArgument("password", parameters[1]);
}

/// Signs in a given user for a script, and signs out another user before. The command is never recorded,
/// since it contains a password.
struct AutoLoginCmdDef : SimpleCommand {
    AutoLoginCmdDef()
        : SimpleCommand({.id = "AutoLoginCommand",
                         .name = localizedString("AutoLoginCommand", "auto login"),
                         .textCommand = {"AutoLoginCmd", "auto login.", "<user> <password>", loginArguments},
                         .readonly = false,
                         .scriptable = false,
                         .visible = [] { return false; },
                         .run = signIn}) {}
};
KU_ADDIN_MEMBER(AutoLoginCmdDef);

}  // namespace
}  // namespace Ku::Commands
