#pragma once

#include "Platform/Base/Status.h"

namespace Ku {

class SingleTabBrowser;

/// Returns the browsers of the panels that tests control; null while a panel has no browser. Depending on a
/// flag, the home tab is a single page (`homeTab`) or has two panels (`contentPanel` and `sidePanel`).
/// `contentPanel` and `sidePanel` also activate their panel.
namespace KTestWebPanels {
SingleTabBrowser* dataPanel();
SingleTabBrowser* extensionManager();
SingleTabBrowser* contentPanel();
SingleTabBrowser* sidePanel();
SingleTabBrowser* personalizationScreen();
SingleTabBrowser* homeTab();

/// Returns the browser whose page is in this folder of Pages/, or has this script object. Visible pages are
/// preferred.
SingleTabBrowser* find(const Ks::IString& name);

/// Returns false and adds an error if there is no browser.
bool require(const SingleTabBrowser* browser, Ks::Status& status);
}  // namespace KTestWebPanels

}  // namespace Ku
