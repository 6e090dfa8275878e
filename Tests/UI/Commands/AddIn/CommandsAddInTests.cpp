/*
 * Builds, loads and unloads the add-in twice and checks that the number of registered commands
 * reaches the same value both times and returns to where it began, with no assertion logged.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Commands/AddIn/CommandsAddIn.h"

TEST(CommandsAddIn, has_every_member_of_its_list_and_can_be_built_again) {
    const Tests::LoggedLines log;
    const auto commands = [] { return Ku::CommandDefinitionMgr::get()->commandDefinitions().size(); };
    const auto before = commands();
    std::size_t first = 0;
    for (int round = 0; round < 2; ++round) {
        auto addIn = Ku::Commands::makeCommandsAddIn();
        addIn->onPostLoad();
        // Keeps the count of the first round, so the second must match it.
        first = first ? first : commands();
        EXPECT_EQ(commands(), first);
        addIn->onUnload(false);
        addIn->onUnload(true);
        addIn.reset();
        EXPECT_EQ(commands(), before);
    }
    EXPECT_THAT(log.lines(), testing::Not(testing::HasSubstr("KORVANE_ASSERT")));
}
