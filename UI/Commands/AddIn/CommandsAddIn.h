#pragma once

#include "Platform/Base/AddIn.h"

namespace Ku {

/// The name by which other modules know this one.
Ks::HString CommandsAddInIdentifier();

namespace Commands {

/// Builds all commands of this module. The program gets its one object through GetIAddIn.
std::unique_ptr<Ks::IUIAddIn> makeCommandsAddIn();

/// Classes that the list knows but nobody entered, and the other way round.
std::vector<std::string> unmatchedAddInMembers();

}  // namespace Commands
}  // namespace Ku
