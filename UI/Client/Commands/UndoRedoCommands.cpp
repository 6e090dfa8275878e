/*
 * Merges the histories of the open documents into one list of the steps that belong to a tab, and
 * undoes or redoes from its front. `UndoRedoCmdDef::steps` builds the list afresh on each call:
 * the buttons are enabled by it, and `UndoRedoCmd` asks it again before each step. A step that
 * isn't next in its own document's history is refused and noted in `knownObstacles`, which makes
 * `steps` leave out that document. After a step, the command checks what happened to the
 * components, and either takes the step back or fires an `UndoRedoEvent`.
 */
#include "UI/Client/Commands/UndoRedoCommands.h"

#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/ChangesOfUser.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/StepwiseChanges.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <ranges>

namespace Ku::Commands {

namespace {

// Takes the first interactive command that implements `StepwiseChanges`. Null means that no such
// command runs or that there is no session, and then `steps` sets no limit on how far Undo can go.
const StepwiseChanges* stepwiseChanges(const AssetSession* session) {
    if (session)
        for (const CommandBase* command : session->commandManager()->interactiveCommands())
            if (const auto* const stepping = dynamic_cast<const StepwiseChanges*>(command))
                return stepping;
    return nullptr;
}

/// The components with unsaved changes that are saved together with the design.
std::vector<Ks::StrongRef<Ks::Document>> changedInside(Ks::Document& design) {
    // Strong references, because the caller still examines these documents after an undo that may
    // have removed them from the design.
    std::vector<Ks::StrongRef<Ks::Document>> changed;
    for (Ks::Document* const component : Ks::Utility::getTopologicallySortedChildren(&design)) {
        if (component->isDirty() && component->openedForReference() && component->isOnDisk())
            changed.emplace_back(component);
    }
    return changed;
}

/// Returns the designs of `changed` that are still open and unsaved, but no longer shown by `design`.
std::vector<Ks::StrongRef<Ks::Document>> outOfSight(std::vector<Ks::StrongRef<Ks::Document>> changed,
                                                    Ks::Document& design) {
    const auto shown = Ks::Utility::getTopologicallySortedChildren(&design);
    std::erase_if(changed, [&](const auto& component) {
        return !component->isOpen() || !component->isDirty() || std::ranges::count(shown, component.get());
    });
    return changed;
}

/// The step that the design's history undoes or redoes next, or null.
const Ks::Transaction* nextOf(const Ks::Transaction& history, bool isUndo) {
    // Done steps have the newest at the back, undone ones have the next to redo at the front. With
    // A, B and C done, Undo takes C from the back; once C and then B are undone, Redo finds B at
    // the front.
    const Ks::Changes& steps = isUndo ? history.doneChanges() : history.undoneChanges();
    return steps.empty() ? nullptr : (isUndo ? steps.back() : steps.front())->transaction();
}

/// A step from another tab that must be undone or redone before steps of the tab of `shown`.
struct Obstacle {
    const Ks::Document* shown;
    const Ks::Transaction* step;
    // Part of the comparison, so an entry lapses without being removed. One noted when the last
    // step was 40 is found as long as `last()` returns 40, but no longer when it returns 41.
    int lastStep = Ks::StepOrder::last();
    auto operator<=>(const Obstacle&) const = default;
};
/// The user was told about these. Until he makes another step, Undo and Redo leave out what they hold back.
std::set<Obstacle> knownObstacles;

class UndoRedoCmd : public Command {
public:
    UndoRedoCmd(CommandDefinition* definition, const CommandContext& context, bool isUndo, int steps)
        : Command(definition, context), isUndo_(isUndo), steps_(steps) {}

protected:
    void onExecute(Ks::Status& status) override {
        // Holds ids instead of pointers, since each step is looked up again before its turn.
        // Collecting them first also means that the refusals below come before anything has been
        // changed.
        std::vector<int> wanted;
        for (const Ks::Transaction* step : UndoRedoCmdDef::steps(assetSession(), isUndo_)) {
            if (int(wanted.size()) >= steps_)
                break;
            // One such step among the wanted ones refuses the whole command, even if later steps
            // before it in the list could be undone.
            if (Ks::ChangesOfUser::isEarlier(*step))
                return status.addError(earlierText(*step));
            wanted.push_back(step->id());
        }
        // The recording had these steps, so the replay isn't the same any more.
        if (int(wanted.size()) < steps_ && Ks::TranscriptMgr::get()->replaying())
            return status.addError(
                isUndo_
                    ? ClientCommands::text("UndoMissing", "There is no such step that can be undone here.")
                    : ClientCommands::text("RedoMissing", "There is no such step that can be redone here."));
        for (const int id : wanted) {
            // Undoing a step should bring the next wanted one to the front. For the ids 9, 7 and
            // 5, the front has to be 7 once 9 is undone; anything else ends the command quietly,
            // with the steps so far kept.
            const auto steps = UndoRedoCmdDef::steps(assetSession(), isUndo_);
            // Undo and Redo may have to fetch a component, and the user may have made another step meanwhile.
            if (steps.empty() || steps.front()->id() != id)
                return;
            // Command and document are noted before the step is reversed. The event needs the
            // command afterwards, and the reference keeps the document if it is closed meanwhile.
            const Ks::IString command = steps.front()->cmdKey();
            const Ks::StrongRef<Ks::Document> changedDesign = &Ks::StepOrder::documentOf(*steps.front());
            // The list holds only steps reached from this tab, but a history can be reversed only
            // in its own order. If a component has step 5 from here and step 8 from another tab,
            // the list offers 5 while its history has 8 next, so 5 is refused.
            if (const auto* const next = nextOf(*steps.front()->parent(), isUndo_); next != steps.front()) {
                knownObstacles.insert({asset()->document(), next});
                // The new obstacle can empty the list, so the buttons have to be checked again.
                CommandDefinitionMgr::get()->invalidate();
                return status.addError(heldBackText(*steps.front()));
            }
            Ks::TransactionMgr* const history = changedDesign->transactionMgr();
            // Noted before the step, so that a design that already contained itself can still be
            // undone. Only a circle that this step creates is refused.
            const bool wasCircle = Ks::Utility::containsItself(history->document());
            // Has to be collected before the step, as a component that the step removes can't be
            // found through the design afterwards.
            auto changed = changedInside(*history->document());
            if (!(isUndo_ ? history->undo() : history->redo()))
                return;
            // Reverses the step, unless the user has made another one in this design meanwhile. In that case,
            // changed components that the design no longer shows get a tab, where they can be saved.
            const auto takeBack = [&] {
                // Adds components that the step brought in and that have been changed since.
                // Taking the step back would remove them from view just like the earlier ones.
                std::ranges::copy(changedInside(*history->document()), std::back_inserter(changed));
                // After an undo, the reversed step is the next to redo, and the other way round. A
                // different id, or none, shows that the history has moved on, so it is left alone.
                const Ks::Transaction* const back = nextOf(*history->sessionTransaction(), !isUndo_);
                if (back && back->id() == id)
                    isUndo_ ? history->redo() : history->undo();
                for (const auto& component : outOfSight(changed, *history->document())) {
                    if (component->openedForReference())
                        Ks::LinkUsers::promote(*component);
                }
            };
            // The user may have closed the design while a component was fetched.
            if (!SessionMgr::assetSession(asset()))
                return;
            // A restored component may contain this design itself by now.
            if (!wasCircle && Ks::Utility::containsItself(history->document())) {
                takeBack();
                return status.addError(
                    ClientCommands::text("UndoCircle",
                                         "This step would bring back a component that contains the design by "
                                         "now, so each would contain the other."));
            }
            // Changes of a component that the design no longer shows would never be saved.
            if (const auto replaced = outOfSight(changed, *history->document()); !replaced.empty()) {
                takeBack();
                // Asked again after `takeBack`, because its outcome decides the message. If the
                // step was reversed, the design shows the component again and the list is empty;
                // otherwise the component is still out of sight.
                const Ks::IString message =
                    outOfSight(changed, *history->document()).empty()
                        ? ClientCommands::text("UndoHasChanges",
                                               "This step would replace %1%, which has unsaved changes. Open "
                                               "that design, then save or close it.")
                        : ClientCommands::text("UndoGaveTab",
                                               "This step has replaced %1%, which has unsaved changes and a "
                                               "tab of its own now.");
                return status.addError(
                    (boost::wformat(message) % Ks::DesignStates::get()->shownName(*replaced.front())).str());
            }
            // Reached only when the step stands, so listeners don't hear of steps that were taken
            // back. A command for several steps fires once for each.
            UndoRedoEvent event(assetSession(), isUndo_, command);
            UndoRedoEventSource::get()->fireStep(event);
        }
    }

    /// If the running command changes the design in steps, it continues while its steps are undone. The
    /// values of another dialog become a step when this command ends it, and that step is undone.
    ECommandType onCommandType() const override {
        return stepwiseChanges(assetSession()) ? undisturbing : ordinary;
    }

private:
    Ks::IString earlierText(const Ks::Transaction& step) const {
        const Ks::IString text =
            isUndo_ ? ClientCommands::text("UndoEarlier",
                                           "\"%1%\" changed %2% before this script began, so the script "
                                           "can't undo it.")
                    : ClientCommands::text("RedoEarlier",
                                           "\"%1%\" was undone in %2% before this script began, so the "
                                           "script can't redo it.");
        return (boost::wformat(text) % step.userName() %
                Ks::DesignStates::get()->shownName(Ks::StepOrder::documentOf(step)))
            .str();
    }
    /// Also tells what the next Undo or Redo does, since that leaves out all steps in the same design.
    Ks::IString heldBackText(const Ks::Transaction& step) const {
        const auto place = [](const Ks::Transaction& of) {
            return Ks::DesignStates::get()->shownName(Ks::StepOrder::documentOf(of));
        };
        const Ks::IString reason =
            isUndo_ ? ClientCommands::text("UndoHeldBack",
                                           "\"%1%\" changed %2%, which was changed again in another tab. "
                                           "Open %2% and undo the later change first. ")
                    : ClientCommands::text("RedoHeldBack",
                                           "\"%1%\" changed %2%, where more was undone in another tab. Open "
                                           "%2% and redo that first. ");
        const Ks::IString text = (boost::wformat(reason) % step.userName() % place(step)).str();
        // Relies on the caller having noted the obstacle already. This list therefore lacks the
        // refused step's document, and its front is what the next Undo or Redo will take.
        const auto others = UndoRedoCmdDef::steps(assetSession(), isUndo_);
        if (others.empty())
            return text +
                   (isUndo_
                        ? ClientCommands::text("UndoNothingElse", "Until then, nothing can be undone here.")
                        : ClientCommands::text("RedoNothingElse", "Until then, nothing can be redone here."));
        const Ks::IString next =
            isUndo_ ? ClientCommands::text("UndoSkips",
                                           "If you choose Undo again here, all changes to %1% are left out, "
                                           "and the next one to be undone is \"%2%\" in %3%.")
                    : ClientCommands::text("RedoSkips",
                                           "If you choose Redo again here, all changes to %1% are left out, "
                                           "and the next one to be redone is \"%2%\" in %3%.");
        return text +
               (boost::wformat(next) % place(step) % others.front()->userName() % place(*others.front()))
                   .str();
    }

    const bool isUndo_;
    // An upper limit: if the list is shorter, the command does what there is, except in a replay,
    // where that is an error.
    const int steps_;
};

/// Enables and disables the buttons according to the history of the design.
class HistoryFollower : public Ks::AssetEventSite {
public:
    HistoryFollower() { Ks::AssetEventSource::get()->subscribe(this); }
    void entitiesChanged(Ks::EntitiesChangedEvent&) override {
        for (const auto& definition : definitions_)
            definition->invalidate();
    }

private:
    // The follower owns the four definitions, so that it can reach them all when a history
    // changes.
    const std::unique_ptr<CommandDefinition> definitions_[4]{
        std::make_unique<UndoRedoCmdDef>(true), std::make_unique<UndoRedoCmdDef>(false),
        std::make_unique<UndoRedoDropDownCommandDef>(true),
        std::make_unique<UndoRedoDropDownCommandDef>(false)};
};

KU_CLIENT_COMMAND(HistoryFollower);

}  // namespace

UndoRedoEventSource* UndoRedoEventSource::get() {
    // Never deleted, so that it outlives static objects that may still refer to it at exit.
    static auto* instance = new UndoRedoEventSource;
    return instance;
}

UndoRedoCmdDef::UndoRedoCmdDef(bool isUndo) : CommandDefinition(info(isUndo)), isUndo_(isUndo) {
    joinCommandGroup(CommandGroup::BaseGroup);
}

Info* UndoRedoCmdDef::info(bool isUndo) {
    using namespace ClientCommands;
    // Static, since callers get a pointer to it. Undo and Redo each have one description for all
    // their definitions.
    static Info undo{L"UndoCommand", text("Undo", "Undo"), Resources::picture(L"Undo"), {}, "Ctrl+Z"};
    static Info redo{L"RedoCommand", text("Redo", "Redo"), Resources::picture(L"Redo"), {}, "Ctrl+Y"};
    return isUndo ? &undo : &redo;
}

std::vector<Ks::Transaction*> UndoRedoCmdDef::steps(const AssetSession* session, bool isUndo) {
    // While a transaction is open in this design, the list is empty, which also disables the
    // buttons.
    if (!session || session->asset()->transactionMgr()->currentTransaction())
        return {};
    const Ks::Document* const shown = session->asset()->document();
    const StepwiseChanges* const running = stepwiseChanges(session);
    std::vector<Ks::Transaction*> steps;
    // The highest id among the steps reached from this tab. Steps that can't be offered count too,
    // since they also show that work went on after an undo.
    int last = 0;
    const auto take = [&](const auto& changes, bool areWanted) {
        for (const auto& change : changes) {
            Ks::Transaction* const step = change->transaction();
            if (!Ks::StepOrder::isReachedFrom(*shown, *step))
                continue;
            last = std::max(last, step->id());
            // While a stepwise command runs, only the steps within its reach are offered, so Undo
            // doesn't go back past them.
            if (areWanted && step->isCommitted() && step->type() == Ks::Change::ordinary &&
                (!running || running->isWithinReach(*step)))
                steps.push_back(step);
        }
    };
    for (const Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        const Ks::Transaction& all = *document->transactionMgr()->sessionTransaction();
        // Most components of a large assembly have none.
        if (all.doneChanges().empty() && all.undoneChanges().empty())
            continue;
        const Ks::Transaction* const next = nextOf(all, isUndo);
        // Leaves out the document as a whole: its earlier steps can't be reached either while the
        // next one is blocked.
        const bool areLeftOut =
            knownObstacles.contains({shown, next}) || (next && Ks::StepOrder::isOutOfReach(*next));
        // Both lists are passed in either direction, because Redo needs the ids of done steps for
        // `last` although it doesn't offer them. With `last` at 12, an undone step at position 9
        // is dropped below, and one at 14 stays.
        take(all.doneChanges(), isUndo && !areLeftOut);
        take(all.undoneChanges(), !isUndo && !areLeftOut);
    }
    // As soon as the user has made another step, those that he had undone before can't be redone.
    if (!isUndo)
        std::erase_if(steps,
                      [last](const Ks::Transaction* step) { return Ks::StepOrder::position(*step) < last; });
    // Mixes the steps of different documents into one order, highest position first. Positions 3
    // and 8 in the design and 6 in a component give 8, 6, 3.
    std::ranges::sort(steps, std::greater(),
                      [](const Ks::Transaction* step) { return Ks::StepOrder::position(*step); });
    return steps;
}

bool UndoRedoCmdDef::onIsApplicable(const CommandContext* context) const {
    // Builds the full list just to see whether it is empty, so the button agrees with what the
    // command will find.
    return context && !steps(context->assetSession(), isUndo_).empty();
}

std::unique_ptr<CommandBase> UndoRedoCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<UndoRedoCmd>(this, context, isUndo_, 1);
}

UndoRedoDropDownCommandDef::UndoRedoDropDownCommandDef(bool isUndo)
    : CompanionedCommandDefinition(info(isUndo)), isUndo_(isUndo) {
    joinCommandGroup(CommandGroup::BaseGroup);
}

Info* UndoRedoDropDownCommandDef::info(bool isUndo) {
    using namespace ClientCommands;
    static Info undo{L"UndoDropDownCommand", text("Undo", "Undo"), Resources::picture(L"Undo")};
    static Info redo{L"RedoDropDownCommand", text("Redo", "Redo"), Resources::picture(L"Redo")};
    return isUndo ? &undo : &redo;
}

Ks::IString UndoRedoDropDownCommandDef::group(const Ks::IString& commandId) {
    static constexpr std::wstring_view namedViews[] = {
        L"AddNamedViewCommand", L"UpdateNamedViewCameraCommand", L"UpdateNamedViewNameCommand",
        L"RemoveNamedViewCommand"};
    // The result is also the key for grouping: all four commands give the same text, so their
    // consecutive steps can share one heading.
    return std::ranges::count(namedViews, commandId) ? ClientCommands::text("NamedViews", "Named Views")
                                                     : Ks::IString();
}

const Ks::UniqueString* UndoRedoDropDownCommandDef::txnIndexArgumentName() {
    static const auto* name = Ks::UniqueString::find("TransactionIndex", true);
    return name;
}

bool UndoRedoDropDownCommandDef::onIsApplicable(const CommandContext* context) const {
    return context && !UndoRedoCmdDef::steps(context->assetSession(), isUndo_).empty();
}

std::unique_ptr<CommandBase> UndoRedoDropDownCommandDef::onCreateCommand(const CommandContext& context) {
    // The argument counts from 0, so position 4 means five steps. The initial 0 gives a single
    // step, like the plain button, if no position is filled in.
    int last = 0;
    context.argument(txnIndexArgumentName(), CommandContext::intType, last);
    return std::make_unique<UndoRedoCmd>(this, context, isUndo_, last + 1);
}

}  // namespace Ku::Commands
