#pragma once

#include "Platform/Base/Text.h"

#include <vector>

/// The menus, tables and texts of the home tab's pages. Most functions create JSON text from the current
/// flags, options and language.
namespace Ku::Commands::HomeTabSchemas {

/// The menus by section of the page and kind of item. They consist of groups of entries, with the conditions
/// under which the page hides or disables an entry.
Ks::HString getContextMenuSchema();
Ks::HString getToolbarButtonsSchema();
/// The menus and toolbars of a content panel in its own browser, as plain lists.
Ks::HString getRightPanelContextMenus();
Ks::HString getToolbarButtons();
/// The types of files that can't get a new version by an upload.
const std::vector<Ks::HString>& getUploadExcludedFileTypes();
bool isUploadExcludedFileType(std::string_view type);

/// `withCaption` marks the column that is shown below the name on a card.
Ks::HString getFilesFolderOfflineSchema(bool withCaption);
Ks::HString getFilesSampleFolderOfflineSchema();
Ks::HString getSamplesProjectSchema();
Ks::HString getRecentsTableSchema(bool online);
Ks::HString getRecentFilterSchema();

Ks::HString getSidePanelPivots();
Ks::HString getSidePanelLinks();
Ks::HString getSidePanelContextMenuOptions();
Ks::HString getNewDocumentTypes();
/// The ids of the current hub, and whether it uses the newer form of versions; "{}" without a hub.
Ks::HString getHubPIMProperties();

Ks::HString getHomeTabLocalizedStrings();
Ks::HString getContentPanelLocalizedStrings();
Ks::HString getMilestoneLocalizedStrings();
Ks::HString getMultiSeatDialogLocalizedStrings();
/// Explains a result of `HomeTabUtility::getHubMigrationStatus`, for the log.
Ks::HString getMigrationStatusMessage(std::string_view code);

}  // namespace Ku::Commands::HomeTabSchemas
