#pragma once

namespace Ks {

/// Exists while a long operation runs the event loop so that the user can cancel it. Meanwhile the mouse must
/// not start commands. On the user-interface thread only.
class OperationInterrupter {
public:
    OperationInterrupter();
    ~OperationInterrupter();
    OperationInterrupter(const OperationInterrupter&) = delete;
    OperationInterrupter& operator=(const OperationInterrupter&) = delete;

    static bool isOn();
};

}  // namespace Ks
