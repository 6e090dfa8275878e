/*
 * Closes a design in fixed steps: find the document, note its workspace, ask about unsaved
 * changes, close it, and show another design if none is shown any more. If the document may not be
 * closed, the definition remembers this until `popCloseCancelState` is called or the command runs
 * again. The static methods skip the question, for callers that have already settled it.
 */
#include "UI/Client/Commands/CloseDocumentCommand.h"

#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku::Commands {

namespace {

Ks::Document* documentOf(const CommandContext& context) {
    auto* const named = static_cast<Ks::Document*>(context.voidPointerArgument("DocumentPointer"));
    // A pointer that the document manager no longer knows gives null instead of falling through to
    // the other arguments. Otherwise a request to close a design that is already gone would close
    // the active one.
    if (named)
        return Ks::DocumentMgr::get()->isValid(named) ? named : nullptr;
    Ks::Object* const document = context.argument(CommandContext::documentSessionArgumentName());
    if (const auto* session = Ks::query<DocumentSession>(document))
        return session->document();
    Ks::Object* const design = context.argument(CommandContext::assetSessionArgumentName());
    if (const auto* session = Ks::query<AssetSession>(design))
        return session->asset()->document();
    return context.asset() ? context.asset()->document() : nullptr;
}

Workspace* workspaceOf(Ks::Document* document) {
    // The way to the workspace leads through the document's session, so this has to be called
    // while the document is still open.
    const DocumentSession* const session = SessionMgr::documentSession(document);
    return session ? WorkspaceMgr::get()->findByIndex(session->workspaceIndex()) : nullptr;
}

/// If the closed design was the one that was shown, shows another open design or, if there is none, the
/// shell for a window without designs.
void showNeighbour(Workspace* workspace) {
    auto* const shells = workspace ? workspace->shellManager() : nullptr;
    const auto* const designs = shells ? Ks::query<IAssetShell>(shells->activeShell()) : nullptr;
    // If the shell still has a current session after the close, the user was looking at another
    // design, which then stays in view.
    if (!designs || designs->currentAssetSession())
        return;
    if (const auto& open = designs->assetSessions(); !open.empty())
        open.back()->documentSession()->activateDocument();
    else
        shells->activateDefaultShell();
}

}  // namespace

void CloseDocumentCmd::onExecute(Ks::Status& status) {
    auto* const definition = static_cast<CloseDocumentCmdDef*>(commandDefinition());
    // Reset first, so that a cancelled attempt from an earlier run isn't reported for this one.
    definition->closeCancelState(false);
    // The reference keeps the document object alive during the question, since its pointer is used
    // again afterwards.
    const Ks::StrongRef<Ks::Document> document(documentOf(commandContext()));
    if (!document)
        return;
    // Must come before the close, as `workspaceOf` needs the session.
    Workspace* const workspace = workspaceOf(document.get());
    // The add-in's `DirtyDocHandler` asks about unsaved changes, and saves them.
    if (!Ks::IDocMgmtHandler::mayClose({document.get()})) {
        CommandTranscript::drop();
        definition->closeCancelState(true);
        // "CANCELLED" makes the line of a script fail, since the design is still open.
        status.addWarning(
            Ks::DesignStates::get()->shownName(*document) + ClientCommands::text("StaysOpen", " stays open."),
            "CANCELLED");
        return;
    }
    closeDocument(document.get());
    showNeighbour(workspace);
}

bool CloseDocumentCmd::closeDocument(Ks::Document* document) {
    // The validity test comes first, so that `close` isn't called through a pointer to a document
    // that is gone.
    return Ks::DocumentMgr::get()->isValid(document) && document->close();
}

void CloseDocumentCmd::closeAndShowNeighbour(Ks::Document* document) {
    Workspace* const workspace = workspaceOf(document);
    closeDocument(document);
    showNeighbour(workspace);
}

CloseDocumentCmdDef::CloseDocumentCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
}

Info* CloseDocumentCmdDef::info() {
    static Info info{L"CloseDocumentCommand",
                     ClientCommands::text("CloseDocumentCommand", "Close"),
                     ClientCommands::Resources::Close(),
                     {},
                     "Ctrl+W"};
    return &info;
}

bool CloseDocumentCmdDef::onIsApplicable(const CommandContext* context) const {
    // Uses the same lookup as the execution, so the command is enabled exactly when it would find
    // a document.
    return context && documentOf(*context);
}

std::unique_ptr<CommandBase> CloseDocumentCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<CloseDocumentCmd>(this, context);
}

KU_CLIENT_COMMAND(CloseDocumentCmdDef);

static const ClientCommands::TextCommand closeDocument{"CloseDocumentCmd", "Close the active design.",
                                                       L"CloseDocumentCommand"};

}  // namespace Ku::Commands
