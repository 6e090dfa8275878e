#include "Platform/Data/Documents/ChangesOfUser.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"

namespace Ks {

/// What the user has entered into the dialog of a command becomes a change of the design, as if he had
/// pressed OK, so that he is asked about it too.
static void keepEnteredValues(const Document& document) {
    if (Ku::CommandMgr* const commands =
            Ku::CommandMgr::find(Ku::SessionMgr::assetSession(document.activeAsset())))
        commands->finishSteps();
}

/// Asks about unsaved changes before designs are closed, one design after the other.
class DirtyDocHandler : public IDocMgmtHandler {
protected:
    EDocMgmtOpCode onClosingDirtyDocuments(const std::set<Document*>& documents, DocumentName name) override {
        const auto* const open = DocumentMgr::get();
        // Sorts the documents in the order in which they were opened, which is usually that of their tabs.
        std::vector<StrongRef<Document>> ordered;
        for (Document* const document : open->openDocuments()) {
            if (documents.contains(document))
                ordered.emplace_back(document);
        }
        for (const auto& document : ordered) {
            if (!Ku::Commands::Utils::areOwnChanges(Utility::lostWith(document.get(), documents)) ||
                Ku::Commands::Utils::isOnlyLookedAt(*document))
                keepEnteredValues(*document);
        }
        // While the user is asked about one document, other documents may be closed or changed. So the next
        // one is looked for only after each question.
        std::set<const Document*> givenUp;
        ChangesOfUser::LeftOut leftOut;
        const auto needsQuestion = [&](const StrongRef<Document>& document) {
            return open->isValid(document.get()) && !document->openedForReference() &&
                   !givenUp.contains(document.get()) && !Utility::lostWith(document.get(), documents).empty();
        };
        for (;;) {
            const auto next = std::ranges::find_if(ordered, needsQuestion);
            if (next == ordered.end())
                return done;
            const auto answer =
                Ku::Commands::Utils::DocumentUtils::settleUnsavedWork(next->get(), name, documents);
            if (answer == keepOpen || answer == saveFailed)
                return keepOpen;
            if (answer != dontSave)
                continue;
            givenUp.insert(next->get());
            // He isn't asked about a design that has only changed because a component was saved.
            const auto lost = Utility::lostWith(next->get(), documents);
            if (Ku::Commands::Utils::areOwnChanges(lost))
                leftOut.add(lost);
        }
    }
};

static DirtyDocHandler dirtyDocHandler;

}  // namespace Ks
