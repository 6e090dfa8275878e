#pragma once

#include "Platform/Base/ApplicationOptions.h"

namespace Ks::LoquoUtilities {

/// Returns an address of WIP, the service that stores projects. Pages get it, and so does the render service.
inline IString baseWipServiceUri(const IString& path) {
    return ApplicationOptions::tryGet(L"wipServiceUrl") + path;
}

}  // namespace Ks::LoquoUtilities
