#pragma once

namespace Ku {

/// Whether notes may be kept of how the program is used. Each user is asked once, and can be asked again.
class UsageConsent {
public:
    static void ask(bool again = false);
};

}  // namespace Ku
