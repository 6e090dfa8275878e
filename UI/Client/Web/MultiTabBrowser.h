#pragma once

#include "UI/Client/Web/SingleTabBrowser.h"

#include <map>

class QStackedWidget;

namespace Ku {

/// A browser with several pages, one of which is in front. It has no tab bar of its own.
class MultiTabBrowser : public WebBrowser {
public:
    explicit MultiTabBrowser(QWidget* parent = nullptr);
    ~MultiTabBrowser() override;

    /// Opens a new tab in front and returns its id.
    std::uint64_t load(const Ks::IString& url, const WebBrowserSettings* settings = nullptr) override;
    std::uint64_t createTab(const Ks::IString& url, const WebBrowserSettings* settings,
                            bool activate = false);
    void activateTab(std::uint64_t id);
    void closeTab(std::uint64_t id);
    std::uint64_t currentTabId() const { return current_; }
    /// Null for a closed tab.
    JavaScriptObject* jsObject(std::uint64_t id) const;

    SingleTabBrowser* currentTab() const override;
    QWidget* getQWidget() const override;

private:
    /// Passes on the events of a page to the observers. While the page isn't in front, it only passes on
    /// events that need an answer, such as clicks on links. It never asks the observers where to store a
    /// download, so pages in this browser can't download files.
    class Relay;
    struct Tab {
        std::unique_ptr<Relay> relay;
        std::unique_ptr<SingleTabBrowser> browser;
    };
    QPointer<QStackedWidget> stack_;
    std::map<std::uint64_t, Tab> tabs_;
    std::uint64_t current_ = 0;
};

}  // namespace Ku
