#pragma once

namespace Ks {

/// Marks a long operation that keeps the event loop running so that the user can cancel it. While one lives,
/// the mouse must not start commands. On the user-interface thread only.
class OperationInterrupter {
public:
    OperationInterrupter();
    ~OperationInterrupter();
    OperationInterrupter(const OperationInterrupter&) = delete;
    OperationInterrupter& operator=(const OperationInterrupter&) = delete;

    static bool isOn();
};

}  // namespace Ks
