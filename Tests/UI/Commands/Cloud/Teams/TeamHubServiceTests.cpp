/*
 * Feeds hub lists to TeamHubService::read in both link forms, a single object and an array, and
 * checks the entries that come out.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Commands/Cloud/Teams/TeamHubService.h"

using Ku::TeamHubService;

TEST(TeamHubService, ReadsInvitationsInBothForms) {
    const std::string hub = R"({"id":"h","name":"Team",
        "owner":{"emailAddress":"o@b"},"links":{"link":)";
    const auto document = [&](const std::string& link) {
        return R"({"success":{"body":{"objects":[)" + hub + link + "}}]}}}";
    };
    const auto plain = TeamHubService::read(document(R"({"href":"plain"})"), false);
    ASSERT_TRUE(plain && plain->size() == 1);
    EXPECT_EQ(plain->front(), (TeamHubService::HubEntry{"Team", "plain", "h", "o@b"}));
    // The "self" link stands second, so a reader that simply took the first link would return
    // "other" and fail here.
    const auto gateway = TeamHubService::read(
        document(R"([{"rel":"alternate","href":"other"},{"rel":"self","href":"self"}])"), true);
    EXPECT_EQ(gateway->front().detailsUrl, "self");
    EXPECT_FALSE(TeamHubService::read("<html>", false))
        << "an invalid answer must not count as an empty list";
}
