#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// Closes all open designs, the last opened first. Asks about all unsaved changes before that, and closes
/// nothing when the user cancels.
class CloseAllDocumentsCmdDef : public CommandDefinition {
public:
    CloseAllDocumentsCmdDef();
    /// For derived commands, which close all designs as a part of their work.
    explicit CloseAllDocumentsCmdDef(Info* info);
    static Info* info();

    /// Runs the command at once. Returns false when the user has cancelled.
    static bool closeAll();
    /// Returns whether the user has cancelled, and resets that.
    bool popCloseCancelState() { return std::exchange(cancelled_, false); }
    /// Asks all objects of `IDocMgmtHandler` whether the documents may be closed. One of them asks the user
    /// about unsaved changes. During `eUserLoggedOutElsewhere`, returns true without asking.
    bool notifyDocumentsHandlers() const;

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    bool cancelled_ = false;
};

class CloseAllDocumentsCmd : public Command {
public:
    using Command::Command;
    /// Whether a command of this class is closing designs right now.
    static bool isTheActiveCommand() { return executing_; }

protected:
    void onExecute(Ks::Status& status) override;
    EStackingBehavior onStackingBehavior() const override { return endsOthers; }
    virtual void onPreCloseDocuments(const CommandContext&) {}
    virtual void onPostCloseDocuments(const CommandContext&) {}
    bool CloseAllDocuments(bool keepLocalDocuments);

    /// Whether designs that are in no project stay open.
    bool keepLocalDocuments = false;

private:
    static inline bool executing_ = false;
};

}  // namespace Ku::Commands
