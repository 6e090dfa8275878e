#pragma once

#include "Platform/Base/Text.h"

namespace Ku {

/// Lets the user choose a team: at the first sign-in, and in place of a personal hub that ends.
class TeamPickerMgr {
public:
    static TeamPickerMgr* get();

    /// Asks a user who has no team. The address stays empty when he doesn't want one.
    bool getNewTeamUrl(Ks::HString& url);
    /// Asks a user whose personal hub ends. False: there is nothing to ask about, or no team was chosen.
    bool getNewTeamUrlForRetirement(Ks::HString& url);

private:
    TeamPickerMgr() = default;
    static Ks::HString ask();
};

}  // namespace Ku
