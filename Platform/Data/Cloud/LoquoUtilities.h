#pragma once

#include "Platform/Base/ApplicationOptions.h"

namespace Ks::LoquoUtilities {

/// Where the service for files in work begins, for the parts that speak to it by themselves.
inline IString baseWipServiceUri(const IString& path) {
    return ApplicationOptions::tryGet(L"wipServiceUrl") + path;
}

}  // namespace Ks::LoquoUtilities
