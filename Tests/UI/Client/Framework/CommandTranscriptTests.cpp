/*
 * Records commands into a transcript, replays it, and compares the commands that ran or the lines
 * that were written. A definition can be started by its id through CommandMgr as long as the local
 * variable that holds it exists. The commands leave their traces in one shared list, which a test
 * empties before the step it wants to look at. A transcript is read only after endRecording(), or
 * after a second startRecording() has taken over from it. The common rule behind the tests is that
 * the user's own steps are written and the steps that follow from them or from a script are not.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Transcript.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InteractiveCommand.h"

namespace {

// What has run, in order: a NoteDef command adds its id and text, and ask() adds the answer. The
// tests share it, so those that read it clear it first.
std::vector<std::wstring> runs;

void ask() {
    Ku::MessageBox box;
    box.text(L"Both?");
    box.addButton(Ku::MessageBox::yes, true);
    box.addButton(Ku::MessageBox::no);
    // Stored as text beside the commands' entries, so one comparison covers both the order of the
    // runs and the answers. No comes out as 1.
    runs.push_back(std::to_wstring(box.show()));
}

/// Records its argument. With "InnerNote" it also runs the command of this id, with "ask" it shows a
/// question, and with "open" it does what a command does before it opens a design.
class NoteDef : public Ku::CommandDefinition {
public:
    explicit NoteDef(Ku::Info* info) : CommandDefinition(info) {}

    class Note : public Ku::Command {
    public:
        using Command::Command;
        void onExecute(Ks::Status&) override {
            // Without the argument the text is empty, and the entry is just "Asking:", for
            // example.
            const auto text = commandContext().argumentAsString("text");
            runs.push_back(commandDefinition()->id() + L":" + text);
            // Goes through CommandMgr just as a start by the user does, so the recorder has to
            // notice by itself that another command is still running. The inner command gets an
            // empty context, hence no text, and starts nothing further.
            if (text == L"InnerNote")
                Ku::CommandMgr::get()->executeCommand(text, Ku::CommandContext());
            if (text == L"ask")
                ask();
            // With the option autoRecordScript on, the recording begins here, in the middle of the
            // command whose line it has to contain.
            if (text == L"open")
                Ks::TranscriptMgr::get()->autoRecordScriptPreOpenFile(L"/Rig.v3d");
        }
    };
    std::unique_ptr<Ku::CommandBase> onCreateCommand(const Ku::CommandContext& context) override {
        return std::make_unique<Note>(this, context);
    }
};

TEST(CommandTranscripts, ReplayWhatTheUserDidAndNotWhatCameOfIt) {
    runs.clear();
    Ku::Info outerInfo(L"OuterNote", L""), innerInfo(L"InnerNote", L"");
    const NoteDef outer(&outerInfo), inner(&innerInfo);
    const auto file = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(file).isOk());
    // The first text has quotes, a line break and a slash, which must survive the way into the
    // file and back. The second makes the outer command start the inner one.
    for (const wchar_t* text : {L"say \"hi\"\n/now", L"InnerNote"}) {
        Ku::CommandContext context;
        context.addArgument("text", text);
        context.addArgument("secret", L"x");
        // The transcript must leave this argument out altogether: the check below looks for its
        // name, not just its value.
        context.argumentTranscriptSupport("secret", false);
        Ku::CommandMgr::get()->executeCommand(L"OuterNote", context);
    }
    // Empties runs as well, so the entries of the script and of the replay can be told from these.
    // There are three: one for the first text, and an outer and an inner one for the second.
    const auto first = std::exchange(runs, {});
    ASSERT_EQ(first.size(), 3u);
    Ks::Status status;
    // Starts InnerNote twice while the recording is on, once from the script's own thread and once
    // from another. Both must run, but neither may be recorded, or the replay would add their
    // entries to the three in first.
    Ks::PythonManager::get()->runScript(R"(
import kvn, threading
kvn.Commands.Start('InnerNote')
thread = threading.Thread(target=kvn.Commands.Start, args=['InnerNote'])
thread.start()
thread.join()
)",
                                        status);
    EXPECT_EQ(std::exchange(runs, {}).size(), 2u) << Ks::ToHString(status.toString());
    Ks::TranscriptMgr::get()->endRecording();
    EXPECT_THAT(*Ks::FileUtil::readTextFile(file), testing::Not(testing::HasSubstr("secret")));

    // Since runs is empty here, equality with first also shows that InnerNote got no line of its
    // own; with one, the replay would run it twice.
    Ks::TranscriptMgr::get()->replay(file, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(runs, first);
}

/// Like Full Screen, applies only until it has run.
class OnceDef : public NoteDef {
public:
    using NoteDef::NoteDef;
    // The command's own run makes this false, because onExecute adds to runs.
    bool onIsApplicable(const Ku::CommandContext*) const override { return runs.empty(); }
};

TEST(CommandTranscripts, LeaveOutOnlyWhatHasDoneNothingWithoutADesign) {
    runs.clear();
    Ku::Info info(L"Once", L"");
    const OnceDef once(&info);
    const auto file = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(file).isOk());
    // The first call runs the command and the second finds it inapplicable, so one line is
    // expected. A recorder that asked only after the run whether the command applies would lose
    // that line too.
    for (int i = 0; i < 2; ++i)
        Ku::CommandMgr::get()->executeCommand(L"Once", Ku::CommandContext());
    Ks::TranscriptMgr::get()->endRecording();
    EXPECT_EQ(*Ks::FileUtil::readTextFile(file), "Commands.Start \"Once\"\n");
}

TEST(CommandTranscripts, ReplaysAnswerTheQuestionsOfTheirOwnLineAlone) {
    runs.clear();
    Ku::Info info(L"Asking", L"");
    const NoteDef asking(&info);
    const auto file = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(file).isOk());
    Ku::CommandContext context;
    context.addArgument("text", L"ask");
    // Queued before the command starts, so that the message box finds its answer and needs no
    // user.
    Ku::ScriptedAnswers::get()->add(L"No");
    Ku::CommandMgr::get()->executeCommand(L"Asking", context);
    Ks::TranscriptMgr::get()->endRecording();
    ASSERT_EQ(std::exchange(runs, {}), (std::vector<std::wstring>{L"Asking:ask", L"1"}));

    // The first command asks nothing, so its answer is left over. The recorded command must still get its own
    // answer.
    const std::string lines = *Ks::FileUtil::readTextFile(file);
    // The old lines had to be read before this, because opening the stream empties the file. The
    // stream is a temporary and closes at the end of the statement, so the replay sees the
    // complete text. If Yes were still waiting at the recorded command, the last entry wouldn't be
    // 1.
    std::ofstream(file) << "Transcripting.Answer Yes\nCommands.Start Asking\n" << lines;
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(file, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(runs, (std::vector<std::wstring>{L"Asking:", L"Asking:ask", L"1"}));
}

TEST(CommandTranscripts, BeginByThemselvesWithTheCommandThatOpensADesign) {
    Ku::Info info(L"Opening", L"");
    const NoteDef opening(&info);
    Ks::GeneralOptionGroup::get()->autoRecordScript(true);
    Ku::CommandContext context;
    context.addArgument("text", L"open");
    Ku::CommandMgr::get()->executeCommand(L"Opening", context);
    Ks::TranscriptMgr::get()->endRecording();
    // The option group is shared, so the option is switched off again for the tests that follow.
    Ks::GeneralOptionGroup::get()->autoRecordScript(false);
    // No file was named, so the recording is in the log directory. The opened file comes first as
    // a comment line, then the command that opened it, with the argument's name and its value,
    // which has its type in front.
    EXPECT_EQ(*Ks::FileUtil::readTextFile(Ks::PathInfo::logDirectory() / "session.txt"),
              "// /Rig.v3d\nCommands.Start \"Opening\" \"text\" \"string::open\"\n");
}

/// Has a dialog for a number.
class CountingDef : public Ku::CommandDefinition {
public:
    explicit CountingDef(Ku::Info* info) : CommandDefinition(info) {}

    class Counting : public Ku::InteractiveCommand {
    public:
        explicit Counting(Ku::CommandDefinition* definition)
            : InteractiveCommand(definition, Ku::CommandContext::emptyContext()) {
            createCommandInputs();
        }
        Ku::CommandInputSet* onCreateCommandInputs() override {
            // Static, because the input keeps being used after this method has returned and was
            // given this address.
            static Ku::Info info{L"count", L"Count"};
            auto* const set = Ku::CommandInputSet::make(this);
            Ku::LinearCountCommandInput::make(set, 1, &info);
            return set;
        }
    };
    std::unique_ptr<Ku::CommandBase> onCreateCommand(const Ku::CommandContext&) override {
        return std::make_unique<Counting>(this);
    }
};

/// Opens the dialog and types a number, but doesn't press Return. With 0, types nothing.
void openAndType(int number) {
    Ku::CommandMgr::get()->executeCommand(L"Counting", Ku::CommandContext());
    auto* const command = Ku::InteractiveCommandBaseUtil::activeInteractiveCommand();
    auto* const count = Ks::query<Ku::LinearCountCommandInput>(command->commandInputSet()->find(L"count"));
    // The number isn't set yet: count changes only when takeTyped is called, like a field whose
    // edit is unfinished. Whatever ends the dialog has to call it first, or the number is lost.
    if (number > 0)
        command->getCmdUIData()->takeTyped = [=] { count->change(number, Ku::CommandInputEvent::inDialog); };
}

TEST(CommandTranscripts, KeepWhatTheUserHasTypedWhenAScriptOrAReplayEndsHisDialog) {
    Ku::Info countingInfo(L"Counting", L""), noteInfo(L"Note", L"");
    const CountingDef counting(&countingInfo);
    const NoteDef note(&noteInfo);
    const std::string start = "Commands.Start \"Counting\"\n", commit = "Commands.Start CommitCommand\n";
    const std::string set = "kvn.run('Commands.SetInput count 5')\n",
                      end = "kvn.run('Commands.Start Note')\n";
    // Starting Note ends the open dialog in each case. The user's 7 has to be taken before the
    // commit and gets a line. In the second case the script sets 5 in the user's dialog, so the
    // start and the commit are written but not the 5. In the third the script has opened the
    // dialog itself, and nothing is written.
    const struct {
        bool isUsers;
        int typed;
        std::string script, lines;
    } cases[]{{true, 7, end, start + "Commands.SetInput \"count\" \"7\"\n" + commit},
              {true, 0, set + end, start + commit},
              {false, 0, "kvn.run('Commands.Start Counting')\n" + set + end, ""}};
    for (const auto& each : cases) {
        // Each script runs once directly and once as a replay, and both ways must leave the same
        // lines.
        for (const bool isReplay : {false, true}) {
            const auto folder = Tests::newFolder();
            const auto script = folder / "script.py", steps = folder / "steps.txt";
            Ks::FileUtil::writeFile(script, "import kvn\n" + each.script);
            ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(steps).isOk());
            if (each.isUsers)
                openAndType(each.typed);
            Ks::Status status;
            if (isReplay)
                Ks::TranscriptMgr::get()->replay(script, status);
            else
                Ks::PythonManager::get()->runScriptFile(script, status);
            EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
            Ks::TranscriptMgr::get()->endRecording();
            EXPECT_EQ(*Ks::FileUtil::readTextFile(steps), each.lines) << isReplay << each.script;
        }
    }
}

TEST(CommandTranscripts, BeginWithoutDialogsWhoseStartTheyLack) {
    Ku::Info info(L"Counting", L"");
    const CountingDef counting(&info);
    const std::string start = "Commands.Start \"Counting\"\n";
    const std::pair<int, std::string> cases[]{
        {7, start + "Commands.SetInput \"count\" \"7\"\nCommands.Start CommitCommand\n"},
        {0, start + "Commands.Start CancelCommand\n"}};
    for (const auto& [typed, lines] : cases) {
        const auto before = Tests::newFolder() / "before.txt", steps = Tests::newFolder() / "steps.txt";
        ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(before).isOk());
        openAndType(typed);
        // Starting a second recording ends the open dialog, so the new file can't begin with input
        // for a command whose start it lacks. The dialog's end still goes into the former file: as
        // a commit after a typed 7, as a cancel if nothing was typed.
        ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(steps).isOk());
        EXPECT_FALSE(Ku::InteractiveCommandBaseUtil::activeInteractiveCommand());
        Ks::TranscriptMgr::get()->endRecording();
        EXPECT_EQ(*Ks::FileUtil::readTextFile(before), lines);
        EXPECT_EQ(*Ks::FileUtil::readTextFile(steps), "");
    }
}

}  // namespace
