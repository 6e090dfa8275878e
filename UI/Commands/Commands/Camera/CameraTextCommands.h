#pragma once

#include "Platform/Base/TextCommand.h"

namespace Ks {
class Asset;
}

namespace Ku::Commands {

/// The design whose id stands at an index, else the one that is worked on; null with an error.
Ks::Asset* assetFromParameter(const Ks::TextCommandParameters& parameters, int index, Ks::IString& error);

}  // namespace Ku::Commands
