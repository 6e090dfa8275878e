#include "Platform/Base/Files.h"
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

TEST(Execute, counts_what_python_scripts_print_and_raise) {
    const auto folder = Tests::newFolder();
    Ks::FileUtil::writeFile(folder / "raises.py", "print('so far')\nraise ValueError('no further')");
    const QString run = "KuCommands.RunScriptCmd " + QString::fromStdString(folder);
    const auto failed = Tests::execute({run + "/raises.py", run + "/missing.py"});
    EXPECT_EQ(failed.status, 1);
    EXPECT_THAT(failed.output, HasSubstr("so far\n"));
    EXPECT_THAT(failed.errors, HasSubstr("ValueError: no further"));
    EXPECT_THAT(failed.errors, HasSubstr("missing.py can't be read"));
}

TEST(Execute, lists_what_there_is_quietly_and_keeps_its_data_private) {
    const auto data = Tests::newFolder();
    const auto outcome = Tests::execute({"TextCommands.List store", "Commands.List"}, data);
    EXPECT_EQ(outcome.errors, "");
    EXPECT_THAT(outcome.output, HasSubstr("Store.Tree\tLists hubs"));
    EXPECT_THAT(outcome.output, Not(HasSubstr("Test.Answer")));
    EXPECT_THAT(outcome.output, HasSubstr("\nPreferencesCommand\tPreferences\n"));
    using std::filesystem::perms;
    for (const auto& path : {data, data / "cloud", data / "data/service/service.db"})
        EXPECT_EQ(status(path).permissions() & (perms::group_all | perms::others_all), perms::none) << path;
}

TEST(Execute, shows_only_the_canvas_on_demand_and_keeps_the_usual_layout) {
    const auto data = Tests::newFolder();
    const QStringList lines{"KuCommands.NewDocumentCmd", "KuCommands.ShowVeltraHomeCmd"};
    const auto layout = data / "options/KULastDisplayedLayout.xml";
    Tests::execute(lines, data, {"-canvasOnly"});
    EXPECT_FALSE(exists(layout));
    Tests::execute(lines, data);
    EXPECT_TRUE(exists(layout));
}

TEST(Execute, passes_the_tests_that_are_built_into_the_program) {
    const auto outcome =
        Tests::execute({"Test.Run", "Test.Run \"CDE | Acceptance.CDE_team_switcher_load_page\""});
    EXPECT_EQ(outcome.status, 0) << outcome.output;
    EXPECT_THAT(outcome.output, HasSubstr("passed  VeltraGuide."));
}

TEST(CommandLine, is_judged_before_any_data_is_touched) {
    const std::tuple<QStringList, int, const char*> cases[] = {
        {{"--help"}, 0, "-canvasOnly"},
        {{"-canvasOnly", "-platform", "offscreen", "-style=fusion", "-help"}, 0, "Usage:"},
        {{"-dta", "folder", "execute", "Store.Tree"}, 2, "Unknown option -dta."},
        {{"data", "folder", "execute", "Store.Tree"}, 2, "Unknown word data."},
        {{"--data=folder", "execute"}, 2, "Unknown option --data=folder."},
        {{"-data", "execute", "Store.Tree"}, 2, "-data needs a value"},
        {{"execute", "-data", "folder"}, 2, "-data has to stand before execute"},
    };
    for (const auto& [arguments, status, text] : cases) {
        const auto home = Tests::newFolder();
        QProcess program;
        program.setEnvironment({"HOME=" + QString::fromStdString(home)});
        program.start(QCoreApplication::applicationDirPath() + "/veltra", arguments);
        ASSERT_TRUE(program.waitForFinished(60000)) << text;
        EXPECT_EQ(program.exitCode(), status) << text;
        const QByteArray said = status ? program.readAllStandardError() : program.readAllStandardOutput();
        EXPECT_THAT(said.toStdString(), HasSubstr(text));
        EXPECT_TRUE(is_empty(home)) << text;
    }
}
