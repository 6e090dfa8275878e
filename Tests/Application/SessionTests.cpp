#include "Tests/Application/Veltra.h"

TEST(SessionJourney, StartsByItselfAndWorksOfflineOnRequest) {
    const auto data = Tests::newFolder();
    const QStringList lines{"KuCommands.WorkOffline 1", "KuCommands.WorkOffline 0", "Store.Check"};
    const auto first = Tests::execute(lines, data);
    EXPECT_EQ(first.status, 0) << first.errors;
    const auto later = Tests::execute(lines, data);
    EXPECT_EQ(later.status, 0) << later.errors;
}

TEST(SessionJourney, LeavesFromWithinADesign) {
    // The guide's panel is still waiting for an answer when the program exits.
    const auto outcome = Tests::execute({"KuCommands.NewDocumentCmd", "Store.Answers slow 3000 guide",
                                         "Commands.Start GuideOpenCommand", "KuCommands.ExitApplicationCmd"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}

TEST(SessionJourney, LeavingWaitsForNoSlowService) {
    // After an invitation the program requests the list of hubs, which takes ten minutes here.
    const auto outcome = Tests::execute({"Store.Answers slow 600000 hubs", "Store.Colleague invite"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}
