#pragma once

#include "Platform/Base/AddIn.h"

namespace Ku {

/// The name by which other modules know this one.
Ks::HString CommandsAddInIdentifier();

namespace Commands {

/// Builds all commands of this module. The program gets its one object through GetIAddIn.
std::unique_ptr<Ks::IUIAddIn> makeCommandsAddIn();

}  // namespace Commands
}  // namespace Ku
