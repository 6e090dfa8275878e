#include "Platform/Data/Cloud/Aggregator.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"

#include <QtCore/QPointer>

namespace Ku {

namespace {

/// {"id": …, "name": "get_recent_items", "arguments": {…}}: the page hears the answers as events named by the
/// id.
bool openTicket(const Ks::JSONNode& request, JavaScriptObject* page) {
    const auto answer = [page = QPointer(page), id = request["id"].asHString()](
                            const Ks::HString&, const Ks::HString& data, bool complete, bool flag,
                            bool failed) {
        const Ks::CloudBrowser::AggregatorEventPackage package(id, data, complete, flag, failed);
        if (page)
            page->sendJavascriptEvent("AGG_EVENT", package.serialize());
    };
    return Ks::CloudBrowser::Aggregator::get()->openTicket(request["name"].asHString(),
                                                           request["arguments"].stringify(), answer);
}

const bool registered = (FrameworkJavaScriptHandler::get()->on("openTicket", openTicket), true);

}  // namespace
}  // namespace Ku
