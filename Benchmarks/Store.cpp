#include "Platform/Base/Files.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Service/LocalService.h"

#include <benchmark/benchmark.h>

#include <fcntl.h>
#include <unistd.h>

#include <QtCore/QTemporaryDir>

using namespace Ks;

namespace {

/// A service with one folder of 10,000 files and 500 folders, 1,000 of them recently used.
class LargeProject {
public:
    static LargeProject& get() {
        static LargeProject project;
        return project;
    }
    std::filesystem::path path(const char* name) const {
        return std::filesystem::path(folder_.path().toStdString()) / name;
    }
    LocalService& service = *LocalService::get();
    HString folderId;

private:
    LargeProject() {
        service.open(path("service"));
        service.signIn(service.localUserId());
        folderId = service.projects(service.hubs().at(0).id).at(0).rootFolderId;
        FileUtil::writeFile(path("file"), "content");
        for (int i = 0; i < 10'000; ++i) {
            Store::NewVersion version;
            version.folderId = folderId;
            version.name = "Design " + std::to_string(i);
            version.extension = "v3d";
            version.file = path("file");
            Store::Version created;
            service.addVersion(version, created);
            if (i < 1000)
                service.addRecent(created.itemId);
        }
        for (int i = 0; i < 500; ++i) {
            Store::Folder created;
            service.createFolder(folderId, "Folder " + std::to_string(i), created);
        }
    }
    QTemporaryDir folder_;
};

/// Promise: 20 ms.
void contentsOfALargeFolder(benchmark::State& state) {
    LargeProject& project = LargeProject::get();
    for (auto _ : state) {
        benchmark::DoNotOptimize(project.service.items(project.folderId));
        benchmark::DoNotOptimize(project.service.folders(project.folderId));
    }
}
BENCHMARK(contentsOfALargeFolder)->Unit(benchmark::kMillisecond);

/// Promise: 10 ms.
void recentFilesAsPageData(benchmark::State& state) {
    LargeProject::get();
    for (auto _ : state) {
        bool done = false;
        CloudBrowser::Aggregator::get()->openTicket(
            "get_recent_items", HString("{}"),
            [&](const HString&, const HString& data, bool, bool, bool) { done = !data.empty(); });
        while (!done)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
}
BENCHMARK(recentFilesAsPageData)->Unit(benchmark::kMillisecond);

/// Promise: at most 1.3 × writing and flushing the same bytes, which is the first of the two.
void saving100MB(benchmark::State& state) {
    LargeProject& project = LargeProject::get();
    std::vector<char> bytes(100 << 20);
    int round = 0;
    for (auto _ : state) {
        state.PauseTiming();
        std::fill(bytes.begin(), bytes.end(), char(++round));
        const auto file = project.path("large");
        std::filesystem::remove(file);
        state.ResumeTiming();
        const int handle = ::open(file.c_str(), O_WRONLY | O_CREAT, 0644);
        if (::write(handle, bytes.data(), bytes.size()) != ssize_t(bytes.size()))
            state.SkipWithError("can't write");
        if (state.range(0) == 0) {
            ::fsync(handle);
        } else {
            Store::NewVersion version;
            version.folderId = project.folderId;
            version.name = "Large";
            version.file = file;
            version.shareFile = true;
            Store::Version created;
            if (project.service.addVersion(version, created).isError())
                state.SkipWithError("can't save");
        }
        ::close(handle);
    }
}
BENCHMARK(saving100MB)->Arg(0)->Arg(1)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
