#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"

/// How the upload queue keeps its entries on disk: each has a folder with its record, and with the content
/// unless that is an import.
namespace Ks::CloudService::QueuedFiles {

/// Gives the item its id and its folder in `queue`. Without an error it outlives a power cut. `queuedTime`
/// comes as that of the last item in the queue.
Status keep(QueueItem& item, const std::filesystem::path& queue);

/// What an earlier session left, in the order of queueing. Files without a usable record are put where the
/// user finds them.
std::vector<QueueItem> find(const std::filesystem::path& queue);

/// Whether the content is still what was saved.
bool isIntact(const QueueItem& item);
/// Makes it so again while the cache has the same. Else the user finds what is left of it where the status
/// says, which has the code "LOST_CONTENT".
Status mend(const QueueItem& item);

void remove(const QueueItem& item);

}  // namespace Ks::CloudService::QueuedFiles
