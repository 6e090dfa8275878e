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
    /// The info of an input. Its id is the key of its text, if it has none of its own.
    Info* named(const char* key, const char* name, const char* id = nullptr,
                Ks::ImageSetResource* icon = nullptr) {
        return &infos_.emplace_back(Ks::ToIString(id ? id : key), localizedString(key, name), icon);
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
