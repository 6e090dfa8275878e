#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Accounts.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/Cloud/Teams/TeamPicker.h"

namespace {

class TeamPage : public testing::Test, protected Tests::SignedIn {
protected:
    /// Runs a script in the page as soon as it shows its contents, until it has gone on.
    static std::string choose(const char* script) {
        Ku::TeamPicker picker;
        picker.show();
        Tests::waitUntil([&] { return picker.browser()->loaded(); });
        picker.browser()->injectScript(
            Ks::ToIString(std::string("(() => { const timer = setInterval(() => { if "
                                      "(document.querySelector('main').hidden) return;"
                                      "clearInterval(timer); ") +
                          script + " }, 20); })();"));
        Tests::waitUntil([&] { return !picker.isVisible(); }, 30000);
        return picker.newTeamUrl();
    }
};

TEST_F(TeamPage, MakesATeamWithAProjectToBeginIn) {
    const auto url = choose(
        "const form = document.querySelector('form'); form.elements.name.value = 'Müller & Söhne';"
        "form.requestSubmit();");
    const auto hubs = Ks::LocalService::get()->hubs();
    const auto made =
        std::find_if(hubs.begin(), hubs.end(), [&](const auto& hub) { return hub.url() == url; });
    ASSERT_NE(made, hubs.end()) << url;
    EXPECT_EQ(made->name, "Müller & Söhne");
    EXPECT_EQ(Ks::LocalService::get()->projects(made->id).size(), 1u);
}

TEST_F(TeamPage, JoinsATeamThatHasInvitedTheUser) {
    const auto before = Ks::LocalService::get()->hubs().size();
    Tests::run(L"Store.Colleague invite");
    EXPECT_EQ(choose("document.querySelector('li button').click();"), "https://berg-design.varn.local");
    EXPECT_EQ(Ks::LocalService::get()->hubs().size(), before + 1);
    EXPECT_TRUE(Ks::LocalService::get()->invitations().empty());
}

TEST_F(TeamPage, TakesOnlyTeamsOfTheUser) {
    EXPECT_EQ(choose("location.search = '?vt.action=createteam&vt.action.data=' + "
                     "encodeURIComponent('{\"targeturl\":\"https://elsewhere.varn.local\"}');"),
              "");
    EXPECT_EQ(choose("document.getElementById('signOut').click();"), "");
}

}  // namespace
