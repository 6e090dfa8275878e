#include "Platform/Data/Session/Notifications.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Session/BaseAuth.h"

#include <QtCore/QUuid>

namespace Ks {

/// The notices that the user could not read before the last exit: {"<id>": {"type", "heading", "message"}}.
static std::filesystem::path unreadFile() {
    IString user;
    BaseAuth::globalInstance()->getUserId(user);
    return PathInfo::userDataDirectory() / "UnreadNotices" / (ToHString(user) + ".json");
}

NotificationsEventSource* NotificationsEventSource::get() {
    static auto* instance = new NotificationsEventSource;
    return instance;
}

BrowserNotificationEventSource* BrowserNotificationEventSource::get() {
    static auto* instance = new BrowserNotificationEventSource;
    return instance;
}

NotificationStore* NotificationStore::get() {
    static auto* instance = new NotificationStore;
    return instance;
}

bool NotificationStore::createNotification(NotificationInfo info) {
    return add({std::move(info), nullptr});
}

bool NotificationStore::add(Entry entry) {
    if (entry.info.heading.empty() && entry.info.message.empty())
        return false;
    if (entry.info.id.empty())
        entry.info.id = QUuid::createUuid().toString(QUuid::WithoutBraces).toStdWString();
    if (!entry.info.time)
        entry.info.time = std::chrono::system_clock::now();
    NotificationEvent event(entry.info);
    bool replaced = false;
    {
        std::lock_guard lock(mutex_);
        replaced =
            std::erase_if(entries_, [&](const Entry& each) { return each.info.id == entry.info.id; }) > 0;
        entries_.push_back(std::move(entry));
    }
    if (replaced)
        NotificationsEventSource::get()->fireEditNotification(event);
    else
        NotificationsEventSource::get()->fireCreateNotification(event);
    return true;
}

bool NotificationStore::deleteNotification(const IString& id, bool closedByUser) {
    std::optional<NotificationEvent> event;
    {
        std::lock_guard lock(mutex_);
        std::erase_if(unread_, [&](const NotificationInfo& each) { return each.id == id; });
        const auto found = std::find_if(entries_.begin(), entries_.end(),
                                        [&](const Entry& each) { return each.info.id == id; });
        if (found == entries_.end())
            return false;
        event.emplace(found->info, closedByUser);
        entries_.erase(found);
    }
    NotificationsEventSource::get()->fireDeleteFlyoutNotification(*event);
    return true;
}

std::vector<NotificationInfo> NotificationStore::getNotifications() const {
    std::lock_guard lock(mutex_);
    const auto now = std::chrono::system_clock::now();
    std::vector<NotificationInfo> result;
    for (const Entry& each : entries_) {
        if (!each.info.expires || *each.info.expires > now)
            result.push_back(each.info);
    }
    return result;
}

void NotificationStore::clearNotifications() {
    for (const NotificationInfo& each : getNotifications())
        deleteNotification(each.id);
}

bool NotificationStore::activate(const IString& id, bool secondary) {
    Entry entry;
    std::function<bool(const IString&)> opener;
    {
        std::lock_guard lock(mutex_);
        const auto found = std::find_if(entries_.begin(), entries_.end(),
                                        [&](const Entry& each) { return each.info.id == id; });
        if (found == entries_.end())
            return false;
        entry = *found;
        opener = opener_;
    }
    if (entry.old) {
        ActivateNotificationEvent event(entry.old);
        NotificationsEventSource::get()->fireActivateNotification(event);
        return true;
    }
    if (!secondary && entry.info.linkAction) {
        entry.info.linkAction();
        return true;
    }
    const IString& url = secondary ? entry.info.secondaryLinkUrl : entry.info.linkUrl;
    return !url.empty() && opener && opener(url);
}

void NotificationStore::linkOpener(std::function<bool(const IString&)> opener) {
    std::lock_guard lock(mutex_);
    opener_ = std::move(opener);
}

void NotificationStore::keepIfUnread(const NotificationInfo& info) {
    std::lock_guard lock(mutex_);
    std::erase_if(unread_, [&](const NotificationInfo& each) { return each.id == info.id; });
    if (info.type != NotificationInfo::success)
        unread_.push_back(info);
}

void NotificationStore::exitBegins() {
    std::lock_guard lock(mutex_);
    unread_.clear();
}

void NotificationStore::storeUnread() {
    std::vector<NotificationInfo> unread;
    {
        std::lock_guard lock(mutex_);
        unread.swap(unread_);
    }
    const JSONNode notices;
    for (const NotificationInfo& each : unread) {
        const JSONRef notice = notices[ToHString(each.id)];
        notice["type"] = each.type;
        notice["heading"] = each.heading;
        notice["message"] = each.message;
    }
    if (notices.size() == 0)
        return;
    const Status stored = FileUtil::writeFile(unreadFile(), notices.stringify(true));
    if (stored.isError())
        appLog(LogType::error, stored.toString());
}

void NotificationStore::showStored() {
    const JSONNode notices = readJSONFile(unreadFile());
    std::error_code ignored;
    std::filesystem::remove(unreadFile(), ignored);
    for (const JSONRef& each : notices.children()) {
        NotificationInfo notice{.type = each["type"].asInt(), .presentation = NotificationInfo::stickyToast};
        notice.id = ToIString(each.name());
        notice.heading = each["heading"].asIString();
        notice.message = each["message"].asIString();
        Application::get()->tasks()->add([this, notice] { createNotification(notice); });
    }
}

OldNotificationCenter* OldNotificationCenter::get() {
    static auto* instance = new OldNotificationCenter;
    return instance;
}

void OldNotificationCenter::sendNotification(const IString& title, const IString& subTitle,
                                             const IString& text, const IString& userData,
                                             const IString& clientId, const OldNotificationType& type,
                                             NotificationInfo::Presentation presentation) {
    NotificationInfo info;
    info.type = type.kind() == OldNotificationType::failed                       ? NotificationInfo::error
                : type.kind() == OldNotificationType::finishedWithWarningOrError ? NotificationInfo::warning
                                                                                 : NotificationInfo::primary;
    info.presentation = presentation;
    info.heading = title;
    info.message = subTitle.empty() ? text : subTitle;
    info.linkText = subTitle.empty() ? IString() : text;
    auto old = std::make_shared<Notification>(type, title, subTitle, text,
                                              NotificationContextInfo{clientId, userData});
    NotificationStore::get()->add({std::move(info), std::move(old)});
}

void OldNotificationCenter::notifications(std::vector<Notification*>& found) const {
    auto* store = NotificationStore::get();
    std::lock_guard lock(store->mutex_);
    for (const auto& each : store->entries_) {
        if (each.old)
            found.push_back(each.old.get());
    }
}

void OldNotificationCenter::notificationsByClientID(const IString& clientId,
                                                    std::vector<Notification*>& found) const {
    std::vector<Notification*> all;
    notifications(all);
    std::copy_if(all.begin(), all.end(), std::back_inserter(found),
                 [&](Notification* each) { return each->contextInfo().clientID() == clientId; });
}

bool OldNotificationCenter::exists(const Notification* notification) const {
    std::vector<Notification*> all;
    notifications(all);
    return notification && std::find(all.begin(), all.end(), notification) != all.end();
}

void OldNotificationCenter::remove(const Notification* notification) {
    auto* store = NotificationStore::get();
    IString id;
    {
        std::lock_guard lock(store->mutex_);
        for (const auto& each : store->entries_) {
            if (each.old && each.old.get() == notification)
                id = each.info.id;
        }
    }
    if (!id.empty())
        store->deleteNotification(id);
}

bool OldNotificationCenter::isEmpty() const {
    std::vector<Notification*> all;
    notifications(all);
    return all.empty();
}

void OldNotificationCenter::removeAll() {
    std::vector<Notification*> all;
    notifications(all);
    for (const Notification* each : all)
        remove(each);
}

}  // namespace Ks
