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

/// Shows a page of the application, answers its messages and sends it events. It handles the messages that
/// all pages share. Derived controllers add their own with `on`, and make the window of the page.
class CDEWebController : public IWebBrowserObserver,
                         public IJavaScriptHandler,
                         public Ks::CloudBrowser::AggregatorEventSite,
                         public Ks::Units::UnitEventSite,
                         public Ks::OptionEventSite {
public:
    CDEWebController(CDEComponentDef* definition, const Ks::UniqueString* jsObjectIdentifier);
    ~CDEWebController() override;

    /// The page's definition. Each call brings its configuration up to date.
    CDEComponentDef* cdeDef() const;
    void cdeDef(CDEComponentDef* definition);
    const Ks::UniqueString* jsObjectIdentifier() const { return jsObjectIdentifier_; }

    /// JSON for the page. It arrives there only if the derived controller adds it in `onGetInputData`.
    virtual void setInput(const Ks::HString& json) { input_ = json; }
    virtual Ks::HString getInput() const { return input_; }

    /// Loads the page in a new window. If its definition allows reusing the browser, a loaded page is only
    /// updated. With `show`, also shows its window. Returns true when the page is being loaded.
    virtual bool showDialog(bool show);
    bool hideDialog();
    bool isDialogVisible() const;
    virtual void setWebBrowserVisible(bool visible);
    /// The browser with the page, or null.
    virtual WebBrowser* webBrowser() const;

    /// Loads this address in the browser. Returns the id that the browser gives to the loaded page, or 0 when
    /// nothing is loaded.
    std::uint64_t loadUrl(const Ks::IString& url);
    /// Does the same with the address from the page's definition. Calls `onFailure` if the page should come
    /// from the registry (`VCDRMgr`) but isn't found there.
    std::uint64_t loadUrl(const std::function<void()>& onFailure = {});

    /// Sends an event to the page. Can be called on any thread. An event from a worker thread is dropped if
    /// the hub changes or the user signs out before it was delivered.
    void sendEventToCDEApp(const Ks::HString& event, const Ks::HString& json);
    void updateData(const Ks::HString& json) { sendEventToCDEApp("CDERefresh", json); }
    void updateUiTheme(const Ks::IString& theme);
    void updateUiUnitDisplaySettings();
    static void getUiUnitDisplaySettings(const Ks::JSONRef& json);

    /// Runs a script in the page, and returns when it has finished or failed, or after the given time. The
    /// script has to write "CDE properties automation started" and later "CDE properties automation finished"
    /// to the console with `console.info`, or an error that begins in the same way. The text is the reason
    /// for a failure.
    std::pair<JSAutomationStatus, Ks::IString> runJSAutomation(const Ks::IString& script,
                                                               unsigned milliseconds);

    // ---- events of the browser
    void loadStarted() override;
    void loadFinished(bool) override;
    void urlChanged(const Ks::IString& url) override;
    bool linkClicked(const Ks::IString& url) override;
    void javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel level,
                                  const Ks::IString& message, int line, const Ks::IString& source) override;

    void onUnitOptionChanged(Ks::Units::UnitEvent&) override { updateUiUnitDisplaySettings(); }
    void optionValueChanged(Ks::OptionEvent& event) override;

protected:
    /// Adds the data that the page needs at its start.
    virtual void onGetInputData(const Ks::JSONNode& json) = 0;
    /// Makes a window for the page; null for pages in a panel.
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

/// While this object exists, the controller's page opens in a mode for tests. The page gets the mode as a
/// part of its address, such as "mode=unitTest".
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
