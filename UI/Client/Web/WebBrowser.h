#pragma once

#include "Platform/Base/Geometry.h"
#include "UI/Client/Web/IWebBrowserObserver.h"
#include "UI/Client/Web/WebBrowserSettings.h"

#include <cstdint>
#include <vector>

class QWidget;

namespace Ku {

class SingleTabBrowser;

/// Shows web pages in a widget, a single one or several in tabs. It may be deleted at any time, even by an
/// observer.
class WebBrowser {
public:
    WebBrowser() = default;
    virtual ~WebBrowser();
    WebBrowser(const WebBrowser&) = delete;
    WebBrowser& operator=(const WebBrowser&) = delete;

    /// Starts loading a page. Returns its id, or 0 for an empty or invalid address.
    virtual std::uint64_t load(const Ks::IString& url, const WebBrowserSettings* settings = nullptr) = 0;
    /// The page in front, or null.
    virtual SingleTabBrowser* currentTab() const = 0;
    virtual QWidget* getQWidget() const = 0;

    void back();
    void forward();
    void reload();
    void stop();
    bool canGoBack() const;
    bool canGoForward() const;
    Ks::IString currentUrl() const;
    /// Whether a page was loaded completely.
    bool loaded() const;
    void injectScript(const Ks::IString& script);
    /// Sends the HTML to the collector later, unless the page is closed before. The collector must exist
    /// until then.
    void toHtml(IWebBrowserDataCollector* collector);
    void showDebugWindow();
    void clearCookiesFromUrl(const Ks::IString& url);

    bool visible() const;
    void setVisible(bool visible);
    void setFocus();
    void setSize(const Ks::Size2& size);
    void setPosition(const Ks::Point2& position);
    void reparent(QWidget* parent);

    void subscribe(IWebBrowserObserver* observer, std::uint64_t = 0);
    void unsubscribe(IWebBrowserObserver* observer);
    /// Calls a function of each observer until one returns true.
    bool ask(const std::function<bool(IWebBrowserObserver&)>& question);
    void tell(const std::function<void(IWebBrowserObserver&)>& news);

    /// All existing browsers. Use it to check a pointer to a browser that was passed as text.
    static const std::vector<WebBrowser*>& all();

protected:
    void announceDeletion();

private:
    std::vector<IWebBrowserObserver*> observers_;
    bool announced_ = false;
    struct Registration {
        explicit Registration(WebBrowser* browser);
        ~Registration();
        WebBrowser* browser;
    };
    Registration registration_{this};
};

}  // namespace Ku
