#include "Platform/Base/OperationInterrupter.h"

namespace Ks {

static int running = 0;

OperationInterrupter::OperationInterrupter() {
    ++running;
}

OperationInterrupter::~OperationInterrupter() {
    --running;
}

bool OperationInterrupter::isOn() {
    return running > 0;
}

}  // namespace Ks
