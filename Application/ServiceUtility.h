#pragma once

namespace Veltra {

/// The small window of `veltra -serviceUtil`. It loads no module and changes no data, so it also works while
/// the program runs or can't start.
void showServiceUtility();

}  // namespace Veltra
