/*
 * Tests the commands for recording, replaying, pacing and running external test programs through
 * the same text commands that a script would use. Most of them write a small script into a new
 * folder, run it and compare the answer or the recorded file. Questions for a file name are
 * answered in advance through ScriptedAnswers, so an answer has to be queued before its command
 * starts. Many scripts end with the line Options.DisplayDebugEnvironment: if that option is still
 * off afterwards, the replay has not gone past the line before it.
 */
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommandEvents.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/UI/Commands/Support/ClicksCancel.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/Environment.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

using testing::HasSubstr;
using Tests::run;

namespace fs = std::filesystem;

namespace {

class DebugTools : public Tests::DesignOnCanvas {
protected:
    // Gives the code and the message of the result, so that a test can also examine a line that is
    // meant to fail.
    static Ks::TextCommandResult attempt(const std::wstring& line) {
        return Ks::TextCommandMgr::get()->executeCommand(line);
    }
    // Searches again at each call, because the dialog is destroyed and created anew during a test.
    // A hidden dialog counts as missing and gives null.
    static QWidget* debugDialog() {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (window->objectName() == "QTDebugDialog" && window->isVisible())
                return window;
        }
        return nullptr;
    }
    static void record(const fs::path& file) {
        // The command asks for the file as soon as it starts, so the answer must already be
        // waiting.
        Ku::ScriptedAnswers::get()->add(Ks::ToIString(file));
        run(L"Commands.Start StartTranscriptingCommand");
    }
    static void writeProgram(const fs::path& file, const std::string& script) {
        fs::create_directories(file.parent_path());
        // The first line makes the system run the file with the shell, even where its name ends in
        // .exe. The assertion leaves only this helper, not the test that called it.
        ASSERT_TRUE(Ks::FileUtil::writeFile(file, "#!/bin/sh\n" + script).isOk());
        // Without the permission to execute, the file could be written but not started.
        fs::permissions(file, fs::perms::owner_all);
    }
};

TEST_F(DebugTools, TheWorkspaceIsOfferedOnlyOnRequest) {
    const std::wstring activate =
        L"Commands.Start ActivateEnvironmentCommand Environment string::DebugEnvironment";
    EXPECT_FALSE(
        Ku::EnvironmentDefinitionMgr::get()->find(L"DebugEnvironment")->supports(running()->asset()));
    EXPECT_FALSE(isOffered(L"KTestExcMetaCommand"));
    run(L"Options.DisplayDebugEnvironment /on");
    const fs::path file = Tests::newFolder() / "steps.txt";
    record(file);
    // The recording is already running here, so this activation could be recorded; the comparison
    // below checks that it is left out.
    run(activate);
    EXPECT_TRUE(isOffered(L"KTestExcMetaCommand"));
    run(L"Commands.Start DashboardModeSwitchCommand");
    run(L"Commands.Start StopTranscriptingCommand");
    EXPECT_EQ(*Ks::FileUtil::readTextFile(file),
              "Document.Activate \"Knobs\"\nTranscripting.Restore \"\" \"\"\nCommands.Start "
              "\"DashboardModeOpenCommand\"\n")
        << "the recording must name its design, but not the workspace, which can be missing at the replay";
    // The workspace is still active when its option is switched off, so the design must fall back
    // to its standard environment.
    run(L"Options.DisplayDebugEnvironment /off");
    EXPECT_EQ(Ku::EnvironmentDefinitionMgr::activeEnvironment()->id(), L"VeltraSolidEnvironment");
}

TEST_F(DebugTools, TheDialogStopsARecordingAndComesBackWhereItWas) {
    record(Tests::newFolder() / "steps.txt");
    EXPECT_FALSE(Ku::CmdDefUIUtility::inputControl(command(L"StartPerfTranscriptingCommand"))->enabled());
    Ku::UIBaseOptionGroup::get()->debugDialogPos(L"-9000,70");
    run(L"Debug.ShowDebugDialog");
    EXPECT_EQ(debugDialog()->geometry().topLeft(), QPoint(400, 300))
        << "the stored position is outside all screens, so the dialog must use its default";
    // The first button stops the recording. Afterwards there is nothing left to stop, so both this
    // button and the stop command must be disabled.
    debugDialog()->findChild<QPushButton*>()->click();
    EXPECT_FALSE(Ks::TranscriptMgr::get()->recording());
    EXPECT_FALSE(debugDialog()->findChild<QPushButton*>()->isEnabled());
    EXPECT_FALSE(Ku::CmdDefUIUtility::inputControl(command(L"StopTranscriptingCommand"))->enabled());
    // The click must reach the options file at once, without waiting for the application to end.
    debugDialog()->findChild<QCheckBox*>()->click();
    EXPECT_THAT(*Ks::FileUtil::readTextFile(Ks::OptionMgr::get()->file()), HasSubstr("AutoRecordScript"));

    // The dialog is moved before it is destroyed, and the new position must survive that. It is
    // expected at (120, 90) when the default shell brings it back, and after another move at (150,
    // 110) in the shell of the designs.
    debugDialog()->setGeometry({QPoint(120, 90), debugDialog()->size()});
    run(L"Commands.Start DestroyDebugDialogCommand");
    EXPECT_FALSE(debugDialog());
    Ku::ShellMgr* const shells = workspace->shellManager();
    Ku::Shell* const designs = shells->activeShell();
    shells->activateDefaultShell();
    ASSERT_TRUE(debugDialog());
    EXPECT_EQ(debugDialog()->geometry().topLeft(), QPoint(120, 90));
    debugDialog()->setGeometry({QPoint(150, 110), debugDialog()->size()});
    shells->activeShell(designs);
    ASSERT_TRUE(debugDialog());
    EXPECT_EQ(debugDialog()->geometry().topLeft(), QPoint(150, 110));

    // Defines the KTest.Show command for the duration of this test, so that the link in the dialog
    // has something to call.
    const Ks::TextCommandFunction tool("KTest", "Show", "", "",
                                       [](const auto&) { return Ks::TextCommandResult(); });
    Q_EMIT debugDialog()->findChild<QLabel*>()->linkActivated("#ktest");
    EXPECT_FALSE(debugDialog());
    EXPECT_FALSE(Ku::UIBaseOptionGroup::get()->showDebugDialog());
}

TEST_F(DebugTools, WhatIsSelectedAndEnteredIntoADialogIsReplayed) {
    // The ending in capitals must still select Python: the expected recording begins with an
    // import.
    const fs::path file = Tests::newFolder() / "steps.PY";
    record(file);
    click(at(0, 0));
    const auto picked = selected();
    ASSERT_FALSE(picked.empty());
    run(L"Commands.Start DefineGridCmd");
    Ku::CommandInputSet* const inputs =
        dynamic_cast<Ku::InteractiveCommandBase*>(running())->commandInputSet();
    const auto all = inputs->allInputs();
    // Takes the first visible input whose text is "false", which is a value that can be switched
    // to "true" without knowing the command's inputs by name.
    const auto boxes = [](const auto* input) { return input->valueText() == L"false" && input->visible(); };
    Ku::CommandInputBase* const changed = *std::ranges::find_if(all, boxes);
    // Copied now, because the command and its inputs are cancelled before the key is compared.
    const std::wstring key = changed->info()->key();
    changed->enter(L"true");
    run(L"Commands.Start CancelCommand");
    run(L"Commands.Start StopTranscriptingCommand");
    // After CancelCommand the pattern allows no further capital C, so a recorded "Commands.Start
    // StopTranscriptingCommand" would make it fail.
    EXPECT_THAT(*Ks::FileUtil::readTextFile(file),
                testing::ContainsRegex("import kvn.*Selections.Set.*DefineGridCmd.*SetInput [\\\"]*" +
                                       Ks::ToHString(key) + ".*CancelCommand[^C]*$"));

    // Without names this empties the selection, so finding the same objects selected afterwards
    // shows that the replay has selected them again.
    run(L"Selections.Set");
    EXPECT_EQ(run(L"Transcripting.Replay " + Ks::Strings::quote(Ks::ToIString(file))), "Pass! ");
    EXPECT_EQ(selected(), picked);
    EXPECT_NE(runningId(), L"DefineGridCmd");
}

TEST_F(DebugTools, ARecordingRepeatsTheReplaysButNotTheBuiltInTestsThatWereRunMeanwhile) {
    const fs::path folder = Tests::newFolder(), file = folder / "steps.txt", other = folder / "other.txt";
    // This script creates a document. The recording must contain the line that replays the script,
    // but not the command inside it, or a later replay would create the document twice.
    Ks::FileUtil::writeFile(other, "Commands.Start NewDocumentCommand assetType string::VeltraAssetType\n");
    record(file);
    run(L"Test.Run BuildAcceptance");
    Ku::ScriptedAnswers::get()->add(Ks::ToIString(other));
    run(L"Commands.Start ReplayTranscriptCommand");
    const auto recorded = [&] { return *Ks::FileUtil::readTextFile(file); };
    // The command returns before the replay is recorded, so the test waits for the line to appear
    // in the file.
    Tests::waitUntil([&] { return recorded().ends_with("other.txt\"\n"); });
    run(L"Commands.Start StopTranscriptingCommand");
    EXPECT_EQ(recorded(),
              "Document.Activate \"Knobs\"\nTranscripting.Restore \"\" \"\"\nTranscripting.Replay \"" +
                  other.string() + "\"\n");
}

TEST_F(DebugTools, AFailingLineEndsTheReplayAndIsAnnounced) {
    struct Listener : Ks::TextCommandEventSite {
        // Keeps a copy of the latest event, so after the wait below it holds the one that
        // announced the end.
        void textCommandResultChanged(Ks::TextCommandEvent& event) override { last.emplace(event); }
        std::optional<Ks::TextCommandEvent> last;
    } listener;
    const fs::path file = Tests::newFolder() / "case.py.txt";
    Ks::FileUtil::writeFile(file,
                            "Sleeper.Sleep 0\nCommands.Start CloseDocumentCommand documentSession "
                            "DocumentSession::99\nOptions.DisplayDebugEnvironment\n");
    Ku::ScriptedAnswers::get()->add(Ks::ToIString(file));
    run(L"Commands.Start ReplayTranscriptCommand");
    // Subscribing after the start is early enough, because the replay does its work during the
    // wait that follows.
    Ks::TextCommandEventSource::get()->subscribe(&listener);
    Tests::waitUntil([&] { return listener.last && listener.last->textCommand().starts_with(L"Finish"); });
    EXPECT_EQ(listener.last->textCommand(), L"Finish running the case: " + Ks::ToIString(file));
    EXPECT_THAT(Ks::ToHString(listener.last->textCommandResult().message),
                testing::MatchesRegex("Fail: .*case.py.txt:2: .*is not open.*CloseDocumentCommand.*"));
    EXPECT_FALSE(Ku::UIBaseOptionGroupDI::get()->displayDebugEnvironment());
    EXPECT_TRUE(shown()) << "the command must not close the active design in place of a missing one";
}

TEST_F(DebugTools, AReplayDoesNotGoOnWithWhatAPythonScriptHasHalfDone) {
    const fs::path folder = Tests::newFolder(), steps = folder / "steps.txt", script = folder / "broken.py";
    Ks::FileUtil::writeFile(script, "raise ValueError('broken')\n");
    Ks::FileUtil::writeFile(
        steps, "KuCommands.RunScriptCmd \"" + script.string() + "\"\nOptions.DisplayDebugEnvironment\n");
    const auto result = attempt(L"Transcripting.Replay " + Ks::Strings::quote(Ks::ToIString(steps)));
    EXPECT_THAT(Ks::ToHString(result.message),
                testing::AllOf(HasSubstr("steps.txt:1: "), HasSubstr("broken")));
    EXPECT_FALSE(Ku::UIBaseOptionGroupDI::get()->displayDebugEnvironment());
    EXPECT_EQ(attempt(L"Sleeper.Sleep 0").code, 0) << "the failure must not count for a later line";
}

TEST_F(DebugTools, AReplayTellsWhatMayFailAndKeepsTheFailureOfItsCommand) {
    const fs::path file = Tests::newFolder() / "steps.txt";
    Ks::FileUtil::writeFile(file, "-Sleeper.Sleep -5\n-Sleeper.Sleep 0\n");
    const std::wstring replay = L"Transcripting.Replay " + Ks::Strings::quote(Ks::ToIString(file));
    EXPECT_THAT(run(replay), testing::MatchesRegex("Warning: .*steps.txt:1: .*negative.*"));

    const char* const automatedRun[] = {"veltra", "execute"};
    Ks::CommandLineMgr::get()->read(2, automatedRun);
    // Reads the same array again with a count of 1, which leaves out "execute" and ends the
    // automated mode, even if an assertion fails.
    const auto end = qScopeGuard([&] { Ks::CommandLineMgr::get()->read(1, automatedRun); });
    // Reports a failure and then runs a replay that gets by with a warning. The outer command must
    // still end with code 1 and its own message, so the replay must not wipe out a failure
    // reported before it.
    const Ks::TextCommandFunction failAndReplay("Test", "FailAndReplay", "", "", [&](const auto&) {
        Ks::TextCommandMgr::get()->fail(L"Nobody has answered.");
        return attempt(replay);
    });
    const auto result = attempt(L"Test.FailAndReplay");
    EXPECT_EQ(result.code, 1);
    EXPECT_THAT(Ks::ToHString(result.message), HasSubstr("Nobody has answered."));
}

TEST_F(DebugTools, AReplayCanBeCancelledWhileItWaits) {
    const fs::path file = Tests::newFolder() / "steps.txt";
    // The minus lets the line fail, but a cancellation is no ordinary failure and must end the
    // replay all the same.
    Ks::FileUtil::writeFile(file, "-Transcripting.WaitWithEvents 60\nOptions.DisplayDebugEnvironment\n");
    const Tests::ClicksCancel user;
    QElapsedTimer clock;
    clock.start();
    const auto result = attempt(L"Transcripting.Replay " + Ks::Strings::quote(Ks::ToIString(file)));
    EXPECT_THAT(Ks::ToHString(result.message), HasSubstr("Canceled by the user"));
    // The script would wait for 60 seconds, so ending in less than 30 shows that the click has cut
    // the wait short.
    EXPECT_LT(clock.elapsed(), 30'000);
    EXPECT_FALSE(Ku::UIBaseOptionGroupDI::get()->displayDebugEnvironment());
}

TEST_F(DebugTools, CancelAlsoEndsTheScriptThatHasStartedAnother) {
    const fs::path folder = Tests::newFolder();
    const auto quoted = [&](const char* file) { return '"' + (folder / file).string() + '"'; };
    Ks::FileUtil::writeFile(folder / "inner.txt", "Transcripting.WaitWithEvents 60");
    Ks::FileUtil::writeFile(folder / "inner.py", "import time\ntime.sleep(60)");
    // Three ways to start an inner script are combined with three outer scripts, which gives nine
    // runs. Each inner script would last a minute if it were not cancelled.
    for (const std::string& inner :
         {"Transcripting.Replay " + quoted("inner.txt"), "Transcripting.Replay " + quoted("inner.py"),
          "KuCommands.RunScriptCmd " + quoted("inner.py")}) {
        const std::string next = "Options.DisplayDebugEnvironment";
        Ks::FileUtil::writeFile(folder / "last.txt", "-" + inner);
        Ks::FileUtil::writeFile(folder / "outer.txt", "-" + inner + "\n" + next);
        // This script catches the error of the inner one and carries on with the next command. The
        // cancellation must get past that handler, or the option would be switched on.
        Ks::FileUtil::writeFile(folder / "outer.py", "import kvn\ntry: kvn.run('" + inner +
                                                         "')\nexcept kvn.CommandError: pass\nkvn.run('" +
                                                         next + "')");
        for (const char* const outer : {"last.txt", "outer.txt", "outer.py"}) {
            // Created anew for each run, so that every replay gets its own cancelling user.
            const Tests::ClicksCancel user;
            const auto result = attempt(L"Transcripting.Replay " + Ks::ToIString(quoted(outer)));
            EXPECT_THAT(Ks::ToHString(result.message), HasSubstr("Canceled by the user"))
                << inner << " in " << outer;
            EXPECT_FALSE(Ku::UIBaseOptionGroupDI::get()->displayDebugEnvironment());
        }
    }
}

TEST_F(DebugTools, AReplayThatWaitsForASignInLeavesTheWindowsToTheUserAndGoesOnInItsDesign) {
    Ks::BaseAuth::globalInstance()->logOut();
    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::offline);
    // Signs in and goes online again however the test ends, so the tests after it don't start
    // offline.
    const auto signIn = qScopeGuard([] {
        Ks::BaseAuth::globalInstance()->login(false);
        Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::online);
    });
    Ks::Document* const ofUser = newDesign(L"Lever");
    const Ks::LongWork::Script replay("steps.txt");
    for (const wchar_t* const line : {L"Transcripting.WaitLogin 1", L"Transcripting.WaitDataPanel 1"}) {
        Ku::SessionMgr::open(design->document.get())->documentSession()->activateDocument();
        bool canSignIn = false;
        QTimer user;
        // Runs from the event loop while attempt() is waiting. It notes whether input is accepted
        // at that moment and switches to the other design, as a user might. If the wait handled no
        // events, canSignIn would stay false and the test would fail.
        user.callOnTimeout([&] {
            canSignIn = Ks::LongWork::takesInput();
            Ku::SessionMgr::documentSession(ofUser)->activateDocument();
        });
        user.start(100);
        const auto result = attempt(line);
        EXPECT_TRUE(canSignIn) << Ks::ToHString(result.message);
        // The user has moved to another design in the meantime, so the command must have returned
        // to the one it was started in.
        EXPECT_EQ(shown(), design->document.get());
    }
}

TEST_F(DebugTools, PacingCommandsAnswerAndRefuseWhatIsNoDelay) {
    // Code 0 means success and 1 failure. "+01" counts as a whole number and is repeated as it was
    // entered, while a missing or negative delay is refused.
    const std::tuple<const wchar_t*, int, const char*> cases[] = {
        {L"Sleeper.Sleep +01", 0, "Sleep +01 ms."},
        {L"Sleeper.Sleep", 1, "not a whole number"},
        {L"Transcripting.Wait -5", 1, "negative"},
        {L"Transcripting.WaitDataPanel 0", 1, "Data panel is not ready!"},
        {L"Transcripting.WaitWithEvents 0", 0, "Done."}};
    for (const auto& [line, code, message] : cases) {
        const auto result = attempt(line);
        EXPECT_EQ(result.code, code) << Ks::ToHString(line);
        EXPECT_THAT(Ks::ToHString(result.message), HasSubstr(message));
    }
}

TEST_F(DebugTools, TheLibraryTestReportsHowItsProgramEnded) {
    // Has to come before the program is written, since it checks the answer for a missing one.
    EXPECT_THAT(Ks::ToHString(attempt(L"Debug.RunCAMKestLibTest").message), HasSubstr("not installed"));
    const fs::path program = Ks::OS::platformGetExecutableDirectory() / "kestlib-test.exe";
    const auto removal = qScopeGuard([&program] { fs::remove(program); });
    // The first script succeeds only if the library path has an entry ending in /VCAM and the
    // arguments ask for a junit report in a .json file; otherwise it exits with 1. The last one
    // kills itself, so it ends by a signal and without an exit code of its own.
    const std::pair<const char*, const char*> cases[] = {
        {"case \"$LD_LIBRARY_PATH $*\" in */VCAM:*' -r junit -o '*.json) exit 0;; esac; exit 1",
         "Successfully"},
        {"exit 3", "failed with code 3."},
        {"kill -KILL $$", "crashed"}};
    for (const auto& [script, message] : cases) {
        writeProgram(program, script);
        EXPECT_THAT(Ks::ToHString(attempt(L"Debug.RunCAMKestLibTest").message), HasSubstr(message));
    }
    // The extra library path is meant for the started program and must not stay in the environment
    // of the application.
    EXPECT_FALSE(qgetenv("LD_LIBRARY_PATH").contains("VCAM"));

    // With exec the shell is replaced by sleep, so stopping the process leaves no child behind
    // that runs on for ten minutes.
    writeProgram(program, "exec sleep 600");
    // Fires while the command waits for the program, which must then be stopped instead of holding
    // up the exit.
    QTimer::singleShot(100, [] { Ks::Application::get()->exit(); });
    EXPECT_THAT(Ks::ToHString(attempt(L"Debug.RunCAMKestLibTest").message), HasSubstr("was stopped"));
}

TEST_F(DebugTools, TheTestToolIsStartedOnceWhileItRuns) {
    int activations = 0;
    // Takes the place of the running tool's server and counts how often it is asked to come to the
    // front.
    const Ks::TextCommandFunction server("KTestAutomationServer", "Activate", "", "",
                                         [&](const auto&) { return ++activations, Ks::TextCommandResult(); });
    const auto launch = [] {
        Ku::CommandContext context;
        context.runAPIMode(true);
        command(L"KTestExcCommand")->executeCommand(context);
    };
    // Nothing is installed yet, so this launch must neither start nor activate a tool.
    launch();
    EXPECT_EQ(activations, 0);

    const fs::path folder = Ks::PathInfo::userDataDirectoryLocal() / "ktestSA" / "1.0",
                   words = folder / "words";
    // The arguments go into another file that is then renamed, so the test can't read a
    // half-written one. The program runs until that file is deleted, or for about 20 seconds: 200
    // rounds of 0.1 seconds.
    writeProgram(folder / "KTest.exe",
                 "cd \"${0%/*}\"; echo \"$*\" > new; mv new words\n"
                 "for i in $(seq 200); do [ -e words ] || exit; sleep 0.1; done");
    Ks::FileUtil::writeFile(folder / "VeltraLauncher.exe.ini",
                            "[app]\ncmd= \"" + (folder / "KTest.exe").string() + "\"\n");
    launch();
    Tests::waitUntil([&] { return fs::exists(words); });
    EXPECT_THAT(*Ks::FileUtil::readTextFile(words), HasSubstr("-execute KTestStart.ImportVeltraPID " +
                                                              std::to_string(Ks::OS::platformProcessId())));
    // The program is still running, so this launch must activate it and not start a second one.
    launch();
    EXPECT_EQ(activations, 1);
    fs::remove(words);
    Tests::waitUntil([&] { return launch(), activations == 2; });
    // Removing succeeds only if the file exists, so this waits until a newly started program has
    // written its words, and the removal then lets that program end.
    Tests::waitUntil([&] { return fs::remove(words); });
}

}  // namespace
