#pragma once

#include <string>
#include <vector>

namespace Veltra {

/// Starts the program again. The new one waits until this one has ended, since both use the same files.
void startSuccessor(const std::vector<std::string>& arguments);

/// Waits for the program that started this one in its place, if any. Returns whether there was one that has
/// ended.
bool waitForPredecessor();

}  // namespace Veltra
