#pragma once

namespace Ku::Commands::Guide {

/// The session manager calls this when a session begins. From then on commands are counted and the guide's
/// panel can show its page.
void sessionStarted();

}  // namespace Ku::Commands::Guide
