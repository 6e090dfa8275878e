#pragma once

#include "Platform/Base/AddIn.h"

namespace Ku {

/// The name of this module for other modules.
Ks::HString CommandsAddInIdentifier();

namespace Commands {

/// Makes all commands of this module. GetIAddIn returns the single object to the program.
std::unique_ptr<Ks::IUIAddIn> makeCommandsAddIn();

}  // namespace Commands
}  // namespace Ku
