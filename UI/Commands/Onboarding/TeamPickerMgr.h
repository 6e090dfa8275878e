#pragma once

#include "Platform/Base/Text.h"

namespace Ku {

/// Lets the user choose a team: at the first sign-in, after an invitation, and in place of a personal hub that ends.
class TeamPickerMgr {
public:
    static TeamPickerMgr* get() {
        static TeamPickerMgr instance;
        return &instance;
    }

    // TODO(onboarding): the page. Until there is one nothing is chosen, and the caller makes a team by itself.
    /// Fills the address of the chosen team. False: the picker was not shown.
    bool showTeamPicker(Ks::HString& teamUrl) { return false; }
    bool showPersonalHubRetirement(Ks::HString& teamUrl) { return false; }

private:
    TeamPickerMgr() = default;
};

}  // namespace Ku
