#pragma once

#include "Platform/Base/Status.h"

namespace Ks::CloudBrowser {

/// Why the signed-in user can't reach everything that a design refers to.
struct BlockedReferences {
    std::vector<IString> inaccessibleProjects;
    std::vector<IString> archivedProjects;
    int deletedProjects = 0;
    /// The project can be reached, but not the folder in it.
    bool hasClosedFolder = false;
    /// Everybody may join the inaccessible projects.
    bool joinable = false;

    static Status find(const HString& fileId, BlockedReferences& blocked);
    /// A message to the owners of the inaccessible projects, as a mail address with subject; empty when there is
    /// nobody to ask.
    static IString accessRequest(const HString& fileId);
};

}  // namespace Ks::CloudBrowser
