#pragma once

#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"

#include <QtCore/QTimer>

namespace Ku {

/// Reminds the owner of a personal hub that the hub will be discontinued. After a sign-in there are up to
/// three notices, a minute apart, unless the user has already dismissed the notice in this week. Removes the
/// notice while there is nothing to move, as after he has moved all his projects.
class PersonalHubRetirementNotifController : Ks::NimboEventSite,
                                             Ks::NotificationsEventSite,
                                             Ks::LocalServiceEventSite {
public:
    static PersonalHubRetirementNotifController* get();
    void checkAndNotify();

private:
    PersonalHubRetirementNotifController();
    void onLoggedInEvent(Ks::LoggedInEvent& event) override;
    void onDeleteFlyoutNotification(Ks::NotificationEvent& event) override;
    void serviceChanged(Ks::LocalServiceEvent& event) override;
    void startChecks();

    QTimer checkTimer_;
    int remainingNotices_ = 0;
};

}  // namespace Ku
