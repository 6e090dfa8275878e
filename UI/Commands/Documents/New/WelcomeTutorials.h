#pragma once

namespace Ku::Commands {

/// Plans to open the panel with first steps, once for each user who wants to see it.
void queueWelcomeTutorials();

}  // namespace Ku::Commands
