#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ku {

class NotificationMsgBoardEvent : public Ks::Event {
public:
    explicit NotificationMsgBoardEvent(Ks::IString id) : notificationID(std::move(id)) {}
    Ks::IString notificationID;
};

class NotificationMsgBoardEventSite : public Ks::EventSite {
public:
    /// The user has clicked the link of a notice.
    virtual void onNotificationMsgBoardAction(NotificationMsgBoardEvent&) = 0;
};

/// Shows short notices. Senders recognise clicks on their notices by the id.
class NotificationMsgBoard : public Ks::EventSource<NotificationMsgBoardEventSite> {
public:
    static NotificationMsgBoard* get();

    /// `image` is "warning", "error" or "good"; others show the information icon. The texts are rich text.
    /// With an id, the notice has a link, and the sites hear of clicks on it.
    void displayNotification(const Ks::IString& image, const Ks::IString& title, const Ks::IString& subTitle,
                             const Ks::IString& description, const Ks::IString& id = {});
};

}  // namespace Ku
