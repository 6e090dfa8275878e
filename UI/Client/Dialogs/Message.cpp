/*
 * Shows a message as a passing notification or, if it has a text for going on, as a question whose
 * answer goes to a callback. A `ResponseReceiver` registers the callback under the key of the
 * message and must still exist when the queued question runs, or nothing is shown.
 */
#include "UI/Client/Dialogs/Message.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Sessions/Session.h"

namespace Ku {

namespace {

// The receiver is only compared, to tell whose entry this is.
struct Waiting {
    const ResponseReceiver* receiver;
    ResponseReceiver::Callback callback;
};

std::map<Ks::IString, Waiting>& waiting() {
    static auto& instance = *new std::map<Ks::IString, Waiting>;
    return instance;
}

/// The keys of the messages that disappear when the user leaves the active design.
class DesignMessages : SessionEventSite {
public:
    static DesignMessages* get() {
        static auto* const instance = new DesignMessages;
        return instance;
    }
    std::set<Ks::IString> keys;

private:
    DesignMessages() { SessionEventSource::get()->subscribe(this); }
    void sessionDeactivateForAsset(SessionEvent&) override {
        // The set is emptied before the loop, so keys that are added during the deletions aren't
        // lost.
        for (const Ks::IString& key : std::exchange(keys, {}))
            Ks::NotificationStore::get()->deleteNotification(key);
    }
};

void ask(Message message) {
    // The receiver may have been destroyed while the question was queued.
    if (!waiting().contains(message.key()))
        return;
    MessageBox box;
    box.title(message.title());
    box.text(message.text());
    box.icon(message.severity());
    const int goOn = box.addButton(message.goOn, true);
    box.addButton(MessageBox::cancel);
    message.accepted = box.show() == goOn;
    // Removed first, since the callback may destroy its receiver.
    if (const auto entry = waiting().extract(message.key()))
        entry.mapped().callback(message);
}

}  // namespace

ResponseReceiver::ResponseReceiver(const Message& message, Callback callback) : key_(message.key()) {
    // A newer receiver with the same key replaces the older one.
    waiting()[key_] = {this, std::move(callback)};
}

ResponseReceiver::~ResponseReceiver() {
    // The comparison keeps an older receiver from removing the entry of its successor.
    if (const auto entry = waiting().find(key_); entry != waiting().end() && entry->second.receiver == this)
        waiting().erase(entry);
}

MessageManager* MessageManager::get() {
    static MessageManager manager;
    return &manager;
}

void MessageManager::addMessage(const Message& message) {
    if (!message.goOn.empty()) {
        // The task runs later, so it holds its own copy of the message.
        Ks::Application::get()->tasks()->add([message] { ask(message); });
        return;
    }
    if (message.isAboutThisDesign)
        DesignMessages::get()->keys.insert(message.key());
    Ks::NotificationInfo notice;
    notice.id = message.key();
    notice.heading = message.title();
    notice.message = message.text();
    notice.presentation = Ks::NotificationInfo::unstickyToast;
    if (message.severity() == MessageBox::warningIcon)
        notice.type = Ks::NotificationInfo::warning;
    else if (message.severity() == MessageBox::errorIcon)
        notice.type = Ks::NotificationInfo::error;
    Ks::NotificationStore::get()->createNotification(std::move(notice));
}

}  // namespace Ku
