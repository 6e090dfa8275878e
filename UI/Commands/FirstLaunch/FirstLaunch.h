#pragma once

/// Functions of the first launch for other features. On the user-interface thread only.
namespace Ku::FirstLaunchUtils {

/// Whether a person uses the program. In scripts, tests and services nothing is shown unless they ask for it.
bool isAttended();

/// Shows the home tab or queues a new design when the window has nothing to show.
void zeroDocLaunch();
/// True only while the first launch decides what to show. Designs that are closed meanwhile aren't replaced.
bool isZeroDocLaunched();

}  // namespace Ku::FirstLaunchUtils
