#pragma once

#include "Platform/Base/Status.h"

namespace Ks::Store {

/// Deletes a version permanently. One that other files refer to is refused with "IN_USE" unless forced. The
/// newest version can never be deleted: the next save would get its number, while caches and links still
/// refer to the deleted content.
Status deleteVersion(const HString& versionId, bool force);

}  // namespace Ks::Store
