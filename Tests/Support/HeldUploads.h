#pragma once

#include "Platform/Data/Service/LocalService.h"

namespace Tests {

/// Lets one upload arrive. The next ones wait until the service answers well again.
struct AfterFirstUpload : Ks::LocalServiceEventSite {
    AfterFirstUpload() {
        listenOnAnyThread();
        Ks::LocalServiceEventSource::get()->subscribe(this);
    }
    void serviceChangedOnAnyThread(Ks::LocalServiceEvent& event) override {
        if (event.kind == Ks::LocalServiceEvent::version)
            Ks::LocalService::get()->answers("slow", 60000, "upload");
    }
};

}  // namespace Tests
