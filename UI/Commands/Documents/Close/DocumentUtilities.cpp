#include "UI/Commands/Documents/Close/DocumentUtilities.h"

#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Commands/CloseDocumentCommand.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku::Commands {

namespace {

/// Removes the active document from the set and returns it, or any other one if none is active.
Ks::Document* takeNext(std::set<Ks::Document*>& documents) {
    auto next = std::find_if(documents.begin(), documents.end(), [](const Ks::Document* document) {
        const DocumentSession* const session = SessionMgr::documentSession(document);
        return session && session->isActive();
    });
    return documents.extract(next != documents.end() ? next : documents.begin()).value();
}

}  // namespace

bool GivenUpChanges::ask(std::set<Ks::Document*> documents, const Ks::IDocMgmtHandler::DocumentName& name) {
    // If there are other changes too, the design is asked about again, since they may be lost with it.
    std::erase_if(documents, [this](Ks::Document* document) {
        if (documents_.empty())
            return false;
        std::vector<Ks::Document*> changed = Ks::Utility::getTopologicallySortedChildren(document);
        changed.push_back(document);
        std::erase_if(changed, std::not_fn(&Ks::Document::isDirty));
        return areAll(changed);
    });
    if (!Ks::IDocMgmtHandler::mayClose(documents, name))
        return false;
    for (Ks::Document* document : documents) {
        if (Ks::DocumentMgr::get()->isValid(document) && !document->openedForReference())
            std::ranges::for_each(Ks::Utility::lostWith(document, documents),
                                  [this](const Ks::Document* lost) { add(lost); });
    }
    return true;
}

bool GivenUpChanges::areAll(const std::vector<Ks::Document*>& changed) const {
    return !changed.empty() && std::ranges::all_of(changed, [this](const Ks::Document* each) {
        return documents_.contains(each->sessionWideID());
    });
}

Ks::IDocMgmtHandler::EDocMgmtOpCode DocumentUtilities::closeDocument(Ks::Document* document,
                                                                     bool useGlobalManager) {
    if (!Ks::DocumentMgr::get()->isValid(document))
        return Ks::IDocMgmtHandler::done;
    AssetSession* const session = SessionMgr::assetSession(document->activeAsset());
    CommandContext context(CommandContext::programCode, session);
    context.addVoidPointerArgument("DocumentPointer", document);
    // A recorded script can't contain the pointer to the document, so the document's session is passed too.
    if (DocumentSession* const shown = SessionMgr::documentSession(document))
        context.addArgument(CommandContext::documentSessionArgumentName(), shown);
    CommandMgr* const own = CommandMgr::find(session);
    CommandMgr* const manager = own && (!useGlobalManager || session->isActive()) ? own : CommandMgr::get();
    manager->executeCommand(CloseDocumentCmdDef::info()->key(), context);

    auto* const command = dynamic_cast<CloseDocumentCmdDef*>(
        CommandDefinitionMgr::get()->findCommandDefinitionById(CloseDocumentCmdDef::info()->key()));
    const bool cancelled = !command || command->popCloseCancelState();
    return cancelled ? Ks::IDocMgmtHandler::keepOpen : Ks::IDocMgmtHandler::done;
}

bool DocumentUtilities::closeDocumentsWithUserActionIfNeeded(const std::set<Ks::Document*>& documents,
                                                             bool useGlobalManager,
                                                             const GivenUpChanges& givenUp) {
    constexpr const char* givenUpMark = "IsForceClose";
    std::set<Ks::Document*> open = documents;
    while (!open.empty()) {
        Ks::Document* const next = takeNext(open);
        // Skips a document that was closed together with an earlier one.
        if (!Ks::DocumentMgr::get()->isValid(next))
            continue;
        // The mark prevents the question about changes that the user has already agreed to lose. The document
        // has it only while it is being closed. Otherwise the mark could get into its file, when an assembly
        // saves it as a component.
        const Ks::StrongRef<Ks::Document> document = next;
        document->setCustomFlag(givenUpMark, givenUp.containsLossOf(next) ? "true" : "");
        const auto result = closeDocument(next, useGlobalManager);
        document->setCustomFlag(givenUpMark, {});
        if (result != Ks::IDocMgmtHandler::keepOpen)
            continue;
        if (Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit))
            Ks::OperationContext::endOperation(Ks::OperationContext::eApplicationExit,
                                               L"Cancel Application Exit");
        return false;
    }
    return true;
}

}  // namespace Ku::Commands
