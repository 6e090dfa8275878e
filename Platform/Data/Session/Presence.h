#pragma once

namespace Ks::Presence {

/// Tells the service that the user has no design open or reserved, until he signs in again.
void leave();
/// Asks the service again what the user may do with the open designs. Doesn't wait for a slow service.
void refreshPermissions();

}  // namespace Ks::Presence
