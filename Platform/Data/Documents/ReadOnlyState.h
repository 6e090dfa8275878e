#pragma once

#include "Platform/Data/Documents/DocumentEvents.h"

namespace Ks {

/// The read-only state of an open design has changed.
class DRSEvent : public DocumentEvent {
public:
    DRSEvent(Document* document, ROType kind) : DocumentEvent(document, after), kind_(kind) {}
    /// The kind that was set or cleared; `none` if the design has become the latest version, or no longer is.
    ROType kind() const { return kind_; }

private:
    ROType kind_;
};

class DRSEventSite : public EventSite {
public:
    virtual void readOnlyStateChanged(DRSEvent&) {}
    /// A colleague has saved the design, or the user has uploaded a newer file for it, so the open version is
    /// no longer the latest one.
    virtual void newerVersionSaved(DRSEvent&) {}
};

class DRSEventSource : public EventSource<DRSEventSite> {
public:
    static DRSEventSource* get();
    void fireReadOnlyStateChanged(DRSEvent& event) { fire(&DRSEventSite::readOnlyStateChanged, event); }
    void fireNewerVersion(DRSEvent& event) { fire(&DRSEventSite::newerVersionSaved, event); }
};

/// Remembers the designs that the user has marked as read-only. Users do this to try something without
/// reserving a design.
class DesignReadOnlyStateMgr {
public:
    static DesignReadOnlyStateMgr* get();

    /// Returns an error when the mark could not be stored and holds only until the design is closed.
    Status mark(Document* document, bool readOnly) const;
    /// Applies the stored marks to designs that were just opened.
    void apply(const std::vector<Document*>& documents) const;
};

}  // namespace Ks
