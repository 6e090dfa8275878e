#pragma once

namespace Ku::Commands {

/// Queues a task that opens the palette Quick Setup, unless the user has turned it off. In each run of the
/// program it is opened only once, and again after another user has signed in.
void queueWelcomeTutorials();

}  // namespace Ku::Commands
