#pragma once

#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"
#include "UI/Commands/Projects/Upload/UploadEvents.h"

namespace Ku {

/// Invites a user without a team to create one, when he uploads parts from other programs to a project that
/// he administers.
class UploadTeamInvitation : public QTHubOnboardingWidget {
public:
    UploadTeamInvitation();

    /// Shows the invitation if it applies to this user, these files and this project.
    void offer(const UploadFiles& files, const Ks::HString& projectId);

private:
    void explain();
};

}  // namespace Ku
