#pragma once

#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser::Utilities {

/// Opens the web page of a file in its team. Returns false when the file is unknown or no browser can be
/// opened.
bool openFileOverview(const HString& lineage);

}  // namespace Ks::CloudBrowser::Utilities
