#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <chrono>
#include <functional>
#include <optional>

namespace Ks {

/// A notice for the user. All notification centres show and change the same list.
struct NotificationInfo {
    enum Type { primary = 0, warning = 1, error = 2, success = 3 };
    enum Presentation { flyout = 0, stickyToast = 1, unstickyToast = 2 };
    using Time = std::chrono::system_clock::time_point;

    int type = primary;
    int presentation = flyout;
    /// A notice replaces the one with the same id. If the id is empty, the notice gets a new id.
    IString id;
    /// Heading and message are rich text. Names and texts of other people have to be escaped with
    /// Strings::sanitizeName.
    IString heading;
    IString message;
    IString category;
    IString linkText;
    /// A web address, or "executeCommand/" and the id of a command.
    IString linkUrl;
    IString secondaryLinkText;
    IString secondaryLinkUrl;
    IString hubId;
    /// Called when the link is clicked, instead of opening the address.
    std::function<void()> linkAction;
    /// Whether the user can close it.
    bool closable = true;
    std::optional<Time> time;
    std::optional<Time> expires;
};

/// The kind of a `Notification`.
class OldNotificationType {
public:
    enum Kind {
        unknown = 0,
        started = 1,
        progressing = 2,
        finished = 3,
        finishedWithWarningOrError = 4,
        failed = 5
    };
    static OldNotificationType makeByType(int kind) { return OldNotificationType(kind); }
    int kind() const { return kind_; }

private:
    explicit OldNotificationType(int kind) : kind_(kind) {}
    int kind_;
};

/// Data that a `Notification` carries for its sender.
struct NotificationContextInfo {
    const IString& clientID() const { return clientId; }
    const IString& userData() const { return data; }
    IString clientId;
    IString data;
};

/// A notice whose sender gets an event when the user clicks it. `OldNotificationCenter` adds it to the list.
class Notification {
public:
    Notification(OldNotificationType type, IString title, IString subTitle, IString text,
                 NotificationContextInfo context)
        : type_(type),
          title_(std::move(title)),
          subTitle_(std::move(subTitle)),
          text_(std::move(text)),
          context_(std::move(context)) {}
    const OldNotificationType& type() const { return type_; }
    const IString& title() const { return title_; }
    const IString& subTitle() const { return subTitle_; }
    const IString& informativeText() const { return text_; }
    const NotificationContextInfo& contextInfo() const { return context_; }

private:
    OldNotificationType type_;
    IString title_;
    IString subTitle_;
    IString text_;
    NotificationContextInfo context_;
};

class ActivateNotificationEvent : public Event {
public:
    explicit ActivateNotificationEvent(std::shared_ptr<Notification> notification)
        : notification_(std::move(notification)) {}
    Notification* notification() const { return notification_.get(); }
    bool handled() const { return handled_; }
    void handled(bool value) { handled_ = value; }

private:
    std::shared_ptr<Notification> notification_;
    bool handled_ = false;
};

/// A notice was added, changed or removed.
class NotificationEvent : public Event {
public:
    explicit NotificationEvent(NotificationInfo info, bool closedByUser = false)
        : info(std::move(info)), closedByUser(closedByUser) {}
    NotificationInfo info;
    /// Whether the user has removed it. Otherwise the program did.
    bool closedByUser;
};

class NotificationsEventSite : public EventSite {
public:
    virtual void onCreateNotification(NotificationEvent&) {}
    virtual void onEditNotification(NotificationEvent&) {}
    virtual void onDeleteFlyoutNotification(NotificationEvent&) {}
    virtual void onActivateNotification(ActivateNotificationEvent&) {}
};

class NotificationsEventSource : public EventSource<NotificationsEventSite> {
public:
    static NotificationsEventSource* get();
    using Site = NotificationsEventSite;
    void fireCreateNotification(NotificationEvent& event) { fire(&Site::onCreateNotification, event); }
    void fireEditNotification(NotificationEvent& event) { fire(&Site::onEditNotification, event); }
    void fireDeleteFlyoutNotification(NotificationEvent& event) {
        fire(&Site::onDeleteFlyoutNotification, event);
    }
    void fireActivateNotification(ActivateNotificationEvent& event) {
        fire(&Site::onActivateNotification, event);
    }
};

/// The list of all notices. Can be used on any thread. Views listen to the event source above.
class NotificationStore {
public:
    static NotificationStore* get();

    /// Adds a notice, or replaces the one with its id. Returns false for a notice without text.
    bool createNotification(NotificationInfo info);
    bool deleteNotification(const IString& id, bool closedByUser = false);
    std::vector<NotificationInfo> getNotifications() const;
    void clearNotifications();
    /// Does what a click on the notice's link does. Returns false when that wasn't possible.
    bool activate(const IString& id, bool secondary = false);
    /// Sets the function that opens the web addresses and runs the commands of links.
    void linkOpener(std::function<bool(const IString&)> opener);

    /// Has to be called for a notice about the user's work that would otherwise be lost if the program closes
    /// before he can read it. It needs an id, and its links are not kept.
    void keepIfUnread(const NotificationInfo& info);
    /// The program begins to close. If the user cancels that, he can read all notices after all.
    void exitBegins();
    /// Stores what `keepIfUnread` got since then, except what was deleted.
    void storeUnread();
    /// Shows the notices that the last exit has stored for the user, and forgets them.
    void showStored();

private:
    friend class OldNotificationCenter;
    NotificationStore() = default;
    struct Entry {
        NotificationInfo info;
        std::shared_ptr<Notification> old;
    };
    bool add(Entry entry);
    mutable std::mutex mutex_;
    std::vector<Entry> entries_;
    std::vector<NotificationInfo> unread_;
    std::function<bool(const IString&)> opener_;
};

/// Another name of `NotificationStore`, which parts of the add-in use.
using NotificationCenterServerController = NotificationStore;

/// Notices that have a client id, by which their senders find them and hear of clicks.
class OldNotificationCenter {
public:
    static OldNotificationCenter* get();

    void sendNotification(const IString& title, const IString& subTitle, const IString& text,
                          const IString& userData, const IString& clientId, const OldNotificationType& type,
                          NotificationInfo::Presentation presentation = NotificationInfo::unstickyToast);
    bool exists(const Notification* notification) const;
    void notificationsByClientID(const IString& clientId, std::vector<Notification*>& found) const;
    void notifications(std::vector<Notification*>& found) const;
    void remove(const Notification* notification);
    bool isEmpty() const;
    void removeAll();
};

/// The state of a file's conversion, as JSON for pages: {"status", "lineageUrn", …}. `Conversion.cpp` makes
/// it.
class BrowserNotificationEvent : public Event {
public:
    explicit BrowserNotificationEvent(IString jsonArgs, int timing = plain)
        : Event(timing), jsonArgs_(std::move(jsonArgs)) {}
    const IString& jsonArgs() const { return jsonArgs_; }

private:
    IString jsonArgs_;
};

class BrowserNotificationEventSite : public EventSite {
public:
    virtual void browserNotificationReceived(BrowserNotificationEvent&) {}
};

class BrowserNotificationEventSource : public EventSource<BrowserNotificationEventSite> {
public:
    static BrowserNotificationEventSource* get();
    void fireBrowserNotificationReceived(BrowserNotificationEvent& event) {
        fire(&BrowserNotificationEventSite::browserNotificationReceived, event);
    }
};

}  // namespace Ks
