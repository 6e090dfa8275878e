#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Geometry.h"
#include "Platform/Base/Ref.h"

#include <optional>

namespace Ks {
class Segment;
}

namespace Ks::Scene {

enum class EProjection { orthographic = 1, perspective = 2, screenSpace = 3 };

/// What a camera sees, as a value that can be compared, animated and restored.
struct CameraParameters {
    DrGePoint3d position{0, 0, 1};
    DrGePoint3d target;
    DrGeVector3d up = DrGeVector3d::kYAxis;
    double clipNear = 0.1;
    double clipFar = 1000;
    /// The size in the world of what the camera sees; for a perspective camera, at distance 1 from the eye.
    /// A view always shows at least these extents, and more if its canvas has another shape.
    double extentsWidth = 1;
    double extentsHeight = 1;
    EProjection projection = EProjection::orthographic;
    friend bool operator==(const CameraParameters&, const CameraParameters&) = default;

    // The frame of the camera: unit vectors at right angles, whatever position, target and up are.
    DrGeVector3d direction() const;
    DrGeVector3d right() const;
    DrGeVector3d upright() const;

    /// The same view in another projection, in which the target has the same size.
    CameraParameters in(EProjection projection) const;
    /// The camera on its way from `from` (part 0) to `to` (part 1).
    static CameraParameters between(const CameraParameters& from, const CameraParameters& to, double part);
};

/// The camera of a view. Values that are not numbers are refused, and so are moves after which nothing could
/// be seen.
class Camera : public RefCounted {
public:
    using EProjection = Scene::EProjection;

    static StrongRef<Camera> make();
    /// The number by which scripts find this camera. No other camera gets it in this run.
    int id() const { return id_; }
    /// The width that a perspective camera sees at distance 1.
    static double extentsWidthAtUnitDistance(double perspectiveAngle);
    static double defaultExtentsWidthAtUnitDistance();

    const CameraParameters& parameters() const { return now_; }
    void parameters(const CameraParameters& parameters);

    const DrGePoint3d& position() const { return now_.position; }
    void position(const DrGePoint3d& value);
    const DrGePoint3d& target() const { return now_.target; }
    void target(const DrGePoint3d& value);
    const DrGeVector3d& up() const { return now_.up; }
    void up(const DrGeVector3d& value);
    double clipNear() const { return now_.clipNear; }
    void clipNear(double value);
    double clipFar() const { return now_.clipFar; }
    void clipFar(double value);
    double extentsWidth() const { return now_.extentsWidth; }
    void extentsWidth(double value);
    double extentsHeight() const { return now_.extentsHeight; }
    void extentsHeight(double value);
    EProjection projection() const { return now_.projection; }
    void projection(EProjection value);

    /// In radians. Only a perspective camera can change it. With `dollyZoom` the eye moves so that the target
    /// keeps its size.
    double perspectiveAngle() const;
    void perspectiveAngle(double angle, bool dollyZoom = false);

    const DrGePoint3d& pivot() const { return pivot_; }
    void pivot(const DrGePoint3d& value);
    bool pivotEnabled() const { return pivotEnabled_; }
    void pivotEnabled(bool value);

    // Only `Camera.Set` changes these values. The focal distance and the lens radius blur ray-traced
    // pictures, the aspect ratio gives captured and rendered pictures their shape, and the mirrors flip what
    // the canvas draws.
    float focalDistance() const { return focalDistance_; }
    void focalDistance(float value);
    float lensRadius() const { return lensRadius_; }
    void lensRadius(float value);
    int aspectRatioWidth() const { return aspectWidth_; }
    void aspectRatioWidth(int value) { aspectWidth_ = std::max(0, value); }
    int aspectRatioHeight() const { return aspectHeight_; }
    void aspectRatioHeight(int value) { aspectHeight_ = std::max(0, value); }
    bool mirrorX() const { return mirrorX_; }
    void mirrorX(bool value);
    bool mirrorY() const { return mirrorY_; }
    void mirrorY(bool value);

    DrGeVector3d direction() const { return now_.direction(); }
    DrGeVector3d right() const { return now_.right(); }
    /// The transformation from the world to the camera's frame: x to the right, y up, z towards the eye.
    DrGeMatrix3d getViewMatrix() const;

    /// Moves eye and target together.
    void dolly(const DrGeVector3d& by);
    /// A factor below 1 moves closer. `sceneDiameter`, if given, limits zooming in and out.
    void zoom(double factor, double sceneDiameter = 0);
    /// Shows the whole box from the same direction. `aspect` is the viewport's width divided by its height.
    void fit(const BBox& box, double aspect = 1);
    void fit(const std::vector<DrGePoint3d>& points, double aspect = 1, double margin = 1);
    /// Turns the picture about the view direction.
    void yaw(double angle) { roll(angle); }
    void roll(double angle);
    void roll(double angle, const DrGePoint3d& about);
    /// Turns about the target, or the pivot, by a movement on the screen in pixels, y upwards.
    void orbit(double dx, double dy);
    void orbitAroundPivot(double dx, double dy);
    /// Turns about `up`, or with `vertical` tilts the camera, at most until it looks along `up`.
    void constrainedOrbit(double pixels, bool vertical, const DrGeVector3d& up, const DrGePoint3d& centre);
    /// Changes the projection and keeps the size at the target.
    void toggleProjection(EProjection projection);
    void turn(const DrGeMatrix3d& rotation);

    /// The camera with which the view is painted. During a transition, this is a position on the way, while
    /// all other functions already return the end.
    const CameraParameters& shown() const { return shown_ ? *shown_ : now_; }
    void show(const std::optional<CameraParameters>& parameters);
    /// A number that grows with every change, except those of focal distance, lens radius and aspect ratio.
    std::uint64_t revision() const { return revision_; }

private:
    enum class Change { projection = 0, zoom = 1, attitude = 2 };
    void changed(Change change);
    void set(const CameraParameters& next, Change change);
    template <class Value>
    void set(Value CameraParameters::*parameter, const Value& value, Change change);
    void orbit(double dx, double dy, const DrGePoint3d& centre);

    static int nextId();
    const int id_ = nextId();
    CameraParameters now_;
    std::optional<CameraParameters> shown_;
    DrGePoint3d pivot_;
    bool pivotEnabled_ = false;
    bool mirrorX_ = false;
    bool mirrorY_ = false;
    float focalDistance_ = 0;
    float lensRadius_ = 0;
    int aspectWidth_ = 0;
    int aspectHeight_ = 0;
    std::uint64_t revision_ = 1;
};

class CameraEvent : public Event {
public:
    enum EChange { projectionChange = 0, zoomChange = 1, attitudeChange = 2 };
    CameraEvent(Camera* camera, int change, int timing = plain)
        : Event(timing), camera_(camera), change_(change) {}
    Camera* camera() const { return camera_.get(); }
    int change() const { return change_; }

private:
    StrongRef<Camera> camera_;
    int change_;
};

class CameraEventSite : public EventSite {
public:
    virtual void cameraChanged(CameraEvent&) {}
};

/// Tells of changes of what a camera sees. The steps of a transition cause no events.
class CameraEventSource : public EventSource<CameraEventSite> {
public:
    static CameraEventSource* get();
    void fireCameraChanged(CameraEvent& event) { fire(&CameraEventSite::cameraChanged, event); }
};

}  // namespace Ks::Scene
