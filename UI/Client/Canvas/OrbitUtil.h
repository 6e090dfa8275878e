#pragma once

#include "Platform/Scene/Camera.h"
#include "Platform/Scene/Node.h"

#include <QtCore/QPoint>

namespace Ku {

class AssetSession;

/// The points about which the view turns. Positions are on the screen.
namespace OrbitUtil {
/// The pivot that the user has set, if the preference `cameraPivotEnabled` is on. Otherwise the point on the
/// object at this position, or else the middle of all visible objects.
DrGePoint3d getRotationCenter(AssetSession* session, QPoint position);
/// Sets or removes the pivot for all views of the design.
void setCameraPivot(AssetSession* session, bool on, const DrGePoint3d& point);
/// Finds the point on the object at this position. If there is no object, returns false and doesn't change
/// `point`.
bool getHitPointForPositionFromPickResults(QPoint position, DrGePoint3d& point);
/// Finds the point exactly at this position, at the depth of the object or, if there is none, of the camera's
/// target. Returns false only outside the canvases.
bool getHitPointForPositionFromSceneEval(QPoint position, DrGePoint3d& point);
/// The direction that stays upright in a constrained orbit: the upward direction of the active design. After
/// the text command `Options.EnableNewOrbitBehavior /off`, it is the axis of the design that is most upright
/// in the picture.
DrGeVector3d computeUpForConstrainedOrbit(const Ks::Scene::Camera& camera);
/// Turns about the target by a movement in pixels, y upwards, and about the view direction by `roll` radians.
/// If the user prefers the constrained orbit, the camera stays level and `roll` is ignored.
void orbitAsPreferred(Ks::Scene::Camera& camera, double dx, double dy, double roll = 0);
}  // namespace OrbitUtil

/// A mark in the scene at the point about which the view turns.
class CameraPivot {
public:
    ~CameraPivot() { hide(); }
    void show(const DrGePoint3d& point);
    void hide();

private:
    Ks::StrongRef<Ks::Scene::GroupNode> node_;
};

/// The mark at the pivot that the user has set. Nothing is shown if there is none.
namespace CameraPivotUtilities {
void showCameraPivot();
void hideCamarePivot();
}  // namespace CameraPivotUtilities

/// The mark that follows the mouse while the user looks for a pivot.
namespace CameraPivotPreviewUtilities {
void showCameraPivot(const DrGePoint3d& point);
void hideCamarePivot();
}  // namespace CameraPivotPreviewUtilities

}  // namespace Ku
