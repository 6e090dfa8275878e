#include "UI/Client/Web/SingleTabBrowser.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Web/BrowserStorage.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Windows/Shortcuts.h"

#include <QtCore/QFileInfo>
#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtQuickWidgets/QQuickWidget>
#include <QtWebChannel/QWebChannel>
#include <QtWebEngineCore/QWebEngineDownloadRequest>
#include <QtWebEngineCore/QWebEngineFullScreenRequest>
#include <QtWebEngineCore/QWebEngineLoadingInfo>
#include <QtWebEngineCore/QWebEngineNewWindowRequest>
#include <QtWebEngineCore/QWebEngineProfile>
#include <QtWebEngineCore/QWebEngineScript>
#include <QtWebEngineCore/QWebEngineScriptCollection>
#include <QtWebEngineCore/QWebEngineSettings>
#include <QtWebEngineWidgets/QWebEngineView>

namespace Ku {

namespace {

QWebEngineScript earlyScript(const QString& name, const QString& source) {
    QWebEngineScript script;
    script.setName(name);
    script.setSourceCode(source);
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setWorldId(QWebEngineScript::MainWorld);
    return script;
}

QString channelScript() {
    QFile file(":/qtwebchannel/qwebchannel.js");
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

/// A script that gives pages the theme's values before they are painted, and again when the theme changes.
QString themeScript() {
    return QStringLiteral(
               "(() => { const css = %1; const known = window.applicationTheme;"
               "const sheet = known || new CSSStyleSheet(); sheet.replaceSync(css); if (known) return;"
               "window.applicationTheme = sheet; document.adoptedStyleSheets = [sheet]; })();")
        .arg(QString::fromUtf8(
                 QJsonDocument(QJsonArray{QString::fromStdString(Theme::get()->cssVariables())}).toJson()) +
             "[0]");
}

/// After the last control of a page, the Tab key leads to the next widget. If there is none, as in many
/// dialogs, it leads to the first control of the page.
class PageView : public QWebEngineView {
public:
    using QWebEngineView::QWebEngineView;

private:
    /// While something moves in a page, the web engine has often drawn its next picture when the page is
    /// hidden. A hidden widget doesn't take that picture, and the web engine would offer it sixty times a
    /// second until the page is shown again. So the picture is taken here.
    void hideEvent(QHideEvent* event) override {
        QWebEngineView::hideEvent(event);
        constexpr std::chrono::milliseconds untilDrawn{500};
        QTimer::singleShot(untilDrawn, this, [this] {
            if (auto* const surface = isVisible() ? nullptr : qobject_cast<QQuickWidget*>(focusProxy()))
                surface->grabFramebuffer();
        });
    }

    bool focusNextPrevChild(bool next) override {
        const bool isMoved = QWebEngineView::focusNextPrevChild(next);
        // Qt also calls this function when a page with the focus is hidden. That page must not take it back.
        if (QWidget* const page = focusProxy(); page && page->hasFocus() && page->isVisible()) {
            page->clearFocus();
            page->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
        }
        return isMoved;
    }

    /// While a menu is open, the page keeps the focus. Its widget isn't told about the menu, since the page
    /// would then not notice when it really loses the focus afterwards.
    bool eventFilter(QObject*, QEvent* event) override {
        return (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) &&
               static_cast<QFocusEvent*>(event)->reason() == Qt::PopupFocusReason;
    }
    void childEvent(QChildEvent* event) override {
        if (event->added())
            event->child()->installEventFilter(this);
    }
};

/// While a page has the keyboard, it gets the keys that lists and text fields use, and the window's shortcuts
/// don't: Delete must not reach the design behind it, nor Undo while the user types in a text field.
class PageKeys : public QObject {
public:
    explicit PageKeys(QWidget* view) : QObject(view) { view->installEventFilter(this); }

private:
    static bool isForPage(const QKeyEvent& event) {
        const int key = event.key();
        if (event.modifiers() & Qt::ControlModifier && (key == Qt::Key_Z || key == Qt::Key_Y))
            return Shortcuts::isTypingInPage();
        if (event.modifiers() == Qt::ControlModifier)
            return key == Qt::Key_A || key == Qt::Key_C || key == Qt::Key_F;
        const bool isFunctionKey = key >= Qt::Key_F1 && key <= Qt::Key_F35;
        return !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier)) &&
               (!isFunctionKey || key == Qt::Key_F2 || key == Qt::Key_F5);
    }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::ShortcutOverride || !isForPage(*static_cast<QKeyEvent*>(event)))
            return false;
        event->accept();
        return true;
    }
};

}  // namespace

class SingleTabBrowser::Page : public QWebEnginePage {
public:
    Page(SingleTabBrowser& browser, QWebEngineProfile* profile, QObject* parent)
        : QWebEnginePage(profile, parent), browser_(&browser) {
        scripts().insert(earlyScript("channel", channelScript()));
        dress();
        connect(ToolbarFramework::Utility::UIRefreshNotifier::get(),
                &ToolbarFramework::Utility::UIRefreshNotifier::uiRefreshed, this, [this] {
                    dress();
                    runJavaScript(themeScript());
                });
        connect(this, &QWebEnginePage::loadingChanged, this, &Page::onLoading);
        connect(this, &QWebEnginePage::renderProcessTerminated, this, &Page::revive, Qt::QueuedConnection);
        connect(this, &QWebEnginePage::loadProgress, this,
                [this](int percent) { tell([&](auto& observer) { observer.loading(percent); }); });
        connect(this, &QWebEnginePage::urlChanged, this, [this](const QUrl& url) {
            tell([&](auto& observer) {
                observer.urlChanged(url.toString(QUrl::FullyEncoded).toStdWString());
            });
        });
        connect(this, &QWebEnginePage::titleChanged, this, [this](const QString& title) {
            // The web engine names a page without a title by its address, which can have a key.
            const QString host = url().host();
            const bool isAddress =
                !host.isEmpty() && (title.startsWith(host) || title.startsWith("https://" + host));
            tell([&](auto& observer) { observer.titleChanged(isAddress ? L"" : title.toStdWString()); });
        });
        connect(this, &QWebEnginePage::fullScreenRequested, this,
                [this](QWebEngineFullScreenRequest request) {
                    const bool on = request.toggleOn();
                    ask([&](auto& observer) { return observer.fullscreenRequested(on); }) ? request.accept()
                                                                                          : request.reject();
                });
        connect(this, &QWebEnginePage::newWindowRequested, this,
                [this](QWebEngineNewWindowRequest& request) { followLink(request.requestedUrl(), true); });
        connect(profile, &QWebEngineProfile::downloadRequested, this, &Page::onDownload);
    }

    /// Replaces a page whose process has ended.
    explicit Page(Page& ended) : Page(*ended.browser_, ended.profile(), ended.parent()) {
        nextRevival_.setRemainingTime(std::chrono::seconds(10));
        scripts().clear();
        scripts().insert(ended.scripts().toList());
        if (JavaScriptObject* const kept = std::exchange(ended.object, nullptr)) {
            kept->disconnect(&ended);
            ended.channel.deregisterObject(ended.port);
            adopt(kept);
        }
    }

    ~Page() override { setWebChannel(nullptr); }

    /// Called before the page is deleted.
    void release() {
        browser_ = nullptr;
        closeChannel();
        if (object)
            object->deleteLater();
        object = nullptr;
        triggerAction(Stop);
    }
    const SingleTabBrowser* browser() const { return browser_; }

    void makeObject(const Ks::UniqueString* identifier) {
        if (object && object->identifier() == identifier)
            return;
        delete object;
        if (identifier)
            adopt(new JavaScriptObject(identifier));
    }

    /// Only our own pages get a channel to the application.
    void openChannel(const QUrl& url) {
        if (object && FrameworkJavaScriptHandler::get()->isAllowed(url))
            setWebChannel(&channel);
        else
            closeChannel();
    }
    bool hasChannel() const { return webChannel() == &channel; }

    QPointer<JavaScriptObject> object;
    /// The last address that was found to be allowed, since checking its path for each event takes long.
    QUrl allowedUrl;
    QPointer<PagePort> port;
    QWebChannel channel;

protected:
    bool acceptNavigationRequest(const QUrl& url, NavigationType type, bool isMainFrame) override {
        if (!browser_)
            return false;
        if (type == NavigationTypeLinkClicked && followLink(url, false))
            return false;
        static const QStringList pages{"http", "https", "file", "data", "about", "blob", "qrc"};
        if (!pages.contains(url.scheme())) {
            bool result = false;
            if (!ask([&](auto& observer) {
                    return observer.protocolExecuted(url.toString().toStdWString(), result);
                }))
                Ks::OS::platformShellOpen(url.toString(QUrl::FullyEncoded).toStdWString());
            return false;
        }
        if (isMainFrame && browser_) {
            if (port)
                port->disconnectPage();
            openChannel(url);
        }
        return browser_ != nullptr;
    }

    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                  const QString& source) override {
        if (!browser_)
            return;
        static constexpr Ks::LogType types[] = {Ks::LogType::detail, Ks::LogType::warning,
                                                Ks::LogType::error};
        if (int(level) >= browser_->settings_.webLogConsole)
            Ks::appLog(types[std::clamp(int(level), 0, 2)],
                       QStringLiteral("Page %1:%2: %3")
                           .arg(QUrl(source).fileName(), QString::number(line), message)
                           .toStdString());
        tell([&](auto& observer) {
            observer.javascriptConsoleMessage(level, message.toStdWString(), line, source.toStdWString());
        });
    }

private:
    /// The web engine crashes if a page connects just when its channel has been removed. So the page gets an
    /// empty channel instead, which its scripts don't see.
    void closeChannel() {
        if (hasChannel())
            setWebChannel(&noChannel_, QWebEngineScript::ApplicationWorld);
    }

    void adopt(JavaScriptObject* newObject) {
        object = newObject;
        object->setParent(this);
        port = object->findChild<PagePort*>();
        channel.registerObject("application", port);
        connect(object, &JavaScriptObject::scriptRequested, this,
                [this](const QString& script) { runJavaScript(script); });
    }

    bool ask(const std::function<bool(IWebBrowserObserver&)>& question) {
        return browser_ && browser_->ask(question);
    }
    void tell(const std::function<void(IWebBrowserObserver&)>& news) {
        if (browser_)
            browser_->tell(news);
    }

    /// `elsewhere` means that the page wants the link in a new window. Returns true when an observer has
    /// handled the link, or the web browser has opened such a window.
    bool followLink(const QUrl& url, bool elsewhere) {
        const auto address = url.toString(QUrl::FullyEncoded).toStdWString();
        return ask([&](auto& observer) { return observer.linkClicked(address); }) ||
               (elsewhere && Ks::OS::platformShellOpen(address));
    }

    /// Loads a page again whose process has ended. If that happens repeatedly, it waits in between.
    void revive(RenderProcessTerminationStatus status) {
        if (!browser_ || status == NormalTerminationStatus)
            return;
        Ks::appLog(Ks::LogType::warning,
                   "The process of a page has ended: " +
                       url().toString(QUrl::RemoveQuery | QUrl::RemoveFragment).toStdString());
        if (port)
            port->disconnectPage();
        QTimer::singleShot(std::chrono::milliseconds(nextRevival_.remainingTime()), this, [this] {
            if (browser_)
                replace();
        });
    }
    /// Replaces the page by a new one. The web engine often loses the scripts of a page whose process has
    /// ended, even if it is loaded again.
    void replace() {
        SingleTabBrowser& browser = *browser_;
        browser.page_ = new Page(*this);
        // Otherwise the view would delete this page immediately.
        setParent(nullptr);
        browser.view_->setPage(browser.page_);
        browser.apply(browser.settings_);
        browser.page_->load(url());
        release();
        deleteLater();
    }
    QDeadlineTimer nextRevival_;

    void dress() {
        const bool transparent = browser_ && browser_->settings_.transparent;
        setBackgroundColor(transparent ? QColor(Qt::transparent) : Theme::get()->color("surface"));
        for (const auto& old : scripts().find("theme"))
            scripts().remove(old);
        scripts().insert(earlyScript("theme", themeScript()));
    }

    /// Pages can only download files to paths that an observer has chosen. A failed download is reported with
    /// an empty path.
    void onDownload(QWebEngineDownloadRequest* request) {
        if (request->page() != this)
            return;
        const QPointer<QWebEngineDownloadRequest> download(request);
        const QPointer<Page> alive(this);
        const Ks::IString name = download->suggestedFileName().toStdWString();
        Ks::IString path;
        ask([&](auto& observer) { return observer.getSuggestedDownloadDestination(name, path); });
        if (!alive || !download || path.empty())
            return;
        const QFileInfo file(Ks::toQString(path));
        download->setDownloadDirectory(file.absolutePath());
        download->setDownloadFileName(file.fileName());
        connect(download, &QWebEngineDownloadRequest::isFinishedChanged, this, [this, request, path] {
            const bool arrived = request->state() == QWebEngineDownloadRequest::DownloadCompleted;
            ask([&](auto& observer) { return observer.downloadFinished(arrived ? path : Ks::IString()); });
        });
        download->accept();
    }

    void onLoading(const QWebEngineLoadingInfo& info) {
        if (info.status() == QWebEngineLoadingInfo::LoadStartedStatus) {
            if (browser_)
                browser_->loaded_ = false;
            return tell([](auto& observer) { observer.loadStarted(); });
        }
        const bool done = info.status() == QWebEngineLoadingInfo::LoadSucceededStatus;
        if (browser_)
            browser_->loaded_ = done;
        if (!done)
            Ks::appLog(Ks::LogType::warning, "A page did not load: " + info.errorString().toStdString());
        const int code = info.errorDomain() == QWebEngineLoadingInfo::HttpStatusCodeDomain ? info.errorCode()
                         : done && info.url().scheme().startsWith("http")                  ? 200
                                                                                           : 0;
        const QPointer<Page> alive(this);
        tell([&](auto& observer) { observer.didReceiveResponse(code); });
        if (alive)
            tell([&](auto& observer) { observer.loadFinished(done); });
    }

    SingleTabBrowser* browser_;
    QWebChannel noChannel_;
};

SingleTabBrowser::SingleTabBrowser(const WebBrowserSettings* settings, QWidget* parent)
    : settings_(settings ? *settings : WebBrowserSettings()) {
    view_ = new PageView(parent);
    page_ = new Page(*this, BrowserStorage::get()->profile(settings_), view_);
    view_->setPage(page_);
    new PageKeys(view_);
    apply(settings_);
}

SingleTabBrowser::~SingleTabBrowser() {
    announceDeletion();
    if (page_)
        page_->release();
    if (!view_)
        return;
    // Deleted later, since the view may be emitting a signal.
    view_->hide();
    view_->setParent(nullptr);
    view_->deleteLater();
}

void SingleTabBrowser::apply(const WebBrowserSettings& settings) {
    settings_ = settings;
    if (!page_)
        return;
    page_->makeObject(settings.jsObjectIdentifier);
    page_->settings()->setAttribute(QWebEngineSettings::ShowScrollBars, settings.showScrollBars);
    page_->settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessRemoteUrls,
                                    settings.remoteFromLocal);
    page_->settings()->setAttribute(QWebEngineSettings::LocalContentCanAccessFileUrls, true);
    page_->settings()->setAttribute(QWebEngineSettings::FocusOnNavigationEnabled, false);
    view_->setContextMenuPolicy(settings.contextMenu ? Qt::DefaultContextMenu : Qt::NoContextMenu);
}

std::uint64_t SingleTabBrowser::load(const Ks::IString& address, const WebBrowserSettings* settings) {
    static std::uint64_t lastNumber = 0;
    if (settings)
        apply(*settings);
    QUrl url(Ks::toQString(address));
    if (url.isLocalFile())
        url.setPath(QDir::cleanPath(url.path()));
    if (address.empty() || !url.isValid() || !view_)
        return 0;
    // If the previous page had no channel, the channel is opened now. `acceptNavigationRequest` also opens
    // it, but possibly only after the new page's process has started, and the page wouldn't find the channel
    // then.
    if (!page_->url().isEmpty() && !page_->hasChannel())
        page_->openChannel(url);
    view_->load(url);
    return ++lastNumber;
}

QWidget* SingleTabBrowser::getQWidget() const {
    return view_;
}

JavaScriptObject* SingleTabBrowser::jsObject() const {
    if (!page_ || !page_->object)
        return nullptr;
    const QUrl url = page_->requestedUrl();
    if (!url.isEmpty() && url != page_->allowedUrl) {
        if (!FrameworkJavaScriptHandler::get()->isAllowed(url))
            return nullptr;
        page_->allowedUrl = url;
    }
    return page_->object;
}

}  // namespace Ku
