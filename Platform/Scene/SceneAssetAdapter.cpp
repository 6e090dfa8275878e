/*
 * Keeps the scene nodes of one asset in step with its design, and draws its thumbnail. A change in
 * a shown asset only marks the scene as outdated; the next call that needs the nodes builds them
 * again from the component tree and then reapplies emphasis and component colours. The nodes of
 * design objects carry their entity as source, which lets picked node paths become object paths
 * and object paths find their nodes. The asset's settings and the user's options take another way,
 * into the render parameters of the fragments that were passed to `show`.
 */
#include "Platform/Scene/SceneAssetAdapter.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Units.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Data/Cloud/VersionPictures.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/NamedViews.h"
#include "Platform/Scene/Renderer.h"
#include "Platform/Scene/TracedScene.h"

#include <QtCore/QFile>
#include <QtGui/QPainter>

namespace Ks::Scene {

namespace {

const AssetExtension::Registration registration{SceneAssetAdapter::interfaceId(),
                                                [](Asset* asset) -> std::unique_ptr<AssetExtension> {
                                                    // `build` and `colorByComponent` use the component
                                                    // adapter without a null check, so they rely on this
                                                    // condition.
                                                    if (!query<Comp::ComponentAssetAdapter>(asset->adapter()))
                                                        return nullptr;
                                                    return std::make_unique<SceneAssetAdapter>(asset);
                                                }};

const ShapeStyle sketchStyle{{0.10f, 0.36f, 0.70f}, 1.4f, false, ShapeStyle::faint};
const ShapeStyle planeStyle{{0.86f, 0.55f, 0.16f}, 1, false, ShapeStyle::hide};
const ShapeStyle originStyle{{0.13f, 0.55f, 0.33f}, 1.6f, false, ShapeStyle::show};

constexpr Color plainBody{0.72f, 0.75f, 0.79f};
/// None is blue, since selected objects are.
constexpr Color componentColors[] = {{0.93f, 0.60f, 0.58f}, {0.56f, 0.82f, 0.60f}, {0.96f, 0.82f, 0.45f},
                                     {0.77f, 0.64f, 0.90f}, {0.97f, 0.66f, 0.40f}, {0.42f, 0.80f, 0.72f},
                                     {0.93f, 0.63f, 0.81f}, {0.76f, 0.83f, 0.42f}, {0.76f, 0.62f, 0.50f}};

// Fewer than three channels mean that the body has no colour of its own; a fourth one is ignored.
Color ownColor(const Geometry::Body& body) {
    const auto color = body.color();
    return color.size() >= 3 ? Color{float(color[0]), float(color[1]), float(color[2])} : plainBody;
}

void forEachBody(ARenderNode& node, const std::function<void(MeshNode&, const Geometry::Body&)>& visit) {
    if (auto* group = dynamic_cast<GroupNode*>(&node)) {
        for (const auto& child : group->children())
            forEachBody(*child, visit);
    } else if (const auto* body = dynamic_cast<Geometry::Body*>(node.source())) {
        // The cast relies on `add`: it gives a body as source only to the node that `makeNode`
        // creates for it, which is a MeshNode.
        visit(static_cast<MeshNode&>(node), *body);
    }
}

StrongRef<ARenderNode> makeNode(const Geometry::Body& body) {
    // A body without a mesh yields a null node, which `add` leaves out.
    const auto mesh = body.mesh();
    if (!mesh)
        return {};
    auto node = makeRef<MeshNode>(mesh, ownColor(body));
    node->category(Category::bodies);
    return node;
}

StrongRef<ARenderNode> makeNode(const Geometry::Sketch& sketch) {
    auto group = makeRef<GroupNode>();
    group->transform(sketch.transform());
    for (const auto& curve : sketch.curves()) {
        ShapeNode::Points points;
        // A curve is a flat list of x and y. The condition is written without a subtraction, so
        // that an empty list doesn't wrap around, and it drops an unpaired last value: 0, 0, 5, 0,
        // 7 gives the points (0, 0) and (5, 0).
        for (std::size_t i = 0; i + 1 < curve.size(); i += 2)
            points.push_back({curve[i], curve[i + 1], 0});
        group->addChild(ShapeNode::polyline(std::move(points), sketchStyle).get());
    }
    group->category(Category::sketches);
    return group;
}

StrongRef<ARenderNode> makeNode(const Geometry::WorkPlane& plane) {
    // The square is centred on the plane's origin: size 10 gives corners at -5 and 5. This node
    // has no group to carry a transform, so the corners themselves are moved into place.
    const double half = plane.size() / 2;
    const DrGeMatrix3d place = plane.transform();
    ShapeNode::Points corners{{-half, -half, 0}, {half, -half, 0}, {half, half, 0}, {-half, half, 0}};
    for (auto& corner : corners)
        corner = place * corner;
    auto node = ShapeNode::area(std::move(corners), 0.12f, planeStyle);
    node->category(Category::workPlanes);
    return node;
}

/// A ring with its axis, which keeps its size on the screen.
StrongRef<ARenderNode> makeNode(const Comp::JointOrigin& joint) {
    auto group = makeRef<GroupNode>();
    group->transform(joint.transform());
    const auto add = [&](const ShapeNode::Points& points) {
        // The first point is the middle, since the shape is scaled about it.
        ShapeNode::Points centred{DrGePoint3d::kOrigin};
        centred.insert(centred.end(), points.begin(), points.end());
        auto shape = ShapeNode::polyline(std::move(centred), originStyle);
        shape->pixelScale(1);
        group->addChild(shape.get());
    };
    DrGeCircArc3d ring;
    ring.radius = 9;
    ShapeNode::Points circle;
    // 24 steps of 15 degrees need 25 points; the last repeats the first and closes the ring.
    for (int i = 0; i <= 24; ++i)
        circle.push_back(ring.at(i * 6.283185307179586 / 24));
    add(circle);
    // With the middle put in front, this single point becomes the axis from 0 to 16.
    add({{0, 0, 16}});
    group->category(Category::jointOrigins);
    return group;
}

// Only meshes and shapes hold an emphasis, so marking a group means marking the leaves below it.
void mark(ARenderNode& node, Emphasis emphasis) {
    if (auto* group = dynamic_cast<GroupNode*>(&node)) {
        for (const auto& child : group->children())
            mark(*child, emphasis);
    } else if (auto* solid = dynamic_cast<MeshNode*>(&node)) {
        solid->emphasize(emphasis);
    } else if (auto* shape = dynamic_cast<ShapeNode*>(&node)) {
        shape->emphasize(emphasis);
    }
}

/// The part of a picture that is not empty.
QRect inkOf(const QImage& picture) {
    // Grows from a null rectangle to the bounding box of the pixels that aren't fully transparent.
    // It stays null for a blank picture, which is how `markIfBlank` recognises one.
    QRect ink;
    for (int y = 0; y < picture.height(); ++y) {
        for (int x = 0; x < picture.width(); ++x) {
            if (qAlpha(picture.pixel(x, y)) != 0)
                ink |= QRect(x, y, 1, 1);
        }
    }
    return ink;
}

/// Puts a drawing on a white sheet. Without it, the lines could not be seen in the dark theme.
void putOnPaper(QImage& drawing) {
    // This has to be measured before the fill, which would count as ink itself. The fill goes
    // behind the existing pixels, so the lines stay on top.
    const QRect sheet = inkOf(drawing);
    QPainter painter(&drawing);
    painter.setCompositionMode(QPainter::CompositionMode_DestinationOver);
    painter.fillRect(sheet, Qt::white);
}

/// A blank thumbnail would look like one that failed to load, so it gets the dashed outline of a box.
void markIfBlank(QImage& picture) {
    if (!inkOf(picture).isEmpty())
        return;
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(QRectF(picture.rect()).center());
    // A picture of 300 by 200 gets a radius of 60 and a pen 2.5 wide.
    const double radius = 0.3 * std::min(picture.width(), picture.height());
    painter.setPen(QPen(QColor(138, 146, 156), radius / 24, Qt::DashLine));
    // The corners lie at 30, 90, … 330 degrees and form a hexagon. Spokes to every second one, at
    // 30, 150 and 270 degrees, turn it into a cube seen from a corner.
    for (int corner = 0; corner < 6; ++corner) {
        const auto spoke = QLineF::fromPolar(radius, 30 + 60 * corner);
        painter.drawLine(spoke.p2(), QLineF::fromPolar(radius, 90 + 60 * corner).p2());
        if (corner % 2 == 0)
            painter.drawLine(spoke);
    }
}

}  // namespace

SceneAssetAdapter* SceneAssetAdapter::of(const Asset* asset) {
    return asset ? query<SceneAssetAdapter>(asset->adapter()) : nullptr;
}

SceneAssetAdapter::SceneAssetAdapter(Asset* asset) : asset_(asset), document_(asset->document()) {
    // The design and the transient graphics are separate branches, so that a rebuild can clear the
    // first without touching the second. `bounds` and `saveThumbnail` use only the design.
    scene_->addChild(design_.get());
    scene_->addChild(transient_.get());
    transient_->selectable(false);
    AssetEventSource::get()->subscribe(this);
    DocumentEventSource::get()->subscribe(this);
    OptionEventSource::get()->subscribe(this);
}

// Fragments can outlive the adapter, so their pointers back to it are cleared. One that has
// meanwhile been shown by another adapter points there and keeps its pointer.
SceneAssetAdapter::~SceneAssetAdapter() {
    for (const auto& fragment : fragments_)
        if (fragment && fragment->sceneAssetAdapter == this)
            fragment->sceneAssetAdapter = nullptr;
}

GroupNode* SceneAssetAdapter::scene() {
    bringUpToDate();
    return scene_.get();
}

BBox SceneAssetAdapter::bounds() {
    bringUpToDate();
    return design_->bounds();
}

// Only the first change after a build posts an event; a hundred changes in a row lead to one. It
// is queued, so listeners hear of it after the current work and not in the middle of it.
void SceneAssetAdapter::outdate() {
    if (!std::exchange(outdated_, true))
        QMetaObject::invokeMethod(
            &later_, [] { SceneEventSource::get()->fireSceneChanged(); }, Qt::QueuedConnection);
}

// While `prepare` is building, its callback may lead back here. The caller then gets the
// unfinished design, since a second `build` inside the first would clear the nodes that are being
// added. The flag isn't touched in that case, so a change made meanwhile is still picked up later.
void SceneAssetAdapter::bringUpToDate() {
    // Reset first, since `build` tells the canvases about its changes, and they ask for the scene again.
    if (!goOn_ && std::exchange(outdated_, false))
        build();
}

// Does the first build in small steps, with `goOn` called in between. It does nothing once the
// scene has been built, or when called again from its own callback.
void SceneAssetAdapter::prepare(const std::function<void()>& goOn) {
    const bool isShown = !shown_.empty();
    if (isShown || goOn_)
        return;
    outdated_ = false;
    goOn_ = &goOn;
    build();
    // This must come before `scene()`, which would otherwise skip an update that became due during
    // the build. It also keeps no pointer to the caller's function beyond this call.
    goOn_ = nullptr;
    goOn();
    TracedScene::of(scene(), hiddenCategories(), goOn);
}

void SceneAssetAdapter::build() {
    // Sessions that are about to end may keep the asset longer than its document.
    if (!document_)
        return;
    // These marks belong to nodes that are about to be replaced; `applyEmphases` starts afresh on
    // the new ones.
    marked_.clear();
    // Keeps the old nodes until the new ones exist. Otherwise their traced meshes would have to be built
    // again.
    const auto before = design_->children();
    design_->clear();
    // `add` extends this set by the asset of each component it enters. The event handlers use it
    // to tell which changes concern this scene.
    shown_ = {asset_};
    incomplete_ = false;
    auto* adapter = query<Comp::ComponentAssetAdapter>(asset_->adapter());
    const auto* const top = adapter->rootComponentInstance();
    if (auto* root = top && top->isVisible() ? top->targetComponent() : nullptr)
        add(*design_, *root);
    applyEmphases();
    // New nodes come with the bodies' own colours. Without this reset, `colorByComponent` would
    // see no change of mode and leave them so.
    coloredByComponent_ = false;
    colorByComponent(GraphicsOptionGroup::get()->MaterialColorCycling());
}

void SceneAssetAdapter::colorByComponent(bool on) {
    // `build` will colour an outdated scene.
    if (!document_ || outdated_ || std::exchange(coloredByComponent_, on) == on)
        return;
    // Hidden components are numbered too, so that the others keep their colours.
    std::map<const Entity*, std::size_t> numbers;
    // Numbers the components depth first, starting at 0. A component that already has a number
    // isn't entered again, which gives its instances one common colour and also ends the recursion
    // in a design that contains itself.
    const std::function<void(const Comp::Component*)> number = [&](const Comp::Component* component) {
        if (component && numbers.emplace(component, numbers.size()).second)
            for (const Comp::ComponentInstance* instance : component->instances())
                number(instance->targetComponent());
    };
    number(query<Comp::ComponentAssetAdapter>(asset_->adapter())->rootComponent());
    forEachBody(*design_, [&](MeshNode& solid, const Geometry::Body& body) {
        // The nine colours repeat, so component 10 gets the same one as component 1.
        solid.color(on ? componentColors[numbers[body.parent()] % std::size(componentColors)]
                       : ownColor(body));
    });
}

// The preview takes precedence over the stored offset until this is called with an empty value.
// The asset's settings aren't changed.
void SceneAssetAdapter::previewGroundPlaneOffset(std::optional<double> offset) {
    previewedOffset_ = offset;
    applySettings();
}

void SceneAssetAdapter::add(GroupNode& into, Comp::Component& component) {
    // A design may contain itself, through other designs. It isn't shown inside itself, since that would
    // never end.
    if (std::find(open_.begin(), open_.end(), &component) != open_.end())
        return;
    // Holds only the branch from the root down to this component. So a part used ten times side by
    // side is shown ten times, while A within B within A ends at the second A. The early return
    // above comes before this push, which keeps pushes and pops paired.
    open_.push_back(&component);
    shown_.insert(component.asset());
    for (DesignObject* object : component.children<DesignObject>()) {
        // Set only during `prepare`, which lets the caller react before each object.
        if (goOn_)
            (*goOn_)();
        if (!object->isVisible())
            continue;
        StrongRef<ARenderNode> node;
        if (auto* instance = query<Comp::ComponentInstance>(object)) {
            auto group = makeRef<GroupNode>();
            group->transform(instance->transform());
            // An instance without its target still gets an empty group, and the flag makes
            // `documentFullyOpened` try again.
            if (auto* target = instance->targetComponent())
                add(*group, *target);
            else
                incomplete_ = true;
            node = group;
        } else if (const auto* body = query<Geometry::Body>(object)) {
            node = makeNode(*body);
        } else if (const auto* sketch = query<Geometry::Sketch>(object)) {
            node = makeNode(*sketch);
        } else if (const auto* plane = query<Geometry::WorkPlane>(object)) {
            node = makeNode(*plane);
        } else if (const auto* joint = query<Comp::JointOrigin>(object)) {
            node = makeNode(*joint);
        }
        if (!node)
            continue;
        // `objectPath`, `applyEmphases` and `forEachBody` all find their way by this link.
        node->source(object);
        into.addChild(node.get());
    }
    open_.pop_back();
}

void SceneAssetAdapter::entitiesChanged(EntitiesChangedEvent& event) {
    if (!shown_.contains(event.asset()))
        return;
    outdate();
    // A change in a referenced design alters the nodes, but settings and units are taken from the
    // own asset alone.
    if (event.asset() != asset_)
        return;
    applySettings();
    // The grid depends on the design's unit.
    applyOptions();
}

void SceneAssetAdapter::assetRefAdded(AssetEvent& event) {
    if (shown_.contains(event.asset()))
        outdate();
}

void SceneAssetAdapter::assetRefDeleted(AssetEvent& event) {
    assetRefAdded(event);
}

void SceneAssetAdapter::documentFullyOpened(DocumentEvent&) {
    // The opened design may be one that this design refers to and that was missing.
    if (incomplete_)
        outdate();
}

// The design is built first, because `goHome` fits the camera to its bounds. The fragment must be
// in the list before settings and options are applied, since both go through that list. The visual
// style is set only here, so later option changes leave the style of a shown fragment alone.
void SceneAssetAdapter::show(ViewFragment* fragment) {
    bringUpToDate();
    fragment->scene(scene_.get());
    fragment->viewFragmentNode()->sceneAssetAdapter = this;
    std::erase_if(fragments_, [](const auto& known) { return !known; });
    fragments_.emplace_back(fragment->viewFragmentNode());
    fragment->renderParams()->visualStyle(GraphicsOptionGroup::get()->visualStyle());
    applySettings();
    applyOptions();
    goHome(*fragment);
}

std::vector<HString> SceneAssetAdapter::hiddenCategories() const {
    std::vector<HString> hidden;
    if (const auto* settings = CommonData::CommonDataAssetSettings::of(asset_)) {
        for (const IString& kind : settings->globalVisibilityOverride())
            hidden.push_back(ToHString(kind));
    }
    return hidden;
}

// Calling this often is cheap for the canvases: a setting that receives an equal value doesn't
// count as changed.
void SceneAssetAdapter::applySettings() {
    const auto* settings = CommonData::CommonDataAssetSettings::of(asset_);
    if (!settings)
        return;
    const std::vector<HString> hidden = hiddenCategories();
    for (const auto& fragment : fragments_) {
        if (!fragment)
            continue;
        auto& params = *fragment->renderParams;
        params.sceneUp(settings->sceneUp());
        params.groundPlaneOffset(float(previewedOffset_.value_or(settings->groundPlaneOffset())));
        params.hiddenCategories(hidden);
    }
}

void SceneAssetAdapter::optionValueChanged(OptionEvent& event) {
    const OptionGroup* const group = event.option()->group();
    // Before the change the option still has its old value, so that event is passed over.
    if (event.timing() != Event::before &&
        (group == GraphicsOptionGroup::get() || group == DisplayOptionGroup::get() ||
         group == GridOptionsGroup::get()))
        applyOptions();
}

void SceneAssetAdapter::applyOptions() {
    const auto& graphics = *GraphicsOptionGroup::get();
    auto& grid = *GridOptionsGroup::get();
    using Throttler = EffectsAutoThrottler;
    // An effect needs both the user's option and the throttler's consent.
    const auto allowed = [](auto effect) { return !Throttler::get()->IsEffectThrottled(effect); };
    const auto* const settings = CommonData::CommonDataAssetSettings::of(asset_);
    const auto* unit = settings ? Units::Unit::find(settings->activeUnitSystem()) : nullptr;
    // Stands in when the asset has no settings or names an unknown unit, so `unit` can be used
    // below.
    if (!unit)
        unit = Units::Unit::find(L"mm");
    const auto fixed = grid.fixedGrid(unit->abbreviation());
    colorByComponent(graphics.MaterialColorCycling());
    for (const auto& fragment : fragments_) {
        if (!fragment)
            continue;
        auto& params = *fragment->renderParams;
        // A drawing is a sheet of paper and has no ground.
        const bool isDrawing = asset_->assetTypeIdentifier() == drawingAssetType;
        params.groundPlaneEnabled(graphics.displayGroundPlane() && !isDrawing);
        params.groundShadowEnabled(graphics.groundShadowEnabled() && !isDrawing &&
                                   allowed(Throttler::groundShadow));
        params.groundReflectionEnabled(graphics.displayGroundPlane() && graphics.groundReflectionEnabled() &&
                                       allowed(Throttler::groundReflection));
        params.ambientOcclusionEnabled(graphics.ambientOccludedEnabled() &&
                                       allowed(Throttler::ambientOcclusion));
        params.objectShadowEnabled(graphics.objectShadowType() != 0 && allowed(Throttler::objectShadow));
        params.nprEffect(graphics.NPREffect());
        params.antiAliasing(DisplayOptionGroup::get()->MSAA() && allowed(Throttler::MSAA));
        params.translucentFills(graphics.transparencyOption() != betterPerformance);
        params.selectionEffect(graphics.selectionEffectOption());
        params.layoutGrid(grid.enableLayoutGrid() && grid.showLayoutGrid() && !isDrawing);
        params.gridUnit(unit->toInternal(1));
        // Zero stands for the adaptive grid. A fixed spacing is converted from the design's unit:
        // 5 mm becomes 0.5 cm.
        params.gridSpacing(grid.isAdaptive() ? 0 : unit->toInternal(fixed.spacing()));
        params.gridSubdivisions(fixed.subdivisions());
        params.gridNumbers(grid.showGridRefNumbers());
        params.groundPlaneLocked(grid.lockLayoutGrid());
    }
}

// Without settings the camera stays as it is. The user's projection option counts only if the
// asset has stored none. Fitting comes last, because it depends on the direction and projection
// chosen before.
void SceneAssetAdapter::goHome(ViewFragment& fragment, double aspect) const {
    const auto* settings = CommonData::CommonDataAssetSettings::of(asset_);
    if (!settings)
        return;
    Camera& camera = *fragment.camera();
    camera.parameters(NameView::homeParameters(*settings));
    if (settings->get<std::int64_t>("currentProjection", GraphicsOptionGroup::get()->cameraProjection()) ==
        int(EProjection::perspective))
        camera.toggleProjection(EProjection::perspective);
    camera.fit(fragment.bounds(), aspect);
}

// Nodes without an entity are left out, such as the root groups or the single curves of a sketch.
// A picked curve therefore gives a path that ends at its sketch.
ObjectPath SceneAssetAdapter::objectPath(const NodePath& path) {
    std::vector<StrongRef<Entity>> entities;
    for (std::size_t i = 0; i < path.size(); ++i)
        if (auto* entity = dynamic_cast<Entity*>(path[i]->source()))
            entities.emplace_back(entity);
    return ObjectPath(std::move(entities));
}

// Replaces the objects of this one emphasis and leaves the others alone; an empty list removes it.
void SceneAssetAdapter::emphasize(Emphasis emphasis, std::vector<ObjectPath> paths) {
    auto& known = emphasized_[emphasis];
    if (known == paths)
        return;
    known = std::move(paths);
    // `build` will mark the objects of an outdated scene.
    if (!outdated_)
        applyEmphases();
}

void SceneAssetAdapter::applyEmphases() {
    // Old marks go first, so that objects no longer listed lose theirs. `marked_` holds
    // references, which keeps these nodes alive until then.
    for (const auto& node : std::exchange(marked_, {}))
        mark(*node, Emphasis::none);
    // Descends one level for each entity by comparing sources. A hidden or deleted object has no
    // node and yields null. Its path stays in `emphasized_`, so it is marked again if a later
    // build brings it back.
    const auto find = [this](const ObjectPath& path) -> ARenderNode* {
        ARenderNode* node = design_.get();
        for (const auto& entity : path.entities()) {
            // The path of the whole design contains only the instance of its root component, which has no
            // node of its own.
            const auto* instance = query<Comp::ComponentInstance>(entity.get());
            if (instance && instance->isRootComponentInstance())
                continue;
            const auto* group = dynamic_cast<GroupNode*>(node);
            if (!group)
                return nullptr;
            const auto& children = group->children();
            const auto child = std::ranges::find_if(
                children, [&](const auto& each) { return each->source() == entity.get(); });
            if (child == children.end())
                return nullptr;
            node = child->get();
        }
        return node;
    };
    // Sorted by emphasis, so that a selected object stays marked as selected under the mouse.
    for (const auto& [emphasis, paths] : emphasized_)
        for (const auto& path : paths)
            if (auto* node = path.isEmpty() ? nullptr : find(path)) {
                mark(*node, emphasis);
                marked_.emplace_back(node);
            }
}

bool SceneAssetAdapter::saveThumbnail(const IString& path, int width, int height) {
    bringUpToDate();
    const auto fragment = ViewFragment::make();
    fragment->scene(design_.get());
    // With own settings, so that the picture doesn't depend on what the user is looking at.
    const auto params = makeRef<IRenderParams>();
    if (const auto* settings = CommonData::CommonDataAssetSettings::of(asset_))
        params->sceneUp(settings->sceneUp());
    params->layoutGrid(false);
    params->ambientOcclusionEnabled(false);
    params->hiddenCategories({Category::workPlanes, Category::jointOrigins});
    fragment->viewFragmentNode()->renderParams = params;
    // The lower limit prevents a division by zero; 400 by 200 gives an aspect of 2.
    goHome(*fragment, double(width) / std::max(1, height));
    const auto view = makeViewNode();
    view->addFragment(fragment.get());
    ViewColors colors;
    colors.selection.alpha = colors.highlight.alpha = 0;
    view->colors(colors);
    Renderer::Picture options;
    options.transparentBackground = true;
    options.samples = 4;  // enough for smooth edges
    // With thousands of components, tracing takes about as long as drawing. During a save, the window is
    // painted in between.
    if (LongWork::isRunning()) {
        const auto paint = [] { LongWork::InSteps(IString()).goOn(); };
        TracedScene::of(design_.get(), params->hiddenCategories(), paint);
        paint();
    }
    // The thumbnail shows the bodies' own colours. The nodes are shared with the canvases, so the
    // colouring the user chose has to be restored below, and no return may come in between.
    colorByComponent(false);
    QImage picture = Renderer::picture(*view, {width, height}, options);
    // Must run before `putOnPaper`, while empty areas are still transparent. A blank drawing thus
    // gets its outline first and then the paper behind it.
    markIfBlank(picture);
    if (!MissingXRefUtil::missingInPicture(*asset_->document()).empty())
        picture.setText(CloudService::incompletePicture, "true");
    if (asset_->assetTypeIdentifier() == drawingAssetType)
        putOnPaper(picture);
    colorByComponent(GraphicsOptionGroup::get()->MaterialColorCycling());
    // Thumbnails are drawn again with every save. So the file isn't flushed to the disk, and the compression
    // is a quick one.
    constexpr int quickly = 85;
    // The picture is written to a neighbouring file and then renamed over the old one. If writing
    // fails, the previous thumbnail is still there, and nobody finds a half-written file under the
    // final name.
    const std::filesystem::path file = toPath(path), beside = std::filesystem::path(file) += ".new";
    QFile target(toQString(beside.string()));
    // The rename happens while the file is still open. Unbuffered writing ensures that no data is
    // waiting in QFile by then, and that a failed write shows up in the result of `save`.
    const bool isWritten = target.open(QIODevice::WriteOnly | QIODevice::Unbuffered) &&
                           picture.save(&target, "PNG", quickly) &&
                           ::rename(beside.c_str(), file.c_str()) == 0;
    if (!isWritten)
        target.remove();
    return isWritten;
}

}  // namespace Ks::Scene
