#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Entity.h"

namespace Ks {

/// The way to an object: the component instances that contain it, then the object itself.
class ObjectPath {
public:
    ObjectPath() = default;
    /// The path of an object that is in no inner component.
    explicit ObjectPath(Entity* leaf);
    explicit ObjectPath(std::vector<StrongRef<Entity>> entities) : entities_(std::move(entities)) {}

    /// The object; null when it or one of the instances was deleted.
    Entity* leaf() const;
    const std::vector<StrongRef<Entity>>& entities() const { return entities_; }
    std::size_t size() const { return entities_.size(); }
    bool isEmpty() const { return entities_.empty(); }
    ObjectPath child(Entity* entity) const;
    /// Transforms from the space of the component that contains the object into that of the path's root.
    DrGeMatrix3d transform() const;
    /// The way to the object now, since it or a component around it may have been moved into another one.
    /// Keeps as much of this path as possible. Empty if the object was deleted or is no longer shown.
    ObjectPath present() const;
    /// Ids with which the object is found again after the design was closed and opened.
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

/// An object of a design, selected by its path. Equal paths give the same selection object.
class LogicalSelection : public Selection {
    KS_INTERFACE("Ks::LogicalSelection", LogicalSelection, Selection)
public:
    static StrongRef<LogicalSelection> make(const ObjectPath& path);
    ~LogicalSelection() override;

    const ObjectPath& logicalPath() const { return path_; }
    /// Adds the object's box, in the space of the path's root. Returns false when the object has none.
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
    /// Returns the selection if it is the only one and a `T`; otherwise null.
    template <class T>
    T* only() const {
        return size() == 1 ? query<T>(selections_.front().get()) : nullptr;
    }
    /// The paths of the selected objects that belong to a design.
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
