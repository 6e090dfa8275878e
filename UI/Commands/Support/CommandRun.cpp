/*
 * Runs a command by its id and keeps its status and result object, from which the other methods
 * make results for text commands. The constructor does the whole run, so an instance stands for a
 * finished one. The free functions at the end settle which document a text command means, and
 * whether the user sees it.
 */
#include "UI/Commands/Support/CommandRun.h"

#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku::Commands {

CommandRun::CommandRun(std::wstring_view command, CommandContext context) {
    CommandDefinition* const definition = CommandDefinitionMgr::get()->findCommandDefinitionById(command);
    if (!definition) {
        status_.addError(L"There is no command " + Ks::IString(command));
        return;
    }
    context.runAPIMode(true);
    // The two extracting calls below also clear what the definition has cached. Both run even if
    // the returned status is the one that is kept, so nothing is left over for the next run of the
    // same definition.
    status_ = definition->executeCommand(context);
    // Some commands store their status in the definition, others return it.
    if (const Ks::Status cached = definition->extractAndClearCachedCommandStatus(); status_.codes().empty())
        status_ = cached;
    result_ = definition->extractAndClearCachedCommandResult();
}

Ks::Document* CommandRun::document() const {
    auto* const document = dynamic_cast<Ks::Document*>(result_.get());
    // The result may be an object of another type, which the cast turns into null, or a document
    // that the manager no longer knows. The check is therefore repeated in each call.
    return Ks::DocumentMgr::get()->isValid(document) ? document : nullptr;
}

Ks::TextCommandResult CommandRun::result(const Ks::IString& message) const {
    Ks::TextCommandResult result(status_);
    if (result.code == 0)
        result.message = message;
    return result;
}

Ks::TextCommandResult CommandRun::documentResult(const Ks::IString& failure) const {
    // The existence of a document decides between success and failure, not the status. The status
    // is attached afterwards in both cases, so warnings of a successful run reach the caller too.
    Ks::TextCommandResult result = document() ? Commands::documentResult(document())
                                              : Ks::TextCommandResult(1, failure + L" " + status_.toString());
    result.status = status_;
    return result;
}

Ks::TextCommandResult documentResult(Ks::Document* document) {
    Ks::TextCommandResult result(0, std::to_wstring(document->sessionWideID()));
    result.pointer = document;
    return result;
}

Ks::Document* activeDocument() {
    Ks::IString ignored;
    Ks::Document* const meant = Ks::Utility::getDefaultDocument(ignored);
    const DocumentSession* const shown = SessionMgr::get()->activeDocumentSession();
    return shown && shown->document() == meant ? meant : nullptr;
}

bool meansShownDesign(const CommandContext& context) {
    // The document is compared only if program code has started the command while text commands
    // are running; in other cases the first or second condition already gives true.
    return context.commandAccessPoint() != CommandContext::programCode ||
           !Ks::TextCommandMgr::get()->runningTextCmds() || activeDocument();
}

}  // namespace Ku::Commands
