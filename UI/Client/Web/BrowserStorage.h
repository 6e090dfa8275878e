#pragma once

class QWebEngineProfile;

namespace Ku {

class WebBrowserSettings;

/// Data that pages store, such as cookies.
class BrowserStorage {
public:
    static BrowserStorage* get();

    /// Deletes cookies, cached files and visited links, but not what scripts of pages have stored.
    void clearAll();
    /// The profile for pages with these settings.
    QWebEngineProfile* profile(const WebBrowserSettings& settings);
};

}  // namespace Ku
