#pragma once

#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/OvertakenSaves.h"

/// Informs the user, and the pages with lists of files, about uploads. Can be used on any thread.
namespace Ks::CloudService::UploadNews {

/// The description of the versions that the program saves before it posts a comment.
inline constexpr wchar_t savedForComment[] = L"Save for comments";

/// Returns the name under which users find a design in its project: for a configuration, that of its
/// configured design. Empty if the service doesn't know the design.
IString nameInProject(const HString& lineageUrn);
CloudFileStoreEvent eventOf(const QueueItem& item);
/// Tells these pages that an upload has ended. `progress` is `Browser::kComplete` or `Browser::kFailed`.
void reportProgress(const QueueItem& item, const char* progress);

/// Notices about imports. The jobs also show the result, but the job list may be closed.
void importArrived(const QueueItem& item);
void importFailed(const QueueItem& item, const Status& status);

/// Notices about uploads that have failed: more attempts follow (`isStuck`), the next attempt follows only
/// after the next sign-in or the next save of the design (`isRefused`), or the content of a save is lost
/// (`isLost`).
void isStuck(const QueueItem& item, const Status& status);
void isRefused(const QueueItem& item, const Status& status);
void isLost(const QueueItem& item, const Status& status);
/// Notices about saves that were uploaded after the design was changed or deleted elsewhere.
void passedOthers(const QueueItem& item);
/// An unchanged design was saved together with its components, and got no version, since others have changed,
/// deleted, reserved or locked it. `whyLeftOut` returns which of these it was; `refusal` is the error with
/// which the upload ended, if there was one. There is no notice about a save that was only made for a
/// comment, since the comment says what has become of it.
void leftOut(const QueueItem& item, const Status& refusal = {});
IString whyLeftOut(const QueueItem& item, const Status& refusal);
void convertedPassingOthers(const QueueItem& item);
void broughtBack(const QueueItem& item);
/// Somebody else has used the name of the new design before it arrived, so it was stored as `name`.
void gotOtherName(const QueueItem& item, const IString& name);
/// The save became the separate design `copy`, which these designs don't show. If there are none, there is no
/// notice.
void isMissingIn(const DesignsWithoutCopy& designs, const QueueItem& item, const IString& copy);
/// The design has arrived without the user's changes to components, which are in these designs of other
/// teams. If there are none, there is no notice.
void lacksChanges(const QueueItem& item, const std::set<IString>& designs);
/// The first function shows a notice that a save waits until other users release the design. The second one
/// removes this notice.
void waitsForOthers(const QueueItem& item, const Status& reason);
void waitsNoLonger(const QueueItem& item);

}  // namespace Ks::CloudService::UploadNews
