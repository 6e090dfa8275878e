#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <functional>

namespace Ks::CloudBrowser {

/// Finds out whether the items of a JSON list refer to other items or are referred to, before they are copied
/// or moved. `answer` is called later, on the user-interface thread. Its parameters are whether there are
/// references, how many of the items are used by others, how many use others, and the project of the items,
/// or "inUse" when one of them is being changed.
using RelationshipsAnswer = std::function<void(bool referenced, int used, int users, const HString& reply)>;
void hasRelationships(bool move, const HString& itemsJson, const RelationshipsAnswer& answer);

/// The reasons why the signed-in user can't open everything that a design refers to. Items in the trash don't
/// count, since the design is shown without them.
struct BlockedReferences {
    std::vector<IString> inaccessibleProjects;
    std::vector<IString> archivedProjects;
    int deletedProjects = 0;
    /// Whether the user has access to a project, but not to a folder in it.
    bool hasClosedFolder = false;
    /// Whether everybody may join the inaccessible projects.
    bool joinable = false;
    /// The names of all missing designs, including those in the trash, and the reasons. Rich text with a line
    /// for each design.
    IString missing;

    bool any() const {
        return hasClosedFolder || deletedProjects > 0 || !inaccessibleProjects.empty() ||
               !archivedProjects.empty();
    }

    /// Waits for the service. The user sees this and can cancel it.
    static Status find(const HString& fileId, BlockedReferences& blocked);
    /// Returns a mail address with a subject, for a message to the owners of the inaccessible projects; empty
    /// when there is no owner to ask.
    static IString accessRequest(const HString& fileId);
    /// The same for the owner of one item's project.
    static IString accessRequestTo(const HString& itemId);
    /// Makes the user a member of the inaccessible projects, which must be joinable.
    static Status join(const HString& fileId);

private:
    static BlockedReferences among(const std::vector<Store::Item>& items);
};

}  // namespace Ks::CloudBrowser
