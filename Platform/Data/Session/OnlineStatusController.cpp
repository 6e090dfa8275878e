/*
 * Supplies the fallback behaviour of the online status controller, which passes each switch to
 * `OfflineFileCache` and keeps no state of its own. A refusal by the cache comes back as a flag in
 * `ResultInfo`, whose `message()` turns the flags into sentences. The string functions give the
 * enumerators' names.
 */
#include "Platform/Data/Session/OnlineStatusController.h"

#include "Platform/Data/Cloud/OfflineFileCache.h"

namespace Ks {

OnlineStatusEventSource* OnlineStatusEventSource::get() {
    // Created at the first call, since `PresenceKeeper` subscribes during static initialization.
    // It is never deleted, so it outlives static destruction.
    static auto* instance = new OnlineStatusEventSource;
    return instance;
}

OnlineStatusController* OnlineStatusController::get() {
    if (auto* installed = MockableSingleton::get())
        return installed;
    // Later calls return an installed controller instead, so a pointer kept from before may still
    // lead to this one.
    static auto* plain = new OnlineStatusController;
    return plain;
}

OnlineState OnlineStatusController::onlineState() const {
    switch (OfflineFileCache::get()->offlineStatus()) {
        case OfflineFileCache::offline:
            return OnlineState::eOffline;
        case OfflineFileCache::online:
            return OnlineState::eOnline;
        // `eOutageRecovery` is never reported here, only announced by event.
        default:
            return OnlineState::eUnknown;
    }
}

void OnlineStatusController::goOnlineAsync(const ReasonInfo& reason, const Callback& done) {
    // `goOnline` is virtual, so an override's checks apply here too. `done` runs before this
    // function returns.
    const ResultInfo result = goOnline(reason);
    if (done)
        done(result);
}

OnlineStatusController::ResultInfo OnlineStatusController::goOnline(const ReasonInfo& reason) {
    ResultInfo result;
    result.set(ResultInfo::refusedByCache, !OfflineFileCache::get()->goOnline(reason));
    return result;
}

// The cause is ignored here; the cache gets only `reason`.
OnlineStatusController::ResultInfo OnlineStatusController::goOffline(const ReasonInfo& reason,
                                                                     const ResultInfo&) {
    ResultInfo result;
    result.set(ResultInfo::refusedByCache, !OfflineFileCache::get()->goOffline(reason));
    return result;
}

IString OnlineStatusController::ResultInfo::message() const {
    // Indexed by `Flag`, so the order must match. A missing text would compile, but leave a null
    // pointer.
    static const wchar_t* const texts[flagCount] = {
        L"The switch was refused.",
        L"There is no network connection.",
        L"You chose to work offline.",
        L"An update is waiting to be installed.",
        L"The service is not available.",
        L"The service does not answer.",
        L"The team servers are down.",
        L"The service has an outage.",
        L"The service is under maintenance.",
        L"The service fails too often at the moment.",
        L"The service asks to wait before connecting.",
        L"Nothing is prepared for working offline.",
        L"No projects are available offline.",
    };
    IString message;
    // With `notConnected` and `updatePending` set, indices 1 and 3 give "There is no network
    // connection. An update is waiting to be installed."
    for (std::size_t i = 0; i < flagCount; ++i) {
        if (flags_[i])
            message += (message.empty() ? L"" : L" ") + IString(texts[i]);
    }
    return message;
}

HString OnlineStatusController::stateToString(OnlineState state) {
    static const char* const names[] = {"eUnknown", "eOffline", "eOnline", "eOutageRecovery"};
    // A negative value becomes huge in the cast and so also gets the fallback text.
    return std::size_t(state) < std::size(names) ? names[std::size_t(state)] : "UNHANDLED_STATE";
}

HString OnlineStatusController::stateChangeReasonToString(OnlineStateChangeReason reason) {
    // Ordered by enumerator value: 2 gives "eManual", while 9 is past the end.
    static const char* const names[] = {"eStartup",        "eConnectivity",    "eManual",
                                        "eHdsOutage",      "eHdsMaintenance",  "eMigration",
                                        "eCircuitBreaker", "eHdsStartupDelay", "eVeltraServiceDown"};
    return std::size_t(reason) < std::size(names) ? names[std::size_t(reason)] : "UNHANDLED_STATE";
}

}  // namespace Ks
