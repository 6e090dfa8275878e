#pragma once

#include "Platform/Base/Text.h"

/// Functions with which text commands reload and replace the data panel's page.
namespace Ku::Commands::Scripting {

/// Reloads the page of an open panel and waits for it, so that the next line of a script uses the new page.
void reloadPanel();
/// The address of the panel's page.
Ks::IString pageUrl();
/// Replaces the panel's page by another address or file, and reloads the panel. An empty text restores the
/// installed page, which production installations always load.
void overridePage(const Ks::IString& page);

}  // namespace Ku::Commands::Scripting
