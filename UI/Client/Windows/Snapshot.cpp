#include "Platform/Base/LongWork.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Scene/ImageFile.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtCore/QElapsedTimer>
#include <QtWebEngineCore/QWebEnginePage>
#include <QtWebEngineWidgets/QWebEngineView>
#include <QtWidgets/QApplication>

namespace Ku {

namespace {

bool isUnfinished(const QWebEngineView* view) {
    return view->isVisible() && (view->url().isEmpty() || view->page()->isLoading());
}

/// Waits until pages are loaded and drawn, which other processes do.
void waitForPages(const QWidget* window) {
    constexpr int longest = 8000, drawing = 500;
    QElapsedTimer clock;
    clock.start();
    const auto run = [](int milliseconds) {
        QElapsedTimer part;
        part.start();
        while (!part.hasExpired(milliseconds))
            QCoreApplication::processEvents(
                Ks::LongWork::takesInput() ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents, 20);
    };
    run(1);
    bool anyPage = false;
    for (const QPointer<QWebEngineView> view : window->findChildren<QWebEngineView*>()) {
        anyPage = anyPage || (view && view->isVisible());
        while (view && isUnfinished(view) && !clock.hasExpired(longest))
            run(50);
    }
    if (anyPage)
        run(drawing);
}

const Ks::TextCommandFunction snapshot{
    "Window", "Snapshot", "<file> Write a picture of the window to a file.", "%s",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        const WorkspaceWindow* const window = WorkspaceWindow::activeWorkspaceWindow();
        if (!window || parameters[0].empty())
            return {1, L"Name the file to write."};
        const std::filesystem::path file = parameters.parameterAsTarget(0);
        const QPointer<QTMainWindow> frame = window->mainWindow1();
        waitForPages(frame);
        if (!frame)
            return {1, L"The window has been closed."};
        // The progress window of a script would darken the picture.
        const Ks::LongWork::TurnOfUser hidesProgress;
        return Ks::TextCommandResult(
            Ks::Scene::writeImage(frame->grab().toImage(), file, file.has_extension() ? "" : "png"));
    }};

}  // namespace
}  // namespace Ku
