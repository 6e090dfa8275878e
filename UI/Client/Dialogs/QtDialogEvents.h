#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"

namespace Ku {

/// Describes a dialog for scripts and tests, which can't look at it. `details` has the texts and states of
/// its widgets, under names that each dialog chooses.
class QtDialogEvent : public Ks::Event {
public:
    QtDialogEvent(Ks::HString dialogType, const Ks::JSONNode& details)
        : dialogType(std::move(dialogType)), details(details) {}
    const Ks::HString dialogType;
    const Ks::JSONNode details;
};

class QtDialogEventSite : public Ks::EventSite {
public:
    virtual void onDialogEvent(QtDialogEvent&) {}
};

class QtDialogEventSource : public Ks::EventSource<QtDialogEventSite> {
public:
    static QtDialogEventSource* get();
    void fireDialogEvent(QtDialogEvent& event) { fire(&QtDialogEventSite::onDialogEvent, event); }
};

}  // namespace Ku
