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

/// Shows a page of the team site in a window of its own: first a loading page, if wanted, and a local error
/// page when it can't be loaded. A controller serves one run.
class OnboardingWebController : public IWebBrowserObserver {
public:
    /// What the user sees until the page has loaded.
    enum class LoadingMode { page = 0, loadingPage = 1, background = 2 };

    ~OnboardingWebController() override;

    /// Returns at once, unless the viewer fills the main window.
    void showViewer();
    bool isClosed() const { return closed_; }
    /// Null until the page is loaded.
    WebBrowser* webBrowser() const;
    /// Hides the window. From then on nothing that the page does counts.
    void close();
    void report(const Ks::IString& type, const std::map<Ks::IString, Ks::IString>& attributes = {}) const;

    /// False: a dialog in the middle of the main window.
    bool fillParent = true;
    LoadingMode loadingMode = LoadingMode::page;

protected:
    OnboardingWebController(Ks::IString analyticsName, const Ks::UniqueString* javaScriptObjectId);

    /// Makes the window and loads `pageUrl_`.
    void load(const QSize& size);
    void loadMainPage();
    /// Loads a public address of the team site, as the signed-in user.
    void loadSigned(const Ks::HString& address);
    void loadLocalErrorPage(const Ks::IString& errorType, const Ks::HString& message);
    void showBrowser();
    void log(const Ks::HString& text) const;
    void reportDuration(const Ks::IString& type, const Ks::Utility::timer& timer) const;

    /// Without its query, which may hold a key: the form for logs, reports and comparisons.
    static Ks::HString bare(const Ks::HString& address);
    /// The answer to a local page that asks for its texts.
    Ks::JSONNode textTable(std::initializer_list<std::pair<const char*, const char*>> texts) const;

    /// On the button that leaves a local page: a cross, unless something else happens than closing.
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
