/*
 * Defines the base of sessions, with a window index and an active flag, and the events that report
 * how sessions begin, become active and end. SessionMgr changes the state and sends the events
 * through the single event source; observers override the handlers they need in the site class,
 * where each one does nothing by default.
 */
#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/Ref.h"

namespace Ku {

class AssetSession;
class DocumentSession;

/// The base class for sessions, which belong to a window.
class Session : public Ks::Object, public Ks::RefCounted {
    KS_INTERFACE("Ku::Session", Session)
public:
    int workspaceIndex() const { return workspaceIndex_; }
    void workspaceIndex(int index) { workspaceIndex_ = index; }
    bool isActive() const { return active_; }

protected:
    // There is no public setter for active_. SessionMgr changes it during a switch, before it
    // sends the matching event, so handlers already see the new value.
    friend class SessionMgr;
    int workspaceIndex_ = 0;
    bool active_ = false;
};

/// An event of a window's sessions. Events about documents have no asset session.
class SessionEvent : public Ks::Event {
public:
    SessionEvent(AssetSession* assetSession, DocumentSession* documentSession, int timing = plain)
        : Event(timing), assetSession_(assetSession), documentSession_(documentSession) {}
    AssetSession* assetSession() const { return assetSession_; }
    DocumentSession* documentSession() const { return documentSession_; }

private:
    // The event keeps neither session alive, so a handler that needs one later must hold its own
    // reference.
    AssetSession* assetSession_;
    DocumentSession* documentSession_;
};

// A document begins before its designs and ends after them. A design that is active when its
// document closes is deactivated before it ends.
class SessionEventSite : public Ks::EventSite {
public:
    virtual void sessionBeginForAsset(SessionEvent&) {}
    virtual void sessionBeginForDocument(SessionEvent&) {}
    virtual void sessionActivateForAsset(SessionEvent&) {}
    /// The design is shown, and commands may run.
    virtual void sessionPostActivateForAsset(SessionEvent&) {}
    virtual void sessionDeactivateForAsset(SessionEvent&) {}
    virtual void sessionEndForAsset(SessionEvent&) {}
    virtual void sessionEndForDocument(SessionEvent&) {}
};

class SessionEventSource : public Ks::EventSource<SessionEventSite> {
    using Site = SessionEventSite;

public:
    static SessionEventSource* get();

    void fireBeginForAsset(SessionEvent& event) { fire(&Site::sessionBeginForAsset, event); }
    void fireBeginForDocument(SessionEvent& event) { fire(&Site::sessionBeginForDocument, event); }
    void fireActivateForAsset(SessionEvent& event) { fire(&Site::sessionActivateForAsset, event); }
    void firePostActivateForAsset(SessionEvent& event) { fire(&Site::sessionPostActivateForAsset, event); }
    void fireDeactivateForAsset(SessionEvent& event) { fire(&Site::sessionDeactivateForAsset, event); }
    void fireEndForAsset(SessionEvent& event) { fire(&Site::sessionEndForAsset, event); }
    void fireEndForDocument(SessionEvent& event) { fire(&Site::sessionEndForDocument, event); }
};

}  // namespace Ku
