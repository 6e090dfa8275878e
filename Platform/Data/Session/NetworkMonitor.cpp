#include "Platform/Data/Session/NetworkMonitor.h"

namespace Ks {

OS::NetworkMonitor* OS::NetworkMonitor::get() {
    static auto* instance = new NetworkMonitor;
    return instance;
}

void OS::NetworkMonitor::status(int status) {
    if (status_.exchange(status) == status)
        return;
    ConnectivityChangeEvent event(status);
    fire(&CloudStatusEventSite::immediateConnectivityChanged, event);
    fire(&CloudStatusEventSite::connectivityChanged, event);
}

}  // namespace Ks
