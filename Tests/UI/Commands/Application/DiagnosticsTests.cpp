#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Zip.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Session/Accounts.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Tests/Support/FullDisk.h"
#include "Tests/UI/Commands/Application/StartedProgram.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Toolbars/Toolbar.h"

#include <QtCore/QTimer>
#include <QtGui/QClipboard>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QPushButton>

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

/// Closes the design while a message box is open, as a sign-out on another thread can do.
class ClosesTheDesign : private Ku::MessageBoxEventSite {
public:
    ClosesTheDesign() { Ku::MessageBoxEventSource::get()->subscribe(this); }

private:
    void messageBoxShown(Ku::MessageBoxEvent&) override {
        if (Ks::DocumentMgr::get()->documents() > 0)
            Ks::DocumentMgr::get()->document(0)->close();
    }
};

class Diagnostics : public Tests::StartedProgram {
protected:
    /// Ends what the tests have played. It would last until the end of the process, and so for other tests.
    void TearDown() override {
        for (const wchar_t* line :
             {L"Graphics.ThrottleEffect GroundShadow /off", L"Graphics.ThrottleEffect AmbientOcclusion /off",
              L"Service.GraphicsCard"})
            Tests::run(line);
        StartedProgram::TearDown();
    }
    /// The names and texts of the parts in the root of a zip file and in its folder `logs`.
    static std::string unpacked(const fs::path& file) {
        Ks::Status status;
        const auto package = Ks::ZipPackage::open(file, status);
        std::string text;
        for (const auto* folder : {package->getRoot(), package->getRoot()->getFolder("logs")}) {
            for (const Ks::ZipPart* part : folder ? folder->parts() : std::vector<Ks::ZipPart*>())
                text += part->getName() + "\n" + part->read(status);
        }
        return text;
    }
    static Ku::InteractiveCommandBase* dialog() {
        return Ku::InteractiveCommandBaseUtil::activeInteractiveCommand();
    }
    static void set(const wchar_t* input, const wchar_t* value = L"") {
        dialog()->commandInputSet()->find(input)->valueFromText(value);
    }
    static std::string graphicsReport() {
        play(L"Commands.Start GraphicsDiagnosticsCommand");
        set(L"info_copyToClipboard");
        return QGuiApplication::clipboard()->text().toStdString();
    }
};

TEST_F(Diagnostics, GatheredLogsHoldNoSecret) {
    Ks::AppLogMgr::get()->open(Ks::PathInfo::logDirectory());
    Ks::HString token;
    Ks::BaseAuth::globalInstance()->getAccessToken(token);
    Ks::AppLogMgr::get()->clearHidden();
    const std::string withToken = "plain " + token;
    for (const char* line :
         {"before it was known: hush0", withToken.c_str(), "Authorization: Bearer hush1",
          R"({"password":"a \"hush2\" b"})", "GET /a?access_token=hush3&page=7", "via http://me:hush4@proxy/",
          "/ProductKey:hush5", "tool --password hush6 passphrase: hush7"})
        Ks::appLog(Ks::LogType::information, line);
    Ks::NetworkOptionGroup::get()->proxyPassword(L"hush0");

    const std::string logs = unpacked(Tests::run(L"Diagnostics.GatherTool"));
    EXPECT_THAT(logs, HasSubstr("&page=7"));
    EXPECT_THAT(logs, Not(HasSubstr("hush")));
    EXPECT_THAT(logs, Not(HasSubstr(token)));

    answer(L"Open File Location");
    play(L"Commands.Start GatherDiagnosticsDataCommand");
    EXPECT_THAT(opened, testing::ElementsAre(testing::EndsWith("/reports")));
    Ks::OS::opener([](const Ks::HString&) { return false; });
    answer(L"Open File Location");
    play(L"Commands.Start GatherDiagnosticsDataCommand");
    EXPECT_THAT(asked(), testing::EndsWith("/reports\n"))
        << "if no program can show the folder, a message must contain its path";
    fs::remove_all(Ks::PathInfo::logDirectory());
    play(L"Commands.Start GatherDiagnosticsDataCommand");
    EXPECT_THAT(asked(), HasSubstr("Gathering of diagnostic logs failed"));
}

TEST_F(Diagnostics, AProblemReportHoldsDescriptionScreenshotAndTheUsersNotes) {
    Ks::AppLogMgr::get()->open(Ks::PathInfo::logDirectory());
    for (const wchar_t* line : {L"Test.Dialog note \"Here it hung\"", L"Test.Dialog okButton click",
                                L"Commands.Start AnnotateLogFileCommand", L"Commands.Start ReportProblemCmd",
                                L"Test.Dialog description \"Größe is wrong\"",
                                L"Test.Dialog addScreenshot click", L"Test.Dialog okButton click"})
        play(line);
    EXPECT_FALSE(window("ReportProblemDialog"));
    const std::string report =
        unpacked(*fs::directory_iterator(Ks::PathInfo::userDataDirectoryLocal() / "reports"));
    for (const char* expected : {"Größe is wrong", "screenshot-1.png\n\x89PNG", "Annotation: Here it hung"})
        EXPECT_NE(report.find(expected), std::string::npos) << expected;
}

TEST_F(Diagnostics, TheCounterShowsWhenWantedAndListsTheNewestErrorFirst) {
    Ks::appLog(Ks::LogType::error, "the older one");
    play(L"Commands.logError");
    EXPECT_FALSE(isOffered(L"HealthStatusCommand"));
    EXPECT_EQ(Tests::run(L"Commands.healthStatusVisibility /hide /show"), "HealthStatusVisibilityShow");
    EXPECT_TRUE(isOffered(L"HealthStatusCommand"));
    EXPECT_EQ(Ku::ToolbarManager::get()->QATRight()->item(L"HealthStatusCommand")->backgroundColor(),
              QColor(160, 33, 40));
    const Ks::IString label = command(L"HealthStatusCommand")->info()->name();
    play(L"Commands.logWarning");
    Tests::waitUntil([&] { return command(L"HealthStatusCommand")->info()->name() != label; });

    play(L"Commands.Start HealthStatusCommand");
    const auto report = Ks::FileUtil::readTextFile(QUrl(opened.at(0).c_str()).toLocalFile().toStdString());
    EXPECT_THAT(*report, testing::ContainsRegex("test error log entry\n\n.* the older one"));
}

TEST_F(Diagnostics, GraphicsSayThatTheProcessorDrawsAndWhatIsHeldBack) {
    newDesign(L"Bracket");
    play(L"Graphics.ThrottleEffect GroundShadow");
    const std::string report = graphicsReport();
    EXPECT_THAT(report, testing::ContainsRegex(
                            "^.GPU Information.\nGPU Device: .*processor.\nGPU Driver API: Embree"));
    EXPECT_THAT(report, HasSubstr("Ambient Occlusion: On\nObject Shadow: Off\nGround Shadow: Off\n"));
    EXPECT_FALSE(dialog()->commandInputSet()->find(L"info_rendererMode"));

    play(L"Graphics.ThrottleEffect AmbientOcclusion");
    EXPECT_EQ(dialog()->commandInputSet()->find(L"AOEffect")->valueText(), L"Off");
    set(L"info_copyToClipboard");
    EXPECT_THAT(QGuiApplication::clipboard()->text().toStdString(), HasSubstr("Ambient Occlusion: Off\n"));

    Tests::run(L"Test.Dialog dynamic click");
    Tests::run(L"Test.Dialog okButton click");
    set(L"info_manageGraphicsSettings");
    finishTasks();
    EXPECT_THAT(graphicsReport(), HasSubstr("Ground Shadow: On\n"));
}

TEST_F(Diagnostics, ACardShowsItsDriverAndAnotherRendererNeedsARestart) {
    newDesign(L"Bracket");
    play(L"Service.GraphicsCard Old_Card 8086 512 2048 31.0 2019-03-15 /integrated");
    EXPECT_THAT(
        graphicsReport(),
        testing::AllOf(HasSubstr("GPU Device: Old Card\nDedicated GPU RAM: 512 MB (Integrated card)\n"),
                       HasSubstr("GPU Driver Date: 03/15/2019\n")));
    EXPECT_TRUE(dialog()->commandInputSet()->find(L"info_learnMore"));
    set(L"info_rendererMode", L"true");
    answer(L"Restart");
    const ClosesTheDesign meanwhile;
    dialog()->commit();
    finishTasks();
    EXPECT_EQ(Ks::Scene::GraphicsOptionGroup::get()->deviceType(), Ks::Scene::softwareDevice);
    EXPECT_TRUE(Ks::Application::get()->restartArguments());
}

TEST_F(Diagnostics, TheCopiesOfDesignsAreRemovedOnlyWhenTheUserDoesNotCancelTheExit) {
    auto* const store = Ks::CloudService::CloudFileStore::get();
    Ks::Document* const design = newDesign(L"Bracket");
    play(L"Dashboard.SaveCmd Saved Bracket");
    Tests::waitUntil([&] { return store->numQueuedFiles() == 0; });
    const fs::path copy = Ks::toPath(design->path());
    design->close();
    ASSERT_TRUE(store->isCloudFile(copy));
    Ks::Document* const unsaved = newDesign(L"Sketch");
    change(unsaved);

    QTimer user;
    user.callOnTimeout([] {
        const QWidget* const box = QApplication::activeModalWidget();
        if (auto* const choice = box ? box->findChild<QCheckBox*>("choice") : nullptr) {
            choice->setChecked(true);
            // The question about the unsaved design gets no answer, which is the same as Cancel.
            Ku::ScriptedAnswers::get()->automated(true);
            for (auto* const button : box->findChildren<QPushButton*>()) {
                if (button->text().startsWith("Restart"))
                    button->click();
            }
        }
    });
    user.start(5);
    for (const bool isCancelled : {true, false}) {
        Ku::ScriptedAnswers::get()->automated(false);
        play(L"Commands.Start ClearUserCacheCommand");
        EXPECT_EQ(isExiting(), !isCancelled);
        EXPECT_EQ(fs::exists(copy), isCancelled);
        if (isCancelled)
            unsaved->close();
    }
    EXPECT_EQ(Ks::Application::get()->restartArguments(), (std::vector<std::string>{"-ClearUserCache"}));
}

TEST_F(Diagnostics, ScriptsAreAddedChosenForTheStartAndRun) {
    const fs::path script = Tests::newFolder() / "mark.py", mark = Tests::newFolder() / "ran";
    Ks::FileUtil::writeFile(script, "open('" + mark.string() + "', 'w').close()");
    answer(Ks::ToIString(script).c_str());
    for (const wchar_t* line : {L"Test.Dialog add click", L"Test.Dialog startup click",
                                L"Test.Dialog okButton click", L"Commands.Start ScriptsManagerCommand"})
        play(line);
    EXPECT_TRUE(fs::exists(script));
    EXPECT_TRUE(fs::exists(Ks::PathInfo::scriptsDirectory() / "startup/mark.py"));
    EXPECT_TRUE(fs::exists(mark));
}

TEST_F(Diagnostics, AScriptWhoseNameIsTakenDoesNotLetAnotherOneRun) {
    const fs::path folder = Tests::newFolder(), scripts = Ks::PathInfo::scriptsDirectory();
    const auto marks = [&](const char* name) {
        return "open('" + (folder / name).string() + "', 'w').close()";
    };
    fs::create_directories(scripts);
    Ks::FileUtil::writeFile(scripts / "a.py", marks("other"));
    Ks::FileUtil::writeFile(scripts / "b.py", marks("known"));
    Ks::FileUtil::writeFile(folder / "b.py", marks("new"));
    answer(Ks::ToIString(folder / "b.py").c_str());
    for (const wchar_t* line :
         {L"Test.Dialog add click", L"Test.Dialog okButton click", L"Commands.Start ScriptsManagerCommand"})
        play(line);
    EXPECT_FALSE(fs::exists(folder / "other"));
    EXPECT_TRUE(fs::exists(folder / "known"));
}

TEST_F(Diagnostics, AScriptThatDoesNotFitOnTheDiskIsNotAddedInPart) {
    const fs::path script = Tests::newFolder() / "long.py";
    Ks::FileUtil::writeFile(script, std::string(3'000'000, '#'));
    answer(Ks::ToIString(script).c_str());
    play(L"Test.Dialog add click");
    play(L"Test.Dialog cancelButton click");
    {
        const Tests::FullDisk disk(1'000'000);
        play(L"Commands.Start ScriptsManagerCommand");
    }
    EXPECT_FALSE(fs::exists(Ks::PathInfo::scriptsDirectory() / "long.py"));
}

TEST_F(Diagnostics, AutomaticSignInChecksThePasswordAndNeverShowsIt) {
    Ks::HString token;
    ASSERT_TRUE(
        Ks::Accounts::get()->create(L"Ada", L"Byron", L"ada@example.org", L"right-secret", token).isOk());
    const fs::path state = Tests::dataFolder() / "Web Services/LoginState.xml";
    std::wstring shown;
    auto* const commands = Ks::TextCommandMgr::get();
    commands->output([&](const std::wstring& line) { shown += line; });

    EXPECT_EQ(commands->executeCommand(L"KuCommands.AutoLoginCmd \"ada byron\" wrong-secret").code, 1);
    EXPECT_FALSE(Ks::BaseAuth::isGlobalInstanceAuthenticated());
    EXPECT_FALSE(fs::exists(state));
    EXPECT_FALSE(isOffered(L"PreferencesCommand")) << "nobody is signed in, so changed preferences would be "
                                                      "replaced by the user's own at the next sign-in";
    play(L"KuCommands.AutoLoginCmd ada@example.org right-secret");
    Ks::IString userId;
    ASSERT_TRUE(Ks::BaseAuth::globalInstance()->getUserId(userId));
    EXPECT_THAT(*Ks::FileUtil::readTextFile(state), HasSubstr("UserId=\"" + Ks::ToHString(userId)));
    commands->output({});
    EXPECT_THAT(Ks::ToHString(shown), Not(HasSubstr("secret")));
}

}  // namespace
