#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

namespace Ks::Store {

/// The path at which the pages of projects, folders and files begin.
inline constexpr char detailsPath[] = "/g/projects/";

/// The path of a folder's page.
HString folderPagePath(const HString& projectId, const HString& folderId);

/// The web page for "<project>[/data/<folder>[/<file>]]", the last two in Base64. Empty when the place
/// doesn't exist or the user may not see it.
HString detailsPage(const HString& place);

/// Restores a file or folder from the trash, or an archived project.
Status restore(const HString& id);
/// The archived projects of a hub that the user can restore, as their owner or as an administrator of the
/// team.
std::vector<Project> archivedProjects(const HString& hubId);

}  // namespace Ks::Store
