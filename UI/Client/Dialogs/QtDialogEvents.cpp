/*
 * Creates the shared source of dialog events at its first use and never destroys it.
 */
#include "UI/Client/Dialogs/QtDialogEvents.h"

namespace Ku {

QtDialogEventSource* QtDialogEventSource::get() {
    static auto* instance = new QtDialogEventSource;
    return instance;
}

}  // namespace Ku
