/*
 * Takes a request to run a command through its whole life. `executeCommand` may postpone it or put
 * a question first, then `run` creates the command, makes room for it, begins it and executes it.
 * An interactive command stays on `stack_`, whose last entry is the active one, until `endCommand`
 * leads to `end`. That removes it, fires the end events, and wakes the command below or nominates
 * a new one. Callbacks and event sites may end commands along the way, so the code checks
 * `isEnded` again and walks over copies of the stack.
 */
#include "UI/Client/Framework/CommandMgr.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/BlockingCheck.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/StackingCategory.h"
#include "UI/Client/Framework/StepwiseChanges.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Typing.h"

namespace Ku {

CommandEventSource* CommandEventSource::get() {
    static auto* instance = new CommandEventSource;
    return instance;
}

CommandMgr::CommandMgr(AssetSession* session) : session_(session) {}

CommandMgr::~CommandMgr() {
    // Commands on the stack have been given this manager and end through it, so they must end
    // before it is gone.
    cancelAll();
}

CommandMgr* CommandMgr::get() {
    static auto* instance = new CommandMgr(nullptr);
    return instance;
}

CommandMgr* CommandMgr::find(AssetSession* session) {
    return session ? session->commandManager() : nullptr;
}

CommandMgr* CommandMgr::getActiveCommandManager(int window) {
    const SessionMgr* sessions = SessionMgr::get(window, false);
    CommandMgr* manager = sessions ? find(sessions->activeAssetSession()) : nullptr;
    return manager ? manager : get();
}

Ks::Status CommandMgr::executeCommand(std::wstring_view id, const CommandContext& context) {
    if (CommandDefinition* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(id))
        return executeCommand(definition, context);
    return Ks::StatusCode::makeError(L"There is no command \"" + Ks::IString(id) + L"\".", "NO_COMMAND");
}

Ks::Status CommandMgr::executeCommand(CommandDefinition* definition, const CommandContext& context) {
    if (context.postponeToDeferQueue()) {
        // The task finds the definition by its id, since the definition's module may be unloaded before.
        CommandContext later = context;
        // With the flag still set, the copy would be queued again instead of being run.
        later.postponeToDeferQueue(false);
        Ks::Application::get()->tasks()->add(
            [id = definition->id(), later] { CommandDefinitionMgr::get()->executeCommand(id, later); });
        // The caller gets an empty status at once, which says only that the command is queued.
        return {};
    }
    if (const auto question = BlockingCheck::wrap(*definition, context))
        return executeCommand(L"AskAndRunCmd", *question);
    Ks::Status status = run(definition, context);
    // The mark travels with the status. If a command starts another and returns its error, the
    // outer call finds it reported and shows no second box.
    if (status.isError() && !status.reported() && !context.runAPIMode()) {
        MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
        status.reported(true);
    }
    return status;
}

Ks::Status CommandMgr::run(CommandDefinition* definition, const CommandContext& context) {
    // Keeps the session alive, since the command may close the design of this manager.
    const Ks::StrongRef<AssetSession> alive(session_);
    Ks::Status status;
    definition->clearCachedInfo();
    CommandEvent created(definition, nullptr);
    CommandEventSource::get()->firePreExecute(created);

    // Without a command, the status cached in the definition is the answer. This comes before
    // `makeRoom`, so open dialogs are left as they are.
    const Ks::StrongRef<CommandBase> command(definition->onCreateCommand(context).release());
    if (!command)
        return definition->cachedCommandStatus();

    // Ordinary commands never enter `stack_`, so `idle` needs this count. It is 2 while one
    // ordinary command runs another, and the guard lowers it on each way out.
    ++running_;
    const auto ended = qScopeGuard([this] { --running_; });
    command->manager_ = this;
    // The dialog will take the focus, which ends what the user is typing elsewhere. A name from the browser
    // is taken before, since renaming an object ends the running dialog.
    if (const auto* const dialog = dynamic_cast<const InteractiveCommandBase*>(command.get());
        dialog && dialog->hasDialog())
        Typing::take();
    // Has to come before the push, or the new command would be in the list and could be ended or
    // deactivated itself. The push comes before `begin`, so that a command ending in `onBegin` is
    // found and removed.
    makeRoom(*command);
    if (command->isInteractive())
        stack_.push_back(command);
    begin(*command);
    if (!command->isEnded()) {
        command->onExecute(status);
        command->onPostExecute();
    }
    // An ordinary command is over once it has executed. If it has already ended itself, `end`
    // returns at once and the first reason stands.
    if (!command->isInteractive())
        command->endCommand(status.isOk() ? CommandBase::completed : CommandBase::otherwiseEnded);
    if (status.isError())
        appLog(Ks::LogType::error, definition->id() + L": " + status.toString());
    return status;
}

static StackingCategory categoryOf(const CommandBase& command) {
    const auto* const stacked = dynamic_cast<const IStackingCategory*>(&command);
    return stacked ? stacked->onStackingCategory() : StackingCategory::noCategory;
}

/// What the user has entered into a dialog is kept, as if he had pressed OK, unless it is invalid.
static CommandBase::ETerminationReason reasonToMakeRoom(CommandBase& command) {
    // Text still in an edit field is taken first, so that it counts in the check for entered
    // values below.
    auto* const interactive = dynamic_cast<InteractiveCommandBase*>(&command);
    if (interactive)
        interactive->getCmdUIData()->takeTyped();
    const bool keeps =
        dynamic_cast<const StepwiseChanges*>(&command) ||
        (interactive && interactive->hasEnteredValues() && interactive->areInputsValidForCommit());
    return keeps ? CommandBase::completed : CommandBase::cancelled;
}

// Decides which open commands give way. An undisturbing command touches none, nor does an ordinary
// readonly one unless it pauses others.
void CommandMgr::makeRoom(const CommandBase& command) {
    if (command.commandType() == CommandBase::undisturbing)
        return;
    const bool pauses = command.onStackingBehavior() == CommandBase::pausesOthers;
    if (!pauses && !command.isInteractive() && command.commandDefinition()->readonly())
        return;
    const StackingCategory category = categoryOf(command);
    // A copy, since `endCommand` erases from `stack_` during the loop.
    const auto running = stack_;
    for (auto other = running.rbegin(); other != running.rend(); ++other) {
        // A command that doesn't pause others ends them all. One that pauses ends only those of
        // its own category, and `noCategory` matches nothing: with A of the same category and B of
        // none open, A ends and B is paused below.
        if (!pauses || (category != StackingCategory::noCategory && categoryOf(**other) == category))
            (*other)->endCommand(reasonToMakeRoom(**other));
    }
    // Has to follow the loop, since `end` may have activated the command below the one it removed.
    if (CommandBase* active = activeCommand())
        activate(*active, false);
}

void CommandMgr::begin(CommandBase& command) {
    CommandEvent event(command.commandDefinition(), &command);
    auto* source = CommandEventSource::get();
    source->fireCommandCreated(event);
    source->firePreBegin(event);
    command.onBegin();
    // A command that ended in `onBegin` has already fired its end events, so a begin event must
    // not follow them.
    if (command.isEnded())
        return;
    source->fireBegin(event);
    if (!command.isEnded())
        activate(command, true);
}

void CommandMgr::activate(CommandBase& command, bool active) {
    // Keeps `onActivate` and `onDeactivate` alternating, however often the callers ask for the
    // same state. The flag is set before the callback, so a nested call with that state does
    // nothing.
    if (command.active_ == active)
        return;
    command.active_ = active;
    if (active)
        command.onActivate();
    else
        command.onDeactivate();
}

void CommandBase::endCommand(ETerminationReason reason) {
    if (manager_)
        manager_->end(*this, reason);
}

void CommandMgr::end(CommandBase& command, CommandBase::ETerminationReason reason) {
    // `onEnd` or an event site may call `endCommand` again. Only the first call gets through, and
    // its reason counts.
    if (std::exchange(command.ended_, true))
        return;
    const Ks::StrongRef<CommandBase> alive(&command);
    // The command may show a question at its end. While it is open, the user may close the design.
    const Ks::StrongRef<AssetSession> open(session_ ? SessionMgr::assetSession(session_->asset()) : nullptr);
    activate(command, false);
    command.onEnd(reason);
    // Comes after `onEnd`, so a command that shows a question there is still listed, though marked
    // as ended. For an ordinary command this finds nothing.
    std::erase(stack_, alive);
    if (command.reportable())
        report(command, reason);
    if (command.repeatable())
        lastCommand_ = command.commandDefinition()->id();

    CommandEvent event(command.commandDefinition(), &command, reason);
    CommandEventSource::get()->firePostEnd(event);
    CommandEventSource::get()->fireEnd(event);
    // Destroyed later, since one of its handlers may be running.
    Ks::Application::get()->urgentTasks()->add([alive] {}, "release command");
    // The command below may itself be in the middle of its `onEnd`, and a resting manager must not
    // wake its commands. A new command is nominated only when the stack is empty, also after an
    // ordinary command.
    if (CommandBase* next = activeCommand(); next && !next->isEnded() && !resting_)
        activate(*next, true);
    else if (stack_.empty())
        nominateNext();
}

void CommandMgr::nominateNext() {
    CommandManagerEvent event(this);
    CommandEventSource::get()->fireNextCommand(event);
    // A choice in `nextCommand` goes before the default. With neither, nothing is started.
    if (const CommandDefinition* next = event.nextCommand ? event.nextCommand : event.defaultCommand)
        Ks::Application::get()->tasks()->add(
            [id = next->id()] {
                // The user may have started a command that changes the design. When it ends, the event is
                // fired again.
                const CommandBase* const running = getActiveCommandManager(-1)->activeCommand();
                if (!running || running->commandDefinition()->readonly())
                    get()->executeCommand(id, CommandContext::activeContext(CommandContext::programCode));
            },
            "next command");
}

void CommandMgr::rest(bool value) {
    // Set before `activate`, so that a command ending meanwhile doesn't wake the next one.
    // `rest(false)` wakes whichever command is on top by then.
    resting_ = value;
    if (CommandBase* command = activeCommand())
        activate(*command, !value);
}

void CommandMgr::report(CommandBase& command, CommandBase::ETerminationReason reason) {
    if (command.isReportV2()) {
        Ks::Analytics::ReportV2 report(Ks::ToHString(command.commandDefinition()->id()));
        report.accessPoint(std::to_string(command.commandContext().commandAccessPoint()));
        report.domainIntent(Ks::ToHString(command.domainIntent()));
        report.terminationReason(std::to_string(reason));
        command.onPrepareAnalyticsReportV2(report, reason);
        return Ks::Analytics::trackEvent(report);
    }
    Ks::Analytics::Report report(command.commandDefinition()->id());
    report.addAttribute(L"accessPoint", command.commandContext().commandAccessPoint());
    report.addAttribute(L"termination", reason);
    command.onPrepareAnalyticsReport(report, reason);
    Ks::Analytics::trackEvent(report);
}

CommandBase* CommandMgr::activeCommand() const {
    return stack_.empty() ? nullptr : stack_.back().get();
}

// The pointers don't own the commands. They may dangle once a command has ended, so they are not
// for keeping.
std::vector<CommandBase*> CommandMgr::interactiveCommands() const {
    std::vector<CommandBase*> commands;
    for (const auto& command : stack_)
        commands.push_back(command.get());
    return commands;
}

CommandDefinition* CommandMgr::lastCommandDef() const {
    return CommandDefinitionMgr::get()->findCommandDefinitionById(lastCommand_);
}

/// Also ends a dialog in which the user has entered something, and keeps his values.
void CommandMgr::finishSteps() {
    const auto running = stack_;
    for (const auto& command : running) {
        // Commands that would be cancelled stay open here, but what was being typed in them has
        // been taken by this check.
        if (reasonToMakeRoom(*command) == CommandBase::completed)
            command->endCommand(CommandBase::completed);
    }
}

void CommandMgr::endDialogs() {
    const auto running = stack_;
    for (auto command = running.rbegin(); command != running.rend(); ++command) {
        const auto* const interactive = dynamic_cast<const InteractiveCommandBase*>(command->get());
        if (interactive && interactive->hasDialog())
            (*command)->endCommand(reasonToMakeRoom(**command));
    }
}

void CommandMgr::cancelAll(bool keepsSteps) {
    // Searches afresh each time, since ending one command may end or start others. Each pass marks
    // one as ended, so it isn't picked twice.
    for (;;) {
        // Skips a command that is ending already. It stays in the list while it shows a question.
        const auto next = std::find_if(stack_.rbegin(), stack_.rend(),
                                       [](const auto& command) { return !command->isEnded(); });
        if (next == stack_.rend())
            return;
        (*next)->endCommand(keepsSteps ? reasonToMakeRoom(**next) : CommandBase::cancelled);
    }
}

}  // namespace Ku
