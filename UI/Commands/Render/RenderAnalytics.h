#pragma once

#include "Platform/Base/Text.h"

#include <map>

namespace Ku::Commands {

/// Sends a usage report about rendering, which includes the active workspace and design.
void trackRenderEvent(const Ks::HString& name, const std::map<Ks::HString, Ks::HString>& attributes = {});

}  // namespace Ku::Commands
