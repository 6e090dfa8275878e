#pragma once

#include <optional>

namespace Veltra {

/// Reads the command line. Returns an exit status if the program is not to start: 0 after printing the help,
/// 1 if that failed, 2 after printing what is wrong with the command line. Needs no display and changes no
/// data.
std::optional<int> readCommandLine(int count, char** arguments);

}  // namespace Veltra
