#pragma once

#include "Platform/Base/Status.h"

namespace Ku {

class AssetSession;

/// Messages about a design. Each is shown as a notice, and kept until `clearAllAlerts` is called or the
/// design is closed, even if its notice disappears before. A null session means the application itself.
class AlertMessage {
public:
    static void pushAlert(AssetSession* session, const Ks::Status& status);
    static void clearAllAlerts(AssetSession* session);
    /// For validations, which compare the alerts of a command after its end: while alerts are kept,
    /// `clearAllAlerts` does nothing.
    static void keepAlerts(bool value);
    /// Switches new alerts for a session on or off. They are on until another module switches them off.
    static void enabled(AssetSession* session, bool value);
    static Ks::Status alertsToStatus(AssetSession* session);
};

}  // namespace Ku
