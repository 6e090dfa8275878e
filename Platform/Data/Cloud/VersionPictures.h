#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks::CloudService {

/// Draws and stores the thumbnail of a new version that was never opened.
void drawVersion(const Document& design, const HString& versionUrn);

}  // namespace Ks::CloudService
