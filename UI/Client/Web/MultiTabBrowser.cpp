/*
 * Keeps several single-page browsers in a stack of widgets and presents them to observers as one
 * browser. `createTab` gives each page a relay, which subscribes to it and passes its events on.
 * `tabs_` maps ids to pages, and `current_` is the id of the page in front, or 0 without tabs. It
 * also decides whose news the relays pass on.
 */
#include "UI/Client/Web/MultiTabBrowser.h"

#include <QtWidgets/QStackedWidget>

namespace Ku {

class MultiTabBrowser::Relay : public IWebBrowserObserver {
public:
    Relay(MultiTabBrowser& owner, SingleTabBrowser* tab) : owner_(owner), tab_(tab) { tab->subscribe(this); }

    void loadStarted() override {
        tell([](auto& o) { o.loadStarted(); });
    }
    void loadFinished(bool ok) override {
        tell([=](auto& o) { o.loadFinished(ok); });
    }
    void didReceiveResponse(int code) override {
        tell([=](auto& o) { o.didReceiveResponse(code); });
    }
    void loading(int percent) override {
        tell([=](auto& o) { o.loading(percent); });
    }
    void urlChanged(const Ks::IString& url) override {
        tell([&](auto& o) { o.urlChanged(url); });
    }
    void titleChanged(const Ks::IString& title) override {
        tell([&](auto& o) { o.titleChanged(title); });
    }
    bool linkClicked(const Ks::IString& url) override {
        // True makes the page drop the navigation, so pages in the background have to ask as well.
        return owner_.ask([&](auto& o) { return o.linkClicked(url); });
    }
    bool fullscreenRequested(bool on) override {
        return owner_.ask([&](auto& o) { return o.fullscreenRequested(on); });
    }
    bool protocolExecuted(const Ks::IString& url, bool& result) override {
        return owner_.ask([&](auto& o) { return o.protocolExecuted(url, result); });
    }
    void javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel level,
                                  const Ks::IString& message, int line, const Ks::IString& source) override {
        tell([&](auto& o) { o.javascriptConsoleMessage(level, message, line, source); });
    }

private:
    void tell(const std::function<void(IWebBrowserObserver&)>& news) {
        // Compared anew for each event, since another tab may have come to the front.
        if (owner_.currentTab() == tab_)
            owner_.tell(news);
    }
    MultiTabBrowser& owner_;
    SingleTabBrowser* const tab_;
};

MultiTabBrowser::MultiTabBrowser(QWidget* parent) : stack_(new QStackedWidget(parent)) {}

MultiTabBrowser::~MultiTabBrowser() {
    announceDeletion();
    tabs_.clear();
    // The stack is already gone if its parent widget was deleted first.
    if (!stack_)
        return;
    stack_->hide();
    stack_->setParent(nullptr);
    stack_->deleteLater();
}

std::uint64_t MultiTabBrowser::load(const Ks::IString& url, const WebBrowserSettings* settings) {
    return createTab(url, settings, true);
}

std::uint64_t MultiTabBrowser::createTab(const Ks::IString& url, const WebBrowserSettings* settings,
                                         bool activate) {
    Tab tab;
    tab.browser = std::make_unique<SingleTabBrowser>(settings, stack_);
    tab.relay = std::make_unique<Relay>(*this, tab.browser.get());
    // The id comes from a counter that all single-page browsers share, so a valid one is never 0
    // and newer tabs have higher ids.
    const auto id = tab.browser->load(url);
    if (!id)
        return 0;
    stack_->addWidget(tab.browser->getQWidget());
    tabs_[id] = std::move(tab);
    // The first tab comes to the front even if `activate` is false.
    if (activate || !current_)
        activateTab(id);
    return id;
}

void MultiTabBrowser::activateTab(std::uint64_t id) {
    const auto found = tabs_.find(id);
    if (found == tabs_.end() || !stack_)
        return;
    current_ = id;
    stack_->setCurrentWidget(found->second.browser->getQWidget());
}

void MultiTabBrowser::closeTab(std::uint64_t id) {
    // `browser` is the last member of `Tab` and so is destroyed first, while its relay still
    // exists.
    tabs_.erase(id);
    if (current_ == id)
        current_ = 0;
    // The newest remaining tab follows: with tabs 3, 5 and 8, closing 8 while it is in front
    // brings up 5.
    if (!current_ && !tabs_.empty())
        activateTab(tabs_.rbegin()->first);
}

JavaScriptObject* MultiTabBrowser::jsObject(std::uint64_t id) const {
    const auto found = tabs_.find(id);
    // Also null if the page's address isn't allowed to talk to the application.
    return found != tabs_.end() ? found->second.browser->jsObject() : nullptr;
}

SingleTabBrowser* MultiTabBrowser::currentTab() const {
    const auto found = tabs_.find(current_);
    return found != tabs_.end() ? found->second.browser.get() : nullptr;
}

QWidget* MultiTabBrowser::getQWidget() const {
    return stack_;
}

}  // namespace Ku
