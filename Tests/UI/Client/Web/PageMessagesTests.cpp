/*
 * Checks that a table of named handlers turns their results into answer text, and that a message
 * without a handler or a result leaves the answer alone.
 */
#include "UI/Client/Web/PageMessages.h"

#include "Tests/Support/TestSupport.h"

TEST(PageMessages, AnswersByName) {
    auto table = std::make_unique<Ku::PageMessages>();
    table->on("nothing", [] {});
    table->on("echo", [](const Ks::JSONNode& arguments) { return arguments; });
    table->on("text", [](const Ks::JSONNode& arguments) { return Ku::PageMessages::textOf(arguments); });
    table->on("maybe",
              [](const Ks::JSONNode& mine) { return mine.asBool() ? std::optional(7) : std::nullopt; });
    table->on("replaced", [] { return false; });
    table->on("replaced", [] { return true; });
    // The handler destroys the table that is calling it and then reads its own capture, so handle
    // must keep the handler alive until it returns. From 100 characters, substr(97) leaves xxx.
    // This case comes last because table is empty afterwards.
    table->on("close", [&table, farewell = Ks::HString(100, 'x')] {
        table.reset();
        return farewell.substr(97);
    });

    const struct {
        const char *message, *arguments, *answer;
    } cases[] = {{"nothing", "{}", ""},
                 {"echo", R"({"b": 1, "a": "2"})", R"({"b":1,"a":"2"})"},
                 {"echo", "urn:plain", R"("urn:plain")"},
                 {"text", "urn:plain", "urn:plain"},
                 {"maybe", "true", "7"},
                 {"maybe", "false", nullptr},
                 {"Echo", "{}", nullptr},
                 {"replaced", "", "true"},
                 {"close", "", "xxx"}};
    for (const auto& [message, arguments, expected] : cases) {
        Ks::HString answer = "untouched";
        EXPECT_EQ(table->handle(message, arguments, answer, nullptr), expected != nullptr) << message;
        EXPECT_EQ(answer, expected ? expected : "untouched") << message;
    }
}
