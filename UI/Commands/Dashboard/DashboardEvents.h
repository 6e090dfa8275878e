#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ku {

/// The data panel has listed the designs of a folder afresh.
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
