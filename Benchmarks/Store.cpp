#include "Platform/Base/AddIn.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Client/Windows/Workspace.h"

#include <benchmark/benchmark.h>

#include <QtCore/QTemporaryDir>
#include <QtCore/QTimer>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>
#include <QtWidgets/QTableWidget>
#include <QtWidgets/QVBoxLayout>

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

/// Tells when a widget was painted.
class Painted : public QObject {
public:
    explicit Painted(QWidget* widget) { widget->installEventFilter(this); }
    bool eventFilter(QObject*, QEvent* event) override {
        count += event->type() == QEvent::Paint;
        return false;
    }
    int count = 0;
};

/// Promise: 200 ms from the click on the folder until its rows are painted, when nothing of it is known yet.
void tableOfALargeFolder(benchmark::State& state) {
    LargeProject& project = LargeProject::get();
    AddInMgr::get()->loadAddIns(PathInfo::coreAddInDirectory());
    OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
    const auto measure = [&] {
        QWidget* dialog = QApplication::activeModalWidget();
        auto* table = dialog->findChild<QTableWidget*>("folderTable");
        Painted painted(table->viewport());
        const auto processEvents = [] { QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents); };
        const auto waitForRows = [&] {
            while (table->rowCount() < 10'000)
                processEvents();
            // What was painted before does not count.
            table->viewport()->update();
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
            project.service.renameItem(fileId, "Design " + std::to_string(--round));
            state.ResumeTiming();
            QMetaObject::invokeMethod(dialog->findChild<QObject*>("breadcrumbBar"), "pathItemClicked",
                                      Q_ARG(int, 0));
            waitForRows();
        }
        dialog->close();
    };
    constexpr int untilItBegins = 100;  // milliseconds
    QTimer::singleShot(untilItBegins, qApp, measure);
    CloudBrowser::Aggregator::get()->getUIHelperInterface()->selectFile(L"Open", "*", project.folderId, 0);
}
BENCHMARK(tableOfALargeFolder)->Unit(benchmark::kMillisecond)->UseRealTime();

/// Waits for the promise of a script, and gives its value.
double evaluate(QWebEngineView* view, const QString& script) {
    std::optional<double> result;
    const QObject context;
    QObject::connect(view, &QWebEngineView::titleChanged, &context,
                     [&](const QString& title) { result = title.section(' ', 0, 0).toDouble(); });
    view->page()->runJavaScript("(async () => {" + script +
                                "})().then((value) => (document.title = `${value} ${Date.now()}`))");
    while (!result)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    return *result;
}

/// Promise: 300 ms from the click on the folder until the data panel has painted its first screen.
void dataPanelOfALargeFolder(benchmark::State& state) {
    LargeProject& project = LargeProject::get();
    AddInMgr::get()->loadAddIns(PathInfo::coreAddInDirectory());
    Ku::WorkspaceMgr::get()->create();
    Ku::WebControlFactory* const panel =
        Ku::WebControlFactory::forArea(nullptr, UniqueString::find("MainDashboard"));
    QWidget window;
    Ku::WebControl* control = nullptr;
    waitFor([&] { return (control = panel->createWebControl(nullptr, &window)) != nullptr; }, 30'000);
    if (!control)
        return state.SkipWithError("no session");
    (new QVBoxLayout(&window))->addWidget(control->getQWidget());
    control->visible(true);
    window.resize(340, 900);
    window.show();
    auto* const view = qobject_cast<QWebEngineView*>(control->browser()->getQWidget());
    bool loaded = false;
    QObject::connect(view, &QWebEngineView::loadFinished, &window, [&] { loaded = true; });
    waitFor([&] { return loaded; }, 30'000);
    const auto name = project.service.project(project.service.folder(project.folderId)->projectId)->name;
    const QString script = QString(R"(
        const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
        const shown = async (selector, text) => {
            for (;; await painted()) {
                const found = [...document.querySelectorAll(selector)].find((each) => each.textContent.includes(text));
                if (found) return found;
            }
        };
        document.querySelector("#path button")?.click();
        const project = await shown(".item", "%1");
        const start = performance.now();
        project.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
        await shown(".item", "Folder 0");
        await painted();
        return performance.now() - start;)")
                               .arg(toQString(name));
    for (auto _ : state)
        state.SetIterationTime(evaluate(view, script) / 1000);
    control->destroy();
    Ku::WorkspaceMgr::get()->closeAll();
}
BENCHMARK(dataPanelOfALargeFolder)->Iterations(5)->Unit(benchmark::kMillisecond)->UseManualTime();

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

}  // namespace
