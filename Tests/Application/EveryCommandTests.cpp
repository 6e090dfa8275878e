#include "Platform/Base/AddIn.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/TextCommand.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QDir>

#include <climits>
#include <csignal>

using testing::HasSubstr;
using testing::Not;

// Pages, links and scripts can run any command at any moment, even when it doesn't apply. A command may
// refuse, but it must not crash, hang or fail an assertion. Dialogs assert that no button is beyond their
// edge, so the tests use a small screen.

namespace {

/// Commands that run alone, since they end the program or start it anew, sign in or out, go offline, wait,
/// run tests or start another program. The argument 1 makes those that wait for a page give up after a
/// second, since no page is open.
const char* const alone[] = {
    "Commands.Start AutoLoginCommand",
    "Commands.Start ClearUserCacheCommand",
    "Commands.Start CloseAllDocumentsAndLogoutCommand",
    "Commands.Start CloudLogoutCommand",
    "Commands.Start ExitApplicationCommand",
    "Commands.Start KTestExcCommand",
    "Commands.Start KTestExcMetaCommand",
    "Commands.Start LoquoLogoutCommand",
    "Commands.Start MockLoginCommand",
    "Commands.Start OpenWebBrowserCommand",
    "Commands.Start PerfFeedbackRecorderCmd",
    "Commands.Start RunTestsCommand",
    "Commands.Start ServiceUtilityCommand",
    "Commands.Start UpdateNowCommand",
    "Commands.Start WorkOfflineCommand",
    "Application.CloseAfterStartup",
    "CDE.waitDataLoadFinish",
    "Dashboard.DisConnectNetwork",
    "Dashboard.RunUnitTests",
    "Dashboard.SampleTest",
    "Dashboard.SimulateOfflineMode",
    "Dashboard.WaitForUnitTests",
    "Diagnostics.RunTests",
    "HubWait.Wait",
    "KuCommands.AutoLoginCmd",
    "KuCommands.CloudLogoutCmd",
    "KuCommands.ExitApplicationCmd",
    "KuCommands.LoquoLogoutCmd",
    "KuCommands.MockLoginCmd",
    "KuCommands.OpenWebBrowserCmd",
    "KuCommands.WorkOffline",
    "MockAuth.WaitForLogout",
    "MockLogin.Logout",
    "MockLogin.UserSignIn",
    "MockLogin.WaitForGetOnline",
    "MockLogin.WaitForLogout",
    "PerformanceFeedback.start",
    "Service.Cable",
    "Sleeper.Sleep",
    "Test.Run",
    "Transcripting.Wait",
    "Transcripting.WaitDataPanel 1",
    "Transcripting.WaitLogin",
    "Transcripting.WaitWithEvents",
    "VeltraGuide.WaitVeltraGuide 1",
};

/// Loads the add-in, so that this process can list all commands. To start the program for that takes long.
void loadCommands() {
    EXPECT_TRUE(Ks::AddInMgr::get()->loadAddIns(Ks::PathInfo::coreAddInDirectory()).isOk());
}

/// Returns every `count`th line, so that several tests can share the lines and run in parallel.
QStringList share(const QStringList& lines, int number, int count) {
    QStringList own;
    for (qsizetype i = number; i < lines.size(); i += count)
        own << lines[i];
    return own;
}

class EveryCommand : public testing::Test {
protected:
    EveryCommand() {
        // Without a PATH, commands can't start other programs.
        qputenv("PATH", "");
        qputenv("HOME", QByteArray::fromStdString(Tests::newFolder()));
        useScreen(1);
    }

    /// Simulates the smallest supported screen, at this scale.
    static void useScreen(int scale) {
        const auto file = Tests::newFolder() / "screen.json";
        const Ks::JSONNode screens;
        screens["screens"].makeEmptyArray();
        const Ks::JSONNode screen;
        screen["name"] = "small";
        screen["width"] = 800 * scale;
        screen["height"] = 640 * scale;
        screens["screens"].push_back(screen);
        Ks::FileUtil::writeFile(file, screens.stringify());
        qputenv("QT_QPA_PLATFORM", "offscreen:configfile=" + QByteArray::fromStdString(file));
        qputenv("QT_SCALE_FACTOR", QByteArray::number(scale));
    }

    /// All text commands and commands except those that run alone.
    static QStringList allLines() {
        loadCommands();
        const QString listed =
            QString::fromStdString(Tests::run(L"TextCommands.List") + "\n" + Tests::run(L"Commands.List"));
        QStringList lines;
        for (const QString& row : listed.split('\n', Qt::SkipEmptyParts)) {
            const QString name = row.section('\t', 0, 0);
            lines << (name.contains('.') ? name : "Commands.Start " + name);
        }
        EXPECT_GT(lines.size(), 600);
        for (const char* const each : alone)
            EXPECT_EQ(lines.removeAll(QString(each).remove(" 1")), 1) << each;
        return lines;
    }

    /// Ends other instances of the program that a command has started with this data folder.
    static void endSuccessors(const std::filesystem::path& data) {
        for (const QString& process : QDir("/proc").entryList(QDir::Dirs)) {
            QFile line("/proc/" + process + "/cmdline");
            if (process.toInt() > 0 && line.open(QFile::ReadOnly) &&
                line.readAll().contains(data.string().c_str()))
                ::kill(process.toInt(), SIGKILL);
        }
    }

    /// Runs the lines, each after `before`, and checks the log for failures.
    static void survives(const QStringList& lines, const QStringList& first, const QString& before) {
        const auto data = Tests::newFolder();
        QStringList all = first;
        for (const QString& line : lines)
            all << before << "-" + line;
        const auto outcome = Tests::execute(all, data, {}, 240000);
        endSuccessors(data);

        QString running;
        for (const QFileInfo& log : QDir(Ks::toQString((data / "logs").string())).entryInfoList({"*.log"})) {
            const QString text =
                Ks::toQString(Ks::FileUtil::readTextFile(log.filePath().toStdString()).value_or(""));
            for (const QString& row : text.split('\n')) {
                if (const auto at = row.indexOf(" info: > "); at > 0)
                    running = row.mid(at + 9);
                EXPECT_FALSE(row.contains(" error: KORVANE_ASSERT: "))
                    << (running + "\n" + row).toStdString();
                // A question without an answer fails the command, and the script's output must say so.
                if (const auto at = row.indexOf("Nobody has answered "); at > 0)
                    EXPECT_THAT(outcome.output, HasSubstr(row.mid(at).trimmed().toStdString()))
                        << running.toStdString();
            }
        }
        SCOPED_TRACE("The last line was: " + running.toStdString());
        EXPECT_TRUE("-" + running == all.last());
        EXPECT_NE(outcome.status, -1);
        EXPECT_THAT(outcome.errors, Not(HasSubstr("Sanitizer")));
    }
};

constexpr int shares = 5;
class EveryCommandInTurn : public EveryCommand, public testing::WithParamInterface<int> {
protected:
    void surviveIn(const QStringList& first, const QString& before) {
        survives(share(allLines(), GetParam(), shares), first, before);
    }
};
INSTANTIATE_TEST_SUITE_P(Share, EveryCommandInTurn, testing::Range(0, shares));

class EveryCommandAlone : public EveryCommand, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Line, EveryCommandAlone, testing::Range(0, int(std::size(alone))));

TEST(EveryTextCommand, takes_all_words_that_it_has_a_use_for) {
    loadCommands();
    for (const wchar_t* const line : {
             L"Asset.Activate Design part.v3d",
             L"Camera.Snapshot [0,0,9] [0,0,0] [0,1,0] 1 80 60 name folder 3 /TransparentBackground",
             L"Commands.Start NewDocumentCommand name string::Lamp count int::2 size double::1.5",
             L"Configurations.Show Long Bolt off",
             L"Dashboard.SaveCmd First Lamp \"Release 1\" true",
             L"Document.Close 3",
             L"Document.Derive Lamp /open /new",
             L"Document.DumpDocSchemaByFile designs out.xml /D /v3d /vsim /vcam",
             L"Document.Open /home/me/lamp.v3d /NoUI /NoGraphics /NoChangeMRU",
             L"Document.Save lamp.v3d 3 /waitForUpload",
             L"Document.SaveThumbnail lamp.png lamp.step",
             L"KuCommands.ExportCmd 3 lamp.step",
             L"KuCommands.SaveDocumentCmd /o path string::lamp.v3d",
             L"MockLogin.Logout /force",
             L"Service.Update minor",
             L"Test.AcceptResult /on",
             L"Test.Dialog files Lamp /double",
             L"Test.Validate OnlineStatus afterStart one two three /anything",
             L"TextCommands.List Document",
         }) {
        Ks::Tokens words = Ks::parseLine(line);
        const auto* const command = Ks::TextCommand::find(Ks::ToHString(words.front().text));
        ASSERT_TRUE(command) << Ks::ToHString(line);
        words.erase(words.begin());
        EXPECT_EQ(Ks::ToHString(command->mistake(Ks::TextCommandParameters(words))), "");
    }
}

TEST(EveryTextCommand, refuses_one_word_too_many) {
    loadCommands();
    auto* const manager = Ks::TextCommandMgr::get();
    EXPECT_GT(manager->commands().size(), 300u);
    for (const Ks::TextCommand* const command : manager->commands()) {
        const int most = command->usage().most;
        Ks::IString line = Ks::ToIString(command->area() + "." + command->name());
        for (int i = 0; i <= most && most < INT_MAX; ++i)
            line += L" word";
        // Commands that take any number of words can't get too many.
        if (most < INT_MAX)
            EXPECT_THAT(Ks::ToHString(manager->executeCommand(line).message), HasSubstr("one word too many"));
    }
}

TEST_P(EveryCommandInTurn, without_a_design) {
    surviveIn({}, "-Document.CloseAll");
}

TEST_P(EveryCommandInTurn, with_a_design) {
    surviveIn({}, "Document.AtLeastOne");
}

TEST_P(EveryCommandInTurn, offline) {
    useScreen(2);
    surviveIn({"KuCommands.WorkOffline 1"}, "Document.AtLeastOne");
}

/// Runs with both scales of the screen.
class EveryPage : public EveryCommand, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Scale, EveryPage, testing::Values(1, 2));

TEST_P(EveryPage, has_its_buttons_in_reach_on_a_small_screen) {
    useScreen(GetParam());
    const std::pair<QStringList, const char*> pages[] = {
        {{}, "veltra-home-tab"},
        {{"Debug.PersonalizationDialog /on"}, "first-launch-personalize"},
        {{"Document.Create VeltraAssetType", "Dashboard.SaveCmd Draft Axle"}, "data-panel"},
        {{"Commands.Start GuideOpenCommand"}, "guide"},
        {{"Commands.Start ShowHistoryCmd"}, "history-v2"},
        {{"Commands.Start ShowActivityFeedCommand"}, "comments"},
        {{"Commands.Start TeamSwitcherCommand"}, "team-switcher"},
        {{"Commands.Start DesignPropertiesCommand"}, "properties"},
        {{"Commands.Start ShowExtensionManagerCommand"}, "extension-manager"},
        {{"Commands.Start NimboRenderCommand"}, "NimboRenderCommandJsObjectIdentifier"},
        {{"Commands.Start CycleWorkspacesForwardCommand"}, "NimboRenderGalleryFactoryJsObjectIdentifier"},
    };
    const QString check = "Test.Page %1 \"When I wait for the page; Then the unreachable should be ''\"";
    QStringList lines;
    for (const auto& [openers, page] : pages)
        lines << openers << check.arg(page);
    const auto outcome = Tests::execute(lines, Tests::newFolder(), {}, 240000);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}

TEST_P(EveryCommandAlone, with_a_design) {
    survives({alone[GetParam()]}, {}, "Document.Create VeltraAssetType");
}

}  // namespace
