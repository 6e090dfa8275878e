#pragma once

namespace Ks {

/// While an object of this class exists, the calling thread doesn't wake the user-interface thread for each
/// event and task. They wait up to 50 ms for others and are then handled together, in their order. The import
/// of many files uses this, so that the window isn't busy with each single file.
class Unhurried {
public:
    Unhurried();
    ~Unhurried();
    Unhurried(const Unhurried&) = delete;
    Unhurried& operator=(const Unhurried&) = delete;
};

}  // namespace Ks
