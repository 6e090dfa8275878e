#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Cloud/SignIn.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Windows/QTTextCommandControl.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Testing/Debug/DebugCommand.h"

namespace Ku::Commands {

namespace {

using Ks::BaseAuth;
using Ks::OperationContext;
using Ks::Test::TestMgr;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

/// A mock sign-in uses the account of `LocalService::localUserId`, without his password. `customized`
/// also runs two scripts that prepare the service, one before and one after the sign-in.
enum MockLoginStatus { off = 0, customized = 1, normal = 2 };

bool signIn(int milliseconds) {
    CloudSessionManager::get()->startSession();
    return Ks::waitFor(BaseAuth::isGlobalInstanceAuthenticated, milliseconds);
}

void endSignOut() {
    if (OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
        OperationContext::endOperation(OperationContext::eUserLoggingOut, L"User end logging out");
}

void mockLogin(const CommandContext&, Ks::Status& status) {
    const TestMgr* const tests = TestMgr::get();
    if (tests->mockLogin() == off)
        return;
    const auto customize = [&](const std::filesystem::path& script) {
        if (tests->mockLogin() == customized && !script.empty())
            Ks::TranscriptMgr::get()->replay(script, status);
    };
    customize(tests->mockStartupPath());
    if (signIn(30000))
        customize(tests->mockDynamicDataPath());
    else
        status.addError(L"SignIn failed");
    // Each sign-in starts a new log file, which a test may need.
    QTTextCommandControl::writeOutput(L"Log: " + Ks::AppLogMgr::get()->getAppLogFile());
}

std::filesystem::path scriptPath(const Ks::IString& name) {
    std::filesystem::path path = Ks::toPath(name);
    if (name.empty())
        return path;
    std::error_code ignored;
    return TestMgr::get()->toAbsolutePath(path) ? path : std::filesystem::absolute(path, ignored);
}

void chooseMode(const Parameters& parameters, CommandContext&) {
    if (!Ks::TextCmdUtilities::isAllowedTextCommand())
        throw std::runtime_error("Command not available");
    TestMgr* const tests = TestMgr::get();
    const int before = tests->mockLogin();
    for (const auto& [flag, mode] : {std::pair("on", normal), {"customized", customized}, {"off", off}}) {
        if (parameters.hasFlag(flag))
            tests->setMockLogin(mode);
    }
    // From now on the user signs in with the sign-in page again.
    if (before != off && tests->mockLogin() == off && !ScriptedAnswers::get()->automated())
        StandardAuth::initializeGlobalInstance(BaseAuth::globalInstance()->configuration());
    if (parameters.parameters() >= 1)
        tests->setMockStartupPath(scriptPath(parameters[0]));
    if (parameters.parameters() >= 2)
        tests->setMockDynamicDataPath(scriptPath(parameters[1]));
}

Result logout(const Parameters& parameters) {
    if (TestMgr::get()->mockLogin() != off)
        return {1, L"Mock user does not support logout"};
    if (!BaseAuth::isGlobalInstanceAuthenticated() && !parameters.hasFlag("force"))
        return {0, L"Logout skipped, it should be ok"};
    executeCommandById(L"CloseAllDocumentsAndLogoutCommand");
    Ks::Application::get()->tasks()->executeAll();
    if (BaseAuth::isGlobalInstanceAuthenticated() &&
        !OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
        return {1, L"The user stays signed in."};
    TestMgr::get()->setInTestingLogout(true);
    return {0, L"Logout started"};
}

Result userSignIn(const Parameters&) {
    if (TestMgr::get()->mockLogin() != off)
        return {1, L"Mock user does not support sign in"};
    const bool signedIn = signIn(120000);
    TestMgr::get()->setInTestingLogout(false);
    endSignOut();
    return signedIn ? Result(0, L"SignIn completed") : Result(1, L"SignIn failed");
}

Result checkOnline(const Parameters&) {
    auto* const browser = Ks::CloudBrowser::Browser::get();
    const auto note = [](const Ks::IString& text) { Ks::appLog(Ks::LogType::information, text); };
    const Ks::Status projects = browser->areProjectsAvailable();
    if (!browser->isOnline())
        note(L"Ks::CloudBrowser::Browser::get()->isOnline(): false");
    if (projects.isError())
        note(L"CloudBrowser::Browser::get()->areProjectsAvailable(): " + projects.toString());
    if (OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
        note(L"Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggingOut): true");
    return browser->isOnline() && projects.isOk() ? Result(0, L"Online") : Result(1, L"Offline");
}

Result waitForLogout(const Parameters&) {
    constexpr int patience = 30000;
    return Ks::waitFor([] { return !BaseAuth::isGlobalInstanceAuthenticated(); }, patience)
               ? Result(0, L"Logout completed")
               : Result(1, L"The user is still signed in");
}

Result mode(const Parameters&) {
    const int mode = TestMgr::get()->mockLogin();
    return {0, mode == normal ? L"NormalLogged" : mode == customized ? L"CustomizedLogged" : L"Not Logged"};
}

const Ks::TextCommandSubjectArea area("MockLogin", "Internal commands for MockLogin");
const Ks::TextCommandFunction commands[] = {
    {"MockLogin", "Logout", "Logout the application", "[/force]", logout},
    {"MockLogin", "UserSignIn", "User sign in", "", userSignIn},
    {"MockLogin", "WaitForGetOnline", "Check if Veltra is online", "", checkOnline},
    {"MockLogin", "WaitForLogout", "Wait for logout", "", waitForLogout},
    {"MockAuth", "WaitForLogout", "Wait for logout", "", waitForLogout},
    {"MockLogin", "isLogged", "Check if Mock is logged", "", mode},
};

}  // namespace

struct MockLoginCmdDef : DebugCommand {
    MockLoginCmdDef()
        : DebugCommand({.id = "MockLoginCommand",
                        .name = localizedString("MockLoginCommand", "auto login"),
                        .textCommand = {"MockLoginCmd",
                                        "Enables or disables mocking login mode during testing [/on /off] ",
                                        "[startup file] [data file] [/customized]", chooseMode},
                        .readonly = false,
                        .visible = [] { return false; },
                        .run = mockLogin}) {}
};
KU_ADDIN_MEMBER(MockLoginCmdDef);

}  // namespace Ku::Commands
