#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <functional>

namespace Ks::CloudBrowser {

/// Asks whether the items of a JSON list refer to others or are referred to, before they are copied or moved.
/// The answer comes later, on the user-interface thread: whether there are references, how many items have
/// users, how many use others, and the project that the items are in, or "inUse" when one of them is just
/// being changed.
using RelationshipsAnswer = std::function<void(bool referenced, int used, int users, const HString& reply)>;
void hasRelationships(bool move, const HString& itemsJson, const RelationshipsAnswer& answer);

/// A message to those who can let the user into some projects.
struct AccessRequest {
    /// A mail address with subject; empty when there is nobody to ask.
    IString mail;
    /// Their names and addresses.
    IString people;
};

/// Why the signed-in user can't reach everything that a design refers to. What lies in the trash blocks
/// nothing: the design is shown without it.
struct BlockedReferences {
    std::vector<IString> inaccessibleProjects;
    std::vector<IString> archivedProjects;
    int deletedProjects = 0;
    /// The project can be reached, but not the folder in it.
    bool hasClosedFolder = false;
    /// Everybody may join the inaccessible projects.
    bool joinable = false;
    /// The names of all designs that can't be had, also those in the trash, with the reasons: rich text, a
    /// line for each.
    IString missing;

    bool any() const {
        return hasClosedFolder || deletedProjects > 0 || !inaccessibleProjects.empty() ||
               !archivedProjects.empty();
    }

    /// Waits for the service. The user sees that, and can cancel it.
    static Status find(const HString& fileId, BlockedReferences& blocked);
    /// For the inaccessible projects.
    static AccessRequest accessRequest(const HString& fileId);
    /// For the project of an item.
    static AccessRequest accessRequestTo(const HString& itemId);
    /// Makes the user a member of the inaccessible projects, which have to be joinable.
    static Status join(const HString& fileId);

private:
    static BlockedReferences among(const std::vector<Store::Item>& items);
};

}  // namespace Ks::CloudBrowser
