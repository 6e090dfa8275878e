#pragma once

#include "Platform/Base/ApplicationOptions.h"

namespace Ks::LoquoUtilities {

/// Returns an address of the service for files in work, for parts of the program that call it directly.
inline IString baseWipServiceUri(const IString& path) {
    return ApplicationOptions::tryGet(L"wipServiceUrl") + path;
}

}  // namespace Ks::LoquoUtilities
