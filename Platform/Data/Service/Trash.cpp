/*
 * Brings trashed files and folders and archived projects back, along with whatever surrounds them.
 * `restore` works from the outside in, first the project, then the folders, then the file, and
 * each step runs only if those before it succeeded.
 */
#include "Platform/Data/Service/Trash.h"

#include "Platform/Data/Service/LocalService.h"

#include <functional>

namespace Ks::Store {

// Climbs only while the parent is trashed too. If C lies in B and both are trashed, but B's parent
// A isn't, C yields B.
Folder restoredWith(Folder folder) {
    const LocalService& service = *LocalService::get();
    for (auto outer = service.folder(folder.parentId); outer && outer->trashed;
         outer = service.folder(folder.parentId))
        folder = *std::move(outer);
    return folder;
}

Status restore(const HString& id) {
    LocalService& service = *LocalService::get();
    return service.atomically([&] {
        const auto item = service.item(id);
        // A configuration comes back with its design.
        if (const auto design = item ? service.item(designOfConfigurations(item->folderId)) : std::nullopt)
            return restore(design->id);
        const HString folderId = item ? item->folderId : id;
        const auto place = service.folder(folderId);
        const auto project = service.project(place ? place->projectId : id);
        Status status;
        if (project && project->archived)
            status = service.archiveProject(project->id, false);
        if (status.isOk())
            status = service.restoreFoldersAround(id);
        // The folder is read again after each round, because it may have been trashed before the
        // folder around it and then needs a restoration of its own.
        for (auto folder = service.folder(folderId); status.isOk() && folder && folder->trashed;
             folder = service.folder(folderId))
            status = service.trashFolder(restoredWith(*folder).id, false);
        // A file that was deleted with its folder has been restored with it above. For an unknown id,
        // `trashItem` returns the error.
        const auto file = service.item(id);
        if (status.isOk() && (file ? file->trashed : !place && !project))
            status = service.trashItem(id, false);
        return status;
    });
}

std::vector<Project> archivedProjects(const HString& hubId) {
    auto found = LocalService::get()->projects(hubId);
    std::erase_if(found, std::not_fn(&Project::archived));
    return found;
}

}  // namespace Ks::Store
