/*
 * Connects a local web page with the application in both directions. The constructor registers
 * handlers by member name, `serve` picks the one that a request asks for, and `send` passes events
 * to the page. Closing takes several steps, because the page may still have work to do: `close`
 * asks it to finish and starts `closeTimer_`, the page's "shutDown" shortens the wait, and the
 * timer then calls `tearDown`. While the timer runs, the page counts as closing.
 * `RenderDialogPage` adds the dialog and its browser, which `showDialog` creates and `tearDown`
 * removes.
 */
#include "UI/Commands/Render/Pages/RenderPage.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Web/JavaScriptObject.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Render/Pages/NimboRenderUtility.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QCoreApplication>
#include <QtGui/QScreen>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku::Commands {

using namespace NimboRenderUtility;
using Ks::BatchRender::BatchRenderManager;

namespace {

/// A page must not be destroyed during a call from it. After this time in milliseconds, the call has
/// returned.
constexpr int afterItsCall = 10;

// Building the text through a JSON node escapes quotes and line breaks in `value`, such as the one
// in the offline message.
Ks::HString objectWith(const char* member, const Ks::HString& value) {
    const Ks::JSONNode object;
    object[member] = value;
    return object.stringify();
}

/// Sends a request to the render service and returns the answer. Pages can't do this themselves, because they
/// are local files. The members of `request` are "path" and "body".
Ks::HString askService(const Ks::JSONRef& request) {
    // Answers at once instead of letting the request run into its timeout.
    if (!isOnline())
        return objectWith(
            "Error", Ks::ToHString(localizedString("lclzOffLine",
                                                   "Cloud rendering is not available when working offline.\n"
                                                   "Please check your network connection and try again.")));
    std::optional<Ks::JSONNode> body;
    // The presence of "body" decides the method, since `raasRequest` turns a request with a body
    // into a POST.
    if (request.exists("body"))
        body.emplace(request["body"]);
    const Ks::HTTPResponse response =
        Ks::HTTPClient().Execute(raasRequest("/render/" + request["path"].asHString(), body));
    // The content decides, not the HTTP status. An answer with "Success" is passed on unchanged;
    // anything else, such as an empty answer after a timeout, becomes a general "Error".
    if (Ks::JSONNode(response.getData()).exists("Success"))
        return response.getData();
    return objectWith(
        "Error", Ks::ToHString(localizedString(
                     "lclzFailedToCloudRender",
                     "The cloud rendering service is unavailable at the moment. This could be due to an "
                     "unstable network connection, or a temporary server issue. Please try again later.")));
}

/// The dialog of a page. If the user closes it, the page can finish its work first.
class Dialog : public QTFrameWindow {
public:
    Dialog(const Ks::IString& title, std::function<void()> close)
        : QTFrameWindow(qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()))),
          close_(std::move(close)) {
        setWindowTitle(Ks::toQString(title));
        auto* const column = new QVBoxLayout(this);
        column->setContentsMargins(1, 1, 1, 1);
        column->setSpacing(0);
        column->addWidget(DialogParts::makeHeader(this, "titleLabel", "closeButton"));
    }
    // Doesn't call the base class, so the dialog stays open after Escape or its close button until
    // `tearDown` hides it.
    void reject() override { close_(); }

private:
    const std::function<void()> close_;
};

}  // namespace

// The base class must read `kind` before it is moved. `settings_` reads `kind_` instead, which
// works because `kind_` is declared first.
RenderPage::RenderPage(Kind kind)
    : IJavaScriptHandler(Ks::UniqueString::find(kind.identifier, true)),
      kind_(std::move(kind)),
      settings_(Ks::UniqueString::find(kind_.identifier, true)) {
    on("RaasRequest", this, &RenderPage::serve);
    on("renderService", [](const Ks::JSONNode& request) { return askService(request); });
    onRequest("sendMessage", [this](Payload message) {
        if (isVxVerboseMode())
            showNotification(kind_.eventTitle, message.toIString());
        pageEvent(message["event"].asHString(), message);
    });
    onRequest("getContext", [this](Payload) {
        const Ks::JSONNode context;
        fillContext(context);
        // Called last, so that a derived page can add to the common members or replace them.
        completeContext(context);
        return context.stringify();
    });
    onRequest("getAuthToken", [](Payload) { return getAuthToken(); });
    onRequest("shutDown", [this](Payload) {
        // Only counts as the answer to "requestShutdown". It replaces the remaining wait with 10
        // ms, because the page can't be destroyed within its own call.
        if (isClosing())
            closeTimer_.start(afterItsCall);
    });

    closeTimer_.setSingleShot(true);
    // `tearDown` is virtual, so a dialog page also removes its dialog and browser here.
    connect(&closeTimer_, &QTimer::timeout, this, [this] { tearDown(); });
    using ToolbarFramework::Utility::UIRefreshNotifier;
    connect(UIRefreshNotifier::get(), &UIRefreshNotifier::uiRefreshed, this, &RenderPage::sendUiTheme);
    Ks::BatchRender::BatchRenderEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
}

void RenderPage::answerJobRequests() {
    onRequest("getJobExists", [](Payload id) {
        return BatchRenderManager::get()->exists(id.asHString()) ? "True" : "False";
    });
    onRequest("getJobInfo", [](Payload id) { return BatchRenderManager::get()->info(id.asHString()); });
    onRequest("getJobList",
              [](Payload design) { return BatchRenderManager::get()->list(design.asHString()); });
}

// In verbose mode, "sendError" is shown as an alert and ends the request. Otherwise, the handlers
// are searched in the order of their registration, and a request without a known member gets an
// empty answer.
Ks::HString RenderPage::serve(const Ks::JSONNode& request) {
    if (isVxVerboseMode() && request.exists("sendError")) {
        showAlert(kind_.errorTitle, request["sendError"].toIString());
        return {};
    }
    for (const auto& [member, handler] : requests_) {
        if (request.exists(member))
            return handler(request[member]);
    }
    return {};
}

void RenderPage::load() {
    // Must come before the load, since the script runs when the document is created.
    injectTheme(*browser());
    browser()->subscribe(this);
    const QString file =
        QCoreApplication::applicationDirPath() + "/../VeltraCDEHostApps/render/" + kind_.file;
    browser()->load(QUrl::fromLocalFile(file).toString(QUrl::FullyEncoded).toStdWString());
}

// An event is dropped, not queued, if the page isn't open or has no script object yet.
void RenderPage::send(const Ks::HString& event, const Ks::HString& payload) const {
    if (JavaScriptObject* const page = browser() ? browser()->jsObject() : nullptr)
        page->sendJavascriptEvent(event, payload);
}

void RenderPage::hubSwitched(Ks::CloudFileStoreEvent&) {
    send("updateTenantId", objectWith("tenantId", getTenantId()));
}

void RenderPage::sendUiTheme() {
    if (!browser())
        return;
    // The script serves a later reload, and the event below updates the page that is shown now.
    injectTheme(*browser());
    const Ks::IString theme = Ks::ThemeUtility::getThemeName(Ks::BootstrapOptionGroup::get()->theme());
    send("updateUiTheme", objectWith("ThemeName", Ks::ToHString(theme)));
}

void RenderPage::close() {
    // A repeated call while closing returns here, so it doesn't prolong the wait.
    if (!browser() || isClosing())
        return;
    constexpr int patience = 3000;
    send("requestShutdown");
    // A page that hasn't loaded can't answer "requestShutdown", so it gets 10 ms instead of 3
    // seconds.
    closeTimer_.start(browser()->loaded() ? patience : afterItsCall);
}

/// Opens links outside of the application. No other page may be loaded here, because this page can ask for
/// the user's token.
bool RenderPage::linkClicked(const Ks::IString& url) {
    Ks::OS::platformShellOpen(url);
    return true;
}

bool RenderDialogPage::showDialog(const char* name, const Ks::IString& title, QSize size) {
    const bool isNew = !dialog_ || isClosing();
    if (isNew) {
        // Also replaces a dialog that is still closing. This stops `closeTimer_`, which would
        // otherwise destroy the new dialog.
        tearDown();
        dialog_ = new Dialog(title, [this] { close(); });
        dialog_->setObjectName(name);
        browser_ = std::make_unique<SingleTabBrowser>(browserSettings(), dialog_);
        static_cast<QBoxLayout*>(dialog_->layout())->addWidget(browser_->getQWidget(), 1);
        resizeDialog(size);
        // Needs both `dialog_` and `browser_`, because `browser()` returns null without the
        // dialog.
        load();
        dialog_->show();
        SessionEventSource::get()->subscribe(this);
    }
    dialog_->raise();
    dialog_->activateWindow();
    browser_->setFocus();
    return isNew;
}

/// Hides the dialog while the home tab is shown, because the dialog belongs to the designs.
void RenderDialogPage::makeRoomForHomeTab() {
    // Delayed, because the home tab is shown or hidden only after the event.
    if (dialog_)
        QTimer::singleShot(0, dialog_, [dialog = dialog_.data()] {
            // The dialog is the context of the timer, so this doesn't run if the dialog is
            // destroyed first.
            dialog->setVisible(!HomeTabSelectionUtility::isHomeTabShown());
        });
}

void RenderDialogPage::resizeDialog(QSize size) {
    // The screen is applied last and wins over the minimum. With 1920 x 1040 available, a wish for
    // 100 x 5000 gives 200 x 1040.
    dialog_->resize(size.expandedTo({200, 120}).boundedTo(dialog_->screen()->availableSize()));
}

void RenderDialogPage::pageEvent(const Ks::HString& event, Payload message) {
    if (!dialog_)
        return;
    // Limits the number before the conversion, because converting a double that doesn't fit into
    // an int is undefined.
    const auto side = [&](const char* name) { return int(std::clamp(message[name].asDouble(), 0.0, 1e5)); };
    // The page only knows its own area. If the dialog is 802 x 640 and the browser 800 x 600, the
    // trim is 2 x 40, and a page that asks for 500 x 300 gets a dialog of 502 x 340.
    const QSize trim = dialog_->size() - browser_->getQWidget()->size();
    const QSize wanted = QSize(side("width"), side("height")) + trim;
    if (event == "resize") {
        resizeDialog(wanted);
    } else if (event == "modalOpen") {
        // Only the outermost modal stores the size. With two nested ones, the depth goes 1, 2, 1,
        // 0, and the size is restored at 0.
        if (modalDepth_++ == 0)
            sizeBeforeModal_ = dialog_->size();
        // Without "fit", the dialog can grow for the modal but not shrink.
        resizeDialog(message["fit"].asBool() ? wanted : wanted.expandedTo(dialog_->size()));
    } else if (event == "modalClose" && modalDepth_ > 0 && --modalDepth_ == 0) {
        resizeDialog(sizeBeforeModal_);
    }
}

// Can be called when nothing is open, as `showDialog` does before the first dialog. The browser
// goes first, while the dialog that it was created in still exists.
void RenderDialogPage::tearDown() {
    RenderPage::tearDown();
    modalDepth_ = 0;
    browser_.reset();
    // Clears `dialog_` before hiding, so that `browser()` and `pageEvent` already treat the page
    // as closed.
    if (QDialog* const dialog = std::exchange(dialog_, nullptr)) {
        SessionEventSource::get()->unsubscribe(this);
        dialog->hide();
        // Destroyed later, because a file dialog in front of it may still be open.
        dialog->deleteLater();
    }
}

}  // namespace Ku::Commands
