#pragma once

#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <list>

namespace Ku::Commands {

/// A command that shows a dialog with settings or information.
class DialogCommand : public InteractiveCommand {
protected:
    DialogCommand(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommand(definition, context) {
        isReportV2(true);
        domainIntent(L"Platform");
    }
    /// The info of an input. `key` is the key of its text, and also its id unless `id` is given.
    Info* named(const char* key, const char* name, const char* id = nullptr,
                Ks::ImageSetResource* icon = nullptr) {
        return &infos_.emplace_back(Ks::ToIString(id ? id : key), localizedString(key, name), icon);
    }

private:
    std::list<Info> infos_;
};

/// Declared like a simple command, but each run shows a `Dialog`.
template <class Dialog>
class DialogCommandDefinition : public SimpleCommand {
public:
    using SimpleCommand::SimpleCommand;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<Dialog>(this, context);
    }
};

}  // namespace Ku::Commands
