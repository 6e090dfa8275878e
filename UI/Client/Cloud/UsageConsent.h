#pragma once

namespace Ku {

/// Whether usage data may be recorded. Each user is asked once and can change it later.
class UsageConsent {
public:
    static void ask(bool again = false);
};

}  // namespace Ku
