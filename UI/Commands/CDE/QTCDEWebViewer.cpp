#include "UI/Commands/CDE/QTCDEWebViewer.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/CDE/CDEMgr.h"
#include "UI/Commands/CDE/CDEWebController.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QScreen>
#include <QtWidgets/QApplication>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::Resources;
using ToolbarFramework::Utility::UIRefreshNotifier;

QTCDEWebViewer* QTCDEWebViewer::createViewer(CDEWebController* controller, const Ks::IString& title) {
    auto* window = qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()));
    if (!window)
        KS_BUG("A page's window needs a main window");
    return new QTCDEWebViewer(controller, title, window);
}

QTCDEWebViewer::QTCDEWebViewer(CDEWebController* controller, const Ks::IString& title, QWidget* parent,
                               bool transparent)
    : QTFrameWindow(parent), controller_(controller), transparent_(transparent) {
    setObjectName("CDEViewer");
    setWindowTitle(Ks::toQString(title));
    connect(UIRefreshNotifier::get(), &UIRefreshNotifier::uiRefreshed, this, &QTCDEWebViewer::updateStyle);
    if (const auto* window = qobject_cast<QTMainWindow*>(parent)) {
        connect(window, &QTMainWindow::onMoved, this, &QTCDEWebViewer::updatePosAndSize);
        connect(window, &QTMainWindow::onResized, this, &QTCDEWebViewer::updatePosAndSize);
    }
    qApp->installEventFilter(this);
}

QTCDEWebViewer::~QTCDEWebViewer() = default;

void QTCDEWebViewer::createDialog() {
    setWindowFlag(Qt::NoDropShadowWindowHint, !hasShadow_);
    setAttribute(Qt::WA_TranslucentBackground, transparent_);
    auto* column = new QVBoxLayout(this);
    // The frame of a resizable window is wider, since the user drags its edges.
    const int edge = resizable_ ? 4 : 1;
    column->setContentsMargins(edge, edge, edge, edge);
    column->setSpacing(0);
    if (style_ == QTCDEWebViewerStyle::dialog && hasHeader_)
        column->addWidget(makeHeader());

    const CDEComponentDef* definition = controller_->cdeDef();
    WebBrowserSettings settings(controller_->jsObjectIdentifier());
    settings.showScrollBars = hasScrollBar_;
    settings.webLogConsole = int(definition->webLogConsole());
    settings.enableRemoteURLFromLocalHtml(definition->isEnableRemoteURLFromLocalHtml());
    settings.transparent = transparent_;
    auto* frame = new QWidget(this);
    frame->setObjectName("browserFrame");
    auto* inside = new QVBoxLayout(frame);
    inside->setContentsMargins(margins_);
    browser_ = std::make_unique<SingleTabBrowser>(&settings, frame);
    browser_->subscribe(controller_);
    inside->addWidget(browser_->getQWidget());
    column->addWidget(frame, 1);

    if (!resizable_)
        setFixedSize(size_);
    else if (minimumSize_.width() > 0 && minimumSize_.height() > 0)
        setMinimumSize(minimumSize_);
    setupUI();
    updateStyle();
    updatePosAndSize();
}

QWidget* QTCDEWebViewer::makeHeader() {
    QWidget* const header =
        DialogParts::makeHeader(this, "titleLabel", hasHeaderCloseButton_ ? "closeButton" : nullptr);
    header->setObjectName("HeaderFrame");
    title_ = header->findChild<QLabel*>("titleLabel");
    return header;
}

void QTCDEWebViewer::updateTitle(const Ks::IString& title) {
    setWindowTitle(Ks::toQString(title));
    if (title_)
        title_->setText(windowTitle());
}

void QTCDEWebViewer::updateStyle() {
    if (!transparent_)
        setStyleSheet(QTStyleSheetMgr::compile(Resources::CDEStyle()->asHString(), "QTCDEWebViewer"));
}

// ---- place and size

void QTCDEWebViewer::updatePosAndSize() {
    const QWidget* const window = parentWidget();
    if (!isVisible())
        resize(size_);
    if (window && style_ == QTCDEWebViewerStyle::dropDown) {
        const QPoint place = window->mapToGlobal(QPoint(offsets_.x, offsets_.y));
        return setPosition({place.x(), place.y()});
    }
    // Centred over the main window, but inside the screen.
    const QRect room = screen()->availableGeometry();
    const QPoint centre = window ? window->mapToGlobal(window->rect().center()) : room.center();
    const QPoint place = centre - rect().center();
    const auto fit = [](int from, int size, int first, int length) {
        return std::clamp(from, first, std::max(first, first + length - size));
    };
    setPosition({fit(place.x(), width(), room.left(), room.width()),
                 fit(place.y(), height(), room.top(), room.height())});
}

// ---- showing and closing

void QTCDEWebViewer::showViewer(bool modeless) {
    if (modeless) {
        show();
        raise();
        return activateWindow();
    }
    WorkspaceMgr::get()->showOverlay(true);
    doModal();
    WorkspaceMgr::get()->showOverlay(false);
}

void QTCDEWebViewer::showModal(bool noLoop) {
    if (!noLoop)
        return showViewer(false);
    WorkspaceMgr::get()->showOverlay(true);
    connect(
        this, &QDialog::finished, this, [] { WorkspaceMgr::get()->showOverlay(false); },
        Qt::SingleShotConnection);
    setModal(true);
    showViewer(true);
}

void QTCDEWebViewer::closeUI() {
    done(0);
}

void QTCDEWebViewer::reject() {
    if (escapeCloses_)
        closeUI();
}

void QTCDEWebViewer::retire() {
    if (qApp)
        qApp->removeEventFilter(this);
    closeUI();
    browser_.reset();
    controller_ = nullptr;
    deleteLater();
}

void QTCDEWebViewer::closeEvent(QCloseEvent* event) {
    event->ignore();
    closeUI();
}

void QTCDEWebViewer::paintEvent(QPaintEvent* event) {
    if (!transparent_)
        QTFrameWindow::paintEvent(event);
}

QWidget* QTCDEWebViewer::getQWidget() {
    return browser_ ? browser_->getQWidget() : nullptr;
}

bool QTCDEWebViewer::eventFilter(QObject* watched, QEvent* event) {
    if (watched == this && event->type() == QEvent::WindowBlocked && style_ == QTCDEWebViewerStyle::dropDown)
        closeUI();
    if (event->type() != QEvent::MouseButtonPress || style_ != QTCDEWebViewerStyle::dropDown ||
        !isVisible() || CDEMgr::get().debuggingMode() || !watched->isWidgetType())
        return false;
    // Ignores presses on the button that has opened the window, which is directly above it. The button closes
    // the window itself.
    const QPoint press = static_cast<QMouseEvent*>(event)->globalPosition().toPoint();
    const QRect opener(x(), y() - 60, 300, 60);
    if (!frameGeometry().contains(press) && !opener.contains(press))
        closeUI();
    return false;
}

}  // namespace Ku
