/*
 * Kills programs while they save, import or download, and checks that nothing is lost, doubled or
 * left half written. The DISABLED_ tests are the bodies of those programs, which the tests at the
 * end start by name on a shared data folder. They talk through lines on standard output that begin
 * with "@". A design is reported as its lineage and a hash of its content, so the lines of a
 * killed program can be compared with those of a later one that finishes the uploads.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Platform/Data/OtherProgram.h"
#include "Tests/Support/SignedIn.h"

#include <QtCore/QRandomGenerator>

#include <iostream>

namespace {

using Ks::HString;
using Ks::CloudService::CloudFileStore;

/// Signs in with the data that a killed program may have left, and returns a folder to save in.
HString goOn() {
    // The folder has to be set before the service is opened, so that each program continues with
    // the data of the one before.
    Ks::PathInfo::dataDirectory(qEnvironmentVariable(Tests::folderVariable).toStdString());
    EXPECT_TRUE(Ks::LocalService::get()->open({}, 10000).isOk());
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
    Ks::BaseAuth::globalInstance()->login(false);
    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::online);
    const auto* service = Ks::LocalService::get();
    return service->projects(service->hubs().at(0).id).at(0).rootFolderId;
}

void report(const HString& lineage, const HString& content) {
    // Builds the whole line first and flushes it at once. A line left in the buffer would be lost
    // with the program, and the test would not know of that save.
    std::cout << ("@" + lineage + " " + std::to_string(std::hash<HString>()(content)) + "\n") << std::flush;
}

TEST(OtherProgram, DISABLED_Saves) {
    const HString folder = goOn();
    auto* store = CloudFileStore::get();
    for (;;) {
        const unsigned seed = QRandomGenerator::global()->generate();
        const HString content = Tests::contentOf(seed);
        Ks::Status status;
        const auto path =
            store->createItem("VeltraDocType", std::to_wstring(seed), folder, "", Ks::JSONNode(), {}, status);
        // Reports a design only after it has been queued successfully. From then on it must
        // survive a kill, while a save that was interrupted earlier promises nothing.
        if (status.isOk() && Ks::FileUtil::writeFile(path, content).isOk() && store->queueUpload(path).isOk())
            report(store->fileByPath(path)->lineageUrn, content);
    }
}

TEST(OtherProgram, DISABLED_Uploads) {
    const HString folder = goOn();
    // Uploads that a killed program left behind are finished first, so the list below is complete.
    Tests::waitUntil([] { return CloudFileStore::get()->numQueuedFiles() == 0; });
    const auto* service = Ks::LocalService::get();
    for (const auto& item : service->items(folder))
        report(
            item.id,
            Ks::FileUtil::readTextFile(service->content(service->versions(item.id).at(0).id)).value_or(""));
    std::cout << "@end" << std::endl;
}

/// Queues 100 imports while offline, then goes online. Prints a line as soon as some of them have arrived,
/// and then waits until it is killed.
TEST(OtherProgram, DISABLED_Imports) {
    const HString folder = goOn();
    // Nothing may leave the queue before all imports are in it. Otherwise the kill could come
    // before the last files were queued.
    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::offline);
    for (const auto& file :
         std::filesystem::directory_iterator(qEnvironmentVariable("VELTRA_TEST_FILES").toStdString())) {
        const auto request = std::make_shared<Ks::JSONNode>(R"({"type": "part"})");
        (*request)["parentFolder"] = folder;
        Ks::Status status;
        CloudFileStore::get()->importDocument(file, request, status);
    }
    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::online);
    // Of 100 imports at least 11 have left the queue by then and many are still waiting, so the
    // kill hits the uploads midway.
    Tests::waitUntil([] { return CloudFileStore::get()->numQueuedFiles() < 90; });
    std::cout << "@on their way" << std::endl;
    Ks::waitFor([] { return false; }, 60000);
}

/// Prints whether the cached designs are complete, then downloads all designs again and again.
TEST(OtherProgram, DISABLED_Downloads) {
    const HString folder = goOn();
    auto* const service = Ks::LocalService::get();
    auto* const store = CloudFileStore::get();
    // A remaining ".new" entry counts as damage too, even if all cached files are complete.
    bool isWhole = !std::filesystem::exists(store->cacheDirectory() / ".new");
    for (const auto& file : store->files()) {
        // A design that is missing in the cache is fine, since the kill can come before its
        // download. Only a file that exists must equal the content in the service.
        if (std::filesystem::exists(file.localPath))
            isWhole &= Ks::FileUtil::readTextFile(file.localPath) ==
                       Ks::FileUtil::readTextFile(service->content(file.versionUrn));
    }
    std::vector<HString> versions;
    for (const auto& item : service->items(folder))
        versions.push_back(item.tipVersionId());
    const auto content = Tests::dataFolder() / "content";
    // Fills the project up to 40 versions. With 5 designs present it adds 35, named 5 to 39. Later
    // programs on the same folder find 40 and add none.
    for (unsigned i = unsigned(versions.size()); i < 40; ++i) {
        Ks::FileUtil::writeFile(content, Tests::contentOf(100'000 + i));
        Ks::Store::Version created;
        service->addVersion({.folderId = folder, .name = std::to_string(i), .file = content}, created);
        versions.push_back(created.id);
    }
    // Must be printed before the cache is cleared below, as the verdict concerns what the previous
    // program left.
    std::cout << (isWhole ? "@whole" : "@damaged") << std::endl;
    for (;;) {
        Tests::clearCache();
        store->downloadVersions(versions);
    }
}

TEST(DownloadProcesses, KillingTheProgramLeavesNoHalfDesignInTheCache) {
    const auto folder = Tests::newFolder();
    // The default of 20 gives 5 rounds. At least 2 are needed, because the first one starts with
    // an empty folder and only the next can see the effect of a kill.
    const int kills = std::max(2, qEnvironmentVariable("VELTRA_KILLS", "20").toInt() / 4);
    for (int i = 0; i < kills; ++i) {
        Tests::OtherProgram program("Downloads", folder);
        ASSERT_EQ(program.line(), "whole");
        std::this_thread::sleep_for(std::chrono::milliseconds(QRandomGenerator::global()->bounded(300)));
    }
}

TEST(UploadProcesses, ImportedFilesArriveOnceAlthoughTheProgramIsKilled) {
    const auto folder = Tests::newFolder(), files = Tests::newFolder();
    // Multisets, so that a file that arrives twice makes the comparison fail just like a missing
    // one.
    std::multiset<QString> sent, arrived;
    for (unsigned i = 0; i < 100; ++i) {
        Ks::FileUtil::writeFile(files / (std::to_string(i) + ".bin"), Tests::contentOf(i));
        sent.insert(QString::number(std::hash<HString>()(Tests::contentOf(i))));
    }
    // Must be set before the program starts, since it inherits the environment at that moment.
    qputenv("VELTRA_TEST_FILES", files.c_str());
    // The program is a temporary object, so it ends with this statement, right after its line was
    // read.
    ASSERT_EQ(Tests::OtherProgram("Imports", folder).line(), "on their way");
    Tests::OtherProgram program("Uploads", folder);
    for (QString line = program.line(); line != "end" && !line.isEmpty(); line = program.line()) {
        // The part after the space is the hash. Designs that were in the project before the import
        // don't match and are skipped.
        if (sent.contains(line.section(' ', 1)))
            arrived.insert(line.section(' ', 1));
    }
    EXPECT_EQ(arrived, sent);
    // The import must leave the original files where they are.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(files), {}), 100);
}

TEST(UploadProcesses, WhatWasSavedArrivesAlthoughTheProgramIsKilled) {
    const auto folder = Tests::newFolder();
    const int kills = std::max(1, qEnvironmentVariable("VELTRA_KILLS", "20").toInt() / 4);
    std::set<QString> saved;
    for (int i = 0; i < kills; ++i) {
        Tests::OtherProgram program("Saves", folder);
        QString line = program.line();
        QElapsedTimer timer;
        timer.start();
        const int time = int(QRandomGenerator::global()->bounded(500));
        for (; !line.isEmpty() && timer.elapsed() < time; line = program.line())
            saved.insert(line);
    }
    // The random time can be close to 0, and then a round may record nothing. So only half of the
    // rounds must have saved something, which is 2 of 5.
    ASSERT_GE(saved.size(), std::size_t(kills) / 2);
    Tests::OtherProgram program("Uploads", folder);
    std::set<QString> arrived;
    for (QString line = program.line(); line != "end"; line = program.line()) {
        ASSERT_FALSE(line.isEmpty()) << "the program has stopped uploading";
        arrived.insert(line);
    }
    // Checks one direction only. A program can be killed between queueing a design and reporting
    // it, so more designs may arrive than are known here.
    for (const QString& design : saved)
        EXPECT_TRUE(arrived.contains(design)) << design.toStdString();
}

}  // namespace
