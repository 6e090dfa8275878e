/*
 * Starts the real program as separate processes, ends them by signals or other means, and checks
 * what a later start finds in the same data folder. The first tests cover recovery of unsaved
 * designs, the middle ones what happens when two programs want one data folder, and the last ones
 * an end forced by the system. Tests usually read a process's output until a known text shows that
 * it has reached the right point, and only then interfere. Files in the data folder, such as logs
 * and the inbox, tell the rest.
 */
#include "Platform/Base/Files.h"
#include "Platform/Data/Service/LocalService.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QDir>
#include <QtCore/QRandomGenerator>
#include <QtCore/QRegularExpression>

#include <sys/wait.h>

#include <csignal>

namespace {

// The folder comes before the words, so that everything after `execute` is left to the commands.
QStringList onData(const std::filesystem::path& data, const QStringList& words) {
    return QStringList{"-data", QString::fromStdString(data.string())} + words;
}

// The program is expected in the same folder as the test executable.
QString program() {
    return QCoreApplication::applicationDirPath() + "/veltra";
}

/// How many programs with this data folder have begun to sign in.
int signIns(const std::filesystem::path& data) {
    // This counts log files, not sign-ins within a file: a log with the text twice still adds one.
    // A missing log folder gives 0 instead of an exception, because the iterator gets an error
    // code, and a file that can't be read adds nothing. Callers that reuse a data folder compare
    // with an earlier count.
    int count = 0;
    std::error_code missing;
    for (const auto& log : std::filesystem::directory_iterator(data / "logs", missing))
        count += Ks::FileUtil::readTextFile(log).value_or("").find("login start") != std::string::npos;
    return count;
}

}  // namespace

/// The environment variable VELTRA_KILLS says how often a test kills the program. This test divides the
/// number by six, since each round takes long. The target `killtest` sets a larger one.
TEST(RecoveryJourney, three_designs_come_back_however_often_the_program_is_killed) {
    // Each design is a different case: Loose is never saved, Holder contains the saved design Pin,
    // and Far belongs to another hub than the one that is active.
    const auto data = Tests::newFolder();
    const QStringList designs{"Loose", "Holder", "Far"};
    // The program prints each part number twice: when it is set, and after the backup with it is written.
    const auto edits = [&](int from, int to) {
        // The designs take turns for each number, with Far last. Once Far has printed a number
        // twice, the backups of the other two with that number are written as well.
        QStringList lines;
        for (int number = from; number < to; ++number) {
            for (const QString& name : designs)
                lines << "Document.Activate " + name
                      << QString("Document.PartNumber new-%1-%2").arg(name).arg(number)
                      << "Commands.Start AutoSaveFilesCommand" << QString("Document.PartNumber")
                      << "Document.Path";
        }
        return lines;
    };
    // `Store.Tree` waits for the upload. The switch would ask about it otherwise.
    const Tests::Outcome saved =
        Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin", "Store.Tree",
                        "Store.PersonalHub 1", "Commands.Start UserHubsCommand hub string::personal",
                        "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Far", "Store.Tree"},
                       data);
    ASSERT_EQ(saved.status, 0) << saved.errors;
    const QString tree = QString::fromStdString(saved.output);
    // Finds the id that stands directly before the given name in the printed tree. The result is
    // empty if the name isn't there.
    const auto lineage = [&](const QString& name) {
        return QRegularExpression(R"re("id": "([^"]+)",\s+"name": ")re" + name + '"').match(tree).captured(1);
    };
    // Only the first round builds the designs this way. The switch of the hub leaves Far open,
    // since `closeDocuments` is `no`.
    QStringList start{"Dashboard.OpenAttachmentCmd " + lineage("Far"),
                      "Commands.Start UserHubsCommand hub string::my-team closeDocuments string::no",
                      "Document.Create VeltraAssetType",
                      "Commands.Start VeltraImportCommand DashboardImportFile string::" + lineage("Pin"),
                      "Dashboard.SaveCmd First Holder",
                      "Document.Create VeltraAssetType",
                      "Document.Rename Loose"};
    // The last number of each design whose backup is known to be written. It is empty in round 0,
    // so nothing is compared there.
    std::map<QString, int> kept;
    // The default 18 gives 3 kills to recover from. A value below 6, or one that is no number,
    // still gives 1.
    const int kills = std::max(1, qEnvironmentVariable("VELTRA_KILLS", "18").toInt() / 6);
    // There is one round more than `kills`, because a round checks what the kill in the round
    // before has left. With 3, the rounds 0 to 3 run, and rounds 1 to 3 compare.
    for (int round = 0; round <= kills; ++round) {
        QProcess run;
        // Each round has its own hundred numbers, for example 200 to 299 in round 2, so a
        // recovered number can't be mistaken for a new edit.
        run.start(program(),
                  onData(data, QStringList("execute") + start + edits(round * 100, round * 100 + 100)));
        QString output;
        // The line break belongs to the search text. Without it, `new-Far-1` would also be found
        // in `new-Far-10`.
        const auto printed = [&](const QString& name, int number) {
            return output.count(QString("new-%1-%2\n").arg(name).arg(number));
        };
        // Killing earlier could hit a design that has no backup from this round yet. If the
        // program ends or stays silent too long, the loop stops and the assertion shows its
        // output.
        while (printed("Far", round * 100) < 2 && run.waitForReadyRead(120000))
            output += run.readAllStandardOutput();
        ASSERT_EQ(printed("Far", round * 100), 2)
            << output.toStdString() << run.readAllStandardError().toStdString();
        for (const auto& [name, number] : kept) {
            // The first match is the recovered number, since `start` prints it before the new
            // edits begin.
            const int found = QRegularExpression("new-" + name + "-(\\d+)").match(output).captured(1).toInt();
            // The kill can fall between the writing of a backup and the line that confirms it. If
            // 202 was confirmed last, 203 may therefore come back, but 201 would be lost work and
            // 204 can't have been reached.
            EXPECT_TRUE(found == number || found == number + 1)
                << name.toStdString() << " " << number << " " << found;
        }
        // Holder must come back together with the design inside it, which `Asset.List` names.
        EXPECT_TRUE(round == 0 || output.contains("Document: Pin")) << output.toStdString();

        // A random delay of up to 399 milliseconds lets the kill hit a different step each time,
        // including the middle of a backup.
        QThread::msleep(QRandomGenerator::global()->bounded(400));
        run.kill();
        run.waitForFinished();
        // What the program printed just before its end is still in the pipe. Without it, the
        // confirmed number would be too low and the comparison in the next round would fail.
        output += run.readAllStandardOutput();
        // From now on the designs come only from the recovery, not from the hub.
        start = QStringList{"AutoSave.Recovery", "Asset.List"};
        for (const QString& name : designs) {
            // Counts up while the next number was printed twice. If 200 to 202 appear twice and
            // 203 once, 202 is kept. The first number needs no check, as the wait above has made
            // sure of it.
            for (kept[name] = round * 100; printed(name, kept[name] + 1) == 2;)
                ++kept[name];
            start << "Document.Activate " + name << "Document.PartNumber";
        }
    }
}

TEST(RecoveryJourney, an_opened_archive_comes_back_whole_until_its_copy_is_deleted) {
    const auto data = Tests::newFolder(), folder = Tests::newFolder();
    const auto file = [&](const char* name) { return QString::fromStdString(folder / name); };
    // The rig contains the pin, so the exported archive has more than one design to bring back.
    Tests::execute({"Document.Create VeltraAssetType", "Document.Save " + file("pin.v3d"),
                    "Document.Create VeltraAssetType",
                    "Commands.Start VeltraImportCommand path string::" + file("pin.v3d"),
                    "Document.Save " + file("rig.v3d"), "KuCommands.ExportCmd " + file("rig.v3z")},
                   data);
    QProcess run;
    // The long sleep keeps the program alive with the archive open until it is killed.
    run.start(program(), onData(data, {"execute", "Document.Open " + file("rig.v3z"),
                                       "Document.PartNumber R-1", "Commands.Start AutoSaveFilesCommand",
                                       "Document.PartNumber", "Sleeper.Sleep 60000"}));
    QString output;
    // The first R-1 comes from setting the number, the second from asking for it after the backup
    // is written.
    while (output.count("R-1") < 2 && run.waitForReadyRead(120000))
        output += run.readAllStandardOutput();
    run.kill();
    run.waitForFinished();
    const auto unpacked = data / "local/temporary/V3z";
    // A killed program can't clean up, so the unpacked files must still be there. The recovered
    // design needs them.
    EXPECT_FALSE(std::filesystem::is_empty(unpacked));
    const auto next = Tests::execute(
        {"AutoSave.Recovery", "Document.PartNumber", "KuCommands.ExportCmd " + file("again.v3z")}, data);
    // The new export succeeds only if the status is 0, which shows that the design is usable as a
    // whole and not just its part number.
    EXPECT_EQ(next.status, 0) << next.errors;
    EXPECT_THAT(next.output, testing::HasSubstr("R-1"));
    // The user deletes the recovery copy.
    std::filesystem::remove_all(data / "recovery");
    // With no recovery copy left, nothing needs the unpacked files any more, and an ordinary start
    // has to remove them.
    Tests::execute({"Document.Create VeltraAssetType"}, data);
    EXPECT_TRUE(std::filesystem::is_empty(unpacked));
}

TEST(RecoveryJourney, a_file_goes_to_the_window_that_has_the_data_folder_and_never_to_a_script) {
    const auto data = Tests::newFolder();
    // The name has a space and a letter outside ASCII, and is passed on as a URL later, so the
    // conversion is tested too. The space is also why the save command puts it in quotes.
    const QString file = QString::fromStdString((Tests::newFolder() / "Gehäuse 1.v3d").string());
    ASSERT_EQ(
        Tests::execute({"Document.Create VeltraAssetType", "Document.Save \"" + file + "\""}, data).status,
        0);
    const QStringList open = onData(data, {"-platform", "offscreen", QUrl::fromLocalFile(file).toString()});
    QProcess script, user;
    script.start(program(), onData(data, {"execute", "Document.Create VeltraAssetType",
                                          "Document.PartNumber ready", "Document.PartNumber",
                                          "Transcripting.WaitWithEvents 6", "Document.PartNumber"}));
    // `peek` leaves the text in the buffer. Reading it here would take it away from the count of
    // "ready" below.
    while (!script.peek(1000).contains("ready") && script.waitForReadyRead(120000)) {
    }
    // `waitForReadyRead` watches only the current read channel, so it must be the error channel
    // before the message can end the wait.
    user.setReadChannel(QProcess::StandardError);
    user.start(program(), open);
    ASSERT_TRUE(user.waitForReadyRead(60000));
    EXPECT_THAT(user.readAllStandardError().toStdString(), testing::HasSubstr("A script is working"));
    // The same object starts the program again below, which works only after the earlier process
    // has ended.
    user.kill();
    user.waitForFinished();
    ASSERT_TRUE(script.waitForFinished(60000));
    // One "ready" comes from setting the number, one from asking for it, and one from asking again
    // after the wait. The third would be missing if the file had replaced the script's design.
    EXPECT_EQ(script.readAllStandardOutput().count("ready"), 3)
        << "the script must still have its own design before it";

    // The runs above may have left logs with a sign-in, so only a higher count shows that the
    // window has got that far.
    const auto before = signIns(data);
    QProcess window;
    window.start(program(), onData(data, {"-platform", "offscreen", "fullTest"}));
    Tests::waitUntil([&] { return signIns(data) > before; });
    user.start(program(), open);
    EXPECT_TRUE(user.waitForFinished(60000)) << "the window must take the file";
    // Exit code 0 means that this start has handed over its file and ended, instead of opening a
    // second window.
    EXPECT_EQ(user.exitCode(), 0);
    user.start(program(), onData(data, {"-platform", "offscreen"}));
    EXPECT_TRUE(user.waitForFinished(60000)) << "the window must come to the front";
    EXPECT_EQ(user.exitCode(), 0);
    window.kill();
    window.waitForFinished();
}

TEST(RecoveryJourney, a_second_start_waits_only_for_a_program_that_is_about_to_end) {
    const auto exiting = Tests::newFolder(), staying = Tests::newFolder(), signingIn = Tests::newFolder();
    // The script builds its marker names from `__file__`, and the test builds them from this path,
    // so both sides must use the same endings.
    const auto script = [](const std::filesystem::path& data) { return data / "scripts/startup/exits.py"; };
    // The script leaves an unsaved design and then exits, which brings up a message box. Its
    // thread has to run before that, as it closes the box once the `.cancel` file appears. The
    // folder `signingIn` gets no script, so its first program isn't about to end.
    for (const auto& data : {exiting, staying}) {
        ASSERT_TRUE(Ks::FileUtil::writeFile(script(data),
                                            "import kvn, os, threading, time\n"
                                            "def cancel():\n"
                                            "    while not os.path.exists(__file__ + '.cancel'):\n"
                                            "        time.sleep(0.1)\n"
                                            "    kvn.Test.Dialog('messageBox', 'close')\n"
                                            "threading.Thread(target=cancel, daemon=True).start()\n"
                                            "kvn.Document.Create('VeltraAssetType')\n"
                                            "kvn.Document.PartNumber('new-1')\n"
                                            "open(__file__ + '.begun', 'w').close()\n"
                                            "kvn.KuCommands.ExitApplicationCmd()")
                        .isOk());
    }
    // For the two folders with a script, `.begun` is written right before the exit command. For
    // the third, the log is the only sign.
    const auto isAsking = [&](const std::filesystem::path& data) {
        return data == signingIn ? signIns(data) > 0
                                 : std::filesystem::exists(script(data).string() + ".begun");
    };
    for (const auto& data : {exiting, staying, signingIn}) {
        QProcess first, second;
        first.start(program(),
                    onData(data, QStringList{"-platform", "offscreen"} +
                                     (data == signingIn ? QStringList() : QStringList("fullTest"))));
        Tests::waitUntil([&] { return isAsking(data); });
        second.start(program(), onData(data, {"-platform", "offscreen"}));
        // While the first program may still end, the second has to hold on. In `signingIn` it may
        // give up at once, so this isn't checked there.
        if (data != signingIn)
            EXPECT_FALSE(second.waitForFinished(8000)) << "the user would have no program after the exit";
        // The kill stands for an exit that goes through. The waiting program must then sign in
        // itself, which adds a log.
        if (data == exiting) {
            const int before = signIns(data);
            first.kill();
            Tests::waitUntil([&] { return signIns(data) > before; });
            EXPECT_GT(signIns(data), before);
        } else {
            // In `staying`, this file makes the script close the message box, so the exit is
            // called off. In `signingIn` nothing reads it, and the second program has to end
            // anyway.
            EXPECT_TRUE(Ks::FileUtil::writeFile(script(data).string() + ".cancel", "").isOk());
            EXPECT_TRUE(second.waitForFinished(60000)) << "the first program stays, and takes over";
            EXPECT_EQ(second.exitCode(), 0);
            EXPECT_EQ(first.state(), QProcess::Running);
        }
        // Pointers are used because a QProcess can't be copied.
        for (QProcess* const each : {&first, &second}) {
            each->kill();
            each->waitForFinished();
        }
    }
}

TEST(RecoveryJourney, a_file_that_comes_while_the_program_ends_waits_for_the_next_one) {
    const auto data = Tests::newFolder(), file = Tests::newFolder() / "Bracket.v3d";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "").isOk());
    // Each file handed over is one JSON file in the inbox. A folder that doesn't exist yet counts
    // as 0.
    const auto waiting = [inbox = QString::fromStdString((data / "data" / "inbox").string())] {
        return QDir(inbox).entryList({"*.json"}).size();
    };
    // This process locks the data folder but doesn't open files, like a program that is closing.
    ASSERT_TRUE(Ks::LocalService::get()->open(data / "data" / "service").isOk());
    QProcess next;
    next.start(program(), onData(data, {"-platform", "offscreen", QString::fromStdString(file.string())}));
    // The request must be in the inbox before the lock is released, or the test would not cover a
    // file that arrives during the end.
    Tests::waitUntil([&] { return waiting() == 1; });
    EXPECT_FALSE(next.waitForFinished(4000))
        << "the new program must wait, since the other one is closing and can't open the file";
    Ks::LocalService::get()->close();
    Tests::waitUntil([&] { return signIns(data) > 0; });
    // At the start of the sign-in the file isn't opened yet, so its request must still be kept.
    EXPECT_EQ(waiting(), 1);
    next.terminate();
    EXPECT_TRUE(next.waitForFinished(60000));
    // This is 128 + 15 = 143, a code the program returns itself. A process that the signal had
    // struck down would not report it.
    EXPECT_EQ(next.exitCode(), 128 + SIGTERM) << "the window must end without a crash";
    EXPECT_EQ(waiting(), 0) << "a file that is left in the inbox would open at a later start";
}

TEST(RecoveryJourney, a_restart_leaves_the_data_to_whoever_came_first_without_a_word) {
    const auto data = Tests::newFolder();
    // The ended process stays in the system's list until its exit status is read, at the end of this test.
    const pid_t predecessor = ::fork();
    // `_exit` ends the copy at once, without running the exit handlers or writing the buffered
    // output of the test program a second time.
    if (predecessor == 0)
        ::_exit(0);
    const QString process = QString::number(predecessor);
    // This process locks the data folder, as if the user had started the program again meanwhile.
    ASSERT_TRUE(Ks::LocalService::get()->open(data / "data" / "service").isOk());
    QProcess next;
    // `-after` names the process that this start is to follow. That one has ended already, so only
    // the lock is in the way.
    next.start(program(), onData(data, {"-platform", "offscreen", "-after", process}));
    EXPECT_TRUE(next.waitForFinished(60000))
        << "the program must end by itself, without a message box that waits for an answer";
    EXPECT_EQ(next.exitCode(), 0);
    EXPECT_FALSE(next.readAllStandardError().contains("already running"));
    // This matters only if the program hasn't ended by itself, for instance because a message box
    // is open.
    next.kill();
    next.waitForFinished();
    ::waitpid(predecessor, nullptr, 0);
    // The lock belongs to the test process, so it would otherwise last into the tests that follow.
    Ks::LocalService::get()->close();
}

TEST(RecoveryJourney, a_restart_empties_the_caches_even_if_the_user_starts_the_program_meanwhile) {
    const auto data = Tests::newFolder(), cache = data / "local" / "web", file = data / "Bracket.v3d";
    std::filesystem::create_directories(cache);
    // This file stands for the cache: once it is gone, the cache has been emptied.
    ASSERT_TRUE(Ks::FileUtil::writeFile(cache / "page", "").isOk());
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "").isOk());
    // What the second program shall open has waited long, as if the user had been asked whether to save.
    ASSERT_TRUE(Ks::FileUtil::writeFile(data / "scripts/startup/restarts.py",
                                        "import kvn, os, time\n"
                                        "data = __file__.partition('/scripts/')[0] + '/data/inbox'\n"
                                        "open(__file__ + '.begun', 'w').close()\n"
                                        "while not any(f.endswith('.json') for f in os.listdir(data)):\n"
                                        "    time.sleep(0.1)\n"
                                        "for file in os.listdir(data):\n"
                                        "    path = data + '/' + file\n"
                                        "    left = open(path).read()\n"
                                        "    open(path, 'w').write(left[:-1] + ', \"noticed\": true}')\n"
                                        "    os.utime(path, (1, 1))\n"
                                        "kvn.Commands.Start('ExitApplicationCommand', 'RestartRequired', "
                                        "'int::1', 'ClearUserCache', 'int::1')")
                    .isOk());
    QProcess first, second;
    auto environment = QProcessEnvironment::systemEnvironment();
    // The platform is set by a variable because a restarted program inherits the environment,
    // whichever arguments it is given.
    environment.insert("QT_QPA_PLATFORM", "offscreen");
    first.setProcessEnvironment(environment);
    first.start(program(), onData(data, {"fullTest"}));
    // The script is now waiting for a request in the inbox, so the second start is sure to come
    // before the restart.
    Tests::waitUntil([&] { return std::filesystem::exists(data / "scripts/startup/restarts.py.begun"); });
    second.start(program(), onData(data, {"-platform", "offscreen", QString::fromStdString(file.string())}));
    EXPECT_TRUE(second.waitForFinished(60000)) << "it must not take the data folder from the restart";
    EXPECT_EQ(second.exitCode(), 0);
    // The script has set the file's time back to 1970. A recent time therefore shows that the
    // request was renewed after that, as it would be ignored for its age otherwise. The size is
    // tested first, so `left[0]` is read only if it exists.
    const auto left = QDir(QString::fromStdString((data / "data/inbox").string())).entryInfoList(QDir::Files);
    EXPECT_TRUE(left.size() == 1 && left[0].lastModified() > QDateTime::currentDateTime().addSecs(-60))
        << "the restarted program opens the file after the sign-in, but ignores old ones";
    Tests::waitUntil([&] { return !std::filesystem::exists(cache / "page"); });
    EXPECT_FALSE(std::filesystem::exists(cache / "page"));
    second.kill();
    second.waitForFinished();
    // The restarted program is no child of this process.
    for (const QString& process : QDir("/proc").entryList(QDir::Dirs)) {
        // The path of the data folder in the command line tells the programs of this test from all
        // others. Entries without a readable command line are passed over.
        QFile words("/proc/" + process + "/cmdline");
        if (words.open(QFile::ReadOnly) && words.readAll().contains(data.string().c_str()))
            ::kill(process.toInt(), SIGKILL);
    }
    first.waitForFinished();
}

TEST(RecoveryJourney, unsaved_work_outlasts_the_end_of_the_users_session) {
    // This script never returns to the program, so the end can't rely on the running command to
    // finish.
    const auto script = Tests::newFolder() / "endless.py";
    const QString begun = QString::fromStdString(script.string() + ".begun");
    ASSERT_TRUE(
        Ks::FileUtil::writeFile(script, "open(__file__ + '.begun', 'w').close()\nwhile True: pass").isOk());
    // The first kind of work keeps handling events, while the second blocks in a script.
    for (const QString& work : {QString("Transcripting.WaitWithEvents 100"),
                                "KuCommands.RunScriptCmd " + QString::fromStdString(script.string())}) {
        const auto data = Tests::newFolder();
        QProcess run;
        run.start(program(),
                  onData(data, {"execute", "Document.Create VeltraAssetType", "Document.Rename Loose",
                                "Document.PartNumber new-1", "Document.PartNumber", work, "Store.Tree"}));
        QString output;
        while (!output.contains("new-1") && run.waitForReadyRead(120000))
            output += run.readAllStandardOutput();
        // The part number is printed before the script starts. Without this wait, the signal could
        // come too early and miss the endless loop.
        if (work.contains("RunScript"))
            Tests::waitUntil([&] { return QFile::exists(begun); });
        run.terminate();
        ASSERT_TRUE(run.waitForFinished(60000)) << output.toStdString();
        EXPECT_NE(run.exitCode(), 0);
        const QString errors = run.readAllStandardError();
        // The signal may arrive just before, during or after the long command, so the name of any
        // of the three neighbouring commands is accepted.
        EXPECT_TRUE(errors.contains("Document.PartNumber") || errors.contains(work) ||
                    errors.contains("Store.Tree"))
            << "it must be said where the script has ended: " << errors.toStdString();
        const Tests::Outcome next =
            Tests::execute({"AutoSave.Recovery", "Document.Activate Loose", "Document.PartNumber"}, data);
        // No command in the run asks for a backup, so the part number can come back only if the
        // program has kept it without being told.
        EXPECT_NE(next.output.find("new-1"), std::string::npos) << next.output << next.errors;
    }
}

TEST(RecoveryJourney, unsaved_work_outlasts_the_display_server) {
    QProcess display;
    // With `-displayfd 1`, Xvfb picks a free display number and writes it to its standard output
    // when it is ready, so the first line serves as both signal and address.
    display.start("Xvfb", {"-displayfd", "1", "-nolisten", "tcp"});
    if (!display.waitForReadyRead(60000))
        GTEST_SKIP() << "this computer has no virtual display: " << display.errorString().toStdString();
    const QString number = QString::fromLatin1(display.readLine()).trimmed();
    const auto data = Tests::newFolder();
    QProcess run;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("DISPLAY", ":" + number);
    run.setProcessEnvironment(environment);
    // The `xcb` platform ties the program to that display. The offscreen one would not notice its
    // end.
    run.start(program(), onData(data, {"-platform", "xcb", "execute", "Document.Create VeltraAssetType",
                                       "Document.Rename Loose", "Document.PartNumber new-1",
                                       "Document.PartNumber", "Transcripting.WaitWithEvents 100"}));
    QString output;
    while (!output.contains("new-1") && run.waitForReadyRead(120000))
        output += run.readAllStandardOutput();
    display.kill();
    display.waitForFinished();
    // Nobody signals the program here. Losing the display must be enough to end it.
    ASSERT_TRUE(run.waitForFinished(60000)) << output.toStdString();
    const Tests::Outcome next =
        Tests::execute({"AutoSave.Recovery", "Document.Activate Loose", "Document.PartNumber"}, data);
    EXPECT_NE(next.output.find("new-1"), std::string::npos) << next.output << next.errors;
}

TEST(RecoveryJourney, a_closing_function_that_never_returns_keeps_no_program_that_the_system_ends) {
    const auto script = Tests::newFolder() / "closing.py";
    // Both prints are flushed, or the text could stay in Python's buffer while the test waits for
    // it. The sleep of 600 seconds is far longer than the test's patience.
    ASSERT_TRUE(Ks::FileUtil::writeFile(script,
                                        "import kvn, time\n"
                                        "def wait():\n"
                                        "    print('closing', flush=True)\n"
                                        "    time.sleep(600)\n"
                                        "kvn.Scripts.OnClosing(wait)\nprint('begun', flush=True)")
                    .isOk());
    // The signal comes while the function runs, or before it is called.
    for (const QStringList& work : {QStringList(), QStringList("Transcripting.WaitWithEvents 600000")}) {
        QProcess run;
        run.start(program(), onData(Tests::newFolder(),
                                    QStringList{"execute", "KuCommands.RunScriptCmd " +
                                                               QString::fromStdString(script.string())} +
                                        work));
        QString output;
        // Without further work the script's end leads straight to the closing function, so
        // "closing" shows that it runs. With the long wait, "begun" shows only that it is
        // registered.
        while (!output.contains(work.empty() ? "closing" : "begun") && run.waitForReadyRead(120000))
            output += run.readAllStandardOutput();
        run.terminate();
        EXPECT_TRUE(run.waitForFinished(60000)) << output.toStdString();
        output += run.readAllStandardOutput();
        // The function must be called once in both cases: a signal during the call must not start
        // it again, and a signal before it must not skip it.
        EXPECT_EQ(output.count("closing"), 1) << output.toStdString();
        run.kill();
        run.waitForFinished();
    }
}
