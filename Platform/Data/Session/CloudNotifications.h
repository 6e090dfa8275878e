#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

#include <mutex>
#include <optional>

namespace Ks {

/// Messages of the cloud services to the user.
namespace PIM {

/// A message that the user has to read. The workflow is only a name for the usage data.
class PIMModalNotificationEvent : public Event {
public:
    PIMModalNotificationEvent(IString title, IString message, IString workflow)
        : title_(std::move(title)), message_(std::move(message)), workflow_(std::move(workflow)) {}
    const IString& getTitle() const { return title_; }
    const IString& getMessage() const { return message_; }
    const IString& getWorkflow() const { return workflow_; }

private:
    IString title_, message_, workflow_;
};

class PIMModalNotificationEventSite : public EventSite {
public:
    virtual void modalNotification(PIMModalNotificationEvent&) {}
};

class PIMModalNotificationEventSource : public EventSource<PIMModalNotificationEventSite> {
public:
    static PIMModalNotificationEventSource* get();
    void fireModalNotification(PIMModalNotificationEvent& event) {
        fire(&PIMModalNotificationEventSite::modalNotification, event);
    }
};

/// The progress of long work in the service.
class PIMJobStatusNotificationEvent : public Event {
public:
    PIMJobStatusNotificationEvent(IString title, IString message)
        : title_(std::move(title)), message_(std::move(message)) {}
    const IString& getTitle() const { return title_; }
    const IString& getMessage() const { return message_; }

private:
    IString title_, message_;
};

class PIMJobStatusNotificationEventSite : public EventSite {
public:
    virtual void jobStatusNotification(PIMJobStatusNotificationEvent&) {}
    virtual void jobStatusNotificationCleared() {}
};

class PIMJobStatusNotificationEventSource : public EventSource<PIMJobStatusNotificationEventSite> {
public:
    static PIMJobStatusNotificationEventSource* get();
    void fireJobStatusNotification(PIMJobStatusNotificationEvent& event) {
        fire(&PIMJobStatusNotificationEventSite::jobStatusNotification, event);
    }
    void fireCleared() {
        deliver([](EventSite* site) {
            static_cast<PIMJobStatusNotificationEventSite*>(site)->jobStatusNotificationCleared();
        });
    }
};

class ServiceStatusChangeEvent : public Event {
public:
    using Event::Event;
};

class ServiceStatusChangeEventSite : public EventSite {
public:
    virtual void serviceImpaired(ServiceStatusChangeEvent*) {}
    virtual void serviceRestored(ServiceStatusChangeEvent*) {}
};

class ServiceStatusChangeEventSource : public EventSource<ServiceStatusChangeEventSite> {
public:
    static ServiceStatusChangeEventSource* get();
    void fireStatusChanged(bool impaired) {
        deliver([impaired](EventSite* site) {
            ServiceStatusChangeEvent event;
            auto* typed = static_cast<ServiceStatusChangeEventSite*>(site);
            impaired ? typed->serviceImpaired(&event) : typed->serviceRestored(&event);
        });
    }
};

class PIMNotificationMgr {
public:
    static PIMNotificationMgr* get();

    /// Shows a notice about long work in the service. Two empty texts mean that the work has ended.
    /// `Service.Notice job` simulates such notices.
    void jobStatus(const IString& title, const IString& message);
    /// Shows the last notice again, unless the work has ended. Called when the program has gone online.
    void restoreJobStatusNotification();
    void logAndTrackPIMErrorNotification(bool isError, const IString& text, const IString& name,
                                         const IString& workflow);

private:
    PIMNotificationMgr() = default;
    std::mutex mutex_;
    std::optional<PIMJobStatusNotificationEvent> jobStatus_;
};

}  // namespace PIM

/// Asks for an update of the connection icon, whose text tells the time of planned maintenance. Only
/// `Service.Notice icon` fires this event.
class OSSServiceEventSite : public EventSite {
public:
    virtual void serviceStatusChanged() {}
};

class OSSServiceEventSource : public EventSource<OSSServiceEventSite> {
public:
    static OSSServiceEventSource* get();
    void fireServiceStatusChanged() {
        deliver([](EventSite* site) { static_cast<OSSServiceEventSite*>(site)->serviceStatusChanged(); });
    }
};

}  // namespace Ks
