#include "Platform/Base/Analytics.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Session/CloudNotifications.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"

namespace Ku {

using Ks::PIM::PIMNotificationMgr;

namespace {

constexpr const wchar_t* messageKey = L"CloudNotificationMessage";

}  // namespace

/// Shows error messages of the cloud services, and tells the analytics how long the user has left them open.
class CloudNotificationController : public Ks::PIM::PIMModalNotificationEventSite,
                                    public Ks::NotificationsEventSite {
public:
    CloudNotificationController() {
        Ks::PIM::PIMModalNotificationEventSource::get()->subscribe(this);
        Ks::NotificationsEventSource::get()->subscribe(this);
    }
    ~CloudNotificationController() override {
        Ks::PIM::PIMModalNotificationEventSource::get()->unsubscribe(this);
        Ks::NotificationsEventSource::get()->unsubscribe(this);
    }

    void modalNotification(Ks::PIM::PIMModalNotificationEvent& event) override {
        MessageManager::get()->addMessage(Message::make(Ks::Strings::sanitizeName(event.getMessage()),
                                                        messageKey, MessageBox::errorIcon,
                                                        Ks::Strings::sanitizeName(event.getTitle())));
        PIMNotificationMgr::get()->logAndTrackPIMErrorNotification(
            false, L"A PIM error notification is being displayed using MessageManager.",
            L"Modal Notification Displayed", event.getWorkflow());
    }

    void onCreateNotification(Ks::NotificationEvent& event) override { note(event); }
    void onEditNotification(Ks::NotificationEvent& event) override { note(event); }

    void onDeleteFlyoutNotification(Ks::NotificationEvent& event) override {
        if (event.info.id != messageKey)
            return;
        const auto duration =
            Ks::Analytics::WFTimer::getMilliseconds(shownTime_, Ks::Analytics::WFTimer::getCurTime());
        PIMNotificationMgr::get()->logAndTrackPIMErrorNotification(
            false,
            L"A PIM Modal Error Notification is Closed. Modal Notification Duration (ms):" +
                std::to_wstring(duration),
            L"modalDuration", L"");
    }

private:
    void note(const Ks::NotificationEvent& event) {
        if (event.info.id == messageKey)
            shownTime_ = Ks::Analytics::WFTimer::getCurTime();
    }
    Ks::HString shownTime_;
};

static const Ks::Initializer makeController("Ku::CloudNotificationController",
                                            [] { static CloudNotificationController controller; });

}  // namespace Ku
