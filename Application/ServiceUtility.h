#pragma once

namespace Veltra {

/// Shows the window of `veltra -serviceUtil`, with which users collect log files or start the program with
/// empty caches. It loads no module and changes no data, so it also works while the program runs or can't
/// start.
void showServiceUtility();

}  // namespace Veltra
