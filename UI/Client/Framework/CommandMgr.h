#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku {

/// Runs commands: one manager for each open design, and a global one for when there is none.
/// Runs nest. An interactive command that another one pauses goes on when that one has ended.
class CommandMgr {
public:
    explicit CommandMgr(AssetSession* session);
    ~CommandMgr();

    static CommandMgr* get();
    /// The manager of a session; null for null.
    static CommandMgr* find(AssetSession* session);
    /// The manager of the active design in a window, else the global one.
    static CommandMgr* getActiveCommandManager(int window);

    Ks::Status executeCommand(std::wstring_view id, const CommandContext& context);
    /// Shows a failed status to the user, unless it was reported or the context is in API mode.
    Ks::Status executeCommand(CommandDefinition* definition, const CommandContext& context);

    AssetSession* assetSession() const { return session_; }
    /// The interactive command that receives input, or null.
    CommandBase* activeCommand() const;
    /// All that were started and not ended, the newest last.
    std::vector<CommandBase*> interactiveCommands() const;
    /// Whether no command runs.
    bool idle() const { return running_ == 0 && stack_.empty(); }
    /// The last command that can be repeated.
    CommandDefinition* lastCommandDef() const;
    /// While another design is shown, the running command of this one hears nothing.
    void rest(bool value);
    /// Ends all interactive commands, dropping their work. On request what was changed in steps stays, as it
    /// does when another command takes their place.
    void cancelAll(bool keepsSteps = false);
    /// Ends a command that changes the design in steps, and makes them one. For those who change it beside
    /// the running command.
    void finishSteps();

private:
    friend class CommandBase;
    Ks::Status run(CommandDefinition* definition, const CommandContext& context);
    void begin(CommandBase& command);
    void makeRoom(const CommandBase& command);
    void activate(CommandBase& command, bool active);
    void end(CommandBase& command, CommandBase::ETerminationReason reason);
    /// Asks who wants to run now that no command does.
    void nominateNext();
    static void report(CommandBase& command, CommandBase::ETerminationReason reason);

    AssetSession* const session_;
    std::vector<Ks::StrongRef<CommandBase>> stack_;
    Ks::IString lastCommand_;
    int running_ = 0;
    bool resting_ = false;
};

}  // namespace Ku
