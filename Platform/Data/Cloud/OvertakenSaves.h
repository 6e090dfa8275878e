#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

/// Handles changes that were made to a design elsewhere while a save of it waited for its upload.
namespace Ks::CloudService {

/// Versions that a save replaces as the latest one without containing them.
struct PassedVersions {
    /// The number of the newest one; 0 if there are none.
    int newest = 0;
    /// Whether the user has saved all of them himself, on another computer.
    bool areOwn = true;
};
/// Looks for them between `base`, the version that the save is based on, and `end`. If the design has no
/// version yet, `base` is 0.
PassedVersions passedVersions(const QueueItem& save, const HString& lineageUrn, int base,
                              int end = std::numeric_limits<int>::max());

/// For `Store.Colleague convert`: converts a stored standard design to a configured design. The standard
/// design becomes its first configuration.
Status convertToConfiguredDesign(const Store::Item& item);
/// Returns the user who has converted the design of this save to a configuration; empty when it wasn't
/// converted.
IString converterOf(const QueueItem& save);
/// Changes a save so that it creates a new design in the folder where the old one was, since a configuration
/// can't be saved. All saves of the same design and user get the same new design, even after a restart.
QueueItem asSeparateCopy(QueueItem save);
/// Called for the upload of such a separate copy. Gives the design an identity and a part number of its own,
/// and writes it to `file`. If that fails, the version keeps its content unchanged, so that the user's
/// changes are not lost.
void makeOwnDesign(Store::NewVersion& version, const std::filesystem::path& file);

}  // namespace Ks::CloudService
