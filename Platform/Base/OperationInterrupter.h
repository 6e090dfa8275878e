#pragma once

namespace Ks {

/// While this object exists, neither the mouse nor the 3D mouse moves the camera. For long operations that
/// run the event loop only to let the user cancel them. Must be used on the user-interface thread.
class OperationInterrupter {
public:
    OperationInterrupter();
    ~OperationInterrupter();
    OperationInterrupter(const OperationInterrupter&) = delete;
    OperationInterrupter& operator=(const OperationInterrupter&) = delete;

    static bool isOn();
};

}  // namespace Ks
