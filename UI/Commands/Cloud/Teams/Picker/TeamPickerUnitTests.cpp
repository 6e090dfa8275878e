/*
 * Feeds single addresses to a TeamPickerWebController without opening its window and checks what
 * the controller keeps from them. Two helpers build addresses in the forms the controller reads:
 * an action with JSON data for new users and an event with a team id for the others. Each row of
 * the case table becomes a test object of its own, and a last test requests the texts of the error
 * page through the script interface.
 */
#include "Platform/Base/Test/UnitTest.h"
#include "UI/Commands/Cloud/Teams/Picker/TeamPickerWebController.h"

#include <QtCore/QUrl>

#include <deque>

namespace Ku {
namespace {

using Ks::HString;
using enum TeamWorkflow;

constexpr char teamId[] = "test-team";
constexpr char teamUrl[] = "https://test-team.staging.varn.local";

HString testTeamUrl(const HString& path) {
    return teamUrl + path;
}

HString actionUrl(const HString& action) {
    // The JSON is percent-encoded as a whole, so that its quotes and the address inside stay one
    // query value. The path is /g without a final slash, so the theme check, which looks for /g/,
    // leaves such addresses alone.
    const QString data = QStringLiteral(R"({"status":"ok","targeturl":"%1"})").arg(teamUrl);
    return testTeamUrl("/g?vt.action=" + action +
                       "&vt.action.data=" + QUrl::toPercentEncoding(data).toStdString());
}

HString eventUrl(const HString& event, const HString& hasTransfer) {
    // The team id is read from the query here, not from the host. hasTransfer is a text because
    // the controller compares it with "true".
    return testTeamUrl("/g?vt.event_id=" + event + "&vt.team_id=" + teamId +
                       "&vt.has_project_transfer=" + hasTransfer);
}

/// An address that the page opens, and the state of the controller that it leads to.
struct Case {
    const char* name;
    TeamWorkflow type;
    HString address;
    // The defaults mean that the address must leave no team behind, as for a sign-in page or a
    // close event.
    HString newTeamUrl = {}, newTeamId = {};
    bool hasProjectTransfer = false;
};

class AddressTest : public Ks::UnitTest {
public:
    // The base is initialized before wanted_, so the name is read before `wanted` is moved from.
    explicit AddressTest(Case wanted)
        : UnitTest("TeamOnboarding | Acceptance", HString("TeamOnboarding_") + wanted.name),
          wanted_(std::move(wanted)) {}

private:
    void run() override {
        TeamPickerWebController ui(wanted_.type, "TeamOnboarding_Default");
        // Nothing has called load, so webBrowser() is null: no theme can be injected, and close
        // has no window to reject.
        ui.urlChanged(Ks::ToIString(wanted_.address));
        Assert(ui.newTeamUrl() == wanted_.newTeamUrl, "ui.newTeamUrl() == \"" + wanted_.newTeamUrl + '"');
        Assert(ui.newTeamId() == wanted_.newTeamId, "ui.newTeamId() == \"" + wanted_.newTeamId + '"');
        Assert(ui.hasProjectTransfer() == wanted_.hasProjectTransfer,
               wanted_.hasProjectTransfer ? "ui.hasProjectTransfer()" : "!ui.hasProjectTransfer()");
    }

    const Case wanted_;
};

const auto addressTests = [] {
    // Old users get their team in newTeamId, so their newTeamUrl stays empty. In
    // OldUser_HandleJoinTeamUrl, join_team stores test-team and "false" leaves the transfer flag
    // off.
    const Case cases[] = {
        {"ThemeInjection_SkipsSigninUrl", newUserToTeam,
         "https://signin.varn.local/oauth2/authorize?redirect_uri=xxx"},
        {"ThemeInjection_SkipsIdpAuthUrl", newUserToTeam,
         "https://idp.auth.varn.local/authorize?client_id=xxx"},
        {"ThemeInjection_SkipsOAuthPath", newUserToTeam, testTeamUrl("/oauth/authorize?response_type=code")},
        {"ThemeInjection_SkipsAuthenticationPath", newUserToTeam,
         testTeamUrl("/Authentication/LogOn?ReturnUrl=xxx")},
        {"ThemeInjection_SkipsLogoutPath", newUserToTeam, testTeamUrl("/logout?post_logout_redirect=xxx")},
        {"ThemeInjection_SkipsNonMarosaPath", newUserToTeam, testTeamUrl("/projects/list?page=1")},
        {"ThemeInjection_SkipsEmptyUrl", newUserToTeam, ""},
        {"ThemeInjection_SkipsInvalidHost", newUserToTeam, "file:///local/path/to/file.html"},
        {"ThemeInjection_SkipsWhenThemePresent", newUserToTeam,
         testTeamUrl("/g/projects?theme=loomis-dark-gray")},
        {"NewUser_HandleAuthenticationUrl", newUserToTeam,
         testTeamUrl("/Authentication/LogOn?ReturnUrl=xxx")},
        {"NewUser_HandleCreateTeamUrl", newUserToTeam, actionUrl("createteam"), teamUrl},
        {"NewUser_HandleJoinTeamUrl", newUserToTeam, actionUrl("jointeam"), teamUrl},
        {"NewUser_NotHandleEmptyUrl", newUserToTeam, ""},
        {"NewUser_NotHandleInvalidUrl", newUserToTeam, "https://example.invalid/g?invalidteam"},
        {"OldUser_HandleCloseUrl", oldUserToTeam, testTeamUrl("/g?vt.event_id=close")},
        {"OldUser_HandleCreateTeamUrl", oldUserToTeam, eventUrl("create_team", "true"), "", teamId, true},
        {"OldUser_HandleJoinTeamUrl", oldUserToTeam, eventUrl("join_team", "false"), "", teamId},
        {"OldUser_HandleProjectTransferUrl", transferProject, eventUrl("project_transfer", "true"), "",
         teamId, true},
        {"OldUser_HandleRemindMeUrl", oldUserToTeam, testTeamUrl("/g?vt.event_id=remind_me")},
    };
    // Each test is constructed in place from its case and keeps its address for as long as the
    // deque lives.
    return std::deque<AddressTest>(std::begin(cases), std::end(cases));
}();

class TestTeamOnboarding_GetLocalizeStringsForErrorPage : public Ks::UnitTest {
public:
    TestTeamOnboarding_GetLocalizeStringsForErrorPage()
        : UnitTest("TeamOnboarding", "TeamOnboarding_GetLocalizeStringsForErrorPage") {}

private:
    void run() override {
        TeamPickerWebController ui(newUserToTeam, "TeamOnboarding_Default");
        HString answer;
        // The command name must match the one registered in the controller's constructor.
        Assert(ui.handle("getLocalizeStringsForErrorPage", {}, answer, nullptr),
               "ui.handle(commandId, jsonArgs, jsonRetVal, pjsonRetVal)");
        Assert(!answer.empty(), "!jsonRetVal.empty()");
    }
} errorPageTest;

}  // namespace
}  // namespace Ku
