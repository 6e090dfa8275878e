/*
 * Ties together a page's definition, the window that shows it and the messages between page and
 * application. showDialog either makes a viewer and loads the address, or sends a refresh to the
 * page that is already there. The handlers from addCommonMessages answer the page, while
 * sendEventToCDEApp takes refreshes, themes and unit settings to it. Console messages drive the
 * automation state that runJSAutomation waits for. CDEModeGuard changes the definition for a test
 * and puts it back afterwards.
 */
#include "UI/Commands/CDE/CDEWebController.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Client/Web/VCDRMgr.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/CDE/CDELogger.h"
#include "UI/Commands/CDE/CDEMgr.h"
#include "UI/Commands/CDE/CDEStatus.h"
#include "UI/Commands/CDE/KTestsWebLogsCollector.h"
#include "UI/Commands/CDE/SendJavascriptEventTask.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

namespace {

// Page content and test results are collected just for tests and recordings. In normal use the
// handlers that ask this do nothing.
bool collectsData() {
    return Ks::Test::TestMgr::testing() || Ks::TranscriptMgr::get()->recording();
}

void fill(Ks::Analytics::Report& report, const Ks::JSONNode& json) {
    const std::pair<const char*, Ks::IString*> texts[] = {{"commandName", &report.name},
                                                          {"type", &report.feature},
                                                          {"accessPoint", &report.accessPoint},
                                                          {"environment", &report.misc}};
    // The present value is passed as the fallback, so a key that the page leaves out keeps what
    // the report already has.
    for (const auto& [key, place] : texts)
        *place = json[key].asIString(*place);
    if (!json["attributes"].isObject())
        return;
    // Strings are taken as they are, since their JSON form would add quotes. Other values are
    // written as JSON, so {"count": 3} adds the attribute "count" with the text "3".
    for (const Ks::JSONRef& attribute : json["attributes"].children())
        report.addAttribute(Ks::ToIString(attribute.name()),
                            attribute.isString() ? attribute.asIString() : attribute.toIString());
}

}  // namespace

CDEWebController::CDEWebController(CDEComponentDef* definition, const Ks::UniqueString* jsObjectIdentifier)
    : IJavaScriptHandler(jsObjectIdentifier), jsObjectIdentifier_(jsObjectIdentifier) {
    // Needs jsObjectIdentifier_, which the initializer list has set by now, because the setter
    // registers the page under that name. The subscriptions come last, so that an event finds the
    // definition and the handlers in place.
    cdeDef(definition);
    addCommonMessages();
    Ks::CloudBrowser::AggregatorEventSource::get()->subscribe(this);
    Ks::Units::UnitEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
}

CDEWebController::~CDEWebController() = default;

CDEComponentDef* CDEWebController::cdeDef() const {
    // Code that reads definition_ directly skips this update, as the callbacks of the browser do.
    definition_->updateConfig();
    return definition_;
}

// A null definition is reported and changes nothing. Otherwise the collector learns which script
// object belongs to the component's id.
void CDEWebController::cdeDef(CDEComponentDef* definition) {
    if (!definition)
        return KS_BUG("A page needs its definition");
    definition_ = definition;
    CDEDataCollector::get()->registerCDEInfo(definition->cdeId(), jsObjectIdentifier_->name());
}

// ---- showing

bool CDEWebController::needCreateNewViewer() const {
    // CDEModeGuard relies on the second condition: it turns reuse off, so the page is loaded again
    // with the test mode in its address.
    return !webBrowser() || !definition_->isReuseBrowser() || CDEMgr::get().debuggingMode();
}

bool CDEWebController::showDialog(bool show) {
    // Marks the data as not loaded before anything is shown, so that a waiting test doesn't take
    // an earlier load for this one. The path that reuses the browser loads no address, so it can't
    // leave this to loadStarted.
    if (show && Ks::Test::TestMgr::testing())
        CDEDataCollector::get()->setCDEDataLoadStatus(cdeDef()->cdeId(), false);
    if (!needCreateNewViewer()) {
        preShowExistingWebViewer();
        if (viewer_)
            viewer_->updatePosAndSize();
        // The refresh carries an empty object, not the text from setInput.
        updateData("{}");
        if (show)
            setWebBrowserVisible(true);
        return false;
    }
    // Lets go of the old viewer first, so that createWebViewer runs while viewer_ is empty. The
    // next line alone would call it before the old viewer is gone, since an argument is evaluated
    // before the call.
    viewer_.reset();
    viewer_.reset(createWebViewer());
    // The base createWebViewer returns null, so a derived class that keeps it must supply a
    // browser through webBrowser() or not get this far.
    if (!webBrowser()) {
        KS_BUG("The page has no browser");
        return false;
    }
    // A main window that is destroyed deletes its dialogs, so this object must not delete them again.
    QObject::connect(viewer_.get(), &QObject::destroyed,
                     [this, alive = std::weak_ptr(alive_), viewer = viewer_.get()] {
                         // alive_ is the last member and is destroyed first, so when the
                         // controller's own destruction deletes the viewer, the weak pointer has
                         // expired and viewer_ is not touched. The comparison ignores the signal
                         // of a viewer that has since been replaced.
                         if (!alive.expired() && viewer_.get() == viewer)
                             static_cast<void>(viewer_.release());
                     });
    // If no load could be started, the window is not shown.
    if (!loadUrl())
        return false;
    if (show)
        setWebBrowserVisible(true);
    return true;
}

bool CDEWebController::hideDialog() {
    setWebBrowserVisible(false);
    return true;
}

bool CDEWebController::isDialogVisible() const {
    return viewer_ && viewer_->isVisible();
}

void CDEWebController::setWebBrowserVisible(bool visible) {
    if (viewer_)
        visible ? viewer_->showViewer(true) : viewer_->closeUI();
}

WebBrowser* CDEWebController::webBrowser() const {
    return viewer_ ? viewer_->getWebBrowser() : nullptr;
}

std::uint64_t CDEWebController::loadUrl(const Ks::IString& url) {
    return webBrowser() ? webBrowser()->load(url) : 0;
}

std::uint64_t CDEWebController::loadUrl(const std::function<void()>& onFailure) {
    if (!webBrowser())
        return 0;
    const Ks::IString url = cdeDef()->pageUrl();
    // An empty address counts as a failure only for pages from the registry; for others it goes to
    // the browser as it is. The early return above, without a browser, calls neither the failure
    // box nor onFailure.
    if (!url.empty() || !definition_->shouldBeLoadedFromVcdr())
        return loadUrl(url);
    handleLoadUrlFailure();
    if (onFailure)
        onFailure();
    return 0;
}

void CDEWebController::handleLoadUrlFailure() {
    Ks::VCDRMgr::showLoadComponentFailureBox();
}

// ---- events to the page

JavaScriptObject* CDEWebController::page() const {
    // Only a SingleTabBrowser offers a script object. With another browser, or none, the result is
    // null and the event is dropped without a report.
    auto* browser = dynamic_cast<SingleTabBrowser*>(webBrowser());
    return browser ? browser->jsObject() : nullptr;
}

void CDEWebController::sendEventToCDEApp(const Ks::HString& event, const Ks::HString& json) {
    // A worker thread must not touch the browser. It passes on a function that finds the page when
    // called, and that gives null once the controller is gone.
    if (!Ks::OS::platformIsUIThread()) {
        return Commands::SendJavascriptEventTask::sendJSAggEvent(
            [alive = std::weak_ptr(alive_)] {
                const auto controller = alive.lock();
                return controller ? (*controller)->page() : nullptr;
            },
            event, json);
    }
    if (JavaScriptObject* target = page())
        target->sendJavascriptEvent(
            "AGG_EVENT",
            Ks::CloudBrowser::AggregatorEventPackage(event, json, true, false, false).serialize());
}

void CDEWebController::updateUiTheme(const Ks::IString& theme) {
    Ks::JSONNode json;
    json["ThemeName"] = Ks::ThemeUtility::getThemeName(theme);
    sendEventToCDEApp("UpdateUiTheme", json.stringify());
}

void CDEWebController::optionValueChanged(Ks::OptionEvent& event) {
    auto* options = Ks::BootstrapOptionGroup::get();
    // Before the change the option still has the old theme, so that event is skipped.
    if (event.timing() != Ks::Event::before && options->isThemeOption(event.option()))
        updateUiTheme(options->theme());
}

void CDEWebController::updateUiUnitDisplaySettings() {
    Ks::JSONNode json;
    getUiUnitDisplaySettings(json);
    sendEventToCDEApp("UpdateUiUnitDisplaySettings", json.stringify());
}

void CDEWebController::getUiUnitDisplaySettings(const Ks::JSONRef& json) {
    const auto& settings = Ks::Units::UnitDisplaySettings::userEditableSettings();
    json["generalPrecision"] = settings.generalPrecision();
    json["angularPrecision"] = settings.angularPrecision();
    json["hideTrailingZeroes"] = settings.hideTrailingZeroes();
    // The key is left out when trailing zeroes are shown, so the page must treat it as optional.
    if (settings.hideTrailingZeroes())
        json["minimumTrailingZeroesPrecision"] = settings.minimumPrecision();
    json["scientificPrecision"] = settings.scientificPrecision();
    json["useScientificNotationAboveThreshold"] = settings.useScientificNotationAboveThreshold();
    json["useScientificNotationBelowThreshold"] = settings.useScientificNotationBelowThreshold();
    json["isDecimalPointFullStop"] = settings.isDecimalPointFullStop();
}

// ---- messages from the page

void CDEWebController::addCommonMessages() {
    on("getCDEConfig", [this] {
        // The derived controller fills a separate node, which keeps its keys under "inputData" and
        // away from the configs beside it.
        Ks::JSONNode json, input;
        onGetInputData(input);
        json["inputData"] = input;
        definition_->getConfigs(json, true);
        return json;
    });
    // Most pages contain their texts. A controller whose page requests them replaces this handler.
    on("getLocalizeStrings", [] {});
    on("closeCDEUI", [this] { setWebBrowserVisible(false); });
    on("CDEDataLoadFinished", [this] {
        if (collectsData() && webBrowser())
            webBrowser()->toHtml(CDEDataCollector::get());
    });
    on("CDEITTestFinished", [this](const Ks::JSONNode& result) {
        if (collectsData())
            CDEDataCollector::get()->setInterfaceTestResult(cdeDef()->cdeId(), textOf(result));
    });
    // A call through this member pointer is still virtual, so an override in a derived controller
    // is used.
    on("sendAnalyticsReport", this, &CDEWebController::onSendAnalyticsReport);
    on("sendNotification", [this](const Ks::JSONNode& notification) {
        // The returned text is the answer to the page: an error status if the argument is not an
        // object, and an empty string once the notification was passed on.
        if (!notification.isObject()) {
            const auto text =
                Commands::localizedString("CDE.JsonFormatError", "Input json argument format error");
            return CDEStatus(CDEStatusType::error, Ks::ToHString(text)).toJsonString();
        }
        onShowNotification(notification);
        return Ks::HString();
    });
    on("applog", [this](const Ks::JSONNode& line) {
        CDELogger::get().log(textOf(line), definition_->cdeLoggerTarget());
    });
    on("GetUiUnitDisplaySettings", [] {
        Ks::JSONNode json;
        getUiUnitDisplaySettings(json);
        return json;
    });
}

void CDEWebController::onSendAnalyticsReport(const Ks::JSONNode& json) {
    Ks::Analytics::Report report;
    fill(report, json);
    // Runs after the page's values are filled in and before the report is sent, so a derived
    // controller can overwrite them.
    customizeAnalyticsReport(report);
    AnalyticsMgr::get()->track(report);
}

void CDEWebController::onShowNotification(const Ks::JSONNode& json) {
    const auto* manager = CommandMgr::getActiveCommandManager(-1);
    // Alerts belong to the asset session of the active command manager. Without one, the
    // notification is dropped.
    if (!manager)
        return;
    const auto level = json["level"].asHString();
    const auto subject = json["subject"].asIString();
    // A level that is missing or unknown becomes a note, so "info" is shown as one.
    auto code = level == "error"     ? Ks::StatusCode::makeError(subject)
                : level == "warning" ? Ks::StatusCode::makeWarning(subject)
                                     : Ks::StatusCode::makeNote(subject);
    code.setLongMessage(json["message"].asIString());
    // Clearing first means that a new notification replaces the earlier alerts of this session
    // instead of joining them.
    AlertMessage::clearAllAlerts(manager->assetSession());
    AlertMessage::pushAlert(manager->assetSession(), code);
}

// ---- news of the browser

void CDEWebController::loadStarted() {
    CDEDataCollector::get()->setCDEDataLoadStatus(definition_->cdeId(), false);
}

void CDEWebController::loadFinished(bool) {
    Ks::appLog(Ks::LogType::information, definition_->cdeId() + L": loadFinished");
}

void CDEWebController::urlChanged(const Ks::IString& url) {
    Ks::appLog(Ks::LogType::information, definition_->cdeId() + L": urlChanged: " + url);
}

bool CDEWebController::linkClicked(const Ks::IString& url) {
    Ks::OS::platformShellOpen(url);
    return true;
}

void CDEWebController::javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel level,
                                                const Ks::IString& message, int line,
                                                const Ks::IString& source) {
    // Comes before the filter below, so the collector also gets messages that have nothing to do
    // with automation.
    KTestsWebLogsCollector::get().report(jsObjectIdentifier_->name(), level, message, line, source);
    const auto* transcripts = Ks::TranscriptMgr::get();
    const QString text = Ks::toQString(message).toLower();
    // The text is in lower case here, so the search strings must be too. During debugging without
    // a replay the state never changes, and runJSAutomation then ends by its time limit.
    if ((transcripts->isDebugging() && !transcripts->replaying()) ||
        !text.contains("cde properties automation"))
        return;
    // An error that contains the marker text fails the run from any state, even before "started"
    // was seen.
    if (level == QWebEnginePage::ErrorMessageLevel) {
        automationStatus_ = JSAutomationStatus::failed;
        automationResult_ = message;
    } else if (level == QWebEnginePage::InfoMessageLevel) {
        // These are two separate tests, so one message with both words goes from idle through
        // started to finished. A "finished" without a start is ignored.
        if (automationStatus_ == JSAutomationStatus::idle && text.contains("started"))
            automationStatus_ = JSAutomationStatus::started;
        if (automationStatus_ == JSAutomationStatus::started && text.contains("finished"))
            automationStatus_ = JSAutomationStatus::finished;
    }
}

std::pair<JSAutomationStatus, Ks::IString> CDEWebController::runJSAutomation(const Ks::IString& script,
                                                                             unsigned milliseconds) {
    // Must come before the script is injected, or the end of an earlier run would be taken for the
    // end of this one.
    automationStatus_ = JSAutomationStatus::idle;
    automationResult_.clear();
    if (WebBrowser* browser = webBrowser())
        browser->injectScript(script);
    const auto ended = [this] {
        return automationStatus_ == JSAutomationStatus::finished ||
               automationStatus_ == JSAutomationStatus::failed;
    };
    // With 0 milliseconds there is no wait: the browser is stopped and the run counts as timed
    // out.
    if (milliseconds > 0 && Ks::waitFor(ended, int(milliseconds)))
        return {automationStatus_, automationResult_};
    // The browser is looked up again, because the viewer may have gone during the wait.
    if (WebBrowser* browser = webBrowser())
        browser->stop();
    return {JSAutomationStatus::failed, L"Automation failed because of time out."};
}

// ---- the modes for tests

CDEModeGuard::CDEModeGuard(CDEWebController* controller, CDEMode mode)
    : definition_(controller->cdeDef()),
      mode_(definition_->getMode()),
      reuseBrowser_(definition_->isReuseBrowser()) {
    // The initializers have read the old mode and reuse setting by now, so the changes from here
    // on can be undone. Reuse is turned off because a reused page would keep its old address,
    // without the mode.
    definition_->setMode(mode);
    definition_->setConfig("reuseBrowser", false);
    CDEDataCollector::get()->resetLoadStatus();
}

// Puts back the values this guard found. Nested guards on one definition must therefore end in
// reverse order, as local objects do.
CDEModeGuard::~CDEModeGuard() {
    CDEDataCollector::get()->resetLoadStatus();
    definition_->setMode(mode_);
    definition_->setConfig("reuseBrowser", reuseBrowser_);
}

}  // namespace Ku
