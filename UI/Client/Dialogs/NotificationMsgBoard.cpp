#include "UI/Client/Dialogs/NotificationMsgBoard.h"

#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Support/ClientText.h"

namespace Ku {

NotificationMsgBoard* NotificationMsgBoard::get() {
    static auto* instance = new NotificationMsgBoard;
    return instance;
}

void NotificationMsgBoard::displayNotification(const Ks::IString& image, const Ks::IString& title,
                                               const Ks::IString& subTitle, const Ks::IString& description,
                                               const Ks::IString& id) {
    using Notice = Ks::NotificationInfo;
    Notice notice;
    notice.type = image == L"warning" ? Notice::warning
                  : image == L"error" ? Notice::error
                  : image == L"good"  ? Notice::success
                                      : Notice::primary;
    notice.presentation = Notice::unstickyToast;
    notice.id = id;
    notice.heading = title;
    notice.message = subTitle + (subTitle.empty() || description.empty() ? L"" : L"<br>") + description;
    if (!id.empty()) {
        notice.linkText = clientString("NoticeDetails", "Details");
        notice.linkAction = [this, id] {
            NotificationMsgBoardEvent event(id);
            fire(&NotificationMsgBoardEventSite::onNotificationMsgBoardAction, event);
        };
    }
    Ks::NotificationStore::get()->createNotification(std::move(notice));
}

}  // namespace Ku
