/*
 * Computes the boxes of a design's objects, stores sketch curves as flat lists, and creates and
 * resolves the instances that show components. An instance finds its component either by an entity
 * id in its own asset or through a link to another document. Boxes are measured by going from a
 * component to its instances, from there to their target components, and back up through each
 * instance's transform. The adapter finds the root and the settings among the entities without a
 * parent, and the other lookups of a root component go through it.
 */
#include "Platform/Data/Documents/Components.h"

#include "Platform/Base/Base64.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/Triangles.h"

#include <QtCore/QScopeGuard>

namespace Ks {

namespace {

// Files contain these names, so they must not change.
const EntityClass<Comp::Component> component{"Component"};
const EntityClass<Comp::ComponentInstance> instance{"ComponentInstance"};
const EntityClass<Comp::JointOrigin> jointOrigin{"JointOrigin"};
const EntityClass<Geometry::Body> body{"Body"};
const EntityClass<Geometry::Sketch> sketch{"Sketch"};
const EntityClass<Geometry::WorkPlane> workPlane{"WorkPlane"};
const EntityClass<CommonData::CommonDataAssetSettings> settings{"Settings"};

// Takes the first match among the entities without a parent, so objects inside a component are not
// found.
template <class T>
T* firstOf(const Asset* asset) {
    for (Entity* entity : asset->children(nullptr)) {
        if (T* found = query<T>(entity))
            return found;
    }
    return nullptr;
}

}  // namespace

namespace Geometry {

BBox Body::bounds() const {
    const auto mesh = this->mesh();
    return mesh ? boundsOf(mesh->points) : BBox();
}

// Cuts the flat list of coordinates into polylines by the stored sizes, which count numbers and
// not points. Sizes 4 and 6 with ten coordinates give a line of two points and one of three.
std::vector<std::vector<double>> Sketch::curves() const {
    std::vector<std::vector<double>> curves;
    const auto points = get<std::vector<double>>("points");
    auto next = points.begin();
    for (const double size : get<std::vector<double>>("curves")) {
        // A size beyond the end of the list is cut to what is left: with sizes 4 and 6 but only
        // seven coordinates, the second curve gets three numbers.
        const auto count = std::min(std::ptrdiff_t(size), points.end() - next);
        // Only a negative size gets here. It would move the position backwards, so reading ends
        // with the curves found so far.
        if (count < 0)
            break;
        curves.emplace_back(next, next + count);
        next += count;
    }
    return curves;
}

// Writes both lists that the reading method needs. They have to change together, as the sizes
// alone tell where one curve ends and the next begins.
void Sketch::curves(const std::vector<std::vector<double>>& curves) {
    std::vector<double> sizes, points;
    for (const auto& curve : curves) {
        sizes.push_back(double(curve.size()));
        points.insert(points.end(), curve.begin(), curve.end());
    }
    set("curves", sizes);
    set("points", points);
}

// Where one curve ends doesn't matter for the box, so this reads the flat list directly. Each
// point is transformed before it is added, which gives a box in the component's space. A last x
// without its y is ignored.
BBox Sketch::bounds() const {
    BBox box;
    const auto points = get<std::vector<double>>("points");
    const DrGeMatrix3d matrix = transform();
    for (std::size_t i = 0; i + 1 < points.size(); i += 2)
        box.add(matrix * DrGePoint3d{points[i], points[i + 1], 0});
    return box;
}

StrongRef<LogicalSelection> Sketch::makeSelection(const ObjectPath& path) {
    return new SketchSelection(path);
}

// The plane is centred on its own origin: with the default size of 10, it reaches from -5 to 5 in
// x and y before the transform.
BBox WorkPlane::bounds() const {
    const double half = size() / 2;
    return BBox({-half, -half, 0}, {half, half, 0}).transformedBy(transform());
}

StrongRef<LogicalSelection> WorkPlane::makeSelection(const ObjectPath& path) {
    return new WorkPlaneSelection(path);
}

}  // namespace Geometry

namespace Comp {

std::vector<ComponentInstance*> Component::instances() const {
    return children<ComponentInstance>();
}

bool Component::isRootComponent() const {
    const auto* adapter = asset() ? query<ComponentAssetAdapter>(asset()->adapter()) : nullptr;
    return adapter && adapter->rootComponent() == this;
}

// Only visible bodies and instances count; sketches, planes and joint origins don't enlarge the
// box. Instances lead back into this method for the components they show.
BBox Component::bounds() const {
    // The components that are being measured. Designs may refer to each other in a circle, which ends here.
    thread_local std::set<const Component*> open;
    // A component that is already being measured further up adds an empty box instead of recursing
    // forever.
    if (!open.insert(this).second)
        return {};
    // Created only after the check above, so that a call that ends there doesn't remove the entry
    // of the outer call that is still running.
    const QScopeGuard leave([this] { open.erase(this); });
    BBox box;
    for (const DesignObject* object : children<DesignObject>()) {
        const bool solid = query<Geometry::Body>(const_cast<DesignObject*>(object)) ||
                           query<ComponentInstance>(const_cast<DesignObject*>(object));
        if (solid && object->isVisible())
            box.add(object->bounds());
    }
    return box;
}

// The link name decides: if it is empty, "target" is an entity id in this asset; otherwise the
// link leads to the root component of the other document's active asset. Each missing step on that
// way gives null.
Component* ComponentInstance::targetComponent() const {
    const IString name = xAssetLinkName();
    if (name.empty() || !asset())
        return asset() ? query<Component>(asset()->entity(get<std::int64_t>("target"))) : nullptr;
    const auto link = asset()->document()->linkMgr()->linkInfo(name);
    const Document* document = link ? link->toDocument() : nullptr;
    const Asset* design = document ? document->activeAsset() : nullptr;
    const auto* adapter = design ? query<ComponentAssetAdapter>(design->adapter()) : nullptr;
    return adapter ? adapter->rootComponent() : nullptr;
}

// Null clears the reference. The id has no effect while the instance has a link name, since
// `targetComponent` looks at the link first.
void ComponentInstance::target(Component* component) {
    set("target", component ? Property(component->id()) : Property());
}

std::shared_ptr<LinkInfo> ComponentInstance::linkInfo() const {
    return asset() ? asset()->document()->linkMgr()->linkInfo(xAssetLinkName()) : nullptr;
}

// Without a target the box is empty, so an instance whose external design isn't loaded doesn't
// count in the component around it.
BBox ComponentInstance::bounds() const {
    const Component* component = targetComponent();
    return component ? component->bounds().transformedBy(transform()) : BBox();
}

StrongRef<LogicalSelection> ComponentInstance::makeSelection(const ObjectPath& path) {
    return new ComponentInstanceSelection(path);
}

// Both corners are the same point, so the box has a position but no extent.
BBox JointOrigin::bounds() const {
    const DrGePoint3d origin = transform().origin();
    return {origin, origin};
}

StrongRef<LogicalSelection> JointOrigin::makeSelection(const ObjectPath& path) {
    return new JointOriginSelection(path);
}

// This finds the root because all other instances have a component as their parent.
ComponentInstance* ComponentAssetAdapter::rootComponentInstance() const {
    return firstOf<ComponentInstance>(asset());
}

Component* ComponentAssetAdapter::rootComponent() const {
    const ComponentInstance* root = rootComponentInstance();
    return root ? root->targetComponent() : nullptr;
}

Component* rootComponentOf(const Asset* asset) {
    const auto* const adapter = asset ? query<ComponentAssetAdapter>(asset->adapter()) : nullptr;
    return adapter ? adapter->rootComponent() : nullptr;
}

Entity* ComponentAssetAdapter::assetSettings() const {
    return firstOf<CommonData::CommonDataAssetSettings>(asset());
}

// The component gets no parent. It appears in the design only when an instance refers to it, see
// `insert`.
Component* ComponentAssetAdapter::newComponent(const IString& name) const {
    auto* component = asset()->create<Component>(nullptr, name);
    component->persistentIdentifier(UuidGenerator::generateRandomUuid());
    return component;
}

ComponentInstance* ComponentAssetAdapter::insert(Component* component, Component* into,
                                                 const DrGeMatrix3d& transform) const {
    auto* instance = place(component->name(), into, transform);
    instance->target(component);
    return instance;
}

// The instance stores only the name of the link, not a pointer to the document, so it is resolved
// anew at each access.
ComponentInstance* ComponentAssetAdapter::insert(Document* external, Component* into,
                                                 const DrGeMatrix3d& transform) const {
    const auto link = asset()->document()->linkMgr()->addLink(external);
    auto* instance = place(EarlierVersions::designName(*external), into, transform);
    instance->xAssetLinkName(link->name());
    return instance;
}

// `into` must not be null. The name is computed before the instance exists, so the new one can't
// count itself as a sibling.
ComponentInstance* ComponentAssetAdapter::place(const IString& name, Component* into,
                                                const DrGeMatrix3d& transform) const {
    auto* instance = asset()->create<ComponentInstance>(into, numberedName(name, *into));
    instance->transform(transform);
    return instance;
}

ComponentInstance* selectedComponent(const SelectionSet* selection) {
    const auto* const selected = selection ? selection->only<ComponentInstanceSelection>() : nullptr;
    return selected ? selected->componentInstance() : nullptr;
}

// Takes the highest number in use plus one and doesn't fill gaps: beside "Bolt:1" and "Bolt:4", a
// new "Bolt" becomes "Bolt:5". The names compared are those shown to the user.
IString numberedName(const IString& name, const Component& into, const ComponentInstance* own) {
    int number = 1;
    for (const ComponentInstance* sibling : into.instances()) {
        const IString other = sibling == own ? IString() : LinkUsers::shownName(*sibling);
        // The size is checked first, so that the character after the name exists. The colon keeps
        // "Bolt plate:7" from counting for "Bolt". Text without digits after the colon reads as 0
        // and leaves the number at 1 or more.
        if (other.size() > name.size() && other.starts_with(name) && other[name.size()] == L':')
            number = std::max(number, 1 + int(std::wcstol(other.c_str() + name.size() + 1, nullptr, 10)));
    }
    return name + L":" + std::to_wstring(number);
}

}  // namespace Comp

namespace CommonData {

CommonDataAssetSettings* CommonDataAssetSettings::of(const Asset* asset) {
    return asset ? query<CommonDataAssetSettings>(asset->adapter()->assetSettings()) : nullptr;
}

// Asks each child for the interface by its id, which is looked up once and then kept. The cast
// relies on `queryInterface` returning a pointer to just that interface.
NameView::NamedViews* CommonDataAssetSettings::namedViews() const {
    static const UniqueString* id = UniqueString::find("Ks::NameView::NamedViews", true);
    for (Entity* child : children()) {
        if (void* views = child->queryInterface(id))
            return static_cast<NameView::NamedViews*>(views);
    }
    return nullptr;
}

}  // namespace CommonData
}  // namespace Ks
