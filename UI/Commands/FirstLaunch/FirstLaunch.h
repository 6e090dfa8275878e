#pragma once

/// Functions of the first launch for other features. Must be used on the user-interface thread.
namespace Ku::FirstLaunchUtils {

/// Whether a person uses the program. If not (in scripts, in tests, on a server), show nothing unasked.
bool isAttended();

/// Shows the home tab. If it isn't available, queues a new design, unless one is open.
void zeroDocLaunch();
/// Whether the first launch is deciding what to show. Closing the last design then doesn't make a new one.
bool isZeroDocLaunched();

}  // namespace Ku::FirstLaunchUtils
