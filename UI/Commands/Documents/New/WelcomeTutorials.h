#pragma once

namespace Ku::Commands {

/// Queues a task that opens the panel with first steps, once for each user who hasn't turned it off.
void queueWelcomeTutorials();

}  // namespace Ku::Commands
