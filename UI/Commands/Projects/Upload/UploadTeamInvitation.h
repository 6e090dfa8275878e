#pragma once

#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"
#include "UI/Commands/Projects/Upload/UploadEvents.h"

namespace Ku {

/// Only teams can use components whose files come from other programs. A user without a team who uploads such
/// files is invited to create one.
class UploadTeamInvitation : public QTHubOnboardingWidget {
public:
    UploadTeamInvitation();

    /// Shows the invitation if these files need a team.
    void offer(const UploadFiles& files, const Ks::HString& projectId);

private:
    void explain();
};

}  // namespace Ku
