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

/// For other add-ins: the base class of controllers whose page has its own tab beside the designs. No class
/// of this add-in derives from it.
class DashboardController : public IWebBrowserObserver {
public:
    DashboardController(const DashboardController&) = delete;
    DashboardController& operator=(const DashboardController&) = delete;

    MultiTabBrowser* browser() const { return browser_; }
    bool isLoaded() const { return tabId_ != 0; }
    /// Whether the page's tab is the current one.
    bool isActive() const;
    JavaScriptObject* jsObject() const;

protected:
    DashboardController() = default;
    ~DashboardController() override;

    /// Sets the browser that the page's tab is in. Needed before a launch whenever there is none, such as
    /// after the browser was deleted.
    void browser(MultiTabBrowser* browser);
    std::uint64_t tabId() const { return tabId_; }
    /// Shows the page, and loads it first unless its tab still exists. Returns the tab's id, or 0 if there is
    /// no browser or no window.
    std::uint64_t launchTab(const WebBrowserSettings* settings, const Ks::IString& url,
                            const Ks::IString& name, Ks::ImageSetResource* icon = nullptr);
    virtual bool closable() const { return true; }

private:
    void browserDeleted() override { browser(nullptr); }

    MultiTabBrowser* browser_ = nullptr;
    std::uint64_t tabId_ = 0;
};

}  // namespace Ku::Commands
