#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

namespace {

/// Highlights the selected objects and the object under the mouse on the canvas, and deselects deleted
/// objects.
class SelectionMarks : public Ks::SelectionSetEventSite, public Ks::AssetEventSite {
public:
    SelectionMarks() {
        Ks::SelectionSetEventSource::get()->subscribe(this);
        Ks::AssetEventSource::get()->subscribe(this);
    }

    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        for (const auto& session : SessionMgr::assetSessions()) {
            SelectionMgr* const selection = session->selectionManager();
            auto* const adapter = Ks::Scene::SceneAssetAdapter::of(session->asset());
            if (!adapter)
                continue;
            if (event.selectionSet == selection->selectionSet())
                adapter->emphasize(Ks::Scene::Emphasis::selected, paths(*event.selectionSet));
            else if (event.selectionSet == selection->highlightSet())
                adapter->emphasize(Ks::Scene::Emphasis::highlighted, paths(*event.selectionSet));
        }
    }

    void entitiesChanged(Ks::EntitiesChangedEvent& event) override {
        if (event.removed.empty())
            return;
        for (const auto& session : SessionMgr::assetSessions()) {
            for (Ks::SelectionSet* set :
                 {session->selectionManager()->selectionSet(), session->selectionManager()->highlightSet()}) {
                auto kept = set->selections();
                std::erase_if(kept, [](const auto& selection) {
                    const auto* object = Ks::query<Ks::LogicalSelection>(selection.get());
                    return object && !object->logicalPath().leaf();
                });
                set->set(std::move(kept));
            }
        }
    }

private:
    static std::vector<Ks::ObjectPath> paths(const Ks::SelectionSet& set) {
        std::vector<Ks::ObjectPath> paths;
        for (const auto& selection : set.selections())
            if (const auto* object = Ks::query<Ks::LogicalSelection>(selection.get()))
                paths.push_back(object->logicalPath());
        return paths;
    }
};

[[maybe_unused]] const auto* const marks = new SelectionMarks;

}  // namespace
}  // namespace Ku
