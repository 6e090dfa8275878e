#pragma once

#include "Platform/Base/Status.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// The status of a command whose dialog the user has cancelled. It is no error, but scripts must not take the
/// command for done.
inline Ks::Status cancelledByUser() {
    return Ks::StatusCode::makeWarning(localizedString("CancelledByUser", "Canceled by the user."),
                                       "CANCELLED");
}

}  // namespace Ku::Commands
