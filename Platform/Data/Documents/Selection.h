#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Entity.h"

namespace Ks {

/// How an object is reached: the component instances on the way, then the object itself.
class ObjectPath {
public:
    ObjectPath() = default;
    /// The path of an object that lies in its asset's own root, or right in one of its components.
    explicit ObjectPath(Entity* leaf);
    explicit ObjectPath(std::vector<StrongRef<Entity>> entities) : entities_(std::move(entities)) {}

    /// The object, or null once it or an instance on the way was deleted.
    Entity* leaf() const;
    const std::vector<StrongRef<Entity>>& entities() const { return entities_; }
    std::size_t size() const { return entities_.size(); }
    bool isEmpty() const { return entities_.empty(); }
    ObjectPath child(Entity* entity) const;
    /// Where the object's space lies in that of the path's root.
    DrGeMatrix3d transform() const;
    /// Ids that find the same object again after the design was closed and opened.
    HString toString() const;
    static ObjectPath fromString(Asset* asset, std::string_view text);

    friend bool operator==(const ObjectPath& a, const ObjectPath& b) { return a.entities_ == b.entities_; }

private:
    std::vector<StrongRef<Entity>> entities_;
};

/// Something that the user can select.
class Selection : public Object, public RefCounted {
    KS_INTERFACE("Ks::Selection", Selection)
public:
};

/// An object of a design, selected by its path. There is one for each path: equal paths give the same object.
class LogicalSelection : public Selection {
    KS_INTERFACE("Ks::LogicalSelection", LogicalSelection, Selection)
public:
    static StrongRef<LogicalSelection> make(const ObjectPath& path);
    ~LogicalSelection() override;

    const ObjectPath& logicalPath() const { return path_; }
    /// Adds the object's box, in the space of the path's root. False when the object has none.
    bool calculateBounds(BBox& bounds) const;

protected:
    friend class Entity;
    explicit LogicalSelection(const ObjectPath& path) : path_(path) {}

private:
    const ObjectPath path_;
};

class SelectionSet;

class SelectionSetEvent : public Event {
public:
    explicit SelectionSetEvent(SelectionSet* set) : Event(after), selectionSet(set) {}
    SelectionSet* selectionSet;
};

class SelectionSetEventSite : public EventSite {
public:
    virtual void selectionSetChanged(SelectionSetEvent&) {}
};

class SelectionSetEventSource : public EventSource<SelectionSetEventSite> {
public:
    static SelectionSetEventSource* get();
    void fireSelectionSetChanged(SelectionSetEvent& event) {
        fire(&SelectionSetEventSite::selectionSetChanged, event);
    }
};

/// What is selected, in the order of picking.
class SelectionSet {
public:
    std::size_t size() const { return selections_.size(); }
    bool isEmpty() const { return selections_.empty(); }
    const std::vector<StrongRef<Selection>>& selections() const { return selections_; }
    /// Those of the selections that are objects of a design, by their paths.
    std::vector<ObjectPath> paths() const;
    bool has(const Selection* selection) const;
    void add(const StrongRef<Selection>& selection);
    void remove(const Selection* selection);
    void set(std::vector<StrongRef<Selection>> selections);
    void clear() { set({}); }

private:
    void changed();
    std::vector<StrongRef<Selection>> selections_;
};

}  // namespace Ks
