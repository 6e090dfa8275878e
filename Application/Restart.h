#pragma once

#include <string>
#include <vector>

namespace Veltra {

/// Starts the program again. The new process waits until this one has ended, since both use the same files.
void startSuccessor(const std::vector<std::string>& arguments);

/// Waits for the end of the process that has restarted as this one. Returns false when this is no restart.
bool waitForPredecessor();

}  // namespace Veltra
