#pragma once

#include "Platform/Base/Json.h"

#include <vector>

namespace Ku {

class JavaScriptObject;
class SingleTabBrowser;

/// Sends requests of automated tests to pages, where Pages/common/automation.js handles them, and waits for
/// the answers. The window stays alive meanwhile, so requests may be nested.
class KTestWebLifeCycleController {
public:
    static KTestWebLifeCycleController* get();

    /// Sends the request up to six times, until the answer has "isPassed" true or a "retryStep" that is not
    /// true. Returns the last answer. If the request closes the page before the page can answer, returns the
    /// answer that the page has sent in advance for this case.
    Ks::HString sendEventToBrowserAndGetResult(SingleTabBrowser* browser, const Ks::HString& arguments,
                                               const Ks::HString& event);
    /// Handles a message of a page about a request: the answer, or a "Pulse" that says that it is still
    /// working.
    void handleBrowserEvents(const Ks::JSONNode& message, const JavaScriptObject* page);

    /// The milliseconds without a message after which the request is repeated.
    int patience = 12'000;

private:
    struct Exchange;
    bool waitForPulseOrData(Exchange& exchange) const;

    std::vector<Exchange*> running_;
    int lastRequest_ = 0;
};

}  // namespace Ku
