#pragma once

#include "Platform/Base/Text.h"

/// What other features ask of the data panel. Without a page that is loaded, events are dropped.
namespace Ku::Commands::DataPanel {

/// Shows, in the window and in the page, that the application is busy.
void showWaitCursor(bool show, const Ks::IString& text = {});
void showSpinnerOnFileOrFolder(bool show, const Ks::IString& itemId);
void sendJavascriptEventEncoded(const Ks::IString& name, const Ks::IString& json);
/// Gives the keyboard to the field that filters the projects.
void activateProjectFilter();
/// Ends working offline, as soon as the application has time for it.
void startSwitchToOnlineIfAvailable();
/// The folder that the page shows; empty for none.
Ks::HString getCurrentFolderUrn();

}  // namespace Ku::Commands::DataPanel
