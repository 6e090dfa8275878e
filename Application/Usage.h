#pragma once

#include <optional>

namespace Veltra {

/// Reads the command line. Returns the exit status if the program is not to start: 0 after the help was
/// printed, 2 after a mistake was named. Needs no display, and touches nobody's data.
std::optional<int> readCommandLine(int count, char** arguments);

}  // namespace Veltra
