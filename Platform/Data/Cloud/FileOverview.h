#pragma once

#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser::Utilities {

/// Opens the page that the team's web site has for a file. Returns false when the file is unknown or no
/// browser can be opened.
bool openFileOverview(const HString& lineage);

}  // namespace Ks::CloudBrowser::Utilities
