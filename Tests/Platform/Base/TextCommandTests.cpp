/*
 * Checks the way of a typed line to a command: it is split into words, the words are divided into
 * flags and parameters, and the command runs only if they fit its usage text. Further tests cover
 * failures reported beside a command's own result, and words used as names of files to write. The
 * last one feeds random text to the parser and uses quoting as its inverse, so that it needs no
 * table of expected words.
 */
#include "Platform/Base/TextCommand.h"

#include "Platform/Base/CommandLine.h"
#include "Tests/Support/TestSupport.h"

#include <random>

namespace {

// Keeps only the text of each token, so that results can be compared with plain lists.
std::vector<std::wstring> words(const std::wstring& line) {
    std::vector<std::wstring> texts;
    for (const auto& token : Ks::parseLine(line))
        texts.push_back(token.text);
    return texts;
}

TEST(TextCommandLine, SplitsIntoWords) {
    // A backslash stands for itself unless a quote follows it inside a quoted part, which is why
    // the path keeps its backslashes. Quotes in the middle of a word do not split it: name="My
    // part".v3d stays one word. A quote that is never closed reaches to the end of the line.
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
    // Only /Force becomes a flag. A path with more slashes, /etc.d, a lone slash and a quoted word
    // stay parameters, which makes four. An index beyond them gives an empty text instead of an
    // error.
    const Ks::TextCommandParameters parameters(
        Ks::parseLine(L"/Force /home/me/part.v3d /etc.d / \"/quoted\""));
    EXPECT_TRUE(parameters.hasFlag("force"));
    ASSERT_EQ(parameters.parameters(), 4);
    EXPECT_EQ(parameters[0], L"/home/me/part.v3d");
    EXPECT_EQ(parameters[3], L"/quoted");
    EXPECT_EQ(parameters[9], L"");
}

TEST(TextCommandLine, RunsOnlyWithWordsThatTheCommandTakes) {
    int runs = 0;
    const auto count = [&](const Ks::TextCommandParameters&) {
        ++runs;
        return Ks::TextCommandResult();
    };
    // The usage is written either in the fourth text or at the start of the third, before the
    // description. Words in one pair of brackets can name a single parameter: with [driver
    // version], Usage.Card takes a, 1 and 2, and the 3 is one too many.
    const Ks::TextCommandFunction commands[] = {
        {"Usage", "Play", "", "Usage.Play <a name> on|off [time] | list", count},
        {"Usage", "Comment", "", "Usage.Comment <file> <text> [/again]", count},
        {"Usage", "Card", "", "Usage.Card [<name> <size> [driver version]] [/integrated]", count},
        {"Usage", "Free", "", "%s %s", count},
        {"Usage", "Zoom", "[/on| /off] Zooms by a <factor>, or as before.", "", count},
        {"Usage", "Rename", "<old name><new name> Renames it.", "", count},
        {"Usage", "Switch", "Switches it.", "<0|1> [/later]", count},
        {"Usage", "Set", "[name type::value ...] Sets them.", "", count},
        {"Usage", "Check", "<journal> [/<rules>] Checks it.", "", count}};
    // The second text is a part of the expected message. If it is empty, the command has to run.
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {
        {L"Usage.Play", L"Usage: Usage.Play <a name> on|off [time] | list"},
        {L"Usage.Play list", L""},
        {L"Usage.Play lamp on 5", L""},
        {L"Usage.Play lamp on 5 7", L"\"7\" is one word too many"},
        {L"usage.comment", L"Usage: Usage.Comment"},
        {L"Usage.Comment Lever /again", L"Usage: Usage.Comment"},
        {L"Usage.Comment a b", L""},
        {L"Usage.Comment a b /twice", L"no flag /twice"},
        {L"Usage.Card", L""},
        {L"Usage.Card a 1 2 /Integrated", L""},
        {L"Usage.Card a 1 2 3", L"\"3\" is one word too many"},
        {L"Usage.Free", L""},
        {L"Usage.Free a b c", L"\"c\" is one word too many"},
        {L"Usage.Zoom", L""},
        {L"Usage.Zoom 2 /on", L""},
        {L"Usage.Zoom 2 times", L"Usage: Usage.Zoom [/on| /off] <factor>"},
        {L"Usage.Rename My lamp", L""},
        {L"Usage.Rename My old lamp", L"\"lamp\" is one word too many"},
        {L"Usage.Switch", L""},
        {L"Usage.Switch 1 /later", L""},
        {L"Usage.Switch 1 0", L"Usage: Usage.Switch <0|1> [/later]"},
        {L"Usage.Set a int::1 b int::2", L""},
        {L"Usage.Check main /names,numbers", L""},
        {L"Usage.Rename \"My lamp", L"closing quote"}};
    for (const auto& [line, mistake] : cases) {
        runs = 0;
        const auto result = Ks::TextCommandMgr::get()->executeCommand(line);
        // Exactly one run is expected without a mistake and none with one, so a refused line must
        // not reach the function at all.
        EXPECT_EQ(runs, int(*mistake == 0)) << Ks::ToHString(line);
        EXPECT_THAT(Ks::ToHString(result.message), testing::HasSubstr(Ks::ToHString(mistake)));
    }
}

TEST(TextCommandLine, FailsWhenSomethingWentWrongBesideTheCommand) {
    const char* const automatedRun[] = {"veltra", "execute"};
    Ks::CommandLineMgr::get()->read(2, automatedRun);
    auto* const manager = Ks::TextCommandMgr::get();
    // Returns 0 and "Done." itself, so the code 1 and the message expected below can only come
    // from the call of fail().
    const Ks::TextCommandFunction asks("Usage", "Ask", "", "", [&](const Ks::TextCommandParameters&) {
        manager->fail(L"Nobody has answered.");
        return Ks::TextCommandResult(0, L"Done.");
    });
    // Passes on the inner message but not the inner code. This shows both that the message was
    // replaced and that the failure ended with the inner command.
    const Ks::TextCommandFunction goesOn("Usage", "GoOn", "", "", [&](const Ks::TextCommandParameters&) {
        return Ks::TextCommandResult(0, manager->executeCommand(L"Usage.Ask").message);
    });
    EXPECT_EQ(manager->executeCommand(L"Usage.Ask").code, 1);
    const auto outer = manager->executeCommand(L"Usage.GoOn");
    EXPECT_EQ(outer.code, 0)
        << "a command that runs another one decides itself whether a failure there counts";
    EXPECT_EQ(outer.message, L"Nobody has answered.");
}

TEST(TextCommandLine, NamesFilesFromTheCurrentFolder) {
    const auto folder = Tests::newFolder();
    // Relative names depend on the current folder, which belongs to the whole process, so it has
    // to be set before the words are turned into paths.
    std::filesystem::current_path(folder);
    const Ks::TextCommandParameters words(
        Ks::parseLine(L"part.v3d missing/part.v3d \"\" ./ . .. \"a\nDocument.Close\""));
    EXPECT_EQ(words.parameterAsTarget(0), folder / "part.v3d");
    // None of the other words names a file that could be written: a missing folder, an empty text,
    // three ways to name a folder, and a name with a line break.
    for (int i = 1; i < words.parameters(); ++i)
        EXPECT_THROW(words.parameterAsTarget(i), std::invalid_argument) << i;
}

/// Random lines never break the parser, and every quoted word is read correctly. VELTRA_FUZZ=N runs N times
/// as many rounds.
TEST(TextCommandLine, SurvivesAnyText) {
    const int rounds = 20000 * std::max(1, qEnvironmentVariableIntValue("VELTRA_FUZZ"));
    // Without the variable, the seed is fixed and each run tests the same lines. Longer runs draw
    // a new seed, and the trace shows it on failure so that the run can be repeated.
    const unsigned seed = rounds > 20000 ? std::random_device{}() : 1u;
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    // Quotes and backslashes are listed three times to be drawn more often, because their
    // combinations decide where a word ends.
    const std::wstring alphabet = L"\"\"\"\\\\\\ \t\n\r/.:=ab%1ü€\u00a0\u2028\U0001F529";
    const auto text = [&] {
        std::wstring result(random() % 12, L' ');
        // About one letter in fifty comes from the whole range below 0xD800, where the surrogates
        // begin.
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
        // Quoting the parsed words and parsing them again must give the same words, whatever the
        // random line was.
        ASSERT_EQ(words(quoted), parsed) << Ks::ToHString(line);

        const std::wstring word = text();
        ASSERT_EQ(words(Ks::Strings::quote(word)), std::vector{word});
    }
}

}  // namespace
