#pragma once

#include <cstdint>

namespace Ks::CloudService {

/// Removes cached designs, which can be downloaded again, until the cache has at most this size. Begins with
/// the design that was not used for the longest time. Designs stay if they are open, are being uploaded, have
/// never arrived in their project, can't be downloaded any more, or are kept for offline work. Can be called
/// on any thread; may take long.
void limitCache(std::uintmax_t bytes);
/// Removes all that `limitCache` may remove, and returns when it has ended. Must be called on the
/// user-interface thread. The user can cancel it.
void removeCopies();

}  // namespace Ks::CloudService
