#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Ref.h"
#include "UI/Client/Framework/Info.h"

namespace Ks {
class Asset;
}

namespace Ku {

class AssetSession;

/// A kind of workspace for designs, such as Design or Render. It registers itself, and exists as long as its
/// module.
class EnvironmentDefinition {
public:
    /// `order` is its position in the toolbar's list of workspaces.
    EnvironmentDefinition(Info* info, int order);
    virtual ~EnvironmentDefinition();
    EnvironmentDefinition(const EnvironmentDefinition&) = delete;
    EnvironmentDefinition& operator=(const EnvironmentDefinition&) = delete;

    Info* info() const { return info_; }
    const Ks::IString& id() const { return info_->key(); }
    int order() const { return order_; }
    /// Whether this workspace is possible for the design.
    virtual bool supports(const Ks::Asset*) const { return true; }
    /// Whether the user can choose the projection.
    virtual bool supportsCameraList() const { return true; }
    virtual bool getSupportOrthoWithPerspectiveFaces() const { return false; }
    virtual void onActivate(AssetSession*) {}
    virtual void onDeactivate(AssetSession*) {}

private:
    Info* const info_;
    const int order_;
};

/// The state of a design in one of its workspaces. `returnState` is that of the workspace shown before it.
class EnvironmentState {
public:
    EnvironmentState(AssetSession* session, EnvironmentDefinition* definition)
        : session_(session), definition_(definition) {}
    AssetSession* assetSession() const { return session_; }
    EnvironmentDefinition* environmentDefinition() const { return definition_; }
    EnvironmentState* returnState() const { return returnState_; }
    void returnState(EnvironmentState* state) { returnState_ = state; }

private:
    AssetSession* session_;
    EnvironmentDefinition* definition_;
    EnvironmentState* returnState_ = nullptr;
};

class EnvironmentDefinitionMgr {
public:
    static EnvironmentDefinitionMgr* get();

    /// Sorted by `EnvironmentDefinition::order`.
    const std::vector<EnvironmentDefinition*>& environments() const { return definitions_; }
    EnvironmentDefinition* find(std::wstring_view id) const;
    /// The workspace of the active design in a window; null when there is no design. -1 stands for the active
    /// window.
    static EnvironmentDefinition* activeEnvironment(int window = -1);
    static bool isActiveEnvironmentSimResultsViewer();

private:
    friend class EnvironmentDefinition;
    std::vector<EnvironmentDefinition*> definitions_;
};

class EnvironmentEvent : public Ks::Event {
public:
    EnvironmentEvent(EnvironmentState* state, int timing) : Event(timing), state_(state) {}
    EnvironmentState* environmentState() const { return state_; }

private:
    EnvironmentState* state_;
};

class EnvironmentEventSite : public Ks::EventSite {
public:
    virtual void environmentActivated(EnvironmentEvent&) {}
    virtual void environmentDeactivated(EnvironmentEvent&) {}
};

class EnvironmentEventSource : public Ks::EventSource<EnvironmentEventSite> {
public:
    static EnvironmentEventSource* get();
    void fireActivated(EnvironmentEvent& event) { fire(&EnvironmentEventSite::environmentActivated, event); }
    void fireDeactivated(EnvironmentEvent& event) {
        fire(&EnvironmentEventSite::environmentDeactivated, event);
    }
};

/// Asks the window to show a design in this workspace.
class PreferredEnvironmentEvent : public Ks::Event {
public:
    PreferredEnvironmentEvent(AssetSession* session, EnvironmentDefinition* definition)
        : session_(session), definition_(definition) {}
    AssetSession* assetSession() const { return session_; }
    EnvironmentDefinition* environmentDefinition() const { return definition_; }

private:
    AssetSession* session_;
    EnvironmentDefinition* definition_;
};

class PreferredEnvironmentEventSite : public Ks::EventSite {
public:
    virtual void activatePreferredEnvironment(PreferredEnvironmentEvent&) {}
};

class PreferredEnvironmentEventSource : public Ks::EventSource<PreferredEnvironmentEventSite> {
public:
    static PreferredEnvironmentEventSource* get();
    void fireActivatePreferredEnvironment(PreferredEnvironmentEvent& event) {
        fire(&PreferredEnvironmentEventSite::activatePreferredEnvironment, event);
    }
};

}  // namespace Ku
