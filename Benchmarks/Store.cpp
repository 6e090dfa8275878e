/*
 * Measures the local service and the parts of the interface that show its contents, with one large
 * project that the benchmarks share. LargeProject::get fills it at the first call, so each
 * benchmark calls it before its timed loop. Where a dialog is measured, the call that opens it
 * blocks, so a timer started before that call runs the measurement inside the dialog's event loop
 * and closes the dialog at the end. The offline status is shared too, so goingOffline sets it back
 * to online when it is done.
 */
#include "Platform/Base/AddIn.h"
#include "Platform/Base/Files.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Framework/CommandDefinition.h"

#include <benchmark/benchmark.h>

#include <QtCore/QTemporaryDir>
#include <QtCore/QTimer>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QTableWidget>

using namespace Ks;

namespace {

/// A service with a folder that contains 500 folders and 10,000 files, 1,000 of which were used recently.
class LargeProject {
public:
    static LargeProject& get() {
        static LargeProject project;
        return project;
    }
    std::filesystem::path path(const char* name) const {
        return std::filesystem::path(folder_.path().toStdString()) / name;
    }
    // The one service of the process. The constructor opens it in the temporary folder, so the
    // dialogs see the same data.
    LocalService& service = *LocalService::get();
    HString folderId;

private:
    // The service must be open and signed in before its hubs and projects are read. All versions
    // are made from the same small file.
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

/// Limit: 20 ms.
void contentsOfALargeFolder(benchmark::State& state) {
    LargeProject& project = LargeProject::get();
    for (auto _ : state) {
        // Compares with less than, because summaryOfALargeCopy adds one more folder to the same
        // project.
        if (project.service.items(project.folderId).size() < 10'000 ||
            project.service.folders(project.folderId).size() < 500)
            return state.SkipWithError("the folder is incomplete");
    }
}
BENCHMARK(contentsOfALargeFolder)->Unit(benchmark::kMillisecond);

/// Limit: 5 ms, since the user may be working when the connection is lost.
void goingOffline(benchmark::State& state) {
    LargeProject::get();
    auto* const cache = OfflineFileCache::get();
    for (auto _ : state) {
        // The way back online isn't timed, since the limit is for the loss of the connection.
        state.PauseTiming();
        cache->offlineStatus(OfflineFileCache::online);
        state.ResumeTiming();
        cache->offlineStatus(OfflineFileCache::offline);
    }
    cache->offlineStatus(OfflineFileCache::online);
}
BENCHMARK(goingOffline)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Counts how often a widget was painted.
class Painted : public QObject {
public:
    explicit Painted(QWidget* widget) { widget->installEventFilter(this); }
    bool eventFilter(QObject*, QEvent* event) override {
        count += event->type() == QEvent::Paint;
        return false;
    }
    int count = 0;
};

/// Limit: 200 ms from the click on a folder that isn't cached until its rows are painted.
void tableOfALargeFolder(benchmark::State& state) {
    LargeProject& project = LargeProject::get();
    AddInMgr::get()->loadAddIns(PathInfo::coreAddInDirectory());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    const auto measure = [&] {
        QWidget* dialog = QApplication::activeModalWidget();
        auto* table = dialog->findChild<QTableWidget*>("folderTable");
        // A table paints its rows in the viewport, so their paint events arrive there and not at
        // the table itself.
        Painted painted(table->viewport());
        // Sleeps until there are events instead of spinning, so a wait goes on until loading or
        // painting causes some.
        const auto processEvents = [] { QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents); };
        const auto waitForRows = [&] {
            while (table->rowCount() < 10'000)
                processEvents();
            // What was painted before does not count.
            table->viewport()->update();
            // The count is reset after the rows are there, so that the loop ends with a paint that
            // includes them.
            for (painted.count = 0; !painted.count;)
                processEvents();
        };
        waitForRows();
        const HString fileId = project.service.items(project.folderId).at(0).id;
        int round = 0;
        for (auto _ : state) {
            state.PauseTiming();
            Q_EMIT table->cellDoubleClicked(0, 0);  // another folder, which is empty
            while (table->rowCount() > 0)
                processEvents();
            // Changes the folder while another one is shown, since the limit is for contents that
            // aren't cached. The names "Design -1", "Design -2" and so on differ from the first
            // names, "Design 0" to "Design 9999".
            project.service.renameItem(fileId, "Design " + std::to_string(--round));
            state.ResumeTiming();
            QMetaObject::invokeMethod(dialog->findChild<QObject*>("breadcrumbBar"), "pathItemClicked",
                                      Q_ARG(int, 0));
            waitForRows();
        }
        dialog->close();
    };
    constexpr int untilItBegins = 100;  // milliseconds
    // Must be set before selectFile, which blocks while the dialog is open. The 100 ms aren't
    // measured, as the timed loop begins inside the lambda.
    QTimer::singleShot(untilItBegins, qApp, measure);
    CloudBrowser::Aggregator::get()->getUIHelperInterface()->selectFile(L"Open", "*", project.folderId, 0);
}
BENCHMARK(tableOfALargeFolder)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Limit: 500 ms from ticking the boxes of the copy dialog until it counts 200 components and 20 drawings.
void summaryOfALargeCopy(benchmark::State& state) {
    LargeProject& project = LargeProject::get();
    Store::Folder folder;
    // The new id keeps the name unique if the function runs more than once in the same project.
    project.service.createFolder(project.folderId, "Assembly " + Store::newId(), folder);
    const auto add = [&](int number, const char* extension, std::vector<Store::Reference> references) {
        Store::NewVersion version;
        version.folderId = folder.id;
        version.name = "Item " + std::to_string(number);
        version.extension = extension;
        version.file = project.path("file");
        version.references = std::move(references);
        Store::Version created;
        project.service.addVersion(version, created);
        return created.itemId;
    };
    // Builds a tree of 200 parts, one assembly that refers to all of them, and 20 drawings that
    // refer to the assembly: together the 221 items that the summary must show below.
    std::vector<Store::Reference> parts;
    for (int i = 0; i < 200; ++i)
        parts.push_back({{}, add(i, "v3d", {}), 1});
    const HString top = add(200, "v3d", parts);
    for (int i = 0; i < 20; ++i)
        add(201 + i, "v2d", {{{}, top, 1, "DRAWING"}});

    AddInMgr::get()->loadAddIns(PathInfo::coreAddInDirectory());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    const auto measure = [&] {
        QWidget* const dialog = QApplication::activeModalWidget();
        const auto button = [&](const char* name) { return dialog->findChild<QAbstractButton*>(name); };
        QElapsedTimer clock;
        clock.start();
        button("includeExternalComponents")->click();
        button("includeDrawings")->click();
        while (!button("okButton")->isEnabled() || !button("copySummaryButton")->text().contains("(221)"))
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // Manual time is in seconds. It leaves out the opening of the dialog, which comes before
        // the clock starts.
        state.SetIterationTime(double(clock.nsecsElapsed()) / 1e9);
        dialog->close();
    };
    Ku::CommandContext context(Ku::CommandContext::programCode);
    context.addArgument("datasets", ToIString(R"([{"id": ")" + top + R"("}])"));
    for (auto _ : state) {
        // With an interval of 0 it fires whenever the event loop gets to it, and so looks for the
        // dialog until it is there with its summary button.
        QTimer opened;
        opened.callOnTimeout([&] {
            const QWidget* const dialog = QApplication::activeModalWidget();
            if (dialog && dialog->findChild<QObject*>("copySummaryButton")) {
                // Stopped before measuring, which handles events itself. A timer that is still
                // active after the command means that no dialog was found.
                opened.stop();
                measure();
            }
        });
        opened.start(0);
        Ku::CommandDefinitionMgr::get()->executeCommand(L"CopyDocumentsCommand", context);
        if (opened.isActive())
            return state.SkipWithError("the dialog did not open");
    }
}
BENCHMARK(summaryOfALargeCopy)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(3);

/// Limit: 10 ms.
void recentFilesAsPageData(benchmark::State& state) {
    LargeProject::get();
    for (auto _ : state) {
        // The callback writes to these locals, so the round waits until it has reported. An answer
        // with empty data and no failure doesn't end the wait.
        bool done = false, hasFailed = false;
        CloudBrowser::Aggregator::get()->openTicket(
            "get_recent_items", HString("{}"),
            [&](const HString&, const HString& data, bool, bool, bool failed) {
                hasFailed = failed;
                done = failed || !data.empty();
            });
        while (!done)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        if (hasFailed)
            return state.SkipWithError("the request failed");
    }
}
BENCHMARK(recentFilesAsPageData)->Unit(benchmark::kMillisecond);

}  // namespace
