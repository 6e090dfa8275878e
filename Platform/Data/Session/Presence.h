#pragma once

namespace Ks::Presence {

/// Tells the service that the user has left all designs. No use is reported before the next sign-in.
void leave();
/// Asks the service again what the user may do with the open designs. Doesn't wait for a slow service.
void refreshPermissions();

}  // namespace Ks::Presence
