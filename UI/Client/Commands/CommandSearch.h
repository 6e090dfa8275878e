#pragma once

#include "Platform/Base/Event.h"
#include "UI/Client/Framework/Info.h"

#include <vector>

namespace Ku {

/// The user is about to search for a command. Sites add those that make sense now.
class SearchItemEvent : public Ks::Event {
public:
    /// Added twice it is found once.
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
