#pragma once

#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Web/IWebBrowserObserver.h"

#include <QtCore/QTimer>

namespace Ku::Commands {

class VeltraGuideController;

/// Chooses and loads the page in the guide's panel: the guide itself while its web server answers, or a page
/// that says why it isn't there.
class GuideLoader : public IWebBrowserObserver, Ks::OnlineStatusEventSite {
public:
    /// The web server with the guide's page is still asked, has answered, or has failed.
    enum class Availability { undetermined = 0, available = 1, unavailable = 2 };

    explicit GuideLoader(VeltraGuideController& guide);

    // ---- addresses
    static Ks::IString configuredGuideUrl();
    static Ks::IString offlinePageUrl() { return offlinePageBaseUrl() + L"?content=offline"; }
    static Ks::IString errorPageUrl() { return offlinePageBaseUrl() + L"?content=error"; }
    static Ks::IString loadingPageUrl() { return offlinePageBaseUrl() + L"?content=loading"; }
    static Ks::IString sanitizeUrlToAnalytics(const Ks::IString& address);
    Ks::IString onlineUrlParams() const;
    /// The address that the panel should show now.
    Ks::IString guideUrl() const;
    void setDevMode(bool value);

    // ---- loading
    void load(const Ks::IString& address);
    /// Loads the page that the panel should show now.
    void panelShown();
    /// Asks the web server whether it answers, now and every 20 seconds until it does or the panel is hidden.
    void ask();
    /// Asks the web server again, and shows the loading page until it answers.
    void retry();
    /// Forgets the page, since its browser is deleted.
    void reset();
    Availability availability() const { return m_availability; }
    void availability(Availability value) { m_availability = value; }

    // ---- the loaded page
    void pageInitialized() { m_pageReady = true; }
    /// Whether the page has reported that it is initialized.
    bool isPageReady() const { return m_pageReady; }
    /// Whether the page can receive events. Unlike `isPageReady`, this is false while the page still loads.
    bool canReceiveEvents() const { return m_pageReady && m_loadIdle; }

private:
    static Ks::IString offlinePageBaseUrl();
    bool shows(const Ks::IString& address) const;
    void reportLoadFailure();

    void loadFinished(bool ok) override;
    bool linkClicked(const Ks::IString& address) override;
    void javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel level,
                                  const Ks::IString& message, int line, const Ks::IString& source) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;

    VeltraGuideController& guide_;
    Ks::OnlineState m_onlineState = Ks::OnlineStatusController::get()->onlineState();
    Availability m_availability = Availability::undetermined;
    QTimer m_nextQuestion;
    bool m_isAsking = false;
    bool m_isErrorReported = false;
    /// The address that was requested while another page was loading.
    Ks::IString m_pendingUrl;
    bool m_loadIdle = true;
    bool m_pageReady = false;
    bool m_devMode = false;
};

}  // namespace Ku::Commands
