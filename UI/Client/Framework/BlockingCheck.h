#pragma once

#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Framework/CommandDefinition.h"

#include <optional>

namespace Ku {

/// While this object exists, it can delay commands until the user has answered a question.
class BlockingCheck {
public:
    /// Returns the question as rich text, or nothing to let the command run.
    using Question = std::function<Ks::IString(const CommandDefinition&, const CommandContext&)>;
    explicit BlockingCheck(Question question);
    ~BlockingCheck();
    BlockingCheck(const BlockingCheck&) = delete;
    BlockingCheck& operator=(const BlockingCheck&) = delete;

    /// If a check delays this run, returns the context for the command that asks the question. Only commands
    /// that a person starts in a design are checked.
    static std::optional<CommandContext> wrap(const CommandDefinition& definition,
                                              const CommandContext& context);
    /// Returns the context that the delayed command had before `wrap`. A command with this context isn't
    /// checked again.
    static CommandContext unwrap(const CommandContext& wrapped);
    static Ks::IString originalCommandId(const CommandContext& wrapped);

private:
    const Question question_;
};

/// The question of a blocking check, with the meaning of its answers.
class MessagePackage {
public:
    explicit MessagePackage(Message message) : message_(std::move(message)) {}
    Message releaseMessage() { return std::move(message_); }
    /// Returns true when the command stays blocked.
    bool handle(const Message& answered) const { return !answered.accepted; }

private:
    Message message_;
};

namespace MessageContext {
/// Nothing for a context that wasn't made by a blocking check.
std::optional<MessagePackage> get(const CommandContext& context);
}  // namespace MessageContext

}  // namespace Ku
