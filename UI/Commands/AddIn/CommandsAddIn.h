#pragma once

#include "Platform/Base/AddIn.h"

namespace Ku {

/// The name of this module. Nothing here calls this function; it is exported for other modules.
Ks::HString CommandsAddInIdentifier();

namespace Commands {

/// Makes the add-in object, which makes all commands of this module. The program gets it from GetIAddIn.
std::unique_ptr<Ks::IUIAddIn> makeCommandsAddIn();

}  // namespace Commands
}  // namespace Ku
