/*
 * Keeps the marks on the canvas in step with the selection sets, and the selection sets in step
 * with the design. One object listens to both kinds of event for all asset sessions. A changed set
 * is turned into object paths and passed to the scene adapter as an emphasis, while a change in
 * the design rewrites both sets of each session.
 */
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

namespace {

/// Highlights the selected objects and the object under the mouse on the canvas. Deselects deleted objects.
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
            // The event only names a set, so the session it belongs to is found by comparing
            // pointers.
            if (event.selectionSet == selection->selectionSet())
                adapter->emphasize(Ks::Scene::Emphasis::selected, paths(*event.selectionSet));
            else if (event.selectionSet == selection->highlightSet())
                adapter->emphasize(Ks::Scene::Emphasis::highlighted, paths(*event.selectionSet));
        }
    }

    void entitiesChanged(Ks::EntitiesChangedEvent& event) override {
        // New objects alone can't make an existing selection outdated.
        if (event.removed.empty() && event.changed.empty())
            return;
        for (const auto& session : SessionMgr::assetSessions()) {
            for (Ks::SelectionSet* set :
                 {session->selectionManager()->selectionSet(), session->selectionManager()->highlightSet()})
                set->set(present(set->selections()));
        }
    }

private:
    using Selections = std::vector<Ks::StrongRef<Ks::Selection>>;
    /// Leaves out deleted objects, and follows those that are in another component now.
    static Selections present(const Selections& former) {
        Selections kept;
        for (Ks::StrongRef<Ks::Selection> selection : former) {
            const auto* const object = Ks::query<Ks::LogicalSelection>(selection.get());
            if (object && !object->logicalPath().leaf())
                continue;
            // Selections that aren't logical ones get an empty path here, which lets them pass
            // unchanged.
            const Ks::ObjectPath path = object ? object->logicalPath().present() : Ks::ObjectPath();
            if (!path.isEmpty() && path != object->logicalPath()) {
                selection = Ks::LogicalSelection::make(path);
                // Two entries can lead to the same present object. The later one is dropped if an
                // equal selection has been kept already.
                if (std::ranges::count(kept, selection))
                    continue;
            }
            kept.push_back(std::move(selection));
        }
        return kept;
    }

    static std::vector<Ks::ObjectPath> paths(const Ks::SelectionSet& set) {
        std::vector<Ks::ObjectPath> paths;
        for (const auto& selection : set.selections())
            if (const auto* object = Ks::query<Ks::LogicalSelection>(selection.get()))
                paths.push_back(object->logicalPath());
        return paths;
    }
};

// Created at program start and never deleted, so both subscriptions last as long as the program.
[[maybe_unused]] const auto* const marks = new SelectionMarks;

}  // namespace
}  // namespace Ku
