/*
 * Connects one home tab page to its browser and keeps what the application must know about it.
 * Creating a web control attaches the browser and loads the page; while no browser is attached,
 * `jsObject` is null and `sendJSEvent` drops its message. `pageState` records the pivot, the hub
 * and the open folders, and the event handlers query it to decide what concerns the page. Other
 * methods assemble the data for the page's start, announce a switch of the hub and list running
 * uploads. `close` detaches the browser and clears the state.
 */
#include "UI/Commands/HomeTab/HomeTabPage.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Rows.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/PanelDefinitions.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;

namespace {

Ks::HString generateAppHomeId() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
}

void log(const Ks::HString& text) {
    Ks::appLog(Ks::LogType::information, text);
}

/// The commands that the page's buttons and menus may run.
const PageCommandList& offered() {
    static const PageCommandList list{L"NewDocumentCommand", L"OpenDesignCommand",
                                      L"UploadCommand",      L"CyclonOpenAttachmentCommand",
                                      L"HistoryCommand",     L"SimpleSharingPublicLinkCommand"};
    return list;
}

bool isLeaving() {
    return Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit) ||
           Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggingOut);
}

}  // namespace

const char* HomeTabPage::contentTypeToHString(ContentType type) {
    // The names must stand in the order of `ContentType`, whose value is used as the index. They
    // also serve as the stored value of "selectedPivot", which `shows` compares.
    static constexpr const char* names[] = {"Loading", "Error", "Projects", "Recents",
                                            "Process", "Empty", "MyVeltra", "Samples"};
    return names[int(type)];
}

HomeTabPage::HomeTabPage(CDEComponentDef* definition, const char* jsObjectIdentifier, const char* title)
    : CDEWebController(definition, Ks::UniqueString::find(jsObjectIdentifier)),
      appHomeId_(generateAppHomeId()) {
    resetPageState();
    // The list is a static object, so the pointer stays valid for as long as the handler exists.
    on("run", &offered(), &PageCommandList::run);
    // `title` is captured as a pointer, not copied, so it must live as long as the page, as a
    // string literal does.
    on("logPerfTime", [title](const Ks::JSONNode& timing) {
        HomeTabUtility::logPerformanceTimings(timing, title);
        return Ks::JSONNode();
    });
    on("logInformationMessage", [](const Ks::JSONNode& line) {
        HomeTabUtility::logInformationMessage(line);
        return Ks::JSONNode();
    });
}

HomeTabPage::~HomeTabPage() {
    // Unsubscribes, so that the browser doesn't call a page that no longer exists.
    setWebBrowser(nullptr);
}

// ---- the browser

WebControl* HomeTabPage::createWebControl(WebControlFactory* factory, QWidget* parent) {
    WebBrowserSettings settings(jsObjectIdentifier());
    settings.webLogConsole = int(cdeDef()->webLogConsole());
    settings.enableRemoteURLFromLocalHtml(cdeDef()->isEnableRemoteURLFromLocalHtml());
    WebControl* const control = WebControl::make(factory, &settings, parent, true);
    // The browser is attached before the address is loaded, so the page is already subscribed when
    // loading starts.
    setWebBrowser(control->browser());
    loadUrl();
    return control;
}

void HomeTabPage::setWebBrowser(SingleTabBrowser* browser) {
    // The former browser is released first, as it would otherwise go on calling this page. Null
    // only detaches.
    if (browser_)
        browser_->unsubscribe(this);
    browser_ = browser;
    // Replaced at each call, even for null. A weak pointer taken from the former object expires
    // once nobody shares it any more.
    visit_ = std::make_shared<int>();
    if (browser_)
        browser_->subscribe(this);
}

WebBrowser* HomeTabPage::webBrowser() const {
    return browser_;
}

JavaScriptObject* HomeTabPage::jsObject() const {
    return browser_ ? browser_->jsObject() : nullptr;
}

void HomeTabPage::focusWebBrowser() {
    if (browser_ && browser_->visible())
        browser_->setFocus();
}

void HomeTabPage::reload(bool restoreState) {
    // Stored before the browser reloads, and kept even if there is no browser.
    restorePageState_ = restoreState;
    if (browser_)
        browser_->reload();
}

void HomeTabPage::close() {
    // Detached first, so that no browser event meets a half cleared state. `active_` is then reset
    // directly instead of through `setActive`, which would send a report that the page was
    // deselected.
    setWebBrowser(nullptr);
    resetPageState();
    pendingConversions.reset();
    searchedFilesBeingOpened.clear();
    nonImmediateUploadFiles.clear();
    active_ = restorePageState_ = false;
}

void HomeTabPage::resetPageState() {
    // The two panels share this object, so it must not be replaced.
    pageState.makeEmptyObject();
    // These keys exist with an empty value after a reset. Others, such as "lastUploadFolderUrn",
    // are gone, which matters where the code asks whether a key exists.
    for (const char* key : {"selectedPivot", "defaultPivot", "currentOpenFolderUrn", "currentOpenFolderId",
                            "currentExpandedUrns"})
        pageState[key] = "";
}

// ---- events to the page

void HomeTabPage::setActive(bool active) {
    // Stores the new value and compares the former one with it. Setting the same value again sends
    // nothing, so callers needn't check first.
    if (std::exchange(active_, active) == active)
        return;
    if (!active)
        return sendAnalyticsEvent("AppHomePanel_DeSelected");
    // `active_` is already set at this point, but during exit or logout the page isn't told.
    if (isLeaving())
        return;
    // Each activation gets its own id, made before the two calls below so that the message and the
    // report carry the same one. The report of a deselection above still has the id of the
    // activation that it ends.
    appHomeId_ = generateAppHomeId();
    sendActivation();
    sendAnalyticsEvent("AppHomePanel_Selected");
}

void HomeTabPage::sendActivation() {
    const Ks::JSONNode event;
    event["activate"] = active_ ? "true" : "false";
    // Hands over the flag and clears it, so one change leads to one refresh.
    // `sendCurrentContentType` takes the same flag, and whichever message goes out first carries
    // it.
    event["refreshRecentData"] = std::exchange(refreshRecentData, false);
    event["appHomeId"] = getAppHomeId();
    send("ActivateHomeTab", event);
}

void HomeTabPage::setWorkingOnline(bool online) {
    workingOnline_ = online;
    sendEventToCDEApp("WorkingOnline", online ? "true" : "false");
}

void HomeTabPage::sendJSEvent(const Ks::HString& event, const Ks::HString& data, bool complete, bool partial,
                              bool failed) {
    if (JavaScriptObject* const page = jsObject())
        page->sendJavascriptEvent(
            "AGG_EVENT",
            Ks::CloudBrowser::AggregatorEventPackage(event, data, complete, partial, failed).serialize());
}

void HomeTabPage::sendCurrentContentType(ContentType type) {
    // Recorded before the message is sent, so `shows` already answers for the new pivot.
    pageState["selectedPivot"] = contentTypeToHString(type);
    restorePageState_ = true;
    const Ks::JSONNode event;
    event["contentType"] = contentTypeToHString(type);
    event["refreshRecentData"] = std::exchange(refreshRecentData, false);
    send("HomeTabCurrentContentType", event);
}

void HomeTabPage::sendAnalyticsEvent(const Ks::HString& name) {
    const Ks::JSONNode report;
    report["commandName"] = name;
    report["attributes"]["componentType"] = "WAYPOINT";
    report["attributes"]["appHomeId"] = appHomeId_;
    onSendAnalyticsReport(report);
}

void HomeTabPage::scopeSwitched() {
    log("ClientDelivery side :: Hub Switch : HomeTab::scopeSwitched");
    const Ks::JSONNode event = describeScope(true);
    event["updateConfig"] = false;
    // Without a hub the message still goes out, but with an empty "lookUp" value and without role
    // and migration status.
    if (const auto hub = Browser::get()->currentTenant()) {
        event["hubRole"] = hub->role();
        event["hubMigrationStatus"] = HomeTabUtility::getHubMigrationStatus(hub->id(), true);
        // `std::exchange` returns the former region while storing the new one. Going from a hub in
        // region A to one in region B reads the configuration again; going on to another hub in B
        // doesn't. If regionalization is off, `lastRegion_` isn't touched.
        if (Ks::Utility::isRegionalizationEnabled() &&
            std::exchange(lastRegion_, hub->region()) != hub->region()) {
            cdeDef()->readConfig();
            event["updateConfig"] = true;
        }
        completeScopeChange(event);
    }
    log("ClientDelivery side :: Hub Switch : Returning ScopeChanged evnt to hostapps");
    send("ScopeChanged", event);
}

// ---- data for the start of the page

Ks::HString HomeTabPage::setInitialHub() {
    // Done before the check, so that the recorded id becomes empty if there is no hub. The result
    // is then empty too; otherwise it is the hub's migration status.
    recordCurrentHub();
    const auto hub = Browser::get()->currentTenant();
    if (!hub) {
        log("Hometab Workflows :: Selworth :: We dont have Initial Hub to set.");
        return {};
    }
    const Ks::HString status = HomeTabUtility::getHubMigrationStatus(hub->id());
    log("Hometab Workflows :: Selworth :: Initial Hub - " + hub->name() + ", HubMigrationStatus - " + status +
        " (" + HomeTabSchemas::getMigrationStatusMessage(status) + ")");
    return status;
}

HomeTabPage::ContentType HomeTabPage::chooseFirstPivot() {
    const bool isNewUser = HomeTabUtility::shouldLaunchPersonalization();
    // Shared by all pages, so the report is sent at most once while the program runs. The flag is
    // only set for a new user, because `&&` skips the exchange for others.
    static bool reported = false;
    if (isNewUser && !std::exchange(reported, true))
        sendAnalyticsEvent("MyVeltraShownAsDefault");
    const ContentType pivot = isNewUser ? ContentType::MyVeltra : ContentType::Recents;
    // Only records the pivot, so that `shows` is right from the start. No message is sent; the
    // caller gets the pivot as the result.
    pageState["selectedPivot"] = contentTypeToHString(pivot);
    return pivot;
}

// Fills three objects of the caller with the values at the start. Later changes of consent, online
// state and log level reach the page as messages of their own.
void HomeTabPage::addSessionData(const Ks::JSONRef& state, const Ks::JSONRef& operation,
                                 const Ks::JSONRef& rest) const {
    operation["appHomeId"] = getAppHomeId();
    operation["analyticsMetaData"] = HomeTabUtility::buildAnalyticsMetaData();
    state["dapEnabled"] = Ks::ProductUsageDataGroup::get()->dapEnabled() ? "true" : "false";
    state["workingOnline"] = workingOnline();
    state["themeDensity"] = "high";
    rest["enablePerformanceLogs"] = HomeTabUtility::isApphomePerformanceLogsEnabled();
    rest["cdeLogLevel"] = Ks::GeneralOptionGroup::get()->cdeLogLevel();
    rest["commands"] = offered().toJson();
}

void HomeTabPage::addContentData(const Ks::JSONRef& state, const Ks::JSONRef& rest) {
    state["overlayEnabled"] = true;
    // The same test by which `chooseFirstPivot` selects "MyVeltra".
    state["intentSelectorLaunched"] = HomeTabUtility::shouldLaunchPersonalization();
    state["keepOldSubscriptions"] = true;
    state["isBrightwaterEnabled"] = Ks::Utility::isBrightwaterOptInEnabledHub();
    state["folderPermissionsEnabled"] = Ks::Utility::FolderPermissions::enabled();
    rest["currentFirstIntent"] = FirstLaunchMgr::getFirstLaunchIntentAsStr();
}

// ---- the current hub and folder

void HomeTabPage::recordCurrentHub() {
    const auto hub = Browser::get()->currentTenant();
    if (hub) {
        pageState["selectedScopeName"] = hub->name();
        pageState["udaScopeObject"] = HomeTabUtility::describeCurrentHub();
    }
    // Written in either case, so the id is empty without a hub, while the name and the description
    // are only replaced if there is one.
    pageState["selectedScopeId"] = hub ? hub->id() : Ks::HString();
}

Ks::JSONNode HomeTabPage::describeScope(bool reload) const {
    const Ks::JSONNode event;
    event["reload"] = reload;
    const auto hub = Browser::get()->currentTenant();
    if (hub) {
        const Ks::JSONRef scope = event["scopeObject"];
        // After a reset there is no recorded object, and the scope is then built from the fields
        // below alone.
        if (pageState["udaScopeObject"].isObject())
            scope = pageState["udaScopeObject"];
        scope["folderPermissionsEnabled"] = Ks::Utility::FolderPermissions::enabled();
        scope["featureConfig"] = PanelDef::scopeFeatureConfig();
        // Copied last, so the values of the current hub win over recorded ones with the same name.
        // Fields that it doesn't name keep the value set above.
        for (const Ks::JSONRef& field : HomeTabUtility::describeCurrentHub().children())
            scope[field.name()] = field;
        event["isUserAdmin"] = hub->isAdmin();
        event["canCreateControlledProject"] = hub->canCreateProjects();
        event["canCreateLibraryProject"] = hub->canCreateProjects() && hub->isAdmin();
        event["projectsLocation"] = HomeTabUtility::getProjectsLocationForHub(hub->id());
    }
    event["lookUp"]["key"] = "sourceId";
    event["lookUp"]["value"] = hub ? hub->id() : Ks::HString();
    return event;
}

bool HomeTabPage::shows(ContentType pivot) const {
    // After a reset the stored name is empty and matches no type.
    return pageState["selectedPivot"].asHString() == contentTypeToHString(pivot);
}

bool HomeTabPage::isCurrentOpenFolder(const Ks::HString& urn) const {
    // With no folder open the stored value is empty. Without the first test, an event that names
    // no folder would count as one for the open folder.
    return !urn.empty() && pageState["currentOpenFolderUrn"].asHString() == urn;
}

bool HomeTabPage::isCurrentExpandedFolder(const Ks::HString& urn) const {
    return std::ranges::any_of(pageState["currentExpandedUrns"].children(),
                               [&](const Ks::JSONRef& each) { return each.asHString() == urn; });
}

Ks::HString HomeTabPage::getQueuedFilesJson(const Ks::HString& folderUrn) const {
    std::vector<Upload> uploads;
    // Two sources are merged: the queue of the store, read only while it is uploading and without
    // failed items, and the archives tracked by the page.
    if (const auto* store = Ks::CloudService::CloudFileStore::get(); store->isUploading()) {
        for (const Ks::CloudService::QueueItem& item : Ks::CloudBrowser::uploadsInto(folderUrn)) {
            if (item.state != Ks::CloudService::QueueItem::State::failed)
                uploads.push_back(
                    {folderUrn, Ks::ToHString(item.name), Ks::ToHString(item.fileName()), item.lineageUrn});
        }
    }
    // The archives come after the queue, because the first entry with a file name is the one that
    // stays. If both contain "Photos.zip", the page gets the entry of the queue.
    uploads.insert(uploads.end(), nonImmediateUploadFiles.begin(), nonImmediateUploadFiles.end());

    const Ks::JSONNode list("[]");
    std::set<Ks::HString> listed;
    for (const Upload& upload : uploads) {
        // The folder is tested first, so that a name from another folder isn't noted in `listed`
        // and can't hide a file of this one.
        if (upload.parentFolderUrn != folderUrn || !listed.insert(upload.fileName).second)
            continue;
        const Ks::JSONNode entry;
        entry["parentfolderurn"] = upload.parentFolderUrn;
        entry["name"] = upload.name;
        entry["filename"] = upload.fileName;
        if (!upload.fileUri.empty())
            entry["fileUri"] = upload.fileUri;
        list.push_back(entry);
    }
    // No uploads give an empty string, not "[]"; `sendQueuedFiles` tests for that.
    return list.size() > 0 ? list.stringify() : Ks::HString();
}

}  // namespace Ku::Commands
