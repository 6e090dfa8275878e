#pragma once

#include "Platform/Base/Status.h"

namespace Ks::Store {

/// Deletes a version for good. Unless forced, one that another file refers to is refused with "IN_USE". So is
/// the newest one, always: its number would be given to another content, while caches and links still know
/// the former.
Status deleteVersion(const HString& versionId, bool force);

}  // namespace Ks::Store
