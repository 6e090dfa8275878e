#pragma once

#include "Platform/Base/Text.h"

#include <memory>

namespace Ks::CloudBrowser {

class Folder;

/// Returns the folder that a dialog proposes for a new file when the user is in `folder`: this one or, if he
/// can't save in it, the next one above it in which he can. The folder of a design's configurations is such a
/// case. Null if there is none, or if `folder` is null.
std::shared_ptr<Folder> folderForNewFiles(std::shared_ptr<Folder> folder);

/// Returns the project for new files when neither the user nor a script has named one: the one that was used
/// last or, if the user can't save in that one or it isn't in the current hub, another one in which he can.
/// If the last one is deleted, archived or closed to the user, a script gets an empty id and has to name a
/// project, so that its files don't end up where nobody looks for them. Waits for the list of projects only
/// in a script. A dialog asks again when the list arrives.
HString projectForNewFiles();

/// Remembers the project of a new file if there is none yet that was used last. Otherwise the next file could
/// go to another project, which a colleague has shared meanwhile.
void rememberProjectForNewFiles(const HString& id);

}  // namespace Ks::CloudBrowser
