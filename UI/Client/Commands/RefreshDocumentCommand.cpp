#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/CloseDocumentCommand.h"
#include "UI/Client/Commands/CommandRows.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku::Commands {

namespace {

using ClientCommands::text;
using Ks::CloudService::CloudFileStore;

Ks::IString lineageOf(const DocumentSession* session) {
    return session ? session->document()->lineageUrl() : Ks::IString();
}

/// Brings the newest version here.
bool download(const Ks::IString& lineage) {
    CloudFileStore* const store = CloudFileStore::get();
    auto downloaded = CloudFileStore::cloudError;
    try {
        return store && !store->downloadLatest(Ks::ToHString(lineage), downloaded).empty();
    } catch (const std::runtime_error&) {
        return false;
    }
}

/// Opens the newest version of the design in place of the one that is open.
void openLatest(const CommandContext& context, Ks::Status& status) {
    auto* const definitions = CommandDefinitionMgr::get();
    auto* const open = definitions->findCommandDefinitionById(L"CyclonOpenAttachmentCommand");
    auto* const close = dynamic_cast<CloseDocumentCmdDef*>(
        definitions->findCommandDefinitionById(CloseDocumentCmdDef::info()->key()));
    DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
    const Ks::IString lineage = lineageOf(session);
    if (lineage.empty() || !open || !close)
        return status.addError(text("RefreshNothing", "Open a design from a project first."));
    if (!download(lineage))
        return status.addError(
            text("RefreshDownload",
                 "The newest version can't be downloaded now. Check the connection and try again."));

    CommandContext closing(CommandContext::programCode);
    closing.addArgument(CommandContext::documentSessionArgumentName(), session);
    close->executeCommand(closing);
    if (close->popCloseCancelState())
        return status.addError(text("RefreshKept", "The design stays open, with its changes."));

    CommandContext opening(CommandContext::programCode);
    opening.runAPIMode(context.runAPIMode());
    opening.addArgument(CommandContext::pathArgumentName(), lineage);
    status += open->executeCommand(opening);
    status += open->extractAndClearCachedCommandStatus();
    definitions->findCommandDefinitionById(L"CyclonRefreshDocumentCommand")
        ->cacheCommandResult(open->extractAndClearCachedCommandResult().get());
}

const Ks::Initializer makeCommand([] {
    ClientCommands::make({
        {"CyclonRefreshDocumentCommand", "Open Latest Version", L"Refresh",
         [](const CommandContext&) { return !lineageOf(SessionMgr::get()->activeDocumentSession()).empty(); },
         openLatest},
    });
});

}  // namespace
}  // namespace Ku::Commands
