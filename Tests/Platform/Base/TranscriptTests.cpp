/*
 * Records commands into script files and replays them, with a small command that notes each text
 * it is given. The tests compare these notes with what was written, and the status with the
 * expected file, line and reason. They cover both file formats, a full disk, a missing folder,
 * unreadable letters, a missing quote and scripts that run each other. The notes are shared by all
 * tests here, so they are cleared before each replay.
 */
#include "Platform/Base/Transcript.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/ScriptLine.h"
#include "Tests/Support/TestSupport.h"

namespace {

std::vector<std::wstring> heard;
// Notes its text before it returns, so a failing call is heard too. The word "fail" makes it
// return code 1 with the message "no".
const Ks::TextCommandFunction say("TranscriptTest", "Say", "<text> Notes what it is told", "",
                                  [](const auto& parameters) {
                                      heard.push_back(parameters[0]);
                                      return Ks::TextCommandResult(parameters[0] == L"fail" ? 1 : 0, L"no");
                                  });

class TranscriptFiles : public testing::TestWithParam<const char*> {};

TEST_P(TranscriptFiles, BringBackEveryText) {
    const auto file = Tests::newFolder() / (std::string("steps") + GetParam());
    auto* transcripts = Ks::TranscriptMgr::get();
    const auto earlier = Tests::newFolder() / "earlier.txt";
    ASSERT_TRUE(transcripts->startRecording(earlier).isOk());
    // Starting again without an end switches to the new file. What is written from here on must
    // not reach the earlier one.
    ASSERT_TRUE(transcripts->startRecording(file).isOk());
    const std::vector<std::wstring> texts = {L"plain", L"two\nlines \"quoted\" \\", L"Tür 'n' # // 100%"};
    for (const auto& text : texts)
        transcripts->write(L"TranscriptTest.Say " + Ks::Strings::quote(text));
    // The single quote in this remark would open a text if the line were read as a command.
    transcripts->write(L"// a \"remark");
    ASSERT_TRUE(transcripts->endRecording().isOk());

    EXPECT_EQ(Ks::FileUtil::readTextFile(earlier), "");
    heard.clear();
    Ks::Status status;
    transcripts->replay(file, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(heard, texts);
}
INSTANTIATE_TEST_SUITE_P(, TranscriptFiles, testing::Values(".txt", ".py"));

TEST(Transcripts, SayThatTheDiskWasFull) {
    auto* const transcripts = Ks::TranscriptMgr::get();
    // This Linux device can be opened, but writing to it fails as on a full disk. The error is
    // therefore expected at the end of the recording, and the next recording must not inherit it.
    ASSERT_TRUE(transcripts->startRecording("/dev/full").isOk());
    transcripts->write(L"TranscriptTest.Say lost");
    EXPECT_TRUE(transcripts->endRecording().isError());
    ASSERT_TRUE(transcripts->startRecording(Tests::newFolder() / "steps.txt").isOk());
    EXPECT_TRUE(transcripts->endRecording().isOk());
}

TEST(Transcripts, MakeNoFolderUnasked) {
    const auto folder = Tests::newFolder() / "missing";
    EXPECT_THAT(Ks::ToHString(Ks::TranscriptMgr::get()->startRecording(folder / "steps.txt").toString()),
                testing::HasSubstr(folder.string()));
    EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST(Transcripts, StopAtTheFirstFailureThatMayNotHappenAndNameIt) {
    const auto file = Tests::newFolder() / "steps.txt";
    Ks::FileUtil::writeFile(
        file, "# begin\n-TranscriptTest.Say fail\nTranscriptTest.Say fail\nTranscriptTest.Say two\n");
    heard.clear();
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(file, status);
    EXPECT_THAT(Ks::ToHString(status.toString()),
                testing::HasSubstr("steps.txt:3: no (TranscriptTest.Say fail)"));
    EXPECT_EQ(heard, (std::vector<std::wstring>{L"fail", L"fail"}));
}

TEST(Transcripts, RunNothingIfALineHasLettersThatCanNotBeRead) {
    const auto file = Tests::newFolder() / "steps.txt";
    // The byte f6 is ö in Latin-1. Followed by an n, it is not valid UTF-8.
    const char* const remark = "# Gr\xf6n\nTranscriptTest.Say one\n";
    Ks::FileUtil::writeFile(file, remark);
    heard.clear();
    Ks::Status status;
    EXPECT_TRUE(Ks::TranscriptMgr::get()->replay(file, status).isOk()) << "a remark may have any letters";
    EXPECT_EQ(heard.size(), 1u);
    heard.clear();
    Ks::FileUtil::writeFile(file, remark + std::string("TranscriptTest.Say \"two\n# Gr\xf6n\"\n"));
    Ks::TranscriptMgr::get()->replay(file, status);
    EXPECT_THAT(Ks::ToHString(status.toString()),
                testing::HasSubstr("steps.txt:4: This line is not in UTF-8"));
    EXPECT_TRUE(heard.empty());
}

TEST(Transcripts, FailAtOnceWhereAQuoteIsMissingHoweverLongTheyAre) {
    std::vector<std::wstring> lines(50000, L"TranscriptTest.Say \"my lamp\"");
    // Without this quote, each later line closes the open text with its first quote and opens
    // another with its second. The text is thus still open at the end of the list.
    lines[0].pop_back();
    std::size_t number = 0;
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(Ks::ScriptLine::take(lines, number).command, lines[0]);
    // Parsing everything again for each added line would take time that grows with the square of
    // their number.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
    EXPECT_EQ(number, 1u);
}

// Hands the status of the inner replay on as its own result, so that a failure travels out through
// all the scripts that led to it.
const Ks::TextCommandFunction runScript("TranscriptTest", "Run", "<file> Runs a script", "",
                                        [](const auto& parameters) {
                                            Ks::Status status;
                                            Ks::TranscriptMgr::get()->replay(Ks::toPath(parameters[0]),
                                                                             status);
                                            return Ks::TextCommandResult(status);
                                        });

TEST(Transcripts, EndWhenTheyRunThemselves) {
    const auto first = Tests::newFolder() / "first.txt", second = Tests::newFolder() / "second.txt";
    Ks::FileUtil::writeFile(first, "TranscriptTest.Say one\nTranscriptTest.Run " + second.string());
    Ks::FileUtil::writeFile(second, "TranscriptTest.Run " + first.string());
    // The second round shows that a failed script no longer counts as running. Otherwise it would
    // be refused at once, and "one" would not be heard.
    for (int i = 0; i < 2; ++i) {
        heard.clear();
        Ks::Status status;
        Ks::TranscriptMgr::get()->replay(first, status);
        EXPECT_THAT(Ks::ToHString(status.toString()), testing::HasSubstr("first.txt is running already"));
        EXPECT_EQ(heard, std::vector<std::wstring>{L"one"});
    }
}

}  // namespace
