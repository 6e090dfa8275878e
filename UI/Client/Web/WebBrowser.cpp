/*
 * Implements what all browsers share: navigation, access to the page, the widget's geometry and
 * the calls to observers. Page functions go through `viewOf` to the view of the front tab and do
 * nothing, or return an empty value, without one. Each browser is in a global list while it
 * exists. `ask` needs that list to notice that an observer has deleted the browser during a call.
 */
#include "UI/Client/Web/WebBrowser.h"

#include "UI/Client/Web/BrowserStorage.h"
#include "UI/Client/Web/SingleTabBrowser.h"

#include <QtWebEngineCore/QWebEngineCookieStore>
#include <QtWebEngineCore/QWebEngineHistory>
#include <QtWebEngineCore/QWebEngineProfile>
#include <QtWebEngineWidgets/QWebEngineView>

namespace Ku {

namespace {
std::vector<WebBrowser*>& browsers() {
    static auto* all = new std::vector<WebBrowser*>;
    return *all;
}

// Null if there is no front tab, if its widget is gone or if the widget is not a `QWebEngineView`.
QWebEngineView* viewOf(const WebBrowser& browser) {
    const auto* tab = browser.currentTab();
    return tab ? qobject_cast<QWebEngineView*>(tab->getQWidget()) : nullptr;
}
}  // namespace

// Runs as part of the base class, so a browser is listed before its derived constructor starts and
// until its derived destructor has ended.
WebBrowser::Registration::Registration(WebBrowser* browser) : browser(browser) {
    browsers().push_back(browser);
}

WebBrowser::Registration::~Registration() {
    std::erase(browsers(), browser);
}

// This is the live list, not a copy. Making or deleting a browser while iterating over it
// invalidates the iterators.
const std::vector<WebBrowser*>& WebBrowser::all() {
    return browsers();
}

WebBrowser::~WebBrowser() = default;

void WebBrowser::announceDeletion() {
    // The flag is set before the observers are called, so a nested or later call announces
    // nothing. The browser must still be registered here, or `ask` stops before the first
    // observer.
    if (!std::exchange(announced_, true))
        tell([](IWebBrowserObserver& observer) { observer.browserDeleted(); });
}

void WebBrowser::back() {
    if (auto* view = viewOf(*this))
        view->back();
}

void WebBrowser::forward() {
    if (auto* view = viewOf(*this))
        view->forward();
}

void WebBrowser::reload() {
    if (auto* view = viewOf(*this))
        view->reload();
}

void WebBrowser::stop() {
    if (auto* view = viewOf(*this))
        view->stop();
}

bool WebBrowser::canGoBack() const {
    const auto* view = viewOf(*this);
    return view && view->history()->canGoBack();
}

bool WebBrowser::canGoForward() const {
    const auto* view = viewOf(*this);
    return view && view->history()->canGoForward();
}

Ks::IString WebBrowser::currentUrl() const {
    const auto* view = viewOf(*this);
    return view ? view->url().toString(QUrl::FullyEncoded).toStdWString() : Ks::IString();
}

bool WebBrowser::loaded() const {
    const auto* tab = currentTab();
    return tab && tab->loaded_;
}

void WebBrowser::injectScript(const Ks::IString& script) {
    if (auto* view = viewOf(*this))
        view->page()->runJavaScript(Ks::toQString(script));
}

void WebBrowser::toHtml(IWebBrowserDataCollector* collector) {
    auto* view = viewOf(*this);
    if (!view || !collector)
        return;
    // A view was found, so `currentTab` is not null here.
    const auto* identifier = currentTab()->settings_.jsObjectIdentifier;
    view->page()->toHtml(
        [collector, key = identifier ? identifier->name() : Ks::HString()](const QString& html) {
            if (!html.isEmpty())
                collector->onGetHtmlContent(key, html.toStdWString());
        });
}

void WebBrowser::showDebugWindow() {
    auto* view = viewOf(*this);
    if (!view)
        return;
    auto* tools = new QWebEngineView;
    tools->setAttribute(Qt::WA_DeleteOnClose);
    tools->resize(1000, 700);
    tools->page()->setInspectedPage(view->page());
    // The window has no parent and deletes itself when closed. This connection also closes it when
    // the inspected view goes away.
    QObject::connect(view, &QObject::destroyed, tools, &QWidget::close);
    tools->show();
}

void WebBrowser::clearCookiesFromUrl(const Ks::IString&) {
    if (auto* view = viewOf(*this))
        view->page()->profile()->cookieStore()->deleteAllCookies();
}

// This and the functions below use the browser's own widget, which can differ from the view of the
// front tab.
bool WebBrowser::visible() const {
    return getQWidget() && getQWidget()->isVisible();
}

void WebBrowser::setVisible(bool visible) {
    if (getQWidget())
        getQWidget()->setVisible(visible);
}

void WebBrowser::setFocus() {
    if (getQWidget())
        getQWidget()->setFocus();
}

void WebBrowser::setSize(const Ks::Size2& size) {
    if (getQWidget())
        getQWidget()->resize(size.width, size.height);
}

void WebBrowser::setPosition(const Ks::Point2& position) {
    if (getQWidget())
        getQWidget()->move(position.x, position.y);
}

void WebBrowser::reparent(QWidget* parent) {
    // Qt hides a widget when its parent changes, so it must be shown again afterwards.
    if (getQWidget())
        getQWidget()->setParent(parent);
}

void WebBrowser::subscribe(IWebBrowserObserver* observer, std::uint64_t) {
    // Null and duplicates are ignored, so an observer gets each call once and a single
    // `unsubscribe` removes it.
    if (observer && std::find(observers_.begin(), observers_.end(), observer) == observers_.end())
        observers_.push_back(observer);
}

void WebBrowser::unsubscribe(IWebBrowserObserver* observer) {
    std::erase(observers_, observer);
}

bool WebBrowser::ask(const std::function<bool(IWebBrowserObserver&)>& question) {
    // Iterates over a copy, since observers may subscribe or unsubscribe during the call. One that
    // is added now is first asked in the next round.
    const auto asked = observers_;
    for (IWebBrowserObserver* observer : asked) {
        const auto& living = browsers();
        // Checked before any member is touched. If the first of two observers deletes the browser,
        // `this` is no longer listed when the second one's turn comes, and the function returns
        // without reading `observers_`.
        if (std::find(living.begin(), living.end(), this) == living.end())
            return true;
        // An observer that an earlier one has unsubscribed may already be deleted, so it is
        // skipped.
        if (std::find(observers_.begin(), observers_.end(), observer) != observers_.end() &&
            question(*observer))
            return true;
    }
    return false;
}

void WebBrowser::tell(const std::function<void(IWebBrowserObserver&)>& news) {
    // Answers false for each observer, so that `ask` goes on to the next.
    ask([&](IWebBrowserObserver& observer) {
        news(observer);
        return false;
    });
}

}  // namespace Ku
