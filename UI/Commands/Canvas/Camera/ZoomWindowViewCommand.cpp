/*
 * Lets the user mark a rectangle on the canvas and fits the camera to what is inside. In a drag,
 * the press fixes the first corner and the release zooms; with two clicks, the first release fixes
 * the corner, mouse moves stretch the rectangle and the second release zooms. Both ways share
 * `band_`, whose existence means that the first corner is set. The command ends itself after the
 * zoom.
 */
#include "UI/Commands/Canvas/Camera/ZoomWindowViewCommand.h"

#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

KU_ADDIN_MEMBER(ZoomWindowViewCmdDef);

Info* ZoomWindowViewCmdDef::info() {
    static Info info{L"ZoomWindowViewCommand", localizedString("ZoomWindowView", "Zoom Window"),
                     Resources::ZoomWindow()};
    return &info;
}

std::unique_ptr<CommandBase> ZoomWindowViewCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<ZoomWindowViewCmd>(this, context);
}

ZoomWindowViewCmd::ZoomWindowViewCmd(ZoomWindowViewCmdDef* definition, const CommandContext& context)
    : CameraCmd(definition, context) {
    cursor(Resources::ZoomWindowCursor());
    repeatable(true);
}

void ZoomWindowViewCmd::begin(const MouseEvent& event) {
    // Removes an old band first, since the assignment alone would make the new one while the old
    // one still exists.
    band_.reset();
    band_ = TransientPolygonAdorner::makeInActiveAsset();
    if (!band_)
        return;
    band_->fillColor({0, 0, 1, 0.1f});
    band_->boundaryColor({0, 0, 1, 0.8f});
    // Both corners start at the same point, so a rectangle that is never stretched stays empty and
    // `zoom` ignores it.
    first_ = second_ = event.logicalPosition();
    if (sceneUnder(event))
        startDrag();
}

void ZoomWindowViewCmd::update(const MouseEvent& event) {
    if (!band_)
        return;
    second_ = event.logicalPosition();
    // Normalizing allows the second corner to be above or to the left of the first.
    band_->cornerPnts(QRectF(QPointF(first_), QPointF(second_)).normalized());
}

void ZoomWindowViewCmd::mouseDragBegin(MouseEvent& event) {
    if (passive() || event.button() == Qt::LeftButton)
        begin(event);
}

void ZoomWindowViewCmd::mouseDrag(MouseEvent& event) {
    update(event);
}

void ZoomWindowViewCmd::mouseMove(MouseEvent& event) {
    CameraCmd::mouseMove(event);
    update(event);
}

// Serves the end of a drag as well as both clicks. Without a band, this is the first click.
void ZoomWindowViewCmd::mouseUp(MouseEvent& event) {
    if (!band_)
        return begin(event);
    update(event);
    // `zoom` needs only the two corners, which outlive the band.
    band_.reset();
    zoom();
    terminateCommand();
}

void ZoomWindowViewCmd::zoom() {
    GraphicsView* view = SceneUtilities::getActiveAssetGraphicView();
    const QRect part = rectangle();
    if (!view || !view->canvas() || first_.x() == second_.x() || first_.y() == second_.y())
        return;
    const QSize size = view->canvas()->size();
    const auto middle = SceneEvaluator::get(view->canvas()->mapToGlobal(part.center()));
    changeCamera(*view, [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment&) {
        const Ks::Scene::Projection projection(camera.parameters(), {size.width(), size.height()},
                                               camera.mirrorX(), camera.mirrorY());
        // Takes the corners of the rectangle at the depth of the object in its middle. With corners at the
        // depth of the target, a nearer object would get too large.
        double depth = projection.targetDepth();
        if (middle)
            depth = projection.worldToScreen(middle->sceneSelection().hitInfo.worldPoint()).z;
        const auto corner = [&](double x, double y) {
            // The mouse counts y from the top and the projection from the bottom. In a canvas 600
            // high, y = 100 becomes 500.
            return projection.screenToWorld({x, size.height() - y, depth});
        };
        camera.fit({corner(part.left(), part.top()), corner(part.right(), part.top()),
                    corner(part.left(), part.bottom()), corner(part.right(), part.bottom())},
                   double(size.width()) / std::max(1, size.height()));
    });
}

// Also removes the band when the command ends between the two clicks or during a drag.
void ZoomWindowViewCmd::onDeactivate() {
    band_.reset();
    CameraCmd::onDeactivate();
}

}  // namespace Ku::Commands
