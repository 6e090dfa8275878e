#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

namespace Ks::Store {

/// Where the pages of projects, folders and files begin, after the hub's address.
inline constexpr char detailsPath[] = "/g/projects/";

/// The path of a folder's page.
HString folderPagePath(const HString& projectId, const HString& folderId);

/// The web page for "<project>[/data/<folder>[/<file>]]", the last two in Base64. Empty when there is no such
/// place, or the user may not see it.
HString detailsPage(const HString& place);

/// Takes a file or folder out of the trash, or opens an archived project again.
Status restore(const HString& id);
/// Those of a hub that the user can open again: as their owner, or as an administrator of the team.
std::vector<Project> archivedProjects(const HString& hubId);

}  // namespace Ks::Store
