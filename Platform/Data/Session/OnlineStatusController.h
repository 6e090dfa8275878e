#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Singleton.h"
#include "Platform/Base/Text.h"

#include <bitset>
#include <functional>

namespace Ks {

enum class OnlineState { eUnknown = 0, eOffline = 1, eOnline = 2, eOutageRecovery = 3 };

enum class OnlineStateChangeReason {
    eStartup = 0,
    eConnectivity = 1,
    eManual = 2,
    eHdsOutage = 3,
    eHdsMaintenance = 4,
    eMigration = 5,
    eCircuitBreaker = 6,
    eHdsStartupDelay = 7,
    eVeltraServiceDown = 8
};

/// Decides on and performs the switch between online and offline work. `OfflineFileCache` stores the state.
class OnlineStatusController : public MockableSingleton<OnlineStatusController> {
public:
    /// How a switch, or the check before it, went: each flag names a cause of failure.
    class ResultInfo {
    public:
        enum Flag {
            refusedByCache = 0,
            notConnected = 1,
            manuallyOffline = 2,
            updatePending = 3,
            serviceUnavailable = 4,
            noCloudInformation = 5,
            serversDown = 6,
            outage = 7,
            maintenance = 8,
            circuitBreakerOpen = 9,
            startupDelayed = 10,
            offlineNotPossible = 11,
            nothingForOfflineWork = 12,
            flagCount = 13
        };
        bool operator[](int flag) const { return flags_[std::size_t(flag)]; }
        void set(int flag, bool value = true) { flags_.set(std::size_t(flag), value); }
        bool success() const { return flags_.none(); }
        /// The reasons of a failure, for the log and the usage data; empty after a success.
        IString message() const;

    private:
        std::bitset<flagCount> flags_;
    };

    /// Why the program is to go online or offline.
    class ReasonInfo {
    public:
        ReasonInfo(OnlineStateChangeReason reason = OnlineStateChangeReason::eStartup) : reason_(reason) {}
        ReasonInfo(const ResultInfo& result, OnlineStateChangeReason reason)
            : reason_(reason), message_(ToHString(result.message())) {}
        OnlineStateChangeReason reason() const { return reason_; }
        const HString& message() const { return message_; }
        void message(HString text) { message_ = std::move(text); }

    private:
        OnlineStateChangeReason reason_;
        HString message_;
    };

    using Callback = std::function<void(const ResultInfo&)>;

    virtual ~OnlineStatusController() = default;
    /// The installed controller. Until there is one, an object of this class, which switches without checks.
    static OnlineStatusController* get();

    virtual OnlineState onlineState() const;
    OnlineState state() const { return onlineState(); }
    bool isOnline() const { return onlineState() == OnlineState::eOnline; }
    virtual void goOnlineAsync(const ReasonInfo& reason, const Callback& done);
    virtual ResultInfo goOnline(const ReasonInfo& reason);
    virtual ResultInfo goOffline(const ReasonInfo& reason, const ResultInfo& cause = {});
    virtual bool queryHealthService() { return true; }
    virtual int currentIconStatus() const { return 0; }
    virtual void startCanGoOnlineCheck() {}
    /// The time of planned maintenance, as text for users; null when there is none.
    virtual const HString* scheduledMaintenanceTime() const { return nullptr; }

    static HString stateToString(OnlineState state);
    static HString stateChangeReasonToString(OnlineStateChangeReason reason);

protected:
    /// Why the program is online or offline, as it was last announced.
    ReasonInfo lastReason_;
};

class OnlineStatusChangeEvent : public Event {
public:
    OnlineStatusChangeEvent(OnlineState from, OnlineState to, OnlineStateChangeReason reason,
                            HString message = {}, int timing = plain)
        : Event(timing), from_(from), to_(to), reason_(reason), message_(std::move(message)) {}
    OnlineState from() const { return from_; }
    OnlineState to() const { return to_; }
    OnlineStateChangeReason reason() const { return reason_; }
    const HString& message() const { return message_; }

private:
    OnlineState from_;
    OnlineState to_;
    OnlineStateChangeReason reason_;
    HString message_;
};

class OnlineStatusEventSite : public EventSite {
public:
    virtual void onlineStatusChanged(OnlineStatusChangeEvent&) {}
};

/// The offline file cache fires the event at each switch. `OnlineStatusControllerImpl` fires it with
/// `eOutageRecovery` when the service asks the program to wait before it connects.
class OnlineStatusEventSource : public EventSource<OnlineStatusEventSite> {
public:
    static OnlineStatusEventSource* get();
    void fireOnlineStatusChanged(OnlineStatusChangeEvent& event) {
        fire(&OnlineStatusEventSite::onlineStatusChanged, event);
    }
};

}  // namespace Ks
