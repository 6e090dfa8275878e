/*
 * Ties a design to its selection, views and commands and moves it between workspaces. States of
 * workspaces are created on first request and kept as long as the session, so a design that
 * returns to a workspace gets the same state again. A switch cancels commands, leaves the old
 * workspace and then enters the new one, checking after the callbacks whether they have changed
 * the situation.
 */
#include "UI/Client/Sessions/AssetSession.h"

#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SelectionMgr.h"

namespace Ku {

AssetSession::AssetSession(Ks::Asset* asset, DocumentSession* documentSession)
    : asset_(asset),
      documentSession_(documentSession),
      selectionManager_(std::make_unique<SelectionMgr>()),
      viewManager_(std::make_unique<ViewMgr>(this)),
      commandManager_(std::make_unique<CommandMgr>(this)) {
    workspaceIndex(documentSession ? documentSession->workspaceIndex() : 0);
}

// Defined here because `unique_ptr` needs the complete types to delete the managers and states.
AssetSession::~AssetSession() = default;

bool AssetSession::isModelingAsset() const {
    return asset()->assetTypeIdentifier() == Ks::veltraAssetType;
}

void AssetSession::cancelActiveCommand() {
    commandManager_->cancelAll(true);
}

EnvironmentDefinition* AssetSession::activeEnvironment() const {
    return environment_ ? environment_->environmentDefinition() : nullptr;
}

EnvironmentState* AssetSession::environmentState(EnvironmentDefinition* definition) {
    if (!definition)
        return nullptr;
    auto& state = environments_[definition];
    if (!state)
        state = std::make_unique<EnvironmentState>(this, definition);
    return state.get();
}

bool AssetSession::activateEnvironment(EnvironmentDefinition* definition) {
    if (!definition || !definition->supports(asset()))
        return false;
    if (definition == activeEnvironment())
        return true;
    // Keeps the session alive if a handler below releases the last other reference to it.
    const Ks::StrongRef<AssetSession> alive(this);
    cancelActiveCommand();
    EnvironmentState* const previous = environment_;
    if (previous && !isClosing()) {
        previous->environmentDefinition()->onDeactivate(this);
        EnvironmentEvent left(previous, Ks::Event::after);
        EnvironmentEventSource::get()->fireDeactivated(left);
    }
    // A command or handler may have asked the user, who may have closed the design or chosen another
    // workspace.
    if (isClosing() || environment_ != previous)
        return definition == activeEnvironment();
    environment_ = environmentState(definition);
    if (previous)
        environment_->returnState(previous);
    definition->onActivate(this);
    // If `onActivate` has itself switched from B to C, the inner call has already announced C, so
    // this call returns false without announcing B.
    if (isClosing() || activeEnvironment() != definition)
        return false;
    EnvironmentEvent entered(environment_, Ks::Event::after);
    EnvironmentEventSource::get()->fireActivated(entered);
    CommandDefinitionMgr::get()->invalidate();
    return true;
}

}  // namespace Ku
