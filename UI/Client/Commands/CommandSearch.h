#pragma once

#include "Platform/Base/Event.h"
#include "UI/Client/Framework/Info.h"

#include <vector>

namespace Ku {

/// The user starts to search for a command. Besides what the toolbars and their menus offer, he can find the
/// commands that sites add to this event.
class SearchItemEvent : public Ks::Event {
public:
    /// Adding a command twice has no effect.
    void addCommand(Info* command);
    const std::vector<Info*>& commands() const { return commands_; }

private:
    std::vector<Info*> commands_;
};

class SearchItemEventSite : public Ks::EventSite {
public:
    virtual void wantToAddToSearchItems(SearchItemEvent&) {}
};

class SearchItemEventSource : public Ks::EventSource<SearchItemEventSite> {
public:
    static SearchItemEventSource* get();
    void fireWantToAddToSearchItems(SearchItemEvent& event) {
        fire(&SearchItemEventSite::wantToAddToSearchItems, event);
    }
};

}  // namespace Ku
