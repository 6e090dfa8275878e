#pragma once

#include "Platform/Base/Status.h"

namespace Ku {

class AssetSession;

/// What the user should know about a design, until it is cleared or the design is closed. Alerts stand among
/// the application's notices. A null session stands for the application itself.
class AlertMessage {
public:
    static void pushAlert(AssetSession* session, const Ks::Status& status);
    static void clearAllAlerts(AssetSession* session);
    /// While alerts are kept, clearing them does nothing.
    static void keepAlerts(bool value);
    /// A session that is not enabled takes no new alerts.
    static void enabled(AssetSession* session, bool value);
    static Ks::Status alertsToStatus(AssetSession* session);
};

}  // namespace Ku
