/*
 * Fills the drop-down list of the undo and redo buttons and runs the command for the chosen step.
 * `refresh` reads the steps of the active session and rebuilds the entries only if the steps
 * differ from those shown. A choice is turned into an index, the command runs with it, and the
 * list is then refreshed. The control gets plain pointers to entries that `items_` owns, so
 * `items_` must outlive their use there.
 */
#include "Platform/Base/Application.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Commands/UndoRedoCommands.h"
#include "UI/Client/Dialogs/ToolTip.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

constexpr std::size_t longestList = 30;

/// The list beside the undo or redo button: the steps of the design, the next one first. Choosing one goes that far.
class UndoRedoList : public CommandDefinitionUI, public IListControlHandler {
public:
    explicit UndoRedoList(UndoRedoDropDownCommandDef* definition) : definition_(definition) {}
    ~UndoRedoList() override {
        if (list_)
            list_->destroy();
    }

    InputControl* onInputControl() override {
        // The control is made once and then reused. `refresh` needs it, so it has to exist before
        // the first call.
        if (!list_) {
            list_ = ListControl::make(UndoRedoCmdDef::info(definition_->isUndo()), this);
            list_->needCompact(true);
        }
        refresh();
        return list_;
    }
    void onPrepareList() override { refresh(); }

    void onListSelectionChanged(Info* chosen) override {
        // The button itself stands for the first step.
        const auto found = std::find_if(items_.begin(), items_.end(),
                                        [chosen](const auto& item) { return item.get() == chosen; });
        if (items_.empty())
            return;
        auto context = CommandContext::activeContext(CommandContext::programCode);
        // The index counts from 0 at the next step, so choosing the third entry passes 2. An entry
        // that isn't in the list, such as the button's own, passes 0.
        context.addArgument(UndoRedoDropDownCommandDef::txnIndexArgumentName(),
                            found == items_.end() ? 0 : int(found - items_.begin()));
        definition_->executeCommand(context);
        // Has to come before `showNextStep`, which takes the name from the first of the new
        // entries.
        refresh();
        showNextStep();
    }

private:
    using Items = std::vector<std::unique_ptr<Info>>;

    Ks::IString name(const Ks::IString& step) const {
        return (definition_->isUndo() ? localizedString("Undo", "Undo") : localizedString("Redo", "Redo")) + L' ' + step;
    }

    void refresh() {
        auto steps = UndoRedoCmdDef::steps(SessionMgr::get(-1, true)->activeAssetSession(), definition_->isUndo());
        // The minimum keeps `resize` from adding null pointers: 12 steps stay 12, while 45 are cut
        // to 30.
        steps.resize(std::min(steps.size(), longestList));
        std::vector<int> ids;
        for (const Ks::Transaction* step : steps)
            ids.push_back(step->id());
        // With the same ids in the same order, the entries stay as they are, and so do the
        // pointers that the control has.
        if (ids == shown_)
            return;
        shown_ = std::move(ids);
        Items items;
        std::vector<Info*> list;
        for (const Ks::Transaction* step : steps) {
            const auto* command = CommandDefinitionMgr::get()->findCommandDefinitionById(step->cmdKey());
            items.push_back(std::make_unique<Info>(step->cmdKey(), name(step->userName()),
                                                   command ? command->info()->icon() : Resources::TextCommand(),
                                                   ToolTipInfo(step->userName())));
            list.push_back(items.back().get());
        }
        list_->items(list);
        // The one that was just chosen may be among the old ones.
        const auto old = std::make_shared<Items>(std::exchange(items_, std::move(items)));
        // The task does nothing but hold the old entries, so they live until it is released, after
        // the control has received the new ones. The shared pointer makes the lambda copyable,
        // which a vector of unique pointers wouldn't be.
        Ks::Application::get()->tasks(0)->add([old] {});
    }

    // Shows the name of the step that would come next, at the button's place. Without a button in
    // that toolbar, or with an empty rectangle, nothing is shown.
    void showNextStep() const {
        const Toolbar* toolbar = ToolbarManager::get()->QAT();
        const ToolbarItem* button = toolbar ? toolbar->item(definition_->id()) : nullptr;
        const QRect place = button ? button->bounds() : QRect();
        if (!place.isEmpty())
            ToolTip::get()->show(Ks::Strings::sanitizeName(items_.empty() ? name({}) : items_.front()->name()),
                                 {{place.left(), place.top()}, {place.right(), place.bottom()}});
    }

    UndoRedoDropDownCommandDef* const definition_;
    ListControl* list_ = nullptr;
    Items items_;
    std::vector<int> shown_;
};

const int registered = CompanionFactory<UndoRedoDropDownCommandDef>::get()->add(
    [](UndoRedoDropDownCommandDef* definition) { return Ks::makeRef<UndoRedoList>(definition); });

}  // namespace
}  // namespace Ku::Commands
