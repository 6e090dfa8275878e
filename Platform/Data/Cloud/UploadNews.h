#pragma once

#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"

/// What the user and the lists hear of uploads. From any thread.
namespace Ks::CloudService::UploadNews {

CloudFileStoreEvent eventOf(const QueueItem& item);
/// Tells lists that the item of an upload is finished, one way or the other.
void reportProgress(const QueueItem& item, const char* progress);

/// Jobs tell of imports too, but their list may be closed.
void importArrived(const QueueItem& item);
void importFailed(const QueueItem& item, const Status& status);

void isStuck(const QueueItem& item, const Status& status);
void isRefused(const QueueItem& item, const Status& status);
void isLost(const QueueItem& item, const Status& status);
/// How a save comes to stand after those of others.
void passedColleague(const QueueItem& item);
void broughtBack(const QueueItem& item);
void waitsForOthers(const QueueItem& item, const Status& reason);
void waitsNoLonger(const QueueItem& item);

}  // namespace Ks::CloudService::UploadNews
