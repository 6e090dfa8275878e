#include "UI/Client/Canvas/OrbitUtil.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <numbers>

namespace Ku::Commands {

namespace {

/// Turns the camera about a marked point that doesn't change during a drag.
class PowerOrbitCmd : public CameraCmd {
public:
    PowerOrbitCmd(CameraCmdDef* definition, const CommandContext& context) : CameraCmd(definition, context) {
        cursor(Resources::FreeOrbitCursor());
    }

    void mouseDragBegin(MouseEvent& event) override {
        const auto scene = sceneUnder(event);
        if (!scene)
            return;
        view_ = scene->view();
        camera_ = scene->camera();
        centre_ = OrbitUtil::getRotationCenter(assetSession(), event.position());
        last_ = event.logicalPosition();
        onMouseDragBegin(event, *scene->canvas());
        startDrag();
        mark_.show(centre_);
    }
    void mouseDrag(MouseEvent& event) override {
        const QPoint now = event.logicalPosition();
        if (!camera_ || now == last_)
            return;
        doOrbit(last_, now);
        last_ = now;
        cameraMoved(CameraCmdEvent::Orbit, view_.get(), *camera_);
    }
    void mouseDragEnd(MouseEvent& event) override {
        camera_ = {};
        mark_.hide();
        endDrag(event);
        shortcutUsed = event.button() == Qt::MiddleButton;
    }

protected:
    void onDeactivate() override {
        camera_ = {};
        mark_.hide();
        CameraCmd::onDeactivate();
    }
    virtual void onMouseDragBegin(const MouseEvent& event, const GraphicsCanvas& canvas) = 0;
    virtual void doOrbit(QPoint from, QPoint to) = 0;

    const Ks::Scene::Camera& camera() const { return *camera_; }
    const DrGePoint3d& rotationCentre() const { return centre_; }
    /// The axis is in the camera's frame: x to the right, y up, z towards the eye.
    void rotateCamera(double angle, const DrGeVector3d& axis) {
        const auto& now = camera_->parameters();
        const auto world = now.right() * axis.x + now.upright() * axis.y - now.direction() * axis.z;
        camera_->turn(DrGeMatrix3d::rotation(angle, world, centre_));
    }

private:
    Ks::StrongRef<GraphicsView> view_;
    Ks::StrongRef<Ks::Scene::Camera> camera_;
    DrGePoint3d centre_;
    QPoint last_;
    CameraPivot mark_;
};

/// Turns about one of the camera's own axes when the mouse moves up or down. The axis depends on the mouse
/// button that is held down.
class PowerAxisOrbitCmd : public PowerOrbitCmd {
public:
    using PowerOrbitCmd::PowerOrbitCmd;

protected:
    void onMouseDragBegin(const MouseEvent& event, const GraphicsCanvas& canvas) override {
        halfHeight_ = std::max(1, canvas.height() / 2);
        axis_ = event.button() == Qt::LeftButton     ? DrGeVector3d::kXAxis
                : event.button() == Qt::MiddleButton ? DrGeVector3d::kYAxis
                                                     : DrGeVector3d::kZAxis;
    }
    void doOrbit(QPoint from, QPoint to) override {
        rotateCamera(2 * std::numbers::pi * (from.y() - to.y()) / halfHeight_, axis_);
    }

private:
    DrGeVector3d axis_;
    double halfHeight_ = 1;
};

/// Turns the design like a ball as large as the canvas.
class PowerTrackballOrbitCmd : public PowerOrbitCmd {
public:
    using PowerOrbitCmd::PowerOrbitCmd;

protected:
    void onMouseDragBegin(const MouseEvent&, const GraphicsCanvas& canvas) override {
        const Ks::Scene::Projection projection(camera().parameters(), {canvas.width(), canvas.height()});
        const auto middle = projection.worldToScreen(rotationCentre());
        middle_ = {middle.x, canvas.height() - middle.y};
        radius_ = std::max(1, std::min(canvas.width(), canvas.height()) / 2);
    }
    void doOrbit(QPoint from, QPoint to) override {
        const auto a = onBall(from), b = onBall(to);
        // The camera turns in the opposite direction of the design's visible movement.
        rotateCamera(-std::asin(std::min(1.0, a.crossProduct(b).length())), a.crossProduct(b));
    }

private:
    /// The point on the ball under the mouse. Near the ball's edge and beside the ball, a surface that
    /// becomes flatter and flatter is used instead, so that there is a point everywhere.
    DrGeVector3d onBall(QPoint at) const {
        const double x = at.x() - middle_.x(), y = middle_.y() - at.y(), away = std::hypot(x, y);
        const double height = away < radius_ / std::numbers::sqrt2
                                  ? std::sqrt(radius_ * radius_ - away * away)
                                  : radius_ * radius_ / (2 * away);
        return DrGeVector3d{x, y, height}.normal();
    }
    QPointF middle_;
    double radius_ = 1;
};

template <class Cmd>
class PowerOrbitCmdDef : public CameraCmdDef {
public:
    using CameraCmdDef::CameraCmdDef;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<Cmd>(this, context);
    }
};

class PowerAxisOrbitCmdDef : public PowerOrbitCmdDef<PowerAxisOrbitCmd> {
public:
    PowerAxisOrbitCmdDef() : PowerOrbitCmdDef(info()) {}
    static Info* info() {
        static Info info{L"PowerAxisOrbitCommand",
                         localizedString("PowerAxisOrbitCommand", "Camera Axis Constrained Orbit"),
                         Resources::FreeOrbit()};
        return &info;
    }
};

class PowerTrackballOrbitCmdDef : public PowerOrbitCmdDef<PowerTrackballOrbitCmd> {
public:
    PowerTrackballOrbitCmdDef() : PowerOrbitCmdDef(info()) {}
    static Info* info() {
        static Info info{L"TrackballOrbitCommand",
                         localizedString("TrackballOrbitCommand", "Trackball Orbit"), Resources::FreeOrbit()};
        return &info;
    }
};

}  // namespace

KU_ADDIN_MEMBER(PowerAxisOrbitCmdDef);
KU_ADDIN_MEMBER(PowerTrackballOrbitCmdDef);

}  // namespace Ku::Commands
