#include "UI/Client/Dialogs/Message.h"

#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/MessageBox.h"

namespace Ku {

MessageManager* MessageManager::get() {
    static MessageManager manager;
    return &manager;
}

void MessageManager::addMessage(const Message& message) {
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
