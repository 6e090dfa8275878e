/*
 * Declares a browser with a single page, which returns itself as the front tab, so that the shared
 * functions of `WebBrowser` reach its view without a special case.
 */
#pragma once

#include "UI/Client/Web/JavaScriptObject.h"
#include "UI/Client/Web/WebBrowser.h"

#include <QtCore/QPointer>

class QWebEngineView;

namespace Ku {

class SingleTabBrowser : public WebBrowser {
public:
    explicit SingleTabBrowser(const WebBrowserSettings* settings = nullptr, QWidget* parent = nullptr);
    ~SingleTabBrowser() override;

    std::uint64_t load(const Ks::IString& url, const WebBrowserSettings* settings = nullptr) override;
    SingleTabBrowser* currentTab() const override { return const_cast<SingleTabBrowser*>(this); }
    /// A QWebEngineView.
    QWidget* getQWidget() const override;

    /// Null for pages that may not send messages to the application.
    JavaScriptObject* jsObject() const;

private:
    friend class WebBrowser;
    friend class MultiTabBrowser;
    class Page;
    void apply(const WebBrowserSettings& settings);

    WebBrowserSettings settings_;
    // Qt can delete the view together with a parent widget. The pointer then becomes null instead
    // of dangling.
    QPointer<QWebEngineView> view_;
    QPointer<Page> page_;
    bool loaded_ = false;
};

}  // namespace Ku
