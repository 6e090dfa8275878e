#include "UI/Commands/FirstLaunch/PageWindowController.h"

#include "UI/Client/Framework/MousePresets.h"
#include "UI/Client/Windows/TopLevelWidget.h"

#include <xcb/xcb.h>
#include <QtCore/QAbstractNativeEventFilter>
#include <QtCore/QTimer>
#include <QtGui/QScreen>
#include <QtWidgets/QApplication>

namespace Ku {

namespace {

/// Qt drops the request to close a window that stands behind a modal one. While this object lives, it takes
/// the request from the X server itself.
class CloseRequests : QAbstractNativeEventFilter {
public:
    CloseRequests(const QWidget* window, std::function<void()> react)
        : window_(window ? xcb_window_t(window->winId()) : 0), react_(std::move(react)) {
        const auto* const x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
        if (!x11 || !x11->connection())
            return;
        constexpr std::string_view name = "WM_DELETE_WINDOW";
        const auto request = xcb_intern_atom(x11->connection(), true, name.size(), name.data());
        const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> reply(
            xcb_intern_atom_reply(x11->connection(), request, nullptr), &std::free);
        if (!reply)
            return;
        deleteWindow_ = reply->atom;
        qApp->installNativeEventFilter(this);
    }

private:
    bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override {
        const auto* const event = static_cast<const xcb_client_message_event_t*>(message);
        const bool isRequest = (event->response_type & 0x7f) == XCB_CLIENT_MESSAGE &&
                               event->window == window_ && event->data.data32[0] == deleteWindow_;
        if (isRequest)
            react_();
        return isRequest;
    }

    const xcb_window_t window_;
    const std::function<void()> react_;
    xcb_atom_t deleteWindow_ = 0;
};

}  // namespace

QTCDEWebViewer* PageWindowController::build(QTCDEWebViewer* viewer, QSize size) {
    size = (size + QSize(2, 2)).boundedTo(viewer->screen()->availableGeometry().size());
    viewer->setCDEDialogSize(size.width(), size.height());
    viewer->needSupportResize(false);
    viewer->showScrollBar(true);
    viewer->createDialog();

    const auto closed = [this, viewer] {
        onClosed();
        // Not at once: the page may be waiting for the answer to the message that closed it.
        QTimer::singleShot(0, &connections_, [this, gone = QPointer(viewer)] {
            if (gone && viewer_.get() == gone && !gone->isVisible())
                viewer_.reset();
        });
    };
    QObject::connect(viewer, &QDialog::finished, &connections_, closed, Qt::SingleShotConnection);
    // The main window takes an open viewer with it.
    QObject::connect(viewer, &QObject::destroyed, &connections_, [this, viewer] {
        if (viewer_.get() == viewer)
            std::ignore = viewer_.release();
    });
    return viewer;
}

void PageWindowController::showModal() {
    if (!viewer_)
        return;
    bool leaves = false;
    const QPointer window = Utility::UI::topLevelWidget();
    const CloseRequests requests(window, [&] {
        leaves = true;
        QTimer::singleShot(0, &connections_, [this] { hideDialog(); });
    });
    viewer_->showViewer(false);
    if (leaves && window)
        window->close();
}

void PageWindowController::loadFinished(bool succeeded) {
    CDEWebController::loadFinished(succeeded);
    if (succeeded)
        return;
    Ks::appLog(Ks::LogType::warning, cdeDef()->cdeId() + L": the page could not be loaded");
    hideDialog();
}

Ks::JSONNode PageWindowController::describeMousePresets() {
    const Ks::JSONNode presets;
    for (const MousePreset& preset : mousePresets) {
        presets[preset.name]["pan"] = preset.pan;
        presets[preset.name]["orbit"] = preset.orbit;
        presets[preset.name]["zoom"] = preset.zoom;
    }
    return presets;
}

}  // namespace Ku
