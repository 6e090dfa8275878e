#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku {

/// Whether a command for the outer design doesn't run, since a component is edited in place. Definitions ask
/// this before they make a command, since scripts run it without checking whether it is available. The caller
/// gets the reason.
inline bool isRefusedInPlace(CommandDefinition& definition) {
    const Ks::IString why = definition.whyItWaits();
    if (!why.empty())
        definition.cacheCommandStatus(Ks::StatusCode::makeError(why, "EDITED_IN_PLACE"));
    return !why.empty();
}

/// A command made of two functions: one tells whether it can be used, the other one runs it.
class FunctionCommandDefinition : public CommandDefinition {
public:
    using Condition = std::function<bool(const CommandContext&)>;
    using Action = std::function<void(const CommandContext&, Ks::Status&)>;

    FunctionCommandDefinition(Info* info, Condition condition, Action action)
        : CommandDefinition(info), condition_(std::move(condition)), action_(std::move(action)) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        return !condition_ ||
               condition_(context ? *context : CommandContext::activeContext(CommandContext::menu));
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return isRefusedInPlace(*this) ? nullptr : std::make_unique<FunctionCommand>(this, context, action_);
    }

private:
    class FunctionCommand : public Command {
    public:
        FunctionCommand(CommandDefinition* definition, const CommandContext& context, Action action)
            : Command(definition, context), action_(std::move(action)) {}

    protected:
        void onExecute(Ks::Status& status) override { action_(commandContext(), status); }

    private:
        const Action action_;
    };

    const Condition condition_;
    const Action action_;
};

}  // namespace Ku
