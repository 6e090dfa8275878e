#pragma once

#include "Platform/Base/Status.h"

#include <vector>

namespace Ku {

class AssetSession;

/// What the user should know about a design, until it is cleared or the design is closed. Alerts stand among
/// the application's notices. A null session stands for the application itself.
class AlertMessage {
public:
    static void pushAlert(AssetSession* session, const Ks::Status& status, int sensitivity = 0);
    static void clearAllAlerts(AssetSession* session);
    /// While alerts are kept, clearing them does nothing.
    static void keepAlerts(bool value);
    /// A session that is not enabled takes no new alerts.
    static void enabled(AssetSession* session, bool value);

    static int numberOfAlerts(AssetSession* session) { return int(getMessageList(session).size()); }
    static std::vector<AlertMessage> getMessageList(AssetSession* session);
    static Ks::Status alertsToStatus(AssetSession* session);

    const Ks::StatusCode& statusCode() const { return code_; }

private:
    explicit AlertMessage(Ks::StatusCode code) : code_(std::move(code)) {}
    Ks::StatusCode code_;
};

}  // namespace Ku
