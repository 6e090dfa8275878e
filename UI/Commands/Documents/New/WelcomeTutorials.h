#pragma once

namespace Ku::Commands {

/// Queues a task that opens the panel Quick Setup if the user had left it open. The panel isn't opened a
/// second time until another user has signed in.
void queueWelcomeTutorials();

}  // namespace Ku::Commands
