#include "Platform/Data/Cloud/Aggregator.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"

#include <QtCore/QPointer>

namespace Ku {

namespace {

/// The tickets that are written to the transcript. A replay needs nothing but their arguments.
constexpr const char* recordedTickets[] = {"create_project",   "create_folder",    "rename_item",
                                           "create_milestone", "describe_version", "delete_items",
                                           "restore_items"};

Ks::IString lineOf(const Ks::JSONNode& request) {
    const Ks::HString name = request["name"].asHString();
    if (std::ranges::count(recordedTickets, name) == 0)
        return {};
    const Ks::JSONNode arguments(request["arguments"]);
    // A replay can't ask the user, so its line says that he has agreed.
    arguments["confirmed"] = true;
    return CommandTranscript::workflow(name, arguments);
}

/// Returns false when the user has cancelled, or when items were not deleted because they are in use.
bool isDone(const Ks::JSONNode& answer) {
    return !answer.exists("canceled") && !answer.exists("using");
}

/// Handles a ticket such as {"id": …, "name": "get_recent_items", "arguments": {…}}. The page gets each
/// answer inside an "AGG_EVENT", and handles it as an event with the id as its name.
bool openTicket(const Ks::JSONNode& request, JavaScriptObject* page) {
    const auto answer = [page = QPointer(page), id = request["id"].asHString(), line = lineOf(request)](
                            const Ks::HString&, Ks::HString data, bool complete, bool flag, bool failed) {
        if (complete && !line.empty() && isDone(Ks::JSONNode(data)))
            CommandTranscript::write(line);
        if (page)
            page->sendJavascriptEvent("AGG_EVENT", Ks::CloudBrowser::AggregatorEventPackage::serializeJson(
                                                       id, std::move(data), complete, flag, failed));
    };
    return Ks::CloudBrowser::Aggregator::get()->openTicket(request["name"].asHString(),
                                                           request["arguments"].stringify(), answer);
}

const bool registered = (FrameworkJavaScriptHandler::get()->on("openTicket", openTicket), true);

}  // namespace
}  // namespace Ku
