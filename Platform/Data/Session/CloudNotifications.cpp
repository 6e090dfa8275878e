/*
 * Keeps the last notice about long work in the service and passes notices to those who listen to
 * the event sources. A new notice is stored under the mutex and then fired from the store, so
 * showing it first and showing it again take the same path. Error texts go another way, to the log
 * and the usage data, and fire no event.
 */
#include "Platform/Data/Session/CloudNotifications.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Log.h"

namespace Ks {

namespace PIM {

PIMModalNotificationEventSource* PIMModalNotificationEventSource::get() {
    static auto* instance = new PIMModalNotificationEventSource;
    return instance;
}

PIMJobStatusNotificationEventSource* PIMJobStatusNotificationEventSource::get() {
    static auto* instance = new PIMJobStatusNotificationEventSource;
    return instance;
}

ServiceStatusChangeEventSource* ServiceStatusChangeEventSource::get() {
    static auto* instance = new ServiceStatusChangeEventSource;
    return instance;
}

PIMNotificationMgr* PIMNotificationMgr::get() {
    static auto* instance = new PIMNotificationMgr;
    return instance;
}

void PIMNotificationMgr::jobStatus(const IString& title, const IString& message) {
    const bool ended = title.empty() && message.empty();
    {
        // The lock has to end before events are fired, because restoreJobStatusNotification locks
        // the same non-recursive mutex.
        const std::lock_guard lock(mutex_);
        jobStatus_.reset();
        if (!ended)
            jobStatus_.emplace(title, message);
    }
    if (ended)
        PIMJobStatusNotificationEventSource::get()->fireCleared();
    else
        restoreJobStatusNotification();
}

void PIMNotificationMgr::restoreJobStatusNotification() {
    // Works on a copy, so listeners run without the lock and another thread can't replace their
    // event meanwhile.
    std::optional<PIMJobStatusNotificationEvent> event;
    {
        const std::lock_guard lock(mutex_);
        event = jobStatus_;
    }
    if (event)
        PIMJobStatusNotificationEventSource::get()->fireJobStatusNotification(*event);
}

void PIMNotificationMgr::logAndTrackPIMErrorNotification(bool isError, const IString& text,
                                                         const IString& name, const IString& workflow) {
    appLog(isError ? LogType::error : LogType::information, text);
    Analytics::Report report(name, {}, L"CloudNotification");
    report.misc = workflow;
    Analytics::trackEvent(report);
}

}  // namespace PIM

OSSServiceEventSource* OSSServiceEventSource::get() {
    static auto* instance = new OSSServiceEventSource;
    return instance;
}

}  // namespace Ks
