#pragma once

namespace Veltra {

/// The small window of `veltra -serviceUtil`. It loads no module and leaves the data alone, so it works
/// beside the running program, and when that no longer starts.
void showServiceUtility();

}  // namespace Veltra
