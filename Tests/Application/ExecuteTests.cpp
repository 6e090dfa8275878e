#include "Tests/Application/Veltra.h"

using testing::HasSubstr;
using testing::Not;

TEST(Execute, says_which_line_failed_and_why) {
    const auto outcome = Tests::execute({"-Commands.Start Missing", "Commands.Start NoSuchCommand"});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.output, HasSubstr("\"Missing\""));
    EXPECT_THAT(outcome.errors, HasSubstr("Commands.Start NoSuchCommand: There is no command"));
    EXPECT_THAT(outcome.errors, Not(HasSubstr("Missing")));
}

TEST(Execute, ends_well_when_only_lines_failed_that_may) {
    const auto outcome = Tests::execute({"-Commands.Start Missing"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}
