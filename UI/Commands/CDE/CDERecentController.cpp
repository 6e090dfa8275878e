/*
 * Answers messages of pages with recent documents. "getRecentFiles" gets an empty answer at once,
 * and the files follow later as the event "RecentDataLoaded", which the derived class sends from
 * its request's callback.
 */
#include "UI/Commands/CDE/CDERecentController.h"

#include "Platform/Base/Application.h"
#include "UI/Client/Dialogs/MessageBox.h"

namespace Ku::Commands {

namespace {

// The task runs after this handler has returned, so it holds its own JSON object instead of a
// reference.
void showWarning(const Ks::JSONNode& json) {
    if (!json.isObject() || json["unittest"].asHString() == "true")
        return;
    // Delayed, so that the page gets its answer before the message box opens.
    Ks::Application::get()->urgentTasks()->add(
        [json] {
            MessageBox::warning(Ks::Strings::sanitizeName(json["text"].asIString()),
                                json["title"].asIString());
        },
        "Ku::Commands::ShowWarningUITask");
}

}  // namespace

// The handler keeps this pointer, so no message may arrive after the controller is destroyed.
CDERecentController::CDERecentController(PageMessages& messages) {
    messages.on("getRecentFiles", [this] {
        handleGetRecentFiles("RecentDataLoaded");
        return Ks::JSONNode();
    });
    messages.on("showWarning", showWarning);
}

// Without a current hub, both ids are written as empty texts, so the keys exist in either case.
void CDERecentController::getInputData(const Ks::JSONRef& json) const {
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    json["pimRepoUrn"] = hub ? hub->urn() : Ks::HString();
    json["VCEID"] = hub ? hub->id() : Ks::HString();
    json["isOffline"] = !workingOnline();
}

void CDERecentController::requestRecentFiles(const Ks::HString& origin,
                                             const Ks::CloudBrowser::Aggregator::Callback& callback) const {
    const Ks::JSONNode request;
    request["pages"] = 1;
    request["progress"] = "true";
    request["origin"] = origin;
    // Offline, the request asks for cached data without grouping; online, both keys are left out.
    if (!workingOnline()) {
        request["useCache"] = true;
        request["groupBy"] = false;
    }
    Ks::CloudBrowser::Aggregator::get()->openTicket("get_recent_items", request.stringify(), callback);
}

}  // namespace Ku::Commands
