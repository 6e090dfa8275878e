#pragma once

#include "Platform/Base/Status.h"

namespace Ks::Presence {

/// Tells the service that the user has left all designs. No use is reported before the next sign-in.
void leave();
/// Asks the service again what the user may do with the open designs. If the service is slow, returns at
/// once, and updates the designs when it has answered.
void refreshPermissions();
/// Waits until the open designs know of newer versions, which a slow service reports only later. Returns an
/// error if it doesn't answer, or if the user cancels.
Status awaitNews();

}  // namespace Ks::Presence
