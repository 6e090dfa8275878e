/*
 * Keeps the sorted registry of workspace definitions, which enter it in their constructor and
 * leave it in their destructor, and finds the workspace that a window's active design shows. The
 * registry and both event sources are created at first use and never deleted, so they outlast
 * static objects that still use them at exit.
 */
#include "UI/Client/Sessions/Environment.h"

#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

EnvironmentDefinition::EnvironmentDefinition(Info* info, int order) : info_(info), order_(order) {
    auto& all = EnvironmentDefinitionMgr::get()->definitions_;
    // Goes before the first definition of greater order, so equal orders keep the sequence of
    // registration: with 10, 20 present, another 10 lands at index 1.
    const auto place =
        std::find_if(all.begin(), all.end(), [order](auto* other) { return other->order() > order; });
    all.insert(place, this);
}

EnvironmentDefinition::~EnvironmentDefinition() {
    std::erase(EnvironmentDefinitionMgr::get()->definitions_, this);
}

EnvironmentDefinitionMgr* EnvironmentDefinitionMgr::get() {
    static auto* instance = new EnvironmentDefinitionMgr;
    return instance;
}

EnvironmentDefinition* EnvironmentDefinitionMgr::find(std::wstring_view id) const {
    for (EnvironmentDefinition* definition : definitions_) {
        if (definition->id() == id)
            return definition;
    }
    return nullptr;
}

EnvironmentDefinition* EnvironmentDefinitionMgr::activeEnvironment(int window) {
    const AssetSession* session = SessionMgr::get(window)->activeAssetSession();
    return session ? session->activeEnvironment() : nullptr;
}

bool EnvironmentDefinitionMgr::isActiveEnvironmentSimResultsViewer() {
    const EnvironmentDefinition* active = activeEnvironment();
    return active && active->id() == L"SimResultsViewerEnvironment";
}

EnvironmentEventSource* EnvironmentEventSource::get() {
    static auto* instance = new EnvironmentEventSource;
    return instance;
}

PreferredEnvironmentEventSource* PreferredEnvironmentEventSource::get() {
    static auto* instance = new PreferredEnvironmentEventSource;
    return instance;
}

}  // namespace Ku
