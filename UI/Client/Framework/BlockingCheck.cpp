/*
 * Holds commands back behind a question by rewriting their context. While checks are registered,
 * wrap asks them in the order of their construction and packs the first question, with the id of
 * the delayed command, into a copy of the context. MessageContext::get turns that copy into a
 * message, and unwrap makes the context for the second run, with a mark that wrap lets through.
 */
#include "UI/Client/Framework/BlockingCheck.h"

#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/ClientText.h"

namespace Ku {

namespace {

const auto* const blockedCommand = Ks::UniqueString::find("BlockedCommandId", true);
const auto* const blockingQuestion = Ks::UniqueString::find("BlockingQuestion", true);
const auto* const unblocked = Ks::UniqueString::find("Unblocked", true);

// Never freed, so a check with static lifetime can still unregister itself while the program
// exits.
std::vector<const BlockingCheck*>& checks() {
    static auto& instance = *new std::vector<const BlockingCheck*>;
    return instance;
}

}  // namespace

BlockingCheck::BlockingCheck(Question question) : question_(std::move(question)) {
    checks().push_back(this);
}

BlockingCheck::~BlockingCheck() {
    std::erase(checks(), this);
}

std::optional<CommandContext> BlockingCheck::wrap(const CommandDefinition& definition,
                                                  const CommandContext& context) {
    // A context that already carries a question passes too, so the command that asks isn't delayed
    // itself.
    if (!context.assetSession() || context.commandAccessPoint() == CommandContext::programCode ||
        context.hasArgument(unblocked) || context.hasArgument(blockedCommand))
        return {};
    // A question must not create or destroy a check, since that would change the list during this
    // loop.
    for (const BlockingCheck* check : checks()) {
        const Ks::IString question = check->question_(definition, context);
        if (question.empty())
            continue;
        CommandContext wrapped = context;
        wrapped.addArgument(blockedCommand, definition.id());
        wrapped.addArgument(blockingQuestion, question);
        return wrapped;
    }
    return {};
}

CommandContext BlockingCheck::unwrap(const CommandContext& wrapped) {
    CommandContext context = wrapped;
    context.removeArgument(blockedCommand);
    context.removeArgument(blockingQuestion);
    // Only the presence of this argument counts; wrap doesn't read the value.
    context.addArgument(unblocked, 1);
    return context;
}

Ks::IString BlockingCheck::originalCommandId(const CommandContext& wrapped) {
    return wrapped.argumentAsString(blockedCommand);
}

std::optional<MessagePackage> MessageContext::get(const CommandContext& context) {
    if (!context.hasArgument(blockingQuestion))
        return {};
    Message message = Message::make(context.argumentAsString(blockingQuestion),
                                    BlockingCheck::originalCommandId(context), MessageBox::warningIcon);
    message.goOn = clientString("Continue", "Continue");
    return MessagePackage(std::move(message));
}

}  // namespace Ku
