#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks::CloudService {

/// Draws and stores the thumbnail of a new version that was never opened.
void drawVersion(const Document& design, const HString& versionUrn);
/// The same for a version whose thumbnail is missing, since the program was ended after an import and before
/// its `drawVersion`. Reads the design in the background, and only once. From any thread.
void drawMissing(const HString& versionUrn);

}  // namespace Ks::CloudService
