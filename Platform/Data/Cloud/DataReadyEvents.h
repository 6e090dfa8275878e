#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ks {

/// What was saved has arrived in the cloud, and others can use it.
class DataReadyEvent : public Event {
public:
    explicit DataReadyEvent(HString lineageUri) : Event(after), lineageUri_(std::move(lineageUri)) {}
    const HString& getLineageUri() const { return lineageUri_; }

private:
    HString lineageUri_;
};

class DataReadyEventSite : public EventSite {
public:
    virtual void dataReadyNotificationReceived(DataReadyEvent&) {}
};

class DataReadyEventSource : public EventSource<DataReadyEventSite> {
public:
    static DataReadyEventSource* get();
    void fireDataReady(DataReadyEvent& event) {
        fire(&DataReadyEventSite::dataReadyNotificationReceived, event);
    }
};

}  // namespace Ks
