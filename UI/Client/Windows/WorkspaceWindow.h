#pragma once

#include "UI/Client/Layout/Arrangement.h"

namespace Ku {

class ApplicationBar;
class GraphicsCanvas;
class QTMainWindow;
class Workspace;

/// A window of the application: its frame and title, the bar with tabs and quick-access toolbars, and below
/// it the arrangement of the active shell.
class WorkspaceWindow {
public:
    explicit WorkspaceWindow(int index = 0);
    ~WorkspaceWindow();

    /// Returns the active window. If there is none yet, makes the first one, before its workspace exists.
    /// Null only without a user interface, and when the program ends.
    static WorkspaceWindow* activeWorkspaceWindow();
    static Arrangement* activeArrangement();
    static void updateTitleOfAllWindows(const Ks::IString& title);

    Workspace* workspace() const;
    int index() const { return index_; }
    ArrangementMgr* arrangementManager() { return &arrangements_; }
    ApplicationBar* applicationBar() const;
    /// The widget of the window.
    QTMainWindow* mainWindow1() const { return frame_; }

    /// Returns the window that was made before its workspace, or makes one.
    static std::unique_ptr<WorkspaceWindow> takeOrMake(int index);
    void show();
    /// Darkens the window while a modal dialog is above it.
    void dim(bool value);
    void activateWindow();
    void raise();
    void minimizeWindow();
    bool minimized() const;
    bool fullScreen() const;
    void fullScreen(bool value);
    /// The value of `Qt::WindowStates`.
    int windowState() const;
    void windowState(int state);
    /// Whether the program is still starting, which ends when the first shell is shown.
    bool applicationStarting() const { return starting_; }
    void applicationStarting(bool value) { starting_ = value; }

    /// Sets the title to `prefix`, `title` and the program's name.
    void updateTitle(const Ks::IString& title, const Ks::IString& prefix = {});
    /// Draws the canvases of all windows again. If `mask` is 1, only continues their ray tracing by a step.
    void invalidate(int mask = 255);
    void forceImmediateRepaint();

    /// Called after each change of size or state.
    class Observer {
    public:
        virtual ~Observer();
        virtual void resized() {}

    private:
        friend class WorkspaceWindow;
        std::vector<WorkspaceWindow*> windows_;
    };
    void subscribe(Observer* observer);
    void unsubscribe(Observer* observer);

    /// While an object of this class exists, the window shows the program's name, for example while a session
    /// starts.
    class WorkspaceWallpaperEnabler {
    public:
        explicit WorkspaceWallpaperEnabler(WorkspaceWindow* window);
        ~WorkspaceWallpaperEnabler();
        WorkspaceWallpaperEnabler(const WorkspaceWallpaperEnabler&) = delete;
        WorkspaceWallpaperEnabler& operator=(const WorkspaceWallpaperEnabler&) = delete;

    private:
        const int window_;
    };

private:
    friend class QTMainWindow;
    void notifyResized();

    const int index_;
    QTMainWindow* frame_;
    ArrangementMgr arrangements_{this};
    std::vector<Observer*> observers_;
    bool starting_ = true;
};

/// The window's Qt object, for code that places widgets on it. Null for null.
QObject* qObject(WorkspaceWindow* window);

}  // namespace Ku
