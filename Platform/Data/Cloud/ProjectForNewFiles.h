#pragma once

#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser {

/// Returns the project for new files when neither the user nor a script has named one: the one that was used
/// last or, if that one isn't available in the current hub, another one in which the user can save. If the
/// last one is deleted, archived or closed to the user, a script gets an empty id and has to name a project,
/// so that its files don't end up where nobody looks for them.
HString projectForNewFiles();

}  // namespace Ks::CloudBrowser
