/*
 * Runs validations through text commands, as a user would: one command records a result and
 * compares it with the accepted one, another accepts the latest result. The fixture defines a
 * validation whose recorded XML is a member that tests change between runs, so each difference can
 * be provoked and its message checked. Other tests cover where the files are stored, names made
 * from arbitrary keys, and the schema for the description of an add-in.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Test/Validation.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/XmlSchema.h"
#include "Tests/Support/TestSupport.h"

using namespace Ks;
using testing::HasSubstr;
using Tests::run;

namespace fs = std::filesystem;

namespace {

/// Has a validation that records `state`, or nothing if it is empty.
class Validations : public testing::Test {
protected:
    struct Recorder : Ks::Test::TestValidator {
        Recorder(const HString& name, const HString& state)
            : TestValidator("State", name, ".xml"), state(state) {}
        // Leaves the file unwritten for an empty state, which the validation has to notice by
        // itself.
        void onGenerateResult(const Ks::Test::TestContext&, const fs::path& result, Status& status) override {
            if (!state.empty())
                status += FileUtil::writeFile(result, state);
        }
        const HString state;
    };

    static HString message(const IString& line) {
        return ToHString(TextCommandMgr::get()->executeCommand(line).message);
    }

    // The validation reads this member anew in each run through the captured this, so assigning to
    // it changes what the next command records.
    HString state = R"(<Box name="A" size="1"><Lid/>open</Box>)";
    const Ks::Test::Validation::ValidationDef definition{
        "State",
        "Tests",
        "Records a box.",
        [this](const TextCommandParameters& parameters, Status& status) {
            Recorder(ToHString(parameters[0]), state).validate(status);
        },
        {{"Deep", "Looks inside."}},
        {Ks::Test::Validation::nameParameter()}};
};

TEST_F(Validations, NameEachDifferenceFromTheAcceptedResult) {
    EXPECT_THAT(run(L"Test.Validations"), HasSubstr("State\tTests\tRecords a box.\n"));
    EXPECT_THAT(run(L"Test.Validations state"), HasSubstr("/Deep\tLooks inside."));
    EXPECT_THAT(message(L"Test.Validate State one /Shallow"), HasSubstr("no flag /Shallow"));
    // The first run has nothing accepted yet and fails, but its result is kept. The next command
    // can therefore accept it as the basis of all comparisons below.
    EXPECT_THAT(message(L"Test.Validate State one"), HasSubstr("to compare with"));
    run(L"Test.AcceptResult");
    run(L"Test.Validate State one /Deep");
    // The refused command also discards the result of the run before it, so that the following
    // command cannot accept a result that belongs to an earlier line.
    EXPECT_THAT(message(L"Test.Validate State one /Shallow"), HasSubstr("no flag /Shallow"));
    EXPECT_THAT(message(L"Test.AcceptResult"), HasSubstr("no result")) << "a refused validation has none";

    // Each box is compared with the same accepted one, and an empty message means that they are
    // equal. The order of attributes does not count. The unchanged box comes again just before the
    // end, so that its file would pass if the last run compared it by mistake.
    const std::pair<const char*, const char*> changes[] = {
        {R"(<Box size="1" name="A"><Lid/>open</Box>)", ""},
        {R"(<Box name="A" size="2"><Lid/>open</Box>)", R"(Box.size of "A" is "2", it was "1".)"},
        {R"(<Box name="A"><Lid/>open</Box>)", R"(Box.size of "A" is missing, it was "1".)"},
        {R"(<Box name="A" size="1"><Lid hinge=""/>open</Box>)", R"(Lid.hinge is new: "".)"},
        {R"(<Box name="A" size="1"><Lid/>shut</Box>)", R"(Box of "A" is "shut", it was "open".)"},
        {R"(<Box name="A" size="1"><Cap/>open</Box>)", "<Cap> stands in place of <Lid>."},
        {R"(<Box name="A" size="1"><Pin n="7"/><Lid/>open</Box>)",
         "The number of elements in Box of \"A\" is 2, it was 1.\n  new: <Pin n=\"7\">"},
        {R"(<Box name="A" size="1"><Lid/>open</Box>)", ""},
        // Nothing is recorded. The file of the previous run is still there and must not be compared.
        {"", "State has recorded nothing."},
    };
    for (const auto& [changed, difference] : changes) {
        state = changed;
        EXPECT_EQ(message(L"Test.Validate State one"), difference);
    }
    EXPECT_THAT(message(L"Test.AcceptResult"), HasSubstr("no result"));
}

TEST_F(Validations, KeepTheirFilesBesideTheScriptWhateverTheyAreCalled) {
    const fs::path folder = Tests::newFolder(), script = folder / "case/steps.txt";
    fs::create_directory(script.parent_path());
    // Four names that could lead out of the folder or name no file: a path upwards, an absolute
    // path, the parent folder and no name at all.
    FileUtil::writeFile(script,
                        "Test.Validate State ../../../out\nTest.Validate State \"/out\"\n"
                        "Test.Validate State ..\nTest.Validate State");
    Status status;
    // While this is on, results are accepted as they are recorded, so the first replay succeeds
    // with nothing to compare with.
    run(L"Test.AcceptResult /on");
    EXPECT_TRUE(TranscriptMgr::get()->replay(script, status).isOk());
    run(L"Test.AcceptResult /off");
    std::map<HString, int> files;
    // Counts the files in each folder. A folder adds 0 to its parent, which can create an entry
    // without files, and these are erased afterwards.
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        files[entry.path().parent_path().lexically_relative(folder)] += entry.is_regular_file();
    std::erase_if(files, [](const auto& each) { return each.second == 0; });
    // Four files each for baselines and results show that the four names stay distinct. The
    // remaining file is the script itself.
    EXPECT_EQ(files, (std::map<HString, int>{
                         {"case", 1}, {"case/Baselines/steps.txt", 4}, {"case/Results/steps.txt", 4}}));

    // Accepting is off now, so this replay really compares. It passes with the same box and fails
    // once the box has changed.
    EXPECT_TRUE(TranscriptMgr::get()->replay(script, status).isOk());
    state = "<Box/>";
    EXPECT_TRUE(TranscriptMgr::get()->replay(script, status).isError());
}

TEST_F(Validations, MakeReadableNamesOfAnyKey) {
    for (const char* key : {"plain-1.x", "two words", "1st", "", "a:b", "<ä>", "µ"}) {
        const HString name = Ks::Test::TestValidator::xmlName(key);
        Status status;
        EXPECT_TRUE(XMLDocument().parse("<" + name + "/>", status)) << name;
        // Only the first key is expected to stay as it is. The others have to be altered, even the
        // empty one, and still give an element that can be parsed.
        EXPECT_EQ(name == key, key == HString("plain-1.x")) << name;
    }
}

TEST(AddInSchema, RefusesWhatItDoesNotKnow) {
    const fs::path file = Tests::newFolder() / "Module.xml";
    // The refused texts each break one rule: an unknown element, a version that is no number, and
    // an element that is never closed.
    const std::pair<const char*, bool> cases[] = {
        {"<AddIn><Name>A</Name><Version>1.2</Version></AddIn>", true},
        {"<AddIn><Name>A</Name><Version>1.2</Version><Colour/></AddIn>", false},
        {"<AddIn><Name>A</Name><Version>new</Version></AddIn>", false},
        {"<AddIn>", false},
    };
    for (const auto& [text, conforms] : cases) {
        FileUtil::writeFile(file, text);
        EXPECT_EQ(XMLUtility::schemaValidator(file, Tests::sourceFolder() / "Platform/Base/AddinSchema.xsd"),
                  conforms)
            << text;
    }
    EXPECT_FALSE(XMLUtility::schemaValidator(file, file.parent_path() / "missing.xsd"));
}

}  // namespace
