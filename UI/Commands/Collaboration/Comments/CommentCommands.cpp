/*
 * Connects comments with the canvas: it saves and restores the view of a comment, names and
 * activates viewables, and runs the two commands that mark an object or a point. Lengths leave the
 * adapter in the design's active unit and come back in internal units, so camera values pass
 * through one conversion in each direction. Both commands share a base class that stores the
 * marked object and its optional point, paints the pin over the canvas, and turns mouse events
 * into clicks. Creating either command first ends the one that is running. The same pin painting
 * serves the live overlay and the pictures saved with comments.
 */
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"

#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Scene/ImageFile.h"
#include "Platform/Scene/Projection.h"
#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QPainter>
#include <QtGui/QPainterPath>

#include <numbers>

namespace Ku::Commands {

using Comments::CameraInfo;
using Comments::CameraProjectionType;
using Ks::HString;
using Ks::JSONNode;
using Ks::Scene::EProjection;

// ---- the camera and the unit

namespace {

constexpr double degree = std::numbers::pi / 180;

DrGePoint3d scaled(const DrGePoint3d& point, double factor) {
    return {point.x * factor, point.y * factor, point.z * factor};
}

// An empty view counts as square, because callers divide by the result.
double aspectOf(const GraphicsView& view) {
    return view.size().isEmpty() ? 1 : view.aspect();
}

}  // namespace

// Without an active asset there is no unit to convert to, and the length is returned unchanged.
double CommentsUIAdapter::toActiveUnit(double length) const {
    return ActiveAssetUtils::asset() ? ActiveAssetUtils::findSimpleLengthUnit()->toThisUnit(length) : length;
}

double CommentsUIAdapter::fromActiveUnit(double length) const {
    return ActiveAssetUtils::asset() ? ActiveAssetUtils::findSimpleLengthUnit()->toInternal(length) : length;
}

// Converts the length 1 once and uses the result as a factor for all three coordinates. This
// relies on length units being proportional, without an offset.
DrGePoint3d CommentsUIAdapter::toActiveUnit(const DrGePoint3d& point) const {
    return scaled(point, toActiveUnit(1.0));
}

DrGePoint3d CommentsUIAdapter::fromActiveUnit(const DrGePoint3d& point) const {
    return scaled(point, fromActiveUnit(1.0));
}

// Goes through the internal unit, which cancels out: from mm to an active unit of cm the factor is
// 0.1. An unknown unit gives 1, so lengths written with it stay as they are.
double CommentsUIAdapter::factorToActiveUnit(const Ks::IString& formerUnit) const {
    const auto* const unit = Ks::Units::Unit::find(formerUnit);
    return unit ? toActiveUnit(unit->toInternal(1)) : 1;
}

// Returns null without an active view or a camera. The angle is given in degrees here, and
// setActiveCamera() turns it back into radians.
std::unique_ptr<CameraInfo> CommentsUIAdapter::getActiveCamera() const {
    const GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
    const Ks::Scene::Camera* const camera = view ? view->camera() : nullptr;
    if (!camera)
        return nullptr;
    const double aspect = aspectOf(*view);
    // The height is the one that is really visible, since the extents must fit into the view in
    // both directions. Extents of 10 by 10 give max(10, 10 / 2) = 10 in a view of aspect 2, but
    // max(10, 10 / 0.5) = 20 in one of aspect 0.5.
    return std::make_unique<CameraInfo>(CameraInfo{
        .eye = toActiveUnit(camera->position()),
        .target = toActiveUnit(camera->target()),
        .pivotPoint = toActiveUnit(camera->pivot()),
        .up = camera->up(),
        .pivotEnabled = camera->pivotEnabled(),
        .fieldOfView = camera->perspectiveAngle() / degree,
        .projection = camera->projection() == EProjection::perspective ? CameraProjectionType::perspective
                                                                       : CameraProjectionType::orthographic,
        .extentsHeight = toActiveUnit(std::max(camera->extentsHeight(), camera->extentsWidth() / aspect)),
        .aspectRatio = aspect});
}

void CommentsUIAdapter::setActiveCamera(const CameraInfo& info) {
    GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
    if (!view || !view->camera())
        return;
    // Starts from the current parameters, so that whatever the comment doesn't describe is kept.
    // That includes projection and extents if the projection is neither of the two known kinds.
    Ks::Scene::CameraParameters next = view->camera()->parameters();
    next.position = fromActiveUnit(info.eye);
    next.target = fromActiveUnit(info.target);
    next.up = info.up;
    constexpr double nothing = 1e-10;
    // An eye at its target, or an up vector without length, defines no direction of view. The
    // current camera then stays untouched.
    if (next.position.distanceTo(next.target) < nothing || next.up.length() < nothing)
        return;
    // The extents are the largest square that fits into the view.
    if (info.projection == CameraProjectionType::perspective) {
        next.projection = EProjection::perspective;
        next.extentsWidth = next.extentsHeight =
            Ks::Scene::Camera::extentsWidthAtUnitDistance(info.fieldOfView * degree);
    } else if (info.projection == CameraProjectionType::orthographic) {
        const double aspect = aspectOf(*view);
        // Raises the height if the view is narrower than the saved one, so that the saved width
        // still fits. A saved height of 10 with aspect 2 covers a width of 20. In a view of aspect
        // 0.5 the height becomes 10 * 2 / 0.5 = 40, and the square below 40 * 0.5 = 20, which is
        // exactly that width. In a wider view the saved height is kept.
        const double height = fromActiveUnit(info.extentsHeight) * std::max(1.0, info.aspectRatio / aspect);
        next.projection = EProjection::orthographic;
        next.extentsWidth = next.extentsHeight = height * std::min(1.0, aspect);
    }
    const auto change = [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment&) {
        camera.parameters(next);
        camera.pivot(fromActiveUnit(info.pivotPoint));
        camera.pivotEnabled(info.pivotEnabled);
    };
    changeCamera(*view, change, periodIfWanted());
}

// ---- viewables

namespace {

// The result is null if no environment has the id in the viewable's JSON, so callers must check
// it.
EnvironmentDefinition* environmentOf(const HString& viewable) {
    return EnvironmentDefinitionMgr::get()->find(JSONNode(viewable)["environment"].asIString());
}

}  // namespace

HString Viewables::getActiveViewableID() {
    const AssetSession* const session = ActiveAssetUtils::assetSession();
    const EnvironmentDefinition* const environment = session ? session->activeEnvironment() : nullptr;
    if (!environment)
        return {};
    const JSONNode id;
    id["type"] = environment->info()->name();
    id["environment"] = environment->id();
    // setActiveViewableID() compares this lineage id with the document's, and rejects the viewable
    // if they differ.
    id["design"] = session->asset()->document()->lineageId();
    return id.stringify();
}

Ks::Asset* Viewables::setActiveViewableID(Ks::Document& document, const HString& id) {
    AssetSession* const session = SessionMgr::assetSession(document.activeAsset());
    EnvironmentDefinition* const environment = environmentOf(id);
    // Activating the document comes last in the condition, so an id of another design or an
    // unknown workspace changes nothing on the screen.
    if (!session || !environment || JSONNode(id)["design"].asIString() != document.lineageId() ||
        !session->documentSession()->activateDocument())
        return nullptr;
    // A workspace that is already active isn't activated again. If activating it fails, the result
    // is null although the document has become the active one.
    return session->activeEnvironment() == environment || session->activateEnvironment(environment)
               ? session->asset()
               : nullptr;
}

HString Viewables::otherWorkspace(const HString& id) {
    const EnvironmentDefinition* const environment = environmentOf(id);
    return environment && environment != EnvironmentDefinitionMgr::activeEnvironment()
               ? Ks::ToHString(environment->info()->name())
               : HString();
}

// ---- the commands

namespace {

/// A pin whose tip is at the origin.
void paintPin(QPainter& painter) {
    QPainterPath pin({0, 0});
    // The circle has its centre at (0, -22) and a radius of 11. The arc runs counter-clockwise
    // from -30 to 210 degrees, over the top. These are the points where lines from the tip touch
    // the circle, as 11 / 22 is the cosine of 60 degrees, so the straight sides join the arc
    // without a corner. arcTo() draws the first side, and closeSubpath() the second.
    pin.arcTo(QRectF(-11, -33, 22, 22), -30, 240);
    pin.closeSubpath();
    const QColor rim = Theme::get()->color("surface");
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(rim, 2));
    painter.setBrush(Theme::get()->color("error"));
    painter.drawPath(pin);
    painter.setBrush(rim);
    painter.drawEllipse(QPointF(0, -22), 3, 3);
}

/// Where the marker of an object, or of a point in its coordinates, stands.
DrGePoint3d placeOf(const Ks::ObjectPath& object, const std::optional<DrGePoint3d>& point) {
    // The point is stored relative to the object, so the marker moves along when the object is
    // moved.
    if (point)
        return object.transform() * *point;
    Ks::BBox box;
    // An object whose bounds can't be calculated gets a default point instead of a centre.
    return Ks::LogicalSelection::make(object)->calculateBounds(box) ? box.midPt() : DrGePoint3d();
}

void paintMarker(QPainter& painter, const GraphicsView& view, const Ks::ObjectPath& object,
                 const std::optional<DrGePoint3d>& point) {
    // There is no leaf if nothing is marked or the object no longer exists. Nothing is painted
    // then.
    if (!view.camera() || !object.leaf())
        return;
    const Ks::Scene::Camera& camera = *view.camera();
    const QSize size = view.size();
    const Ks::Scene::Projection projection(camera.shown(), {size.width(), size.height()}, camera.mirrorX(),
                                           camera.mirrorY());
    const DrGePoint3d place = projection.worldToScreen(placeOf(object, point));
    // A perspective projection also yields screen coordinates for points behind the eye. Without
    // this check a pin would appear for a place the user can't see.
    if (projection.isPerspective() && place.z <= 0)
        return;
    painter.save();
    // The projection counts y upwards from the bottom edge, the painter downwards from the top: in
    // a view 600 pixels high, y = 200 is painted at 400. save() and restore() also undo the pen,
    // brush and render hint that paintPin() sets.
    painter.translate(place.x, size.height() - place.y);
    paintPin(painter);
    painter.restore();
}

/// Marks an object, or a point on it, while the command runs. The command that was running is paused.
/// Commands that change the view pause this one in turn; most other commands end it.
class CommentCmd : public InteractiveCommandBase, protected MouseEventSite {
public:
    // Set in onBegin() and not reset in onEnd(). Whoever reads it must therefore check for null
    // and for isEnded().
    static inline Ks::PassiveRef<CommentCmd> running;

    CommentCmd(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommandBase(definition, context) {
        repeatable(false);
        usesCommandDialog(false);
    }

    // Looks the object up again on each call, because the stored text outlives the object. The
    // path has no leaf once the object is gone.
    Ks::ObjectPath markedObject() const { return Ks::ObjectPath::fromString(asset(), object_); }
    const std::optional<DrGePoint3d>& markedPoint() const { return offset_; }

protected:
    /// Called when the user clicks without dragging.
    virtual void clicked(const MouseEvent& event) = 0;

    /// `offset` is in the object's coordinates. Without it, the whole object is marked.
    void mark(const Ks::ObjectPath& object, const std::optional<DrGePoint3d>& offset) {
        object_ = object.toString();
        offset_ = offset;
        // Only a whole object is selected; a point is shown by the pin alone. onEnd() applies the
        // same condition when it deselects.
        if (object.leaf() && !offset)
            selectionManager()->selectionSet()->set({Ks::LogicalSelection::make(object)});
        // The function reads the object and the offset at each painting, so the pin follows later
        // changes. It captures this command and must be removed before the command is destroyed,
        // which onEnd() does.
        GraphicsCanvas::overlayAll(this, [this](QPainter& painter, GraphicsCanvas& canvas) {
            const auto* const view = dynamic_cast<const AssetGraphicsView*>(canvas.view());
            // Canvases that show another asset get no pin.
            if (view && view->assetSession() == assetSession())
                paintMarker(painter, *view, markedObject(), offset_);
        });
    }

    /// Whether the marked object was deleted meanwhile.
    bool isGone() const { return !object_.empty() && !markedObject().leaf(); }

    void onBegin() override { running = this; }
    // Mouse events arrive only while the command is active. While a command that changes the view
    // pauses this one, its clicks and drags aren't taken for a choice.
    void onActivate() override {
        InteractiveCommandBase::onActivate();
        MouseEventSource::get()->subscribe(this);
    }
    void onDeactivate() override {
        MouseEventSource::get()->unsubscribe(this);
        InteractiveCommandBase::onDeactivate();
    }
    void onEnd(ETerminationReason) override {
        // An empty function removes the overlay registered by mark().
        GraphicsCanvas::overlayAll(this, {});
        if (SelectionMgr* const selection = selectionManager()) {
            selection->highlightSet()->clear();
            // Deselects only the marked object. The user may have selected other objects in the browser for
            // the next command.
            if (const Ks::ObjectPath object = markedObject(); object.leaf() && !offset_)
                selection->selectionSet()->remove(Ks::LogicalSelection::make(object).get());
        }
    }
    EStackingBehavior onStackingBehavior() const override { return pausesOthers; }

private:
    // A click is a press of the left button and a release with no drag between them. A drag clears
    // the flag, so its release does nothing.
    void mouseDown(MouseEvent& event) override { clicking_ = event.button() == Qt::LeftButton; }
    void mouseDrag(MouseEvent&) override { clicking_ = false; }
    void mouseUp(MouseEvent& event) override {
        // The flag is reset before clicked() is called, because clicked() may end the command.
        if (std::exchange(clicking_, false))
            clicked(event);
    }

    /// The ids of the object and the components around it. An updated component has new objects with these
    /// ids.
    Ks::HString object_;
    // Empty if the whole object is marked, otherwise a point in the object's coordinates and in
    // internal units.
    std::optional<DrGePoint3d> offset_;
    bool clicking_ = false;
};

// All the work is done in onExecute(). Afterwards the command only keeps the marker visible until
// a click completes it or something else ends it.
class ViewCommentCmd : public CommentCmd {
public:
    using CommentCmd::CommentCmd;

private:
    void onExecute(Ks::Status&) override {
        const HString id = Ks::ToHString(commandContext().argumentAsString("id")),
                      lineage = Ks::ToHString(asset()->document()->lineageId());
        const auto node = Comments::CacheManager::get()->getCache(id);
        // A comment belongs to the open design if its record names the design's lineage id, or if
        // it lies below the design's node in the cache. Any other comment cancels the command.
        const auto ofDesign = Comments::CacheManager::get()->getCache(lineage);
        // The comments on a configuration that has just been opened aren't cached yet.
        if (!node || !node->comment() ||
            (node->comment()->record().itemId != lineage && !(ofDesign && ofDesign->hasDecedent(id))))
            return endCommand(cancelled);
        show(node->comment()->data());
        // Remembers that the handler was told about entering, so that onEnd() reports leaving only
        // for a comment that was really shown.
        entered_ = true;
        CommentsHandler::instance().onEnterViewComment();
    }

    void show(const JSONNode& comment) {
        const CommentsUIAdapter& units = CommentsHandler::instance().uiAdapter();
        // The comment's lengths are in the unit that was active when it was written, which may
        // differ from today's.
        const double toActive = units.factorToActiveUnit(comment["unit"].asIString());
        if (comment.exists("camera")) {
            CameraInfo camera = CameraInfo::fromJson(comment["camera"]);
            camera.scale(toActive);
            Comments::CommentsEventSource::get()->fireUpdateCamera(Comments::UpdateCameraEvent(camera));
        }
        // Only the first link is used. The offset is read in any case, but it counts only if the
        // link has a point; otherwise the whole object is marked.
        const Ks::JSONRef link = comment["links"][0], point = link["point"];
        const DrGePoint3d offset(point[0].asDouble(), point[1].asDouble(), point[2].asDouble());
        // The offset is converted twice: to the active unit, then to the internal one. A stored 5
        // in mm becomes 0.5 if the active unit is cm, and fromActiveUnit() takes it from there.
        mark(Comments::Utilities::objectWithId(asset(), link["entity"].asHString()),
             point ? std::optional(units.fromActiveUnit(scaled(offset, toActive))) : std::nullopt);
    }

    void clicked(const MouseEvent&) override { endCommand(completed); }
    void onEnd(ETerminationReason reason) override {
        CommentCmd::onEnd(reason);
        if (entered_)
            CommentsHandler::instance().onExitViewComment();
    }

    bool entered_ = false;
};

/// Lets the user click an object or a point. Each click replaces the choice, and a click beside the design
/// clears it.
class CommentInteractiveCmd : public CommentCmd, private Ks::AssetEventSite {
public:
    using CommentCmd::CommentCmd;

private:
    void onExecute(Ks::Status&) override {
        CommentsHandler::instance().startCommentInteractiveCmd(picksPoint_ ? "point" : "object");
    }
    void onBegin() override {
        CommentCmd::onBegin();
        getCmdUIData()->setCursor(Qt::CrossCursor);
        // Needed to notice when the chosen object is deleted while the user is still writing.
        Ks::AssetEventSource::get()->subscribe(this);
        // The chosen object is selected, but a user who presses Delete means his text.
        if (CommandDefinition* const deletion = deleteCommand())
            deletion->block();
    }
    void onActivate() override {
        CommentCmd::onActivate();
        returnKeyboard();  // after the user has changed the view
    }
    // Clears the choice in the command and in the handler, so that the comment isn't linked to a
    // deleted object.
    void entitiesChanged(Ks::EntitiesChangedEvent&) override {
        if (isGone())
            choose({}, {});
    }

    void mouseMove(MouseEvent& event) override {
        const auto scene = SceneEvaluator::get(event.position());
        std::vector<Ks::StrongRef<Ks::Selection>> under;
        if (const Ks::ObjectPath object = scene ? scene->objectPath() : Ks::ObjectPath(); !object.isEmpty())
            under.push_back(Ks::LogicalSelection::make(object));
        // Setting an empty list clears the highlight when the mouse leaves an object.
        selectionManager()->highlightSet()->set(under);
    }

    static CommandDefinition* deleteCommand() {
        return CommandDefinitionMgr::get()->findCommandDefinitionById(L"DeleteCommand");
    }

    /// The user goes on writing his comment after he has used the mouse on the canvas.
    static void returnKeyboard() {
        const GraphicsCanvas* const canvas = SceneUtilities::getActiveGraphicsCanvas();
        // The keyboard is taken only from the canvas. If another control has the focus, it keeps
        // it.
        if (canvas && canvas->hasFocus())
            ActivityFeedController::get()->takeKeyboard();
    }

    void clicked(const MouseEvent& event) override {
        returnKeyboard();
        const auto scene = SceneEvaluator::get(event.position());
        if (!scene)
            return;
        const Ks::ObjectPath object = scene->objectPath();
        const Ks::Scene::RawHitInfo& hit = scene->sceneSelection().hitInfo;
        // Takes the hit from its local coordinates to the world, and from there to the object's
        // coordinates. If the hit is at x = 12 in the world and the object is shifted by 10, the
        // offset is 2, and placeOf() gets 12 again.
        choose(object, object.transform().inverse() * (hit.localToWorldTransform * hit.localHitPoint));
    }

    void choose(const Ks::ObjectPath& object, const DrGePoint3d& offset) {
        // The comment's picture shall highlight nothing but the choice.
        selectionManager()->selectionSet()->clear();
        // Must follow the clearing of the selection, since mark() selects a whole object. The
        // handler is told last, when markedObject() and markedPoint() already return the new
        // choice.
        mark(object, picksPoint_ ? std::optional(offset) : std::nullopt);
        if (picksPoint_)
            CommentsHandler::instance().setAssociationPoint(object, offset);
        else
            CommentsHandler::instance().setAssociationBody(object);
    }

    void onEnd(ETerminationReason reason) override {
        // Balances the block() in onBegin(). Without it, Delete would stay blocked after the
        // command.
        if (CommandDefinition* const deletion = deleteCommand())
            deletion->unblock();
        Ks::AssetEventSource::get()->unsubscribe(this);
        CommentCmd::onEnd(reason);
        CommentsHandler::instance().endCommentInteractiveCmd();
    }

    // Any argument other than "point" picks whole objects.
    const bool picksPoint_ = commandContext().argumentAsString("cmdContext") == L"point";
};

/// These commands are internal, so that menus don't offer them: only the panel can supply their arguments.
class CommentCmdDef : public CommandDefinition {
protected:
    explicit CommentCmdDef(Info* info) : CommandDefinition(info) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
        setCmdInternal(true);
    }
    bool onIsApplicable(const CommandContext* context) const override { return context && context->asset(); }

    // Ends the running comment command first. A new command pauses others, so the old one would
    // otherwise wait below it and come back later. Without an asset no command is created, but the
    // old one is ended all the same.
    template <class Command>
    std::unique_ptr<CommandBase> make(const CommandContext& context) {
        CommentCommands::end();
        return context.asset() ? std::make_unique<Command>(this, context) : nullptr;
    }
};

class ViewCommentCmdDef : public CommentCmdDef {
public:
    ViewCommentCmdDef() : CommentCmdDef(info()) {}
    // Static, because the result is passed to the base class before this object is constructed.
    // The local variable lives on for as long as the definition may need it.
    static Info* info() {
        static Info info{CommentCommands::view, localizedString("ViewCommentCmd", "View Comment")};
        return &info;
    }

private:
    /// Switches the workspace before creating the command, because a switch ends all commands.
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        const auto node =
            Comments::CacheManager::get()->getCache(Ks::ToHString(context.argumentAsString("id")));
        // `layoutName` holds a viewable id, not just a name. The command is created even if the
        // switch fails, and ViewCommentCmd checks for itself whether the comment belongs to the
        // design.
        if (context.argumentAsString("action") == L"switchWorkspace" && context.asset() && node &&
            node->comment())
            Viewables::setActiveViewableID(*context.asset()->document(),
                                           node->comment()->data()["layoutName"].asHString());
        return make<ViewCommentCmd>(context);
    }
};

class CommentInteractiveCmdDef : public CommentCmdDef {
public:
    CommentInteractiveCmdDef() : CommentCmdDef(info()) {}
    static Info* info() {
        static Info info{CommentCommands::pick,
                         localizedString("CommentInteractiveCmd", "Comment on the Design")};
        return &info;
    }

private:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return make<CommentInteractiveCmd>(context);
    }
};

}  // namespace

KU_ADDIN_MEMBER(ViewCommentCmdDef);
KU_ADDIN_MEMBER(CommentInteractiveCmdDef);

void CommentCommands::end(std::wstring_view id) {
    CommentCmd* const command = CommentCmd::running.get();
    // `running` may still refer to a command that has ended, which must not be ended twice.
    if (command && !command->isEnded() && (id.empty() || command->commandDefinition()->id() == id))
        command->endCommand(CommandBase::cancelled);
}

void CommentCommands::addMarkerTo(const std::filesystem::path& picture) {
    const CommentCmd* const command = CommentCmd::running.get();
    if (command && !command->isEnded())
        addMarkerTo(picture, command->markedObject(), command->markedPoint());
}

// Reads the picture, paints the pin and writes the result to the same file. The pin is placed by
// the size and camera of the active view, so the picture must have the view's size in pixels, and
// the camera must not have moved since it was taken.
void CommentCommands::addMarkerTo(const std::filesystem::path& picture, const Ks::ObjectPath& object,
                                  const std::optional<DrGePoint3d>& point) {
    const GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
    QImage image(Ks::toQString(picture.string()));
    if (!view || image.isNull())
        return;
    QPainter painter(&image);
    paintMarker(painter, *view, object, point);
    // Painting must be finished before the image is used elsewhere.
    painter.end();
    Ks::Scene::writeImage(image, picture);
}

}  // namespace Ku::Commands
