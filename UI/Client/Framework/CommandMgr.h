#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku {

/// Runs commands. Each open design has a manager, and there is a global one for the time without a design. A
/// command can start others. An interactive command that was paused by another one continues after it.
class CommandMgr {
public:
    explicit CommandMgr(AssetSession* session);
    ~CommandMgr();

    static CommandMgr* get();
    /// The manager of a session. Null if `session` is null.
    static CommandMgr* find(AssetSession* session);
    /// The manager of the active design in a window, or the global one. -1 stands for the active window.
    static CommandMgr* getActiveCommandManager(int window);

    Ks::Status executeCommand(std::wstring_view id, const CommandContext& context);
    /// Runs a command. An error is shown to the user, unless he has seen it already or the context is in API
    /// mode, in which the caller reads the error.
    Ks::Status executeCommand(CommandDefinition* definition, const CommandContext& context);

    AssetSession* assetSession() const { return session_; }
    /// The interactive command that receives input, or null.
    CommandBase* activeCommand() const;
    /// The running interactive commands, the newest last. A command that is ending stays in the list until
    /// its `onEnd` has returned.
    std::vector<CommandBase*> interactiveCommands() const;
    /// Whether no command runs.
    bool idle() const { return running_ == 0 && stack_.empty(); }
    /// The last command that can be repeated.
    CommandDefinition* lastCommandDef() const;
    /// Deactivates the active command while another design is shown.
    void rest(bool value);
    /// Cancels all interactive commands. With `keepsSteps`, completed steps of a command stay in the design,
    /// as they do when another command replaces it.
    void cancelAll(bool keepsSteps = false);
    /// Ends a command that changes the design in steps, and combines them into one. For code that changes the
    /// design while a command runs.
    void finishSteps();
    /// Ends all dialogs, as another command's dialog does. What the user has entered is kept.
    void endDialogs();

private:
    friend class CommandBase;
    Ks::Status run(CommandDefinition* definition, const CommandContext& context);
    void begin(CommandBase& command);
    void makeRoom(const CommandBase& command);
    void activate(CommandBase& command, bool active);
    void end(CommandBase& command, CommandBase::ETerminationReason reason);
    /// Called when no interactive command runs any more. Fires an event whose sites can choose the next
    /// command, and starts it.
    void nominateNext();
    static void report(CommandBase& command, CommandBase::ETerminationReason reason);

    AssetSession* const session_;
    std::vector<Ks::StrongRef<CommandBase>> stack_;
    Ks::IString lastCommand_;
    int running_ = 0;
    bool resting_ = false;
};

}  // namespace Ku
