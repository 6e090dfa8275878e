#include "Platform/Base/TextCommand.h"

#include "Tests/Support/TestSupport.h"

#include <random>

namespace {

std::vector<std::wstring> words(const std::wstring& line) {
    std::vector<std::wstring> texts;
    for (const auto& token : Ks::parseLine(line))
        texts.push_back(token.text);
    return texts;
}

TEST(TextCommandLine, SplitsIntoWords) {
    const std::pair<const wchar_t*, std::vector<std::wstring>> cases[] = {
        {L"", {}},
        {L"  \t ", {}},
        {L"Document.Open  part.v3d", {L"Document.Open", L"part.v3d"}},
        {L"say \"two words\" \"\"", {L"say", L"two words", L""}},
        {L"say \"a \\\"quoted\\\" word\"", {L"say", L"a \"quoted\" word"}},
        {L"C:\\temp\\new \"C:\\temp\"", {L"C:\\temp\\new", L"C:\\temp"}},
        {L"name=\"My part\".v3d", {L"name=My part.v3d"}},
        {L"\"never closed", {L"never closed"}}};
    for (const auto& [line, expected] : cases)
        EXPECT_EQ(words(line), expected) << Ks::ToHString(line);
}

TEST(TextCommandLine, TellsFlagsFromPaths) {
    const Ks::TextCommandParameters parameters(
        Ks::parseLine(L"/Force /home/me/part.v3d /etc.d / \"/quoted\""));
    EXPECT_TRUE(parameters.hasFlag("force"));
    ASSERT_EQ(parameters.parameters(), 4);
    EXPECT_EQ(parameters[0], L"/home/me/part.v3d");
    EXPECT_EQ(parameters[3], L"/quoted");
    EXPECT_EQ(parameters[9], L"");
}

TEST(TextCommandLine, WithoutItsParametersACommandTellsItsUsageAndDoesNothing) {
    int runs = 0;
    const auto count = [&](const Ks::TextCommandParameters&) {
        ++runs;
        return Ks::TextCommandResult();
    };
    const Ks::TextCommandFunction play("Usage", "Play", "", "Usage.Play <a name> on|off [time] | list",
                                       count);
    const Ks::TextCommandFunction comment("Usage", "Comment", "", "Usage.Comment <file> <text> [/again]",
                                          count);
    const Ks::TextCommandFunction free("Usage", "Free", "", "%s %s", count);
    const std::pair<const wchar_t*, bool> cases[] = {
        {L"Usage.Play", false},       {L"Usage.Play list", true},
        {L"usage.comment", false},    {L"Usage.Comment Lever /again", false},
        {L"Usage.Comment a b", true}, {L"Usage.Free", true}};
    for (const auto& [line, isComplete] : cases) {
        runs = 0;
        const auto result = Ks::TextCommandMgr::get()->executeCommand(line);
        EXPECT_EQ(runs, int(isComplete)) << Ks::ToHString(line);
        EXPECT_EQ(result.message.starts_with(L"Usage: Usage."), !isComplete) << Ks::ToHString(line);
    }
}

/// Random lines never break the parser, and quoting brings any word through it. VELTRA_FUZZ=N looks N times
/// longer.
TEST(TextCommandLine, SurvivesAnyText) {
    const int rounds = 20000 * std::max(1, qEnvironmentVariableIntValue("VELTRA_FUZZ"));
    const unsigned seed = rounds > 20000 ? std::random_device{}() : 1u;
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const std::wstring alphabet = L"\"\"\"\\\\\\ \t\n\r/.:=ab%1ü€\u00a0\u2028\U0001F529";
    const auto text = [&] {
        std::wstring result(random() % 12, L' ');
        for (wchar_t& c : result)
            c = random() % 50 ? alphabet[random() % alphabet.size()] : wchar_t(random() % 0xD800);
        return result;
    };
    for (int round = 0; round < rounds; ++round) {
        const std::wstring line = text() + text();
        const auto parsed = words(line);
        std::wstring quoted;
        for (const auto& word : parsed)
            quoted += Ks::Strings::quote(word) + L" ";
        ASSERT_EQ(words(quoted), parsed) << Ks::ToHString(line);

        const std::wstring word = text();
        ASSERT_EQ(words(Ks::Strings::quote(word)), std::vector{word});
        ASSERT_EQ(Ks::Strings::unquote(Ks::Strings::quote(word)), word);
    }
}

}  // namespace
