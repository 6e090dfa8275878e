#pragma once

namespace Ku::Commands::Guide {

/// A session has begun: from now on commands are counted, and the guide's panel can be filled.
void sessionStarted();

}  // namespace Ku::Commands::Guide
