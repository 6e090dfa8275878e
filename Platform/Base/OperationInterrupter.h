#pragma once

namespace Ks {

/// While this object exists, a long operation runs the event loop so that the user can cancel it. Meanwhile
/// neither the mouse nor the 3D mouse moves the camera. On the user-interface thread only.
class OperationInterrupter {
public:
    OperationInterrupter();
    ~OperationInterrupter();
    OperationInterrupter(const OperationInterrupter&) = delete;
    OperationInterrupter& operator=(const OperationInterrupter&) = delete;

    static bool isOn();
};

}  // namespace Ks
