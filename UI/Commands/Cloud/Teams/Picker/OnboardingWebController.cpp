/*
 * Runs a web page in its own window from load to close, and covers slow or failed loading with
 * local pages. load creates the viewer, connects its timer and requests the page; a derived class
 * then answers the browser's events with showBrowser or loadLocalErrorPage, both of which stop the
 * timer. The viewer stacks the page's browser, a background and a local browser, and shows one of
 * them at a time. The exit button of the loading page, a confirmed Escape and derived classes all
 * end in close, which acts once.
 */
#include "UI/Commands/Cloud/Teams/Picker/OnboardingWebController.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Data/Service/TeamSite.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>
#include <QtWidgets/QStackedLayout>

namespace Ku {

using Commands::localizedString;
using Ks::HString;

namespace {

// The viewer gives this id to the loading page's browser, and the controller creates the handler
// for that page with it, so both must use the same value.
const Ks::UniqueString* loadingObjectId() {
    return Ks::UniqueString::find("LoadingWebControllerIdentifier");
}

Ks::IString title() {
    return localizedString("OnBoardingCancelMessageTitle", "Team onboarding");
}

}  // namespace

/// The window for the pages. It covers the main window or is centered on it, and moves with it. While the
/// page is loading, a background or a local page can be shown instead.
class QTOnboardingWebViewer : public QTFrameWindow, private IWebBrowserObserver {
public:
    /// An invalid size fills the main window.
    QTOnboardingWebViewer(IWebBrowserObserver* controller, const QSize& size)
        : QTFrameWindow(Utility::UI::topLevelWidget()),
          controller_(controller),
          size_(size),
          areas_(new QStackedLayout) {
        setObjectName("TeamPicker");
        setWindowTitle(Ks::toQString(title()));
        setWindowModality(Qt::ApplicationModal);
        setAligment(free);
        auto* const column = new QVBoxLayout(this);
        column->setContentsMargins(1, 1, 1, 1);
        column->addLayout(areas_);
        // The first widget gets index 0, which showBrowser relies on, and is current until another
        // is chosen. This browser gets no script object.
        browser = addBrowser(nullptr);
        browser->subscribe(controller);
        loadingTimer.setSingleShot(true);
        if (const auto* window = qobject_cast<QTMainWindow*>(parentWidget())) {
            connect(window, &QTMainWindow::onResized, this, &QTOnboardingWebViewer::follow);
            connect(window, &QTMainWindow::onMoved, this, &QTOnboardingWebViewer::follow);
        }
        follow();
    }
    ~QTOnboardingWebViewer() override { browser->unsubscribe(controller_); }

    void showBackground() {
        auto* const background = new QWidget;
        background->setObjectName("backgroundWidget");
        areas_->setCurrentIndex(areas_->addWidget(background));
    }
    /// Uses a separate browser, so that pages of the service never have access to a script object.
    void showLocalPage(const HString& address, const Ks::UniqueString* javaScriptObjectId) {
        loadingTimer.stop();
        // The new browser is built before the assignment destroys the previous local one, for
        // example when an error page follows the loading page.
        localBrowser_ = addBrowser(javaScriptObjectId);
        // The viewer observes this browser itself and passes on only link clicks, so the loading
        // events of a local page aren't taken for those of the service's page.
        localBrowser_->subscribe(this);
        localBrowser_->load(Ks::ToIString(address));
        areas_->setCurrentWidget(localBrowser_->getQWidget());
        localBrowser_->setFocus();
    }
    void showBrowser() {
        loadingTimer.stop();
        areas_->setCurrentIndex(0);
        browser->setFocus();
    }

    /// Also closes the question whether to cancel, which makes no sense any more.
    void done(int result) override {
        // Without the isAsking_ check, the active modal widget could be this window, which is
        // application-modal itself.
        if (auto* const question = isAsking_ ? QApplication::activeModalWidget() : nullptr)
            question->close();
        QTFrameWindow::done(result);
    }

    std::unique_ptr<SingleTabBrowser> browser;
    /// Shows the loading page when it ends. It is stopped if the page has loaded before.
    QTimer loadingTimer;

private:
    std::unique_ptr<SingleTabBrowser> addBrowser(const Ks::UniqueString* javaScriptObjectId) {
        WebBrowserSettings settings(javaScriptObjectId);
        // The cookie of the service contains a key, so cookies must not be stored on the disk.
        settings.privateCookieStorage = true;
        auto added = std::make_unique<SingleTabBrowser>(&settings, this);
        areas_->addWidget(added->getQWidget());
        return added;
    }

    bool linkClicked(const Ks::IString& address) override { return controller_->linkClicked(address); }

    void follow() {
        const QRect window = parentWidget() ? parentWidget()->geometry() : QRect(0, 0, 840, 630);
        QRect place(QPoint(), size_.isValid() ? size_ : window.size());
        // For example, a parent of 1200 x 800 at (100, 100) and a size of 640 x 630 give the
        // position (380, 185).
        place.moveCenter(window.center());
        setFixedSize(place.size());
        move(place.topLeft());
    }

    /// The window handles Escape, because pages don't pass keys on.
    void showEvent(QShowEvent* event) override {
        QTFrameWindow::showEvent(event);
        // The native window exists once the dialog is being shown, but not necessarily in the
        // constructor. Installing the same filter again on a later show doesn't double it.
        windowHandle()->installEventFilter(this);
    }
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape)
            return QTFrameWindow::eventFilter(watched, event);
        // The question blocks until it is answered, so it waits until the key event has been
        // handled. The call is dropped if the window is destroyed first. Returning true keeps
        // Escape from QDialog, which would reject without asking.
        QTimer::singleShot(0, this, &QTOnboardingWebViewer::askToCancel);
        return true;
    }

    void askToCancel() {
        MessageBox box;
        box.title(title());
        box.text(
            localizedString("OnBoardingCancelMessage", "Are you sure you want to cancel team onboarding?"));
        box.icon(MessageBox::question);
        const int yes = box.addButton(MessageBox::yes);
        box.addButton(MessageBox::no, true);
        const QPointer alive(this);
        isAsking_ = true;
        const int answer = box.show();
        // The page can end the onboarding while the question is open, and the window may then be
        // gone. In that case no member may be touched.
        if (!alive)
            return;
        isAsking_ = false;
        if (answer == yes)
            reject();
    }

    IWebBrowserObserver* const controller_;
    const QSize size_;
    QStackedLayout* const areas_;
    std::unique_ptr<SingleTabBrowser> localBrowser_;
    bool isAsking_ = false;
};

OnboardingWebController::OnboardingWebController(Ks::IString analyticsName,
                                                 const Ks::UniqueString* javaScriptObjectId)
    : analyticsName_(std::move(analyticsName)),
      javaScriptObjectId_(javaScriptObjectId),
      loadingController_(loadingObjectId()) {
    loadingController_.on("getLocalizeStringsForLoadingPage", [this] {
        return textTable({{"TeamPicker_LoadingTitle", "Connecting to server..."},
                          {"TeamPicker_LoadingTitle_JoinInvite",
                           "Please wait while we connect you to this hub. This may take a few moments..."}});
    });
    loadingController_.on("ExitForLoadingPage", [this] { close(); });
}

OnboardingWebController::~OnboardingWebController() {
    // The QPointer is null if the parent has already deleted the window, and deleting null does
    // nothing.
    delete viewer_;
}

Ks::JSONNode OnboardingWebController::textTable(
    std::initializer_list<std::pair<const char*, const char*>> texts) const {
    const Ks::JSONNode json;
    for (const auto& [key, english] : texts)
        json["table"][key] = localizedString(key, english);
    // The exit text and the language go into every answer, so callers pass only their own texts.
    json["table"]["Exit"] = exitText_;
    json["lang"] = Ks::BootstrapOptionGroup::get()->userLanguage();
    return json;
}

HString OnboardingWebController::bare(const HString& address) {
    return QUrl(Ks::toQString(address)).toEncoded(QUrl::RemoveQuery | QUrl::RemoveFragment).toStdString();
}

WebBrowser* OnboardingWebController::webBrowser() const {
    return viewer_ ? viewer_->browser.get() : nullptr;
}

void OnboardingWebController::load(const QSize& size) {
    viewer_ = new QTOnboardingWebViewer(this, fillParent ? QSize() : size);
    // reject() in close emits this signal and so calls close again, which the closed_ flag ends.
    QObject::connect(viewer_, &QDialog::finished, viewer_, [this] { close(); });
    viewer_->loadingTimer.callOnTimeout(
        viewer_, [this] { viewer_->showLocalPage(loadingPageUrl_, loadingObjectId()); });
    // The background is added after the constructor has given the browser index 0, and the page is
    // requested last, when the timer is connected.
    if (loadingMode == LoadingMode::background)
        viewer_->showBackground();
    loadMainPage();
}

void OnboardingWebController::showViewer() {
    if (!viewer_)
        return;
    if (fillParent) {
        DialogScript::get()->runOverWindow(*viewer_);
        return;
    }
    viewer_->show();
    viewer_->raise();
    viewer_->activateWindow();
}

void OnboardingWebController::showBrowser() {
    if (viewer_)
        viewer_->showBrowser();
}

void OnboardingWebController::loadMainPage() {
    if (!viewer_)
        return;
    // If the window is already visible, for example after Retry, the loading page is shown at once.
    const bool atOnce = loadingMode == LoadingMode::loadingPage || viewer_->isVisible();
    // A timeout of 0 still fires from the event loop, so the page is requested before the loading
    // page appears. Otherwise the page has 3000 ms.
    viewer_->loadingTimer.start(atOnce ? 0 : 3000);
    log("load main page: " + bare(pageUrl_));
    if (const HString broken = invalidAddress(); !broken.empty())
        webBrowser()->load(Ks::ToIString(broken));
    else
        loadSigned(pageUrl_);
}

void OnboardingWebController::loadSigned(const HString& address) {
    auto* const server = Ks::ServiceServer::get();
    // Only the local path of the address is kept and put behind the server's own address before
    // signing. The window must exist, since webBrowser() is null before load.
    webBrowser()->load(
        Ks::ToIString(server->signedAddress(server->address() + Ks::TeamSite::localPath(address))));
}

/// If the option "teamPicker" is "test-error-page", returns a different invalid address for six of eight
/// calls. Otherwise returns an empty text.
HString OnboardingWebController::invalidAddress() const {
    static int counter = 0;
    if (Ks::ApplicationOptions::tryGet(L"teamPicker") != L"test-error-page")
        return {};
    // The counter is shared by all controllers. The first call gives 1, so 1 to 3 pick
    // wrongKeys[0] to [2], 4 to 6 pick wrongPlaces[0] to [2], and 7 and 0 use the real page.
    counter = (counter + 1) % 8;
    if (counter == 0 || counter == 7)
        return {};
    auto* const server = Ks::ServiceServer::get();
    const HString query = "?nospinner=true&locale=en-US";
    static constexpr const char* wrongKeys[] = {"invalid-consumer-key", "invalid-oauth-nonce",
                                                "invalid-oauth-token"};
    static constexpr const char* wrongPlaces[] = {
        "/site/staging/teampicker", "/site/teams/teampicker/missing", "/pages/sign-in/index.html"};
    if (counter > 3)
        return server->signedAddress(server->address() + wrongPlaces[counter - 4] + query);
    // The service's cookie contains a key, so cookies are cleared to let the wrong key take
    // effect. This address isn't signed either.
    webBrowser()->clearCookiesFromUrl(L"https:");
    return server->address() + Ks::TeamSite::localPath(bare(pageUrl_)) + query +
           "&key=" + wrongKeys[counter - 1];
}

void OnboardingWebController::loadLocalErrorPage(const Ks::IString& errorType, const HString& message) {
    if (!viewer_)
        return;
    log(message);
    log("load local error page: " + errorPageUrl_);
    report(L"LoadLocalErrorPage", {{L"ErrorType", errorType}, {L"ErrorMessage", Ks::ToIString(message)}});
    // This also stops the timer, so the loading page can't replace the error page later.
    viewer_->showLocalPage(errorPageUrl_, javaScriptObjectId_);
}

void OnboardingWebController::close() {
    // Set before the browser is stopped and the window rejected, so that events caused by these
    // find the controller closed, and both reports are sent once. Without a window they are sent
    // all the same.
    if (std::exchange(closed_, true))
        return;
    if (viewer_) {
        webBrowser()->stop();
        viewer_->reject();
    }
    report(L"CloseWebWizard");
    reportDuration(L"OnboardingTime", lifetimeTimer_);
}

void OnboardingWebController::log(const HString& text) const {
    Ks::appLog(Ks::LogType::information, "TeamPicker-" + Ks::ToHString(analyticsName_) + ": " + text);
}

void OnboardingWebController::report(const Ks::IString& type,
                                     const std::map<Ks::IString, Ks::IString>& attributes) const {
    Ks::Analytics::Report report(analyticsName_, {}, type);
    report.misc = L"TeamOnboard";
    report.attributes = attributes;
    AnalyticsMgr::get()->track(report);
}

void OnboardingWebController::reportDuration(const Ks::IString& type, const Ks::Utility::timer& timer) const {
    // The type names both the report and its one attribute, the elapsed time.
    report(type, {{type, QString::number(timer.elapsed()).toStdWString()}});
}

}  // namespace Ku
