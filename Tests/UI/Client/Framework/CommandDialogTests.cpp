#include "Tests/Support/TestSupport.h"
#include "UI/Client/Framework/CommandDialog.h"

#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

namespace {

class Row : public Ku::InteractiveCommand {
public:
    explicit Row(Ku::CommandDefinition* definition)
        : InteractiveCommand(definition, Ku::CommandContext::emptyContext()) {
        createCommandInputs();
    }
    Ku::StringCommandInput* name = nullptr;
    Ku::TableCommandInput* table = nullptr;

protected:
    Ku::CommandInputSet* onCreateCommandInputs() override {
        static Ku::Info nameInfo{L"name", L"Name"}, tableInfo{L"table", L"Table"};
        auto* const set = Ku::CommandInputSet::make(this);
        table = Ku::TableCommandInput::make(set, 1, &tableInfo);
        name = Ku::StringCommandInput::make(set, 2, &nameInfo);
        name->value(L"Arm");
        table->addCommandInput(name, 0, 0);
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
    auto* const edit = dialog.findChild<QLineEdit*>();
    ASSERT_TRUE(edit);
    EXPECT_EQ(edit->text(), "Arm");
    command->name->value(L"");
    EXPECT_EQ(edit->text(), "");
    EXPECT_FALSE(dialog.findChild<QPushButton*>("OK")->isEnabled())
        << "the command can't work without a name";
    Q_EMIT edit->textEdited("Base");
    EXPECT_EQ(command->name->value(), L"Base");
    EXPECT_TRUE(dialog.findChild<QPushButton*>("OK")->isEnabled());
}

}  // namespace
