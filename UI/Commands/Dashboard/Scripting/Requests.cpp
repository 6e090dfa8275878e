/*
 * Turns requests that answer through a callback into calls that return a status. Each function
 * creates a shared, still empty outcome, gives the callback its own reference to it, starts the
 * request and then waits in `await` until the outcome is filled or the wait ends. Since the
 * callback shares ownership of what it writes to, an answer that comes after the function has
 * returned still has a valid place to go.
 */
#include "UI/Commands/Dashboard/Scripting/Requests.h"

#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Cloud/Aggregator.h"

namespace Ku::Commands::Scripting {

using Ks::HString;
using Ks::Status;

namespace {

/// Shared with the callback, which may be called after the wait has ended.
using Outcome = std::shared_ptr<std::optional<Status>>;

// Success and failure both fill the optional, so an empty one means that no answer has come. If
// the wait ends first, the caller gets an error status instead.
Status await(const Outcome& outcome) {
    return Ks::waitUnlessClosing([&] { return outcome->has_value(); })
               ? **outcome
               : Status(Ks::StatusCode::makeError(L"The service has not answered."));
}

}  // namespace

Status awaitTicket(const HString& name, const Ks::JSONNode& arguments, Ks::JSONNode* answer) {
    const auto outcome = std::make_shared<std::optional<Status>>();
    const auto data = std::make_shared<Ks::JSONNode>();
    const auto finish = [outcome, data](const HString&, const HString& json, bool complete, bool,
                                        bool failed) {
        // The data is stored before the outcome, because the outcome ends the wait. A call that is
        // neither failed nor complete leaves the outcome empty, and the wait goes on.
        data->reset(json);
        if (failed)
            *outcome = Ks::StatusCode::makeError((*data)["error_reason"].asIString());
        else if (complete)
            *outcome = Status();
    };
    if (!Ks::CloudBrowser::Aggregator::get()->openTicket(name, arguments.stringify(), finish))
        return Ks::StatusCode::makeError(L"Open ticket failed");
    const Status status = await(outcome);
    // Copied after a failure too, with whatever the last callback has stored.
    if (answer)
        *answer = *data;
    return status;
}

Status awaitService(const HString& operation, std::function<Status()> work) {
    const auto outcome = std::make_shared<std::optional<Status>>();
    Ks::CloudBrowser::Browser::get()->laterOnline(operation, std::move(work),
                                                  [outcome](const Status& status) { *outcome = status; });
    return await(outcome);
}

}  // namespace Ku::Commands::Scripting
