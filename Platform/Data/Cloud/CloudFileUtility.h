#pragma once

#include "Platform/Base/Text.h"

/// What files in the cloud are.
namespace Ks::CloudFileUtility {

// Finer kinds of designs, as the cloud keeps them.
inline const HString ConfiguredDesignSubType = "ConfiguredDesign";
inline const HString ConfigurationSubType = "Configuration";

}  // namespace Ks::CloudFileUtility
