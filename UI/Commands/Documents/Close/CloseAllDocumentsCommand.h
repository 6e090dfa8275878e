#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// Closes all open designs, the newest first. Nothing is closed unless the user agrees to all of it.
class CloseAllDocumentsCmdDef : public CommandDefinition {
public:
    CloseAllDocumentsCmdDef();
    /// For commands that do more besides.
    explicit CloseAllDocumentsCmdDef(Info* info);
    static Info* info();

    /// Runs the command at once. False when the user wants to keep something open.
    static bool closeAll();
    /// Whether the user wanted to keep something open; asking clears it.
    bool popCloseCancelState() { return std::exchange(cancelled_, false); }
    /// Asks those who know about unsaved changes whether everything may close.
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
    /// Whether designs are being closed right now.
    static bool isTheActiveCommand() { return executing_; }

protected:
    void onExecute(Ks::Status& status) override;
    EStackingBehavior onStackingBehavior() const override { return endsOthers; }
    virtual void onPreCloseDocuments(const CommandContext&) {}
    virtual void onPostCloseDocuments(const CommandContext&) {}
    bool CloseAllDocuments(bool keepLocalDocuments);

    /// Leaves designs open that are in no project.
    bool keepLocalDocuments = false;

private:
    static inline bool executing_ = false;
};

}  // namespace Ku::Commands
