#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ks {

/// A saved or imported file has arrived in the cloud, so that others can use it.
class DataReadyEvent : public Event {
public:
    DataReadyEvent(HString lineageUri, IString name)
        : Event(after), lineageUri_(std::move(lineageUri)), name_(std::move(name)) {}
    /// The name of the file in its project.
    const IString& getName() const { return name_; }
    const HString& getLineageUri() const { return lineageUri_; }

private:
    HString lineageUri_;
    IString name_;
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
