/*
 * Keeps a record for a session: a status that can be read back, and the ids of its notices, so
 * that clearing deletes those too. The public functions reach it through one lookup, which first
 * drops the records of closed sessions. Their notices therefore stay until the next lookup.
 */
#include "UI/Client/Dialogs/AlertMessage.h"

#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku {

namespace {

bool areKept = false;

struct SessionAlerts {
    Ks::PassiveRef<AssetSession> session;
    bool enabled = true;
    Ks::Status alerts;
    std::vector<Ks::IString> notices;

    void clear() {
        alerts = {};
        // The list is emptied before the first deletion, so changes to `notices` meanwhile can't
        // disturb the loop.
        for (const Ks::IString& id : std::exchange(notices, {}))
            Ks::NotificationStore::get()->deleteNotification(id);
    }
};

SessionAlerts& alertsOf(AssetSession* session) {
    static auto* all = new std::map<AssetSession*, SessionAlerts>;
    for (auto each = all->begin(); each != all->end();) {
        // The null key's reference is empty from the start, so without the first test its record
        // would be dropped too.
        const bool closed = each->first && !each->second.session;
        if (closed)
            each->second.clear();
        each = closed ? all->erase(each) : std::next(each);
    }
    // Follows the sweep, since a new session at a closed one's address would otherwise inherit its
    // alerts.
    const auto [entry, isNew] = all->try_emplace(session);
    if (isNew)
        entry->second.session = session;
    return entry->second;
}

int noticeType(const Ks::StatusCode& code) {
    switch (code.statusCodeType()) {
        case Ks::StatusCode::StatusCodeType::error:
            return Ks::NotificationInfo::error;
        case Ks::StatusCode::StatusCodeType::warning:
            return Ks::NotificationInfo::warning;
        default:
            return Ks::NotificationInfo::primary;
    }
}

}  // namespace

void AlertMessage::pushAlert(AssetSession* session, const Ks::Status& status) {
    static int lastNumber = 0;
    auto& known = alertsOf(session);
    if (!known.enabled)
        return;
    for (const Ks::StatusCode& code : status.codes()) {
        Ks::NotificationInfo notice;
        // Sessions share the counter: after alert-1 and alert-2 for one, another starts at
        // alert-3.
        notice.id = L"alert-" + std::to_wstring(++lastNumber);
        notice.type = noticeType(code);
        notice.heading = Ks::Strings::sanitizeName(code.message());
        notice.message = Ks::Strings::sanitizeName(code.longMessage());
        known.alerts.add(code);
        known.notices.push_back(notice.id);
        Ks::NotificationStore::get()->createNotification(notice);
    }
}

void AlertMessage::clearAllAlerts(AssetSession* session) {
    if (!areKept)
        alertsOf(session).clear();
}

void AlertMessage::keepAlerts(bool value) {
    areKept = value;
}

void AlertMessage::enabled(AssetSession* session, bool value) {
    // Alerts pushed while this is off are dropped, not queued.
    alertsOf(session).enabled = value;
}

Ks::Status AlertMessage::alertsToStatus(AssetSession* session) {
    return alertsOf(session).alerts;
}

}  // namespace Ku
