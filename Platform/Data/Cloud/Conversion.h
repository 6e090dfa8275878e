#pragma once

#include "Platform/Base/Status.h"

#include <functional>

namespace Ks::CloudService {

struct Conversion {
    /// The version of the other program's file.
    HString versionUrn;
    /// Where the design goes, and its name there.
    HString folderUrn;
    IString name;
};

/// Translates a file of a project into a new design and queues that for its upload. Conversions run one after
/// the other in the background; both this call and `done` are on the user-interface thread.
void convertToVeltra(Conversion conversion, std::function<void(const Status&)> done);

}  // namespace Ks::CloudService
