#include "Platform/Data/Cloud/Aggregator.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"

#include <QtCore/QPointer>

namespace Ku {

namespace {

/// Whether a recording has to hold this ticket for a replay to end in the same projects.
bool changesProjects(const Ks::HString& ticket) {
    static const std::set<Ks::HString> changes{"create_folder", "create_milestone", "create_project",
                                               "delete_items",  "describe_version", "rename_item"};
    return changes.contains(ticket);
}

/// The user may have refused, or something have stood in the way.
bool hasChanged(const Ks::JSONNode& answer) {
    return !answer.exists("canceled") && !answer.exists("openDesigns");
}

/// {"id": …, "name": "get_recent_items", "arguments": {…}}: the page hears the answers as events named by the
/// id.
bool openTicket(const Ks::JSONNode& request, JavaScriptObject* page) {
    const Ks::HString name = request["name"].asHString();
    const Ks::IString line =
        changesProjects(name) ? CommandTranscript::ticket(name, request["arguments"]) : Ks::IString();
    const auto answer = [page = QPointer(page), id = request["id"].asHString(), line](
                            const Ks::HString&, const Ks::HString& data, bool complete, bool flag,
                            bool failed) {
        if (complete && hasChanged(Ks::JSONNode(data)))
            CommandTranscript::write(line);
        const Ks::CloudBrowser::AggregatorEventPackage package(id, data, complete, flag, failed);
        if (page)
            page->sendJavascriptEvent("AGG_EVENT", package.serialize());
    };
    return Ks::CloudBrowser::Aggregator::get()->openTicket(name, request["arguments"].stringify(), answer);
}

const bool registered = (FrameworkJavaScriptHandler::get()->on("openTicket", openTicket), true);

}  // namespace
}  // namespace Ku
