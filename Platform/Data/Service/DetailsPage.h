#pragma once

#include "Platform/Data/Service/Records.h"

namespace Ks::Store {

/// The path at which the pages of projects, folders and files begin.
inline constexpr char detailsPath[] = "/g/projects/";

HString folderPagePath(const HString& projectId, const HString& folderId);

/// The web page for "<project>[/data/<folder>[/<file>]]", the last two in Base64. Empty when the place
/// doesn't exist, is in the trash, or the user may not see it.
HString detailsPage(const HString& place);

/// The page that is shown when `detailsPage` is empty. It says whom the user can ask for access.
HString missingDetailsPage(const HString& place);

/// The page that is shown when a button of a details page couldn't restore something.
HString refusedDetailsPage(const IString& reason);

}  // namespace Ks::Store
