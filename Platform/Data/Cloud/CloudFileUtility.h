#pragma once

#include "Platform/Base/Text.h"

/// The types of files in the cloud.
namespace Ks::CloudFileUtility {

// Subtypes of designs, as the cloud stores them.
inline const HString ConfiguredDesignSubType = "ConfiguredDesign";
inline const HString ConfigurationSubType = "Configuration";

}  // namespace Ks::CloudFileUtility
