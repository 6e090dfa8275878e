/*
 * Renames, deletes and pastes objects of a design, each as a request that runs inside one
 * transaction. `Request::execute` drives them all: the subclass does its work in `onExecute`, and
 * an error in the status keeps the transaction from being committed. So `onExecute` can return at
 * the first object that it has to refuse. The functions at the end build delete requests from the
 * paths of the chosen objects.
 */
#include "Platform/Data/Documents/Request.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"

namespace Ks {

static IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("Platform", key, otherwise);
}

void Request::execute(Status& status, const IString& cmdKey) {
    // A status of its own, so that errors the caller already had don't keep this request from
    // running or committing.
    Status own;
    {
        TransactionScope transaction(asset_->transactionMgr(), userName_, cmdKey);
        onPreExecute(own);
        if (own.isOk())
            onExecute(own);
        if (own.isOk())
            transaction.commit();
    }
    // Runs after failures, too, and only when the transaction scope has ended. What it adds to the
    // status still reaches the caller, but no longer affects the commit.
    onPostExecute(own);
    status += own;
}

RenameRequest::RenameRequest(Asset* asset, std::vector<ObjectPath> paths, std::vector<IString> names)
    : Request(asset, text("Rename", "Rename")), paths_(std::move(paths)), names_(std::move(names)) {}

RenameRequest* RenameRequest::make(Asset* asset, std::vector<ObjectPath> paths, std::vector<IString> names) {
    return new RenameRequest(asset, std::move(paths), std::move(names));
}

// Renames an object and, for a component, also those of its instances that still carry its name.
// When "Rack" becomes "Shelf", `former` is "Rack:", and "Rack:2" keeps its last part ":2" and
// becomes "Shelf:2". An instance that was named "Left" stays as it is. The former name has to be
// read before the new one is set.
void RenameRequest::rename(Entity* named, const IString& name) {
    const IString former = named->name() + L":";
    named->name(name);
    const auto* const component = query<Comp::Component>(named);
    for (const auto& [id, entity] : named->asset()->entities()) {
        auto* const instance = component ? query<Comp::ComponentInstance>(entity.get()) : nullptr;
        // Other objects give an empty text, which can't start with `former`, since that has at
        // least the colon.
        const IString shown =
            instance && instance->targetComponent() == component ? instance->name() : IString();
        if (shown.starts_with(former))
            instance->name(name + shown.substr(former.size() - 1));
    }
}

/// An inserted design has the name of its file, but one that was never saved can be renamed.
Entity* RenameRequest::named(Entity* object) {
    // Finds the object that takes the new name: an instance stands for its component, and an
    // object that is neither stands for itself. Null means that it can't be renamed from here.
    const auto* const instance = query<Comp::ComponentInstance>(object);
    if (instance && instance->isXDocumentRef()) {
        const auto link = instance->linkInfo();
        const Document* const design = link ? link->toDocument() : nullptr;
        // The one case that returns a root component, by which `onExecute` recognises an unsaved
        // inserted design.
        return design && design->path().empty() ? instance->targetComponent() : nullptr;
    }
    auto* const component = instance ? instance->targetComponent() : query<Comp::Component>(object);
    if (!component)
        return object;
    return component->isRootComponent() ? nullptr : component;
}

void RenameRequest::onExecute(Status& status) {
    for (std::size_t i = 0; i < paths_.size() && i < names_.size(); ++i) {
        const IString name = Strings::trimmed(names_[i]);
        if (name.empty())
            return status.addError(text("EmptyName", "A name can't be empty."));
        if (!paths_[i].leaf())
            continue;
        Entity* const renamed = named(paths_[i].leaf());
        if (const auto* const component = query<Comp::Component>(renamed);
            component && component->isRootComponent()) {
            // The leaf is surely an instance here, since `named` returns a root component only for
            // one. The name goes to this instance, numbered within the component that contains it,
            // and `LinkUsers` is told afterwards.
            auto* const instance = query<Comp::ComponentInstance>(paths_[i].leaf());
            TransactionScope step(instance->asset()->transactionMgr(), text("Rename", "Rename"),
                                  L"RenameCommand");
            instance->name(Comp::numberedName(name, *query<Comp::Component>(instance->parent()), instance));
            LinkUsers::nameUnsaved(*instance);
            step.commit();
            continue;
        }
        if (renamed && renamed->asset()->document() == asset()->document()) {
            rename(renamed, name);
            continue;
        }
        // Reached for null, and for objects of another document. The latter pass only if their
        // asset is the one being edited in place from this design.
        if (!renamed || renamed->asset() != EIPMgr::get()->editingAsset(asset()->document()))
            return status.addError(text("RenameExternal", "Open the external design to rename it."));
        // The step belongs to the history of the design that is being edited in place.
        TransactionScope step(renamed->asset()->transactionMgr(), text("Rename", "Rename"), L"RenameCommand");
        rename(renamed, name);
        step.commit();
    }
}

DeleteRequest::DeleteRequest(Asset* asset, std::vector<ObjectPath> paths)
    : Request(asset, text("Delete", "Delete")), paths_(std::move(paths)) {}

// Looks through the whole asset, since instances of a component can be in any other component.
static bool isInUse(const Asset* asset, const Comp::Component* component) {
    return std::any_of(asset->entities().begin(), asset->entities().end(), [component](const auto& entry) {
        const auto* instance = query<Comp::ComponentInstance>(entry.second.get());
        return instance && instance->targetComponent() == component;
    });
}

/// Deletes components that have no instances any more, and those that only they used.
static void removeUnused(Asset* asset, Comp::Component* component) {
    if (!component || component->asset() != asset || isInUse(asset, component))
        return;
    // Collected before the component is removed, and held by strong references, because its
    // instances can't be relied on afterwards. If the last instance of "Rack" is deleted and
    // "Rack" holds the only "Knob", both components go. With another "Knob" elsewhere in the
    // design, that component stays.
    std::vector<StrongRef<Comp::Component>> used;
    for (const auto* instance : component->instances())
        used.push_back(instance->targetComponent());
    asset->remove(component);
    for (const auto& next : used)
        removeUnused(asset, next.get());
}

void DeleteRequest::onExecute(Status& status) {
    for (const ObjectPath& path : paths_) {
        const StrongRef<Entity> leaf = path.leaf();
        if (!leaf)
            continue;
        const auto* deletable = query<DataModel::IDeletable>(leaf.get());
        if (!deletable || !deletable->canDelete(path))
            return status.addError(text("CantDelete", "This object can't be deleted: ") + leaf->name());
        if (leaf->asset()->document() != asset()->document())
            return status.addError(text("DeleteExternal", "Open the external design to change it."));
        auto* instance = query<Comp::ComponentInstance>(leaf.get());
        // Taken before the instance is removed, since `removeUnused` needs the component
        // afterwards and must find this instance gone.
        const StrongRef<Comp::Component> component = instance ? instance->targetComponent() : nullptr;
        Asset* const design = leaf->asset();
        design->remove(leaf.get());
        removeUnused(design, component.get());
    }
}

PasteRequest::PasteRequest(Asset* asset, Entity* target, std::vector<ObjectPath> sources, bool cut,
                           const DrGeMatrix3d& space)
    : Request(asset, text("Paste", "Paste")),
      target_(target),
      sources_(std::move(sources)),
      cut_(cut),
      space_(space) {}

// Copies an object with everything below it. The copy keeps the parent, order and identity that it
// got when it was created, as those of the source would tie it to the source's place.
static Entity* copyInto(Asset* asset, const Entity* source, Entity* parent) {
    Entity* const copy = asset->create(source->typeName(), parent, source->name());
    for (const auto& [key, value] : source->properties()) {
        if (key != "parent" && key != "order" && key != "identity")
            copy->set(key, value);
    }
    for (const Entity* child : source->children())
        copyInto(asset, child, copy);
    return copy;
}

/// Moves and turns an object within its component.
static void transform(Entity& object, const DrGeMatrix3d& change) {
    auto* const body = query<Geometry::Body>(&object);
    if (!body) {
        // The change is multiplied from the left, so it acts on top of the place that the object
        // already has.
        EntityValue<DrGeMatrix3d> place{&object, "transform"};
        return place(change * place());
    }
    if (!body->mesh())
        return;
    // A body has its place in the points of its mesh. They are changed in a new mesh, so anything
    // else that holds the former one, such as the body this was copied from, keeps its shape.
    const auto mesh = std::make_shared<Mesh>(*body->mesh());
    for (auto& [x, y, z] : mesh->points) {
        const DrGePoint3d point = change * DrGePoint3d(x, y, z);
        x = float(point.x), y = float(point.y), z = float(point.z);
    }
    // Normals are directions, so they are multiplied as vectors, not as points: moving a body must
    // not alter them.
    for (auto& [x, y, z] : mesh->normals) {
        const DrGeVector3d normal = change * DrGeVector3d(x, y, z);
        x = float(normal.x), y = float(normal.y), z = float(normal.z);
    }
    body->mesh(mesh);
}

/// Gives a pasted instance another number if the component that contains it has another one with this name.
static void makeNameUnique(Comp::ComponentInstance& pasted) {
    const auto* const holder = query<Comp::Component>(pasted.parent());
    const IString name = LinkUsers::shownName(pasted);
    // The pasted instance is already among the instances and counts itself, so only a count above
    // 1 means a clash. A second "Knob:1" is cut at its last colon, and "Knob" gets a new number. A
    // name without a colon is used whole.
    if (holder && std::ranges::count(holder->instances(), name, [](const auto* instance) {
                      return LinkUsers::shownName(*instance);
                  }) > 1)
        pasted.name(Comp::numberedName(name.substr(0, name.rfind(L':')), *holder, &pasted));
}

/// Adds the components that move with the instance: its own and all in it. Inserted designs stay as they are.
static void addInside(const Comp::ComponentInstance& instance, std::set<const Entity*>& inside) {
    // A component that is already in the set ends the search, so one with many instances is walked
    // through once.
    const auto* const component = instance.isXDocumentRef() ? nullptr : instance.targetComponent();
    if (!component || !inside.insert(component).second)
        return;
    for (const auto* inner : component->instances())
        addInside(*inner, inside);
}

void PasteRequest::onExecute(Status& status) {
    Asset* const design = target_ ? target_->asset() : nullptr;
    if (!design || design->document() != asset()->document())
        return status.addError(text("NoPasteTarget", "There is no component to paste into."));
    struct Source {
        Entity* object;
        DrGeMatrix3d change;
    };
    // All sources are checked and gathered first. Objects are moved or copied only after the last
    // check has passed.
    std::vector<Source> sources;
    std::set<const Entity*> inside;
    for (const ObjectPath& noted : sources_) {
        const ObjectPath path = noted.present();
        Entity* const source = path.leaf();
        auto* pasteSource = query<DataModel::IPasteSource>(source);
        if (!pasteSource)
            continue;
        if (source->asset() != design)
            return status.addError(text("PasteForeign",
                                        "Objects of another design can't be pasted here. To add a saved "
                                        "design, choose Insert into Current Design."));
        if (cut_ && !pasteSource->canCut(path))
            return status.addError(text("CantCut", "This object can't be moved: ") + source->name());
        if (const auto* const instance = query<Comp::ComponentInstance>(source))
            addInside(*instance, inside);
        // What was cut from the target itself stays in its place there, even if the target is shown
        // elsewhere.
        const bool stays = cut_ && source->parent() == target_.get();
        // Leads from the source's component to the common space and from there into the target. If
        // the source's component is shown at x = 30 and the target at x = 10, the object moves by
        // 20 within its new component and so stays where it was seen.
        sources.push_back({source, stays ? DrGeMatrix3d() : space_.inverse() * path.transform()});
    }
    // Can be checked only now, when `inside` has the components of all sources. It holds for
    // copies as well as for cut objects.
    if (inside.contains(target_.get()))
        return status.addError(text("PasteIntoItself", "A component can't be put into itself."));
    // Objects whose component is pasted, too, come with it.
    std::erase_if(sources, [&](const Source& each) { return inside.contains(each.object->parent()); });

    // The change that each cut object got when it was moved. It stays empty when copying, so then
    // every source gets a copy.
    std::map<Entity*, DrGeMatrix3d> moved;
    for (auto& [source, change] : sources) {
        Entity* pasted = source;
        if (const auto former = moved.find(source); former != moved.end()) {
            // The same object at the same place again would only be a duplicate.
            if (change == former->second)
                continue;
            // It was cut from several instances of its component. All but the first get a copy.
            change = change * former->second.inverse();
            // The source has already been moved, and its copy begins from there, so the first
            // change is taken out again. If the first was 5 along x and this one is 12, the copy
            // moves by the remaining 7.
            pasted = copyInto(design, source, target_.get());
        } else if (cut_) {
            moved.emplace(source, change);
            source->parent(target_.get());
        } else {
            pasted = copyInto(design, source, target_.get());
        }
        if (change != DrGeMatrix3d())
            transform(*pasted, change);
        // Has to follow the change of parent, since the name is compared with those in the new
        // component.
        if (auto* const instance = query<Comp::ComponentInstance>(pasted))
            makeNameUnique(*instance);
    }
}

namespace DataModel {

// The request belongs to the design of the outermost object in the path. The leaf may be in
// another one, which `onExecute` checks.
Request* IDeletable::provideDeleteRequest(const ObjectPath& path) {
    return path.leaf() ? new DeleteRequest(path.entities().front()->asset(), {path}) : nullptr;
}

// Reports all paths as covered and deletes them with one request, so they share a transaction and
// one refused object stops the commit for all.
Request* IDeletable::provideMultiDeleteRequest(const std::vector<ObjectPath>& paths,
                                               std::vector<ObjectPath>& covered) {
    covered = paths;
    const bool any = !paths.empty() && paths.front().leaf();
    return any ? new DeleteRequest(paths.front().entities().front()->asset(), paths) : nullptr;
}

}  // namespace DataModel
}  // namespace Ks
