#pragma once

#include <string>
#include <vector>

namespace Veltra {

/// Starts the program again. The new process waits until this one has ended, since both use the same files.
void startSuccessor(const std::vector<std::string>& arguments);

/// After a restart, waits up to a minute for the end of the process that has started this one. Returns
/// whether it has ended; false if this is no restart.
bool waitForPredecessor();

}  // namespace Veltra
