#pragma once

namespace Ku {

/// Asks whether usage data may be recorded, unless the user has already answered. With `again`, always asks.
class UsageConsent {
public:
    static void ask(bool again = false);
};

}  // namespace Ku
