#pragma once

#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <list>

namespace Ku::Commands {

/// A small dialog of inputs about the view.
class DialogCommand : public InteractiveCommand {
protected:
    DialogCommand(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommand(definition, context) {
        isReportV2(true);
        domainIntent(L"Platform");
    }
    /// The info of an input.
    Info* named(const char* key, const char* name) {
        return &infos_.emplace_back(Ks::ToIString(key), localizedString(key, name));
    }

private:
    std::list<Info> infos_;
};

/// Declared as a simple command is, but each run is a `Dialog`.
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
