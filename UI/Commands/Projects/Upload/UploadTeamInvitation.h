#pragma once

#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"
#include "UI/Commands/Projects/Upload/UploadEvents.h"

namespace Ku {

/// Only teams can use parts of other programs as references. A user without a team who uploads such parts is
/// invited to create one.
class UploadTeamInvitation : public QTHubOnboardingWidget {
public:
    UploadTeamInvitation();

    /// Shows the invitation if these files need a team.
    void offer(const UploadFiles& files, const Ks::HString& projectId);

private:
    void explain();
};

}  // namespace Ku
