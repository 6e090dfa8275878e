#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Tests/Platform/Data/OtherProgram.h"

#include <QtCore/QRandomGenerator>

#include <iostream>

namespace {

using Ks::HString;
using Ks::CloudService::CloudFileStore;

/// Signs in with the data of the program that was killed, and answers a folder to save in.
HString goOn() {
    Ks::PathInfo::dataDirectory(qEnvironmentVariable(Tests::folderVariable).toStdString());
    EXPECT_TRUE(Ks::LocalService::get()->open({}, 10000).isOk());
    Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::mock, {});
    Ks::BaseAuth::globalInstance()->login(false);
    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::online);
    const auto* service = Ks::LocalService::get();
    return service->projects(service->hubs().at(0).id).at(0).rootFolderId;
}

void report(const HString& lineage, const HString& content) {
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
        if (status.isOk() && Ks::FileUtil::writeFile(path, content).isOk() && store->queueUpload(path).isOk())
            report(store->fileByPath(path)->lineageUrn, content);
    }
}

TEST(OtherProgram, DISABLED_Uploads) {
    const HString folder = goOn();
    Tests::waitUntil([] { return CloudFileStore::get()->numQueuedFiles() == 0; }, 60000);
    const auto* service = Ks::LocalService::get();
    for (const auto& item : service->items(folder))
        report(
            item.id,
            Ks::FileUtil::readTextFile(service->content(service->versions(item.id).at(0).id)).value_or(""));
    std::cout << "@end" << std::endl;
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
    ASSERT_GE(saved.size(), std::size_t(kills) / 2);
    Tests::OtherProgram program("Uploads", folder);
    std::set<QString> arrived;
    for (QString line = program.line(); line != "end"; line = program.line()) {
        ASSERT_FALSE(line.isEmpty()) << "the uploads did not go on";
        arrived.insert(line);
    }
    for (const QString& design : saved)
        EXPECT_TRUE(arrived.contains(design)) << design.toStdString();
}

}  // namespace
