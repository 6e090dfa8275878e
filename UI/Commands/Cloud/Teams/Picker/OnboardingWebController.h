#pragma once

#include "Platform/Base/Utility.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/IWebBrowserObserver.h"

#include <QtCore/QPointer>
#include <QtCore/QSize>

#include <map>

namespace Ku {

class QTOnboardingWebViewer;
class WebBrowser;

/// Shows a page of the team site in a separate window. If the page isn't there after three seconds, a loading
/// page is shown, and if it can't be loaded, a local error page. A controller can be used only once.
class OnboardingWebController : public IWebBrowserObserver {
public:
    /// What the window shows during the first three seconds, until the page has loaded: the unfinished page,
    /// the loading page, or nothing.
    enum class LoadingMode { page = 0, loadingPage = 1, background = 2 };

    ~OnboardingWebController() override;

    /// Returns at once, unless the window covers the main window. In that case it returns when the window is
    /// closed.
    void showViewer();
    bool isClosed() const { return closed_; }
    /// Null until `load` has created the window.
    WebBrowser* webBrowser() const;
    /// Hides the window. Later events of the page are ignored.
    void close();
    void report(const Ks::IString& type, const std::map<Ks::IString, Ks::IString>& attributes = {}) const;

    /// If false, the window is a dialog in the middle of the main window.
    bool fillParent = true;
    LoadingMode loadingMode = LoadingMode::page;

protected:
    OnboardingWebController(Ks::IString analyticsName, const Ks::UniqueString* javaScriptObjectId);

    /// Creates the window and loads `pageUrl_`.
    void load(const QSize& size);
    void loadMainPage();
    /// Loads a page of the team site, such as `TeamSite::teamPickerUrl`, for the signed-in user.
    void loadSigned(const Ks::HString& address);
    void loadLocalErrorPage(const Ks::IString& errorType, const Ks::HString& message);
    void showBrowser();
    void log(const Ks::HString& text) const;
    void reportDuration(const Ks::IString& type, const Ks::Utility::timer& timer) const;

    /// Returns the address without its query, which may contain a key. Used for logs, reports and
    /// comparisons.
    static Ks::HString bare(const Ks::HString& address);
    /// Returns the answer to a local page that requests its texts. Each pair is the key of a text and the
    /// English text.
    Ks::JSONNode textTable(std::initializer_list<std::pair<const char*, const char*>> texts) const;

    /// The text of the button that closes a local page. It is a cross, unless the button does more than that.
    Ks::IString exitText_ = L"&#215;";
    Ks::HString pageUrl_, errorPageUrl_, loadingPageUrl_;

private:
    Ks::HString invalidAddress() const;

    const Ks::IString analyticsName_;
    const Ks::UniqueString* const javaScriptObjectId_;
    IJavaScriptHandler loadingController_;
    QPointer<QTOnboardingWebViewer> viewer_;
    bool closed_ = false;
    Ks::Utility::timer lifetimeTimer_;
};

}  // namespace Ku
