#pragma once

#include "Platform/Data/Documents/Selection.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ku {

class AssetSession;

namespace BrowserManager {

/// The argument by which the browser's own context menu tells commands where it was opened.
inline constexpr char DISABLE_FINDINBROWSER_FLAG[] = "DisableFindInBrowser";
inline bool isInBrowser(const CommandContext& menu) {
    return menu.hasArgument(DISABLE_FINDINBROWSER_FLAG);
}

/// Opens the branches that lead to an object in the browser of a design, and scrolls to it.
void createAndDisplay(const AssetSession* session, const Ks::ObjectPath& path);
/// Has the user type a name for what is selected, or says why it can't have another.
void renameSelected();

}  // namespace BrowserManager
}  // namespace Ku
