#include "Platform/Base/Application.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Commands/UndoRedoCommands.h"
#include "UI/Client/Dialogs/ToolTip.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Support/CommandUtilities.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

constexpr std::size_t longestList = 30;

/// The command that has made a step, or null. It is found by its id or else by its name, to which the name of
/// the step may add " Inner Step" and more.
const Info* commandOf(const Ks::Transaction& step) {
    const auto* manager = CommandDefinitionMgr::get();
    if (const auto* command = manager->findCommandDefinitionById(step.cmdKey()))
        return command->info();
    const Ks::IString name = step.userName().substr(0, step.userName().rfind(L" Inner Step"));
    for (const CommandDefinition* command : manager->commandDefinitions(false))
        if (command->info()->name() == name)
            return command->info();
    return nullptr;
}

/// The list at the undo or redo button. It has the steps of the design, the next one first. Choosing a step
/// undoes or redoes all steps up to it.
class UndoRedoList : public CommandDefinitionUI, public IListControlHandler {
public:
    explicit UndoRedoList(UndoRedoDropDownCommandDef* definition) : definition_(definition) {}
    ~UndoRedoList() override {
        if (list_)
            list_->destroy();
    }

    InputControl* onInputControl() override {
        if (!list_) {
            list_ = ListControl::make(UndoRedoCmdDef::info(definition_->isUndo()), this);
            list_->needCompact(true);
        }
        refresh();
        return list_;
    }
    void onPrepareList() override { refresh(); }
    /// The tooltip of the button names the next step.
    Ks::IString onUpdateTooltip(Info*) override { return CommandUtilities::makeText(definition_->isUndo()); }

    void onListSelectionChanged(Info* chosen) override {
        if (entries_.empty())
            return;
        // The button itself is not in the list, and means the first step.
        const auto found = std::find_if(entries_.begin(), entries_.end(),
                                        [chosen](const Entry& entry) { return entry.info.get() == chosen; });
        auto context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(UndoRedoDropDownCommandDef::txnIndexArgumentName(),
                            found == entries_.end() ? 0 : found->step);
        definition_->executeCommand(context);
        refresh();
        showNextStep();
    }

private:
    struct Entry {
        std::unique_ptr<Info> info;
        Ks::IString group;
        /// The index of the step. A heading has 0: choosing it undoes or redoes one step, as the button does.
        int step;
        bool isHeading;
    };
    using Entries = std::vector<Entry>;

    Ks::IString name(const Ks::IString& step) const {
        return (definition_->isUndo() ? localizedString("Undo", "Undo") : localizedString("Redo", "Redo")) +
               L' ' + step;
    }

    void refresh() {
        const auto steps =
            UndoRedoCmdDef::steps(SessionMgr::get(-1, true)->activeAssetSession(), definition_->isUndo());
        std::vector<int> shown;
        for (std::size_t i = 0; i < std::min(steps.size(), longestList); ++i)
            shown.push_back(steps[i]->id());
        if (shown == shown_)
            return;
        shown_ = std::move(shown);
        Entries entries;
        for (std::size_t i = 0; i < steps.size() && entries.size() < longestList; ++i)
            add(entries, *steps[i], int(i));
        std::vector<Info*> items;
        for (const Entry& entry : entries)
            items.push_back(entry.info.get());
        list_->items(items);
        // Destroyed later, since the chosen entry may be one of the old ones.
        const auto old = std::make_shared<Entries>(std::exchange(entries_, std::move(entries)));
        Ks::Application::get()->urgentTasks()->add([old] {});
    }

    void add(Entries& entries, const Ks::Transaction& step, int number) const {
        const Info* const command = commandOf(step);
        const Ks::IString group = UndoRedoDropDownCommandDef::group(command ? command->key() : step.cmdKey());
        const auto make = [&](const Ks::IString& text) {
            return std::make_unique<Info>(step.cmdKey(), name(text),
                                          command ? command->icon() : Resources::TextCommand(),
                                          ToolTipInfo(text));
        };
        // If two steps in a row have the same group, the second one inserts the group's heading above both.
        const auto belongs = [&](std::size_t fromEnd) {
            return entries.size() >= fromEnd && entries[entries.size() - fromEnd].group == group;
        };
        if (!group.empty() && belongs(1) && !belongs(2))
            entries.insert(entries.end() - 1, Entry{make(group), group, 0, true});
        entries.push_back({make(step.userName()), group, number, false});
    }

    void showNextStep() const {
        const Toolbar* toolbar = ToolbarManager::get()->QAT();
        const ToolbarItem* button = toolbar ? toolbar->item(definition_->id()) : nullptr;
        const QRect place = button ? button->bounds() : QRect();
        if (place.isEmpty())
            return;
        const auto next = std::find_if(entries_.begin(), entries_.end(),
                                       [](const Entry& entry) { return !entry.isHeading; });
        ToolTip::get()->show(
            Ks::Strings::sanitizeName(next == entries_.end() ? name({}) : next->info->name()),
            {{place.left(), place.top()}, {place.right(), place.bottom()}});
    }

    UndoRedoDropDownCommandDef* const definition_;
    ListControl* list_ = nullptr;
    Entries entries_;
    std::vector<int> shown_;
};

const QScopeGuard registered = CompanionFactory<UndoRedoDropDownCommandDef>::get()->add(
    [](UndoRedoDropDownCommandDef* definition) { return Ks::makeRef<UndoRedoList>(definition); });

}  // namespace
}  // namespace Ku::Commands
