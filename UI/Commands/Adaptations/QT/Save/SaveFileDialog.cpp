#include "UI/Commands/Adaptations/QT/Save/SaveFileDialog.h"

namespace Ku {

// TODO(store): the dialog. Until then only places that are known without it can be saved to.
int SaveFileDialog::getFileNameAndProject(CloudPlace& place) {
    return !place.show && place.folder ? confirmed : notPossible;
}

}  // namespace Ku
