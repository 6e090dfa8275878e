#pragma once

#include "Platform/Base/Json.h"

#include <vector>

namespace Ku {

class JavaScriptObject;
class SingleTabBrowser;

/// Sends the requests of automated tests to pages, where Pages/common/automation.js carries them out, and
/// waits for the answers. The window stays alive meanwhile, so one exchange may begin inside another.
class KTestWebLifeCycleController {
public:
    static KTestWebLifeCycleController* get();

    /// Asks up to six times, until the answer has "isPassed" true or a "retryStep" that is not true. Returns
    /// the last answer; an empty text when the page stayed silent or was closed.
    Ks::HString sendEventToBrowserAndGetResult(SingleTabBrowser* browser, const Ks::HString& arguments,
                                               const Ks::HString& event);
    /// Takes what a page says to a request: its answer, or a "Pulse" while it is still working.
    void handleBrowserEvents(const Ks::JSONNode& message, const JavaScriptObject* page);

    /// How long a page may stay silent before it is asked again, in milliseconds.
    int patience = 12'000;

private:
    struct Exchange;
    bool waitForPulseOrData(Exchange& exchange) const;

    std::vector<Exchange*> running_;
    int lastRequest_ = 0;
};

}  // namespace Ku
