#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Cloud/Session/HubsData.h"

namespace Ku {

using Session = CloudSessionManager;

/// Gives access to the private functions that read the service's answers about hubs.
class HubStatusTest : public testing::Test {
protected:
    static Session::HubStatus read(const std::string& json, int code = 200) {
        return Session::get()->getHubStatusFromJson(json, code);
    }
    static std::string hubs(const std::string& objects, const std::string& count = "1") {
        return R"({"success":{"body":{"count":)" + count + R"(,"objects":[)" + objects + "]}}}";
    }
    static int count(const std::string& json) { return Session::countFromJson(json); }
};

TEST_F(HubStatusTest, EachAnswerOfTheServiceHasItsStatus) {
    const std::string active = R"({"edition":"personal","status":"Active"})";
    const struct {
        std::string json;
        int code;
        Session::HubStatus expected;
    } cases[] = {
        {hubs(active, "\"2\""), 200, Session::eReady},
        {hubs(R"({"edition":"personal","status":"setup"})"), 200, Session::eConfigurationInProgress},
        {hubs(R"({"edition":"personal","status":"Failed"})"), 200, Session::eConfigurationFailed},
        {hubs(R"({"edition":"personal","status":"odd"})"), 200, Session::eUnexpectedJson},
        {hubs(R"({"edition":"business","status":"Inactive"})"), 200, Session::eUnexpectedJson},
        {hubs(R"({"edition":"business","status":"Setup"})"), 200, Session::eConfigurationInProgress},
        {hubs("", "0"), 200, Session::eUnexpectedJson},
        {R"({"Success":{"Body":{"Count":0}}})", 200, Session::eUnexpectedJson},
        {"<html>Sign in to this network</html>", 200, Session::eConfigurationPending},
        {R"({"errors":{"error":{"id":"MESSAGE_NOT_AUTHORISED"}}})", 200, Session::eTryToLoginAgain},
        {R"({"errors":{"error":{"id":"BUSY"}}})", 200, Session::eConfigurationInProgress},
        {"", 200, Session::eEmptyStringResponse},
        {"", 28, Session::eProgressProblem},
        {"", 42, Session::eProgressProblem},
        {hubs(active), 503, Session::eServersDown},
        {hubs(active), 403, Session::eSkipCheckAndUseChache},
    };
    for (const auto& each : cases)
        EXPECT_EQ(read(each.json, each.code), each.expected) << each.code << " " << each.json;
    EXPECT_EQ(Session::toString(Session::eServersDown), "eServersDown");
    EXPECT_EQ(count(hubs("", "\"12x\"")), 0);
}

TEST_F(HubStatusTest, ThePersonalHubGoesBeforeTheFirstActiveTeam) {
    const std::string team = R"({"hubId":"t","edition":"business","status":"Active","creationTime":"300"})";
    const std::string idle = R"({"hubId":"i","edition":"business","status":"active","creationTime":"soon"})";
    const std::string personal =
        R"({"hubId":"p","edition":"personal","creationTime":"100","phrOutcome":"READ_ONLY"})";
    EXPECT_EQ(HubsData(hubs(idle + "," + team)).primaryHub()->hubId, "t");
    EXPECT_EQ(HubsData(hubs(idle)).primaryHub(), nullptr);
    const HubsData all(hubs(team + "," + idle + "," + personal));
    EXPECT_EQ(all.primaryHub()->hubId, "p");
    EXPECT_TRUE(all.personalHub()->isReadOnly());
    EXPECT_TRUE(HubsData("{").items().empty());
}

TEST(CreatedSite, IsReadFromAllFormsOfTheAnswer) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"success":{"body":{"@type":"hub","siteUrl":"x","links":{"link":{"href":"hub"}}}}})", "hub"},
        {R"({"success":{"body":{"@type":"hub","siteUrl":"x"}}})", ""},
        {R"({"success":{"body":{"siteUrl":"site"}}})", "site"},
        {R"({"success":{"body":{"siteUrl":7,"objects":[{"siteUrl":"first"}]}}})", "first"},
        {"nonsense", ""},
    };
    for (const auto& [json, url] : cases)
        EXPECT_EQ(Session::getSiteUrlFromCreateJson(json), url) << json;
}

}  // namespace Ku
