// Forwards events of the application to the data panel's page.

#include "Platform/Base/Application.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/CDE/SendJavascriptEventTask.h"
#include "UI/Commands/Dashboard/DashboardLog.h"
#include "UI/Commands/Dashboard/DashboardTasks.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"

namespace Ku::Commands {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::CloudBrowser::Browser;

namespace {

// Makes an object with one member: member("now", true) gives {"now": true}. The result is an
// ordinary node, so callers can add more members to it.
template <class Value>
JSONNode member(const char* name, const Value& value) {
    JSONNode json;
    json[name] = value;
    return json;
}

// Puts the event in the queue of urgent tasks, so the caller goes on before the page hears of it.
// Without a page the event is dropped and not kept for later.
void sendLater(JavaScriptObject* page, const HString& event, const HString& json) {
    if (page)
        Ks::Application::get()->urgentTasks()->add(new SendJavascriptEventTask(page, event, json));
}

}  // namespace

// ---- designs

bool MainDashboardController::takesDesigns() {
    const CommandContext context(CommandContext::page, SessionMgr::get()->currentAssetSession());
    return CommandDefinitionMgr::get()
        ->findCommandDefinitionById(L"VeltraImportCommand")
        ->isAvailable(context);
}

/// Tells the page whether designs can be inserted now, since commands such as Edit in Place change that.
void MainDashboardController::commandEnd(CommandEvent&) {
    send("takesDesigns", member("now", takesDesigns()));
}

void MainDashboardController::documentFullyOpened(Ks::DocumentEvent& event) {
    // A document without a lineage is skipped, since the page finds its designs by that id. The
    // event takes the way through a task instead of being sent from here.
    if (const IString lineage = event.document()->lineageUrl(); !lineage.empty())
        Ks::Application::get()->tasks()->add(new DocumentFullyOpenedTask(member("lineageUrl", lineage)));
}

void MainDashboardController::documentPostActivate(Ks::DocumentEvent&) {
    send("documentActivated");
}

void MainDashboardController::documentPreClose(Ks::DocumentEvent& event) {
    // Sends the document's own address, whereas the event after the closing sends the lineage,
    // which is shared by all versions of a design.
    if (const IString url = event.document()->url(); !url.empty())
        send("documentPreClose", member("url", url));
}

void MainDashboardController::topLevelDocumentClosed(Ks::DocumentEvent& event) {
    if (const IString lineage = event.document()->lineageUrl(); !lineage.empty())
        send("documentClosed", member("lineage", lineage));
}

/// Makes the page load its list again, but only offline. Online, the service notifies the page of the new
/// version.
void MainDashboardController::documentSaved(Ks::DocumentEvent&) {
    if (!Browser::get()->isOnline())
        sendLater(jsObject(), "ReloadDesigns", "{}");
}

// ---- downloads and the cache

namespace {

// Appends to the list that the reference points to, in the order of the downloads. The order
// matters to the page for the list "orderedList".
void write(const Ks::JSONRef& list, const std::vector<Ks::Download>& downloads) {
    for (const Ks::Download& download : downloads) {
        JSONNode item = member("tipVersionUrn", download.tipVersionUrn);
        item["lineageUrn"] = download.lineageUrn;
        list.push_back(item);
    }
}

}  // namespace

void MainDashboardController::downloadEvent(Ks::DownloadEvent& event) {
    // Indexed by the event's state, so the texts must stand in the order of the enumerators. A new
    // state needs its text at the same position, or the lookup names the wrong one or reads past
    // the end.
    static constexpr const char* states[] = {"downloadResumed", "eFailed", "eCanceled", "ePaused",
                                             "eLowDisk"};
    JSONNode json;
    if (event.state == Ks::DownloadEvent::failed)
        json["lineageUrn"] = event.downloads.front().lineageUrn;
    json["state"] = states[event.state];
    if (event.state == Ks::DownloadEvent::resumed)
        write(json["downloadQueue"].makeEmptyArray(), event.downloads);
    send("downloadEvent", json);
}

void MainDashboardController::downloadPreprocessorComplete(Ks::DownloadPreprocessorCompleteEvent& event) {
    JSONNode json = member("urn", event.urn);
    write(json["independentList"], event.independent);
    write(json["orderedList"], event.ordered);
    send("downloadPreprocessorComplete", json);
}

void MainDashboardController::cacheFileAdded(Ks::CloudBrowser::LocalCacheMonitorEvent& event) {
    // The id is sent as it is and not inside an object, unlike the data of most events here.
    send("localCacheFileAdded", event.lineageUrn);
}

void MainDashboardController::cacheFileRemoved(Ks::CloudBrowser::LocalCacheMonitorEvent& event) {
    send("localCacheFileRemoved", event.lineageUrn);
}

void MainDashboardController::cacheScanned(Ks::CloudBrowser::LocalCacheMonitorEvent&) {
    send("localCacheScanned");
}

// ---- the service

void MainDashboardController::sendOnlineStatus(bool online) const {
    const JSONNode json = member("status", online ? "connected" : "disconnected");
    Dashboard::log("MainDashboardController sending onlineStatusChange event with args:\t" +
                   json.stringify());
    send("onlineStatusChange", json);
}

// States other than eOnline, including eUnknown, reach the page as "disconnected". The test for
// the page comes first, since there is nobody to tell before it is loaded.
void MainDashboardController::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    Dashboard::log("MainDashboardController handling 'onlineStatusChanged' event");
    if (jsObject())
        sendOnlineStatus(event.to() == Ks::OnlineState::eOnline);
}

/// Tells the page which files and folders were copied, or that this has failed.
void MainDashboardController::postCopy(Ks::AddInFileEvent& event) {
    // "error" is sent in both cases, so the page reads it to tell success from failure. The key
    // "files" is missing if the event names no files.
    JSONNode json = member("error", event.getEventError());
    for (const HString& name : event.fileNames())
        json["files"].push_back(name);
    send("FileCopyEvent", json);
}

void MainDashboardController::featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent&) {
    send("featureFlagsDownloaded", "{}");
}

void MainDashboardController::onNeedBrowserRefresh(Ks::CloudBrowser::BrowserNotificationEvent& event) {
    send("refreshDashboard", Ks::ToHString(event.jsonArgs()));
}

// The event's command id becomes the name of the page's event, and its data is passed on
// unchanged. A new command of the aggregator therefore needs no change here.
void MainDashboardController::onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) {
    sendLater(jsObject(), event.commandId(), event.jsonArgs());
}

/// Shows the active project after the user has selected another one outside the panel.
void MainDashboardController::onEvent(Ks::CloudBrowser::AggregatorBaseEvent& event) {
    if (event.id() != "last_user_project_set" || !jsObject())
        return;
    // Navigates only if the panel shows another project or none. A user who is in a subfolder of
    // the active project stays there, also after setCurrentPath() has stored the project of the
    // folder it opened.
    const auto shown = DataPanel::currentFolder().folder;
    if (!shown || shown->projectId() != Browser::get()->getLastUsedProjectId())
        navigateToActiveProject();
}

// ---- the user

void MainDashboardController::optionValueChanged(Ks::OptionEvent& event) {
    auto* const options = Ks::BootstrapOptionGroup::get();
    // The event is also fired before the change, when the options still have the old theme.
    // Reacting to that would send the page the old name.
    if (event.timing() != Ks::Event::before && options->isThemeOption(event.option()))
        send("UpdateUiTheme", member("ThemeName", Ks::ThemeUtility::getThemeName(options->theme())));
}

void MainDashboardController::onNotificationMsgBoardAction(NotificationMsgBoardEvent& event) {
    if (!event.notificationID.starts_with(pageNoticePrefix))
        return;
    // What follows the prefix is the notice that displayNotification() has packed in. With
    // {"title": "A", "description": "B"} behind the prefix, the warning has the title "A" and the
    // text "B".
    const JSONNode notice(Ks::ToHString(event.notificationID.substr(pageNoticePrefix.size())));
    showPageWarning(notice["title"].asIString(), notice["description"].asIString());
}

}  // namespace Ku::Commands
