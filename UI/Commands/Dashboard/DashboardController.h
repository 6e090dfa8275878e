#pragma once

#include "UI/Client/Web/IWebBrowserObserver.h"

#include <cstdint>

namespace Ks {
class ImageSetResource;
}

namespace Ku {
class JavaScriptObject;
class MultiTabBrowser;
class WebBrowserSettings;
}  // namespace Ku

namespace Ku::Commands {

/// Base of the controllers, in this module or others, whose page has a tab of its own beside the designs.
class DashboardController : public IWebBrowserObserver {
public:
    DashboardController(const DashboardController&) = delete;
    DashboardController& operator=(const DashboardController&) = delete;

    MultiTabBrowser* browser() const { return browser_; }
    bool isLoaded() const { return tabId_ != 0; }
    /// Whether its tab is the one on show.
    bool isActive() const;
    JavaScriptObject* jsObject() const;

protected:
    DashboardController() = default;
    ~DashboardController() override;

    /// The browser in which the page is a tab. Set it before each launch at which there is none.
    void browser(MultiTabBrowser* browser);
    std::uint64_t tabId() const { return tabId_; }
    /// Shows the page, loading it unless its tab still exists. Returns the tab's id; 0 without a browser or a
    /// window.
    std::uint64_t launchTab(const WebBrowserSettings* settings, const Ks::IString& url,
                            const Ks::IString& name, Ks::ImageSetResource* icon = nullptr);
    virtual bool closable() const { return true; }

private:
    void browserDeleted() override { browser(nullptr); }

    MultiTabBrowser* browser_ = nullptr;
    std::uint64_t tabId_ = 0;
};

}  // namespace Ku::Commands
