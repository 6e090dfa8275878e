#pragma once

namespace Ks::Presence {

/// Gives up all designs that the user has open or reserved, until the next sign-in.
void leave();

}  // namespace Ks::Presence
