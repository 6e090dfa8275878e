#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/CommandRun.h"

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;

/// Whether the document can be closed without `CloseDocumentCommand`, which may ask the user something. This
/// is true for documents without a tab, unless they are locked.
bool closesDirectly(const Ks::Document* document) {
    return document->isNoUI() && !document->isUnlockNeeded();
}

Result closeWithCommand(DocumentSession* session) {
    CommandContext context = CommandContext::emptyContext();
    context.addArgument(CommandContext::documentSessionArgumentName(), session);
    return CommandRun(L"CloseDocumentCommand", context).result(L"1");
}

Result closeDocument(const Parameters& parameters) {
    if (parameters.parameters() > 1)
        return {1, L"Too many parameters(just need to specify an asessionWideId or nothing)!"};
    Ks::IString error;
    Ks::Document* const document = parameters.parameters()
                                       ? Ks::Utility::getDocumentFromSessionWideId(parameters, 0, error)
                                       : Ks::Utility::getDefaultDocument(error);
    if (!document)
        return {1, error};
    // A design that is open as a component is closed together with the last design that shows it. One that a
    // script has opened with /NoUI while it had a tab in the background keeps that. The next lines mean the
    // design that the user sees.
    const bool isInBackground = !document->isNoUI() && document != Ks::Utility::activeDocument();
    if (document->openedForReference() || (!parameters.parameters() && isInBackground)) {
        if (Ks::DocumentMgr::get()->currentDocument() == document)
            Ks::DocumentMgr::get()->currentDocument(nullptr);
        return {0, L"0"};
    }
    if (closesDirectly(document))
        return {0, document->close() ? L"1" : L"0"};
    DocumentSession* const session = SessionMgr::documentSession(document);
    if (!session)
        return {1, L"No document session associated with the document"};
    return closeWithCommand(session);
}

Result closeAll(const Parameters&) {
    std::vector<Ks::StrongRef<Ks::Document>> open;
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        if (!document->openedForReference())
            open.emplace_back(document);
    }
    if (open.empty())
        return {0, L"No documents to close."};
    Result result;
    for (const auto& document : open) {
        // Skips documents that were closed together with an earlier one.
        if (!Ks::DocumentMgr::get()->isValid(document.get()))
            continue;
        if (closesDirectly(document.get()))
            document->close();
        else if (DocumentSession* session = SessionMgr::documentSession(document.get())) {
            const Result closed = closeWithCommand(session);
            if (closed.code != 0)
                result = closed;
        }
    }
    return result;
}

Result refresh(const Parameters&) {
    const Ks::Document* document = activeDocument();
    if (!document || !Ks::CloudService::CloudFileStore::get()->isCloudFile(Ks::toPath(document->path())))
        return {1, L"There is no active cloud document"};
    const CommandRun run(L"CyclonRefreshDocumentCommand");
    return run.document() ? Result() : run.documentResult(L"Failed in re-opening the document.");
}

/// Renames the design in its project. If it was just saved for the first time, waits for its upload, since it
/// is in the project only then. Says so if it can't arrive.
Ks::Status renameInProject(const Ks::HString& lineage, const Ks::HString& name) {
    if (Ks::Status offline = Ks::CloudBrowser::requireOnline(); offline.isError())
        return offline;
    auto* const service = Ks::LocalService::get();
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    Ks::waitUnlessClosing([&] { return service->item(lineage) || !store->canDocumentArrive(lineage); });
    if (const auto last = Ks::CloudService::lastSaveOf(lineage);
        last.versionUrn.empty() && !last.isInProject())
        return Ks::StatusCode::makeError(last.reason());
    return service->renameItem(lineage, name);
}

Result rename(const Parameters& parameters) {
    if (!parameters.parameters())
        return {1, L"No name specific as parameter"};
    Ks::Document* const document = activeDocument();
    if (!document)
        return {1, L"There is no active document"};
    const Ks::IString name = Ks::Strings::trimmed(parameters[0]);
    if (name.empty())
        return {1, L"The document needs a name."};
    if (Ks::CloudBrowser::SystemForbiddenChars::check(name))
        return {1, L"A name can't contain line breaks or control characters. Choose another name."};
    const Ks::StrongRef<Ks::Document> alive(document);
    if (document->isCloud()) {
        const Ks::Status renamed = renameInProject(Ks::ToHString(document->lineageId()), Ks::ToHString(name));
        if (renamed.isError())
            return Result(renamed);
        // The project has the new name now. The call of `documentName` below would mark the document as
        // changed, as if the name still had to be saved.
        CommandContext context = CommandContext::emptyContext();
        context.addArgument("extUrn", document->lineageId());
        context.addArgument("name", name);
        return CommandRun(L"CyclonRefreshRenamedItemCommand", context).result();
    }
    document->documentName(name);
    return {};
}

const Text close{"Document", "Close",
                 "[sessionWideId] Closes the document with sessionWideId or the active one", "",
                 closeDocument};
const Ks::PythonTextCommandInfo closeCall{close,
                                          {.arguments = "|i",
                                           .keywords = {"sessionWideId"},
                                           .result = 's',
                                           .module = "kvn_server",
                                           .function = "close_document"}};
const Text closeEvery{"Document", "CloseAll", "Close current all opened documents in program", "", closeAll};
const Ks::PythonTextCommandInfo closeEveryCall{
    closeEvery, {.result = 's', .module = "kvn_server", .function = "close_all_documents"}};
const Text newName{"Document", "Rename", "<NewDocName> Changes the document's display name", "", rename};
const Text reopen{"Document", "Refresh", "Reopens the latest version of the active document", "", refresh};

}  // namespace
}  // namespace Ku::Commands
