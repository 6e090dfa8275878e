#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignLimits.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Canvas/SnapAndGridManager.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/StepwiseChanges.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"

#include <boost/format.hpp>

namespace Ku::Commands {

namespace {

using Ks::Comp::ComponentInstance;

/// Returns the selected component or the one around the selected object. A linked design moves as a whole.
Ks::ObjectPath selectedComponent(const CommandContext& context) {
    SelectionMgr* const selection =
        context.assetSession() ? context.assetSession()->selectionManager() : nullptr;
    const auto paths = selection ? selection->selectionSet()->paths() : std::vector<Ks::ObjectPath>();
    if (paths.size() != 1 || !paths.front().leaf())
        return {};
    const auto isMovable = [&](const auto& entity) {
        const auto* const instance = Ks::query<ComponentInstance>(entity.get());
        return instance && !instance->isRootComponentInstance() && instance->asset() == context.asset();
    };
    auto way = paths.front().entities();
    while (!way.empty() && !isMovable(way.back()))
        way.pop_back();
    return Ks::ObjectPath(std::move(way));
}

/// Moves a component, by numbers or by dragging it.
class MoveCommand : public InteractiveCommandBase,
                    public StepwiseChanges,
                    private MouseEventSite,
                    private Ks::AssetEventSite,
                    private Ks::SelectionSetEventSite {
public:
    MoveCommand(CommandDefinition* definition, const CommandContext& context, const Ks::ObjectPath& component)
        : InteractiveCommandBase(definition, context),
          path_(component),
          component_(Ks::query<ComponentInstance>(component.leaf())) {
        commandInputSet(CommandInputSet::make(this));
        // A design with objects farther away could not be saved. Half of the limit leaves room for the
        // component's size.
        constexpr double farthest = Ks::DesignLimits::farthest / 2;
        for (int axis = 0; axis < 3; ++axis) {
            inputs_[axis] = RealValueCommandInput::make(commandInputSet(), std::uint8_t(axis), &infos_[axis],
                                                        ActiveAssetUtils::makeLengthUnit());
            inputs_[axis]->minimumValue(true, -farthest, true);
            inputs_[axis]->maximumValue(true, farthest, true);
            inputs_[axis]->precision(decimals(*inputs_[axis]->unit()));
        }
        getCmdUIData()->setCursor(Qt::SizeAllCursor);
    }

private:
    /// Shows a thousandth of a millimetre in every unit, since the user changes a place by changing its
    /// digits.
    static int decimals(const Ks::Units::Unit& unit) {
        return 3 + std::max(0, int(std::ceil(std::log10(unit.toInternal(10)))));
    }
    void onBegin() override {
        beginSteps();
        showPlace();
        Ks::AssetEventSource::get()->subscribe(this);
    }
    void onActivate() override {
        InteractiveCommandBase::onActivate();
        // Shows what will move, since the user may have selected a part of it.
        selectionManager()->selectionSet()->set({Ks::LogicalSelection::make(path_)});
        Ks::SelectionSetEventSource::get()->subscribe(this);
        MouseEventSource::get()->subscribe(this);
    }
    void onDeactivate() override {
        Ks::SelectionSetEventSource::get()->unsubscribe(this);
        MouseEventSource::get()->unsubscribe(this);
        grip_.reset();
        InteractiveCommandBase::onDeactivate();
    }
    void onEnd(ETerminationReason reason) override {
        Ks::AssetEventSource::get()->unsubscribe(this);
        if (!isChangedByOthers())
            joinSteps(reason == completed);
        CommandDefinitionMgr::get()->invalidate();
    }

    void onInputChanged(CommandInputEvent&) override {
        if (inputsAreValid())
            moveTo({inputs_[0]->value(), inputs_[1]->value(), inputs_[2]->value()});
    }
    /// Shows the component's position in the dialog again, since Undo may have changed it.
    void entitiesChanged(Ks::EntitiesChangedEvent&) override {
        if (isChangedByOthers())
            finish();
        else
            showPlace();
    }

    /// Ends the command when the user selects something else in the browser, which he would expect to move.
    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        if (event.selectionSet == selectionManager()->selectionSet() &&
            event.selectionSet->paths() != std::vector{path_})
            finish();
    }
    /// Ends the command with what the user is still typing, since a script may be the reason for the end.
    void finish() {
        if (std::exchange(isFinishing_, true))
            return;
        getCmdUIData()->takeTyped();
        endCommand(completed);
    }

    /// Drags the component in the horizontal plane. If the design is seen from the side, uses the upright
    /// plane that faces the eye most.
    void mouseDragBegin(MouseEvent& event) override {
        const auto scene = SceneEvaluator::get(event.position());
        if (event.button() != Qt::LeftButton || !scene)
            return;
        const auto hit = scene->objectPath().entities();
        const auto& own = path_.entities();
        if (hit.size() < own.size() || !std::equal(own.begin(), own.end(), hit.begin()))
            return;
        const DrGeMatrix3d space = path_.transform();
        const DrGeVector3d view = projection(event).direction();
        const auto facing = [&](int axis) {
            return std::abs(space.column(axis).normal().dotProduct(view)) * (axis == 2 ? 2 : 1);
        };
        const int normal = std::ranges::max({0, 1, 2}, {}, facing);
        grip_.emplace(Grip{{scene->sceneSelection().hitInfo.worldPoint(), space.column(normal)},
                           component_->transform().origin()});
    }
    void mouseDrag(MouseEvent& event) override {
        if (!grip_ || !event.sender()->view())
            return;
        DrGePoint3d eye, there;
        DrGeVector3d sight;
        const Ks::Scene::Projection view = projection(event);
        // The middle of the pixel, as at the beginning of the drag.
        const QPoint at = event.logicalPosition();
        view.ray(at.x() + 0.5, view.size().height - at.y() - 0.5, eye, sight);
        // Ignores points above the horizon, for which the intersection is behind the eye.
        if (!DrGeLine3d(eye, sight).intersectWith(grip_->plane, there) ||
            (view.isPerspective() && (there - eye).dotProduct(sight) <= 0))
            return;
        const DrGeMatrix3d space = path_.transform();
        const auto& snaps = *Inference::SnapAndGridManager::get();
        // The grid belongs to the whole design, but increments are counted in the component around this one.
        const DrGeMatrix3d axes = snaps.gridSnappingOn() ? space : DrGeMatrix3d();
        const DrGePoint3d start = axes * grip_->start;
        const DrGeVector3d way = axes * (space.inverse() * (there - grip_->plane.pointOnPlane()));
        const auto snapped = [&](double from, double distance) {
            return std::abs(distance) < 1e-9 ? 0
                                             : snaps.snapDistance(from, distance, *event.sender()->view());
        };
        const DrGeVector3d moved{snapped(start.x, way.x), snapped(start.y, way.y), snapped(start.z, way.z)};
        // A drag is a single step, so the former position of the same drag is undone.
        if (grip_->step && lastStep() == grip_->step.get())
            history().undo();
        moveTo(grip_->start + axes.inverse() * moved);
        grip_->step = ownSteps() > 0 ? lastStep() : nullptr;
        for (RealValueCommandInput* input : inputs_)
            CommandTranscript::inputChanged({input, CommandInputEvent::inCanvas});
    }
    void mouseDragEnd(MouseEvent&) override { grip_.reset(); }

    static Ks::Scene::Projection projection(const MouseEvent& event) {
        const GraphicsCanvas* const canvas = event.sender();
        const Ks::Scene::Camera& camera = *canvas->view()->camera();
        return {camera.shown(), {canvas->width(), canvas->height()}, camera.mirrorX(), camera.mirrorY()};
    }

    void moveTo(const DrGePoint3d& place) {
        DrGeMatrix3d transform = component_->transform();
        if (transform.origin() == place)
            return;
        for (const auto& [row, value] : {std::pair(0, place.x), std::pair(1, place.y), std::pair(2, place.z)})
            transform.entry[row][3] = value;
        const Ks::IString number = ClientCommands::text("lclzTxnStep", " - Step %1%");
        change(transform, name() + (boost::wformat(number) % (ownSteps() + 1)).str());
    }
    void change(const DrGeMatrix3d& transform, const Ks::IString& stepName) {
        Ks::TransactionScope step(&history(), stepName, commandDefinition()->id());
        component_->transform(transform);
        step.commit();
    }
    /// Combines all steps into one, or undoes them.
    void joinSteps(bool keep) {
        const bool wasSaved = !asset()->document()->isDirty();
        const DrGeMatrix3d last = component_->transform();
        history().undo(ownSteps());
        const auto& undone = history().sessionTransaction()->undoneChanges();
        if (keep && component_->transform() != last) {
            change(last, name());
            if (wasSaved)
                asset()->document()->clearChange();
        } else if (!undone.empty() && isWithinReach(*undone.front()->transaction())) {
            history().trimRedo();
        }
    }
    void showPlace() {
        const DrGePoint3d place = component_->transform().origin();
        for (const auto& [axis, value] :
             {std::pair(0, place.x), std::pair(1, place.y), std::pair(2, place.z)})
            inputs_[axis]->value(value, false);
    }

    /// Uses the command's asset, since the component may have been deleted.
    Ks::TransactionMgr& history() const { return *asset()->transactionMgr(); }
    const Ks::IString& name() const { return commandDefinition()->info()->name(); }
    const Ks::Transaction* lastStep() const {
        const auto& done = history().sessionTransaction()->doneChanges();
        return done.empty() ? nullptr : done.back()->transaction();
    }
    int ownSteps() const {
        return int(std::ranges::count_if(
            history().sessionTransaction()->doneChanges(),
            [this](const auto& change) { return isWithinReach(*change->transaction()); }));
    }
    /// Whether something else has changed the design. That ends the command, and its steps stay.
    bool isChangedByOthers() const {
        return std::ranges::any_of(history().sessionTransaction()->doneChanges(), [this](const auto& change) {
            const Ks::Transaction& step = *change->transaction();
            return isWithinReach(step) && step.cmdKey() != commandDefinition()->id();
        });
    }

    struct Grip {
        DrGePlane plane;
        DrGePoint3d start;
        Ks::StrongRef<const Ks::Transaction> step{};
    };
    const Ks::ObjectPath path_;
    const Ks::StrongRef<ComponentInstance> component_;
    Info infos_[3]{{L"MoveX", ClientCommands::text("MoveX", "X")},
                   {L"MoveY", ClientCommands::text("MoveY", "Y")},
                   {L"MoveZ", ClientCommands::text("MoveZ", "Z")}};
    RealValueCommandInput* inputs_[3];
    std::optional<Grip> grip_;
    bool isFinishing_ = false;
};

class MoveCommandDef : public CommandDefinition {
public:
    MoveCommandDef() : CommandDefinition(info()) { joinCommandGroup(CommandGroup::ModifyGroup); }
    static Info* info() {
        static auto& info = *new Info(L"MoveCommand", ClientCommands::text("Move", "Move"),
                                      ClientCommands::Resources::picture(L"Move"));
        return &info;
    }

private:
    bool onIsApplicable(const CommandContext* context) const override {
        return context && context->isModelingAsset() && !selectedComponent(*context).isEmpty();
    }
    bool onIsEIPSupported() const override { return false; }
    bool onAddToContextMenu(const CommandContext*) const override { return true; }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        if (isRefusedInPlace(*this))
            return nullptr;
        const Ks::ObjectPath component = selectedComponent(context);
        if (component.isEmpty()) {
            cacheCommandStatus(Ks::StatusCode::makeError(
                ClientCommands::text("MoveWhat", "Select the component that is to be moved."),
                "NO_COMPONENT"));
            return nullptr;
        }
        return std::make_unique<MoveCommand>(this, context, component);
    }
};

KU_CLIENT_COMMAND(MoveCommandDef);

}  // namespace
}  // namespace Ku::Commands
