#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks::CloudService {

/// Gives a stored version that nobody has opened yet the picture that lists show.
void drawVersion(const Document& design, const HString& versionUrn);

}  // namespace Ks::CloudService
