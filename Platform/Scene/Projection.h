#pragma once

#include "Platform/Scene/Camera.h"

namespace Ks::Scene {

/// Converts between the world and the pixels of a viewport, for one position of the camera. On the screen x
/// runs from the left, y from the bottom, and z is the distance from the plane of the eye.
class Projection {
public:
    Projection() : Projection({}, {1, 1}) {}
    Projection(const CameraParameters& camera, Size2 size, bool mirrorX = false, bool mirrorY = false);

    const CameraParameters& camera() const { return camera_; }
    Size2 size() const { return size_; }

    DrGePoint3d worldToScreen(const DrGePoint3d& world) const;
    DrGePoint3d screenToWorld(const DrGePoint3d& screen) const;
    /// Converts a point in the camera's own frame (x to the right, y up, z towards the eye).
    DrGePoint3d cameraToScreen(const DrGePoint3d& camera) const;
    /// The ray through a point of the screen. It begins at the eye or, in an orthographic view, on its plane.
    void ray(double x, double y, DrGePoint3d& origin, DrGeVector3d& direction) const;
    /// How far the target lies from the eye's plane.
    double targetDepth() const { return targetDepth_; }
    /// The size of a pixel in the world at a depth.
    double pixelSize(double depth) const { return perspective_ ? scale_ * depth : scale_; }
    bool isPerspective() const { return perspective_; }

    const DrGeVector3d& right() const { return right_; }
    const DrGeVector3d& up() const { return up_; }
    const DrGeVector3d& direction() const { return direction_; }

private:
    CameraParameters camera_;
    Size2 size_;
    bool perspective_;
    double scale_;
    double targetDepth_;
    DrGeVector3d right_, up_, direction_;
};

/// The projection with which an object was picked. It stays the same when the camera moves on.
class ViewFragmentTransformer {
public:
    explicit ViewFragmentTransformer(Projection projection = {}, DrGeMatrix3d localToWorld = {})
        : projection_(std::move(projection)), localToWorld_(localToWorld) {}

    DrGePoint3d modelToScreen(const DrGePoint3d& local) const {
        return projection_.worldToScreen(localToWorld_ * local);
    }
    DrGePoint3d screenToWorld(const DrGePoint3d& screen) const { return projection_.screenToWorld(screen); }
    DrGePoint3d cameraToScreen(const DrGePoint3d& camera) const { return projection_.cameraToScreen(camera); }
    const Projection& projection() const { return projection_; }

private:
    Projection projection_;
    DrGeMatrix3d localToWorld_;
};

}  // namespace Ks::Scene
