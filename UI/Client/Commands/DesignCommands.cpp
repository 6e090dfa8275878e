#include "Platform/Data/Documents/ReadOnlyState.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/CommandRows.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InteractiveCommand.h"

namespace Ku::Commands {

namespace {

bool isRunning(const CommandContext&) {
    return CommandMgr::getActiveCommandManager(-1)->activeCommand();
}

void cancel(const CommandContext&, Ks::Status&) {
    if (CommandBase* const command = CommandMgr::getActiveCommandManager(-1)->activeCommand())
        command->endCommand(CommandBase::cancelled);
}

/// What the OK button of the running command's dialog does.
void commit(const CommandContext&, Ks::Status&) {
    if (auto* const command = InteractiveCommandBaseUtil::activeInteractiveCommand())
        command->commit();
}

bool isMarkedReadOnly(const CommandContext& context) {
    return context.asset() && context.asset()->document()->isReadOnly(Ks::ROType::markedReadOnly);
}

bool canBeMarked(const CommandContext& context) {
    const Ks::Document* const document = context.asset() ? context.asset()->document() : nullptr;
    return document && !document->lineageUrl().empty() && !isMarkedReadOnly(context);
}

template <bool readOnly>
void mark(const CommandContext& context, Ks::Status& status) {
    if (context.asset())
        status += Ks::DesignReadOnlyStateMgr::get()->mark(context.asset()->document(), readOnly);
}

const Ks::Initializer makeCommands([] {
    ClientCommands::make({
        {"CancelCommand", "Cancel", L"Cancel", isRunning, cancel},
        {"CommitCommand", "OK", L"Commit", isRunning, commit},
        {"DisableReadOnlyCmd", "Make Savable", L"Unlock", isMarkedReadOnly, mark<false>},
        {"EnableReadOnlyCmd", "Read-Only For Me", L"Lock", canBeMarked, mark<true>},
    });
    // A recording notes how a command has ended, whichever way the user took to end it.
    for (const wchar_t* id : {L"CancelCommand", L"CommitCommand"})
        CommandDefinitionMgr::get()->findCommandDefinitionById(id)->scriptable(false);
});

}  // namespace
}  // namespace Ku::Commands
