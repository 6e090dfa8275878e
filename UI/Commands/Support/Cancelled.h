#pragma once

#include "Platform/Base/Status.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// The status of a command that the user has given up in its dialog. That is no error, but scripts must not
/// take it for done.
inline Ks::Status cancelledByUser() {
    return Ks::StatusCode::makeWarning(localizedString("CancelledByUser", "Canceled by the user."),
                                       "CANCELLED");
}

}  // namespace Ku::Commands
