#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

/// Stores the entries of the upload queue. Each entry has a folder with its record and its content, so that
/// the service gets what the user has saved or uploaded, even if that file is changed or removed before its
/// turn.
namespace Ks::CloudService::QueuedFiles {

/// Sets the id of the item and creates its folder in `queue`. After success, a save survives a power failure.
/// `item.queuedTime` must be the time of the last entry in the queue, so that the new entry gets a later one.
Status keep(QueueItem& item, const std::filesystem::path& queue);

/// The two halves of `keep`. An entry that was only prepared isn't in the queue yet, and is gone if the
/// program ends before.
Status prepare(QueueItem& item, const std::filesystem::path& queue);
Status complete(const QueueItem& item);
/// Removes an incomplete entry. Otherwise it would be uploaded after the next sign-in and replace newer
/// saves. While the program closes, an import stays incomplete until the next start.
void discard(const QueueItem& item);

/// Returns the entries of earlier sessions in the order of queueing. Files without a valid record are moved
/// to a folder where the user can find them.
std::vector<QueueItem> find(const std::filesystem::path& queue);

/// Whether the content is still the one that was saved.
bool isIntact(const QueueItem& item);
/// Repairs damaged content if the cache still has the same file. Otherwise the remaining content is moved to
/// a folder for the user. The returned error names that folder and has the code "LOST_CONTENT". After any
/// other error, the entry is still in the queue.
Status mend(const QueueItem& item);

/// Called before a failed import is removed. If the user no longer has his files, their copies are moved to a
/// folder for him, which is added to `reason`. Returns an error if that fails. Then the entry is still in the
/// queue with all its files.
Status rescueImport(const QueueItem& import, Status& reason);
void remove(const QueueItem& item);

/// The designs that a saved design contains, shows or is derived from.
std::vector<Store::Reference> references(const QueueItem& save);

}  // namespace Ks::CloudService::QueuedFiles
