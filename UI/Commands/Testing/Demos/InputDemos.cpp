/*
 * Defines three dialogs for looking at inputs: one with common kinds, one with twelve length
 * fields, and one that uses a table for layout. The constructors make the inputs; only the first
 * dialog reacts to changes, in its onInputChanged. It also holds an input that gets its text
 * either at once or from a thread, in which case the result comes back through
 * onFutureValueAssigned. The definitions at the end make a new command object for each run.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/FutureCommandInput.h"
#include "UI/Commands/Testing/Demos/DemoCommand.h"

#include <QtCore/QRandomGenerator>
#include <QtCore/QThread>
#include <QtWidgets/QLabel>

namespace Ku::Commands {

namespace {

// Returns an empty text for a length of 0 or less. It also runs in the thread that
// DemoFutureCommandInput starts, which is possible because Qt lets several threads use the global
// generator.
Ks::IString randomText(int length) {
    constexpr std::wstring_view characters =
        L"0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    Ks::IString text;
    // bounded() excludes its limit, so with 62 characters the index is 0 to 61. The cast to
    // unsigned selects the overload for whole numbers.
    while (length-- > 0)
        text += characters[QRandomGenerator::global()->bounded(unsigned(characters.size()))];
    return text;
}

/// Makes a random text. First asks the user whether to do this slowly, immediately or not at all.
class DemoFutureCommandInput : public FutureCommandInput {
    KS_INTERFACE("Ku::Commands::DemoFutureCommandInput", DemoFutureCommandInput, FutureCommandInput)
public:
    // DemoCommand::make calls this function by name, so the signature must accept the set, the id
    // and the description in this order. Clearing the input here gives it its "Select" text from
    // the start.
    static DemoFutureCommandInput* make(CommandInputSet* set, std::uint8_t id, Info* info) {
        auto* const input = new DemoFutureCommandInput(set, id, info);
        input->clear();
        return input;
    }

private:
    using FutureCommandInput::FutureCommandInput;

    // Value and shown text are separate and must be reset together. The generated texts are passed
    // to showText with true, this placeholder with false.
    void clear() {
        value({}, false);
        showText(localizedString("FutureStringCIDefaultPlaceholder", "Select"), false);
    }
    // Each answer ends in a consistent state: a thread will deliver the text, the text is there at
    // once, or the input is cleared. The last case covers Cancel and whatever else show() may
    // return.
    void onValueChanged() override {
        MessageBox box;
        box.title(localizedString("FutureStringDemoTitle", "Future String Demo"));
        box.text(localizedString("FutureStringDemoMsg", "Delay input string generation?"));
        const int later = box.addButton(MessageBox::yes, true), atOnce = box.addButton(MessageBox::no);
        box.addButton(MessageBox::cancel);
        const int answer = box.show();
        if (answer == later) {
            // The function captures nothing, so the thread doesn't touch the input while it sleeps
            // for three seconds. The result has a default status, a text such as "FUT:" with five
            // random characters, and the payload "data".
            launchThreadToAssignFutureValue([] {
                QThread::sleep(3);
                return FutureValue{{}, L"FUT:" + randomText(5), L"data"};
            });
        } else if (answer == atOnce) {
            // Here value and shown text are the same ten characters, unlike in the delayed case.
            value(randomText(10), false);
            showText(value(), true);
        } else {
            clear();
        }
    }
    // A failed result leaves value and text as they are. Otherwise the text is shown, and the
    // value changes only if there is a payload: the user sees "FUT:..." while the value is "data".
    void onFutureValueAssigned(const FutureValue& future) override {
        if (!future.status.isOk())
            return;
        showText(future.text, true);
        if (future.payload)
            value(*future.payload, false);
    }
    // Clears first, so that the handler of the base class already finds the input empty.
    void onExtraButtonClicked() override {
        clear();
        FutureCommandInput::onExtraButtonClicked();
    }
};

/// Shows inputs of the common kinds.
class DemoControls2Cmd : public DemoCommand {
public:
    // The order of the calls is the order in which the inputs are created. Their ids must differ:
    // 1 to 4 are text boxes, 5 to 7 options, 8 the text area, 9 to 11 the radio buttons and their
    // two buttons, 21 a list and 25 to 27 the editable lists.
    DemoControls2Cmd(CommandDefinition* definition, const CommandContext& context)
        : DemoCommand(definition, context) {
        makeTextBoxes();
        // These are three separate check boxes that merely look like radio buttons. The first
        // starts checked, and onInputChanged keeps it at one.
        for (int i = 0; i < 3; ++i) {
            auto* const option = make<BoolValueCommandInput>(5 + i, describe("Option" + std::to_string(i)));
            option->ui().presentationStyle = CommandInputUI::radioLook;
            option->value(i == 0, false);
            options_.push_back(option);
        }
        makeTextArea();
        make<DropDownValueCommandInput>(21, describe("infoGroupToolType", "TestType", "Type"))
            ->items({describe("infoGroupToolLib", "Library", "Library", Resources::CAMDemo(0)),
                     describe("infoButtonBegin", "Begin", "Begin", Resources::CAMDemo(7)),
                     describe("infoButtonPrev", "PreMove", "Previous move", Resources::CAMDemo(8))});
        makeEditableDropDown(1, {1.0, 3.14, 2.0}, 0, 100);
        makeEditableDropDown(2, {50, 60, 70}, 10, 1000);
        makeEditableDropDown(3, {100, 200, 300}, 100, 500);
        add_ = make<ButtonCommandInput>(10, describe("AddButton", "AddButton", "Add Button"));
        remove_ = make<ButtonCommandInput>(11, describe("RemoveButton", "RemoveButton", "Remove Button"));
        radioButtons_ = make<RadioButtonGroupCommandInput>(9, describe("RadioButtonGroup"));
        // These three buttons have the indexes 0 to 2. If their number changes, firstAdded in
        // onInputChanged must change with it.
        for (const wchar_t* text : {L"hello world", L"hello 2", L"For API"})
            radioButtons_->addRadioButton(text);
    }

private:
    void makeTextBoxes() {
        make<DemoFutureCommandInput>(
            1, describe("FutureString", "FutureString", "FutureString", Resources::Open()));
        make<StringCommandInput>(2, describe("TextBox", "Textbox", "Textbox"))
            ->placeHolder(L"Please input value:");
        password_ = make<StringCommandInput>(3, describe("Password"));
        password_->isPassword(true);
        auto* const limited = make<StringCommandInput>(4, describe("MaxLength", "MaxLength", "Max Length"));
        limited->placeHolder(L"Max char length = 3");
        limited->ui().maxLength = 3;
    }
    void makeTextArea() {
        const QString text =
            "<a href=\"%1\">%1</a>  Veltra keeps a product's designs in one place, from the first idea to "
            "the last drawing. Teams share projects, and every save makes a version that can be opened again "
            "years later. A design that is inserted into another one stays linked to it, so a change of one "
            "part reaches each assembly that uses it. Work goes on without a connection, and what was saved "
            "meanwhile is uploaded when the connection is back. Colleagues see who has a design open, and "
            "nobody overwrites another's work.";
        // The address is inserted into HTML, once as an attribute and once as text, since arg()
        // replaces both places marked %1. Escaping keeps characters such as & and quotes from
        // being read as markup.
        const QString address = Ks::toQString(Ks::ApplicationOptions::tryGet(L"demoLinkUrl")).toHtmlEscaped();
        auto* const area = make<TextAreaCommandInput>(8, describe("TextArea"));
        area->value(text.arg(address).toStdWString(), false);
        area->ui().numRows = 6;
        area->readOnly(true);
    }
    // The list must not be empty, because its first item becomes the value, and that item should
    // respect the limits: the third list starts at 100, which is its lower limit. The number also
    // gives the id, 25 for number 1.
    void makeEditableDropDown(int number, const std::vector<double>& items, double low, double high) {
        const Ks::HString suffix = std::to_string(number);
        auto* const input = make<EditableDropDownRealValueCommandInput>(
            24 + number,
            describe("infoTestEditType" + suffix, "TestEditDropTypeLabel" + suffix,
                     "Edit DropDown " + suffix),
            ActiveAssetUtils::makeLengthUnit());
        input->minimumValue(true, low, true);
        input->maximumValue(true, high, true);
        input->setInitialItems(items);
        input->value(items.front(), false);
    }

    // Compares the changed input with the stored pointers; inputs that aren't stored, such as the
    // lists, need no reaction.
    void onInputChanged(CommandInputEvent& event) override {
        constexpr int firstAdded = 3;
        const CommandInputBase* const input = event.commandInput();
        if (input == password_) {
            // Logs the event but not the text that was typed.
            qDebug() << "The password has changed";
        } else if (input == radioButtons_) {
            qDebug() << "Checked radio button:" << radioButtons_->radioButtonChecked();
        } else if (input == add_) {
            // New buttons go to the end, but index 3 is checked, which is the first added button
            // and not always the newest.
            radioButtons_->addRadioButton(L"hello world");
            radioButtons_->radioButtonChecked(firstAdded);
        } else if (input == remove_) {
            // Removing index 3 moves the later buttons down by one. If index 5 is checked, 4 is
            // checked instead and the same button stays selected; if it is 3, the choice goes to
            // 2, the last of the original buttons.
            radioButtons_->removeRadioButton(firstAdded);
            if (radioButtons_->radioButtonChecked() >= firstAdded)
                radioButtons_->radioButtonChecked(radioButtons_->radioButtonChecked() - 1);
        } else if (std::ranges::count(options_, input)) {
            // Sets the clicked option to true even if the click has just switched it off, so
            // exactly one option stays on.
            for (BoolValueCommandInput* option : options_)
                option->value(option == input, false);
        }
    }

    // These pointers have no initial value. The constructor has to set them all before an input
    // can change.
    StringCommandInput* password_;
    std::vector<BoolValueCommandInput*> options_;
    ButtonCommandInput *add_, *remove_;
    RadioButtonGroupCommandInput* radioButtons_;
};

/// Twelve inputs for lengths that offer their recent values.
struct DropdownHandleTestCmd : DemoCommand {
    // The number of a field also determines its value: field 1 starts with 10 and field 12 with
    // 120.
    DropdownHandleTestCmd(CommandDefinition* definition, const CommandContext& context)
        : DemoCommand(definition, context) {
        for (int id = 1; id <= 12; ++id) {
            const Ks::HString number = std::to_string(id);
            auto* const input =
                makeLength(id, describe("RealValue" + number, "RealValue" + number, "Test Value " + number));
            input->value(10.0 * id, false);
            input->hasMRUCommands(true);
            input->placeHolder(Ks::ToIString("Enter value " + number));
        }
    }
};

/// Uses a table only for the layout of a picture and three numbers.
class TestOptionGroupCmd : public DemoCommand, private IWidgetCommandInputQtWidgetFactory {
public:
    // The category is the one that the command with the seven tabs uses too, but with sizes of its
    // own.
    TestOptionGroupCmd(CommandDefinition* definition, const CommandContext& context)
        : DemoCommand(definition, context) {
        getCmdUIData()->setCmdDialogCategory(Ks::UniqueString::find("TestTabBarCategory", true), {500, 550},
                                             {400, 400});
        auto* const table = make<TableCommandInput>(1, describe("infoGroupToolTable", "Table", "Table"));
        table->ui().presentationStyle = CommandInputUI::plain;
        table->ui().horizontalSpacing = 4;
        table->ui().verticalSpacing = 6;
        table->ui().columnWidthRatio = "1:1";
        Info* const picture = describe("infoGroupToolTableImage", "Table_Image", "Table_Image");
        // The picture starts in row 0 of the left column and spans five rows and one column, so
        // the three numbers stand beside it in rows 0 to 2 of the right column. The command passes
        // itself as the factory that makes the picture's widget.
        table->addCommandInput(WidgetCommandInput::make(commandInputSet(), 2, picture, this), 0, 0, 5, 1);
        // One counter serves three purposes: row 0 gives the id 4, the name "Table_Button1" and
        // the table row. It must therefore be increased last, in the call that fills the cell.
        for (int row = 0; const double value : {1.0, 6.0, 0.1}) {
            const Ks::HString number = std::to_string(row + 1), name = "Table_Button" + number;
            auto* const input = make<RealValueCommandInput>(
                4 + row, describe("infoGroupToolTableButton" + number, name, name));
            input->value(value, false);
            table->addCommandInput(input, row++, 1);
        }
    }

private:
    // The label has no parent yet and no pointer to it is kept here, so it belongs to the caller
    // from now on.
    QWidget* onMakeQtWidget(const CommandInputBase&) override {
        auto* const label = new QLabel;
        label->setPixmap(pictureOf(Resources::holeImage(), 160));
        return label;
    }
};

}  // namespace

// The id has a 2 because "DemoControlsCommand" is the id of the definition that
// makeDemoControlsCmdDef creates.
struct DemoControls2CmdDef : DemoDefinition<DemoControls2Cmd> {
    DemoControls2CmdDef()
        : DemoDefinition("DemoControls2Command", "DemoControls2Command", "Demo Controls",
                         Resources::watermelon()) {}
};
KU_ADDIN_MEMBER(DemoControls2CmdDef);

// The only one of the three definitions here that doesn't go to the default group.
struct DropdownHandleTestCmdDef : DemoDefinition<DropdownHandleTestCmd> {
    DropdownHandleTestCmdDef()
        : DemoDefinition("DropdownHandleTestCommand", "DropdownHandleTestCommand", "Dropdown Handle Test",
                         Resources::watermelon(), CommandGroup::DebugGroup) {}
};
KU_ADDIN_MEMBER(DropdownHandleTestCmdDef);

struct TestOptionGroupCmdDef : DemoDefinition<TestOptionGroupCmd> {
    TestOptionGroupCmdDef()
        : DemoDefinition("TestOptionGroupCommand", "TestGroupCommand", "Layout Option", Resources::Group()) {}
};
KU_ADDIN_MEMBER(TestOptionGroupCmdDef);

}  // namespace Ku::Commands
