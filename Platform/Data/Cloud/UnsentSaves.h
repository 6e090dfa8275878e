#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"

/// Handles saves that are only on this computer, because their upload was cancelled, refused or never queued.
namespace Ks::CloudService {

/// `notQueued`: the upload queue has refused the save. Closing the design without saving discards it.
/// `interrupted`: the program was killed before it queued the save, the user has cancelled the upload, or the
/// project has refused it. The save stays.
/// `unwanted`: the user has answered that he doesn't want to save. It is discarded when the design closes.
enum class Unsent { notQueued, interrupted, unwanted };
/// The files of these saves, and why each wasn't uploaded. Must be called on the user-interface thread.
std::map<std::filesystem::path, Unsent>& unsentSaves();
/// Returns the path of a mark beside a cached file. The mark exists from the beginning of a save until it is
/// queued, and again when its upload is cancelled. So later sessions know that the save has not arrived.
std::filesystem::path unsentMark(const std::filesystem::path& file);
/// Marks the open design as changed, since its project doesn't have this save. Must be called on the
/// user-interface thread.
void markUnsaved(const QueueItem& save);
void markUnsaved(Document& document);
/// Called when the upload of a refused save begins again. The open design no longer counts as changed if it
/// has no other changes. Must be called on the user-interface thread.
void markSavedAgain(const std::filesystem::path& file);
/// Whether all work in the document was saved, so that it can be closed without a loss. The document may
/// still count as changed, since its last save is not in its project. Must be called on the user-interface
/// thread.
bool hasOnlySavedWork(const Document& document);
/// Whether the design's project has refused this save, and the user was told so. Must be called on the
/// user-interface thread.
bool isRefused(const std::filesystem::path& file);
/// Whether the user was told that this design was saved, but its last save is neither in the project nor on
/// its way there. Must be called on the user-interface thread.
bool isOnlyHere(const std::filesystem::path& file);
/// Whether the user doesn't want to save the design, so that this save is discarded when the design closes.
/// Must be called on the user-interface thread.
bool isGivenUp(const std::filesystem::path& file);
/// Whether another design contains the one with this lineage: in its project, in a save that has not arrived
/// there, or only while it is open. The designs in `closing` count as if the user had already closed them
/// without saving. Must be called on the user-interface thread.
bool isUsed(const HString& lineageUrn, const std::vector<Document*>& closing = {});
/// Has to be called after `CloudFileStore::giveUpRefusedSaves` if other designs contain these saves now. A
/// new design stays in the cache as long as others show it. Then the job list no longer offers its saves, and
/// they don't become a recovery copy. Must be called on the user-interface thread.
void noteStoredElsewhere(const std::filesystem::path& file);
/// Restores the content that a file had before its unsent save. Called when that save was stored in another
/// design, or when the user has discarded it. Must be called on the user-interface thread.
void giveUpUnsentSave(const std::filesystem::path& file);
/// Has to be called before the user is asked whether to save a design that he closes. `lost` are the designs
/// that lose changes otherwise. If he has answered that question before, but they have stayed open, his
/// former answer no longer counts.
void forgetAnswer(const std::vector<Document*>& lost);
/// Has to be called when the user doesn't want to save a design that he closes. Then the interrupted saves of
/// the designs that lose changes with it are discarded too. Must be called on the user-interface thread.
void giveUpWhenClosed(const Document& document, const std::vector<Document*>& lost);

/// Whether the last save in the cached file is neither in its project nor in the upload queue. Can be called
/// on any thread, like the following functions.
bool neverArrived(const CloudFile& cached);
/// Called for a design whose last save never arrived. Whether a newer version has replaced that save in the
/// cached file, so that only a recovery copy has it.
bool isKeptForRecovery(const CloudFile& cached);
/// Returns the recovery copy of a cached design's save that had not reached its project, and has this
/// content, as `DesignFile::contentOf` returns it. Empty if there is none.
IString recoveryCopyOf(const CloudFile& cached, const HString& content);
/// Returns the data with which `keepForRecovery` stores a recovery copy of a cached design. The recovered
/// work is saved as a new version of that design.
AutoSavedFileInfo recoveryOf(const CloudFile& cached);
/// Shows a notice about recovery copies. In a script, which shows no notices, its message is printed.
void tellOfCopies(NotificationInfo notice);
/// Has to be called before a cached file is replaced or removed. If it contains a save that never arrived in
/// its project, makes a recovery copy. The user is told `why`, and the job list no longer offers to open the
/// design with this save. For a save in the upload queue, `keepReplaced` does this if it is cancelled.
Status keepUnsent(const CloudFile& cached, const IString& why);
/// Has to be called before a design is saved that contains what its cached file does. The last save in the
/// upload queue may have been marked as replaced, although its replacement has failed or was discarded. Then
/// the new save contains it, and the mark is removed.
void noteContained(const CloudFile& cached);
/// Has to be called before the upload queue discards a save. If the save was replaced in the cached file, so
/// that later saves don't contain it, makes a recovery copy, tells the user and sets `isKept`.
Status keepReplaced(const QueueItem& save, bool& isKept);
/// Has to be called before the upload queue discards the last save of a design, which stays in the cached
/// file. Marks it, and restores that file if somebody has deleted it. Returns an error if that fails, since
/// the queue then has the only copy.
Status stayOnlyHere(const QueueItem& save);
/// The text for `why` when changes without the save replace it.
IString replacedByOthers();
/// Removes the rows of a design's cancelled saves from the job list. If `before` is the id of a save in the
/// upload queue, only removes those of earlier ones.
void forgetCancelledSaves(const HString& lineageUrn, const HString& before = {});
/// Has to be called when the refused and cancelled saves of a design were discarded. Removes their rows from
/// the job list, and a new design from the cache, unless another design contains it. Must be called on the
/// user-interface thread.
void forgetUnsentSaves(const CloudFile& cached);
/// Called for a cached design that the job list doesn't offer to open. If its last save never arrived, and no
/// list of files has the design, makes a recovery copy. That is so if the design is new, or was deleted,
/// archived or converted to a configuration, or if the user has lost his access to it.
/// Must be called on the user-interface thread.
void recoverUnlisted(const CloudFile& file);

}  // namespace Ks::CloudService
