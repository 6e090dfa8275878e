/*
 * Checks that the avatars for an inactive tab show a single user as a person and put several users
 * into one picture.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Support/UserAvatarGenerator.h"

using Ks::CloudBrowser::User;
using Ku::UserAvatarGenerator;

TEST(UserAvatars, OnInactiveTabsTellOnePersonFromSeveral) {
    const auto robin = std::make_shared<User>(Ks::Store::User{"robin", "Robin", "Berg"});
    const auto kim = std::make_shared<User>(Ks::Store::User{"kim", "Kim", "Falk"});
    const UserAvatarGenerator::Person reserving{robin, Ks::CollaboratorState::reserved},
        watching{kim, Ks::CollaboratorState::inUse};
    UserAvatarGenerator generator;
    // Made before the switch to inactiveTab, as the measure for a single user.
    const auto active = generator.generateAvatars({reserving});
    generator.setGenerator(Ku::GeneratorType::inactiveTab);
    const auto one = generator.generateAvatars({reserving}),
               two = generator.generateAvatars({reserving, watching});
    ASSERT_EQ(one.size(), 1u);
    // Two users share one avatar, and it must differ from that of the first user alone.
    ASSERT_EQ(two.size(), 1u);
    EXPECT_EQ(one.front(), active.front()) << "a single user must be shown as a person, not as a number";
    EXPECT_NE(two.front(), one.front());
}
