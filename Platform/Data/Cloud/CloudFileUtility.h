#pragma once

#include "Platform/Base/Text.h"

/// Subtypes of designs, as the cloud stores them.
namespace Ks::CloudFileUtility {

inline const HString ConfiguredDesignSubType = "ConfiguredDesign";
inline const HString ConfigurationSubType = "Configuration";

}  // namespace Ks::CloudFileUtility
