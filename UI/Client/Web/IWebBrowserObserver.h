#pragma once

#include "Platform/Base/Text.h"

#include <QtWebEngineCore/QWebEnginePage>

namespace Ku {

/// Receives the events of a browser. An observer may unsubscribe or delete the browser in any of these calls.
class IWebBrowserObserver {
public:
    virtual ~IWebBrowserObserver() = default;

    virtual void loadStarted() {}
    virtual void loadFinished(bool) {}
    /// The HTTP code of the page; 0 for local files, or if no server has answered.
    virtual void didReceiveResponse(int) {}
    /// In per cent.
    virtual void loading(int) {}
    virtual void urlChanged(const Ks::IString&) {}
    virtual void titleChanged(const Ks::IString&) {}
    virtual void browserDeleted() {}
    /// Returning true means that the observer has handled it, and the browser does not follow the link.
    virtual bool linkClicked(const Ks::IString&) { return false; }
    virtual bool fullscreenRequested(bool) { return false; }
    /// The path is empty if the download has failed.
    virtual bool downloadFinished(const Ks::IString&) { return false; }
    /// The page wants to download a file with this name. Return true and set the path for it, or leave the
    /// path empty if the user has cancelled. If no observer sets a path, nothing is downloaded.
    virtual bool getSuggestedDownloadDestination(const Ks::IString&, Ks::IString&) { return false; }
    /// The page has opened an address that is neither a page nor a file. Returning true means that the
    /// observer has handled it. The browser ignores the second parameter.
    virtual bool protocolExecuted(const Ks::IString&, bool&) { return false; }
    virtual void javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel, const Ks::IString&,
                                          int, const Ks::IString&) {}
};

/// Receives the HTML of a page. The key is the identifier of the page's `JavaScriptObject`.
class IWebBrowserDataCollector {
public:
    virtual ~IWebBrowserDataCollector() = default;
    virtual void onGetHtmlContent(const Ks::HString& key, const Ks::IString& html) = 0;
};

}  // namespace Ku
