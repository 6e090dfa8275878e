/*
 * Closes the open documents with one command and then decides which tab is shown. The definition
 * asks about unsaved changes while the command is being created, so a refusal means that no
 * command object exists and nothing has been closed. The refusal is kept in the definition until
 * `closeAll` reads it after the run. Derived commands can do their own work before and after the
 * closing, and can let documents that belong to no team stay open.
 */
#include "UI/Commands/Documents/Close/CloseAllDocumentsCommand.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/StructureEvents.h"
#include "UI/Client/Commands/CloseDocumentCommand.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Documents/Open/OtherTeams.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QScopedValueRollback>

namespace Ku::Commands {

CloseAllDocumentsCmdDef::CloseAllDocumentsCmdDef() : CommandDefinition(info()) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
}

CloseAllDocumentsCmdDef::CloseAllDocumentsCmdDef(Info* info) : CommandDefinition(info) {
    joinCommandGroup(CommandGroup::DocumentGroup);
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
}

Info* CloseAllDocumentsCmdDef::info() {
    // Created at the first call and then shared, so the definition, `closeAll` and the text
    // command use the same key.
    static Info info{L"CloseAllDocumentsCommand", localizedString("CloseAllDocumentsCommand", "Close All"),
                     Resources::CloseAll()};
    return &info;
}

bool CloseAllDocumentsCmdDef::closeAll() {
    auto* const definition = dynamic_cast<CloseAllDocumentsCmdDef*>(
        CommandDefinitionMgr::get()->findCommandDefinitionById(info()->key()));
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    CommandMgr::get()->executeCommand(info()->key(), context);
    // May be read only after the run, since `onCreateCommand` sets the flag, and reading resets
    // it. If no definition of this class is found under the key, the result is false too.
    return definition && !definition->popCloseCancelState();
}

bool CloseAllDocumentsCmdDef::notifyDocumentsHandlers() const {
    const auto documents = Ks::DocumentMgr::get()->openDocuments();
    return Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggedOutElsewhere) ||
           Ks::IDocMgmtHandler::mayClose({documents.begin(), documents.end()});
}

bool CloseAllDocumentsCmdDef::onIsApplicable(const CommandContext* context) const {
    return context && context->assetSession();
}

std::unique_ptr<CommandBase> CloseAllDocumentsCmdDef::onCreateCommand(const CommandContext& context) {
    // Set on each creation, so a refusal that nobody has fetched doesn't survive into the next
    // one.
    cancelled_ = !notifyDocumentsHandlers();
    if (!cancelled_)
        return std::make_unique<CloseAllDocumentsCmd>(this, context);
    // Without a command object there is nothing that could report a result, so the cached status
    // carries the cancellation.
    cacheCommandStatus(cancelledByUser());
    return nullptr;
}

void CloseAllDocumentsCmd::onExecute(Ks::Status&) {
    // Puts the former value back even if closing throws an exception.
    const QScopedValueRollback executing(executing_, true);
    onPreCloseDocuments(commandContext());
    // `keepLocalDocuments` is read only now, so a derived command can still set it in
    // `onPreCloseDocuments`.
    CloseAllDocuments(keepLocalDocuments);
    onPostCloseDocuments(commandContext());
}

bool CloseAllDocumentsCmd::CloseAllDocuments(bool keepLocalDocuments) {
    Ks::appLog(Ks::LogType::information, L"CloseAllDocuments");
    const Ks::AutoSaveDisabler noAutoSave;
    const Ks::DelayedUIUpdate tabsWait;
    auto* const documents = Ks::DocumentMgr::get();
    // Collects the documents first, since closing changes the manager's list. The strong
    // references keep each object alive, so its pointer can still be checked after it was closed
    // together with another one.
    std::vector<Ks::StrongRef<Ks::Document>> open;
    for (int i = documents->documents() - 1; i >= 0; --i)
        open.emplace_back(documents->document(i));

    Ks::StrongRef<Ks::Document> kept;
    for (const auto& document : open) {
        // Skips documents without a tab, and those that were closed together with an earlier one.
        if (!documents->isValid(document.get()) || !SessionMgr::documentSession(document.get()))
            continue;
        if (keepLocalDocuments && !belongsToTeam(document.get())) {
            // The list runs from the last document to the first, so this is the latest one that
            // stays open and wasn't opened just for reference.
            if (!kept && !document->openedForReference())
                kept = document;
            continue;
        }
        CloseDocumentCmd::closeDocument(document.get());
    }

    if (HomeTabSelectionUtility::isHomeTabShown())
        return true;
    // Shows the document that was kept. If there is no session for it, the primary workspace shows
    // its default shell.
    if (DocumentSession* const session = SessionMgr::documentSession(kept.get()))
        session->activateDocument();
    else if (Workspace* const primary = WorkspaceMgr::get()->primaryWorkspace())
        primary->shellManager()->activateDefaultShell();
    return true;
}

KU_ADDIN_MEMBER(CloseAllDocumentsCmdDef);
static const KuCommandsTextCommand closeAllDocuments{
    "CloseAllDocumentsCmd", "Close all the active documents.", CloseAllDocumentsCmdDef::info()};

}  // namespace Ku::Commands
