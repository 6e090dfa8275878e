#pragma once

#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser {

/// Returns the project for new files when neither the user nor a script has named one: the one that was used
/// last. If that one is deleted or closed to the user, this is another one in which he can save. A script
/// gets an empty id instead and has to name a project, so that its files don't end up where nobody looks for
/// them.
HString projectForNewFiles();

}  // namespace Ks::CloudBrowser
