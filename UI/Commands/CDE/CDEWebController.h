#pragma once

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/UnitSettings.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/IWebBrowserObserver.h"
#include "UI/Commands/CDE/CDEComponentDef.h"
#include "UI/Commands/CDE/QTCDEWebViewer.h"

namespace Ku {

class JavaScriptObject;
class WebBrowser;

enum class JSAutomationStatus { idle = 0, started = 1, finished = 2, failed = 3 };

/// Shows one page of the application: loads it, answers what it says, and sends it news. It answers the
/// messages that all pages share; derived controllers add their own with `on`, and say how the page's window
/// looks.
class CDEWebController : public IWebBrowserObserver,
                         public IJavaScriptHandler,
                         public Ks::CloudBrowser::AggregatorEventSite,
                         public Ks::Units::UnitEventSite,
                         public Ks::OptionEventSite {
public:
    CDEWebController(CDEComponentDef* definition, const Ks::UniqueString* jsObjectIdentifier);
    ~CDEWebController() override;

    /// The definition, brought up to date.
    CDEComponentDef* cdeDef() const;
    void cdeDef(CDEComponentDef* definition);
    const Ks::UniqueString* jsObjectIdentifier() const { return jsObjectIdentifier_; }

    /// JSON for the page, which derived controllers hand to it.
    virtual void setInput(const Ks::HString& json) { input_ = json; }
    virtual Ks::HString getInput() const { return input_; }

    /// Opens the page, or brings up the one that is there. True: the page is being loaded.
    virtual bool showDialog(bool show);
    bool hideDialog();
    bool isDialogVisible() const;
    virtual void setWebBrowserVisible(bool visible);
    /// The browser that the page lives in, or null.
    virtual WebBrowser* webBrowser() const;

    /// Answers the browser's number for the page; 0 when nothing is loaded.
    std::uint64_t loadUrl(const Ks::IString& url);
    std::uint64_t loadUrl(const std::function<void()>& onFailure = {});

    /// Sends the page an event. From any thread; one that comes from a worker is dropped when the hub changes
    /// or the user signs out before it could be delivered.
    void sendEventToCDEApp(const Ks::HString& event, const Ks::HString& json);
    void updateData(const Ks::HString& json) { sendEventToCDEApp("CDERefresh", json); }
    void updateUiTheme(const Ks::IString& theme);
    void updateUiUnitDisplaySettings();
    static void getUiUnitDisplaySettings(const Ks::JSONRef& json);

    /// Runs a script in the page and waits for what it reports on the console.
    std::pair<JSAutomationStatus, Ks::IString> runJSAutomation(const Ks::IString& script,
                                                               unsigned milliseconds);

    // What the browser tells.
    void loadStarted() override;
    void loadFinished(bool) override;
    void urlChanged(const Ks::IString& url) override;
    bool linkClicked(const Ks::IString& url) override;
    void javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel level,
                                  const Ks::IString& message, int line, const Ks::IString& source) override;

    void onUnitOptionChanged(Ks::Units::UnitEvent&) override { updateUiUnitDisplaySettings(); }
    void optionValueChanged(Ks::OptionEvent& event) override;

protected:
    /// Fills in what the page should know at its start.
    virtual void onGetInputData(const Ks::JSONNode& json) = 0;
    /// A new window for the page; null for pages that live in a panel.
    virtual QTCDEWebViewer* createWebViewer() { return nullptr; }
    virtual void preShowExistingWebViewer() {}
    virtual void onSendAnalyticsReport(const Ks::JSONNode& json);
    virtual void customizeAnalyticsReport(Ks::Analytics::Report&) {}
    virtual void onShowNotification(const Ks::JSONNode& json);
    virtual bool needCreateNewViewer() const;
    virtual void handleLoadUrlFailure();

    CDEWebViewerPtr viewer_;

private:
    void addCommonMessages();
    JavaScriptObject* page() const;

    CDEComponentDef* definition_ = nullptr;
    const Ks::UniqueString* const jsObjectIdentifier_;
    Ks::HString input_;
    Ks::IString automationResult_;
    JSAutomationStatus automationStatus_ = JSAutomationStatus::idle;
    const std::shared_ptr<const CDEWebController*> alive_ = std::make_shared<const CDEWebController*>(this);
};

/// Opens a controller's page in another mode while it lives, as page tests do.
class CDEModeGuard {
public:
    CDEModeGuard(CDEWebController* controller, CDEMode mode);
    ~CDEModeGuard();
    CDEModeGuard(const CDEModeGuard&) = delete;
    CDEModeGuard& operator=(const CDEModeGuard&) = delete;

private:
    CDEComponentDef* const definition_;
    const CDEMode mode_;
    const bool reuseBrowser_;
};

}  // namespace Ku
