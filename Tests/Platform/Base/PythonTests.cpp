/*
 * Runs Python scripts within the program and checks what they print, which status they end with
 * and what they leave behind, such as threads, signal handlers, open files and the current folder.
 * Text commands, built here as global or local objects, link the two sides: scripts call them
 * through kvn and kvn_ui, and some commands call Python functions in return. What a script stores
 * in the kvn module is still there for the next one, and several tests use this to reach the
 * threads of an earlier script.
 */
#include "Platform/Base/Python.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/PythonAutorunScripts.h"
#include "Tests/Support/TestSupport.h"

#include <sys/time.h>

#include <csignal>

namespace {

// Puts "|" between its parameters and "!" at the end if the flag is given, so the result shows
// exactly how a call was split into parameters and flags.
const Ks::TextCommandFunction join("PythonTest", "Join", "[word ...] [/<flag>] Joins its parameters", "",
                                   [](const auto& parameters) {
                                       Ks::IString text;
                                       for (int i = 0; i < parameters.parameters(); ++i)
                                           text += (i ? L"|" : L"") + parameters[i];
                                       return Ks::TextCommandResult(
                                           0, text + (parameters.hasFlag("loud") ? L"!" : L""));
                                   });
// The name is required; what follows the bar, a whole number and the flags, may be left out. This
// refers to the command above, which is built first because it stands first in the file.
const Ks::PythonTextCommandInfo joinCall(join, {.arguments = "s|iO",
                                                .keywords = {"name", "count", "flags"},
                                                .flags = {"loud"},
                                                .result = 's',
                                                .module = "kvn_ui",
                                                .function = "join"});
// The status other than 0 makes the call raise a CommandError with this text in Python.
const Ks::TextCommandFunction fail("PythonTest", "Fail", "Fails", "", [](const auto&) {
    return Ks::TextCommandResult(1, L"It does not work today.");
});
const Ks::TextCommandFunction callBack("PythonTest", "CallBack", "<function> Calls a function", "",
                                       [](const auto& parameters) {
                                           // The function arrives as an ordinary text parameter,
                                           // from which the callback finds it again.
                                           const Ks::PythonCallback function{parameters[0]};
                                           function(Ks::JSONNode(R"({"event": "moved", "by": [1, 2.5]})"));
                                           return Ks::TextCommandResult();
                                       });

/// Runs the script and returns its output.
std::string script(std::string_view code, Ks::Status& status, const std::string& name = "<script>") {
    // The output comes in pieces while the script runs and is joined here. The tests that go on
    // after an expected error clear the status themselves.
    std::string printed;
    Ks::PythonManager::get()->runScript(code, status, name,
                                        [&](const Ks::IString& text) { printed += Ks::ToHString(text); });
    return printed;
}

/// Cancels all long work as soon as its Cancel button would appear.
struct ImpatientUser {
    ImpatientUser() {
        Ks::LongWork::showWith([](const Ks::IString&, Ks::Progress& progress) {
            progress.cancel();
            return std::make_unique<QObject>();
        });
    }
    // The cancelling ends with the life of this object, so its scope decides which work is cut
    // short.
    ~ImpatientUser() { Ks::LongWork::showWith(nullptr); }
};

TEST(Python, CallsTextCommandsInEveryForm) {
    Ks::Status status;
    // The raw string leaves the backslashes to Python. The quotes, the backslash and the /x in the
    // second call must arrive as plain text of one parameter, and in the fourth "/loud" is text
    // while the flag comes separately, hence "/loud!". The last line prints half of a surrogate
    // pair, which can't be encoded and becomes "?".
    EXPECT_EQ(script(R"(
import kvn, kvn_ui
print(kvn.run('PythonTest.Join a "b c"'))
print(kvn.PythonTest.Join('say "hi" \\ /x', 3))
print(kvn_ui.join(name='Tür', flags='loud'))
print(kvn.call('PythonTest.Join', '/loud', flags=['loud']))
def moved(change): print(change['event'], change['by'][1])
kvn.PythonTest.CallBack(moved)
print('t\udce4r')
)",
                     status),
              "a|b c\nsay \"hi\" \\ /x|3\nTür!\n/loud!\nmoved 2.5\nt?r\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
}

TEST(Python, ItsOwnToolsUnderstandTheModules) {
    Ks::Status status;
    // The stack must hold the script's own frame and no other. The command group must not claim to
    // have an attribute __wrapped__, since inspect follows that name to look for a wrapped
    // function.
    EXPECT_EQ(script("import inspect, kvn, pydoc\nprint(len(inspect.stack()), 'All text commands' in "
                     "pydoc.render_doc(kvn), "
                     "hasattr(kvn.PythonTest, '__wrapped__'))",
                     status),
              "1 True False\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
}

TEST(Python, ScriptsThatStartWithTheProgramMayKeepItOpen) {
    const auto folder = Ks::PathInfo::scriptsDirectory() / "startup";
    std::filesystem::create_directories(folder);
    // The broken script runs first. That the handlers of the second one are called below proves
    // that the error didn't stop the rest.
    Ks::FileUtil::writeFile(folder / "1 broken.py", "nonsense(");
    // The first function answers False, which keeps the program open, then None, which lets it
    // close. On the third call its list is empty and pop raises an error. The second function
    // shows that a handler may also take a parameter.
    Ks::FileUtil::writeFile(folder / "2 backup.py",
                            "import kvn\nanswers = [False, None]\n"
                            "kvn.Scripts.OnClosing(lambda: answers.pop(0))\n"
                            "kvn.Scripts.OnClosing(lambda news: None)\n");
    auto* scripts = Ks::PythonAutorunScripts::get();
    EXPECT_THAT(Ks::ToHString(scripts->run().toString()),
                testing::AllOf(testing::StartsWith("1 broken.py"), testing::HasSubstr("SyntaxError")));
    Ks::Status status;
    EXPECT_FALSE(scripts->fireClosingDown(status));
    EXPECT_TRUE(status.isError()) << "the user must be told why the program stays open";
    status.clear();
    EXPECT_TRUE(scripts->fireClosingDown(status))
        << "the script has finished its work, so the program can close";
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_TRUE(scripts->fireClosingDown(status)) << "an error in a script must not keep the program open";
    EXPECT_THAT(Ks::ToHString(status.toString()), testing::HasSubstr("pop from empty list"));
    std::filesystem::remove_all(folder);
}

TEST(Python, AfterAScriptHasEndedTheProgramTheNextStartRunsNone) {
    const auto folder = Ks::PathInfo::scriptsDirectory() / "startup";
    std::filesystem::create_directories(folder);
    for (const char* const file : {"fatal.py", "other.py"})
        Ks::FileUtil::writeFile(folder / file, "import os\nos._exit(3)");
    auto* const scripts = Ks::PythonAutorunScripts::get();
    // The script ends a child process, so the test itself survives. Whatever reminds the next
    // start of it has to be kept outside that process.
    EXPECT_EXIT(scripts->run(), testing::ExitedWithCode(3), "");
    // Either script would end the test program if it ran here. The result names the one that was
    // running at the time.
    EXPECT_THAT(Ks::ToHString(scripts->run().toString()), testing::StartsWith("fatal.py"));
    std::filesystem::remove_all(folder);
}

TEST(Python, ErrorsNameTheScriptAndItsLine) {
    Ks::Status status;
    EXPECT_EQ(script("import kvn\nprint('before')\nkvn.PythonTest.Fail()\n", status, "broken.py"),
              "before\n");
    EXPECT_THAT(Ks::ToHString(status.toString()),
                testing::AllOf(testing::HasSubstr("broken.py\", line 3"),
                               testing::HasSubstr("It does not work today.")));

    // The second code contains null characters, so its length is given: six characters of text and
    // two nulls make 8. The last one shows that leaving with a number other than 0 counts as an
    // error, while a plain exit() below doesn't.
    const std::pair<std::string_view, const char*> cases[] = {
        {"x = (", "SyntaxError"},
        {{"x = 1\n\0\0", 8}, "<script> is damaged"},
        {"import kvn_ui\nkvn_ui.join()", "needs name"},
        {"import kvn_ui\nkvn_ui.join('a', colour=1)", "takes name, count, flags"},
        {"import kvn_ui\nkvn_ui.join('a', 'b')", "count must be a number"},
        {"import kvn\nkvn.run('PythonTest.Join Gr\\udcf6n')", "Only names in UTF-8 are found"},
        {"exit(3)", "SystemExit"}};
    for (const auto& [code, message] : cases) {
        status.clear();
        script(code, status);
        EXPECT_THAT(Ks::ToHString(status.toString()), testing::HasSubstr(message)) << code;
    }
    status.clear();
    script("exit()", status);
    EXPECT_TRUE(status.isOk());
}

TEST(Python, FilesThatAScriptHasNotClosedAreCompleteAtItsEnd) {
    const Ks::TemporaryFile file("txt");
    Ks::Status status;
    // The function refers to the script's globals and these refer to the function. Because of this
    // circle the file isn't closed by itself when the script ends, and its text would stay in the
    // buffer.
    const auto write = [&](const std::string& path) {
        script("list = open('" + path + "', 'w')\ndef add(text): list.write(text)\nadd('all')\n", status);
    };
    write(file.path().string());
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(Ks::FileUtil::readTextFile(file.path()), "all");
    script("import zipfile\nzip = zipfile.ZipFile('" + file.path().string() +
               "', 'w')\ndef add(name): zip.writestr(name, name)\nadd('all')\n",
           status);
    // These bytes start the closing record of a zip archive, which is written when the archive is
    // closed.
    EXPECT_THAT(Ks::FileUtil::readTextFile(file.path()).value_or(""), testing::HasSubstr("PK\5\6"));
    // This device can be opened, but each write to it fails. As the text is buffered, the error
    // appears only when the file is completed after the last line of the script, and it must still
    // reach the status.
    write("/dev/full");
    EXPECT_THAT(Ks::ToHString(status.toString()), testing::HasSubstr("No space left"));
    status.clear();
    // The failure belongs to the former script and must not come up again in the next one.
    script("", status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
}

TEST(Python, AProcessThatAScriptForksCompletesItsOwnFilesAndKeepsThoseOfTheProgram) {
    // This is the folder where the program keeps its temporary files. A child that ends must not
    // remove it, as the program still needs it.
    const auto temporary = Ks::TemporaryFile::generate("", "").parent_path();
    std::filesystem::current_path(Tests::newFolder());
    Ks::Status status;
    // The child forked in the thread just returns from its function and must end with 0. The one
    // forked by the main thread leaves with 3 without closing its file, whose text must still
    // arrive. The parent prints both codes, and no child may go on with the rest of the program.
    EXPECT_EQ(script(R"(
import os, sys, threading
def tell(child): print(os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]))
def fork():
    if child := os.fork(): tell(child)
thread = threading.Thread(target=fork)
thread.start()
thread.join()
if child := os.fork():
    tell(child)
else:
    words = open('words', 'w')
    words.write('all')
    sys.exit(3)
)",
                     status),
              "0\n3\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(Ks::FileUtil::readTextFile("words"), "all");
    EXPECT_TRUE(std::filesystem::exists(temporary));
}

TEST(Python, OtherThreadsOfAScriptReachTheProgram) {
    Ks::Status status;
    // The first thread is served while the main thread of the script keeps calling a command, the
    // second while it is blocked in join. If the command waited for the main thread of the script,
    // the second case would never end.
    EXPECT_EQ(script(R"(
import kvn, threading, time
heard = []
thread = threading.Thread(target=lambda: heard.append(kvn.PythonTest.Join('from aside')))
thread.start()
while thread.is_alive(): kvn.run('PythonTest.Wait')
thread = threading.Thread(target=lambda: heard.append(kvn.PythonTest.Join('joined')))
thread.start()
thread.join()
print(heard)
)",
                     status),
              "['from aside', 'joined']\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
}

TEST(Python, WhatAScriptDoesToSignalsHindersNeitherItsThreadsNorTheProgram) {
    // A signal handler may write to this type, and a static variable can be used without a
    // capture, which a plain function pointer doesn't allow.
    static volatile std::sig_atomic_t asked = 0;
    const auto before = std::signal(SIGTERM, [](int) { asked = 1; });
    Ks::Status status;
    // The script blocks one signal, ignores two and starts an alarm of ten minutes. The join gives
    // up after 60 seconds, so a thread that hangs leaves out the word "joined" and doesn't block
    // the test.
    EXPECT_EQ(script(R"(
import kvn, signal, threading
signal.pthread_sigmask(signal.SIG_BLOCK, [signal.SIGURG])
for each in signal.SIGURG, signal.SIGTERM: signal.signal(each, signal.SIG_IGN)
signal.setitimer(signal.ITIMER_REAL, 600)
thread = threading.Thread(target=lambda: print(kvn.PythonTest.Join('joined')))
thread.start()
thread.join(60)
)",
                     status),
              "joined\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    // The program's own handler must be in place again, although the script had set the signal to
    // be ignored.
    std::raise(SIGTERM);
    EXPECT_EQ(asked, 1);
    itimerval alarm{};
    EXPECT_EQ(::getitimer(ITIMER_REAL, &alarm), 0);
    // Both parts are 0 when no alarm is running, so the one of the script was stopped.
    EXPECT_EQ(alarm.it_value.tv_sec + alarm.it_value.tv_usec, 0);
    std::signal(SIGTERM, before);
}

TEST(Python, AScriptCanRestoreWhatTheProgramDoesAtASignal) {
    static volatile std::sig_atomic_t asked = 0;
    const auto before = std::signal(SIGTERM, [](int) { asked = asked + 1; });
    Ks::Status status;
    // Python hands out the original handler in two ways, by getsignal and as the result of signal.
    // In each round the restored handler hears one signal and the next is ignored, so two are
    // counted. The child then takes the default action and must die of the signal; if it survived,
    // it would leave with 0 and the script would print False.
    EXPECT_EQ(script(R"(
import os, signal
for original in signal.getsignal(signal.SIGTERM), signal.signal(signal.SIGTERM, signal.SIG_IGN):
    signal.signal(signal.SIGTERM, original)
    signal.raise_signal(signal.SIGTERM)
    signal.signal(signal.SIGTERM, signal.SIG_IGN)
    signal.raise_signal(signal.SIGTERM)
child = os.fork()
if not child:
    signal.signal(signal.SIGTERM, signal.SIG_DFL)
    signal.raise_signal(signal.SIGTERM)
    os._exit(0)
print(os.WTERMSIG(os.waitpid(child, 0)[1]) == signal.SIGTERM)
)",
                     status),
              "True\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(asked, 2);
    std::signal(SIGTERM, before);
}

TEST(Python, AFileGetsNoSignalsThatAFormerScriptWantedToHear) {
    const Ks::TemporaryFile file("txt");
    Ks::Status status;
    // Python writes to this descriptor whenever a signal arrives. Once the socket is closed, its
    // number is free for another file.
    script(
        "import signal, socket\nends = socket.socketpair()\nends[0].setblocking(False)\n"
        "signal.set_wakeup_fd(ends[0].fileno())",
        status);
    // Nine files are opened so that one of them is likely to get the old number, and the pause
    // leaves time for signals to arrive. A byte written by mistake would end up in the file.
    script(
        "import time\nfiles = [open('" + file.path().string() + "', 'a') for _ in range(9)]\ntime.sleep(0.3)",
        status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(Ks::FileUtil::readTextFile(file.path()), "");
}

TEST(Python, WhatAThreadRaisesFailsItsScriptAndIsShownAfterItsEnd) {
    Ks::Status during, after, late;
    script(
        "import threading\ndef work(): raise ValueError('in the thread')\n"
        "thread = threading.Thread(target=work)\nthread.start()\nthread.join()",
        during);
    EXPECT_THAT(Ks::ToHString(during.toString()), testing::HasSubstr("ValueError: in the thread"));

    // Failures that come after the end of their script are collected here, as there is no status
    // left to put them in.
    Ks::PythonManager::get()->showLate([&](const Ks::Status& failure) { late += failure; });
    // The outer thread waits for an event, so the script ends before anything fails. Then a
    // command fails in the inner thread and an error follows in the outer one. The thread that
    // just calls exit is no failure.
    script(
        "import kvn, threading\nkvn.go = threading.Event()\n"
        "def begin():\n"
        "    kvn.go.wait()\n"
        "    inner = threading.Thread(target=kvn.PythonTest.Fail)\n"
        "    inner.start()\n    inner.join()\n    raise ValueError('in the outer thread')\n"
        "kvn.outer = threading.Thread(target=begin)\nkvn.outer.start()\n"
        "threading.Thread(target=exit).start()",
        after);
    EXPECT_TRUE(after.isOk()) << Ks::ToHString(after.toString());
    // The next script is not to blame, even if it runs when the threads fail.
    script("import kvn\nkvn.go.set()\nkvn.outer.join()", after);
    EXPECT_TRUE(after.isOk()) << Ks::ToHString(after.toString());
    // The late failures wait for the event loop, so they have to be fetched before the check.
    Ks::Application::get()->runPending();
    for (const char* raised : {"CommandError: It does not work today.", "ValueError: in the outer thread"})
        EXPECT_THAT(Ks::ToHString(late.toString()), testing::HasSubstr(raised));
    // The function above refers to a local variable and must not be called after this test.
    Ks::PythonManager::get()->showLate({});
}

TEST(Python, AThreadThatOutlivesItsScriptStopsNoOther) {
    Ks::Status status;
    // The thread calls into the program without a pause, while a hundred short scripts start and
    // end beside it. None of them may be interrupted on its account, nor it by them.
    script(R"(
import _kvn, kvn, threading
kvn.ended = threading.Event()
def work():
    while not kvn.ended.is_set(): _kvn.form('PythonTest.Join')
kvn.thread = threading.Thread(target=work)
kvn.thread.start()
)",
           status);
    for (int i = 0; i < 100; ++i)
        script("pass", status);
    script("import kvn\nkvn.ended.set()\nkvn.thread.join()", status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
}

TEST(Python, WhatAScriptPrintsIsHeardWhileItRuns) {
    std::vector<std::string> heard;
    // The command is local because it counts what this test has heard so far, including what the
    // running script has printed.
    const Ks::TextCommandFunction count("PythonTest", "Heard", "Counts what was heard", "", [&](const auto&) {
        return Ks::TextCommandResult(0, std::to_wstring(heard.size()));
    });
    Ks::Status status;
    // Each element is one delivery: a whole line at once, though print writes it in parts, and an
    // unfinished line on a flush. Two deliveries have been made when the command counts, so it
    // returns 2, and printing that makes three. The loop then waits for the fourth, from the
    // thread, and the rest comes at the end without a line break.
    Ks::PythonManager::get()->runScript(
        "import kvn, threading\nprint('one', 'line')\nprint('a part', end='', flush=True)\n"
        "print(kvn.run('PythonTest.Heard'))\n"
        "threading.Thread(target=print, args=['from aside']).start()\n"
        "while kvn.run('PythonTest.Heard') == '3': pass\n"
        "print('rest', end='')",
        status, "<script>", [&](const Ks::IString& text) { heard.push_back(Ks::ToHString(text)); });
    EXPECT_THAT(heard, testing::ElementsAre("one line\n", "a part", "2\n", "from aside\n", "rest"));
}

TEST(Python, TheUserCanEndAScriptWhateverItDoes) {
    const Ks::TextCommandFunction read("PythonTest", "Read", "Takes its time", "", [&](const auto&) {
        Ks::LongWork::run(L"Reading",
                          [](Ks::Progress&) { std::this_thread::sleep_for(std::chrono::milliseconds(400)); });
        return Ks::TextCommandResult();
    });
    const Ks::TextCommandFunction wait("PythonTest", "WaitForOthers", "Waits a moment", "", [](const auto&) {
        Ks::waitFor([] { return false; }, 1000);
        return Ks::TextCommandResult();
    });
    const ImpatientUser user;
    // The cases differ in where the script is stuck: in a command, in pure Python, between many
    // short commands, in a system call, in a lock or in another process. None would end in
    // reasonable time by itself.
    for (const char* work :
         {"kvn.run('PythonTest.WaitForOthers')", "while True: pass", "while True: kvn.run('PythonTest.Join')",
          "while True: kvn.run('PythonTest.Read')", "import time\ntime.sleep(1000)",
          "import threading\nthreading.Event().wait()", "import queue\nqueue.SimpleQueue().get()",
          "import subprocess\nsubprocess.run(['sleep', '1000'])",
          "import subprocess\nsubprocess.run(['sleep', '1000'], capture_output=True)"}) {
        Ks::Status status;
        // What was printed before the cancel must not get lost.
        EXPECT_EQ(script(std::string("import kvn\nprint('begun')\n") + work, status), "begun\n");
        EXPECT_TRUE(Ks::LongWork::wasCancelled(status)) << work;
    }

    auto* const startup = Ks::PythonAutorunScripts::get();
    Ks::Status status;
    // The first closing call sleeps for 1000 seconds and is cancelled; later ones take no time, as
    // the list is empty then. Cancelling must let the program close and must not look like an
    // error of the script.
    script(
        "import kvn, time\nnaps = [1000]\n"
        "kvn.Scripts.OnClosing(lambda: time.sleep(naps.pop() if naps else 0))",
        status);
    EXPECT_TRUE(startup->fireClosingDown(status));
    EXPECT_THAT(Ks::ToHString(status.toString()), testing::Not(testing::HasSubstr("KeyboardInterrupt")));
}

TEST(Python, OnlyTheRunningScriptItselfCanStartAnother) {
    Ks::Status status, refused;
    // The timer fires while the script below sleeps, since the event loop goes on during scripts.
    // A start from there doesn't come from the running script and is refused.
    QTimer::singleShot(0, [&] { script("pass", refused); });
    script("import time\ntime.sleep(0.3)", status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_THAT(Ks::ToHString(refused.toString()), testing::HasSubstr("Another script is still running"));
}

TEST(Python, ACancelledScriptTakesItsThreadsWithItButNoOthers) {
    // Each run of this code adds a thread that works until the shared event is set. The first
    // script leaves its thread running, the second waits for its own and is cancelled.
    const std::string work = R"(
import kvn, threading
def work(name):
    while not kvn.ended.is_set(): kvn.PythonTest.Join(name)
kvn.threads.append(threading.Thread(target=work, args=['busy'], daemon=True))
kvn.threads[-1].start()
)";
    Ks::Status status, cancelled;
    script("import kvn, threading\nkvn.ended, kvn.threads = threading.Event(), []" + work, status);
    {
        const ImpatientUser user;
        script(work + "kvn.threads[-1].join()", cancelled);
    }
    EXPECT_TRUE(Ks::LongWork::wasCancelled(cancelled));
    // The event isn't set yet, so the thread at index 1 can only have ended through the cancel,
    // while the one at 0 must still be alive. It is set afterwards to end that one too.
    EXPECT_EQ(script("import kvn\nkvn.threads[1].join(60)\n"
                     "print([thread.is_alive() for thread in kvn.threads])\n"
                     "kvn.ended.set()\nkvn.threads[0].join()",
                     status),
              "[True, False]\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
}

/// The function that a script has left for events.
std::optional<Ks::PythonCallback> follower;
const Ks::TextCommandFunction follow("PythonTest", "Follow", "<function> Keeps a function", "",
                                     [](const Ks::TextCommandParameters& parameters) {
                                         // A new function takes the place of the former one. The
                                         // tests release it when they are done, so that it doesn't
                                         // outlive them.
                                         follower.emplace(parameters[0]);
                                         return Ks::TextCommandResult();
                                     });

TEST(Python, AScriptOrItsFunctionCanChangeTheCurrentFolderOnlyForItself) {
    const auto before = std::filesystem::current_path(), folder = Tests::newFolder();
    Ks::Status status;
    // The nested script moves to another folder, yet the outer one must still print "/". The last
    // folder it chooses is the one its function must find later, which is why the function can
    // write moves.txt by its bare name.
    const std::string outer =
        "import kvn, os\nos.chdir('/')\nkvn.PythonTest.Inside()\nprint(os.getcwd())\n"
        "os.chdir('" +
        folder.string() +
        "')\ndef follow():\n    open('moves.txt', 'w').close()\n    os.chdir('/')\n"
        "kvn.PythonTest.Follow(follow)";
    // Starting a script is allowed here, because the command is called by the running script
    // itself.
    const Ks::TextCommandFunction inside("PythonTest", "Inside", "", "", [&](const auto&) {
        script("import os\nos.chdir('" + folder.string() + "')", status);
        return Ks::TextCommandResult();
    });
    EXPECT_EQ(script(outer, status), "/\n");
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    // Both scripts have ended, so the program is back in the folder it had before.
    EXPECT_EQ(std::filesystem::current_path(), before);
    ASSERT_TRUE(follower);
    (*follower)(Ks::JSONNode());
    follower.reset();
    EXPECT_EQ(std::filesystem::current_path(), before);
    EXPECT_TRUE(std::filesystem::exists(folder / "moves.txt"));
}

TEST(Python, AFunctionForEventsThatAlwaysFailsIsShownOnce) {
    std::string written;
    std::vector<std::string> shown;
    Ks::PythonManager::get()->showLate(
        [&](const Ks::Status& failure) { shown.push_back(Ks::ToHString(failure.toString())); },
        [&](const Ks::IString& text) { written += Ks::ToHString(text); });
    Ks::Status status;
    script(
        "import kvn\ndef fail():\n    print('moved')\n    raise KeyError('third')\n"
        "kvn.PythonTest.Follow(fail)",
        status);
    ASSERT_TRUE(follower) << Ks::ToHString(status.toString());
    // All three events call the function, so "moved" is written each time, but the error is
    // reported with the first one. In the text it stands between the first and the second "moved".
    for (int event = 0; event < 3; ++event)
        (*follower)(Ks::JSONNode());
    follower.reset();
    Ks::PythonManager::get()->showLate({});
    EXPECT_THAT(shown, testing::ElementsAre(testing::HasSubstr("KeyError: 'third'")));
    EXPECT_THAT(written, testing::ContainsRegex("^moved\n(.*\n)+KeyError: 'third'\nmoved\n"));
}

TEST(Python, AFunctionForEventsThatNeverEndsIsNotCalledAgain) {
    Ks::Status status;
    script(
        "import kvn\nkvn.calls = 0\ndef loop():\n    kvn.calls += 1\n    while True: pass\n"
        "kvn.PythonTest.Follow(loop)",
        status);
    ASSERT_TRUE(follower) << Ks::ToHString(status.toString());
    const ImpatientUser user;
    // The first call is ended by the impatient user. The other two must return at once without
    // entering the function, so its counter stays at 1.
    for (int event = 0; event < 3; ++event)
        EXPECT_TRUE((*follower)(Ks::JSONNode()));
    follower.reset();
    EXPECT_EQ(script("import kvn\nprint(kvn.calls)", status), "1\n");
}

TEST(Python, AScriptWithoutEndLetsTheProgramLeave) {
    // While this object exists, the program counts as closing. Nobody cancels here, so the scripts
    // must be ended on that ground alone, and without an error.
    const Ks::OperationContextSetter closing(Ks::OperationContext::eApplicationClosing, L"Exit");
    for (const char* work : {"while True: kvn.run('PythonTest.Wait')",
                             "waiting = threading.Thread(target=threading.Event().wait, daemon=True)\n"
                             "waiting.start()\nwaiting.join()"}) {
        Ks::Status status;
        EXPECT_EQ(script(std::string("import kvn, threading\nprint('begun')\n") + work, status), "begun\n");
        EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    }
}

// Keeps events going for 10 ms, as its condition never comes true. Tests further up can call it
// because global objects of this file are built before the first test runs.
const Ks::TextCommandFunction wait("PythonTest", "Wait", "Lets the program go on", "", [](const auto&) {
    Ks::waitFor([] { return false; }, 10);
    return Ks::TextCommandResult();
});

}  // namespace
