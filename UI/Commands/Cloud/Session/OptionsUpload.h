#pragma once

namespace Ku::Commands {

// Upload changed preferences before the program ends or the user signs out. Return false if the user wants to
// stay because the upload takes too long.
bool showOptionsUploadShutdownDialog();
bool showOptionsUploadSignoutDialog();

}  // namespace Ku::Commands
