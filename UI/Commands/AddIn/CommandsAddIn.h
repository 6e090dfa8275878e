#pragma once

#include "Platform/Base/AddIn.h"

namespace Ku {

/// The name of this add-in. This program doesn't call the function; it is for add-ins that are developed
/// separately and refer to this one.
Ks::HString CommandsAddInIdentifier();

namespace Commands {

/// Makes the add-in object, which makes all commands of this module. The program gets it from GetIAddIn.
std::unique_ptr<Ks::IUIAddIn> makeCommandsAddIn();

}  // namespace Commands
}  // namespace Ku
