#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

/// What others may have done to a design while a save of it waited for its upload.
namespace Ks::CloudService {

/// The number of the latest version, if somebody else has saved it since this file was fetched; else 0.
int newerVersionOfOthers(const CloudFile& base);

/// Makes a configured design of a stored standard one, which becomes its first configuration.
Status convertToConfiguredDesign(const Store::Item& item);
/// Who has done that to the design of this save; empty when nobody has.
IString converterOf(const QueueItem& save);
/// A configuration takes no saves, so they go to a new design in the folder where the old one was. All of a
/// user's saves of one design get the same one, also after a restart.
QueueItem asSeparateCopy(QueueItem save);
/// Gives the copy an identity and a part number of its own, in `file`. If that fails, the version keeps its
/// content as it is: the changes matter more.
void makeOwnDesign(Store::NewVersion& version, const std::filesystem::path& file);

}  // namespace Ks::CloudService
