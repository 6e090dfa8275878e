#pragma once

#include "Platform/Base/Text.h"

#include <vector>

/// What the home tab's pages draw their menus, tables and texts from. Each document is JSON text, made anew
/// from the flags, options and language of the moment.
namespace Ku::Commands::HomeTabSchemas {

/// By section of the page and kind of item: groups of entries, each with the conditions under which the page
/// hides or disables it.
Ks::HString getContextMenuSchema();
Ks::HString getToolbarButtonsSchema();
/// The menus and toolbars of the content panel, where it has a browser of its own: plain lists.
Ks::HString getRightPanelContextMenus();
Ks::HString getToolbarButtons();
/// The types of files that take no new version by upload.
const std::vector<Ks::HString>& getUploadExcludedFileTypes();
bool isUploadExcludedFileType(std::string_view type);

/// `withCaption`: the table says which column stands under the name on a card.
Ks::HString getFilesFolderOfflineSchema(bool withCaption);
Ks::HString getFilesSampleFolderOfflineSchema();
Ks::HString getSamplesProjectSchema();
Ks::HString getRecentsTableSchema(bool online);
Ks::HString getRecentFilterSchema();

Ks::HString getSidePanelPivots();
Ks::HString getSidePanelLinks();
Ks::HString getSidePanelContextMenuOptions();
Ks::HString getNewDocumentTypes();
/// The ids of the current hub; "{}" without one.
Ks::HString getHubPIMProperties();

Ks::HString getHomeTabLocalizedStrings();
Ks::HString getContentPanelLocalizedStrings();
Ks::HString getMilestoneLocalizedStrings();
Ks::HString getMultiSeatDialogLocalizedStrings();
/// What a migration status means, for the log.
Ks::HString getMigrationStatusMessage(std::string_view code);

}  // namespace Ku::Commands::HomeTabSchemas
