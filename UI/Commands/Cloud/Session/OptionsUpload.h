#pragma once

namespace Ku::Commands {

// Bring changed preferences to the service before the user goes. False: he would rather stay than leave them
// on their way.
bool showOptionsUploadShutdownDialog();
bool showOptionsUploadSignoutDialog();

}  // namespace Ku::Commands
