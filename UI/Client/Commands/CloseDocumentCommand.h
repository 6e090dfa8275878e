#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Closes a design after the user has decided about unsaved changes. The arguments can name the design by a
/// pointer to its document ("DocumentPointer"), or by its document session or asset session. Otherwise it is
/// the design of the context.
class CloseDocumentCmdDef : public CommandDefinition {
public:
    CloseDocumentCmdDef();
    static Info* info();

    /// Whether the last design that was to be closed stayed open, since the user has cancelled or it couldn't
    /// be saved. The call resets it.
    bool popCloseCancelState() { return std::exchange(cancelled_, false); }
    void closeCancelState(bool cancelled) { cancelled_ = cancelled; }

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    bool cancelled_ = false;
};

class CloseDocumentCmd : public Command {
public:
    using Command::Command;
    /// Closes the document without a question. Returns false when it is closed already.
    static bool closeDocument(Ks::Document* document);
    /// Does the same, and shows another design if the closed one was shown.
    static void closeAndShowNeighbour(Ks::Document* document);

protected:
    void onExecute(Ks::Status& status) override;
};

}  // namespace Ku::Commands
