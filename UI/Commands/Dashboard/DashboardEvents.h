#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ku {

/// Fired after the data panel has loaded the list of the designs in a folder.
class DashboardEvent : public Ks::Event {
public:
    explicit DashboardEvent(Ks::IString folderUrn) : folderUrn(std::move(folderUrn)) {}
    Ks::IString folderUrn;
};

class DashboardEventSite : public Ks::EventSite {
public:
    virtual void designDataUpdated(DashboardEvent&) = 0;
};

class DashboardEventSource : public Ks::EventSource<DashboardEventSite> {
public:
    static DashboardEventSource* get() {
        static DashboardEventSource instance;
        return &instance;
    }
    void fireDesignDataUpdated(DashboardEvent& event) { fire(&DashboardEventSite::designDataUpdated, event); }
};

}  // namespace Ku
