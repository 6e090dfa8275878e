#pragma once

#include "Platform/Data/Documents/Asset.h"
#include "UI/Client/Sessions/DocumentSession.h"

namespace Ku {

class CommandMgr;
class EnvironmentDefinition;
class EnvironmentState;
class SelectionMgr;
class ViewMgr;

/// A design in a window, with its commands, selection and views.
class AssetSession : public Session {
    KS_INTERFACE("Ku::AssetSession", AssetSession, Session)
public:
    AssetSession(Ks::Asset* asset, DocumentSession* documentSession);
    ~AssetSession() override;

    Ks::Asset* asset() const { return asset_.get(); }
    DocumentSession* documentSession() const { return documentSession_.get(); }
    CommandMgr* commandManager() const { return commandManager_.get(); }
    SelectionMgr* selectionManager() const { return selectionManager_.get(); }
    ViewMgr* viewManager() const { return viewManager_.get(); }
    /// Whether the design can be modelled, unlike a drawing.
    bool isModelingAsset() const;

    bool isClosing() const { return closing_; }
    void setClosing(bool value) { closing_ = value; }
    void cancelActiveCommand();
    /// The user's current interaction (InteractionEvent::Kind); 0 when there is none.
    int currentInteraction() const { return interaction_; }
    void currentInteraction(int interaction) { interaction_ = interaction; }

    // ---- the workspace in which the design is shown
    EnvironmentDefinition* activeEnvironment() const;
    EnvironmentState* activeEnvironmentState() const { return environment_; }
    EnvironmentState* environmentState(EnvironmentDefinition* definition);
    /// Changes the workspace. Returns whether the design is in it afterwards, since not every design supports
    /// each workspace.
    bool activateEnvironment(EnvironmentDefinition* definition);

private:
    Ks::StrongRef<Ks::Asset> asset_;
    Ks::StrongRef<DocumentSession> documentSession_;
    std::unique_ptr<SelectionMgr> selectionManager_;
    std::unique_ptr<ViewMgr> viewManager_;
    std::unique_ptr<CommandMgr> commandManager_;
    std::map<EnvironmentDefinition*, std::unique_ptr<EnvironmentState>> environments_;
    EnvironmentState* environment_ = nullptr;
    bool closing_ = false;
    int interaction_ = 0;
};

}  // namespace Ku
