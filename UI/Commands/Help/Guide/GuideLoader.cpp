/*
 * Keeps the browser of the guide's panel on the page that fits the network state and the server's
 * last answer. guideUrl() derives the address from m_onlineState and m_availability, and load()
 * opens it, or parks it in m_pendingUrl while another page is loading. ask() queries the server,
 * and its callback stores the answer and loads guideUrl() again. loadFinished() then opens a
 * parked address, lets the guide process its page events, or falls back to the error page.
 */
#include "UI/Commands/Help/Guide/GuideLoader.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/VDPWrapper.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/CDE/KTestsWebLogsCollector.h"
#include "UI/Commands/Help/Guide/GuideWindows.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

using namespace std::chrono_literals;

namespace Ku::Commands {

namespace {

/// Reports an error of the guide to the analytics.
void reportError(const Ks::IString& message) {
    if (!InsightsManager::get()->featureEnabled())
        return;
    Ks::Analytics::Report report(L"GuideErrorState");
    report.addAttribute(L"state", L"critical");
    report.addAttribute(L"reason", L"VeltraGuideController::load");
    report.addAttribute(L"message", message);
    report.addAttribute(L"workspace", SessionMgr::get()->activeWorkspaceName());
    AnalyticsMgr::get()->track(report);
}

// An empty result means success, which ask() relies on. The disconnect marker is tested first, so
// it counts as a problem whatever isOk() says. A code of 503 ends the text with "code 503", and a
// curl error 28 adds " (curlErrorCode: 28)".
Ks::IString problemWith(const Ks::HTTPResponse& response, const Ks::IString& address) {
    if (response.getData() == "INTERNET_DISCONNECTED")
        return L"Unexpected problems with internet connection";
    if (response.isOk())
        return {};
    const Ks::IString curl =
        response.getError() ? withArguments(L" (curlErrorCode: %1%)", {std::to_wstring(response.getError())})
                            : L"";
    return withArguments(L"Response from %1% ends with code %2%",
                         {address, std::to_wstring(response.getCode())}) +
           curl;
}

}  // namespace

GuideLoader::GuideLoader(VeltraGuideController& guide) : guide_(guide) {
    m_nextQuestion.setInterval(20s);
    m_nextQuestion.callOnTimeout([this] { ask(); });
    Ks::OnlineStatusEventSource::get()->subscribe(this);
}

// ---- addresses

Ks::IString GuideLoader::configuredGuideUrl() {
    // The option wins over the service's own page. ask() appends "version" without a separator, so
    // a configured address has to end with a slash, as "guide/" does.
    const Ks::IString configured = Ks::ApplicationOptions::tryGet(L"veltraGuideUrl");
    return configured.empty() ? Ks::ToIString(Ks::ServiceServer::get()->pageAddress("guide/")) : configured;
}

Ks::IString GuideLoader::offlinePageBaseUrl() {
    return Resources::VeltraGuideOfflinePage()->uri();
}

Ks::IString GuideLoader::onlineUrlParams() const {
    return L"?locale=" + Ks::BootstrapOptionGroup::get()->userLanguage() +
           (Ks::Test::TestMgr::testContext() ? L"&test=true" : L"") + (m_devMode ? L"&devMode=true" : L"") +
           (Ks::VDPWrapper::get()->isInsightsEnabled() ? L"&ipm=true" : L"");
}

Ks::IString GuideLoader::guideUrl() const {
    // Offline wins over an earlier answer of the server. A state that is neither offline nor
    // online shows the loading page, even if the server was available before.
    if (m_onlineState == Ks::OnlineState::eOffline)
        return offlinePageUrl();
    if (m_onlineState != Ks::OnlineState::eOnline || m_availability == Availability::undetermined)
        return loadingPageUrl();
    return m_availability == Availability::available ? configuredGuideUrl() + onlineUrlParams()
                                                     : errorPageUrl();
}

void GuideLoader::setDevMode(bool value) {
    m_devMode = value;
    load(guideUrl());
}

Ks::IString GuideLoader::sanitizeUrlToAnalytics(const Ks::IString& address) {
    if (!address.starts_with(L"file"))
        return address;
    return L"$LOCAL_PATH$" + address.substr(std::min(address.rfind(L'/'), address.size()));
}

// ---- loading

bool GuideLoader::shows(const Ks::IString& address) const {
    const SingleTabBrowser* const browser = guide_.getWebBrowser();
    return browser && QUrl(Ks::toQString(browser->currentUrl())) == QUrl(Ks::toQString(address));
}

void GuideLoader::load(const Ks::IString& address) {
    guide_.createWebBrowser();
    if (!InsightsManager::get()->featureEnabled() || !guide_.getWebBrowser())
        return;
    // Only the newest request waits, since each one replaces the address before it.
    if (!m_loadIdle) {
        m_pendingUrl = address;
    } else if (!shows(address)) {
        m_pageReady = false;
        const Ks::HString signedAddress = Ks::ServiceServer::get()->signedAddress(Ks::ToHString(address));
        m_loadIdle = guide_.getWebBrowser()->load(Ks::ToIString(signedAddress)) == 0;
    }
}

void GuideLoader::panelShown() {
    if (m_pendingUrl.empty())
        load(guideUrl());
    ask();
}

void GuideLoader::ask() {
    if (m_availability == Availability::available || !guide_.visible())
        return m_nextQuestion.stop();
    // Restarted before the checks below, so a question that is skipped now gets another try in 20
    // seconds.
    m_nextQuestion.start();
    if (m_isAsking || m_onlineState != Ks::OnlineState::eOnline ||
        Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit))
        return;
    // Stays set until the callback runs, so a timer tick can't queue a second request.
    m_isAsking = true;
    const Ks::IString address = configuredGuideUrl() + L"version";
    Ks::HTTPRequest request;
    request.setURL(address);
    request.setAuthType(Ks::HTTPRequest::AuthType::user);
    request.setTimeout(40'000);
    request.setThreadName("VGC::checkVeltraGuideAvailability");
    request.setCallback([this, guide = QPointer(&guide_), address](const Ks::HTTPResponse& response) {
        // The request can outlive the guide. The QPointer is null then, and no member may be
        // touched.
        if (!guide)
            return;
        m_isAsking = false;
        const Ks::IString problem = problemWith(response, address);
        // Only the first failure is reported, since the flag is never cleared. A success leaves it
        // unset, as && skips the exchange.
        if (!problem.empty() && !std::exchange(m_isErrorReported, true))
            reportError(problem);
        m_availability = problem.empty() ? Availability::available : Availability::unavailable;
        load(guideUrl());
    });
    Ks::HTTPClient().queueRequest(std::move(request));
}

void GuideLoader::retry() {
    m_availability = Availability::undetermined;
    load(guideUrl());
    ask();
}

void GuideLoader::reset() {
    m_nextQuestion.stop();
    // A deleted browser reports no finished load, so without this line load() would park each
    // later address for good.
    m_loadIdle = true;
    m_pageReady = false;
    m_pendingUrl.clear();
}

void GuideLoader::loadFinished(bool ok) {
    // Must come before load(next), which would otherwise park the address again. A waiting address
    // that isn't shown yet takes precedence over handling a failure.
    m_loadIdle = true;
    if (const Ks::IString next = std::exchange(m_pendingUrl, {}); !next.empty() && !shows(next))
        return load(next);
    if (ok)
        return guide_.processJsEvents();
    reportLoadFailure();
    // The server is asked again only after the interval. Otherwise a page that always fails would be loaded
    // in an endless loop.
    m_availability = Availability::unavailable;
    m_nextQuestion.start();
    load(errorPageUrl());
}

void GuideLoader::reportLoadFailure() {
    SingleTabBrowser* const browser = guide_.getWebBrowser();
    // Removes the key of a signed address, which is secret.
    QUrl address(Ks::toQString(browser->currentUrl()));
    QUrlQuery query(address);
    query.removeQueryItem("key");
    address.setQuery(query);
    const Ks::IString message = withArguments(L"Web browser can't load url \"%1%\"",
                                              {sanitizeUrlToAnalytics(address.toString().toStdWString())});
    // The collector is shared and holds one callback, so this replaces the one of an earlier
    // failure. The message is copied, since the callback can outlive this call.
    WebBrowserErrorCollector::get()->setCallback([message](const Ks::IString& code) {
        reportError(code.empty() ? message : message + L" [" + code + L"]");
    });
    browser->toHtml(WebBrowserErrorCollector::get());
}

void GuideLoader::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    if (std::exchange(m_onlineState, event.to()) == event.to())
        return;
    // The loading page starts first, and the address from guideUrl() waits behind it. While the
    // server's answer is undetermined, both are the same page, and loadFinished() skips the
    // second.
    if (m_onlineState == Ks::OnlineState::eOnline)
        load(loadingPageUrl());
    load(guideUrl());
    ask();
}

bool GuideLoader::linkClicked(const Ks::IString& address) {
    Ks::OS::platformShellOpen(address);
    return true;
}

void GuideLoader::javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel level,
                                           const Ks::IString& message, int line, const Ks::IString& source) {
    KTestsWebLogsCollector::get().report(guideJsObjectId()->name(), level, message, line, source);
}

}  // namespace Ku::Commands
