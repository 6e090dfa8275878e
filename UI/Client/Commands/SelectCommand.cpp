/*
 * Lets the user select objects on the canvas while no other command runs. Command events make
 * `SelectStarter` queue a task that starts `SelectCmd` if the active manager is idle by then.
 * While that command is active, mouse events reach `ClickSelection`, which looks up the scene part
 * under the mouse, turns it into a path that may be selected, and updates the highlighting or the
 * selection. The selection filter is applied twice on the way, to scene parts and then to the
 * objects on the path.
 */
#include "UI/Client/Commands/SelectCommand.h"

#include "Platform/Base/Application.h"
#include "Platform/Scene/GraphicsOptions.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/SelectionFilterCommand.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Sessions/SelectionMgr.h"

namespace Ku::Commands {

namespace {

/// Whether a click on this part of the scene could select something.
bool isWanted(const Ks::Scene::ARenderNode& part) {
    // A part whose own object is filtered out still counts if a node above it stands for an
    // allowed object, since `selectable` climbs to containing objects too.
    for (const Ks::Scene::ARenderNode* node = &part; node; node = node->parent()) {
        const auto* object = dynamic_cast<const Ks::Entity*>(node->source());
        if (object && SelectionFilterCmdDef::allows(*object))
            return true;
    }
    return false;
}

/// The object under the mouse. Objects that the user can't select don't hide it, unless the option
/// `selectClosestItemOnly` is on.
std::optional<SceneEvaluator> sceneUnder(const MouseEvent& event) {
    const bool closest = Ks::Scene::GraphicsOptionGroup::get()->selectClosestItemOnly();
    return SceneEvaluator::get(event.position(), closest ? Ks::Scene::Wanted() : &isWanted);
}

/// The selection for a click, according to the selection filter: the object itself, or else the nearest
/// component that contains it. Objects of an inserted design can't be changed here, so their component is
/// selected.
Ks::StrongRef<Ks::LogicalSelection> selectable(const std::optional<SceneEvaluator>& scene) {
    const Ks::ObjectPath object = scene ? scene->objectPath() : Ks::ObjectPath();
    Ks::ObjectPath found;
    // Climbs from the object towards the root by dropping the last entity each time. Example: in
    // the path A, B, C, all allowed, only A can be changed. C is kept first, B doesn't replace it,
    // then A does and ends the loop. If A were read-only too, the result would be C.
    for (auto way = object.entities(); !way.empty(); way.pop_back()) {
        const Ks::ObjectPath path(way);
        if (!SelectionFilterCmdDef::allows(*way.back()))
            continue;
        const bool isOwn = !ActiveAssetUtils::isObjectPathReadonly(path);
        if (isOwn || found.isEmpty())
            found = path;
        if (isOwn)
            break;
    }
    return found.isEmpty() ? nullptr : Ks::LogicalSelection::make(found);
}

/// Starts the command again when no other command is running.
class SelectStarter : public CommandEventSite {
public:
    SelectStarter() { CommandEventSource::get()->subscribe(this); }
    void commandManagerActivated(CommandManagerEvent&) override { start(); }
    void commandEnd(CommandEvent& event) override {
        // If another command replaces the ended one, it has not started yet. So `start` leaves it to a later
        // task to check whether a command is running.
        if (event.command()->assetSession())
            start();
    }

private:
    void start() {
        // The conditions are read when the task runs, not when it is queued, because the session
        // may have begun to close or another command may have started by then.
        Ks::Application::get()->urgentTasks()->add([this] {
            const auto* manager = CommandMgr::getActiveCommandManager(-1);
            const CommandContext context(CommandContext::programCode, manager->assetSession());
            const auto* session = context.assetSession();
            if (session && !session->isClosing() && manager->idle() && definition_.isAvailable(context))
                definition_.executeCommand(context);
        });
    }
    // Commands receive a pointer to this definition when they are created, so it has to outlive
    // them.
    SelectCmdDef definition_;
};

KU_CLIENT_COMMAND(SelectStarter);

}  // namespace

SelectCmdDef::SelectCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
    scriptable(false);
}

Info* SelectCmdDef::info() {
    static Info info{L"SelectCommand", ClientCommands::text("SelectCommand", "Select"),
                     ClientCommands::Resources::picture(L"Select")};
    return &info;
}

bool SelectCmdDef::onIsApplicable(const CommandContext* context) const {
    return context && ActiveAssetUtilsUI::graphicsView(context->assetSession());
}

std::unique_ptr<CommandBase> SelectCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<SelectCmd>(this, context);
}

void ClickSelection::startSelecting() {
    MouseEventSource::get()->subscribe(this);
    if (GraphicsCanvas* const canvas = SceneUtilities::getActiveGraphicsCanvas())
        canvas->restartHighlighting();
}

// Undoes `startSelecting`. A press that is still pending is forgotten, so its release can't count
// as a click after the next start. The highlighting is cleared even while the selection is
// suspended, which is why `selection()` isn't used here.
void ClickSelection::stopSelecting() {
    MouseEventSource::get()->unsubscribe(this);
    clicking_ = false;
    if (SelectionMgr* const selection = command_->selectionManager())
        selection->highlightSet()->clear();
}

SelectionMgr* ClickSelection::selection() const {
    SelectionMgr* const selection = command_->selectionManager();
    return selection && !selection->isSuspended() ? selection : nullptr;
}

void ClickSelection::mouseDown(MouseEvent& event) {
    clicking_ = event.button() == Qt::LeftButton || event.button() == Qt::RightButton;
}

void ClickSelection::mouseDrag(MouseEvent&) {
    // A release after a drag must not change the selection.
    clicking_ = false;
}

void ClickSelection::mouseMove(MouseEvent& event) {
    if (!selection())
        return;
    const Ks::StrongRef<Ks::Selection> object = selectable(sceneUnder(event));
    selection()->highlightSet()->set(object ? std::vector{object}
                                            : std::vector<Ks::StrongRef<Ks::Selection>>());
}

void ClickSelection::mouseUp(MouseEvent& event) {
    // The flag is reset first, so the press is used up even if the selection is suspended.
    if (!std::exchange(clicking_, false) || !selection())
        return;
    Ks::SelectionSet& selected = *selection()->selectionSet();
    const auto scene = sceneUnder(event);
    const Ks::StrongRef<Ks::Selection> object = selectable(scene);
    // With A and B selected, a right click on B keeps both for the context menu. A right click on
    // an unselected C goes on and, without Ctrl or Shift, selects only C.
    if (event.button() == Qt::RightButton && (!object || selected.has(object.get())))
        return;
    const bool adds = event.modifierMask() & (Qt::ControlModifier | Qt::ShiftModifier);
    if (!adds)
        selected.set(object ? std::vector{object} : std::vector<Ks::StrongRef<Ks::Selection>>());
    else if (object && selected.has(object.get()))
        selected.remove(object.get());
    else
        selected.add(object);
    // `scene` has a value here, because `selectable` returns null without one.
    if (object)
        SelectedHit::remember(Ks::query<Ks::LogicalSelection>(object.get()), *scene);
}

SelectCmd::SelectCmd(SelectCmdDef* definition, const CommandContext& context)
    : InteractiveCommandBase(definition, context), ClickSelection(this) {
    repeatable(false);
    reportable(false);
    usesCommandDialog(false);
}

void SelectCmd::onActivate() {
    InteractiveCommandBase::onActivate();
    startSelecting();
    KeyEventSource::get()->subscribe(this);
}

// Runs in the reverse order of `onActivate`, so input events are unsubscribed before the base
// class deactivates the command.
void SelectCmd::onDeactivate() {
    KeyEventSource::get()->unsubscribe(this);
    stopSelecting();
    InteractiveCommandBase::onDeactivate();
}

void SelectCmd::keyPress(KeyEvent& event) {
    if (event.key() == Qt::Key_Escape && !event.handled && selectionManager())
        selectionManager()->selectionSet()->clear();
}

}  // namespace Ku::Commands
