#pragma once

#include "UI/Client/Layout/Arrangement.h"

namespace Ku {

class ApplicationBar;
class GraphicsCanvas;
class QTMainWindow;
class Workspace;

/// The application's window: its frame and title, the bar with tabs and quick-access toolbars, and below them
/// the arrangement of the active shell.
class WorkspaceWindow {
public:
    explicit WorkspaceWindow(int index = 0);
    ~WorkspaceWindow();

    /// The window in which the user works. Exists before its workspace does; null only without any window.
    static WorkspaceWindow* activeWorkspaceWindow();
    static Arrangement* activeArrangement();
    static void updateTitleOfAllWindows(const Ks::IString& title);

    Workspace* workspace() const;
    int index() const { return index_; }
    ArrangementMgr* arrangementManager() { return &arrangements_; }
    ApplicationBar* applicationBar() const;
    /// The window itself, and the part below the tabs.
    QTMainWindow* mainWindow1() const { return frame_; }

    /// The window that was made before its workspace, or a new one.
    static std::unique_ptr<WorkspaceWindow> takeOrMake(int index);
    void show();
    /// Lies a shade over the window, while something modal is above it.
    void dim(bool value);
    void activateWindow();
    void raise();
    void minimizeWindow();
    bool minimized() const;
    bool fullScreen() const;
    void fullScreen(bool value);
    /// As Qt counts window states.
    int windowState() const;
    void windowState(int state);
    /// From the start until the first shell is shown.
    bool applicationStarting() const { return starting_; }
    void applicationStarting(bool value) { starting_ = value; }

    /// The name of what is shown; the program's name is added.
    void updateTitle(const Ks::IString& title, const Ks::IString& prefix = {});
    /// Has the canvases draw what has changed. 255: everything; 1: one more step of a ray-traced picture.
    void invalidate(int mask = 255);
    void forceImmediateRepaint();

    /// Told after each change of size or state.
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

    /// While one lives, the window shows its title picture, as when a session starts.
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

/// The window's Qt object, for callers that place their own widgets on it. Null for null.
QObject* qObject(WorkspaceWindow* window);

}  // namespace Ku
