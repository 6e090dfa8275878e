#pragma once

#include <cstdint>

namespace Ks::CloudService {

/// Cached designs are second copies of what their projects hold. Until they take at most so many bytes, those
/// go that were not used for the longest time. What is open or on its way, never arrived, or is kept for work
/// without a connection stays. From any thread; it takes time.
void limitCache(std::uintmax_t bytes);

}  // namespace Ks::CloudService
