/*
 * Feeds broken content to the readers of JSON files, options and texts, and checks that each falls
 * back to something usable. The tests write the damaged files themselves, then compare the result
 * with what was logged, where the file and the line of the fault must appear. The object that
 * captures the log has to exist before the read whose message is expected.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/StringTable.h"
#include "Tests/Support/TestSupport.h"

namespace {

using testing::HasSubstr;

class DamageTestOptions : public Ks::OptionGroup {
public:
    DamageTestOptions() : OptionGroup("DamageTest") {}
    // The two names make up both the place in the file, Size within DamageTest, and the name in
    // messages, DamageTest.Size.
    Ks::Option<int> size{"Size", 7, this};
};

TEST(DamagedFiles, AreNamedWithTheirLine) {
    const std::pair<const char*, const char*> cases[] = {{"{\n\"a\": 1,\n\"b\" 2\n}", ":3: not valid JSON"},
                                                         {"{\"a\": 1", ":1: not valid JSON"},
                                                         {"", ":1: not valid JSON"},
                                                         {"{\"a\": 1e999}", ":1: a number is too large"},
                                                         {"[1, 2]", ":1: an object is expected"}};
    for (const auto& [content, message] : cases) {
        const auto file = Tests::newFolder() / "settings.json";
        ASSERT_TRUE(Ks::FileUtil::writeFile(file, content).isOk());
        const Tests::LoggedLines log;
        EXPECT_EQ(Ks::readJSONFile(file).size(), 0u) << content;
        EXPECT_THAT(log.lines(), HasSubstr(file.string() + message)) << content;
    }
}

TEST(DamagedFiles, ThatTheDiskCannotReadHaveNoContent) {
    // This file can be opened, but reading it fails.
    EXPECT_FALSE(Ks::FileUtil::readTextFile("/proc/self/mem"));
}

TEST(DamagedFiles, OptionsFallBackToTheirDefaultsAndTheFileIsKept) {
    auto* manager = Ks::OptionMgr::get();
    DamageTestOptions options;
    // 9 differs from the default, so the 7 expected below can't be a value that was merely left
    // alone.
    options.size(9);
    ASSERT_TRUE(manager->save().isOk());
    const auto file = manager->file();
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "{\"DamageTest\": {\n\"Size\": }}").isOk());
    const Tests::LoggedLines log;
    manager->load();
    EXPECT_THAT(log.lines(), HasSubstr(file.string() + ":2: "));
    EXPECT_EQ(options.size(), 7);
    EXPECT_TRUE(std::filesystem::exists(file.string() + ".damaged"));

    // This is valid JSON, so the option itself must reject the text that stands where a number
    // belongs.
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, R"({"DamageTest": {"Size": "big"}})").isOk());
    manager->load();
    EXPECT_THAT(log.lines(), HasSubstr("\"DamageTest.Size\" has a value of another type"));
    EXPECT_EQ(options.size(), 7);
}

TEST(DamagedFiles, TextsFallBackToEnglish) {
    const auto folder = Ks::PathInfo::coreAddInDirectory() / "Korvane" / "Texts" / "xx";
    ASSERT_TRUE(Ks::FileUtil::writeFile(folder / "Damaged.json", "{\n\"Save\": \"Sichern\"").isOk());
    const Tests::LoggedLines log;
    const auto language = Ks::StringTable::language();
    Ks::StringTable::language("xx");
    EXPECT_EQ(Ks::StringTable::getLocalizedString("Damaged", "Save", "Save"), L"Save");
    EXPECT_THAT(log.lines(), HasSubstr("Damaged.json:2: "));
    // The language is shared by the whole process, so later tests would otherwise run with "xx".
    Ks::StringTable::language(language);
    std::filesystem::remove_all(folder);
}

}  // namespace
