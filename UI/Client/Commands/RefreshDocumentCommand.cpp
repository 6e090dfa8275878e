#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/CloseDocumentCommand.h"
#include "UI/Client/Commands/CommandRows.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/ApplicationBar.h"

#include <QtCore/QScopeGuard>

namespace Ku::Commands {

namespace {

using ClientCommands::text;
using Ks::CloudService::CloudFileStore;

/// The design that the context names, or else the active one.
DocumentSession* sessionOf(const CommandContext& context) {
    auto* const named =
        Ks::query<DocumentSession>(context.argument(CommandContext::documentSessionArgumentName()));
    return named ? named : SessionMgr::get()->activeDocumentSession();
}

Ks::IString lineageOf(const DocumentSession* session) {
    return session ? session->document()->lineageUrl() : Ks::IString();
}

/// Downloads the newest version of a design. Returns its file; empty if it isn't available.
std::filesystem::path download(const Ks::IString& lineage, CloudFileStore::eDownloadContentStatus& outcome) {
    try {
        return CloudFileStore::get()->downloadLatest(Ks::ToHString(lineage), outcome);
    } catch (const std::runtime_error&) {
        return {};
    }
}

/// Called while the newest version isn't available yet, unless the caller only wants to know the error. The
/// open command tells the user so and, if the design has links, asks whether to update them anyway.
void reloadWhatIsAvailable(const Ks::Document& document, CommandDefinition& open, Ks::Status& status) {
    const bool hasLinks = document.linkMgr()->hasLinks();
    CommandContext opening(CommandContext::programCode);
    opening.addArgument(CommandContext::pathArgumentName(), document.lineageUrl());
    opening.addArgument("operation", hasLinks ? L"ReloadAll" : L"Reload");
    const Ks::Status opened = open.executeCommand(opening);
    if (hasLinks && !opened.matchingError("CancelOperation") && !Ks::LongWork::wasCancelled(opened))
        CommandDefinitionMgr::get()->executeCommand(
            L"XRefsBUComputeCmd",
            CommandContext(CommandContext::programCode, SessionMgr::assetSession(document.activeAsset())));
    status += opened;
    status.reported(opened.reported());
}

void explainFailedDownload(const Ks::IString& lineage, Ks::Status& status) {
    const Ks::IString message = text("RefreshDownload", "The newest changes can't be downloaded now.");
    const Ks::Status failure = CloudFileStore::notDownloaded(message);
    const auto missing = Ks::MissingXRefUtil::whyMissing(Ks::ToHString(lineage));
    if (missing && !Ks::LongWork::wasCancelled(failure))
        status.addError(message + L" " + Ks::MissingXRefUtil::missingReasonAndActionUIString(*missing));
    else
        status += failure;
}

/// Closes the design's tab, and opens the newest version in its place.
void reopen(DocumentSession* session, CommandDefinition& open, CloseDocumentCmdDef& close,
            const CommandContext& context, Ks::Status& status) {
    const Ks::StrongRef<Ks::Document> document = session->document();
    const Ks::IString lineage = lineageOf(session);
    const Ks::OperationContextSetter reopening(Ks::OperationContext::eReopeningDocument,
                                               L"Open Latest Version");
    const int place = ApplicationBar::get()->indexOf(session), tabs = ApplicationBar::get()->tabs();
    const bool isShown = session == SessionMgr::get()->activeDocumentSession();
    CommandContext closing(CommandContext::programCode);
    closing.addArgument(CommandContext::documentSessionArgumentName(), session);
    close.executeCommand(closing);
    if (close.popCloseCancelState()) {
        // Not shown to the user, who has decided so or was told why the design can't be saved.
        status.addError(text("RefreshKept", "The design stays open, with its changes."));
        return status.reported(true);
    }
    const auto keepPlace = qScopeGuard([&] {
        // If the newest version was open already, no tab was added.
        ApplicationBar* const bar = ApplicationBar::get();
        if (place >= 0 && bar && bar->tabs() == tabs)
            bar->moveLastTab(place);
    });

    CommandContext opening(CommandContext::programCode);
    opening.runAPIMode(context.runAPIMode());
    // The user may be looking at another design, and stays there.
    if (!isShown)
        opening.addArgument("openButNotActivateDocument", 1);
    opening.addArgument(CommandContext::pathArgumentName(), lineage);
    status += open.executeCommand(opening);
    status += open.extractAndClearCachedCommandStatus();
    CommandDefinitionMgr::get()
        ->findCommandDefinitionById(L"CyclonRefreshDocumentCommand")
        ->cacheCommandResult(open.extractAndClearCachedCommandResult().get());
    const auto hasTab = [](const Ks::Document* design) { return SessionMgr::documentSession(design); };
    if (std::ranges::any_of(Ks::DocumentMgr::get()->documentsByLineage(lineage), hasTab) ||
        document->url().empty() || !Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return;
    // The newest version wasn't opened, for example because the user has cancelled while its components were
    // loaded. So the former version is opened again.
    opening.addArgument(CommandContext::pathArgumentName(), document->url());
    open.executeCommand(opening);
}

/// Replaces the open version of the design by the newest one.
void openLatest(const CommandContext& context, Ks::Status& status) {
    auto* const definitions = CommandDefinitionMgr::get();
    auto* const open = definitions->findCommandDefinitionById(L"CyclonOpenAttachmentCommand");
    auto* const close = dynamic_cast<CloseDocumentCmdDef*>(
        definitions->findCommandDefinitionById(CloseDocumentCmdDef::info()->key()));
    const DocumentSession* const wanted = sessionOf(context);
    const Ks::IString lineage = lineageOf(wanted);
    if (lineage.empty() || !open || !close)
        return status.addError(text("RefreshNothing", "Open a design from a project first."));
    const Ks::StrongRef<Ks::Document> document = wanted->document();
    // Offline, the download would only return the cached copy, which is outdated too.
    if (CloudFileStore::get()->isOffline() && Ks::EarlierVersions::isOutdated(*document))
        return status.addError(text("RefreshOffline", "You are working offline. Go online, then try again."));
    // The older state would be shown in place of this copy of the latest one.
    if (Ks::EarlierVersions::isForComparison(*document) &&
        Ks::EarlierVersions::isBesideOlderWork(Ks::ToHString(document->url())))
        return status.addError(
            text("RefreshOlderOpen",
                 "You have unsaved changes to an older state of this design. Save or close "
                 "that one first."));
    auto outcome = CloudFileStore::cloudError;
    const auto newest = download(lineage, outcome);
    // Checked before the open version is closed, so that this version stays open if the newest one is
    // damaged.
    Ks::Status readable;
    if (!newest.empty())
        Ks::DocumentMgr::loadOrFetchAgain(Ks::ToIString(newest), false, readable);
    // The user may have closed the design meanwhile. If others refer to it, it is still open without a
    // session.
    DocumentSession* const session = SessionMgr::documentSession(document.get());
    if (!session)
        return;
    if (readable.matchingError("DAMAGED")) {
        status += readable;
        return;
    }
    if (newest.empty()) {
        if (outcome == CloudFileStore::latestNotYetAvailable && !context.runAPIMode())
            return reloadWhatIsAvailable(*document, *open, status);
        return explainFailedDownload(lineage, status);
    }
    reopen(session, *open, *close, context, status);
}

const Ks::Initializer makeCommand([] {
    ClientCommands::make({
        {"CyclonRefreshDocumentCommand", "Open Latest Version", L"Refresh",
         [](const CommandContext& context) { return !lineageOf(sessionOf(context)).empty(); }, openLatest},
    });
});

}  // namespace
}  // namespace Ku::Commands
