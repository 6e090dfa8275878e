#include "Platform/Data/Cloud/AddInFileEvents.h"

namespace Ks {

AddInFileEventSource* AddInFileEventSource::get() {
    static auto* instance = new AddInFileEventSource;
    return instance;
}

}  // namespace Ks
