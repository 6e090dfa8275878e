#pragma once

#include <QtWidgets/QMainWindow>

class QLabel;
class QStackedWidget;

namespace Ku {

class ApplicationBar;
class WorkspaceWindow;

/// The frame of the window. Pages in windows of their own, such as the team picker, use its
/// signals to move with it.
class QTMainWindow : public QMainWindow {
    Q_OBJECT
public:
    explicit QTMainWindow(WorkspaceWindow* owner);
    ~QTMainWindow() override;

    /// The window over which a popup opens, and with which it is deleted at the latest: the active one, or
    /// the window of the active session if none is active, for example in a replay.
    static QWidget* popupParent();

    ApplicationBar* applicationBar() const { return bar_.get(); }
    QStackedWidget* pages() const { return pages_; }
    /// Covers the contents of the window with the program's name and `text`, or shows them again.
    void showWallpaper(bool value, const QString& text = {});
    void dim(bool value);
    void refreshAll();

Q_SIGNALS:
    void onMoved();
    void onResized();

protected:
    bool event(QEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    void rememberPlace() const;
    void restorePlace();

    WorkspaceWindow* const owner_;
    QStackedWidget* pages_;
    QWidget* wallpaper_;
    QLabel* doing_;
    QWidget* shade_ = nullptr;
    int dimmed_ = 0;
    std::unique_ptr<ApplicationBar> bar_;
};

}  // namespace Ku
