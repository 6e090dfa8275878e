#include "Tests/Support/TestSupport.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Commands/AddIn/CommandsAddIn.h"

TEST(CommandsAddIn, can_be_built_again_after_it_was_shut_down) {
    const auto commands = [] { return Ku::CommandDefinitionMgr::get()->commandDefinitions().size(); };
    const auto before = commands();
    std::size_t first = 0;
    for (int round = 0; round < 2; ++round) {
        auto addIn = Ku::Commands::makeCommandsAddIn();
        addIn->onPostLoad();
        first = first ? first : commands();
        EXPECT_EQ(commands(), first);
        addIn->onUnload(false);
        addIn->onUnload(true);
        addIn.reset();
        EXPECT_EQ(commands(), before);
    }
}
