/*
 * Turns the camera to look straight at a sketch, a joint origin, a work plane or a clicked face.
 * `targetOf` reduces the object to a point, a normal and a frame in world space, `upFor` chooses
 * the upright direction, and `lookAt` writes the new camera. The command first tries the current
 * selection. If that gives no target, it waits, and a click in the canvas or a change of the
 * selection goes through the same `look`, which moves the camera and ends the command.
 */
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

using Ks::Geometry::Sketch;
using Ks::Geometry::WorkPlane;
using Ks::Scene::RawHitInfo;

/// A flat object in the world that the camera can look at.
struct Target {
    DrGePoint3d point;
    DrGeVector3d normal;
    /// The frame that decides what is upright: that of a sketch or joint origin, otherwise that of the
    /// component that contains the object.
    DrGeMatrix3d frame;
    // A sketch gets its upright direction from its own axes, and a face can become the pivot of
    // the camera.
    enum Kind { face, plane, sketch } kind = plane;
};

/// Returns what the camera shall look at. For a body or a component this is the face that was clicked, so
/// `hit` is needed.
std::optional<Target> targetOf(const Ks::ObjectPath& path, const RawHitInfo* hit) {
    const DrGeMatrix3d around = path.transform();
    // The plane passes through the origin of the matrix, with its z axis, column 2, as normal. The
    // normal is brought to unit length in case the matrix scales.
    const auto planeOf = [](const DrGeMatrix3d& own, const DrGeMatrix3d& frame, Target::Kind kind) {
        return Target{own.origin(), own.column(2).normal(), frame, kind};
    };
    // A joint origin and a sketch bring their own frame, so it includes their transform. A work
    // plane below uses just the frame around it.
    if (const auto* joint = Ks::query<Ks::Comp::JointOrigin>(path.leaf()))
        return planeOf(around * joint->transform(), around * joint->transform(), Target::plane);
    if (const auto* sketch = Ks::query<Sketch>(path.leaf()))
        return planeOf(around * sketch->transform(), around * sketch->transform(), Target::sketch);
    if (const auto* plane = Ks::query<WorkPlane>(path.leaf()))
        return planeOf(around * plane->transform(), around, Target::plane);
    // Other objects have no plane of their own and need the face that was hit. A zero normal gives
    // no direction to look along, so there is no target.
    if (!hit || hit->localNormal.isZeroLength())
        return {};
    const DrGeMatrix3d& toWorld = hit->localToWorldTransform;
    return Target{toWorld * hit->localHitPoint, (toWorld * hit->localNormal).normal(), toWorld, Target::face};
}

// For a sketch, takes the axis direction nearest to the present upright, so the view turns as
// little as possible. Otherwise uses the default up of the design within the target's frame, or
// the present upright if there are no settings.
DrGeVector3d upFor(const Target& target, const DrGeVector3d& sight, const Ks::Scene::Camera& camera) {
    const DrGeVector3d x = target.frame.column(0), y = target.frame.column(1),
                       now = camera.parameters().upright();
    // With x = (1, 0, 0), y = (0, 1, 0) and an upright of (0.9, 0.1, 0), the products are 0.1,
    // -0.1, 0.9 and -0.9, so x is taken. On a tie the earlier entry wins, which favours y.
    if (target.kind == Target::sketch)
        return std::max({y, -y, x, -x},
                        [&](const auto& a, const auto& b) { return a.dotProduct(now) < b.dotProduct(now); });
    const auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    const DrGeVector3d up = settings ? (target.frame * settings->defaultSceneUp()).normal() : now;
    // An up vector parallel to the line of sight can't orient the view. Looking down along (0, 0,
    // -1) with z as up, the product is 0, and x = (1, 0, 0) crossed with the sight gives (0, 1, 0)
    // instead.
    return sight.crossProduct(up).length() < 1e-5 ? x.crossProduct(sight) : up;
}

/// Looks straight at the target, from the side where the camera is and from the same distance.
void lookAt(const Target& target, Ks::Scene::Camera& camera) {
    auto next = camera.parameters();
    // Picks the sign of the normal that agrees with the present direction, which keeps the camera
    // on its side of the plane.
    const DrGeVector3d sight =
        next.direction().dotProduct(target.normal) > 0 ? target.normal : -target.normal;
    // Has to precede the new target, since the distance is measured to the old one. At distance 10
    // from the point (0, 0, 5), a sight of (0, 0, -1) puts the camera at (0, 0, 15).
    next.position = target.point - sight * next.position.distanceTo(next.target);
    next.target = target.point;
    // `upFor` reads the present upright from the camera, so it must run before the new parameters
    // are set.
    next.up = upFor(target, sight, camera);
    camera.parameters(next);
    if (target.kind == Target::face && UIBaseOptionGroup::get()->cameraPivotEnabled()) {
        camera.pivot(target.point);
        camera.pivotEnabled(true);
    }
}

/// Looks at the selected object, or waits until one is selected in the canvas or the browser.
class LookAtCmd : public CameraCmd, private Ks::SelectionSetEventSite {
public:
    LookAtCmd(CameraCmdDef* definition, const CommandContext& context) : CameraCmd(definition, context) {
        cursor(Ks::CursorResource::defaultCursor(Qt::PointingHandCursor));
    }

    // Highlights just what a click could use, by the same test as in `mouseUp`. With nothing
    // suitable under the mouse, the empty list removes the highlight.
    void mouseMove(MouseEvent& event) override {
        const auto scene = sceneUnder(event);
        std::vector<Ks::StrongRef<Ks::Selection>> under;
        if (scene && targetOf(scene->objectPath(), &scene->sceneSelection().hitInfo))
            under.push_back(Ks::LogicalSelection::make(scene->objectPath()));
        selectionManager()->highlightSet()->set(std::move(under));
    }
    void mouseUp(MouseEvent& event) override {
        if (const auto scene = event.button() == Qt::LeftButton ? sceneUnder(event) : std::nullopt)
            look(targetOf(scene->objectPath(), &scene->sceneSelection().hitInfo));
    }

protected:
    void onBegin() override {
        // `look` dereferences the view, so the command can't go on without one.
        if (!ActiveAssetUtilsUI::graphicsView(assetSession()))
            return cancelAndEndCommand();
        int clears = 1;
        commandContext().argument("ClearSelection", CommandContext::intType, clears);
        // A selection that gives no target is cleared, unless the caller passes a `ClearSelection`
        // other than 1.
        if (!look(selectedTarget()) && clears == 1)
            selectionManager()->selectionSet()->clear();
    }
    void onActivate() override {
        CameraCmd::onActivate();
        Ks::SelectionSetEventSource::get()->subscribe(this);
    }
    void onDeactivate() override {
        Ks::SelectionSetEventSource::get()->unsubscribe(this);
        // The manager can be null at this point, so it is tested here, unlike in the other
        // methods.
        if (selectionManager())
            selectionManager()->highlightSet()->clear();
        CameraCmd::onDeactivate();
    }

private:
    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        // Changes of other selection sets arrive here as well and are ignored.
        if (event.selectionSet == selectionManager()->selectionSet())
            look(selectedTarget());
    }
    // Uses the first selected path and the hit stored for it, which a body or component needs in
    // order to yield a face.
    std::optional<Target> selectedTarget() const {
        const auto paths = selectionManager()->selectionSet()->paths();
        return paths.empty() ? std::nullopt : targetOf(paths.front(), SelectedHit::of(paths.front()));
    }
    // Returns false and leaves the command waiting if there is no target. Otherwise the command is
    // completed before this returns.
    bool look(const std::optional<Target>& target) {
        if (!target)
            return false;
        changeCamera(
            *ActiveAssetUtilsUI::graphicsView(assetSession()),
            [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment&) { lookAt(*target, camera); },
            periodIfWanted());
        endCommand(completed);
        return true;
    }
};

class LookAtCmdDef : public CameraCmdDef {
public:
    LookAtCmdDef() : CameraCmdDef(info()) {}
    static Info* info() {
        static Info info{L"LookAtCommand", localizedString("LookAt", "Look At"), Resources::LookAt()};
        return &info;
    }

protected:
    // Offered for exactly one selected sketch or work plane. Faces and joint origins work in the
    // command but don't bring it into the menu.
    bool onAddToContextMenu(const CommandContext*) const override {
        const Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
        const auto paths = selection ? selection->paths() : std::vector<Ks::ObjectPath>();
        return paths.size() == 1 &&
               (Ks::query<Sketch>(paths[0].leaf()) || Ks::query<WorkPlane>(paths[0].leaf()));
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<LookAtCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(LookAtCmdDef);

}  // namespace
}  // namespace Ku::Commands
