/*
 * Builds two demo commands whose dialogs consist of tables, value inputs and toolbar buttons. The
 * constructor of each command creates the tables and registers a function for every button; a
 * later input change looks that function up and calls it, which adds rows, removes rows or changes
 * the look of a table. The second command looks at events first, because a click on a cell has to
 * keep the selection of its two tables and the state of their Remove buttons in step. Row labels
 * in that command come from one counter that both tables share, so callers advance it before they
 * add a row.
 */
#include "UI/Commands/Testing/Demos/DemoCommand.h"

namespace Ku::Commands {

namespace {

/// The common part of both demos: two tables with three columns, and buttons that call functions.
class TablesDemo : public DemoCommand {
protected:
    using DemoCommand::DemoCommand;

    // The number gives the names: 1 leads to "Table1" and the description "infoGroupToolTable1".
    // The id is independent of it. The ratio "1:2:2" creates the three columns, and `TestTableCmd`
    // compares with exactly this text when it hides a column, so change both together.
    TableCommandInput* makeTable(int id, int number, int horizontalSpacing) {
        const Ks::HString name = "Table" + std::to_string(number);
        auto* const table = make<TableCommandInput>(id, describe("infoGroupTool" + name, name, name));
        table->ui().columnWidthRatio = "1:2:2";
        table->ui().horizontalSpacing = horizontalSpacing;
        table->ui().verticalSpacing = 0;
        return table;
    }
    // Puts the button into the table's toolbar and stores its action for `onInputChanged`. The
    // action runs long after the caller has returned, so it must capture local variables by value.
    ButtonCommandInput* addButton(TableCommandInput* table, int id, Info* info,
                                  std::function<void()> action) {
        auto* const button = make<ButtonCommandInput>(id, info);
        table->addToolbarCommandInput(button);
        // The key is the button's address, so finding the action doesn't depend on ids or
        // descriptions.
        actions_[button] = std::move(action);
        return button;
    }
    Info* addInfo(const char* id) { return describe(id, "Add", "Add", Resources::Add()); }
    Info* removeInfo(const char* id) { return describe(id, "Remove", "Remove", Resources::Remove()); }

    void onInputChanged(CommandInputEvent& event) override {
        // Inputs that weren't created by `addButton` have no entry here, and their changes are
        // ignored.
        if (const auto action = actions_.find(event.commandInput()); action != actions_.end())
            action->second();
    }

    /// The descriptions of the columns in added rows.
    Info* const dynamic_[3] = {describe("Dynamic 1", "Dynamic 0", "Dynamic 0"), describe("Dynamic 1"),
                               describe("Dynamic 2")};

private:
    // Filled while the constructors of the derived classes run. That works because the members of
    // this base class are complete by then.
    std::map<const CommandInputBase*, std::function<void()>> actions_;
};

class DemoControlsCmd : public TablesDemo {
public:
    // The tables use `items_`, which is declared at the end of the class but is still initialized
    // before this body runs.
    DemoControlsCmd(CommandDefinition* definition, const CommandContext& context)
        : TablesDemo(definition, context) {
        createFirstTable();
        createSecondTable();
    }

private:
    // Row 1 gets "Row: 1" in column 0 and "Comment: 1" in any other column. The number is the
    // position at the time of adding and isn't changed afterwards.
    static void addText(TableCommandInput* table, StringCommandInput* input, int row, int column) {
        addTextCell(table, input, row, column, QString(column == 0 ? "Row: %1" : "Comment: %1").arg(row));
    }
    void addDropDown(TableCommandInput* table, int id, Info* info, int row) {
        auto* const list = make<DropDownValueCommandInput>(id, info);
        list->items(items_);
        table->addCommandInput(list, row, 0);
    }

    // Creates three rows, each with a different input in column 0 or different hints: a text with
    // two lengths that have placeholders, a text with two plain lengths, and a reorder list with
    // two lengths.
    void createFirstTable() {
        TableCommandInput* const table = makeTable(17, 1, 4);
        table->ui().hasGrid = true;
        addText(table, make<StringCommandInput>(1, items_[0]), 0, 0);
        RealValueCommandInput *const first = makeLength(2, items_[1]), *const second = makeLength(
                                                                           3, describe("Textbox_02"));
        first->placeHolder(L"TextBox");
        second->placeHolder(L"TextBox-2");
        addValueCell(table, first, 0, 1);
        addValueCell(table, second, 0, 2);
        addText(table, make<StringCommandInput>(4, describe("Textbox_10")), 1, 0);
        // Uses `id` for column 1 and `id + 1` for column 2, so `addValues(2, 7)` takes the ids 7
        // and 8. Capturing by reference is fine here, since the function is only called before
        // `createFirstTable` returns.
        const auto addValues = [&](int row, int id) {
            addValueCell(table, makeLength(id, describe("Textbox_11")), row, 1);
            addValueCell(table, makeLength(id + 1, describe("Textbox_12")), row, 2);
        };
        addValues(1, 5);
        auto* const order = make<SelectionReorderCommandInput>(
            6, describe("INPUT_SELREORDER", "SelectionReorderCommandInput", "ProfileOrder"));
        order->items(items_);
        table->addCommandInput(order, 2, 0);
        addValues(2, 7);
        // The description for the lists is created once, with the button, and shared by the rows
        // of all clicks. The first click finds row 2 as the last one and fills row 3.
        addButton(table, 12, addInfo("Add2"), [this, table, info = describe("Remove3", "Remove", "Remove")] {
            const int row = table->lastRow() + 1;
            addDropDown(table, 19, info, row);
            for (const int column : {1, 2})
                addValueCell(table, makeLength(10, dynamic_[1]), row, column);
        });
        addButton(table, 13, removeInfo("Remove2"), [table] { table->removeRow(table->currentRow()); });
        // Has to come after the rows are added. It selects the second row, so the Remove button
        // has a row to work on from the start.
        table->currentRow(1);
    }

    void createSecondTable() {
        TableCommandInput* const table = makeTable(18, 2, 0);
        table->ui().hasGrid = true;
        // Separate from `addRow`, because the row with the drop-down list needs the same columns 1
        // and 2 but another input in column 0.
        const auto addValueAndComment = [this, table](int row) {
            addValueCell(table, makeLength(10, dynamic_[1]), row, 1);
            addText(table, make<StringCommandInput>(11, dynamic_[2]), row, 2);
        };
        // Captures the helper by value, unlike `addValues` in the first table. This function is
        // also stored as the action of the Add button, and a reference to the local helper would
        // dangle there.
        const auto addRow = [this, table, addValueAndComment] {
            const int row = table->lastRow() + 1;
            addText(table, make<StringCommandInput>(9, dynamic_[0]), row, 0);
            addValueAndComment(row);
        };
        // These two calls fill rows 0 and 1. The fixed row 2 of the drop-down list below relies on
        // that.
        addRow();
        addRow();
        addDropDown(table, 20, describe("infoLibraryChoice", "Library", "Library"), 2);
        addValueAndComment(2);
        addButton(table, 14, addInfo("Add3"), addRow);
        addButton(table, 15, removeInfo("Remove3"), [table] { table->removeRow(table->currentRow()); });
    }

    const std::vector<Info*> items_{describe("Textbox_00"), describe("Textbox_01")};
};

/// Shows two tables. A click on a row of one table deselects the current row of the other.
class TestTableCmd : public TablesDemo {
public:
    // The Remove buttons come last, since their state depends on the current rows that both
    // creating functions leave behind.
    TestTableCmd(CommandDefinition* definition, const CommandContext& context)
        : TablesDemo(definition, context) {
        createFirstTable();
        make<RealValueCommandInput>(17, describe("infoValueOne", "RampSpindleSpeedValueOne", "Value one"));
        createSecondTable();
        make<RealValueCommandInput>(18, describe("infoValueTwo", "CuttingFeedrateValueTwo", "Value two"));
        enableRemoveButtons();
    }

private:
    // Changes the description itself and returns it, so that the call can be nested in an argument
    // list.
    static Info* withTip(Info* info, const char* key, const char* tip) {
        info->tooltip(localizedString(key, tip));
        return info;
    }
    // Column 0 shows the counter, not the position. After construction the counter is 3, so the
    // first row added to the first table stands at position 2 but reads "RowId: 4". Other columns
    // show the position, such as "Cell:3/2".
    void addText(TableCommandInput* table, int id, Info* info, int row, int column) {
        addTextCell(
            table, make<StringCommandInput>(id, info), row, column,
            column == 0 ? QString("RowId: %1").arg(rowCounter_) : QString("Cell:%1/%2").arg(row).arg(column));
    }
    /// Adds a row with a text, a length and a drop-down list. The list is named after the row.
    void addLabelledRow(const std::array<int, 3>& ids, const std::array<Info*, 3>& infos) {
        const int row = first_->lastRow() + 1;
        addText(first_, ids[0], infos[0], row, 0);
        addValueCell(first_, makeLength(ids[1], infos[1]), row, 1);
        // The name is set before the list is created from the description. The first row gets
        // "Comment: 0".
        infos[2]->name(L"Comment: " + std::to_wstring(rowCounter_));
        first_->addCommandInput(make<DropDownValueCommandInput>(ids[2], infos[2]), row, 2);
    }
    // Appends a text, a length and a text. It reads the counter without changing it, so the caller
    // has to set it first.
    void addTextRow() {
        const int row = second_->lastRow() + 1;
        addText(second_, 7, dynamic_[0], row, 0);
        addValueCell(second_, makeLength(8, dynamic_[1]), row, 1);
        addText(second_, 9, dynamic_[2], row, 2);
    }
    void addRemoveButton(TableCommandInput* table, int id, Info* info) {
        removeButtons_[table] = addButton(table, id, info, [this, table] {
            // Read before the removal, which can change the current row. A negative row means that
            // nothing is selected, and then the last row is removed. After a selected row was
            // removed, the button is disabled until a click on a cell evaluates the selection
            // again.
            const bool hasCurrent = table->currentRow() >= 0;
            table->removeRow(hasCurrent ? table->currentRow() : table->lastRow());
            removeButtons_[table]->enabled(!hasCurrent);
        });
    }
    // Every change is followed by `updated()`, so the functions passed in only have to modify the
    // settings or the table.
    void addOtherButton(int id, Info* info, std::function<void(CommandInputUI&)> change) {
        info->icon(Resources::watermelon());
        addButton(first_, id, info, [this, change] {
            change(first_->ui());
            first_->updated();
        });
    }

    void createFirstTable() {
        first_ = makeTable(19, 1, 4);
        first_->ui().maximumVisibleRows = 3;
        addLabelledRow({1, 2, 3}, {withTip(describe("Textbox_00"), "Label", "Label1 description"),
                                   withTip(describe("Textbox_01"), "RVEC", "RVEC description"),
                                   withTip(describe("Textbox_02"), "DROPDOWN", "Dropdown description")});
        // The counter is advanced before the row is added, so this row is labelled 1 and the first
        // one stays 0.
        ++rowCounter_;
        addLabelledRow({4, 5, 6}, {withTip(describe("Textbox_10"), "Label2", "Label1 description"),
                                   withTip(describe("Textbox_11"), "RVEC2", "RVEC2 description"),
                                   withTip(describe("Textbox_12"), "DROPDOWN2", "Dropdown2 description")});
        addButton(first_, 10, withTip(addInfo("Add2"), "TestAddLine", "Add row"), [this] {
            ++rowCounter_;
            addLabelledRow({7, 8, 8}, {dynamic_[0], dynamic_[1], dynamic_[1]});
        });
        addRemoveButton(first_, 11, withTip(removeInfo("Remove2"), "TestRemoveLine", "Remove row"));
        addOtherButton(14, withTip(describe("Clear"), "TestClearTable", "Clear Table"),
                       [this](CommandInputUI&) { first_->clear(); });
        addOtherButton(
            15, withTip(describe("Clear", "MaxRows", "MaxRows"), "TestMaxVisRows", "Change max visible rows"),
            [](CommandInputUI& ui) {
                // Starting at 3, the clicks give 4, 5, 2, 3 and so on.
                ui.maximumVisibleRows = ui.maximumVisibleRows < 5 ? ui.maximumVisibleRows + 1 : 2;
            });
        addOtherButton(16,
                       withTip(describe("HideCOL1", "Hide/Show Column 1", "Hide/Show Column 1"),
                               "TestHideShowCol1", "Hide/Show column 1"),
                       [](CommandInputUI& ui) {
                           // A share of 0 hides the middle column, which is number 1 when counted
                           // from zero.
                           ui.columnWidthRatio = ui.columnWidthRatio == "1:2:2" ? "1:0:2" : "1:2:2";
                       });
        // With a current row, the Remove button of this table starts enabled.
        first_->currentRow(1);
    }

    void createSecondTable() {
        second_ = makeTable(20, 2, 0);
        second_->ui().minimumVisibleRows = 4;
        second_->ui().maximumVisibleRows = 6;
        for (const int row : {0, 1, 2, 3}) {
            // Replaces the count left by the first table, so the rows here are labelled 0 to 3.
            // The next row added to either table gets 4.
            rowCounter_ = row;
            addTextRow();
        }
        addButton(second_, 12, withTip(addInfo("Add3"), "TestAddLine", "Add row"), [this] {
            ++rowCounter_;
            addTextRow();
            second_->currentRow(second_->lastRow());
        });
        addRemoveButton(second_, 13, withTip(removeInfo("Remove3"), "TestRemoveRow", "Remove row "));
    }

    // A table without a current row gets a disabled button.
    void enableRemoveButtons() {
        for (const auto& [table, button] : removeButtons_)
            button->enabled(table->currentRow() >= 0);
    }
    // Only clicks on cells are handled here. All other events, including those of the toolbar
    // buttons, go to the base class, which runs the stored actions. Row -1 clears the selection of
    // the table that wasn't clicked.
    void onInputChanged(CommandInputEvent& event) override {
        if (!dynamic_cast<CommandInputCellClickedEvent*>(&event))
            return TablesDemo::onInputChanged(event);
        (event.commandInput() == first_ ? second_ : first_)->currentRow(-1);
        // Must follow the deselection, as it reads the current rows of both tables.
        enableRemoveButtons();
    }

    // Each is assigned at the start of its creating function, because the helpers that add rows
    // use the member and not a parameter.
    TableCommandInput *first_ = nullptr, *second_ = nullptr;
    std::map<const TableCommandInput*, ButtonCommandInput*> removeButtons_;
    /// The number of the row that was added last, in either table.
    int rowCounter_ = 0;
};

struct DemoControlsCmdDef : DemoDefinition<DemoControlsCmd> {
    DemoControlsCmdDef()
        : DemoDefinition("DemoControlsCommand", "DemoControlsCommand", "Demo Controls",
                         Resources::watermelon()) {}
};

}  // namespace

// Stands outside the unnamed namespace so that other source files can link to it, while the
// definition's type stays private to this one.
std::unique_ptr<CommandDefinition> makeDemoControlsCmdDef() {
    return std::make_unique<DemoControlsCmdDef>();
}

struct TestTableCmdDef : DemoDefinition<TestTableCmd> {
    TestTableCmdDef()
        : DemoDefinition("TestTableCommand", "TestTableCommand", "Test Table UI", Resources::Table()) {}
};
KU_ADDIN_MEMBER(TestTableCmdDef);

}  // namespace Ku::Commands
