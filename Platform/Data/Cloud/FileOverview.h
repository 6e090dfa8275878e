#pragma once

#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser::Utilities {

/// Opens the web page of a file in its team. False when the file is unknown, or no browser opens.
bool openFileOverview(const HString& lineage);

}  // namespace Ks::CloudBrowser::Utilities
