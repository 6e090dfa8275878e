#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/OS.h"

#include <atomic>

namespace Ks {

/// The connection to the service was lost or restored.
class ConnectivityChangeEvent : public Event {
public:
    explicit ConnectivityChangeEvent(int status) : status_(status) {}
    /// A value of OS::NetworkMonitor::EStatus.
    int status() const { return status_; }

private:
    int status_;
};

class CloudStatusEventSite : public EventSite {
public:
    virtual void connectivityChanged(ConnectivityChangeEvent&) {}
    virtual void immediateConnectivityChanged(ConnectivityChangeEvent&) {}
};

/// Whether the service can be reached. It is a part of this program, so it can always be reached, whatever
/// the machine's network does, until somebody runs `Service.Cable out`.
class OS::NetworkMonitor : public EventSource<CloudStatusEventSite> {
public:
    enum EStatus { connected = 1, disconnected = 2 };

    static NetworkMonitor* get();
    int getStatus() const { return status_; }
    void status(int status);

private:
    NetworkMonitor() = default;
    std::atomic<int> status_{connected};
};

class PingStatus {
public:
    static int getPingStatus() { return OS::NetworkMonitor::get()->getStatus(); }
};

}  // namespace Ks
