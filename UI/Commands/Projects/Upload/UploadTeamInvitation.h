#pragma once

#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"
#include "UI/Commands/Projects/Upload/UploadEvents.h"

namespace Ku {

/// Only teams can refer to another program's parts, so a user who uploads some without a team is invited to
/// one.
class UploadTeamInvitation : public QTHubOnboardingWidget {
public:
    UploadTeamInvitation();

    /// Appears when it concerns these files.
    void offer(const UploadFiles& files, const Ks::HString& projectId);

private:
    void explain();
};

}  // namespace Ku
