/*
 * Lets a test send an event to a page and wait for the answer. sendEventToBrowserAndGetResult puts
 * an Exchange on running_, sends the numbered request and waits. Messages from the page arrive in
 * handleBrowserEvents, which finds the exchange by page and number and sets the state that ends
 * the wait. A pulse only prolongs the wait, and without a final answer the request is sent again,
 * at most six times in all.
 */
#include "UI/Commands/CDE/KTestWebLifeCycleController.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/SingleTabBrowser.h"

#include <QtCore/QDeadlineTimer>
#include <QtCore/QScopeGuard>

namespace Ku {

namespace {

constexpr int mostAttempts = 6;

constexpr const char* registeredTestEvents[] = {"ktestSaveDataFromAppHome", "KTestExtensionManagerResponse",
                                                "KTestPersonalizationScreenResponse"};

const Ks::Initializer takeAnswers([] {
    for (const char* name : registeredTestEvents)
        FrameworkJavaScriptHandler::get()->on(name, KTestWebLifeCycleController::get(),
                                              &KTestWebLifeCycleController::handleBrowserEvents);
});

bool isFinal(const Ks::JSONNode& answer) {
    // {"isPassed": false} alone is tried again. Only with "retryStep": false does a failed answer
    // end the attempts.
    return answer["isPassed"].asBool() || (answer.exists("retryStep") && !answer["retryStep"].asBool());
}

}  // namespace

struct KTestWebLifeCycleController::Exchange {
    enum State { inProgress, pulseReceived, done };

    // Becomes null when the page's object is deleted, which ends both the wait and the attempts.
    QPointer<JavaScriptObject> page;
    /// The number of the request, so that the page runs a repeated request only once, and late answers are
    /// ignored.
    int request = 0;
    State state = inProgress;
    Ks::HString answer;
    /// The answer if the page is closed, since the last click may close it before it can answer.
    Ks::HString answerIfClosed;
    /// What the page has done so far. A click may load the page again, and then it continues from there.
    Ks::HString progress;
    /// A limit for pages that report forever that they are still working.
    QDeadlineTimer end{std::chrono::minutes(10)};
};

KTestWebLifeCycleController* KTestWebLifeCycleController::get() {
    static KTestWebLifeCycleController controller;
    return &controller;
}

Ks::HString KTestWebLifeCycleController::sendEventToBrowserAndGetResult(SingleTabBrowser* browser,
                                                                        const Ks::HString& arguments,
                                                                        const Ks::HString& event) {
    Exchange exchange{.page = browser->jsObject(), .request = ++lastRequest_};
    if (!exchange.page)
        KS_BUG("pJsObj");
    running_.push_back(&exchange);
    // The exchange is a local object, so its pointer must leave the list on every way out.
    // Removing the last entry is right because nested calls end in reverse order.
    const auto leave = qScopeGuard([this] { running_.pop_back(); });

    const Ks::JSONNode package(Ks::CloudBrowser::AggregatorEventPackage(event, arguments).serialize());
    package["request"] = exchange.request;
    for (int attempt = 0; attempt < mostAttempts && exchange.page && !exchange.end.hasExpired(); ++attempt) {
        // Without this, an attempt that times out would return the answer of the one before. The
        // progress is kept on purpose and sent along.
        exchange.answer.clear();
        if (!exchange.progress.empty())
            package["progress"] = Ks::JSONNode(exchange.progress);
        exchange.page->sendJavascriptEvent("KTestWebAutomation", package.stringify());
        if (waitForPulseOrData(exchange) && isFinal(Ks::JSONNode(exchange.answer)))
            break;
    }
    // A real answer is preferred, even if the page closed after giving it.
    return exchange.answer.empty() && !exchange.page ? exchange.answerIfClosed : exchange.answer;
}

bool KTestWebLifeCycleController::waitForPulseOrData(Exchange& exchange) const {
    do {
        // Resetting the state gives the page the full patience again after each pulse, until the
        // exchange's own limit has passed.
        exchange.state = Exchange::inProgress;
        Ks::waitUnlessClosing([&] { return exchange.state != Exchange::inProgress || !exchange.page; },
                              patience);
    } while (exchange.state == Exchange::pulseReceived && !exchange.end.hasExpired());
    return exchange.state == Exchange::done;
}

void KTestWebLifeCycleController::handleBrowserEvents(const Ks::JSONNode& message,
                                                      const JavaScriptObject* page) {
    for (Exchange* exchange : running_) {
        // A message without a number falls back to this exchange's number and so matches. With
        // request 8 running, an answer to 7 is ignored, as is anything after the first answer of
        // an attempt.
        if (exchange->page != page || exchange->state == Exchange::done ||
            message["request"].asInt(exchange->request) != exchange->request)
            continue;
        exchange->state = message.exists("Pulse") ? Exchange::pulseReceived : Exchange::done;
        if (exchange->state == Exchange::done)
            exchange->answer = PageMessages::textOf(message);
        if (message.exists("progress"))
            exchange->progress = message["progress"].stringify();
        if (message.exists("answerIfClosed"))
            exchange->answerIfClosed = message["answerIfClosed"].stringify();
    }
}

}  // namespace Ku
