#pragma once

#include <string>
#include <vector>

namespace Veltra {

/// Starts the program again. The new process waits until this one has ended, since both use the same files.
void startSuccessor(const std::vector<std::string>& arguments);

/// After a restart, waits until the process that has started this one has ended. Otherwise returns false.
bool waitForPredecessor();

}  // namespace Veltra
