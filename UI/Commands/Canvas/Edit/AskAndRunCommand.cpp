/*
 * Defines an internal command that puts a question to the user and holds back another command
 * until the answer arrives. The context carries both the message package and the delayed command.
 * `onBegin` shows the message, the answer ends this command as completed or cancelled, and `onEnd`
 * starts the delayed command only after completion.
 */
#include "UI/Client/Framework/BlockingCheck.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

/// Asks the question of a blocking check, and runs the delayed command if the user agrees.
class AskAndRunCmd : public StackingCommand {
public:
    AskAndRunCmd(CommandDefinition* definition, const CommandContext& context)
        : StackingCommand(definition, context), package_(MessageContext::get(context)) {
        reportable(false);
        repeatable(false);
    }

protected:
    void onBegin() override {
        if (!package_)
            return;
        const Message message = package_->releaseMessage();
        // The receiver has to exist before the message is added, so that no answer is missed. When
        // `handle` returns true, the delayed command is dropped.
        receiver_.emplace(message, [this](const Message& answered) {
            endCommand(package_->handle(answered) ? cancelled : completed);
        });
        MessageManager::get()->addMessage(message);
    }

    void onEnd(ETerminationReason reason) override {
        // The receiver's callback uses `this`, so it goes as soon as the command ends.
        receiver_.reset();
        if (reason == completed && package_ && assetSession())
            commandManager()->executeCommand(BlockingCheck::originalCommandId(commandContext()),
                                             BlockingCheck::unwrap(commandContext()));
    }

private:
    std::optional<MessagePackage> package_;
    std::optional<ResponseReceiver> receiver_;
};

struct AskAndRunCmdDef : SimpleCommand {
    AskAndRunCmdDef()
        : SimpleCommand(
              {.id = "AskAndRunCmd", .name = localizedString("AskAndRun", "AskAndRun"), .readonly = false}) {
        setCmdInternal(true);
        // Only the delayed command is recorded.
        scriptable(false);
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<AskAndRunCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(AskAndRunCmdDef);

}  // namespace
}  // namespace Ku::Commands
