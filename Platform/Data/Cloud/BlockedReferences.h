#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <functional>

namespace Ks {
class DesignState;
namespace CloudService {
struct CloudFile;
}
}  // namespace Ks

namespace Ks::CloudBrowser {

/// The state of a cached design that the user may no longer open, since the copy outlives this right. Not
/// missing if he may open it, or if it has a save of his own that isn't in the project. `toCopy` leaves out
/// archived projects, whose designs can be copied.
DesignState whyClosed(const CloudService::CloudFile& file, bool toCopy = false);

/// Finds out whether the items in [{"id": …}, …] refer to other items or are referred to, before they are
/// copied or moved. `answer` is called later, on the user-interface thread. Its parameters are whether there
/// are references, how many of the items are used by others, how many use others, and the id of the items'
/// project, or "inUse" when one of them is being deleted.
using RelationshipsAnswer = std::function<void(bool referenced, int used, int users, const HString& reply)>;
void hasRelationships(const HString& itemsJson, const RelationshipsAnswer& answer);

/// The people whom a user can ask for access to a project that is closed to him.
struct AccessRequest {
    /// A "mailto:" link to the administrators, with a subject; empty when there are none.
    IString mail;
    /// The names and addresses of these administrators.
    IString people;
};

/// Why the signed-in user can't reach everything that a design refers to.
struct BlockedReferences {
    std::vector<IString> inaccessibleProjects;
    std::vector<IString> archivedProjects;
    int deletedProjects = 0;
    /// Whether the user has access to a project, but not to a folder in it.
    bool hasClosedFolder = false;
    /// Whether everybody may join the inaccessible projects, and then reaches everything.
    bool joinable = false;
    /// The components in the trash. The user sees the design without them, but nobody can download it.
    std::vector<HString> inTrash;
    /// A line of rich text for each missing design, including those in the trash: its name and the reason.
    std::vector<IString> missing;

    /// Designs in the trash don't count, since the design is shown without them.
    bool any() const { return deletedProjects > 0 || anyToRegain(); }
    /// Whether something can be reached again, after the user got access to it or restored its project.
    bool anyToRegain() const {
        return hasClosedFolder || !inaccessibleProjects.empty() || !archivedProjects.empty();
    }

    /// Fills `blocked` for a design or, like the following functions, for one of its versions. The user sees
    /// the wait for the service and can cancel it.
    static Status find(const HString& fileId, BlockedReferences& blocked);
    /// Returns whom the user can ask for access to the inaccessible projects.
    static AccessRequest accessRequest(const HString& fileId);
    /// Returns whom the user can ask for access to the project of an item.
    static AccessRequest accessRequestTo(const HString& itemId);
    /// Makes the user a member of the inaccessible projects, which have to be joinable.
    static Status join(const HString& fileId);
};

}  // namespace Ks::CloudBrowser
