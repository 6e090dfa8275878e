#pragma once

#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Framework/CommandDefinition.h"

#include <optional>

namespace Ku {

/// Holds a command back until the user has answered a question. It is in force while it lives.
class BlockingCheck {
public:
    /// Returns the question as rich text, or nothing to let the command run.
    using Question = std::function<Ks::IString(const CommandDefinition&, const CommandContext&)>;
    explicit BlockingCheck(Question question);
    ~BlockingCheck();
    BlockingCheck(const BlockingCheck&) = delete;
    BlockingCheck& operator=(const BlockingCheck&) = delete;

    /// The context for the command that asks, if a check holds this run back. Only what a person starts in a
    /// design is checked.
    static std::optional<CommandContext> wrap(const CommandDefinition& definition,
                                              const CommandContext& context);
    /// The context of the blocked command, which no check holds back again.
    static CommandContext unwrap(const CommandContext& wrapped);
    static Ks::IString originalCommandId(const CommandContext& wrapped);

private:
    const Question question_;
};

/// A blocking check's question, and what its answers mean.
class MessagePackage {
public:
    explicit MessagePackage(Message message) : message_(std::move(message)) {}
    Message releaseMessage() { return std::move(message_); }
    /// True when the answer leaves the command blocked.
    bool handle(const Message& answered) const { return !answered.accepted; }

private:
    Message message_;
};

namespace MessageContext {
/// None for a context that no blocking check has wrapped.
std::optional<MessagePackage> get(const CommandContext& context);
}  // namespace MessageContext

}  // namespace Ku
