#pragma once

#include "Platform/Base/Event.h"

/// Events of the window Job Status, for modules that have their own jobs and want to add a tab for them.
/// Such modules are developed elsewhere; `Testing/Mocks/JobMocks.cpp` simulates them.
namespace Ku {

class QTJobManagerDlg;

class ProgressManagerEvent : public Ks::Event {
public:
    explicit ProgressManagerEvent(QTJobManagerDlg* dialog) : dialog_(dialog) {}
    QTJobManagerDlg* getQTJobManagerDlg() const { return dialog_; }

private:
    QTJobManagerDlg* dialog_;
};

class ProgressManagerEventSite : public Ks::EventSite {
public:
    virtual void onProgressManagerCreated(ProgressManagerEvent&) {}
};

class ProgressManagerEventSource : public Ks::EventSource<ProgressManagerEventSite> {
public:
    static ProgressManagerEventSource* get();
    void fireOnProgressManagerCreated(ProgressManagerEvent& event) {
        fire(&ProgressManagerEventSite::onProgressManagerCreated, event);
    }
};

struct JobManagerDlgShowEvent : Ks::Event {
    explicit JobManagerDlgShowEvent(bool shown) : shown(shown) {}
    bool shown;
};

class JobManagerDlgShowEventSite : public Ks::EventSite {
public:
    virtual void jobManagerDlgShownOrHidden(JobManagerDlgShowEvent&) {}
};

class JobManagerDlgShowEventSource : public Ks::EventSource<JobManagerDlgShowEventSite> {
public:
    static JobManagerDlgShowEventSource* get();
    /// Also called when the window has been shown.
    void fireJobManagerDlgHidden(JobManagerDlgShowEvent& event) {
        fire(&JobManagerDlgShowEventSite::jobManagerDlgShownOrHidden, event);
    }
};

}  // namespace Ku
