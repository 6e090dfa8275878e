/*
 * Drives a CommandDialog through its Qt widgets and checks that the command's inputs and the
 * dialog's fields agree. Row supplies a name inside a table and a width beside it, and fails
 * validation while the name is empty, which the OK button has to follow. Data flows both ways: a
 * value set on an input shows in its line edit, and edited text reaches the input, in the case of
 * numbers once Typing::take() has been called. The last test needs no dialog and gives text
 * straight to the width input under two user languages.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Framework/CommandDialog.h"
#include "UI/Client/Windows/Typing.h"

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

namespace {

class Row : public Ku::InteractiveCommand {
public:
    explicit Row(Ku::CommandDefinition* definition)
        : InteractiveCommand(definition, Ku::CommandContext::emptyContext()) {
        // Has to wait for this constructor's body: during the base class's construction a virtual
        // call wouldn't reach onCreateCommandInputs below, and the null initialisers of the three
        // pointers would then overwrite what it had stored.
        createCommandInputs();
    }
    Ku::StringCommandInput* name = nullptr;
    Ku::RealValueCommandInput* width = nullptr;
    Ku::TableCommandInput* table = nullptr;

protected:
    Ku::CommandInputSet* onCreateCommandInputs() override {
        // Static, because the inputs are given the addresses of these and are used long after this
        // method has returned.
        static Ku::Info nameInfo{L"name", L"Name"}, tableInfo{L"table", L"Table"},
            widthInfo{L"width", L"Width"};
        auto* const set = Ku::CommandInputSet::make(this);
        table = Ku::TableCommandInput::make(set, 1, &tableInfo);
        name = Ku::StringCommandInput::make(set, 2, &nameInfo);
        name->value(L"Arm");
        // The name becomes a cell of the table while the width stays outside it, so the first test
        // covers a field that is nested in a table.
        table->addCommandInput(name, 0, 0);
        width = Ku::RealValueCommandInput::make(set, 3, &widthInfo, nullptr);
        return set;
    }
    bool onValidateInputs(CommandInputStatus&) const override { return !name->value().empty(); }
};

class RowDefinition : public Ku::CommandDefinition {
public:
    explicit RowDefinition(Ku::Info* info) : CommandDefinition(info) {}

protected:
    std::unique_ptr<Ku::CommandBase> onCreateCommand(const Ku::CommandContext&) override {
        return std::make_unique<Row>(this);
    }
};

TEST(CommandDialogs, ShowTheInputsInTablesAndFollowThem) {
    Ku::Info info{L"TestRowCommand", L"Row"};
    RowDefinition definition(&info);
    const auto command = Ks::makeRef<Row>(&definition);
    Ku::CommandDialog dialog(command.get(), nullptr);
    auto* const edit = dialog.findChild<QLineEdit*>("name");
    ASSERT_TRUE(edit);
    EXPECT_EQ(edit->text(), "Arm");
    // Changes the value from the command's side. The field is read next without a run of the event
    // loop, so the dialog has to update it at once.
    command->name->value(L"");
    EXPECT_EQ(edit->text(), "");
    EXPECT_FALSE(dialog.findChild<QPushButton*>("OK")->isEnabled())
        << "the command needs a name, so OK must be disabled";
    // Qt sends textEdited for typing but not for setText, so the signal stands for the user here.
    // Emitting it doesn't change the field's text by itself: "Base" reaches the command through
    // the signal's argument.
    Q_EMIT edit->textEdited("Base");
    EXPECT_EQ(command->name->value(), L"Base");
    EXPECT_TRUE(dialog.findChild<QPushButton*>("OK")->isEnabled());
}

TEST(CommandDialogs, CanGoWhileTheirCommandTakesItsTime) {
    Ku::Info info{L"TestRowCommand", L"Row"};
    RowDefinition definition(&info);
    const auto command = Ks::makeRef<Row>(&definition);
    // On the heap, since the handler of its own OK button deletes it. accept() must still return
    // true, so it can't rely on the dialog's members after the click.
    auto* const dialog = new Ku::CommandDialog(command.get(), nullptr);
    QObject::connect(dialog->findChild<QPushButton*>("OK"), &QPushButton::clicked, [=] { delete dialog; });
    EXPECT_TRUE(dialog->accept());
}

TEST(CommandDialogs, DoNotGoOnWithoutTheNumberThatWasMeant) {
    Ku::Info info{L"TestRowCommand", L"Row"};
    RowDefinition definition(&info);
    const auto command = Ks::makeRef<Row>(&definition);
    Ku::CommandDialog dialog(command.get(), nullptr);
    dialog.show();
    // Qt gives a widget the keyboard focus only in the active window, and hasFocus() below depends
    // on it.
    QApplication::setActiveWindow(&dialog);
    auto* const edit = dialog.findChild<QLineEdit*>("width");
    const auto* const ok = dialog.findChild<QPushButton*>("OK");
    edit->setFocus();
    edit->selectAll();
    // The second character is the letter o, so the text is no number: OK goes off, but the text
    // stays for the user to correct. Backspace leaves 5, which is valid, and the 0 typed after it
    // makes 50.
    QTest::keyClicks(edit, "5o");
    EXPECT_FALSE(ok->isEnabled());
    EXPECT_EQ(edit->text(), "5o");
    QTest::keyClick(edit, Qt::Key_Backspace);
    EXPECT_TRUE(ok->isEnabled());
    QTest::keyClicks(edit, "0");
    Ku::Typing::take();
    EXPECT_EQ(command->width->value(), 50)
        << "the typed number must be stored before the next event is handled";
    EXPECT_TRUE(edit->hasFocus());

    edit->selectAll();
    // A sum isn't taken as a number, so the width keeps the 50 from before.
    QTest::keyClicks(edit, "10+5");
    Ku::Typing::take();
    EXPECT_EQ(command->width->value(), 50);
    const auto isTold = [](const wchar_t* text) {
        // The condition is never true, so this waits out its full time and lets a notice that is
        // still on its way arrive.
        Ks::waitFor([] { return false; }, 10);
        const auto notices = Ks::NotificationStore::get()->getNotifications();
        return std::ranges::any_of(
            notices, [text](const auto& notice) { return notice.message.find(text) != Ks::IString::npos; });
    };
    EXPECT_TRUE(isTold(L"10+5")) << "the text disappears, so the user must hear that it wasn't used";
    edit->selectAll();
    QTest::keyClicks(edit, "7x");
    Ku::Typing::take();
    // Hidden between take() and the wait in isTold, so a notice that take() had sent at once would
    // fail the check.
    dialog.hide();
    EXPECT_FALSE(isTold(L"7x")) << "the user has cancelled the command";
}

TEST(CommandDialogs, ReadNumbersAsTheirUsersWriteThem) {
    Ku::Info info{L"TestRowCommand", L"Row"};
    RowDefinition definition(&info);
    const auto command = Ks::makeRef<Row>(&definition);
    // Sets the language before each reading, so no case depends on the one before it. The -1
    // stands for refused text.
    const auto read = [&](const wchar_t* language, const wchar_t* text) {
        Ks::BootstrapOptionGroup::get()->userLanguage(language);
        return command->width->enter(text) ? command->width->value() : -1;
    };
    EXPECT_EQ(read(L"de-DE", L"1,125"), 1.125);
    // In English a comma parts groups of three digits, so "1,000" is 1000. "1,5" has too few
    // digits for a group and is read as 1.5, and "0,125" is 0.125, as no thousands begin with a
    // lone 0. "1,00,000" fits neither reading and is refused. The map is ordered by pointer, so
    // the cases may run in any order.
    for (const auto& [text, number] : std::map<const wchar_t*, double>{{L"1,5", 1.5},
                                                                       {L"0,125", 0.125},
                                                                       {L"1,000", 1000},
                                                                       {L"12,345.5", 12345.5},
                                                                       {L"1,000,000", 1e6},
                                                                       {L"1,00,000", -1}})
        EXPECT_EQ(read(L"en-US", text), number) << Ks::ToHString(text);
}

}  // namespace
