#pragma once

#include "Platform/Base/Status.h"

namespace Ku {

class SingleTabBrowser;

/// The browsers of the panels that tests drive; null while a panel has none. Asking for one of the two panels
/// of the home tab activates it.
namespace KTestWebPanels {
SingleTabBrowser* dataPanel();
SingleTabBrowser* extensionManager();
SingleTabBrowser* contentPanel();
SingleTabBrowser* sidePanel();
SingleTabBrowser* personalizationScreen();
SingleTabBrowser* homeTab();

/// The page that lies in this folder below Pages/, or that has this script object. One on screen comes first.
SingleTabBrowser* find(const Ks::IString& name);

/// Returns whether there is a browser, and adds the error when there is none.
bool require(const SingleTabBrowser* browser, Ks::Status& status);
}  // namespace KTestWebPanels

}  // namespace Ku
