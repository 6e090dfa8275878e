#pragma once

#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Testing/Debug/DebugCommand.h"

#include <list>

namespace Ku::Commands {

/// A dialog that shows inputs and doesn't change the design. Derived classes create their inputs in the
/// constructor.
class DemoCommand : public InteractiveCommandBase {
protected:
    DemoCommand(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommandBase(definition, context) {
        commandInputSet(CommandInputSet::make(this));
    }

    Info* describe(const Ks::HString& id, const Ks::HString& key, const Ks::HString& text,
                   Ks::ImageSetResource* icon = nullptr) {
        return &infos_.emplace_back(Ks::ToIString(id), localizedString(key, text), icon);
    }
    /// For an input with the same id, key and text.
    Info* describe(const Ks::HString& name) { return describe(name, name, name); }

    template <class Input, class... Arguments>
    Input* make(int id, Info* info, Arguments... arguments) {
        return Input::make(commandInputSet(), std::uint8_t(id), info, arguments...);
    }
    RealValueCommandInput* makeLength(int id, Info* info) {
        return make<RealValueCommandInput>(id, info, ActiveAssetUtils::makeLengthUnit());
    }

    static void addValueCell(TableCommandInput* table, RealValueCommandInput* input, int row, int column) {
        input->value(row + column / 100.0, false);
        input->widthString(L"123.456 cm");
        table->addCommandInput(input, row, column);
    }
    static void addTextCell(TableCommandInput* table, StringCommandInput* input, int row, int column,
                            const QString& text) {
        input->value(text.toStdWString(), false);
        input->readOnly(true);
        input->widthString(input->value());
        table->addCommandInput(input, row, column);
    }

    /// Returns the icon with the colours of the theme.
    static QPixmap pictureOf(const Ks::ImageResource* image, int size) {
        return Icons::fromFile(QString::fromStdString(image->localPath().string())).pixmap(size);
    }

private:
    std::list<Info> infos_;
};

/// Defines a command that creates a `Demo` for each run.
template <class Demo>
class DemoDefinition : public DebugCommand {
protected:
    DemoDefinition(const char* id, const char* key, const char* name, Ks::ImageSetResource* icon,
                   CommandGroup group = CommandGroup::BaseGroup)
        : DebugCommand({.id = id, .name = localizedString(key, name), .icon = icon, .groups = {group}}) {}
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<Demo>(this, context);
    }
};

/// Creates "DemoControlsCommand", which exists as long as the returned definition. The program itself doesn't
/// have this command; it is for tests and for add-ins that are developed elsewhere.
std::unique_ptr<CommandDefinition> makeDemoControlsCmdDef();

}  // namespace Ku::Commands
