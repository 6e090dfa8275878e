#include "UI/Client/Windows/WorkspaceWindow.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Support/Picture.h"
#include "UI/Client/Support/TabOrder.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/ApplicationBarWidget.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Client/Windows/Typing.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>
#include <QtGui/QScreen>
#include <QtQuickWidgets/QQuickWidget>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QRadioButton>
#include <QtWidgets/QStackedWidget>
#include <QtWidgets/QStyle>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

namespace {

std::vector<WorkspaceWindow*>& windows() {
    static auto& instance = *new std::vector<WorkspaceWindow*>;
    return instance;
}

/// The first window, if `activeWorkspaceWindow` was called before there was a workspace.
std::unique_ptr<WorkspaceWindow>& early() {
    static auto& instance = *new std::unique_ptr<WorkspaceWindow>;
    return instance;
}

/// The window's position. It is stored with the options for the start, since the window appears before the
/// user signs in.
Ks::Option<Ks::HString>& windowPlace() {
    return Ks::BootstrapOptionGroup::get()->option<Ks::HString>("WindowPlace", {});
}

/// Darkens the window while a modal dialog is above it.
class Shade : public QWidget {
public:
    using QWidget::QWidget;

private:
    void paintEvent(QPaintEvent*) override { QPainter(this).fillRect(rect(), QColor(0, 0, 0, 96)); }
};

}  // namespace

QTMainWindow::QTMainWindow(WorkspaceWindow* owner)
    : owner_(owner),
      pages_(new QStackedWidget(this)),
      wallpaper_(new QWidget(this)),
      doing_(new QLabel(wallpaper_)) {
    setObjectName("mainWindow");
    setMinimumSize(720, 480);
    auto* centre = new QWidget(this);
    auto* column = new QVBoxLayout(centre);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    bar_ = std::make_unique<ApplicationBar>(centre);
    column->addWidget(bar_->widget());
    column->addWidget(pages_, 1);
    setCentralWidget(centre);

    wallpaper_->setObjectName("wallpaper");
    auto* middle = new QVBoxLayout(wallpaper_);
    auto* mark = new Picture(Icons::named("mark"), 72, wallpaper_);
    auto* name = new QLabel(QCoreApplication::applicationName(), wallpaper_);
    name->setObjectName("wallpaperName");
    doing_->setProperty("look", "caption");
    middle->addStretch(2);
    for (QWidget* line :
         {static_cast<QWidget*>(mark), static_cast<QWidget*>(name), static_cast<QWidget*>(doing_)})
        middle->addWidget(line, 0, Qt::AlignHCenter);
    middle->addStretch(3);
    pages_->addWidget(wallpaper_);

    // Makes the window use from the start the graphics interface that pages need. Otherwise the first page
    // would close the window and open it again.
    (new QQuickWidget(this))->hide();
    new Shortcuts(this);
    restorePlace();
}

QWidget* QTMainWindow::popupParent() {
    QWidget* const active = QApplication::activeWindow();
    return active ? active : WorkspaceWindow::activeWorkspaceWindow()->mainWindow1();
}

QTMainWindow::~QTMainWindow() = default;

void QTMainWindow::showWallpaper(bool value, const QString& text) {
    doing_->setText(text);
    if (value)
        pages_->setCurrentWidget(wallpaper_);
    else if (Arrangement* arrangement = owner_->arrangementManager()->arrangement())
        pages_->setCurrentWidget(arrangement->window());
}

void QTMainWindow::dim(bool value) {
    dimmed_ = std::max(0, dimmed_ + (value ? 1 : -1));
    if (!shade_)
        shade_ = new Shade(this);
    shade_->setGeometry(rect());
    shade_->setVisible(dimmed_ > 0);
    shade_->raise();
}

/// Darkens the window during each modal dialog, so that it doesn't seem to wait for clicks.
bool QTMainWindow::event(QEvent* event) {
    if (event->type() == QEvent::WindowBlocked || event->type() == QEvent::WindowUnblocked)
        dim(event->type() == QEvent::WindowBlocked);
    return QMainWindow::event(event);
}

void QTMainWindow::refreshAll() {
    if (Arrangement* arrangement = owner_->arrangementManager()->arrangement())
        arrangement->window()->fill();
    update();
}

void QTMainWindow::restorePlace() {
    const Ks::HString place = windowPlace()();
    const bool isKnown =
        !place.empty() && restoreGeometry(QByteArray::fromBase64(QByteArray::fromStdString(place)));
    // The program never starts in full screen: there the window has no frame, and the hint that says how to
    // leave it is only shown when the user enters it.
    setWindowState(windowState() & ~Qt::WindowFullScreen);
    const QScreen* const known = isKnown ? QGuiApplication::screenAt(geometry().topLeft()) : nullptr;
    const QRect room = (known ? known : QGuiApplication::primaryScreen())->availableGeometry();
    const QSize frame(0, style()->pixelMetric(QStyle::PM_TitleBarHeight));
    setMinimumSize(minimumSize().boundedTo(room.size() - frame));
    const QSize wanted = isKnown ? size() : QSize(1440, 900),
                possible = wanted.boundedTo(room.size() - frame);
    // Qt moves the window to an existing screen, but doesn't reduce its size.
    if (isKnown && (possible == wanted || isMaximized()))
        return;
    resize(possible);
    move(room.center() - QRect({}, size() + frame).center());
}

void QTMainWindow::rememberPlace() const {
    if (owner_->index() == 0)
        windowPlace()(saveGeometry().toBase64().toStdString());
}

void QTMainWindow::moveEvent(QMoveEvent* event) {
    QMainWindow::moveEvent(event);
    Q_EMIT onMoved();
}

void QTMainWindow::resizeEvent(QResizeEvent* event) {
    QMainWindow::resizeEvent(event);
    if (shade_)
        shade_->setGeometry(rect());
    Q_EMIT onResized();
    owner_->notifyResized();
}

void QTMainWindow::changeEvent(QEvent* event) {
    QMainWindow::changeEvent(event);
    // The position is stored each time the user leaves the window, since a killed program can't store it.
    if (event->type() == QEvent::ActivationChange)
        isActiveWindow() ? SessionMgr::activate(owner_->index()) : rememberPlace();
    if (event->type() == QEvent::WindowStateChange)
        owner_->notifyResized();
}

void QTMainWindow::closeEvent(QCloseEvent* event) {
    rememberPlace();
    CommandDefinition* const exit =
        CommandDefinitionMgr::get()->findCommandDefinitionById(L"ExitApplicationCommand");
    if (!exit || owner_->index() != 0 || Ks::Application::get()->isExiting())
        return QMainWindow::closeEvent(event);
    // The exit command asks about unsaved work and ends the program.
    event->ignore();
    Typing::take();
    CommandContext context = CommandContext::activeContext(CommandContext::click);
    context.postponeToDeferQueue(true);
    exit->executeCommand(context);
}

void QTMainWindow::keyPressEvent(QKeyEvent* event) {
    // Return presses the focused button, as in dialogs and on pages. Check boxes and radio buttons only react
    // to the space bar.
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    auto* const button = isReturn ? qobject_cast<QAbstractButton*>(QApplication::focusWidget()) : nullptr;
    if (button && !qobject_cast<QCheckBox*>(button) && !qobject_cast<QRadioButton*>(button))
        return button->click();
    KeyEvent pressed(event->key(), int(event->modifiers()));
    KeyEventSource::get()->fireKeyPress(pressed);
    Workspace* const workspace = owner_->workspace();
    Shell* const shell = workspace ? workspace->shellManager()->activeShell() : nullptr;
    if (!pressed.handled && shell)
        shell->onKeyPressed(pressed);
    if (!pressed.handled && event->key() == Qt::Key_Escape)
        CommandDefinitionMgr::get()->executeCancelCommand();
    else if (!pressed.handled)
        QMainWindow::keyPressEvent(event);
}

void QTMainWindow::keyReleaseEvent(QKeyEvent* event) {
    KeyEvent released(event->key(), int(event->modifiers()));
    KeyEventSource::get()->fireKeyRelease(released);
}

/// When a panel that has the focus is closed, the design gets the focus instead of a button beside the panel.
bool QTMainWindow::focusNextPrevChild(bool next) {
    const QWidget* const focus = QApplication::focusWidget();
    GraphicsCanvas* const canvas = SceneUtilities::getActiveGraphicsCanvas();
    if (focus && !focus->isVisible() && canvas && canvas->isVisible()) {
        canvas->setFocus();
        return true;
    }
    // After the last panel, the Tab key goes to the notices, and then to the bar with the tabs of designs.
    QList<QWidget*> notices = findChildren<QWidget*>("notice", Qt::FindDirectChildrenOnly);
    std::ranges::sort(notices, {}, &QWidget::y);
    const auto* const layout = qobject_cast<LayoutWindow*>(pages_->currentWidget());
    orderTabStops((layout ? layout->partsInReadingOrder() : QList<QWidget*>()) << notices << bar_->widget());
    return moveFocus(this, next);
}

WorkspaceWindow::WorkspaceWindow(int index) : index_(index) {
    // The window is in the list before its frame is made, since the commands in the frame's bar look for it.
    frame_ = nullptr;
    windows().push_back(this);
    frame_ = new QTMainWindow(this);
    updateTitle({});
}

WorkspaceWindow::~WorkspaceWindow() {
    for (Observer* observer : std::vector(observers_))
        unsubscribe(observer);
    std::erase(windows(), this);
    delete frame_;
}

std::unique_ptr<WorkspaceWindow> WorkspaceWindow::takeOrMake(int index) {
    if (index == 0 && early())
        return std::move(early());
    return std::make_unique<WorkspaceWindow>(index);
}

WorkspaceWindow* WorkspaceWindow::activeWorkspaceWindow() {
    for (WorkspaceWindow* window : windows()) {
        if (window->index() == SessionMgr::activeSessionMgrIndex())
            return window;
    }
    if (windows().empty() && qobject_cast<QApplication*>(QCoreApplication::instance()) &&
        !QCoreApplication::closingDown())
        early() = std::make_unique<WorkspaceWindow>(0);
    return windows().empty() ? nullptr : windows().front();
}

Arrangement* WorkspaceWindow::activeArrangement() {
    WorkspaceWindow* const window = activeWorkspaceWindow();
    return window ? window->arrangements_.arrangement() : nullptr;
}

void WorkspaceWindow::updateTitleOfAllWindows(const Ks::IString& title) {
    for (WorkspaceWindow* window : windows())
        window->updateTitle(title);
}

Workspace* WorkspaceWindow::workspace() const {
    return WorkspaceMgr::get()->findByIndex(index_);
}

ApplicationBar* WorkspaceWindow::applicationBar() const {
    return frame_ ? frame_->applicationBar() : nullptr;
}

void WorkspaceWindow::show() {
    frame_->show();
}

void WorkspaceWindow::dim(bool value) {
    frame_->dim(value);
}

void WorkspaceWindow::activateWindow() {
    if (minimized())
        frame_->setWindowState(frame_->windowState() & ~Qt::WindowMinimized);
    frame_->show();
    frame_->raise();
    frame_->activateWindow();
}

void WorkspaceWindow::raise() {
    frame_->raise();
}

void WorkspaceWindow::minimizeWindow() {
    frame_->showMinimized();
}

bool WorkspaceWindow::minimized() const {
    return frame_->isMinimized();
}

bool WorkspaceWindow::fullScreen() const {
    return frame_->isFullScreen();
}

void WorkspaceWindow::fullScreen(bool value) {
    frame_->setWindowState(value ? frame_->windowState() | Qt::WindowFullScreen
                                 : frame_->windowState() & ~Qt::WindowFullScreen);
}

int WorkspaceWindow::windowState() const {
    return int(frame_->windowState());
}

void WorkspaceWindow::windowState(int state) {
    frame_->setWindowState(Qt::WindowStates(state));
}

void WorkspaceWindow::updateTitle(const Ks::IString& title, const Ks::IString& prefix) {
    const QString shown = Ks::toQString(title.empty() ? prefix : prefix + title + L" - ");
    frame_->setWindowTitle(shown + QCoreApplication::applicationName());
}

void WorkspaceWindow::invalidate(int mask) {
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases())
        mask == 1 ? canvas->advancePhoto() : canvas->invalidate();
}

void WorkspaceWindow::forceImmediateRepaint() {
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases()) {
        if (canvas->isVisible())
            canvas->repaint();
    }
}

WorkspaceWindow::Observer::~Observer() {
    for (WorkspaceWindow* window : std::vector(windows_))
        window->unsubscribe(this);
}

void WorkspaceWindow::subscribe(Observer* observer) {
    if (std::find(observers_.begin(), observers_.end(), observer) != observers_.end())
        return;
    observers_.push_back(observer);
    observer->windows_.push_back(this);
}

void WorkspaceWindow::unsubscribe(Observer* observer) {
    std::erase(observers_, observer);
    std::erase(observer->windows_, this);
}

void WorkspaceWindow::notifyResized() {
    for (Observer* observer : std::vector(observers_)) {
        if (std::find(observers_.begin(), observers_.end(), observer) != observers_.end())
            observer->resized();
    }
}

WorkspaceWindow::WorkspaceWallpaperEnabler::WorkspaceWallpaperEnabler(WorkspaceWindow* window)
    : window_(window ? window->index() : -1) {
    if (window)
        window->mainWindow1()->showWallpaper(true, clientText("Starting", "Starting …"));
}

WorkspaceWindow::WorkspaceWallpaperEnabler::~WorkspaceWallpaperEnabler() {
    for (const WorkspaceWindow* window : windows()) {
        if (window->index() == window_)
            window->mainWindow1()->showWallpaper(false);
    }
}

QObject* qObject(WorkspaceWindow* window) {
    return window ? window->mainWindow1() : nullptr;
}

void ArrangementMgr::arrangement(Arrangement* arrangement) {
    if (!arrangement)
        return remove(current_);
    QStackedWidget* const pages = window_->mainWindow1()->pages();
    if (pages->indexOf(arrangement->window()) < 0)
        pages->addWidget(arrangement->window());
    current_ = arrangement;
    pages->setCurrentWidget(arrangement->window());
    arrangement->window()->fill();
}

void ArrangementMgr::remove(Arrangement* arrangement) {
    if (arrangement && arrangement == current_)
        current_ = nullptr;
}

}  // namespace Ku
