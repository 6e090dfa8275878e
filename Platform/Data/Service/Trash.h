#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

// What users have deleted or archived, and how they get it back.

namespace Ks::Store {

/// Returns this folder, or the outermost trashed one around it. Restoring it also restores everything that
/// was deleted with it.
Folder restoredWith(Folder folder);

/// Restores a file or a folder from the trash, or an archived project. The folders and the project in which
/// it lies are restored too, since nobody could find it otherwise. If one of them can't be, nothing changes.
/// A file that was deleted together with its folder brings back all of it, one that was deleted by itself
/// only the folder.
Status restore(const HString& id);

/// The archived projects of a hub that the user belongs to. Not everybody can restore them.
std::vector<Project> archivedProjects(const HString& hubId);

}  // namespace Ks::Store
