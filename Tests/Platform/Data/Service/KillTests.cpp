/*
 * Checks the service across process borders: who may use a folder, what survives a kill, and that
 * nothing is hashed any more at exit. The tests of LocalServiceProcesses start those of
 * OtherProgram by name in a second process, which finds its folder in an environment variable. The
 * two talk through standard output, where a line that begins with "@" is a message. What the
 * writer has reported as saved is noted, and must be readable after the last kill.
 */
#include "Platform/Base/Files.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Tests/Platform/Data/OtherProgram.h"

#include <QtCore/QRandomGenerator>

#include <fstream>
#include <iostream>

using namespace Ks;

namespace {

using Tests::contentOf;
using Tests::folderVariable;
using Tests::OtherProgram;

// These tests are the tasks of the other process. They run only inside OtherProgram.

TEST(OtherProgram, DISABLED_Opens) {
    const Status status = LocalService::get()->open(qEnvironmentVariable(folderVariable).toStdString(), 0);
    std::cout << "@" << (status.isOk() ? "open" : status.codes().front().code()) << std::endl;
    // Waits for input that the parent doesn't send, so the process lives and holds the folder
    // until it is killed.
    std::cin.get();
}

TEST(OtherProgram, DISABLED_Writes) {
    LocalService& service = *LocalService::get();
    ASSERT_TRUE(service.open(qEnvironmentVariable(folderVariable).toStdString(), 10000).isOk());
    service.signIn(service.localUserId());
    const HString folderId = service.projects(service.hubs().at(0).id).at(0).rootFolderId;
    std::cout << "@ready" << std::endl;
    // Two threads run this endless loop. Each has a file named after its seed, so that they don't
    // overwrite each other's content.
    const auto work = [&](unsigned seed) {
        const auto file = Tests::dataFolder() / std::to_string(seed);
        std::minstd_rand random(seed);
        for (;;) {
            const auto items = service.items(folderId);
            Store::NewVersion version;
            version.folderId = folderId;
            version.name = "design " + std::to_string(random() % 50);
            version.shareFile = random() % 2;
            if (!items.empty() && random() % 3)
                version.itemId = items[random() % items.size()].id;
            const unsigned content = unsigned(random());
            FileUtil::writeFile(file, contentOf(content));
            version.file = file;
            Store::Version created;
            // A version is reported only after it was added successfully, so each reported line is
            // a promise that a kill may not break. The number lets the parent compute the content
            // again.
            if (service.addVersion(version, created).isOk())
                std::cout << ("@" + created.id + " " + std::to_string(content) + "\n") << std::flush;
            if (random() % 4 == 0 && !items.empty())
                service.renameItem(items.back().id, "renamed " + std::to_string(random() % 1000));
            if (random() % 8 == 0 && !items.empty())
                service.trashItem(items.front().id);
        }
    };
    std::thread(work, QRandomGenerator::global()->generate()).detach();
    work(QRandomGenerator::global()->generate());
}

TEST(OtherProgram, DISABLED_EndsAfterAFailedSave) {
    // 300 << 20 is 314,572,800 bytes, large enough that hashing may still run when exit is called.
    constexpr std::uintmax_t size = 300 << 20;
    static const auto file = Tests::newFolder() / "Large.v3d";
    std::ofstream(file).close();
    std::filesystem::resize_file(file, size);
    // Runs after the destructors of the static objects that are created below.
    std::atexit([] {
        std::error_code ignored;
        // If one of the program's descriptors still leads to the file, the exit code becomes 2,
        // and the parent's test fails.
        for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd")) {
            if (std::filesystem::read_symlink(open, ignored) == file)
                ::_exit(2);
        }
    });
    Store::hashAhead()(file, 0, size);
    std::exit(0);
}

TEST(LocalServiceProcesses, NoFileIsHashedAnyMoreWhenTheProgramEnds) {
    OtherProgram program("EndsAfterAFailedSave", Tests::newFolder());
    ASSERT_TRUE(program.process.waitForFinished());
    EXPECT_EQ(program.process.exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(program.process.exitCode(), 0);
}

TEST(LocalServiceProcesses, OnlyOneProgramUsesAFolder) {
    const auto folder = Tests::newFolder();
    LocalService& service = *LocalService::get();
    ASSERT_TRUE(service.open(folder).isOk());
    // The temporary object lives until the end of this statement, so its process is gone before
    // the folder is closed.
    EXPECT_EQ(OtherProgram("Opens", folder).line(), "ALREADY_RUNNING");
    service.close();

    OtherProgram former("Opens", folder);
    ASSERT_EQ(former.line(), "open");
    EXPECT_TRUE(service.open(folder).matchingError("ALREADY_RUNNING"));
    // A restarted program waits until the previous one has ended.
    std::thread end([id = former.process.processId()] {
        // The delay lets open() below meet a folder that is still in use.
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        ::kill(pid_t(id), SIGKILL);
    });
    EXPECT_TRUE(service.open(folder, 10000).isOk());
    end.join();
}

/// VELTRA_KILLS sets how often the program is killed. The target `killtest` does it more often.
TEST(LocalServiceProcesses, KillingTheProgramLosesNothing) {
    const auto folder = Tests::newFolder();
    LocalService& service = *LocalService::get();
    const int kills = std::max(1, qEnvironmentVariable("VELTRA_KILLS", "20").toInt());
    std::map<HString, unsigned> saved;
    const auto note = [&](const QByteArray& line) {
        if (const auto words = line.split(' '); words.size() == 2)
            saved[words[0].toStdString()] = words[1].toUInt();
    };
    for (int i = 0; i < kills; ++i) {
        {
            OtherProgram writer("Writes", folder);
            // In every fifth round the program may be killed while it still starts.
            if (i % 5 != 0) {
                ASSERT_EQ(writer.line(), "ready");
                note(writer.line().toUtf8());
            }
            const int time = int(QRandomGenerator::global()->bounded(800));
            QElapsedTimer timer;
            timer.start();
            // The wait returns early when output arrives, hence the loop. At least 1 is passed
            // because -1 would mean no time limit.
            while (timer.elapsed() < time)
                writer.process.waitForReadyRead(std::max(1, time - int(timer.elapsed())));
            writer.process.kill();
            writer.process.waitForFinished();
            for (const QByteArray& line : writer.process.readAllStandardOutput().split('\n')) {
                if (line.startsWith('@'))
                    note(line.mid(1));
            }
        }
        ASSERT_TRUE(service.open(folder).isOk());
        service.signIn(service.localUserId());
        const Status damage = service.check();
        EXPECT_TRUE(damage.isOk()) << ToHString(damage.toString());
        ASSERT_EQ(service.hubs().size(), 1u);
        service.close();
    }
    ASSERT_TRUE(service.open(folder).isOk());
    // Contents are compared after the last round, so early versions must have survived the later
    // kills, too.
    for (const auto& [id, seed] : saved)
        ASSERT_EQ(FileUtil::readTextFile(service.content(id)), contentOf(seed)) << id;
    // With 20 kills, 16 rounds wait for a saved version, and at least 10 are demanded here.
    EXPECT_GE(saved.size(), std::size_t(kills / 2));
}

}  // namespace
