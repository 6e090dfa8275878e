#pragma once

namespace Ku {

/// Asks each user once whether usage data may be recorded. With `again`, asks a second time.
class UsageConsent {
public:
    static void ask(bool again = false);
};

}  // namespace Ku
