#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks::CloudService {

/// The key of a text in the PNG file of a picture that was drawn while components were missing. It is drawn
/// anew once they are there.
inline constexpr char incompletePicture[] = "Incomplete";

/// Draws and stores the thumbnail of a new version that was never opened. Must be called on the
/// user-interface thread.
void drawVersion(const Document& design, const HString& versionUrn);
/// Draws a thumbnail that is missing because the program ended between an import and its `drawVersion`. Tries
/// this in the background, once for each version. Can be called from any thread.
void drawMissing(const HString& versionUrn);

}  // namespace Ks::CloudService
