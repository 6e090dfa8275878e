#pragma once

namespace Ks::Presence {

/// Gives up all designs that the user has open or reserved, until the next sign-in.
void leave();
/// Asks the service again what the user may do with the open designs. Doesn't wait for a slow service.
void refreshPermissions();

}  // namespace Ks::Presence
