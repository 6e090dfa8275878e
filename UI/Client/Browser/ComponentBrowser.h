#pragma once

#include "Platform/Data/Documents/Selection.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku {

class AssetSession;

namespace BrowserManager {

/// The context menu of the browser passes this argument to commands, since some of them are only for this
/// menu or only for that of the canvas.
inline constexpr char DISABLE_FINDINBROWSER_FLAG[] = "DisableFindInBrowser";
inline bool isInBrowser(const CommandContext& menu) {
    return menu.hasArgument(DISABLE_FINDINBROWSER_FLAG);
}

/// Opens the browser's branches down to an object, and scrolls to it.
void createAndDisplay(const AssetSession* session, const Ks::ObjectPath& path);
/// Lets the user enter a name for the selected object, or says why it can't be renamed.
void renameSelected();

}  // namespace BrowserManager
}  // namespace Ku
