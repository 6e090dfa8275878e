#pragma once

#include "Platform/Data/Documents/EntityValue.h"
#include "Platform/Data/Documents/Request.h"

namespace Ks {

class LinkInfo;

/// An object that users can see, delete and move. Its parent is a component; only the instance of the root
/// component has no parent.
class DesignObject : public Entity,
                     public DataModel::IDeletable,
                     public DataModel::IPasteSource,
                     public CommonData::IDerivedEntity {
    KS_INTERFACE("Ks::DesignObject", DesignObject, Entity, DataModel::IDeletable, DataModel::IPasteSource,
                 CommonData::IDerivedEntity)
public:
    bool isDerived() const override { return !get<HString>("derivedFrom").empty(); }
    EntityValue<bool> isVisible{this, "visible", true};
    /// The box in the space of its component; empty for objects without one.
    virtual BBox bounds() const { return {}; }
};

namespace Geometry {

/// A solid thing: triangles with named faces.
class Body : public DesignObject {
    KS_INTERFACE("Ks::Geometry::Body", Body, DesignObject)
public:
    std::shared_ptr<const Mesh> mesh() const { return get<std::shared_ptr<const Mesh>>("mesh"); }
    void mesh(std::shared_ptr<const Mesh> mesh) { set("mesh", std::move(mesh)); }
    EntityValue<IString> appearance{this, "appearance"};
    /// Red, green and blue from 0 to 1. Without it, the body has the colour of its appearance.
    EntityValue<std::vector<double>> color{this, "color"};
    BBox bounds() const override;
};

/// Curves drawn on a plane.
class Sketch : public DesignObject {
    KS_INTERFACE("Ks::Geometry::Sketch", Sketch, DesignObject)
public:
    /// Transforms the sketch plane into the component.
    EntityValue<DrGeMatrix3d> transform{this, "transform"};
    /// Each entry is a polyline: the coordinates of its points as x, y, x, y …
    std::vector<std::vector<double>> curves() const;
    void curves(const std::vector<std::vector<double>>& curves);
    BBox bounds() const override;
    StrongRef<LogicalSelection> makeSelection(const ObjectPath& path) override;
};

class WorkPlane : public DesignObject {
    KS_INTERFACE("Ks::Geometry::WorkPlane", WorkPlane, DesignObject)
public:
    /// Its x and y axes span the plane.
    EntityValue<DrGeMatrix3d> transform{this, "transform"};
    EntityValue<double> size{this, "size", 10.0};
    BBox bounds() const override;
    StrongRef<LogicalSelection> makeSelection(const ObjectPath& path) override;
};

class SketchSelection : public LogicalSelection {
    KS_INTERFACE("Ks::Geometry::SketchSelection", SketchSelection, LogicalSelection)
public:
    explicit SketchSelection(const ObjectPath& path) : LogicalSelection(path) {}
    Sketch* sketch() const { return query<Sketch>(logicalPath().leaf()); }
};

class WorkPlaneSelection : public LogicalSelection {
    KS_INTERFACE("Ks::Geometry::WorkPlaneSelection", WorkPlaneSelection, LogicalSelection)
public:
    explicit WorkPlaneSelection(const ObjectPath& path) : LogicalSelection(path) {}
    WorkPlane* workPlane() const { return query<WorkPlane>(logicalPath().leaf()); }
};

}  // namespace Geometry

namespace Comp {

class ComponentInstance;

/// A part of a design. It contains bodies, sketches, planes, origins, and instances of other components.
class Component : public Entity {
    KS_INTERFACE("Ks::Comp::Component", Component, Entity)
public:
    /// An id that stays the same in all versions and copies of the file.
    EntityValue<HString> persistentIdentifier{this, "persistentIdentifier"};
    EntityValue<IString> partNumber{this, "partNumber"};
    EntityValue<IString> description{this, "description"};
    IString userName() const { return name(); }
    void userName(const IString& userName) { name(userName); }

    std::vector<ComponentInstance*> instances() const;
    std::vector<Geometry::Body*> bodies() const { return children<Geometry::Body>(); }
    bool isRootComponent() const;
    /// The box of the visible bodies, also of those in inner components, in this component's space.
    BBox bounds() const;
};
using ComponentBase = Component;

/// A component at its place in another one.
class ComponentInstance : public DesignObject {
    KS_INTERFACE("Ks::Comp::ComponentInstance", ComponentInstance, DesignObject)
public:
    /// The component, from this design or an external one. Null while an external design is not loaded.
    Component* targetComponent() const;
    Component* targetComponentBase() const { return targetComponent(); }
    void target(Component* component);
    EntityValue<DrGeMatrix3d> transform{this, "transform"};
    bool isRootComponentInstance() const { return get<bool>("root"); }
    /// Whether it shows another document, and the name of the link that leads there.
    bool isXDocumentRef() const { return !xAssetLinkName().empty(); }
    EntityValue<IString> xAssetLinkName{this, "link"};
    std::shared_ptr<LinkInfo> linkInfo() const;

    BBox bounds() const override;
    bool canDelete(const ObjectPath&) const override { return !isRootComponentInstance(); }
    bool requiresMultiDelete(const ObjectPath&) const override { return true; }
    bool canCut(const ObjectPath&) const override { return !isRootComponentInstance(); }
    bool canReorder() const override { return !isRootComponentInstance(); }
    StrongRef<LogicalSelection> makeSelection(const ObjectPath& path) override;
};
using ComponentBaseInstance = ComponentInstance;

/// A coordinate system at which components are joined.
class JointOrigin : public DesignObject {
    KS_INTERFACE("Ks::Comp::JointOrigin", JointOrigin, DesignObject)
public:
    EntityValue<DrGeMatrix3d> transform{this, "transform"};
    BBox bounds() const override;
    StrongRef<LogicalSelection> makeSelection(const ObjectPath& path) override;
};

class ComponentInstanceSelection : public LogicalSelection {
    KS_INTERFACE("Ks::Comp::ComponentInstanceSelection", ComponentInstanceSelection, LogicalSelection)
public:
    explicit ComponentInstanceSelection(const ObjectPath& path) : LogicalSelection(path) {}
    ComponentInstance* componentInstance() const { return query<ComponentInstance>(logicalPath().leaf()); }
};

/// Returns the selected component. Null if something else is selected, too, or if there is no selection.
ComponentInstance* selectedComponent(const SelectionSet* selection);

class JointOriginSelection : public LogicalSelection {
    KS_INTERFACE("Ks::Comp::JointOriginSelection", JointOriginSelection, LogicalSelection)
public:
    explicit JointOriginSelection(const ObjectPath& path) : LogicalSelection(path) {}
    JointOrigin* jointOrigin() const { return query<JointOrigin>(logicalPath().leaf()); }
};

/// The adapter of every design: its root component, and its settings.
class ComponentAssetAdapter : public AssetAdapter {
    KS_INTERFACE("Ks::Comp::ComponentAssetAdapter", ComponentAssetAdapter, AssetAdapter)
public:
    using AssetAdapter::AssetAdapter;

    /// For a drawing, its component contains the sheet. Null for an asset of the type `nonCadAssetType`.
    ComponentInstance* rootComponentInstance() const;
    Component* rootComponent() const;
    Entity* assetSettings() const override;
    /// Makes a component without instances.
    Component* newComponent(const IString& name) const;
    /// Adds another instance of a component below `into`.
    ComponentInstance* insert(Component* component, Component* into, const DrGeMatrix3d& transform) const;
    /// Adds an instance that shows another document.
    ComponentInstance* insert(Document* external, Component* into, const DrGeMatrix3d& transform) const;

private:
    ComponentInstance* place(const IString& name, Component* into, const DrGeMatrix3d& transform) const;
};

/// A name for an instance: the name of what it shows, with a number that makes it unique in the component. If
/// the instance is already there, pass it as `own`, so that its present name doesn't count.
IString numberedName(const IString& name, const Component& into, const ComponentInstance* own = nullptr);

/// The root component of an asset. Null for an asset of the type `nonCadAssetType`, or if the asset is null.
Component* rootComponentOf(const Asset* asset);

}  // namespace Comp
}  // namespace Ks
