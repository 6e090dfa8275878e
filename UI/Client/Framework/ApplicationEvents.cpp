/*
 * Creates the one application event source on first use and keeps it until the process ends.
 */
#include "UI/Client/Framework/ApplicationEvents.h"

namespace Ku {

ApplicationEventSource* ApplicationEventSource::get() {
    static auto* instance = new ApplicationEventSource;
    return instance;
}

}  // namespace Ku
