#pragma once

namespace Ks {

/// For a long operation that runs the event loop, so that the user can cancel it. While this object exists,
/// neither the mouse nor the 3D mouse moves the camera. Must be used on the user-interface thread.
class OperationInterrupter {
public:
    OperationInterrupter();
    ~OperationInterrupter();
    OperationInterrupter(const OperationInterrupter&) = delete;
    OperationInterrupter& operator=(const OperationInterrupter&) = delete;

    static bool isOn();
};

}  // namespace Ks
