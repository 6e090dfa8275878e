#pragma once

namespace Ku::Commands {

// Preferences lie on this machine: with their file written, nothing is left to be uploaded, and nobody has to wait.
// False would mean that the user stays.
bool showOptionsUploadShutdownDialog();
bool showOptionsUploadSignoutDialog();

}  // namespace Ku::Commands
