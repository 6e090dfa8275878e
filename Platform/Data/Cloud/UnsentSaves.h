#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Documents/AutoSave.h"

/// A save whose upload was cancelled, or never got into the queue, is only in the cache.
namespace Ks::CloudService {

/// A save is interrupted when the program is killed before the queue has it.
enum class Unsent { notQueued, interrupted, cancelled };
/// The last saves of this session, by the files of their designs. On the user-interface thread.
std::map<std::filesystem::path, Unsent>& unsentSaves();
/// Stands beside a cached file from before a save until the queue has it, and so also after a kill in
/// between.
std::filesystem::path unsentMark(const std::filesystem::path& file);
/// When it lives on in another design, or the user has given it up, this makes the cached file again what was
/// saved before. On the user-interface thread.
void giveUpUnsentSave(const std::filesystem::path& file);

/// Whether the cached file holds what no version of its design does. From any thread, like what follows.
bool neverArrived(const CloudFile& cached);
/// A recovery copy of a cached design, which takes it back to its item.
AutoSavedFileInfo recoveryOf(const CloudFile& cached);
/// Before such a save goes from the cache, it becomes a recovery copy of the design, and the user hears
/// `why`.
Status keepUnsent(const CloudFile& cached, const IString& why);
/// That a newer version takes its place.
IString replacedByNewer();
/// A design that never arrived, and to which nothing leads any more, becomes a recovery copy, too.
void recoverNewDesign(const HString& lineageUrn);

}  // namespace Ks::CloudService
